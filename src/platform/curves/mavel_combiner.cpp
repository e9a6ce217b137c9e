/*
 * Chains tone curves into one resource: the course of each curve added, or its inverse, goes to
 * the end of a list that a value later runs through in order. Both makers share one loop, which
 * stops at the first source that can't be used and then gives no combiner. Adding by name opens
 * the curve in the combiner's own library and goes on as for a resource.
 */
#include "platform/curves/resource.h"

using namespace Mavel;

namespace {

// Combines what `open` gives for each source.
template <class Source, class Open>
ResourcePtr Combine(const LibraryPtr& library, std::span<const Source> sources, int* refused,
                    const Open& open) {
  // Set before the first exit, so -1 with a null result means the library was missing, not that a
  // source was refused.
  if (refused) *refused = -1;
  if (!library) return nullptr;
  auto combiner = std::make_shared<Resource>(library, CurveFile{}, CombinerData{});
  for (std::size_t i = 0; i < sources.size(); ++i) {
    if (MavelCombinerAddResource(combiner, open(sources[i]), 0) == Done) continue;
    if (refused) *refused = static_cast<int>(i);
    return nullptr;
  }
  return combiner;
}

}  // namespace

ResourcePtr MavelCombinerNew(const LibraryPtr& library, std::span<const std::string> names, int* refused) {
  return Combine(library, names, refused, [&](const std::string& name) { return OpenNamed(library, name); });
}

ResourcePtr MavelCombinerNewFromResources(const LibraryPtr& library, std::span<const ResourcePtr> curves,
                                          int* refused) {
  return Combine(library, curves, refused, [](const ResourcePtr& curve) { return curve; });
}

int MavelCombinerAdd(const ResourcePtr& combiner, const std::string& name, int inverse) {
  return combiner ? MavelCombinerAddResource(combiner, OpenNamed(combiner->library, name), inverse)
                  : int{NoCurve};
}

int MavelCombinerAddResource(const ResourcePtr& combiner, const ResourcePtr& curve, int inverse) {
  return Edit<CombinerData>(combiner, [&](CombinerData& data) -> int {
    const ToneCurve course = CourseOf(curve);
    if (!course) return NoCurve;
    // Holds its own copy of the course, as the list outlives this call.
    const auto backwards = [course](double value) { return InverseOf(course, value); };
    data.curves.push_back(inverse ? ToneCurve(backwards) : course);
    return Done;
  });
}
