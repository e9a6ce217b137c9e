#include "curve/tcurve.h"
#include "curve/tcurvefactory.h"
#include "library/tlibrary.h"

// What the kinds of curves need of the library.

namespace TQor {

std::string TDotGainCurve::GetDesiredCurveName() {
  std::string name;
  MavelDGCGetReference(Look(), name);
  return Mavel::FileNameOf(name, Mavel::kReferenceType);
}

TCurve::References TDotGainCurve::GetReferencedResourcesList() {
  const std::string desired = GetDesiredCurveName();
  if (desired.empty()) return {};
  return {{desired, ReferencedObjectType::ReferenceCurve}};
}

TCurve::References TCalvoraCurveSet::GetReferencedResourcesList() {
  References references;
  for (const auto& [name, kind] : MavelCalvoraStratGetReferencedObjects(Look())) {
    if (name.empty()) continue;
    const bool isReferenceCurve = kind == 0 || kind == 2;
    // A dot at the beginning is part of the name.
    const bool isMeasured = name.rfind('.') != 0 && (name.ends_with(".it8") || name.ends_with(".txt"));
    references.emplace(isReferenceCurve ? Mavel::FileNameOf(name, Mavel::kReferenceType) : name,
                       isReferenceCurve ? ReferencedObjectType::ReferenceCurve
                       : isMeasured     ? ReferencedObjectType::CGATSFile
                                        : ReferencedObjectType::TargetProfile);
  }
  return references;
}

TCurve::References TCurveStrategy::GetReferencedResourcesList() {
  References references;
  const auto curves = GetLibrary()->GetCurveFactory();
  if (!curves) return references;
  for (const std::string& name : MavelStrategyGetAllUsedCurves(Look())) {
    const auto used = curves->FindUsedCurve(name);
    if (!used) continue;
    references.emplace(used->GetName(), CurveTypeToReferencedObjectType(used->GetType()));
    // One strategy does not apply another, so nothing runs in circles.
    if (used->GetType() == CurveType::Strategy) continue;
    for (const auto& reference : used->GetReferencedResourcesList())
      if (reference.second != ReferencedObjectType::CGATSFile) references.insert(reference);
    for (const auto& [book, ink] : MavelCalvoraStratGetInks(used->Look()))
      if (!book.empty()) references.emplace(book, ReferencedObjectType::InkBook);
  }
  return references;
}

}  // namespace TQor
