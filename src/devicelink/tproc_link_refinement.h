#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/tqorobj.h"
#include "platform/files/paths.h"
#include "tqor/inkset.h"

class TLibrary;
class TProc;
class TProcLink;
namespace TQor {
struct ProcLinkPar;
}

// A small correction of what a device link prints. Each colour belongs in part to light, to dark and to the
// hues between, and each ink has a correction for each of these regions. Refinements don't change.
class TProcLinkRefinement {
 public:
  static constexpr int kRegions = 14;

  // Nothing for a set without four inks at least. Corrections are percent of the solid, ink by ink; there are
  // none, or one for each region and ink.
  static std::optional<TProcLinkRefinement> Make(TQor::InkSet set, std::vector<int> corrections = {});
  // Nothing, with a message, for a damaged file. Imported ones are of another program, and for four inks.
  enum class Form { stored, imported };
  static std::optional<TProcLinkRefinement> Read(const fs::path& file, Form form);
  static std::optional<TProcLinkRefinement> FromText(const std::string& text, Form form = Form::stored);
  std::string ToText() const;  // the content of a stored file

  int GetNrChannels() const { return inks_; }
  TQor::InkSet GetInkSet() const { return inkSet_; }
  const std::vector<int>& GetUpdateMatrix() const { return corrections_; }  // empty for none

  // The same for a process, which may have the inks of the set in another order. Nothing, and how they
  // differ, for one with other inks.
  std::optional<TProcLinkRefinement> OrderedFor(const TProc& process, std::string& others) const;

  // Corrects one colour, given as device values of GetNrChannels inks.
  void Apply(std::span<double> device) const;
  // How much the colour belongs to each region, from 0 to 1.
  std::array<double, kRegions> GetRegionsOfColor(std::span<const double> device) const;

  // Empty and white for an unknown region.
  static std::string_view GetNameOfRegion(int region);
  static std::array<int, 3> GetRGBOfRegion(int region);

  // The file of a version, and the first build of the engine that reads it.
  double GetVersion() const { return version_; }
  std::string_view GetFileExtension() const;
  static bool IsFileExtension(std::string_view extension);
  int GetMinimumVersion() const;

 private:
  TProcLinkRefinement(double version, int inks, TQor::InkSet set, std::vector<int> corrections);

  double version_;
  int inks_;
  TQor::InkSet inkSet_;
  std::vector<int> corrections_;
  std::array<int, 7> places_;  // of the inks that make hues, and of black; -1 for none
};

// Why a press prints without the refinement of that name: it is for other inks, or the library has none.
std::string TellUnfitRefinement(const std::string& name, const std::string& others);
std::string TellMissingRefinement(const std::string& name);

// Corrects colours of a process, from its inks to the same inks, as the settings tell. Null for a process
// with other inks.
std::shared_ptr<TProcLink> MakeRefinementLink(const TProcLinkRefinement& refinement, std::string_view product,
                                              const std::shared_ptr<TProc>& process,
                                              const TQor::ProcLinkPar& settings);

// Changes with the content of the refinement. Empty for a name without one.
std::string DigestOfRefinement(const TLibrary& library, std::string_view name);

// The refinements that a library stores, by name.
class TProcLinkRefinementFactory : public TQorObj {
 public:
  using TQorObj::TQorObj;

  // Null for an unknown name and, with a message, for a damaged file.
  std::shared_ptr<const TProcLinkRefinement> Load(std::string_view name) const;
  // Those of one ink set, or of all for Unknown. Refinements for four inks count as CMYK.
  std::vector<std::string> ListForInkSet(TQor::InkSet set) const;
  // What the name stood for goes. 0 or -1, like the next one.
  int Save(const TProcLinkRefinement& refinement, std::string_view name) const;
  int Remove(std::string_view name) const;
  // Empty without a file.
  fs::path Find(std::string_view name) const;
};
