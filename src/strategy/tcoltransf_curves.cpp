/*
 * Keeps the curves by name in settings_ and tells which of them can't be used. The setters check a
 * name against the library, report through TellProblem and store it; those for a single ink
 * replace its entry through PutCurve and then call Discard, and they refuse a missing curve with
 * the old one untouched. The queries at the end gather the stored names or look up their files.
 */
#include <algorithm>

#include "curve/tcorrectionpit.h"
#include "inkset/ink_matching.h"
#include "library/tlibrary.h"
#include "platform/curves/mavel.h"
#include "platform/text/fold.h"
#include "platform/text/reasons.h"
#include "strategy/tcoltransf.h"

// The dot gain that a strategy simulates of the inks of a job, and its corrections of those that it prints.

namespace {

std::string WithExtension(const std::string& curve) { return Mavel::FileNameOf(curve, Mavel::kDotGainType); }

std::string TellMissing(const TLibrary& library, std::string_view curve) {
  // An empty name doesn't count as missing, which lets the setters take a curve away.
  const bool isMissing = !curve.empty() && !TCorrectionPit(library, curve).HasDotGain();
  return isMissing ? ThereIsNo("dot-gain curve", curve, {}) : "";
}

// Replaces what the ink has. Without a name it has no curve.
void PutCurve(std::vector<InkCurve>& curves, const TQor::InkInfo& ink, std::string_view name) {
  // An empty name leaves an entry with an empty curve instead of erasing it, so the code that
  // reads these lists skips such entries.
  const auto old = std::ranges::find(curves, ink, &InkCurve::ink);
  if (old == curves.end())
    curves.push_back({ink, std::string(name)});
  else
    *old = {ink, std::string(name)};
}

}  // namespace

void TColTransf::SetDefaultDGC(std::string_view curve) {
  // Stored before the check: a default that is missing is reported but kept, unlike a curve for
  // one ink.
  Put(settings_.defaultDgc, std::string(curve));
  TellProblem("SetDefaultDGC", TellMissing(*GetLibrary(), curve));
}

int TColTransf::SetInkBasedDGC(const TQor::InkInfo& ink, std::string_view curve) {
  const bool isNamed = !ink.GetBookName().empty() && !ink.GetInkName().empty();
  const std::string problem =
      isNamed ? TellMissing(*GetLibrary(), curve) : "A curve needs an ink and the book that it is in";
  TellProblem("SetInkBasedDGC", problem);
  if (!isNamed) return Refuse("TColTransf::SetInkBasedDGC: Invalid parametes given");
  if (!problem.empty()) return Refuse("TColTransf::SetInkBasedDGC : Cannot create Ink Based DGC");
  PutCurve(settings_.inkBasedDgcs, CompleteInk(*GetLibrary(), ink), curve);
  Discard(kNothingElse);
  return 0;
}

int TColTransf::SetTuningCurve(const TQor::InkInfo& ink, std::string_view curve) {
  const std::string problem = TellMissing(*GetLibrary(), curve);
  TellProblem("SetTuningCurve", problem);
  if (!problem.empty()) return Refuse("TColTransf::SetTuningCurve : Cannot create Tuning Curve");
  const InkCurve added{CompleteInk(*GetLibrary(), ink), std::string(curve)};
  PutCurve(settings_.tuningCurves, added.ink, curve);
  Discard(kNothingElse);
  // Told after storing: a curve for an ink that isn't printed is kept, and the answer is still 0.
  TellProblem("SetTuningCurve", GetProblemOfTuningCurves({&added, 1}));
  return 0;
}

std::string TColTransf::GetProblemOfTuningCurves(std::span<const InkCurve> curves) {
  const auto press = curves.empty() ? std::vector<TQor::InkInfo>() : GetNamesOfDstProcInks();
  // Without names of press inks there is nothing to compare with, so no curve is called idle.
  if (press.empty()) return {};
  const auto idle = std::ranges::find_if(curves, [&](const InkCurve& used) {
    return !used.curve.empty() && std::ranges::count(press, used.ink) == 0 && !IsExtraOutputInk(used.ink);
  });
  if (idle == curves.end()) return {};
  return "The strategy doesn't print the ink \"" + idle->ink.GetInkName() + "\" of the book \"" +
         idle->ink.GetBookName() + "\", so its tuning curve changes nothing";
}

std::set<std::string> TColTransf::GetDGCs() const {
  std::set<std::string> names;
  const auto add = [&](const std::string& curve) {
    if (!curve.empty()) names.insert(WithExtension(curve));
  };
  add(settings_.defaultDgc);  // as the user wrote it
  for (const auto* const curves : {&settings_.tuningCurves, &settings_.inkBasedDgcs})
    for (const InkCurve& used : *curves) add(used.curve);
  return names;
}

bool TColTransf::UsesDGC(std::string_view curve) const {
  const std::set<std::string> names = GetDGCs();
  // The set tells upper from lower case, so a find() could miss what EqualsCi matches.
  return std::ranges::any_of(names, [file = WithExtension(std::string(curve))](const std::string& name) {
    return EqualsCi(name, file);
  });
}

std::optional<std::vector<std::string>> TColTransf::GetMissingDGCs() {
  std::vector<std::string> missing;
  const auto look = [&](const std::string& curve) {
    const auto& files = GetLibrary()->GetCurveFiles();
    // False means that the name can't be looked up at all, which ends the search with nullopt. A
    // name that can be looked up but has no course goes into the list, once for each use: missing
    // for the default and for two inks, it is listed three times.
    const bool canBeThere = files && IsPlainName(curve);
    if (canBeThere && !MavelDGCGetCourse(files, curve)) missing.push_back(curve);
    return canBeThere;
  };
  if (!settings_.defaultDgc.empty() && !look(settings_.defaultDgc)) {
    Fail(
        "TColTransf::GetMissingDGCs : The default Dot Gain Simulation Curve referenced by the strategy "
        "could not be loaded.");
    return std::nullopt;
  }
  for (const auto& [ink, curve] : settings_.inkBasedDgcs)
    if (!curve.empty() && !look(curve)) {
      Fail(
          "TColTransf::GetMissingDGCs : A Dot Gain Simulation Curve referenced by the strategy could not be "
          "loaded.");
      return std::nullopt;
    }
  return missing;
}
