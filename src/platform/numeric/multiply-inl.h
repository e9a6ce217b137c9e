// Multiplies bytes as fractions of 255. For files that Highway includes once for every instruction set, after
// highway.h.

// Highway's guard for what is defined again for every instruction set.
#if defined(TQOR_MULTIPLY) == defined(HWY_TARGET_TOGGLE)
#ifdef TQOR_MULTIPLY
#undef TQOR_MULTIPLY
#else
#define TQOR_MULTIPLY
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

#if HWY_TARGET != HWY_SCALAR

// mul for whole vectors. A product over 255 is (product + 128) 257 / 65536.
template <class V>
HWY_INLINE V Multiply(V a, V b) {
  namespace hn = hwy::HWY_NAMESPACE;
  const hn::DFromV<V> d;
  const hn::Repartition<std::uint16_t, decltype(d)> d16;
  const auto half = hn::Set(d16, 128), evenBytes = hn::Set(d16, 0xFF), over255 = hn::Set(d16, 257);
  const auto a16 = hn::BitCast(d16, a), b16 = hn::BitCast(d16, b);
  const auto even = hn::Mul(hn::And(a16, evenBytes), hn::And(b16, evenBytes));
  const auto odd = hn::Mul(hn::ShiftRight<8>(a16), hn::ShiftRight<8>(b16));
  return hn::BitCast(d, hn::Or(hn::MulHigh(hn::Add(even, half), over255),
                               hn::ShiftLeft<8>(hn::MulHigh(hn::Add(odd, half), over255))));
}

#endif

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#endif
