#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/paths.h"
#include "platform/streams/file_packer.h"
#include "platform/text/topic_text.h"
#include "tqor/kinds.h"

class TLibrary;
class TProcLink;

// A device link with all that belongs to it, on its way from one library to another.
struct PackedLink {
  std::string product;
  ProcLink::FileType type{};
  RdbTopic settings{};                  // as registries hold them
  std::string tables{};                 // the content of its file
  std::vector<PackedFile> sideFiles{};  // of other programs, named by their extensions
  std::string refinement{};             // the content of the one that the settings name; empty for none
};

// Functions that fail put the reason into `error`.

std::optional<PackedLink> PackLink(TProcLink& link, std::string& error);
// Stores it under that name, in the place of another link. The library keeps what else it has: when the name
// of the refinement stands for another one there, the link gets its own under a new name, and a
// black-generation preset then has none. A link that is damaged, or lacks a process here, changes nothing.
// A link is made anew for the processes that the library has: when they are others than at home, `error`
// names them, though all is done.
bool UnpackLink(const TLibrary& library, const PackedLink& packed, std::string_view name, std::string& error);
// The same, but the link is not stored: it has a name of its own, and is known as long as somebody holds it.
std::shared_ptr<TProcLink> UnpackLoosely(const TLibrary& library, const PackedLink& packed,
                                         std::string& error);
// A product is a folder of device links, and not one of another store.
bool IsForLinks(const TLibrary& library, std::string_view product);

// At the current place of an archive; reading takes all that is left there.
bool WritePackedLink(FilePacker& packer, const PackedLink& packed, std::string& error);
std::optional<PackedLink> ReadPackedLink(FilePacker& packer, std::string_view product, std::string& error);

// An archive of its own, which begins with the word for its kind. 0 or -1.
int ExportLink(TProcLink& link, const fs::path& archive, std::string_view kind, std::string& error);
int ImportLink(const TLibrary& library, const fs::path& archive, std::string_view name, std::string_view kind,
               std::string& error);
