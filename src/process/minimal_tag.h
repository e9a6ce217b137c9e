#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class TLibrary;
class TProc;

// Processes as bytes that bring them to another library. The bytes are stored: programs of any age read them.

struct MinimalTag {
  std::string name;  // at most 127 bytes
  std::string type;  // the kind: "mon", "print" or "print_" and more
  std::string userName;
  std::string data;  // as the kind has it
};

// Nothing, with a message, for processes of a kind that does not travel.
std::optional<MinimalTag> zelqor_min_tag_make(TProc& proc);
// The process of the library that is the same, or else a new one, under another name when that is taken. A
// screen or measured press is stored in the library. Null for what is damaged.
std::shared_ptr<TProc> zelqor_min_tag_make_proc(TLibrary& library, const MinimalTag& tag);

struct MinimalTagList {
  std::vector<MinimalTag> tags;
  std::array<char, 8> reserved{};  // carried along
};

std::string QorIF_tag_list_get_dblock(const MinimalTagList& list);
// Nothing, with a message, for other bytes, and when they are cut or damaged.
std::optional<MinimalTagList> QorIF_tag_list_set_dblock(std::string_view bytes);
