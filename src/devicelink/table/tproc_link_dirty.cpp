#include "devicelink/table/tproc_link_dirty.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "devicelink/limits/ink_reduction.h"
#include "devicelink/table/ink_overprints.h"
#include "devicelink/table/table_sampling.h"
#include "devicelink/table/way_over_lab.h"
#include "devicelink/tproc_link_fac.h"
#include "inkset/inksettable.h"
#include "library/tconfig.h"
#include "library/tfngb.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

namespace {

using Group = TProcLinkDirty::Group;

int GetMostInks(const TLibrary& library) {
  return std::clamp(GetSetting(library, Settings::kInksTogether), 1, kMostInksOfTable);
}

// ---- images ----

class GroupConverter : public LinkConverter {
 public:
  struct Part {
    std::vector<int> inks;
    std::shared_ptr<const LinkConverter> converter;
  };

  // What all inks print together. Their colour comes from the layers, or without these from the first table;
  // the last table tells what is printed for it.
  struct Together {
    std::optional<InkOverprints> layers{};
    std::vector<md_tetrab> tables{};
  };

  GroupConverter(std::vector<Part> parts, Together together, const TProcLinkPar& par)
      : parts_(std::move(parts)),
        together_(std::move(together)),
        encoding_(par.encoding),
        curves_(par.encoding),
        reduction_(par),
        mostInk_(par.GetMostInk().GetBytes()),
        isLimited_(mostInk_ > 0 || par.GetMostInk().black < 1),
        isOnGround_(par.source->GetWFC() || !IsAppearanceMatch(par.intent)) {
    const LinkEncoding& encoding = par.encoding;
    auto& tables = together_.tables;
    if (!together_.layers)
      md_tetrab_LUT(tables.front(), std::vector(tables.front().inputs, curves_.in.data()), {});
    md_tetrab_LUT(tables.back(), {}, std::vector(tables.back().outputs, curves_.out.data()));
    const int noInk = encoding.outNoInk, range = noInk - encoding.outSolid;
    for (int byte = 0; byte < 256; ++byte) {
      toFree_[byte] = static_cast<std::uint8_t>(std::lround((byte - encoding.outSolid) * 255.0 / range));
      fromFree_[byte] = static_cast<std::uint8_t>(std::lround(byte * range / 255.0 + encoding.outSolid));
    }
  }

  int Convert(const LinkPixels& pixels) const override {
    Planes printed(pixels.out.size(), kChunk), next(pixels.out.size(), kChunk);
    const Planes source(pixels.in.size(), kChunk);
    const std::vector<const std::uint8_t*> planes(source.planes.begin(), source.planes.end());
    for (std::size_t first = 0; first < pixels.count; first += kChunk) {
      const PartOfPixels part(pixels, first, std::min(first + kChunk, pixels.count));
      LinkPixels chunk = part.Get();
      if (chunk.inStep != 1) {
        // Each ink is read several times.
        for (std::size_t ink = 0; ink < planes.size(); ++ink)
          Copy(chunk.in[ink], chunk.inStep, source.planes[ink], 1, chunk.count);
        chunk.in = planes;
        chunk.inStep = 1;
      }
      if (const int result = ConvertChunk(chunk, printed, next); result != 0) return result;
    }
    return 0;
  }

 private:
  static constexpr std::size_t kChunk = 256;
  static constexpr std::uint8_t kWhole = 32;  // a share
  struct Planes {
    Planes(std::size_t inks, std::size_t count) : bytes(inks * count) {
      for (std::size_t ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * count]);
    }
    std::vector<std::uint8_t> bytes;
    std::vector<std::uint8_t*> planes;
  };

  // The result is written last, since it may lie where the source was.
  int ConvertChunk(const LinkPixels& chunk, const Planes& printed, const Planes& next) const {
    std::uint8_t shares[kChunk]{};
    FindShares(chunk, shares);
    const auto isAlways = [&, count = chunk.count](std::uint8_t share) {
      int others = 0;
      for (std::size_t i = 0; i < count; ++i) others |= shares[i] ^ share;
      return others == 0;
    };
    if (!isAlways(kWhole))
      if (const int result = PrintGroups(chunk, printed, next); result != 0) return result;
    if (!isAlways(0)) PrintTogether(chunk, shares, printed, next);
    if (isLimited_) ReduceInks(printed.planes, chunk.count);
    for (std::size_t ink = 0; ink < chunk.out.size(); ++ink)
      if (chunk.out[ink]) Copy(printed.planes[ink], 1, chunk.out[ink], chunk.outStep, chunk.count);
    return 0;
  }

