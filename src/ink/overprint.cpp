#include "ink/overprint.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <string>

#include "colourdb/sfm_mon.h"
#include "ink/tprintingtechnique.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

namespace {

using XYZ = std::array<double, 3>;
using RGB = std::array<double, 3>;  // 0 to 255, on the wide-gamut monitor

std::nullptr_t Fail(std::string_view problem) {
  error_mess_fl("TBackground::NewColor : " + std::string(problem));
  return nullptr;
}

constexpr int kFullLevel = 255;

constexpr std::string_view kNoRGB = "Error retrieving wide-gamut RGB from background and overprint colors.";

Spectrum SpectrumOf(const ColourHandle& colour) {
  Spectrum spectrum;
  std::ranges::copy(colour->GetStoredValues(), spectrum.begin());
  return spectrum;
}

ColourHandle NewSpectral(const std::shared_ptr<TLibrary>& library, const Spectrum& spectrum) {
  return cdbi_color_new(library, spectrum, "spec");
}

const XYZ& WhiteOfMonitor() {
  static const XYZ white = [] {
    XYZ xyz;
    sfm_mon_XYZ_from_dev(GetWideGamutMonitor(), RGB{255, 255, 255}, xyz);
    return xyz;
  }();
  return white;
}

// Paper becomes white.
std::optional<RGB> GetRGB(const ColourHandle& colour) {
  const auto lab = cdb_color_get_values(colour, "lab");
  if (!lab) return std::nullopt;
  XYZ xyz;
  RGB rgb;
  TLabSpace(WhiteOfMonitor()).LabToXYZ(*lab, xyz);
  sfm_mon_dev_from_XYZ(GetWideGamutMonitor(), xyz, rgb);
  return rgb;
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
    std::vector<TRealInk::Layer> layers;  // of a measured one, at the 256 amounts that images have
    bool isOfTechnique = false, isSpectral = false;
    double opacity = 0;
    // On its paper, and what it does to a white ground: of a spectral one, and unless everything is spectral.
    Spectrum onWhite{}, filter{};
    RGB onWhiteRGB{}, filterRGB{};

    // Of a measured one. What has to be calculated is kept in `own`.
    const TRealInk::Layer* GetLayer(double free, TRealInk::Layer& own) const;
    // As an ink known by one colour.
    void Print(double free, Spectrum& printed) const;
    void Print(double free, const RGB& ground, RGB& printed) const;
  };

  bool PrepareRGB(std::span<const InkHandle> handles);  // false when a colour has none

  // Those of the technique print before the others, so what they hide of one beneath them is left out.
  double GetDevice(std::span<const double> device, std::size_t ink) const;

  std::shared_ptr<TLibrary> library;
  ColourHandle substrate;
  std::shared_ptr<const TPrintingTechnique> technique;  // null when no ink needs it
  std::vector<Ink> inks;
  Spectrum ground{};  // of a spectral substrate
  bool isSpectral = false;
  // Unless everything is spectral: of the substrate, and of the white of its process.
  RGB groundRGB{};
  XYZ white{};
};

double Overprint::Prepared::GetDevice(std::span<const double> device, std::size_t ink) const {
  constexpr double kTransparent = 0.02;
  if (!technique) return device[ink];
  double amount = 1 - device[ink];
  for (std::size_t above = ink + 1; above < inks.size(); ++above)
    if (inks[above].isOfTechnique && inks[above].opacity > kTransparent)
      amount *= 1 - inks[above].opacity * (1 - device[above]);
  return 1 - amount;
}

const TRealInk::Layer* Overprint::Prepared::Ink::GetLayer(double free, TRealInk::Layer& own) const {
  const std::size_t level = free > 0 ? std::min(free, 1.0) * kFullLevel + 0.5 : 0;
  if (free == level / double{kFullLevel}) return &layers[level];
  own = measured->GetLayer(free, dotGain.get());
  return &own;
}

void Overprint::Prepared::Ink::Print(double free, Spectrum& printed) const {
  for (std::size_t i = 0; i < printed.size(); ++i) {
    const double solid = (1 - opacity) * printed[i] * filter[i] + opacity * onWhite[i];
    printed[i] = std::min(solid * (1 - free) + printed[i] * free, 1.0);
  }
}

// Paper counts as white while colours mix.
void Overprint::Prepared::Ink::Print(double free, const RGB& ground, RGB& printed) const {
  constexpr double kWhite = 255;
  for (std::size_t i = 0; i < printed.size(); ++i) {
    const double paper = kWhite - ground[i], beneath = printed[i] + paper;
    const double solid = (1 - opacity) * beneath * filterRGB[i] / kWhite + opacity * (onWhiteRGB[i] + paper);
    printed[i] = std::max(solid * (1 - free) + beneath * free - paper, 0.0);
  }
}

