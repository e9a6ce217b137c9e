/*
 * Converts colours between inks and XYZ or Lab, singly or in parallel, and works out the paper
 * white from which Lab is measured. A conversion first prepares its direction with PrepareToXYZ or
 * PrepareFromXYZ, which initialise it under the library's loading lock, and then calls the Do
 * methods. Lab goes by way of XYZ, with a white that is the paper's, kept in whites_, or the
 * library's for the Absolute intent. Ink values run from 0 for full to 1 for none. A quality is
 * minus the CIE 1976 difference, so 0 is a hit.
 */
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <utility>

#include "colourdb/tcolorrep.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/numeric/finite.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"
#include "process/tproc.h"

namespace {

using TQor::RenderingIntent;

using Colour = std::array<double, 3>;

// Fewer colours than these are not worth waking other threads.
constexpr int kThreshold = 100;
// Colours that are worked on together stay in the fastest cache.
constexpr int kBlock = 256;
// Each thread adds to the common count in groups.
constexpr int kCountedTogether = 16;

bool IsD50(std::string_view illuminant) { return illuminant == "CIE Illuminant D50" || illuminant == "D50"; }

// Whether the XYZ could be that of any light.
bool IsColour(ColorIn xyz) {
  // NaN fails the comparison below too, so it counts as no colour, just like infinity.
  constexpr double kBrightest = 1e6;
  return std::ranges::all_of(xyz, [](double value) { return std::abs(value) < kBrightest; });
}

template <class T>
std::span<T> Part(std::span<T> values, std::size_t width, int first, int end) {
  return values.subspan(first * width, (end - first) * width);
}

int ForColours(const TProc& proc, std::size_t count, const std::function<int(int first, int end)>& convert,
               const std::function<void()>& callback = {}) {
  const int all = static_cast<int>(count);
  return proc.SupportsParallelConversion() ? TQor::ParallelFor(convert, all, kThreshold, callback)
                                           : convert(0, all);
}

// The inks of XYZ, or with a Lab space of Lab.
int FromColours(const TProc& proc, std::span<const double> colours, const TLabSpace* lab,
                std::span<double> device, std::span<double> quality, const TProc::FromXYZPar& par,
                const TProc::Cancel& cancel) {
  const std::size_t inks = proc.GetNrInks();
  // Apart in memory: all threads read the one for each colour, while some write the other.
  alignas(64) std::atomic<bool> stop = false;
  alignas(64) std::atomic<int> done = 0;
  const auto convert = [&](int first, int end) {
    int uncounted = 0;
    for (int i = first; i < end && !stop; ++i) {
      Colour xyz;
      std::ranges::copy(colours.subspan(3 * i, 3), xyz.begin());
      if (lab) lab->LabToXYZ(xyz, xyz);
      double unused;
      const auto found = device.subspan(i * inks, inks);
      double& foundQuality = quality.empty() ? unused : quality[i];
      if (proc.DoFromXYZ(xyz, found, foundQuality, par) != 0) {
        // A failure for a colour that could exist ends the block with -1. One that no light could
        // have, such as NaN or 2e6, gets bare paper and the worst quality, and the loop goes on.
        if (IsColour(xyz)) return -1;
        std::ranges::fill(found, 1.0);
        foundQuality = -std::numeric_limits<double>::infinity();
      }
      // A block of 40 colours adds 16, 16 and at its end the remaining 8, so the threads seldom
      // touch the common counter. Without a cancel nothing is counted.
      if (cancel && (++uncounted == kCountedTogether || i + 1 == end)) done += std::exchange(uncounted, 0);
    }
    return 0;
  };
  const auto ask = [&] {
    // Once stop is true, cancel isn't asked again. The blocks then end early but still return 0,
    // so the result alone doesn't tell a cancelled conversion from a finished one.
    if (!stop) stop = cancel(done);
  };
  return ForColours(proc, colours.size() / 3, convert, cancel ? std::function<void()>(ask) : nullptr);
}

// Looks with all inks for those colours that cyan, magenta, yellow and black miss by more than the tolerance.
int ConvertMissed(TProc& proc, std::span<const double> lab, std::span<double> device,
                  std::span<double> quality, const TProc::FromLabOptions& options,
                  const TProc::FromXYZPar& par) {
  // Stays empty for CIE 1976, since the first pass has left minus that difference in quality. For
  // other formulas the inks are converted back to Lab.
  std::vector<double> printed;
  if (options.difference != TQor::DifferenceFunction::CIE1976) {
    printed.resize(lab.size());
    if (proc.ToLab(device, printed, {.intent = options.intent, .illuminant = options.illuminant}) != 0)
      return -1;
  }
  const auto miss = [&](std::size_t i) {
    if (printed.empty()) return -quality[i];
    return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(
        lab.subspan(3 * i).first<3>(), std::span(printed).subspan(3 * i).first<3>(), options.difference));
  };
  const std::size_t inks = proc.GetNrInks();
  std::vector<std::size_t> missed;
  std::vector<double> labs, devices, qualities;
  for (std::size_t i = 0; i < quality.size(); ++i) {
    // The negated test passes over a NaN. With CIE 1976 a quality of minus infinity gives an
    // infinite miss, so that colour is tried again.
    if (!(miss(i) > options.tolerance)) continue;
    missed.push_back(i);
    labs.insert(labs.end(), &lab[3 * i], &lab[3 * i] + 3);
    devices.insert(devices.end(), &device[i * inks], &device[i * inks] + inks);
  }
  qualities.resize(missed.size());
  const int result = proc.FromLab(labs, devices, qualities, options.intent, par);
  // Here k counts the missed colours and missed[k] is the place in the full arrays: if colours 3
  // and 7 missed, k = 1 writes to colour 7.
  for (std::size_t k = 0; k < missed.size(); ++k) {
    std::copy_n(&devices[k * inks], inks, &device[missed[k] * inks]);
    quality[missed[k]] = qualities[k];
  }
  return result;
}

}  // namespace