  bool IsAnyPrinting(const std::vector<const std::uint8_t*>& inks, std::size_t count) const {
    const auto isInk = [&](std::uint8_t byte) { return curves_.in[byte] != 0; };
    return std::ranges::any_of(inks, [&](const auto* ink) { return std::any_of(ink, ink + count, isInk); });
  }

  // The groups by themselves. Where several print, this is but the start of what they print together.
  int PrintGroups(const LinkPixels& chunk, const Planes& printed, const Planes& next) const {
    const std::uint8_t turned = encoding_.outSolid > encoding_.outNoInk ? 0 : 255;
    std::vector<const std::uint8_t*> in;
    for (const Part& part : parts_) {
      in.clear();
      for (const int ink : part.inks) in.push_back(chunk.in[ink]);
      const bool isFirst = &part == &parts_.front();
      if (!isFirst && !IsAnyPrinting(in, chunk.count)) continue;
      const int result = part.converter->Convert({.in = in,
                                                  .inStep = 1,
                                                  .out = isFirst ? printed.planes : next.planes,
                                                  .outStep = 1,
                                                  .count = chunk.count});
      if (result != 0) return result;
      for (std::size_t ink = 0; !isFirst && ink < chunk.out.size(); ++ink)
        TakeMore(next.planes[ink], turned, printed.planes[ink], chunk.count);
    }
    return 0;
  }

  // How much of each pixel inks of several groups print together: more and more within the first eighth of
  // the second group's inks. A ground or a paper that is printed, too, lies under all of them, and counts as
  // an ink of the first group.
  void FindShares(const LinkPixels& chunk, std::uint8_t* shares) const {
    std::uint8_t most[kChunk]{}, ofGroup[kChunk];
    const std::uint8_t turned = encoding_.inSolid > encoding_.inNoInk ? 0 : 255;
    const auto noInk = static_cast<std::uint8_t>(encoding_.inNoInk ^ turned);
    const std::size_t count = chunk.count;
    for (const Part& part : parts_) {
      const int least = isOnGround_ && &part == &parts_.front() ? noInk + kWhole : noInk;
      std::fill_n(ofGroup, count, static_cast<std::uint8_t>(least ^ turned));
      for (const int ink : part.inks) TakeMore(chunk.in[ink], turned, ofGroup, count);
      for (std::size_t i = 0; i < count; ++i) {
        const std::uint8_t amount = (ofGroup[i] ^ turned) - noInk, other = most[i];
        const std::uint8_t less = amount < other ? amount : other, share = less < kWhole ? less : kWhole;
        shares[i] = shares[i] < share ? share : shares[i];
        most[i] = amount < other ? other : amount;
      }
    }
  }

  // Plain enough for the compiler to take many bytes at once.
  static void Copy(const std::uint8_t* __restrict in, std::ptrdiff_t inStep, std::uint8_t* __restrict out,
                   std::ptrdiff_t outStep, std::size_t count) {
    for (; count > 0; --count, in += inStep, out += outStep) *out = *in;
  }
  // 255 turns bytes of which the lower ones are more ink.
  static void TakeMore(const std::uint8_t* __restrict plane, std::uint8_t turned,
                       std::uint8_t* __restrict most, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
      const std::uint8_t byte = plane[i] ^ turned, other = most[i] ^ turned;
      most[i] = (other < byte ? byte : other) ^ turned;
    }
  }
  static void Mix(const std::uint8_t* __restrict shares, const std::uint8_t* __restrict together,
                  std::uint8_t* __restrict printed, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
      const std::uint16_t share = shares[i], rest = kWhole - share;
      const std::uint16_t sum = printed[i] * rest + together[i] * share + kWhole / 2;
      printed[i] = static_cast<std::uint8_t>(sum / kWhole);
    }
  }

  void PrintTogether(const LinkPixels& chunk, const std::uint8_t* shares, const Planes& printed,
                     const Planes& next) const {
    const md_tetrab& table = together_.tables.back();
    const Planes made(table.inputs, kChunk);
    const std::vector<const std::uint8_t*> colours(made.planes.begin(), made.planes.end());
    if (together_.layers)
      together_.layers->Print(chunk.in, curves_.in, made.planes, chunk.count);
    else
      md_tetrab_interp(together_.tables.front(), chunk.in.data(), 1, made.planes.data(), 1, chunk.count);
    md_tetrab_interp(table, colours.data(), 1, next.planes.data(), 1, chunk.count);
    for (std::size_t ink = 0; ink < printed.planes.size(); ++ink)
      Mix(shares, next.planes[ink], printed.planes[ink], chunk.count);
  }

  // Each group keeps to the limit of the link by itself; over each other they exceed it.
  void ReduceInks(const std::vector<std::uint8_t*>& planes, std::size_t count) const {
    std::vector<int> inks(planes.size());
    for (std::size_t i = 0; i < count; ++i) {
      for (std::size_t ink = 0; ink < inks.size(); ++ink) inks[ink] = 255 - toFree_[planes[ink][i]];
      if (!reduction_.Apply(inks, mostInk_ > 0 ? mostInk_ : INT_MAX)) continue;
      for (std::size_t ink = 0; ink < inks.size(); ++ink) planes[ink][i] = fromFree_[255 - inks[ink]];
    }
  }

  const std::vector<Part> parts_;
  Together together_;
  const LinkEncoding encoding_;
  const EncodingCurves curves_;
  const InkReduction reduction_;
  const int mostInk_;  // on a spot, 255 for one solid; 0 for any amount
  const bool isLimited_;
  const bool isOnGround_;
  // How much of the paper an ink leaves free, and back.
  std::uint8_t toFree_[256], fromFree_[256];
};

