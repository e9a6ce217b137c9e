#include "devicelink/computed_profile.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <sstream>

#include "devicelink/black/tproc_link_gcr_par.h"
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

using Curve = std::array<double, 256>;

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
std::optional<Curve> ReadCurve(const TLibrary& library, const std::string& name) {
  Curve curve, nominal, printed;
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
                std::vector<Curve>& curves) {
  names.resize(inks);
  for (const std::string& name : names) {
    const auto curve = ReadCurve(library, name);
    if (!curve) return false;
    curves.push_back(*curve);
  }
  return true;
}

// The value at a place from 0 to 1.
double At(const Curve& curve, double place) {
  const double position = std::clamp(place, 0.0, 1.0) * (curve.size() - 1);
  const std::size_t below = std::min<std::size_t>(position, curve.size() - 2);
  return std::lerp(curve[below], curve[below + 1], position - below);
}

// Of a curve that rises from 0 to 1.
Curve Reverse(const Curve& curve) {
  Curve reverse;
  std::size_t next = 1;
  for (std::size_t i = 0; i < reverse.size(); ++i) {
    const double value = static_cast<double>(i) / (reverse.size() - 1);
    while (next + 1 < curve.size() && curve[next] < value) ++next;
    const double step = curve[next] - curve[next - 1];
    reverse[i] = (next - 1 + (step > 0 ? (value - curve[next - 1]) / step : 0)) / (curve.size() - 1);
  }
  return reverse;
}

// For each ink from device values to what the table holds. Between its points a table is straight, and
// colours are not straight in the amount of ink. Alone, an ink would best be told by the way that its colour
// has gone from solid to paper; among others it needs half of that bend.
bool MeasureInks(TProc& proc, std::vector<Curve>& curves) {
  const std::size_t inks = proc.GetNrInks();
  for (std::size_t ink = 0; ink < inks; ++ink) {
    Curve& curve = curves.emplace_back();
    const auto valueAt = [&](std::size_t i) { return static_cast<double>(i) / (curve.size() - 1); };
    std::vector<double> device(curve.size() * inks, 1.0), lab(3 * curve.size());
    for (std::size_t i = 0; i < curve.size(); ++i) device[i * inks + ink] = valueAt(i);
    if (proc.ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}) != 0) return false;
    curve[0] = 0;
    for (std::size_t i = 1; i < curve.size(); ++i) {
      const double* const at = &lab[3 * i];
      curve[i] = curve[i - 1] + std::hypot(at[0] - at[-3], at[1] - at[-2], at[2] - at[-1]);
    }
    const double way = curve.back();
    for (std::size_t i = 0; i < curve.size(); ++i)
      curve[i] = std::midpoint(valueAt(i), way > 0 ? curve[i] / way : valueAt(i));
  }
  return true;
}

// The table has room beyond no ink and solid, by a part of what lies between: whole levels of the curves that
// lead on from there.
constexpr int kLevels = 255, kLevelsOfRoom = 25, kLevelsOfInk = kLevels - 2 * kLevelsOfRoom;
constexpr double kRoom = static_cast<double>(kLevelsOfRoom) / kLevelsOfInk;

// From a point to one of the 27 around it, itself among them; 0 where the next one on that way isn't in the
// table.
int FindStep(int point, int neighbour, int grid) {
  int step = 0;
  for (int axis = 0, stride = 1; axis < 3; ++axis, stride *= grid, neighbour /= 3) {
    const int way = neighbour % 3 - 1, next = point / stride % grid + 2 * way;
    if (next < 0 || next >= grid) return 0;
    step += way * stride;
  }
  return step;
}

// At the edge of what is printed an ink comes to its end between two points. The outer one goes on as if
// there were more or less of it than that. Else colours at the edge, as solids, would be dull.
std::vector<double> GoBeyondEnds(const TICCTables& tables, std::size_t inks) {
  constexpr int kNeighbours = 27;
  constexpr double kTrace = 0.002;
  std::vector<double> table = tables.device;
  const auto isPrinted = [&](int point) { return tables.gamut[point] == 0; };
  for (int point = 0; point < std::ssize(tables.gamut); ++point) {
    if (isPrinted(point)) continue;
    int count = 0;
    std::vector<double> expected(inks);
    for (int neighbour = 0; neighbour < kNeighbours; ++neighbour) {
      const int step = FindStep(point, neighbour, tables.gridB2A), near = point + step, far = near + step;
      if (!isPrinted(near) || !isPrinted(far)) continue;
      ++count;
      for (std::size_t ink = 0; ink < inks; ++ink)
        expected[ink] += 2 * tables.device[near * inks + ink] - tables.device[far * inks + ink];
    }
    for (std::size_t ink = 0; count > 0 && ink < inks; ++ink) {
      double& value = table[point * inks + ink];
      if (value < kTrace) value = std::clamp(expected[ink] / count, -kRoom, value);
      if (value > 1 - kTrace) value = std::clamp(expected[ink] / count, value, 1 + kRoom);
    }
  }
  return table;
}

