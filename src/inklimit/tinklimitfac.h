#pragma once

#include <array>
#include <iosfwd>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "inklimit/tinklimitation.h"
#include "library/tlibrary.h"
#include "library/tqorobj.h"
#include "platform/files/files.h"
#include "platform/streams/file_packer.h"
#include "platform/text/fold.h"

// The ink limitations of a library, by name in any letter case.
//
// Files are read when somebody asks for what they hold, and read again when they have changed; whoever holds
// an ink limitation goes on with it as it was. Any thread may ask.
class TInkLimitFac : public TQorObj {
 public:
  using InkLimitation = std::shared_ptr<const TInkLimitation>;

  explicit TInkLimitFac(std::shared_ptr<TLibrary> library);

  // ---- taking over what other programs changed ----
  bool HasChanged();
  void Synchronize();

  // ---- the stored ink limitations ----
  // Null for an unknown one, and for one that cannot be read.
  InkLimitation GetInkLimitation(std::string_view name, ReportMissing report = ReportMissing::no);
  std::vector<InkLimitation> GetInkLimitations();  // by name
  // One for a host to go on with. The log tells why there is none.
  std::shared_ptr<TInkLimit> OpenInkLimit(std::string_view name) const;
  // Names in alphabetical order. Later versions cannot be opened.
  enum class Versions { known, all };
  std::vector<std::string> ListAll(Versions versions) const;
  bool IsReadOnly(std::string_view name) const;  // as the library came with it
  bool IsSupported(std::string_view name) const;

  std::string ReadBytes(std::string_view name) const;  // of its file; empty when it cannot be read

  // ---- changing them ----
  bool SaveInkLimit(TInkLimit& inkLimit, std::string_view name);
  // The file itself, as it comes from elsewhere. Whatever is no ink limitation is refused.
  bool WriteInkLimitationFromStream(std::string_view name, std::istream& file);
  // With what is known of it as a shared colour object. One that cannot be read stays.
  bool RemoveInkLimitation(std::string_view name);

  // ---- archives: tinklimitfac_archive.cpp ----
  // With blocks of the host. The log tells of failures.
  bool Export(std::string_view name, const fs::path& archive, const ExtraBlocks& blocks) const;
  // It isn't stored. Null when that fails; `isLaterVersion` tells whether that is why.
  struct Imported {
    std::shared_ptr<TInkLimit> inkLimit{};
    bool isLaterVersion = false;
    ExtraBlocks blocks{};
  };
  Imported Import(const fs::path& archive) const;

 private:
  struct File {
    fs::path path;
    std::optional<FileState> state;
    TInkLimitation::Area area;

    bool operator==(const File&) const = default;
  };
  using Files = std::map<std::string, File, LessCi>;
  struct Known {
    File file;
    InkLimitation content;  // null when it cannot be read
  };

  Files FindFiles() const;
  std::optional<File> FindFile(std::string_view name, ReportMissing report = ReportMissing::no) const;
  // After a change of the file of that name.
  void Relist(std::string_view name);
  std::shared_ptr<TInkLimit> Open(const File& file) const;  // null when that fails
  Known Read(const std::string& name, const File& file) const;
  bool Write(std::string_view name, const std::string& bytes);

  using Folders = std::array<std::optional<FileState>, 2>;
  Folders GetFolders() const;

  // Under the lock of loading: all as it was taken over last. Opening a library lists no files; until
  // somebody asks, the folders tell whether they have changed.
  Folders folders_;
  std::optional<Files> files_;
  std::map<std::string, Known, LessCi> known_;
};
