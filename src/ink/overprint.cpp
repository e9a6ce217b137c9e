#include "ink/overprint.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <functional>
#include <string>
#include <utility>

#include "colourdb/sfm_mon.h"
#include "ink/tprintingtechnique.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/parallel/made_once.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

namespace {

using TQor::RenderingIntent;

using XYZ = std::array<double, 3>;
using RGB = std::array<double, 3>;  // 0 to 255, on the wide-gamut monitor

std::nullptr_t Fail(std::string_view problem) {
  error_mess_fl("TBackground::NewColor : " + std::string(problem));
  return nullptr;
}

constexpr int kFullLevel = 255;
constexpr double kWhite = 255;  // of the monitor

constexpr std::string_view kNoRGB = "Error retrieving wide-gamut RGB from background and overprint colors.";

Spectrum SpectrumOf(const ColourHandle& colour) {
  Spectrum spectrum;
  std::ranges::copy(colour->GetStoredValues(), spectrum.begin());
  return spectrum;
}

const XYZ& WhiteOfMonitor() {
  static const XYZ white = [] {
    XYZ xyz;
    sfm_mon_XYZ_from_dev(GetWideGamutMonitor(), RGB{255, 255, 255}, xyz);
    return xyz;
  }();
  return white;
}

// The white becomes that of the monitor.
RGB ToRGB(XYZ xyz, const XYZ& white) {
  RGB rgb;
  TLabSpace::XYZToLabToXYZ(white, WhiteOfMonitor(), xyz);
  ClipToMonitor(GetWideGamutMonitor(), xyz, rgb);
  return rgb;
}

// Beside its white, as the Lab tells it.
template <class Lab>
std::optional<RGB> GetRGB(const std::optional<Lab>& lab) {
  if (!lab) return std::nullopt;
  XYZ xyz;
  TLabSpace(WhiteOfMonitor()).LabToXYZ(*lab, xyz);
  return ToRGB(xyz, WhiteOfMonitor());
}

// Of two values of the monitor. With its gamma the light of both is mixed.
double Mix(double from, double to, double share, double gamma) {
  if (gamma == 1 || share == 0 || share == 1) return from * (1 - share) + to * share;
  return std::pow(std::pow(from, gamma) * (1 - share) + std::pow(to, gamma) * share, 1 / gamma);
}

// What the ink does to a white ground.
Spectrum WithoutPaper(const Spectrum& ink, const Spectrum& paper) {
  constexpr double kLeastPaper = 0.0001;
  Spectrum filter;
  for (std::size_t i = 0; i < filter.size(); ++i)
    filter[i] = ink[i] / (paper[i] > 0 ? paper[i] : kLeastPaper);
  return filter;
}

}  // namespace

// ---- what is known before any device value ----

struct Overprint::Prepared {
  struct Ink {
    std::shared_ptr<const TRealInk> measured;  // null for an ink known by one colour
    std::shared_ptr<const TPit> dotGain;
    // Of a measured one, at the 256 amounts that images have, from the first colour on that has the ink.
    using Layers = std::vector<TRealInk::Layer>;
    std::shared_ptr<MadeOnce<Layers>> layers = std::make_shared<MadeOnce<Layers>>();
    std::optional<std::size_t> ofTechnique;  // its number there
    bool isSpectral = false, isOfPress = false;
    double opacity = 0;
    // On its paper, and what it does to a white ground: of a spectral one, and unless everything is spectral.
    Spectrum onWhite{}, filter{};
    RGB onWhiteRGB{}, filterRGB{};

    // Of a measured one. What has to be calculated is kept in `own`.
    const TRealInk::Layer* GetLayer(double free, TRealInk::Layer& own) const;
    // As an ink known by one colour.
    void Print(double free, Spectrum& printed) const;
    void Print(double free, RGB& printed) const;
  };

  explicit Prepared(const std::shared_ptr<TLibrary>& of)
      : library(of), light(*of->GetDefaultIlluminant(), *of->GetDefaultObserver()) {
    light.GetXYZWhite(lightWhite);
  }

  bool PrepareRGB(std::span<const InkHandle> handles, Ground ground);  // false when a colour has none
  RGB GetRGB(const Spectrum& spectrum) const;
  // Opaque inks look beside this paper as beside their own.
  void TakeInksToPaper();

  std::shared_ptr<TLibrary> library;
  TIlluminantAndObserver light;  // in which all is mixed that is no spectrum
  XYZ lightWhite;
  ColourHandle substrate;
  std::shared_ptr<const TPrintingTechnique> technique;  // null when no ink needs it
  std::vector<Ink> inks;
  Spectrum ground{};               // of a spectral substrate
  TRealInk::PaperBeneath paper{};  // before any ink
  bool isSpectral = false, hasLook = false;
  // Unless everything is spectral: of the substrate, and of the white of its process.
  RGB groundRGB{};
  XYZ white{};
  XYZ bare{};  // of a substrate without a spectrum
};

