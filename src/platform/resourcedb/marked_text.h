#pragma once

#include <string>
#include <string_view>

#include "platform/text/topic_text.h"

// The content of a file of topics that tells where it ends, so that one which was cut off is known.
struct MarkedText {
  TopicText text;
  enum class End {
    there,
    untold,   // by earlier versions, by other programs, and where nothing was written yet
    missing,  // the file is damaged: the last topic, which may have lost items, is left out
  } end = End::untold;

  // Earlier versions named the last topic by an item of this one.
  static MarkedText Parse(std::string_view bytes, std::string_view formerPlace = {});
  // The bytes of the file; see TopicText::Format.
  static std::string Format(const TopicText& text, std::string_view equals);
};
