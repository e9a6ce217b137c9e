/*
 * Lets hosts make, import, load, save and list refinements of device links, ask what they correct,
 * and build a link from one. Functions that make a refinement return a changeable object of the
 * host's own, while those that read take a const handle. Stored refinements are reached through
 * the library's factory with WithStored. Nothing here saves a refinement by itself; the host has
 * to call the save function with a name.
 */
#include "tqor/devicelink_refinement.h"

#include <algorithm>
#include <cmath>

#include "api/exported_store.h"
#include "api/kept_texts.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"

using NewRefinement = std::shared_ptr<TProcLinkRefinement>;
using RefinementHandle = std::shared_ptr<const TProcLinkRefinement>;

namespace {

// Called like a function, with a library, a substitute answer and a body that receives the
// refinement factory.
constexpr InStore<&TLibrary::GetProcLinkRefinementFactory> WithStored;

// Moves the value into shared ownership. An empty optional becomes null, which Guarded takes for a
// missing answer and reports.
NewRefinement ToHandle(std::optional<TProcLinkRefinement> refinement) {
  return refinement ? std::make_shared<TProcLinkRefinement>(*std::move(refinement)) : nullptr;
}

}  // namespace

// ---- making them ----

NewRefinement TQor_ProcLinkRefinementNew(LibraryHandle library, TQor::InkSet inkSet, const int* corrections) {
  // The body does not use the library, but the frame still demands a valid one and answers null
  // without it.
  return Exported(library, NewRefinement(), [&](TLibrary&) {
    auto refinement = TProcLinkRefinement::Make(inkSet);
    // The first Make tells the number of channels, and with it how many numbers may be read from
    // the host: for 4 channels, 4 * kRegions. Without corrections that first object is the result,
    // and for a refused ink set the array is not touched.
    if (refinement && corrections)
      refinement = TProcLinkRefinement::Make(
          inkSet, {corrections, corrections + refinement->GetNrChannels() * TProcLinkRefinement::kRegions});
    return ToHandle(std::move(refinement));
  });
}

NewRefinement TQor_ProcLinkRefinementImport(LibraryHandle library, const char* file) {
  return Exported(library, NewRefinement(), [&](TLibrary&) {
    return ToHandle(
        TProcLinkRefinement::Read(Ostrel::FromUTF8String(View(file)), TProcLinkRefinement::Form::imported));
  });
}

NewRefinement TQor_ProcLinkRefinementDBNew(LibraryHandle library, const char* name) {
  return WithStored(library, NewRefinement(), [&](TProcLinkRefinementFactory& stored) {
    const RefinementHandle refinement = stored.Load(View(name));
    // Load gives a const object. The copy lets the host change its refinement without changing the
    // loaded one.
    return refinement ? std::make_shared<TProcLinkRefinement>(*refinement) : nullptr;
  });
}

// ---- storing ----

int TQor_ProcLinkRefinementSave(LibraryHandle library, RefinementHandle refinement, const char* name) {
  return WithStored(library, -1, [&](TProcLinkRefinementFactory& stored) {
    return refinement ? stored.Save(*refinement, View(name)) : -1;
  });
}

int TQor_ProcLinkRefinementRemove(LibraryHandle library, const char* name) {
  return WithStored(library, -1,
                    [&](TProcLinkRefinementFactory& stored) { return stored.Remove(View(name)); });
}

const char* const* TQor_ProcLinkRefinementListAll(LibraryHandle library, int* count) {
  // Lists those for CMYK, not those of other ink sets; for these the host must call the function
  // below.
  return TQor_ProcLinkRefinementListForInkSet(std::move(library), TQor::InkSet::CMYK, count);
}

const char* const* TQor_ProcLinkRefinementListForInkSet(LibraryHandle library, TQor::InkSet inkSet,
                                                        int* count) {
  return WithStored(library, static_cast<const char* const*>(nullptr),
                    [&](TProcLinkRefinementFactory& stored) {
                      // Values below Unknown are raised to it, so the factory is not asked for
                      // anything lower.
                      const auto names = stored.ListForInkSet(std::max(inkSet, TQor::InkSet::Unknown));
                      // Count may be null. Without a library the body does not run and count keeps
                      // its old value.
                      Write(count, static_cast<int>(names.size()));
                      // The local list ends with this body, so the host gets the pointers that
                      // KeepTexts returns.
                      return KeepTexts(names);
                    });
}

// ---- what they correct ----

int TQor_ProcLinkRefinementGetNrChannels(RefinementHandle refinement) {
  return Exported(refinement, -1, [](const TProcLinkRefinement& r) { return r.GetNrChannels(); });
}

int TQor_ProcLinkRefinementGetNrRegions(RefinementHandle refinement) {
  return Exported(refinement, -1, [](const TProcLinkRefinement&) { return TProcLinkRefinement::kRegions; });
}

// A missing refinement gives an empty text here, not null. As data() adds no closing zero, the
// names themselves must end with one.
const char* TQor_ProcLinkRefinementGetNameOfRegion(RefinementHandle refinement, int region) {
  return Exported(refinement, "", [=](const TProcLinkRefinement& r) -> const char* {
    return r.GetNameOfRegion(region).data();
  });
}

// The host's array must have room for all values that GetRGBOfRegion yields; no length is checked.
int TQor_ProcLinkRefinementGetRGBOfRegion(RefinementHandle refinement, int region, int* rgb) {
  return Do(rgb ? refinement : nullptr,
            [=](const TProcLinkRefinement& r) { std::ranges::copy(r.GetRGBOfRegion(region), rgb); });
}

int TQor_ProcLinkRefinementGetRegionsOfColor(RefinementHandle refinement, const unsigned char* colour,
                                             unsigned char* regions) {
  return Do(colour && regions ? refinement : nullptr, [=](const TProcLinkRefinement& r) {
    std::vector<double> device;
    // Turns percent of ink into device values that run the other way: 0 becomes 1, 30 becomes 0.7
    // and 100 becomes 0. The host must give one byte per channel.
    for (int ink = 0; ink < r.GetNrChannels(); ++ink) device.push_back(1 - colour[ink] / 100.0);
    // Shares go back as rounded percent, so 0.667 gives 67. The host needs one byte for each share
    // returned.
    std::ranges::transform(r.GetRegionsOfColor(device), regions,
                           [](double share) { return static_cast<unsigned char>(std::lround(100 * share)); });
  });
}

const int* TQor_ProcLinkRefinementGetUpdateMatrix(RefinementHandle refinement) {
  return Exported(refinement, static_cast<const int*>(nullptr), [](const TProcLinkRefinement& r) {
    // An empty matrix is answered with null explicitly, since data() of an empty container need
    // not be null. Otherwise the pointer leads into the refinement, which the host must keep.
    return r.GetUpdateMatrix().empty() ? nullptr : r.GetUpdateMatrix().data();
  });
}

std::shared_ptr<TProcLink> TQor_ProcLinkRefinementCreateProcLink(const TProcLink* link,
                                                                 RefinementHandle refinement) {
  using Link = std::shared_ptr<TProcLink>;
  return Exported(link ? refinement : nullptr, Link(), [=](const TProcLinkRefinement& r) {
    return WithLinks(*link->GetLibrary(), Link(), [&](TProcLinkFac& links) {
      // The found link serves just as proof that its library knows this product and name; the
      // destination comes from the link passed in. An unknown link gives null.
      const bool isKnown = links.FindProcLink(link->GetProduct(), link->GetName()) != nullptr;
      return isKnown ? MakeRefinementLink(r, link->GetProduct(), link->GetProcLinkPar().destination, {})
                     : nullptr;
    });
  });
}
