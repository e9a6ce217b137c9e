#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/link_archive.h"
#include "ink/book/packed_book.h"
#include "platform/files/paths.h"
#include "tqor/inkinfo.h"
#include "tqor/kinds.h"

// A strategy with all that it refers to, on its way from one library to another.
struct StrategyArchive {
  TQor::ColTransfType type{};
  std::string text{};  // the content of its file
  int engineVersion = 0;
  bool isReadOnly = false;

  // Names of what it refers to, whether that comes along or not. Nothing where the archive doesn't tell them.
  template <class T>
  using Names = std::optional<std::vector<T>>;
  struct Link {
    std::string product, name;
  };
  Names<TQor::InkInfo> inkNames{};
  Names<std::string> profileNames{}, curveNames{};  // a name for each use of a curve, empty for none
  Names<Link> linkNames{};
  struct Preset {
    std::string name, kind;  // "classic" or "veltra"
  };
  std::vector<Preset> presetNames{};

  // What comes along.
  struct Book {
    std::string name, guiName;
    PackedBook content{};
  };
  std::vector<Book> books{};
  struct Profile {
    std::string name, bytes;
  };
  std::vector<Profile> profiles{};
  using Tags = std::map<std::string, std::vector<char>>;
  std::map<std::string, Tags> privateTags{};  // of hosts, by profile
  std::optional<PackedLink> link{};
  // Named as the library knows them, with their extensions.
  std::vector<PackedFile> curves{}, presets{};
  std::optional<PackedFile> linkRefinement{};
  // Refinements of the press, each with the measurements of its curves, if there are any.
  struct Refinement {
    std::string name, text;
    std::optional<std::string> measurements;
  };
  std::vector<Refinement> refinements{};
};

// What stands before the colon in the description of an archive; empty for no kind of strategy.
std::string_view GetArchiveDescriptionForType(TQor::ColTransfType type);
// Unknown for what is no archive of a strategy.
TQor::ColTransfType GetTypeOfArchive(const fs::path& file);

// Why an archive could not be read or written.
struct ArchiveFailure {
  enum At { opening, description, strategy, inkNames, content } at{};
  int status = 0;  // of the packer
  std::string text{};
};

// Takes the place of an older file when it is whole.
bool WriteStrategyArchive(const fs::path& file, const StrategyArchive& archive, ArchiveFailure& failure);
// Without the content, an archive of any size needs little memory. Nothing for one that is cut or damaged.
enum class ArchivePart { names, all };
std::optional<StrategyArchive> ReadStrategyArchive(const fs::path& file, ArchivePart part,
                                                   ArchiveFailure& failure);
