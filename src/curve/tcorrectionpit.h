#pragma once

#include <string_view>

#include "ink/tpit.h"

class TLibrary;

// What a colour strategy does to the amounts of one ink, or of all: a dot-gain curve of the library.
class TCorrectionPit : public TPit {
 public:
  // The name may lack its ".dgc". Without such a curve, or with a damaged one, there is a message and no dot
  // gain; the names stay.
  TCorrectionPit(const TLibrary& library, std::string_view book, std::string_view ink,
                 std::string_view curve);
  TCorrectionPit(const TLibrary& library, std::string_view curve) : TCorrectionPit(library, {}, {}, curve) {}
};
