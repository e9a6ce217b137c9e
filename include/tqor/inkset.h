#pragma once

namespace TQor {

// Ink sets by number, as files and the repository of shared colours hold them. The letters are the channels
// in their order: Cyan, Magenta, Yellow, K for black, Red, Orange, Green, Blue, Violet. HexaChrome is CMYKOG,
// IndiChrome CMYKOV and IndiChromePlus CMYKOGV; UserDefined, MonoChrome and DuoTone have no fixed inks.
enum class InkSet : int {
  Unknown = -1,
  CMYK,
  CMY,
  CMYKR,
  CMYKO,
  CMYKG,
  CMYKB,
  CMYKV,
  CMYKRG,
  CMYKRB,
  CMYKRV,
  CMYKOG,
  CMYKOB,
  CMYKOV,
  CMYKGB,
  CMYKGV,
  CMYKRGB,
  CMYKRGV,
  CMYKOGB,
  CMYKOGV,
  HexaChrome,
  IndiChrome,
  IndiChromePlus,
  UserDefined,
  MonoChrome,
  DuoTone,
  RGB
};

enum class InkSetInk : int { None = -1, Cyan, Magenta, Yellow, Black, Red, Orange, Green, Blue, Violet };

// Where an ink book comes from. A position file is only told apart while it is closed; open, it is Local.
enum class InkBookType : int {
  None = -1,
  PositionFile = 0,
  Local = 1,
  ColourLibrary = 2,  // of an outside service
  Cloud = 3,
  UsedToBeCloud = 4
};

}  // namespace TQor
