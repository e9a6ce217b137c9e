/*
 * Converts single colours between device values and XYZ through a profile. GetMethod opens the
 * profile, works out the paper and gives a method just the transforms or the shared table that its
 * direction needs. Towards XYZ, Convert goes from device values to the profile's connection space
 * and from there to XYZ on the paper. Backwards it takes the opposite way, and can send the result
 * forward again to measure how far the printed colour is from the wanted one. Converting changes
 * nothing in the method.
 */
#include "platform/icc/iccmethod.h"

#include <cmath>
#include <map>
#include <mutex>

#include "platform/colour/cie.h"
#include "platform/icc/iccprofile.h"
#include "platform/icc/littlecms.h"
#include "platform/icc/profile_table.h"
#include "platform/numeric/finite.h"
#include "platform/parallel/forks.h"

namespace {

// Together they bound the valid intents, -1 to 3, which GetMethod checks as one range.
constexpr int kColorimetric = INTENT_RELATIVE_COLORIMETRIC, kAbsolute = INTENT_ABSOLUTE_COLORIMETRIC,
              kAny = -1;

// Tables are coarse: what is printed within this distance is the colour.
constexpr double kTolerance = 1;

// Makes the transforms between the device and the space through which the profile connects it to others: XYZ
// or Lab, as doubles.
class TransformMaker {
 public:
  // The device format has 0 bytes per sample, which together with the float flag means double in
  // Little CMS.
  TransformMaker(cmsHPROFILE profile, int channels)
      : profile_(profile), device_(FLOAT_SH(1) | CHANNELS_SH(channels) | BYTES_SH(0)) {
    // The other end is of the same kind as the profile's connection space, so that Little CMS has
    // no step between XYZ and Lab to add.
    const bool xyz = cmsGetPCS(profile) == cmsSigXYZData;
    connection_.reset(xyz ? cmsCreateXYZProfileTHR(GetCmsContext())
                          : cmsCreateLab2ProfileTHR(GetCmsContext(), nullptr));
    color_ = xyz ? TYPE_XYZ_DBL : TYPE_Lab_DBL;
    // From version 4 on Little CMS would compensate the black point, which thins the shadows.
    for (const cmsHPROFILE end : {profile, connection_.get()}) cmsSetEncodedICCversion(end, 0x02400000);
  }

  std::shared_ptr<void> FromDevice(int intent) const {
    return Make(profile_, device_, connection_.get(), color_, intent);
  }
  std::shared_ptr<void> ToDevice(int intent) const {
    return Make(connection_.get(), color_, profile_, device_, intent);
  }

 private:
  // Null when the profile has no data for it.
  static std::shared_ptr<void> Make(cmsHPROFILE from, cmsUInt32Number fromFormat, cmsHPROFILE to,
                                    cmsUInt32Number toFormat, int intent) {
    // Without optimisation Little CMS evaluates the profile's own tables rather than a resampled
    // one; without the cache a transform does not remember the last colour, which suits methods
    // shared by threads.
    const cmsHTRANSFORM transform = cmsCreateTransformTHR(GetCmsContext(), from, fromFormat, to, toFormat,
                                                          intent, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
    if (!transform) return nullptr;
    // Runs when the last method that shares the transform goes, on whichever thread that is.
    return {transform, [](cmsHTRANSFORM made) {
              const TQor::NoFork whole;
              cmsDeleteTransform(made);
            }};
  }

  cmsHPROFILE profile_;
  ProfileHandle connection_;
  cmsUInt32Number device_;  // names no colour space, so that all channels run from 0 to 1
  cmsUInt32Number color_;
};

// The format counts a and b from -128 to 127, with a channel of 0 to 1.
double ToLabChannel(double value) { return (256 * (value - 0.5) + 128) / 255; }
// The inverse of ToLabChannel: a device value of 0.5, neutral, is the channel 128 / 255, and that
// comes back as 0.5.
double FromLabChannel(double channel) { return (255 * channel - 128) / 256 + 0.5; }

// For these a high channel is bright, as with device values, so nothing is turned round. Grey
// counts as light even in the profile of a printer.
bool CountsLight(cmsHPROFILE profile) {
  const auto space = cmsGetColorSpace(profile);
  return space == cmsSigRgbData || space == cmsSigGrayData;
}

}  // namespace

// Both directions ask the same one.
struct TICCDeviceProf::TablesInUse {
  // Only weak pointers are kept, so a table lives as long as some method uses it and is read again
  // later. The lock is held while reading, so that two threads do not read the same table twice. A
  // table that could not be had is not remembered, and the next call tries again.
  std::shared_ptr<const ProfileTable> Get(void* profile, int intent) {
    const std::scoped_lock lock(mutex);
    auto table = ofIntents[intent].lock();
    if (!table) ofIntents[intent] = table = ProfileTable::Read(profile, intent);
    return table;
  }