std::shared_ptr<const Overprint> Overprint::Make(const ColourHandle& substrate, std::vector<InkHandle> inks,
                                                 std::shared_ptr<const TPrintingTechnique> technique) {
  if (!substrate) return Fail("Error getting ink on white from background ink (2).");
  auto made = std::make_unique<Prepared>();
  made->library = substrate->GetLibrary();
  for (const InkHandle& handle : inks) {
    Prepared::Ink& ink = made->inks.emplace_back();
    const ColourHandle onWhite = handle->GetInkOnWhite();
    if (!onWhite || handle->LoadAllData() != 0)
      return Fail("Error getting ink on white of current overprint color.");
    ink.measured = handle->GetRealInk();
    ink.dotGain = handle->GetRealPit();
    ink.opacity = handle->GetOpacity();
    ink.isOfTechnique = technique && ink.measured;
    ink.isSpectral = cdb_color_is_spec(onWhite);
    if (ink.isOfTechnique) made->technique = technique;
    if (ink.measured && !ink.isOfTechnique)
      for (int level = 0; level <= kFullLevel; ++level)
        ink.layers.push_back(ink.measured->GetLayer(level / double{kFullLevel}, ink.dotGain.get()));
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
  if (!made->isSpectral && !made->PrepareRGB(inks)) return Fail(kNoRGB);
  return std::shared_ptr<const Overprint>(new Overprint(std::move(made)));
}

bool Overprint::Prepared::PrepareRGB(std::span<const InkHandle> handles) {
  for (std::size_t i = 0; i < inks.size(); ++i) {
    Ink& ink = inks[i];
    const auto onWhite = GetRGB(handles[i]->GetInkOnWhite());
    const auto filter = ink.isSpectral ? GetRGB(NewSpectral(library, ink.filter)) : onWhite;
    if (!onWhite || !filter) return false;
    ink.onWhiteRGB = *onWhite;
    ink.filterRGB = *filter;
  }
  const auto ofGround = GetRGB(substrate);
  const auto processes = library->GetProcFac();
  if (!ofGround || !processes) return false;
  groundRGB = *ofGround;
  const auto proc = processes->MakeProc(substrate->GetProcess());
  return proc && proc->GetWhiteXYZ(nullptr, nullptr, white) == 0;
}

Overprint::Overprint(std::unique_ptr<const Prepared> prepared) : prepared_(std::move(prepared)) {}

Overprint::~Overprint() = default;

bool Overprint::IsSpectral() const { return prepared_->isSpectral; }

// ---- spectra ----

struct Overprint::Printer::State {
  explicit State(const Prepared& overprint) : made(overprint), steps(made.inks.size()) {}

  // As far as colours are spectral: the answer is the number of the first ink that is not printed.
  std::size_t Print(std::span<const double> device, Spectrum& printed);

  const Prepared& made;
  std::vector<double> ofTechnique;
  // Of each ink at the last colour: neighbours in a grid differ in one of them.
  struct Step {
    double free = -1;
    const TRealInk::Layer* layer;  // of a measured one
    TRealInk::Layer own;
    Spectrum printed;  // what lay there after it
  };
  std::vector<Step> steps;
};

std::size_t Overprint::Printer::State::Print(std::span<const double> device, Spectrum& printed) {
  printed = made.ground;
  bool isAsBefore = !made.technique;
  if (made.technique) {
    ofTechnique.clear();
    for (std::size_t i = 0; i < made.inks.size(); ++i)
      if (made.inks[i].isOfTechnique) ofTechnique.push_back(device[i]);
    made.technique->Apply(ofTechnique, printed, printed, 1);
  }
  for (std::size_t i = 0; i < made.inks.size(); ++i) {
    const Prepared::Ink& ink = made.inks[i];
    if (ink.isOfTechnique) continue;
    const double free = made.GetDevice(device, i);
    if (free != 1 && !ink.isSpectral) return i;
    Step& step = steps[i];
    const bool isSameAmount = free == step.free;
    isAsBefore = isAsBefore && isSameAmount;
    if (!isAsBefore) {
      step.printed = printed;
      if (ink.measured && !isSameAmount) step.layer = ink.GetLayer(free, step.own);
      step.free = free;
      if (free == 1) continue;
      if (ink.measured)
        step.layer->Print(printed, step.printed);
      else
        ink.Print(free, step.printed);
    }
    printed = step.printed;
  }
  return made.inks.size();
}

Overprint::Printer::Printer(const Overprint& overprint)
    : state_(std::make_unique<State>(*overprint.prepared_)) {}

Overprint::Printer::~Printer() = default;

void Overprint::Printer::Print(std::span<const double> device, Spectrum& printed) {
  state_->Print(device, printed);
}

// ---- any colours ----

ColourHandle Overprint::Print(std::span<const double> device) const {
  const Prepared& made = *prepared_;
  ColourHandle colour = made.substrate;
  std::size_t next = 0;
  if (cdb_color_is_spec(colour)) {
    Spectrum printed;
    next = Printer(*this).state_->Print(device, printed);
    colour = NewSpectral(made.library, printed);
  }
  std::optional<RGB> mixed;
  for (; next < made.inks.size(); ++next) {
    const double free = made.GetDevice(device, next);
    if (free == 1 || made.inks[next].isOfTechnique) continue;
    if (!mixed) mixed = GetRGB(colour);
    if (!mixed) return Fail(kNoRGB);
    made.inks[next].Print(free, made.groundRGB, *mixed);
  }
  if (!mixed) return colour;

  // The same colour beside the white of the substrate.
  XYZ xyz;
  sfm_mon_XYZ_from_dev(GetWideGamutMonitor(), *mixed, xyz);
  TLabSpace::XYZToLabToXYZ(WhiteOfMonitor(), made.white, xyz);
  return cdbi_color_new(made.library, xyz, "xyz");
}