const TRealInk::Layer* Overprint::Prepared::Ink::GetLayer(double free, TRealInk::Layer& own) const {
  const std::size_t level = free > 0 ? std::min(free, 1.0) * kFullLevel + 0.5 : 0;
  constexpr double kRounding = 1e-12;  // of what a byte leaves free
  const auto make = [this] {
    Layers all;
    all.reserve(kFullLevel + 1);
    for (int each = 0; each <= kFullLevel; ++each)
      all.push_back(measured->GetLayer(each / double{kFullLevel}, dotGain.get()));
    return all;
  };
  if (std::abs(free - level / double{kFullLevel}) < kRounding) return &(*layers->Get({}, make))[level];
  own = measured->GetLayer(free, dotGain.get());
  return &own;
}

void Overprint::Prepared::Ink::Print(double free, Spectrum& printed) const {
  for (std::size_t i = 0; i < printed.size(); ++i) {
    const double solid = (1 - opacity) * printed[i] * filter[i] + opacity * onWhite[i];
    // Glowing paper and inks send back more than all light.
    const double most = std::max({1.0, printed[i], onWhite[i]});
    printed[i] = std::min(solid * (1 - free) + printed[i] * free, most);
  }
}

void Overprint::Prepared::Ink::Print(double free, RGB& printed) const {
  for (std::size_t i = 0; i < printed.size(); ++i) {
    const double solid = (1 - opacity) * printed[i] * filterRGB[i] / kWhite + opacity * onWhiteRGB[i];
    // Tints of a spectral ink are shares of the light, as where everything is spectral.
    const double gamma = isSpectral && !measured ? GetWideGamutMonitor().gammas[0] : 1;
    printed[i] = Mix(solid, printed[i], free, gamma);
  }
}

std::shared_ptr<const Overprint> Overprint::Make(const ColourHandle& substrate, std::vector<InkHandle> inks,
                                                 std::shared_ptr<const TPrintingTechnique> technique,
                                                 Ground ground) {
  if (!substrate) return Fail("Error getting ink on white from background ink (2).");
  auto made = std::make_unique<Prepared>(substrate->GetLibrary());
  std::size_t ofTechnique = 0;
  for (const InkHandle& handle : inks) {
    Prepared::Ink& ink = made->inks.emplace_back();
    ink.isOfPress = ink.isSpectral = !handle;
    if (ink.isOfPress) continue;
    const ColourHandle onWhite = handle->GetInkOnWhite();
    if (!onWhite || handle->LoadAllData() != 0)
      return Fail("Error getting ink on white of current overprint color.");
    ink.measured = handle->GetRealInk();
    ink.dotGain = handle->GetRealPit();
    ink.opacity = handle->GetOpacity();
    ink.isSpectral = cdb_color_is_spec(onWhite);
    if (technique && ink.measured) {
      ink.ofTechnique = ofTechnique++;
      made->technique = technique;
    }
    made->hasLook |= ink.measured && ink.measured->HasLook();
    if (!ink.isSpectral) continue;
    const ColourHandle paper = handle->GetWhite();
    if (!paper) return Fail("Error getting white of current overprint color (1).");
    ink.onWhite = SpectrumOf(onWhite);
    ink.filter = WithoutPaper(ink.onWhite, SpectrumOf(paper));
  }

  // A technique needs a spectrum to print on.
  made->substrate = made->technique ? cdb_color_new_spectral(substrate) : substrate;
  const bool startsSpectral = cdb_color_is_spec(made->substrate);
  if (startsSpectral) made->ground = SpectrumOf(made->substrate);
  made->isSpectral = startsSpectral && std::ranges::all_of(made->inks, &Prepared::Ink::isSpectral);
  if (!made->isSpectral && !made->PrepareRGB(inks, ground)) return Fail(kNoRGB);
  if (ground == Ground::paper) made->TakeInksToPaper();
  return std::shared_ptr<const Overprint>(new Overprint(std::move(made)));
}

RGB Overprint::Prepared::GetRGB(const Spectrum& spectrum) const {
  XYZ xyz;
  light.GetXYZ(spectrum, xyz);
  return ToRGB(xyz, lightWhite);
}

