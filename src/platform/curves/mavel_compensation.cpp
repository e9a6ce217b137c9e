/*
 * Answers what to print so that a wanted percentage comes out. A question is led from a strategy
 * or set down to a curve that hands on no further, whose course is then inverted against its
 * desired curve. The table and value calls share that path through Compensate, while the name call
 * takes only its first step. Another part lists the files that a curve's content relies on.
 */
#include <algorithm>
#include <cmath>

#include "platform/curves/resource.h"
#include "platform/text/fold.h"

namespace Mavel {

ToneCurve CourseOf(const ResourcePtr& curve) {
  // A dot gain curve has its own course. A combiner feeds each curve the result of the one before;
  // with no curves in it, the value comes back unchanged. The list is copied into the function, so
  // later additions to the combiner don't reach a course already given out.
  if (const auto data = DotGainOf(curve)) return MakeToneCurve(*data);
  return With<CombinerData>(curve, [](const CombinerData& combiner) -> ToneCurve {
    return [curves = combiner.curves](double value) {
      for (const auto& next : curves) value = next(value);
      return value;
    };
  });
}

namespace {

std::string NameFor(const SetData& set, const Question& question) {
  const auto curveOf = [&](std::string_view book, std::string_view ink) {
    for (const auto& entry : set.inks)
      if (EqualsCi(entry.book, book) && EqualsCi(entry.ink, ink)) return entry.curve;
    return std::string();
  };
  // The first entry that matches both book and ink wins. Without one, or when its curve is empty,
  // the entry with neither book nor ink serves as the default.
  const std::string own = curveOf(question.book, question.ink);
  return own.empty() ? curveOf("", "") : own;
}

bool HandsOn(const Content& content) {
  return std::holds_alternative<StrategyData>(content) || std::holds_alternative<SetData>(content);
}

// Of the curve that a strategy or set hands the question on to.
std::string NameFor(const Content& content, const Question& question) {
  if (const auto* strategy = std::get_if<StrategyData>(&content)) return NameFor(*strategy, question);
  return NameFor(std::get<SetData>(content), question);
}

// Strategies hand on to sets and curves, sets to curves alone: so nothing runs in circles.
ResourcePtr CurveFor(const ResourcePtr& curve, const Question& question) {
  const auto content = curve->GetContent();
  if (!HandsOn(*content)) return curve;
  const std::string name = NameFor(*content, question);
  const ResourcePtr next = name.empty() ? nullptr : OpenNamed(curve->library, name);
  if (!next) return nullptr;
  const auto nextContent = next->GetContent();
  const bool handsOnToSet =
      std::holds_alternative<StrategyData>(*content) && std::holds_alternative<SetData>(*nextContent);
  // The longest way is strategy, set, curve. A strategy that names a strategy, or a set that names
  // a set, ends in null here, which bounds the recursion even when two files name each other.
  return !HandsOn(*nextContent) || handsOnToSet ? CurveFor(next, question) : nullptr;
}

// What to print for a wanted percentage; empty when the desired curve is missing.
ToneCurve CorrectionBy(const ResourcePtr& curve) {
  ToneCurve course = CourseOf(curve);
  const auto data = DotGainOf(curve);
  // A curve with nothing to aim at, a combiner or a reference is applied as it is. `!data` has to
  // come first, because the curve may be null here.
  if (!data || data->desiredCurve.empty() || curve->file.reference) return course;
  const ToneCurve desired = CourseOf(MavelResourceOpen(curve->library, data->desiredCurve, true));
  if (!course || !desired) return {};
  // If the desired curve gives 70 for 50, and this one reaches 70 at 45, then 45 is what to print
  // for 50.
  return [course, desired](double value) { return InverseOf(course, desired(value)); };
}

}  // namespace

std::vector<CurveFile> CurvesNeededBy(Library& library, const Content& content) {
  std::vector<CurveFile> files;
  // Desired curves are listed even when their file is absent; `use` lists only what the library
  // finds.
  const auto aimAt = [&](const std::string& name) {
    if (!name.empty()) files.push_back(library.FileOf(name, kReferenceType));
  };
  if (const auto* curve = std::get_if<DotGainData>(&content)) aimAt(curve->desiredCurve);
  const auto use = [&](const std::string& name) {
    if (CurveFile file = library.Find(name); library.IsThere(file)) files.push_back(std::move(file));
  };
  if (const auto* strategy = std::get_if<StrategyData>(&content))
    std::ranges::for_each(CurvesNamedBy(*strategy), use);
  if (const auto* set = std::get_if<SetData>(&content)) {
    for (const auto& entry : set->inks) {
      // Opened just to learn its kind, as a set may hand on only to curves. The status is dropped:
      // an entry that can't be opened is left out.
      Status status = Done;
      const ResourcePtr curve = library.Open(library.Find(entry.curve), status);
      if (curve && !HandsOn(*curve->GetContent())) use(entry.curve);
    }
    for (const auto& [name, kind] : set->objects)
      if (kind == 0 || kind == 2) aimAt(name);
  }
  return files;
}

namespace {

// Gives the correction to print with to `use`.
template <class Use>
int Compensate(const ResourcePtr& curve, const Question& question, Use use) {
  // Tested before CurveFor, which reads the curve's content at once.
  if (!curve) return NoCurve;
  if (!std::isfinite(question.ruling) || !std::isfinite(question.angle)) return BadValue;
  const ToneCurve correction = CorrectionBy(CurveFor(curve, question));
  if (!correction) return NotThere;
  use([&](double fraction) {
    // What stays the same does so to the last bit: hosts truncate the values to bytes.
    const double percent = 100 * fraction, corrected = correction(percent);
    return corrected == percent ? fraction : corrected / 100;
  });
  return Done;
}

}  // namespace
}  // namespace Mavel

using namespace Mavel;

int MavelResourceGetCompensationTable(const ResourcePtr& curve, const Question& question,
                                      std::span<double> table) {
  return Compensate(curve, question, [&](const auto& correct) {
    // The first entry is for 0 and the last for 1: with 256 entries, entry 51 is for 51/255 = 0.2.
    // The lower bound of 1 keeps a table of one entry from dividing by zero.
    const double last = std::max<double>(1, table.size() - 1.0);
    for (std::size_t i = 0; i < table.size(); ++i) table[i] = correct(static_cast<double>(i) / last);
  });
}

int MavelResourceGetCompensationValue(const ResourcePtr& curve, const Question& question, double value,
                                      double* result) {
  // Repeats Compensate's test so that a missing curve is answered as NoCurve even when the value
  // is bad too.
  if (!curve) return NoCurve;
  if (!std::isfinite(value) || !result) return BadValue;
  return Compensate(curve, question, [&](const auto& correct) { *result = correct(value); });
}

int MavelResourceGetCompensationName(const ResourcePtr& curve, const Question& question, std::string& name) {
  if (!curve) return NoCurve;
  const auto content = curve->GetContent();
  const bool handsOn = HandsOn(*content);
  // Only one step is taken, so the name for a strategy may be that of a set. Other curves answer
  // with their own name.
  const std::string answer = handsOn ? NameFor(*content, question) : curve->file.name;
  if (answer.empty() && handsOn) return NotThere;
  name = answer;
  return Done;
}
