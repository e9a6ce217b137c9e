#include "devicelink/computed_profile.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/lab_grid.h"
#include "devicelink/profile_inks.h"
#include "devicelink/tproc_link.h"
#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/curves/mavel.h"
#include "platform/curves/pondi.h"
#include "platform/icc/iccmake.h"
#include "platform/icc/iccprofile.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"
#include "process/tproc_part.h"
#include "process/tproc_xyzdev.h"
#include "process/tprocfac.h"

namespace {

struct Fineness {
  TQor::Resolution resolution;
  int pointsB2A;
  int endOfA2B;  // the percentage at which the first table is ready
};
constexpr Fineness kFineness[] = {
    {TQor::Resolution{0}, 16, 10},
    {TQor::Resolution{1}, 24, 10},
    {TQor::Resolution{666}, 9, 10},
    {kSmallestProfile, 3, 80},
};
constexpr Fineness kFinest{kFinestProfile, 33, 10};

Fineness FinenessOf(TQor::Resolution resolution) {
  const auto* const found = std::ranges::find(kFineness, resolution, &Fineness::resolution);
  return found == std::end(kFineness) ? kFinest : *found;
}

// Calls `fill` for all points, part by part, and tells the host in between. False when a colour fails or the
// host stops the work.
bool Sample(const ICCProfileRequest& request, std::pair<int, int> percent, int points, bool isParallel,
            const std::function<int(int first, int end)>& fill) {
  constexpr int kThreshold = 16;
  const int way = percent.second - percent.first;
  const int part = request.progress ? std::max(1, points / way) : points;
  for (int done = 0; done < points; done += part) {
    const float share = static_cast<float>(done) / static_cast<float>(points);
    if (request.progress && request.progress(percent.first + share * way)) {
      reuse_warn(6, "TProcICCDev::TProcICCDev : Calculation of ICC profile was canceled");
      return false;
    }
    const int count = std::min(part, points - done);
    const auto fillPart = [&](int first, int end) { return fill(done + first, done + end); };
    if ((isParallel ? TQor::ParallelFor(fillPart, count, kThreshold) : fillPart(0, count)) != 0) return false;
  }
  return true;
}

// On each ink. Of a measured press those where it was measured.
int PointsA2B(TProc& source) {
  constexpr int kUsual = 11, kMost = 21;
  auto* const measured = dynamic_cast<TProcXYZDev*>(&source);
  const int levels = measured && measured->IsPrintProc() ? measured->GetNrOfLevels() : 0;
  return levels < 2 ? kUsual : std::min(levels, kMost);
}

bool HasLabAsInks(TProc& proc) {
  auto* const icc = dynamic_cast<TProcICCDev*>(&proc);
  return icc && icc->GetProfile()->IsLabProfile();
}

// A process with the inks of the profile alone, which finds inks for all colours. Null when it cannot be.
std::shared_ptr<TProc> SelectInks(const ICCProfileRequest& request) {
  const auto& source = request.source;
  if (!source || source->Load() != 0 || source->GetErrorCode() != 0 || source->IsEmptyProc() ||
      source->IsPseudoProc() || HasLabAsInks(*source))
    return nullptr;
  std::vector<int> inks = request.inkOrder;
  if (inks.empty()) {
    const auto cmyk = source->GetCmykInks();
    inks.assign(cmyk.begin(), cmyk.begin() + std::min(source->GetNrInks(), kMostInksOfProfile));
  }
  const auto isUsable = [&](int ink) {
    return ink >= 0 && ink < source->GetNrInks() && std::ranges::count(inks, ink) == 1;
  };
  if (inks.empty() || inks.size() > kMostInksOfProfile || !std::ranges::all_of(inks, isUsable))
    return nullptr;
  const bool areAll = std::ssize(inks) == source->GetNrInks() && std::ranges::is_sorted(inks);
  return areAll && !source->IsUnifiedProc() ? source
                                            : std::make_shared<TProcPart>(source, inks, source->GetName());
}

// What one ink becomes by the curve, in device values. Nothing, with a message, without such a curve.
std::optional<ProfileCurve> ReadCurve(const TLibrary& library, const std::string& name) {
  ProfileCurve curve, nominal, printed;
  for (std::size_t i = 0; i < curve.size(); ++i) curve[i] = static_cast<double>(i) / (curve.size() - 1);
  if (name.empty()) return curve;
  if (dgcif_get_perc_double(MavelDGCGetCourse(library.GetCurveFiles(), name), nominal, printed) != 0) {
    error_mess_fl("TProcICCDev::TProcICCDev : dgc file " + name + " could not be loaded");
    return std::nullopt;
  }
  std::ranges::transform(printed, curve.rbegin(), [](double percent) { return 1 - percent / 100; });
  return curve;
}

bool ReadCurves(const TLibrary& library, std::vector<std::string> names, int inks,
                std::vector<ProfileCurve>& curves) {
  names.resize(inks);
  for (const std::string& name : names) {
    const auto curve = ReadCurve(library, name);
    if (!curve) return false;
    curves.push_back(*curve);
  }
  return true;
}

void NameInks(const TProc& proc, TICCTables& tables) {
  using enum TQor::InkSetInk;
  const TLibrary& library = *proc.GetLibrary();
  const auto kinds = GetInkSetInks(library, proc.GetInkInfo(), true);
  for (std::size_t ink = 0; ink < kinds.size(); ++ink)
    tables.hasOtherInks |= kinds[ink] != None && kinds[ink] != std::array{Cyan, Magenta, Yellow, Black}[ink];
  for (const auto& [name, book] : proc.GetHeader().inks) {
    tables.inks.push_back(CompleteInk(library, {book, name}).GetInkName());
    tables.books.push_back(book);
  }
}

// The paper, or what covers it: the link that finds the inks compares colours with that, too.
bool FindGround(TProc& proc, TICCTables& tables) {
  const std::vector<double> noInk(proc.GetNrInks(), 1.0);
  return proc.ToXYZOneInit(noInk, tables.paper, {}) == 0;
}

// The first ink runs fastest.
bool FillA2B(const ICCProfileRequest& request, TProc& proc, TICCTables& tables) {
  const std::size_t inks = proc.GetNrInks();
  int points = 1;
  for (std::size_t ink = 0; ink < inks; ++ink) points *= tables.gridA2B;
  tables.lab.resize(3 * points);
  const auto fill = [&](int first, int end) {
    std::vector<double> device((end - first) * inks);
    for (int point = first; point < end; ++point)
      for (int ink = 0, rest = point; ink < std::ssize(tables.inks); ++ink, rest /= tables.gridA2B)
        device[(point - first) * inks + ink] =
            static_cast<double>(rest % tables.gridA2B) / (tables.gridA2B - 1);
    const auto colours = std::span(tables.lab).subspan(3 * first, 3 * (end - first));
    return PrintOnGround(proc, tables, device, colours) ? 0 : -1;
  };
  // The process itself uses all cores.
  return Sample(request, {0, FinenessOf(request.resolution).endOfA2B}, points, false, fill);
}

// A link that nobody else knows finds the inks.
std::shared_ptr<TProcLink> MakeLinkFromLab(const ICCProfileRequest& request,
                                           const std::shared_ptr<TProc>& proc) {
  constexpr double kD50 = 5000;
  // The own table of a profile made elsewhere follows no other.
  const bool isMappingChosen = request.gamutMapping > TQor::GamutMapping::Default;
  const auto processes = proc->GetLibrary()->GetProcFac();
  auto par = TProcLinkPar::Make("dorvu", processes ? processes->MakeLabProc(kD50) : nullptr, proc,
                                {.intent = TQor::RenderingIntent::Relative,
                                 .useB2A = request.resolution != kSmallestProfile && !isMappingChosen,
                                 .gamutMapping = request.gamutMapping,
                                 .gcr = request.gcr});
  return par ? std::make_shared<TProcLink>(std::move(*par)) : nullptr;
}

// For each point the device value of black that keeps it from changing much to any neighbour. None has less
// than before.
std::vector<double> SpreadBlack(const TICCTables& tables, const LabGrid& labs, std::size_t inks, int black) {
  // For a difference of 1 in L, a and b. With less black would come into lighter colours, which print dots of
  // it that show.
  constexpr std::array kMostChange{0.028, 0.015, 0.015};
  const int points = labs.CountPoints();
  std::vector<double> values(points);
  for (int point = 0; point < points; ++point) values[point] = tables.device[point * inks + black];
  for (int axis = 0, step = 1; axis < 3; ++axis, step *= tables.gridB2A) {
    const auto keepNear = [&](int point, int neighbour) {
      const double way = std::abs(labs.At(point)[axis] - labs.At(neighbour)[axis]);
      values[point] = std::min(values[point], values[neighbour] + kMostChange[axis] * way);
    };
    for (int point = 0; point < points; ++point)
      if (point / step % tables.gridB2A > 0) keepNear(point, point - step);
    for (int point = points; point-- > 0;)
      if (point / step % tables.gridB2A + 1 < tables.gridB2A) keepNear(point, point + step);
  }
  return values;
}

// Dark colours can be had with much black or with much of the other inks. Programs that read the profile mix
// neighbouring points, and half of each is lighter than both. So black comes in gradually, and sooner than it
// has to. Beyond the press there is no choice.
bool MixBlackGradually(TProc& proc, const LinkPipeline& link, const LabGrid& labs, TICCTables& tables) {
  constexpr int kThreshold = 64;
  constexpr double kByte = 1.0 / 255;
  const std::size_t inks = proc.GetNrInks();
  const int black = proc.GetKInk();
  if (black < 0) return true;
  const std::vector<double> least = SpreadBlack(tables, labs, inks, black);
  const auto change = [&](int first, int end) {
    const auto sample = link.MakeSampleWithBlack();
    for (int point = first; point < end; ++point) {
      const auto device = std::span(tables.device).subspan(point * inks, inks);
      if (tables.gamut[point] > 0 || device[black] < least[point] + kByte) continue;
      if (!sample(labs.At(point), least[point], device)) return -1;
    }
    return 0;
  };
  return TQor::ParallelFor(change, labs.CountPoints(), kThreshold) == 0;
}

bool FillB2A(const ICCProfileRequest& request, TProc& proc, TProcLink& fromLab, const LabGrid& labs,
             TICCTables& tables) {
  const auto link = fromLab.GetPipeline();
  if (!link) return false;
  const int points = labs.CountPoints();
  const std::size_t inks = proc.GetNrInks();
  tables.labAxes = labs.GetAxes();
  tables.device.resize(points * inks);
  tables.gamut.resize(points);
  const auto fill = [&](int first, int end) {
    const LinkSample sample = link->MakeSample(LinkPipeline::For::singleColours);
    for (int point = first; point < end; ++point) {
      double quality = 0;
      if (sample(labs.At(point), std::span(tables.device).subspan(point * inks, inks), &quality) != 0)
        return -1;
      tables.gamut[point] = quality >= -1 ? 0 : -quality;
    }
    return 0;
  };
  return Sample(request, {FinenessOf(request.resolution).endOfA2B, 100}, points, true, fill) &&
         MixBlackGradually(proc, *link, labs, tables);
}

TProc& OriginOf(const ICCProfileRequest& request) {
  return request.origin ? *request.origin : *request.source;
}

// What people see in the menus of their programs.
std::string DescriptionFor(const TProc& origin) {
  const std::string& chosen = origin.GetHeader().userName;
  return chosen.empty() ? "Vanu Profile \"" + origin.GetName() + "\" converted to ICC profile." : chosen;
}

std::string PrivateTagOf(const ICCProfileRequest& request, const TICCTables& tables) {
  ICCPrivateTag tag;
  tag.measuredProfileName = OriginOf(request).GetName();
  bool failed = false;
  tag.measuredProfileHash = OriginOf(request).GetContentHash(failed);
  if (failed) tag.measuredProfileHash.clear();
  tag.b2aGridPoints = tables.gridB2A;
  tag.dotGainSimulationCurves = request.dotGainCurves;
  tag.refinementCurves = request.refinementCurves;
  tag.dotGainSimulationCurves.resize(tables.inks.size());
  tag.refinementCurves.resize(tables.inks.size());
  tag.inkBooks = tables.books;
  tag.inkNames = tables.inks;
  if (request.gcr) tag.blackGeneration = request.gcr;
  tag.gamutMapping = request.gamutMapping;
  std::ostringstream text;
  tag.PrivateTagForBinaryStream(text);
  return text.str();
}

}  // namespace