// A table that is right at its points misses all colours between them to the same side. Moved against its
// bend it misses them less, and to both sides.
std::vector<double> Balance(const std::vector<double>& table, int grid, std::size_t inks) {
  constexpr double kPartOfBend = 0.065;  // more would be best where no inks take over from others
  std::vector<double> balanced = table;
  std::size_t step = inks;
  for (int axis = 0; axis < 3; ++axis, step *= grid)
    for (std::size_t i = 0; i < table.size(); ++i)
      if (const std::size_t place = i / step % grid; place > 0 && place + 1 < static_cast<std::size_t>(grid))
        balanced[i] -= kPartOfBend * (table[i - step] + table[i + step] - 2 * table[i]);
  return balanced;
}

// Programs that read the profile look between the points of its table towards inks.
bool RefineB2A(TProc& proc, const MostInk& most, TICCTables& tables) {
  std::vector<Curve> curves;
  if (!MeasureInks(proc, curves)) return false;
  const std::size_t inks = curves.size();
  for (std::size_t i = 0; i < tables.device.size(); ++i)
    tables.device[i] = At(curves[i % inks], tables.device[i]);
  std::vector<Curve> toDevice;
  std::ranges::transform(curves, std::back_inserter(toDevice), Reverse);
  std::vector<double> balanced = Balance(GoBeyondEnds(tables, inks), tables.gridB2A, inks);
  for (std::size_t i = 0; i < balanced.size(); ++i) {
    const bool isMissing = tables.device[i] == 1;  // as all are on bare paper
    balanced[i] = std::clamp(balanced[i], isMissing ? 1 : -kRoom, 1 + kRoom);
  }
  constexpr double kTrace = 0.0005;
  const int black = proc.GetKInk();
  for (std::size_t point = 0; point < balanced.size(); point += inks) {
    const auto amountOf = [&](std::size_t ink) {
      const double value = balanced[point + ink];
      return 1 - At(toDevice[ink], value) - std::min(value, 0.0);
    };
    double all = 0;
    for (std::size_t ink = 0; ink < inks; ++ink) all += amountOf(ink);
    // Farther beyond bare paper light tints would be lost; at its very end some readers round to a trace of
    // ink.
    if (all == 0) std::fill_n(&balanced[point], inks, 1 + kTrace);
    if (all > most.all || (black >= 0 && most.black < 1 && amountOf(black) > most.black))
      std::copy_n(&tables.device[point], inks, &balanced[point]);
  }
  for (std::size_t i = 0; i < balanced.size(); ++i)
    tables.device[i] = (kLevelsOfRoom + kLevelsOfInk * balanced[i]) / kLevels;
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const Curve refinement = tables.refinement[ink];
    for (int level = 0; level <= kLevels; ++level) {
      const double value = static_cast<double>(level - kLevelsOfRoom) / kLevelsOfInk;
      tables.refinement[ink][level] = At(refinement, At(toDevice[ink], value));
    }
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
  const TProc::ToXYZPar par{.intent = TQor::RenderingIntent::Relative};
  const TLabSpace onGround(tables.paper);
  if (onGround.GetError() != 0) return false;
  const auto fill = [&](int first, int end) {
    std::vector<double> device((end - first) * inks);
    for (int point = first; point < end; ++point)
      for (int ink = 0, rest = point; ink < std::ssize(tables.inks); ++ink, rest /= tables.gridA2B)
        device[(point - first) * inks + ink] =
            static_cast<double>(rest % tables.gridA2B) / (tables.gridA2B - 1);
    const auto colours = std::span(tables.lab).subspan(3 * first, 3 * (end - first));
    if (proc.ToXYZ(device, colours, par) != 0) return -1;
    onGround.XYZToLab(colours, colours);
    TLabSpace::ClampLab(colours);
    return 0;
  };
  // The process itself uses all cores.
  return Sample(request, {0, FinenessOf(request.resolution).endOfA2B}, points, false, fill);
}

// Where the points of the table stand on a and b. One is at 0, as the last one on L is at 100: between points
// programs would print ink on bare paper. Dark colours, where black begins, lie close to the neutral axis.
// There the points stand twice as close as evenly spread ones, and half as close at the ends.
class ChromaAxis {
 public:
  explicit ChromaAxis(int grid) : neutral_(static_cast<double>((grid - 1) / 2) / (grid - 1)) {}

  double At(double place) const {
    const double way = place < neutral_ ? 1 - place / neutral_ : (place - neutral_) / (1 - neutral_);
    return std::copysign(kEnd * way / (2 - way), place - neutral_);
  }
  // From -128 to 127.996.
  Curve MakeCurve() const {
    constexpr double kStep = 257 / 256.0;
    constexpr int kAboveNeutral = 128;
    Curve curve;
    for (std::size_t i = 0; i < curve.size(); ++i) curve[i] = PlaceOf(kStep * static_cast<double>(i) - kEnd);
    // Straight through 0, which lies between two values.
    const double below = curve[kAboveNeutral - 1], way = kEnd / kStep - (kAboveNeutral - 1);
    curve[kAboveNeutral] = below + (neutral_ - below) / way;
    return curve;
  }

