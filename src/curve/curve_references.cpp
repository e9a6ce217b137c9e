/*
 * Works out which other resources a curve refers to, by looking into the curve's own file.
 * GetNeededCurves turns the entries of the file into curve objects, and the base
 * GetReferencedResourcesList collects these and descends into them. The versions for sets and
 * strategies call the base first and then add or drop entries. Results are sets of name and type,
 * so a resource reached by two ways is listed once.
 */
#include "curve/tcurve.h"
#include "curve/tcurvefactory.h"
#include "library/tlibrary.h"
#include "platform/curves/resource.h"

// What curves need of the library.

namespace TQor {

std::vector<std::shared_ptr<TCurve>> TCurve::GetNeededCurves() const {
  const auto open = Look();
  const auto factory = GetLibrary()->GetCurveFactory();
  if (!open || !factory || IsReference()) return {};
  std::vector<std::shared_ptr<TCurve>> curves;
  for (const Mavel::CurveFile& file : Mavel::CurvesNeededBy(*open->library, *open->GetContent())) {
    // A reference curve is made from its name without a lookup, so it is listed even when its file
    // is missing. Another curve is left out when the factory returns none.
    auto curve = file.reference ? std::make_shared<TReferenceCurve>(GetLibrary(), file.name)
                                : factory->FindUsedCurve(file.name);
    if (curve) curves.push_back(std::move(curve));
  }
  return curves;
}

std::string TDotGainCurve::GetDesiredCurveName() {
  std::string name;
  MavelDGCGetReference(Look(), name);
  return Mavel::FileNameOf(name, Mavel::kReferenceType);
}

TCurve::References TCurve::GetReferencedResourcesList() const {
  References references;
  for (const auto& curve : GetNeededCurves()) {
    references.emplace(curve->GetName(), CurveTypeToReferencedObjectType(curve->GetType()));
    // One strategy does not apply another, so nothing runs in circles.
    if (curve->GetType() != CurveType::Strategy) references.merge(curve->GetReferencedResourcesList());
  }
  return references;
}

TCurve::References TCalvoraCurveSet::GetReferencedResourcesList() const {
  References references = TCurve::GetReferencedResourcesList();
  for (const auto& [name, kind] : MavelCalvoraStratGetReferencedObjects(Look())) {
    if (name.empty() || kind == 0 || kind == 2) continue;  // reference curves
    // A dot at the beginning is part of the name.
    const bool isMeasured = !name.starts_with('.') && (name.ends_with(".it8") || name.ends_with(".txt"));
    // "press.it8" is entered as a CGATSFile, but ".it8" alone as a TargetProfile. The endings are
    // compared with case.
    references.emplace(name,
                       isMeasured ? ReferencedObjectType::CGATSFile : ReferencedObjectType::TargetProfile);
  }
  return references;
}

TCurve::References TCurveStrategy::GetReferencedResourcesList() const {
  References references = TCurve::GetReferencedResourcesList();
  // Runs after the base has merged in the lists of the needed curves, so measurement files that
  // came from those go, too.
  std::erase_if(references,
                [](const auto& entry) { return entry.second == ReferencedObjectType::CGATSFile; });
  for (const auto& curve : GetNeededCurves())
    for (const auto& [book, ink] : MavelCalvoraStratGetInks(curve->Look()))
      if (!book.empty()) references.emplace(book, ReferencedObjectType::InkBook);
  return references;
}

}  // namespace TQor