std::shared_ptr<TProcICCDev> MakeICCDevProc(const ICCProfileRequest& request) {
  if (request.gcr && request.gcr->GetMostInk() <= 0) {
    error_mess_fl("TProcICCDev::TProcICCDev : The black-generation set " + request.gcr->GetName() +
                  " allows no ink. Its values are 1 for no ink and 0 for solid: 0.25 allows 300 percent.");
    return nullptr;
  }
  const auto proc = SelectInks(request);
  if (!proc) {
    error_mess_fl("TProcICCDev::TProcICCDev : Cannot compute an ICC profile of this process");
    return nullptr;
  }
  const TLibrary& library = *proc->GetLibrary();
  const auto fromLab = MakeLinkFromLab(request, proc);
  if (!fromLab) return nullptr;
  TICCTables tables;
  tables.type = proc->GetType();
  tables.gridA2B = PointsA2B(*request.source);
  tables.gridB2A = FinenessOf(request.resolution).pointsB2A;
  tables.description = DescriptionFor(OriginOf(request));
  NameInks(*proc, tables);
  if (!ReadCurves(library, request.dotGainCurves, proc->GetNrInks(), tables.dotGain) ||
      !ReadCurves(library, request.refinementCurves, proc->GetNrInks(), tables.refinement) ||
      !FindGround(*proc, tables) || !FillA2B(request, *proc, tables))
    return nullptr;
  const LabGrid labs(tables.gridB2A, tables.lab);
  if (!FillB2A(request, *proc, *fromLab, labs, tables) ||
      !PrepareForMixing(*proc, fromLab->GetProcLinkPar().GetMostInk(), labs, tables))
    return nullptr;
  tables.privateTag = PrivateTagOf(request, tables);
  auto profile = std::make_shared<TProcICCDev>(proc->GetLibrary(), TICCDeviceProf(tables).GetProfile());
  if (profile->GetErrorCode() != 0) return nullptr;
  // The only ink of a profile, and a fourth one of any name, count as black: text would be printed in that.
  if (profile->GetKInk() != proc->GetKInk() && !profile->NoteBlackInk(proc->GetKInk())) return nullptr;
  profile->SetName(OriginOf(request).GetName());
  return profile;
}