bool Overprint::Prepared::PrepareRGB(std::span<const InkHandle> handles, Ground on) {
  for (std::size_t i = 0; i < inks.size(); ++i) {
    Ink& ink = inks[i];
    if (ink.isOfPress) return false;
    const auto onWhite = ::GetRGB(
        handles[i]->GetLabValue(nullptr, nullptr, TInk::RelativeTo::paper, RenderingIntent::Relative));
    if (!onWhite) return false;
    ink.onWhiteRGB = *onWhite;
    ink.filterRGB = ink.isSpectral ? GetRGB(ink.filter) : *onWhite;
  }
  if (!cdb_color_is_spec(substrate)) {
    const auto paper = cdb_color_get_xyz(substrate, nullptr, nullptr, RenderingIntent::Absolute);
    if (!paper) return false;
    bare = *paper;
    if (on == Ground::paper) {
      groundRGB.fill(kWhite);
      white = bare;
      return true;
    }
  }
  const auto ofGround = ::GetRGB(cdb_color_get_values(substrate, "lab"));
  const auto processes = library->GetProcFac();
  if (!ofGround || !processes) return false;
  groundRGB = *ofGround;
  const auto proc = processes->MakeProc(substrate->GetProcess());
  return proc && proc->GetWhiteXYZ(nullptr, nullptr, white) == 0;
}

void Overprint::Prepared::TakeInksToPaper() {
  paper.bare = 1;
  for (Ink& ink : inks) {
    if (ink.isSpectral && cdb_color_is_spec(substrate))
      std::ranges::transform(ink.filter, ground, ink.onWhite.begin(), std::multiplies());
    for (std::size_t i = 0; i < ink.onWhiteRGB.size(); ++i)
      ink.onWhiteRGB[i] = ink.filterRGB[i] * groundRGB[i] / kWhite;
  }
}

Overprint::Overprint(std::unique_ptr<const Prepared> prepared) : prepared_(std::move(prepared)) {}

Overprint::~Overprint() = default;

bool Overprint::IsSpectral() const { return prepared_->isSpectral; }

// ---- spectra ----

struct Overprint::Printer::State {
  using Sheet = TPrintingTechnique::Sheet;

  explicit State(const Prepared& overprint)
      : made(overprint), light(overprint.light), bare{overprint.ground}, steps(made.inks.size()) {}

  // The spectral inks. Others are left out.
  const Sheet& Print(std::span<const double> device, std::span<const Spectrum> ofPress = {});
  // All inks, as XYZ. Nothing where the bare substrate or a spectrum tells the colour.
  std::optional<XYZ> Mix(std::span<const double> device);
  // Inks without a spectrum mostly lie on the same sheet.
  const RGB& GetRGB(const Sheet& sheet);

  const Prepared& made;
  TIlluminantAndObserver light;
  const Sheet bare;
  // Of each ink at the last colour: neighbours in a grid differ in one of them.
  struct Step {
    // Of an ink that prints. Most colours have few of many inks.
    struct Printed {
      const TRealInk::Layer* layer;  // of a measured one, at the last amount that it printed
      double freeOfLayer = -1;
      TRealInk::Layer own;
      Sheet sheet;
    };
    double free = -1;
    Spectrum filter{};  // of inks of a press
    std::unique_ptr<Printed> printed{};
    const Sheet* after = nullptr;    // its sheet, or the one before it when the ink is left out
    TRealInk::PaperBeneath paper{};  // after it
  };
  std::vector<Step> steps;
  const Sheet* lastSeen = nullptr;  // by GetRGB, unless it has changed
  RGB rgbOfLastSeen{};

  // On a sheet, as much as the step tells.
  void Print(const Prepared::Ink& ink, const Sheet& on, Step& step) const;
};

void Overprint::Printer::State::Print(const Prepared::Ink& ink, const Sheet& on, Step& step) const {
  auto& [layer, freeOfLayer, own, sheet] = *step.printed;
  sheet = on;
  step.after = &sheet;
  if (ink.ofTechnique) {
    made.technique->Print(*ink.ofTechnique, step.free, bare.printed, sheet);
    if (made.hasLook) ink.GetLayer(step.free, own)->AddLook(sheet.printed, step.paper);
    return;
  }
  sheet.dots = 0;  // the ink changes all light alike
  if (ink.measured) {
    if (step.free != std::exchange(freeOfLayer, step.free)) layer = ink.GetLayer(step.free, own);
    layer->Print(on.printed, sheet.printed, step.paper);
    return;
  }
  if (ink.isOfPress) {
    std::ranges::transform(on.printed, step.filter, sheet.printed.begin(), std::multiplies());
    sheet.ink += static_cast<int>(std::lround(kFullLevel * (1 - step.free)));
  } else {
    ink.Print(step.free, sheet.printed);
  }
  // With their dot gain, inks of a press leave less bare than they were asked to.
  step.paper.Cover(ink.isOfPress ? std::ranges::min(step.filter) : step.free, ink.opacity);
}