// ---- one direction ----

int TProc::PrepareToXYZ(const ToXYZPar& par) {
  // Asked first without the lock, which is enough once it is initialised, and again under it, as
  // another thread may have done the work meanwhile.
  if (IsToXYZInitialised(par)) return 0;
  const auto lock = GetLibrary()->LockLoading();
  return IsToXYZInitialised(par) || InitToXYZ(par) == 0 ? 0 : -1;
}

int TProc::PrepareFromXYZ(const FromXYZPar& par) {
  if (IsFromXYZInitialised(par)) return 0;
  const auto lock = GetLibrary()->LockLoading();
  return IsFromXYZInitialised(par) || InitFromXYZ(par) == 0 ? 0 : -1;
}

int TProc::ToXYZOneInit(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) {
  return PrepareToXYZ(par) == 0 && AllFinite(device) ? DoToXYZ(device, xyz, par) : -1;
}

bool TProc::ToLabOneInit(std::span<const double> device, ColorOut lab, const ToXYZPar& par) {
  return PrepareToXYZ(par) == 0 && AllFinite(device) && DoToLabArray(device, lab, par);
}

int TProc::ToXYZVariantOneInit(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) {
  return PrepareToXYZ(par) == 0 ? DoToXYZVariant(device, xyz, par) : -1;
}

int TProc::FromXYZOneInit(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) {
  return PrepareFromXYZ(par) == 0 ? DoFromXYZ(xyz, device, quality, par) : -1;
}

int TProc::DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const {
  const std::size_t inks = GetNrInks();
  // The number of colours comes from xyz, so device must hold at least as many rows. The first
  // failure ends the loop and leaves the colours before it written.
  for (std::size_t i = 0; i < xyz.size() / 3; ++i)
    if (const int result = DoToXYZ(device.subspan(i * inks, inks), xyz.subspan(3 * i).first<3>(), par))
      return result;
  return 0;
}

// ---- any number of colours ----

int TProc::ToXYZ(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) {
  if (PrepareToXYZ(par) != 0 || !AllFinite(device)) return -1;
  return ForColours(*this, xyz.size() / 3, [&](int first, int end) {
    return DoToXYZArray(Part(device, GetNrInks(), first, end), Part(xyz, 3, first, end), par) == 0 ? 0 : -1;
  });
}

int TProc::ToLab(std::span<const double> device, std::span<double> lab, const ToXYZPar& par) {
  if (PrepareToXYZ(par) != 0 || !AllFinite(device)) return -1;
  const auto space = GetLabSpace(par.intent, par.illuminant, par.observer);
  if (!space) return -1;
  return ForColours(*this, lab.size() / 3, [&](int first, int end) {
    for (; first < end; first += kBlock) {
      // The XYZ goes into the caller's Lab memory and is turned into Lab in place while it is
      // still in the cache. A range of 600 colours is done in blocks of 256, 256 and 88.
      const int last = std::min(first + kBlock, end);
      const auto colours = Part(lab, 3, first, last);
      if (DoToXYZArray(Part(device, GetNrInks(), first, last), colours, par) != 0) return -1;
      space->XYZToLab(colours, colours);
      TLabSpace::ClampLab(colours);
    }
    return 0;
  });
}

