#pragma once

#include <memory>

#include "platform/colour/labspace.h"

class TLibrary;
class md_tetrad;

// The Lab in which gamut mapping keeps the hue: as two tables of the library tell, else Lab itself.
class ModifiedLab {
 public:
  // Read once for each library, and shared as long as somebody holds it.
  static std::shared_ptr<const ModifiedLab> Of(const TLibrary& library);
  ~ModifiedLab();

  void LabToModLab(ColorIn lab, ColorOut modified) const;
  void ModLabToLab(ColorIn modified, ColorOut lab) const;

 private:
  explicit ModifiedLab(const TLibrary& library);

  std::unique_ptr<const md_tetrad> toModified_, toLab_;  // both or none
};