const TPrintingTechnique::Sheet& Overprint::Printer::State::Print(std::span<const double> device,
                                                                  std::span<const Spectrum> ofPress) {
  const Sheet* sheet = &bare;
  TRealInk::PaperBeneath paper = made.paper;
  bool isAsBefore = true;
  for (std::size_t i = 0; i < made.inks.size(); ++i) {
    const Prepared::Ink& ink = made.inks[i];
    const double free = ink.isSpectral ? device[i] : 1;
    Step& step = steps[i];
    isAsBefore = isAsBefore && free == step.free && !(ink.isOfPress && ofPress.front() != step.filter);
    if (!isAsBefore) {
      lastSeen = nullptr;
      step.free = free;
      if (ink.isOfPress) step.filter = ofPress.front();
      step.after = sheet;
      step.paper = paper;
      if (free != 1) {
        if (!step.printed) step.printed = std::make_unique_for_overwrite<Step::Printed>();
        Print(ink, *sheet, step);
      }
    }
    if (ink.isOfPress) ofPress = ofPress.subspan(1);
    sheet = step.after;
    paper = step.paper;
  }
  return *sheet;
}

const RGB& Overprint::Printer::State::GetRGB(const Sheet& sheet) {
  if (std::exchange(lastSeen, &sheet) != &sheet) rgbOfLastSeen = made.GetRGB(sheet.printed);
  return rgbOfLastSeen;
}

std::optional<XYZ> Overprint::Printer::State::Mix(std::span<const double> device) {
  if (made.isSpectral) return std::nullopt;
  RGB mixed{};
  // Prints what lies above, over a share of the area.
  const auto add = [&](std::size_t first, RGB colour, double share) {
    for (std::size_t i = first; i < made.inks.size(); ++i) made.inks[i].Print(device[i], colour);
    for (std::size_t c = 0; c < mixed.size(); ++c) mixed[c] += share * colour[c];
  };

  if (!cdb_color_is_spec(made.substrate)) {
    if (std::ranges::count(device, 1.0) == std::ssize(device)) return std::nullopt;
    add(0, made.groundRGB, 1);
  } else {
    const Sheet& printed = Print(device);
    // An ink without a spectrum covers a share of the area. There all that lies above it mixes without
    // spectra, too; the rest of the area doesn't know of it.
    double rest = 1;
    for (std::size_t i = 0; i < made.inks.size(); ++i) {
      const Prepared::Ink& ink = made.inks[i];
      if (ink.isSpectral || device[i] == 1) continue;
      RGB colour = GetRGB(*steps[i].after);
      ink.Print(0, colour);
      add(i + 1, colour, rest * (1 - device[i]));
      rest *= device[i];
    }
    if (rest == 1) return std::nullopt;
    const RGB& spectral = GetRGB(printed);
    for (std::size_t c = 0; c < mixed.size(); ++c) mixed[c] += rest * spectral[c];
  }

  // The same colour beside the white of the substrate.
  XYZ xyz;
  sfm_mon_XYZ_from_dev(GetWideGamutMonitor(), mixed, xyz);
  TLabSpace::XYZToLabToXYZ(WhiteOfMonitor(), made.white, xyz);
  return xyz;
}

Overprint::Printer::Printer(const Overprint& overprint, const TIlluminant* illuminant,
                            const TObserver* observer)
    : state_(std::make_unique<State>(*overprint.prepared_)) {
  const TLibrary& library = *state_->made.library;
  if (overprint.IsSpectral())
    state_->light = {illuminant ? *illuminant : *library.GetDefaultIlluminant(),
                     observer ? *observer : *library.GetDefaultObserver()};
}

Overprint::Printer::~Printer() = default;

void Overprint::Printer::Print(std::span<const double> device, Spectrum& printed,
                               std::span<const Spectrum> ofPress) {
  printed = state_->Print(device, ofPress).printed;
}

void Overprint::Printer::PrintXYZ(std::span<const double> device, ColorOut xyz) {
  const Prepared& made = state_->made;
  if (const auto mixed = state_->Mix(device))
    std::ranges::copy(*mixed, xyz.begin());
  else if (cdb_color_is_spec(made.substrate))
    state_->light.GetXYZ(state_->Print(device).printed, xyz);
  else
    std::ranges::copy(made.bare, xyz.begin());
}

ColourHandle Overprint::Print(std::span<const double> device) const {
  const Prepared& made = *prepared_;
  Printer::State printer(made);
  if (const auto mixed = printer.Mix(device)) return cdbi_color_new(made.library, *mixed, "xyz");
  return cdb_color_is_spec(made.substrate)
             ? cdbi_color_new(made.library, printer.Print(device).printed, "spec")
             : made.substrate;
}