int TProc::FromXYZ(std::span<const double> xyz, std::span<double> device, std::span<double> quality,
                   const FromXYZPar& par, const Cancel& cancel) {
  return PrepareFromXYZ(par) == 0 ? FromColours(*this, xyz, nullptr, device, quality, par, cancel) : -1;
}

int TProc::FromLab(std::span<const double> lab, std::span<double> device, std::span<double> quality,
                   RenderingIntent intent, const FromXYZPar& par, const Cancel& cancel) {
  if (PrepareFromXYZ(par) != 0) {
    error_mess_fl("TProc::FromLab : FromXYZ() initialization failed");
    return -1;
  }
  const auto space = GetLabSpace(intent, par.illuminant, par.observer, "TProc::FromLab");
  return space ? FromColours(*this, lab, &*space, device, quality, par, cancel) : -1;
}

int TProc::FromLab(std::span<const double> lab, std::span<double> device, std::span<double> quality,
                   const FromLabOptions& options, const Cancel& cancel) {
  // The parameters hold a pointer to this local map, so it has to live until the second pass is
  // over.
  TMap map = MakeConversionMap(options.intent, options.gamutMapping, options.blackGeneration);
  map.blackValue = GetBlackValue(options.blackGeneration);
  // If this is true there are two passes: the first keeps to the policy's inks, and the second
  // takes options.limits as given for those colours that came out too far off.
  const bool prefersCmyk = options.cmykPolicy == TQor::CmykPolicy::WithinTolerance && KnowsCmykAlone();
  FromXYZPar par{.map = &map,
                 .illuminant = options.illuminant,
                 .resolution = options.resolution,
                 .prefersProfileTable = options.prefersProfileTable,
                 .limits = KeepToPolicy(options.cmykPolicy, options.limits)};

  std::vector<double> ownQuality;
  // ConvertMissed reads the qualities of the first pass, so they are needed even if the caller
  // didn't ask for them.
  if (prefersCmyk && quality.empty()) quality = ownQuality = std::vector<double>(lab.size() / 3);
  std::atomic<bool> cancelled = false;
  // A cancelled run returns 0 as well, so the answer is also kept here. Otherwise the second pass
  // would start on unfinished inks.
  const auto ask = [&](int done) { return cancelled = cancel(done); };
  const int result = FromLab(lab, device, quality, options.intent, par, cancel ? Cancel(ask) : nullptr);
  if (result != 0 || cancelled || !prefersCmyk) return result;
  par.limits = options.limits;
  return ConvertMissed(*this, lab, device, quality, options, par);
}

int TProc::FromLabMWP(ColorIn lab, std::span<double> device, double& quality, const FromXYZPar& par) {
  const auto space =
      GetLabSpace(RenderingIntent::Relative, par.illuminant, par.observer, "TProc::FromLabMWP");
  if (!space) return -1;
  Colour xyz;
  space->LabToXYZ(lab, xyz);
  return FromXYZOneInit(xyz, device, quality, par);
}

// ---- lights and whites ----

const TIlluminant* TProc::ResolveIlluminant(const TIlluminant* given) const {
  // With no light given, the process's own counts, or the library's default if it names none. A
  // given light has to agree with the process's own, or the result is null; the two names of D50
  // agree with each other.
  const std::string& own = header_.illum;
  if (!given && own.empty()) return GetLibrary()->GetDefaultIlluminant();
  if (!given) return GetLibrary()->GetIlluminantFactory()->GetLastIlluminant(own);
  const std::string& name = given->GetName();
  return own.empty() || own == name || (IsD50(own) && IsD50(name)) ? given : nullptr;
}

std::optional<TLabSpace> TProc::GetLabSpace(RenderingIntent intent, const TIlluminant* illuminant,
                                            const TObserver* observer, std::string_view caller) {
  Colour white;
  // Absolute measures from the white of the light. The other intents measure from the bare paper,
  // so that paper itself comes out as Lab 100, 0, 0.
  if (intent == RenderingIntent::Absolute)
    GetLibrary()->GetWhiteXYZ(illuminant, observer, white);
  else if (GetWhiteXYZ(illuminant, observer, white) != 0)
    return std::nullopt;
  const TLabSpace lab(white);
  if (!lab.GetError()) return lab;
  error_mess_fl(std::string(caller) + " : No Lab Space, or bad Lab space");
  return std::nullopt;
}