// The points on each ink of a table over all of them that is made at once. With fewer than five, layers are
// more exact.
int PointsForAll(int inks) {
  constexpr double kMostVertices = 540'000;
  const int points = static_cast<int>(std::pow(kMostVertices, 1.0 / inks));
  return points < 5 ? 0 : points;
}

// Nothing when a colour fails or the callback stops the work.
std::optional<GroupConverter::Together> MakeTogether(TProcLink& link, const TProcLink::Progress& ask,
                                                     std::shared_ptr<const LinkPipeline> pipeline) {
  const TProcLinkPar& par = link.GetProcLinkPar();
  const int inks = par.source->GetNrInks(), points = PointsForAll(inks);
  const WayOverLab overLab(par, pipeline, points);
  GroupConverter::Together made;
  if (points > 0) {
    TableProgress progress(link, ask, overLab.CountVertices());
    auto tables = overLab.Sample(false, progress);
    if (!tables) return std::nullopt;
    made.tables = std::move(*tables);
    return made;
  }
  TableProgress progress(link, ask, InkOverprints::CountColours(inks) + overLab.CountPrinted());
  made.layers = InkOverprints::Make(*par.source, *pipeline, progress);
  auto printed = made.layers ? overLab.SamplePrinted(InkOverprints::ToLab, false, progress) : nullptr;
  if (!printed) return std::nullopt;
  made.tables.push_back(std::move(*printed));
  return made;
}

// ---- groups ----

// Runs of inks in the order in which they are printed, since later ones may hide earlier ones. Black stays
// with the process inks beside it, which make their black together.
std::vector<std::vector<int>> SplitInks(TProc& source, int most) {
  using TQor::InkSetInk;
  const auto kinds = GetInkSetInks(*source.GetLibrary(), source.GetInkInfo(), true);
  const int inks = source.GetNrInks();
  const auto isProcessInk = [&](int ink) {
    return ink == source.GetKInk() || kinds[ink] == InkSetInk::Cyan || kinds[ink] == InkSetInk::Magenta ||
           kinds[ink] == InkSetInk::Yellow;
  };
  int firstOfBlack = source.GetKInk(), endOfBlack = firstOfBlack + 1;
  while (firstOfBlack > 0 && isProcessInk(firstOfBlack - 1)) --firstOfBlack;
  while (endOfBlack < inks && isProcessInk(endOfBlack)) ++endOfBlack;

  std::vector<std::vector<int>> groups(1);
  for (int ink = 0; ink < inks; ++ink) {
    const int together = ink == firstOfBlack ? std::min(endOfBlack - firstOfBlack, most) : 1;
    if (std::ssize(groups.back()) + together > most) groups.emplace_back();
    groups.back().push_back(ink);
  }
  return groups;
}

std::shared_ptr<TProc> MakeProcOfGroup(const TProcLinkPar& par, const std::vector<int>& group) {
  const auto inks = par.source->GetInks();
  const auto black = std::ranges::find(group, par.source->GetKInk());
  TProcFac::Inks wanted{.inks = {},
                        .kInk = black == group.end() ? -1 : static_cast<int>(black - group.begin()),
                        .name = par.source->GetProposedName(),
                        .illuminant = par.illuminant,
                        .overprintModel = par.source->GetOverprintModel()};
  // The others print on what the first ones have printed.
  if (group.front() == 0) wanted.background = par.source->GetWFC();
  for (const int ink : group) wanted.inks.push_back(inks.empty() ? nullptr : inks[ink]);
  return par.GetLibrary()->GetProcFac()->MakeProc(wanted);
}