 private:
  static constexpr double kEnd = 128;

  double PlaceOf(double chroma) const {
    const double way = std::abs(chroma) / kEnd, share = 2 * way / (1 + way);
    return chroma < 0 ? neutral_ * (1 - share) : std::lerp(neutral_, 1.0, share);
  }

  double neutral_;
};

std::vector<Curve> MakeLabAxes(int grid) {
  constexpr double kWhite = 254;  // of the values from 0 to 100.390625
  Curve lightness;
  for (std::size_t i = 0; i < lightness.size(); ++i)
    lightness[i] = std::min(static_cast<double>(i) / kWhite, 1.0);
  const Curve chroma = ChromaAxis(grid).MakeCurve();
  return {lightness, chroma, chroma};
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

// The Lab at each point of a table; L runs fastest.
class LabGrid {
 public:
  explicit LabGrid(int grid) : grid_(grid), chroma_(grid) {}

  int CountPoints() const { return grid_ * grid_ * grid_; }
  std::array<double, 3> At(int point) const {
    const auto placeOf = [this](int step) { return static_cast<double>(step) / (grid_ - 1); };
    return {100 * placeOf(point % grid_), chroma_.At(placeOf(point / grid_ % grid_)),
            chroma_.At(placeOf(point / grid_ / grid_))};
  }

 private:
  int grid_;
  ChromaAxis chroma_;
};

// For each point the device value of black that keeps it from changing much to any neighbour. None has less
// than before.
std::vector<double> SpreadBlack(const TICCTables& tables, std::size_t inks, int black) {
  constexpr double kMostOnAxis = 3.2;  // a tenth of the ink between the points of the finest table
  const int grid = tables.gridB2A, points = static_cast<int>(tables.gamut.size());
  const double most = kMostOnAxis / (grid - 1);
  std::vector<double> values(points);
  for (int point = 0; point < points; ++point) values[point] = tables.device[point * inks + black];
  for (int step = 1; step < points; step *= grid) {
    const auto keepNear = [&](int point, int neighbour) {
      values[point] = std::min(values[point], values[neighbour] + most);
    };
    for (int point = 0; point < points; ++point)
      if (point / step % grid > 0) keepNear(point, point - step);
    for (int point = points; point-- > 0;)
      if (point / step % grid + 1 < grid) keepNear(point, point + step);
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
  const std::vector<double> least = SpreadBlack(tables, inks, black);
  const auto change = [&](int first, int end) {
    const auto sample = link.MakeSampleWithBlack();
    for (int point = first; point < end; ++point) {
      const auto device = std::span(tables.device).subspan(point * inks, inks);
      if (tables.gamut[point] > 0 || device[black] < least[point] + kByte) continue;
      if (!sample(labs.At(point), least[point], device)) return -1;
    }
    return 0;
  };
  const int points = labs.CountPoints();
  return (link.IsParallel() ? TQor::ParallelFor(change, points, kThreshold) : change(0, points)) == 0;
}

bool FillB2A(const ICCProfileRequest& request, TProc& proc, TProcLink& fromLab, TICCTables& tables) {
  const auto link = fromLab.GetPipeline();
  if (!link) return false;
  const LabGrid labs(tables.gridB2A);
  const int points = labs.CountPoints();
  const std::size_t inks = proc.GetNrInks();
  tables.labAxes = MakeLabAxes(tables.gridB2A);
  tables.device.resize(points * inks);
  tables.gamut.resize(points);
  const auto fill = [&](int first, int end) {
    const LinkSample sample = link->MakeSample();
    for (int point = first; point < end; ++point) {
      double quality = 0;
      if (sample(labs.At(point), std::span(tables.device).subspan(point * inks, inks), &quality) != 0)
        return -1;
      tables.gamut[point] = quality >= -1 ? 0 : -quality;
    }
    return 0;
  };
  return Sample(request, {FinenessOf(request.resolution).endOfA2B, 100}, points, link->IsParallel(), fill) &&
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
      !FindGround(*proc, tables) || !FillA2B(request, *proc, tables) ||
      !FillB2A(request, *proc, *fromLab, tables) ||
      !RefineB2A(*proc, fromLab->GetProcLinkPar().GetMostInk(), tables))
    return nullptr;
  tables.privateTag = PrivateTagOf(request, tables);
  auto profile = std::make_shared<TProcICCDev>(proc->GetLibrary(), TICCDeviceProf(tables).GetProfile());
  if (profile->GetErrorCode() != 0) return nullptr;
  profile->SetName(OriginOf(request).GetName());
  return profile;
}
