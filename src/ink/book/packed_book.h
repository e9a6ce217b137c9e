#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/streams/file_packer.h"

// An ink book as archives hold it: its documents as text. Conversion tables stay at home.
struct PackedBook {
  std::string version{};
  std::vector<PackedFile> documents{};
};

// At the current place of an archive. Functions that fail put the reason into `error`.
bool WritePackedBook(FilePacker& packer, const PackedBook& book, std::string& error);
std::optional<PackedBook> ReadPackedBook(FilePacker& packer, std::string& error);