// The settings of the whole link for the inks of one group.
TProcLinkPar MakeParOfGroup(const TProcLinkPar& par, std::shared_ptr<TProc> source, bool isFirst) {
  const bool hasBlack = source->GetKInk() >= 0;
  const bool hasFurtherInks = par.destination->IsMCProc() && par.cmykPolicy == TQor::CmykPolicy::Off &&
                              !par.destination->InkMaskSelectsFirstFourOnly(par.inkMask);
  TProcLinkPar ofGroup = par;
  ofGroup.source = std::move(source);
  // The paper is printed once.
  if (!isFirst) ofGroup.intent = TQor::RenderingIntent::Relative;
  if (!hasBlack) {
    ofGroup.blackMap = hasFurtherInks ? TQor::BlackGeneration::Maximum : TQor::BlackGeneration::Separation;
    ofGroup.blackPointCompensation = false;
  }
  return ofGroup;
}

}  // namespace

bool TProcLinkDirty::IsNeededFor(const TProcLinkPar& par) {
  TProc& source = *par.source;
  const int inks = source.GetNrInks();
  if (par.unified || inks <= GetMostInks(*par.GetLibrary()) || EqualsCi(source.GetType(), "spec") ||
      source.IsUnifiedProc() || par.destination->IsPseudoProc())
    return false;
  return inks > kMostInksOfTable || !(source.IsICCProc() || source.IsMCProc());
}

std::shared_ptr<TProcLink> TProcLinkDirty::Make(TProcLinkPar par) {
  const std::shared_ptr<TProcLinkDirty> link(new TProcLinkDirty(std::move(par)));
  const auto loading = link->GetLibrary()->LockLoading();
  return link->MakeGroups() ? link : nullptr;
}

bool TProcLinkDirty::MakeGroups() {
  const TProcLinkPar& par = GetProcLinkPar();
  const std::tuple settings(par.source, par.destination, par.intent);
  if (settings == madeFor_) return true;
  const auto links = GetLibrary()->GetProcLinkFac();
  if (!links) {
    error_mess_fl("TProcLinkDirty::AddAllUserProcs : Unable to get procfac pointer");
    return false;
  }
  std::vector<Group> groups;
  for (auto& inks : SplitInks(*par.source, GetMostInks(*GetLibrary()))) {
    const auto proc = MakeProcOfGroup(par, inks);
    auto link =
        proc ? links->MakeProcLink(MakeParOfGroup(par, proc, groups.empty()), TProcLinkFac::Existing::reuse)
             : nullptr;
    if (!link) {
      error_mess_fl("TProcLinkDirty::AddAllUserProcs : Unable to convert a part of the inks alone");
      return false;
    }
    groups.push_back(
        {std::move(inks), std::move(link), proc->MakeFNgb({par.encoding.inNoInk, par.encoding.inSolid}, {})});
  }
  groups_ = std::move(groups);
  madeFor_ = settings;
  return true;
}

std::shared_ptr<const LinkConverter> TProcLinkDirty::ComputeTables() {
  const auto loading = GetLibrary()->LockLoading();
  if (!MakeGroups()) return nullptr;
  std::vector<GroupConverter::Part> parts;
  for (const Group& group : groups_) {
    // The host has asked to hear of this link.
    if (const auto& progress = GetProgress())
      group.link->SetProgressCallback(
          [this, &progress](TProcLink*, int total, int done) { return progress(this, total, done); });
    auto converter = group.link->GetConverter();
    if (GetProgress()) group.link->SetProgressCallback({});
    if (!converter) return nullptr;
    parts.push_back({group.inks, std::move(converter)});
  }
  const auto pipeline = GetPipeline();
  auto together = pipeline ? MakeTogether(*this, GetProgress(), pipeline) : std::nullopt;
  if (!together) return nullptr;
  return std::make_shared<GroupConverter>(std::move(parts), std::move(*together), GetProcLinkPar());
}

std::vector<std::shared_ptr<TProcLink>> TProcLinkDirty::GetSubLinks() {
  const auto loading = GetLibrary()->LockLoading();
  std::vector<std::shared_ptr<TProcLink>> links;
  std::ranges::transform(groups_, std::back_inserter(links), &Group::link);
  return links;
}

std::vector<std::shared_ptr<const TFNgb>> TProcLinkDirty::GetUserProcs() {
  const auto loading = GetLibrary()->LockLoading();
  std::vector<std::shared_ptr<const TFNgb>> hiding;
  std::ranges::transform(groups_, std::back_inserter(hiding), &Group::hiding);
  return hiding;
}

int TProcLinkDirty::GetTableResolution() const {
  const auto loading = GetLibrary()->LockLoading();
  return groups_.front().link->GetTableResolution();
}
