#pragma once

class TLibrary;

// How the table from colours to inks of a profile or link makes black, in fractions.
struct B2ABlackSettings {
  double start, end;
  bool maximumBlack;
  double multiComponentTransitionStart;

  bool operator==(const B2ABlackSettings&) const = default;
};

// From the configuration of the library; what it lacks comes from the defaults of the mode, 0 or 1.
B2ABlackSettings GetB2ABlackSettings(const TLibrary& library, int mode);