const TProc::WhiteInfo* TProc::GetWhiteInfo(const TIlluminant* illuminant, const TObserver* observer) {
  // Nulls are replaced before the search, so that asking for the defaults by null or by pointer
  // finds the same entry.
  if (!illuminant) illuminant = GetLibrary()->GetDefaultIlluminant();
  if (!observer) observer = GetLibrary()->GetDefaultObserver();
  const auto isIt = [&](const WhiteInfo& info) {
    return info.illuminant == illuminant && info.observer == *observer;
  };
  if (const WhiteInfo* const known = whites_.Find(isIt)) return known;
  Colour white;
  // A white that can't be worked out isn't kept, so the next call tries again.
  if (PaperWhiteToXYZ(illuminant, observer, white) != 0) return nullptr;
  return whites_.Add({illuminant, *observer, white, TLabSpace(white)}, isIt);
}

int TProc::GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) {
  const WhiteInfo* const info = GetWhiteInfo(illuminant, observer);
  if (!info) return -1;
  std::ranges::copy(info->white, xyz.begin());
  return 0;
}

bool TProc::IsPaper(ColorIn xyz) {
  // Solid black on glossy paper reflects more.
  constexpr double kLeast = 0.2;
  return TLabSpace(xyz).GetError() == 0 && std::ranges::min(xyz) >= kLeast;
}

bool TProc::LacksPaper() {
  const WhiteInfo* const info = GetWhiteInfo(nullptr, nullptr);
  // Print processes need a white that could be paper; for others it is enough that it makes a Lab
  // space. If no white can be worked out at all, that isn't reported here.
  if (!info || (IsPrintProc() ? IsPaper(info->white) : info->lab.GetError() == 0)) return false;
  error_mess_fl("\"" + GetName() + "\" has no colour for the bare paper, to which all others are compared.");
  return true;
}

int TProc::PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) {
  // This has to stay with XYZ: for intents other than Absolute, ToLab asks for the paper white
  // through GetLabSpace and would lead back here.
  const std::vector<double> noInk(GetNrInks(), 1.0);
  return ToXYZVariantOneInit(noInk, xyz, {.illuminant = illuminant, .observer = observer}) == 0 ? 0 : -1;
}

// ---- bytes ----

void TProc::BytesToDevice(std::span<const std::uint8_t> bytes, int high, int low,
                          std::span<double> device) const {
  // The byte high stands for 1 and low for 0. Either may be the larger, but they must differ, as
  // their difference divides. With high 0 and low 255, the byte 51 gives (51 - 255) / (0 - 255) =
  // 0.8.
  std::ranges::transform(bytes, device.begin(),
                         [=](int byte) { return static_cast<double>(byte - low) / (high - low); });
}

void TProc::DeviceToBytes(std::span<const double> device, int high, int low,
                          std::span<std::uint8_t> bytes) const {
  std::ranges::transform(device, bytes.begin(), [=](double value) {
    // With high 0 and low 255, 0.8 gives round(-204 + 255) = 51 again. Results beyond a byte are
    // held to 0 or 255, and NaN fails the test and becomes 0, since casting such values would be
    // undefined.
    const double byte = std::round((high - low) * value + low);
    return static_cast<std::uint8_t>(byte > 0 ? std::min(byte, 255.0) : 0);
  });
}

// ---- what can be printed ----

bool TProc::IsInsideGamut(const TIlluminant* illuminant, const TObserver* observer, ColorIn xyz) {
  const TMap map = MakeConversionMap(RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                     TQor::BlackGeneration::None);
  const FromXYZPar par{
      .map = &map, .illuminant = illuminant, .observer = observer, .resolution = TQor::Resolution{2}};
  std::vector<double> device(GetNrInks());
  // Starts below 0, so that a conversion that leaves it alone counts as outside. As quality is
  // minus the difference, a colour that is missed stays below 0 too.
  double quality = -1;
  return FromXYZOneInit(xyz, device, quality, par) == 0 && quality >= 0;
}

std::unique_ptr<TOneMeasurement> TProc::ToMeasurement(std::span<const double> device, bool spectral) {
  const TLibrary& library = *GetLibrary();
  const ToXYZPar par{.illuminant = library.GetDefaultIlluminant(),
                     .observer = library.GetDefaultObserver(),
                     .geometry = library.GetDefaultGeometry()};
  Colour white, lab;
  if (ToLab(device, lab, par) != 0) return nullptr;
  std::unique_ptr<TOneMeasurement> measured;
  if (spectral) {
    if (const auto colour = cdb_color_new_spectral(cdbi_color_new(GetLibrary(), lab, "lab")))
      measured = cdb_color_to_measurement(colour, device);
  } else {
    library.GetWhiteXYZ(par.illuminant, par.observer, white);
    measured = std::make_unique<TLABMeasurement>(lab[0], lab[1], lab[2], white, *par.geometry,
                                                 *par.illuminant, *par.observer, device);
  }
  return measured && !measured->GetError() ? std::move(measured) : nullptr;
}