  TQor::MutexOverForks mutex{};
  std::map<int, std::weak_ptr<const ProfileTable>> ofIntents{};
};

std::shared_ptr<TICCDeviceProf::TablesInUse> TICCDeviceProf::MakeTablesInUse() {
  return std::make_shared<TablesInUse>();
}

std::shared_ptr<const TICCDeviceMethod> TICCDeviceProf::GetMethod(TICCMethodContext context) const {
  const auto profile = OpenProfile(bytes_);
  if (!profile || context.intent < kAny || context.intent > kAbsolute) return nullptr;
  const bool toXYZ = context.direction == TICCMethodContext::ToXYZ;
  // Little CMS would fall back on the perceptual table here, whose colours are not colorimetric.
  // The other intents put up with that.
  if (toXYZ && context.intent == kAbsolute && cmsIsTag(profile.get(), cmsSigAToB0Tag) &&
      !cmsIsTag(profile.get(), cmsSigAToB1Tag))
    return nullptr;

  auto paper = WhiteOfD50();
  // Displays and spaces of light have their own white, inks a paper whatever the class of the profile is.
  if (GetType() != "mon" || !(CountsLight(profile.get()) || IsLabProfile())) {
    // A media white equal to the white of the format leaves the paper at D50; one of 0.8 times
    // that white makes it 0.8 times D50.
    const auto media = ::GetMediaWhite(profile.get()), white = WhiteOfFormat();
    for (int i = 0; i < 3; ++i) paper[i] *= media[i] / white[i];
  }
  // The constructor is private, so std::make_shared could not call it.
  const std::shared_ptr<TICCDeviceMethod> method(new TICCDeviceMethod(profile.get(), GetNrInks(), paper));
  // Absolute colours come from the relative table, as the method brings in the paper itself. With
  // the absolute intent Little CMS would count it a second time.
  const int table = context.intent == kAny || context.intent == kAbsolute ? kColorimetric : context.intent;
  // The transforms may outlive the open profile, which closes when this function returns: Little
  // CMS needs it only while creating them.
  const TransformMaker maker(profile.get(), GetNrInks());
  // The table is preferred, and the transform is made only where there is none. If both are
  // missing, FindsColours says so.
  const auto findColours = [&](int intent) {
    method->table_ = tables_->Get(profile.get(), intent);
    if (!method->table_) method->fromDevice_ = maker.FromDevice(intent);
  };
  if (toXYZ) {
    // toDevice_ stays null on this way, and by that Convert knows its direction.
    findColours(table);
    return method->FindsColours() ? method : nullptr;
  }
  method->toDevice_ = maker.ToDevice(table);
  if (!method->toDevice_) return nullptr;
  // For a colorimetric table this is the same pointer, by which GamutDistance sees that it need
  // not convert again.
  method->toNearest_ = table == kColorimetric ? method->toDevice_ : maker.ToDevice(kColorimetric);
  // Without these the method still converts, but its `extra` stays 0. Colours are found only if
  // toNearest_ exists, so GamutDistance can rely on having both.
  if (method->toNearest_) findColours(kColorimetric);
  return method;
}

TICCDeviceMethod::TICCDeviceMethod(void* profile, int inks, const std::array<double, 3>& paper)
    : inks_(inks), connectsXYZ_(cmsGetPCS(profile) == cmsSigXYZData), paper_(paper) {
  if (cmsGetColorSpace(profile) == cmsSigLabData) channels_ = Channels::Lab;
  if (CountsLight(profile)) channels_ = Channels::Light;
  // By these factors the white of the format becomes the paper, and the paper becomes that white
  // again.
  const auto white = WhiteOfFormat();
  for (int i = 0; i < 3; ++i) {
    fromFormat_[i] = paper[i] / white[i];
    toFormat_[i] = white[i] / paper[i];
  }
}

int TICCDeviceMethod::Convert(std::span<const double> in, std::span<double> out, double* extra) const {
  // The number of values read depends on the direction: three for XYZ, else one for each ink.
  if (!AllFinite(in.first(toDevice_ ? 3 : inks_))) return -1;
  if (extra) *extra = 0;
  if (!toDevice_) {
    const ColorOut xyz = out.first<3>();
    FromDevice(in, xyz);
    return ToXYZ(xyz) ? 0 : -1;
  }
  Color color;
  // The colour gets an array of its own, because `out` may be the same memory as `in` and
  // GamutDistance needs the colour after `out` is written.
  FromXYZ(in.first<3>(), color);
  const std::span<double> device = out.first(inks_);
  ToDevice(toDevice_, color, device);
  if (extra && FindsColours()) *extra = GamutDistance(color, device);
  // On -1 the output may already have been overwritten.
  return AllFinite(device) && (!extra || std::isfinite(*extra)) ? 0 : -1;
}

// Works in place. Lab is taken relative to the paper, so L 100 with a and b of 0 comes out as the
// paper's own XYZ.
bool TICCDeviceMethod::ToXYZ(ColorOut color) const {
  if (!connectsXYZ_) {
    TLabSpace(paper_).LabToXYZ(color, color);
    return AllFinite(color);
  }
  // One value at a time: vectors would wait for the values just written.
  for (int i = 0; i < 3; ++i) {
    color[i] *= fromFormat_[i];
    if (!std::isfinite(color[i])) return false;
  }
  return true;
}

void TICCDeviceMethod::FromXYZ(ColorIn xyz, ColorOut color) const {
  if (!connectsXYZ_) return TLabSpace(paper_).XYZToLab(xyz, color);
  for (int i = 0; i < 3; ++i) color[i] = xyz[i] * toFormat_[i];
}

// The shared table takes device values as they are; only the transform needs the channels of the
// profile. They go into a copy, since the input is not ours to change: a device value of 0.25 is a
// coverage of 0.75. Light passes unchanged.
void TICCDeviceMethod::FromDevice(std::span<const double> device, ColorOut color) const {
  if (table_) return table_->ToLab(device, color);
  Device channels;
  if (channels_ == Channels::Ink) {
    for (int i = 0; i < inks_; ++i) channels[i] = 1 - device[i];
    device = channels;
  } else if (channels_ == Channels::Lab) {
    channels[0] = device[0];
    for (int i = 1; i < 3; ++i) channels[i] = ToLabChannel(device[i]);
    device = channels;
  }
  cmsDoTransform(fromDevice_.get(), device.data(), color.data(), 1);
}

void TICCDeviceMethod::ToDevice(const Transform& transform, const Color& color,
                                std::span<double> device) const {
  cmsDoTransform(transform.get(), color.data(), device.data(), 1);
  if (channels_ == Channels::Lab)
    for (int i = 1; i < 3; ++i) device[i] = FromLabChannel(device[i]);
  if (channels_ == Channels::Ink)
    for (double& value : device) value = 1 - value;
  // Values outside are rare. Vectors, which std::clamp becomes, would wait for the values just written.
  for (double& value : device) {
    // Clamped after the channels are turned back into device values. Infinite values end at 0 or
    // 1, but NaN fails both comparisons and stays, for Convert to report.
    if (value < 0) value = 0;
    if (value > 1) value = 1;
  }
}

// If the device values came from a perceptual or saturation table, they would differ from the
// colour on purpose, so the colorimetric ones are asked for instead. These are converted forward
// and compared: a distance of 0.8 counts as 0, one of 2.5 is returned as it is.
double TICCDeviceMethod::GamutDistance(const Color& color, std::span<const double> device) const {
  Device nearestDevice;
  const auto inks = std::span(nearestDevice).first(inks_);
  if (toNearest_ != toDevice_) {
    ToDevice(toNearest_, color, inks);
    device = inks;
  }
  Color nearest;
  FromDevice(device, nearest);
  const double distance = Distance(color, nearest);
  return distance <= kTolerance ? 0 : distance;
}

double TICCDeviceMethod::Distance(const Color& a, const Color& b) const {
  using TQor::DifferenceFunction;
  // These XYZ are still scaled to the white of the format, not to the paper, so the Lab for the
  // comparison must use that white.
  if (connectsXYZ_) return TLabSpace(WhiteOfFormat()).CalcDeltaE(a, b, DifferenceFunction::CIE1976);
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, DifferenceFunction::CIE1976));
}
