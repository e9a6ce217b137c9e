#include <limits>

#include "ink/spectra.h"
#include "ink/trealink.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "ink/trealink_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"
// After highway.h.
#include "hwy/contrib/math/math-inl.h"
#include "platform/numeric/each_vector-inl.h"

#ifndef TQOR_TREALINK_ONCE
#define TQOR_TREALINK_ONCE
namespace {

// A tint between two measured ones, and what is known of their grounds.
struct TintOnGrounds {
  const TRealInk::Tint &from, &to;
  const double share;  // of the way between them
  const Spectrum &black, &perPaper, &perContrast;
  const bool isOpaque;
};

}  // namespace
#endif

// Whoever looks for the inks of a colour asks for many amounts, each with its logarithms.
HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

// Solves the equation of PrintLayer for the white and the grey ground. What the ink sends back on black, it
// sends back by itself.
void SolveLayer(const TintOnGrounds& tint, TRealInk::Layer& layer) {
  // Grounds that are nearly the same tell nothing: beyond this the noise of the measurement speaks.
  constexpr double kLeastExponent = 0.0001, kMostExponent = 10;
  ForEachVector(TSpectrum::kCount, [&](auto d, std::size_t i) HWY_ATTR {
    const auto zero = hn::Zero(d), one = hn::Set(d, 1), share = hn::Set(d, tint.share);
    const auto mix = [&](const Spectrum& from, const Spectrum& to) HWY_ATTR {
      const auto first = hn::LoadU(d, &from[i]);
      return hn::MulAdd(share, hn::Sub(hn::LoadU(d, &to[i]), first), first);
    };
    const auto atLeast = [&](double trace, auto light) HWY_ATTR {
      return hn::IfThenElse(hn::Gt(light, zero), light, hn::Set(d, trace));
    };
    const auto onBlack = mix(tint.from.onBlack, tint.to.onBlack);
    const auto scattering = hn::Max(hn::Sub(onBlack, hn::LoadU(d, &tint.black[i])), zero);
    const auto passing = atLeast(kLeastOnWhite, hn::Sub(mix(tint.from.onWhite, tint.to.onWhite), scattering));
    const auto onGrey = atLeast(kLeastOnGrey, hn::Sub(mix(tint.from.onGrey, tint.to.onGrey), scattering));
    const auto perContrast = hn::LoadU(d, &tint.perContrast[i]);
    const auto exponent = hn::Clamp(hn::Mul(hn::Log(d, hn::Div(passing, onGrey)), perContrast),
                                    hn::Set(d, kLeastExponent), hn::Set(d, kMostExponent));
    const auto mostPassing = tint.isOpaque ? hn::Set(d, std::numeric_limits<double>::max())
                                           : hn::Max(hn::Mul(passing, hn::LoadU(d, &tint.perPaper[i])), one);
    hn::StoreU(scattering, d, &layer.scattering[i]);
    hn::StoreU(passing, d, &layer.passing[i]);
    hn::StoreU(hn::IfThenElse(hn::Eq(perContrast, zero), one, exponent), d, &layer.exponent[i]);
    hn::StoreU(mostPassing, d, &layer.mostPassing[i]);
  });
}

void PrintLayer(const TRealInk::Layer& layer, double hiddenPaper, const double* ground, double* printed) {
  ForEachVector(TSpectrum::kCount, [&](auto d, std::size_t i) HWY_ATTR {
    const auto zero = hn::Zero(d), one = hn::Set(d, 1);
    const auto beneath = hn::LoadU(d, ground + i), passing = hn::LoadU(d, &layer.passing[i]),
               scattering = hn::LoadU(d, &layer.scattering[i]);
    const auto isLight = hn::Gt(beneath, zero);
    const auto lighter =
        hn::Sub(hn::Log(d, hn::IfThenElse(isLight, beneath, one)), hn::LoadU(d, &layer.logPaper[i]));
    const auto exponent = hn::LoadU(d, &layer.exponent[i]);
    const auto onHidden = hn::Mul(hn::Mul(hn::Set(d, hiddenPaper), hn::LoadU(d, &layer.changeOfPaper[i])),
                                  hn::Sub(exponent, one));
    const auto through = hn::Mul(passing, hn::Exp(d, hn::MulAdd(exponent, lighter, onHidden)));
    const auto most = hn::Mul(beneath, hn::LoadU(d, &layer.mostPassing[i]));
    const auto all = hn::Add(hn::IfThenElseZero(isLight, hn::Min(through, most)), scattering);
    hn::StoreU(hn::Min(all, hn::Max(hn::Max(hn::Add(passing, scattering), one), beneath)), d, printed + i);
  });
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(SolveLayer);
HWY_EXPORT(PrintLayer);
}  // namespace

TRealInk::Layer TRealInk::MakeLayer(const Tint& from, const Tint& to, double share) const {
  // From here on an ink may be lighter than its ground.
  constexpr double kLeastOpacity = 0.02;
  Layer layer;
  layer.logPaper = logPaper_;
  layer.changeOfPaper = changeOfPaper_;
  layer.opacity = opacity_;
  HWY_DYNAMIC_DISPATCH(SolveLayer)
  ({from, to, share, tints_.back().onBlack, perPaper_, perContrast_, opacity_ >= kLeastOpacity}, layer);
  return layer;
}

void TRealInk::Layer::Print(std::span<const double, TSpectrum::kCount> ground,
                            std::span<double, TSpectrum::kCount> printed, double hiddenPaper) const {
  HWY_DYNAMIC_DISPATCH(PrintLayer)(*this, hiddenPaper, ground.data(), printed.data());
}
#endif
