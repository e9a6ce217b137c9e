/*
 * Converts between device values and XYZ through the methods of the ICC profile. The Init
 * functions load the process and make the method for an intent; the const Do functions only use
 * what is there and fail with -1 otherwise, so Init has to come first. Towards inks,
 * UsesProfileB2A chooses between the profile's table and the ink finders, which reverse the
 * colours. An optional white adaptation is multiplied in outside the methods, so that these stay
 * valid when it changes.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "library/tlibrary.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"
#include "separation/limited_inks.h"

namespace {

using TQor::RenderingIntent;

// The intents of the ICC format are 0 to 3.
constexpr int kAbsolute = 3, kAnyIntent = TICCMethodContext::kAnyIntent;

// Any intent that the format lacks counts as the absolute one.
int IntentNumber(RenderingIntent intent) {
  // The result indexes the arrays of four methods, so it has to stay within 0 to 3. An intent one
  // before Perceptual gives -1 and becomes 3.
  const int number = static_cast<int>(intent) - static_cast<int>(RenderingIntent::Perceptual);
  return number >= 0 && number <= kAbsolute ? number : kAbsolute;
}

RenderingIntent IntentOf(const TProc::FromXYZPar& par) {
  return par.map ? par.map->intent : RenderingIntent::Absolute;
}

std::array<double, 3> Times(const std::array<double, 9>& matrix, ColorIn xyz) {
  // The product gets an array of its own, so that callers can copy it over the xyz they passed in.
  std::array<double, 3> result;
  for (int i = 0; i < 3; ++i)
    result[i] = matrix[3 * i] * xyz[0] + matrix[3 * i + 1] * xyz[1] + matrix[3 * i + 2] * xyz[2];
  return result;
}

// A table to inks knows no limits. The colour becomes the nearest one within them, and the quality tells what
// it misses then. The profile has to be ready to tell colours.
int LimitInksOfTable(const TProc& proc, std::span<double> device, double& quality,
                     const TProc::FromXYZPar& par) {
  // A coverage of 0 or less means no limit, and the table's values stay as they are.
  if (par.limits.maxCoverage <= 0 || !proc.IsPrintProc()) return 0;
  // The intent stays at its default, the one that InitFromXYZ prepares with InitToXYZ({}) when
  // there is a limit.
  const TProc::ToXYZPar toXYZ{
      .illuminant = par.illuminant, .observer = par.observer, .geometry = par.geometry};
  std::array<double, 3> white;
  if (proc.DoToXYZ(std::vector(device.size(), 1.0), white, toXYZ) != 0) return -1;
  const TLabSpace space(white);
  const auto toLab = [&](std::span<const double> values, ColorOut lab) {
    if (proc.DoToXYZ(values, lab, toXYZ) != 0) return false;
    space.XYZToLab(lab, lab);
    return true;
  };
  // Coverage comes in percent and is passed on in solids: 320 becomes 3.2. A black floor of 0.1
  // leaves at most 0.9 of black.
  const LimitedInks limited({.toLab = toLab,
                             .limits = par.limits,
                             .black = proc.GetKInk(),
                             .mostBlack = 1 - (par.map ? par.map->blackFloor : 0)},
                            par.limits.maxCoverage / 100.0);
  // An unusable white shows up here, before Apply converts any colour with that space.
  return space.GetError() == 0 && limited.Apply(device, quality) ? 0 : -1;
}

// The device values of the unprinted paper, or of the white of a display.
std::vector<double> PaperOf(const TICCDeviceProf& profile) {
  // Full lightness with both colour axes in the middle of their range from 0 to 1.
  if (profile.IsLabProfile()) return {1, 0.5, 0.5};
  return std::vector<double>(profile.GetNrInks(), 1.0);
}

}  // namespace

void TProcICCDev::Method::Set(std::shared_ptr<const TICCDeviceMethod> method) {
  // The pointer is published before the move empties the argument, and the release order lets a
  // thread that sees it also see the finished method. Assigning owner_ can destroy the former
  // method, so no thread may still be using that one.
  ready_.store(method.get(), std::memory_order_release);
  owner_ = std::move(method);
}

std::shared_ptr<const TICCDeviceMethod> TProcICCDev::CreateToXYZMethod(int intent) const {
  if (auto method = profile_->GetMethod({TICCMethodContext::ToXYZ, intent})) return method;
  error_mess_fl(
      "TProcICCDev::CreateToXYZMethod : Cannot get absolute rendering intent method for dev->XYZ method",
      "tproc_iccdev");
  // A method of any intent is better than none, but the message above tells that the wanted one is
  // missing.
  if (auto method = profile_->GetMethod({TICCMethodContext::ToXYZ, kAnyIntent})) return method;
  error_mess_fl("TProcICCDev::CreateToXYZMethod : Cannot get any method for dev->XYZ method", "tproc_iccdev");
  return nullptr;
}

std::shared_ptr<const TICCDeviceMethod> TProcICCDev::CreateFromXYZMethod(int intent) const {
  // Falls back to any intent as well, here without a message unless both fail.
  for (const int number : {intent, kAnyIntent})
    if (auto method = profile_->GetMethod({TICCMethodContext::FromXYZ, number})) return method;
  error_mess_fl("TProcICCDev::CreateFromXYZMethod : Cannot get any method for XYZ->dev method",
                "tproc_iccdev");
  return nullptr;
}

// ---- the white of displays ----

void TProcICCDev::SetAdaptWhite(bool adapt) {
  // An unchanged flag returns early and so keeps the ink finders. Before loading only the flag is
  // kept, and Hold prepares the adaptation later.
  if (std::exchange(adaptsWhite_, adapt) == adapt) return;
  if (IsLoaded()) PrepareWhiteAdaptation();
}

void TProcICCDev::PrepareWhiteAdaptation() {
  whiteAdaptation_.reset();
  // The finders search among colours from DoToXYZ, which contain the adaptation, so the old ones
  // no longer fit, also when it is switched off.
  inkFinders_.Clear();
  if (!adaptsWhite_) return;
  auto method = CreateToXYZMethod(kAbsolute);
  std::array<double, 3> own, wanted;
  if (!method || method->Convert(PaperOf(*profile_), own) != 0 || TLabSpace(own).GetError() != 0) return;
  GetLibrary()->GetWhiteXYZ(nullptr, nullptr, wanted);

  const auto isNear = [](double a, double b) { return std::abs(a - b) < 1; };
  // Whites that differ by less than 1 in X, Y and Z count as equal. An X of 96.4 against 95.0
  // differs by 1.4 and is enough to adapt.
  if (!std::ranges::equal(own, wanted, isNear))
    whiteAdaptation_ = {BradfordMatrix(own, wanted), BradfordMatrix(wanted, own)};
  // Last: others convert as soon as they see the method.
  toXYZ_[kAbsolute].Set(std::move(method));
}

int TProcICCDev::PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) {
  const TICCDeviceProf* const profile = GetProfile();
  if (!profile) return -1;
  const ToXYZPar par{.illuminant = illuminant, .observer = observer};
  if (ToXYZVariantOneInit(PaperOf(*profile), xyz, par) != 0) return -1;
  // DoToXYZVariant leaves the adaptation out, so it is added here.
  if (whiteAdaptation_) std::ranges::copy(Times(whiteAdaptation_->fromOwn, xyz), xyz.begin());
  return 0;
}

// ---- device values to XYZ ----

bool TProcICCDev::IsToXYZInitialised(const ToXYZPar& par) const {
  return toXYZ_[IntentNumber(par.intent)].Get() != nullptr;
}

int TProcICCDev::InitToXYZ(const ToXYZPar& par) {
  if (Load() != 0) return -1;
  const int intent = IntentNumber(par.intent);
  // A method that exists is kept, as other threads may be converting with it. When none can be
  // made the slot stays empty, and the check below turns that into -1.
  if (!IsToXYZInitialised(par)) toXYZ_[intent].Set(CreateToXYZMethod(intent));
  return IsToXYZInitialised(par) ? 0 : -1;
}

int TProcICCDev::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const int status = DoToXYZVariant(device, xyz, par);
  if (status != 0) return status;
  // The adaptation comes first, so that the background is corrected in the colours that callers
  // see.
  if (whiteAdaptation_) std::ranges::copy(Times(whiteAdaptation_->fromOwn, xyz), xyz.begin());
  CorrectForBackground(xyz);
  return 0;
}

int TProcICCDev::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const TICCDeviceMethod* const method = toXYZ_[IntentNumber(par.intent)].Get();
  return method ? method->Convert(device, xyz) : -1;
}

// ---- XYZ to device values ----

bool TProcICCDev::UsesProfileB2A(const FromXYZPar& par) const {
  // Needs a loaded profile, which the callers see to. A single ink that the limits forbid rules
  // the table out, even when it is forced. A preference counts only for profiles made elsewhere.
  if (profile_->IsLabProfile()) return true;  // its paper is elsewhere than inks have it
  if (background_ || !hasTableToInks_) return false;
  for (int ink = 0; ink < GetNrInks(); ++ink)
    if (!par.limits.Allows(ink)) return false;
  return forcesB2A_ || (par.prefersProfileTable && !profile_->IsVanu());
}

bool TProcICCDev::IsFromXYZInitialised(const FromXYZPar& par) const {
  if (!IsLoaded()) return false;
  if (!UsesProfileB2A(par)) return inkFinders_.Find(GetGrid(par)) != nullptr;
  // Limiting the inks converts them back to colours, so that direction has to be ready too.
  if (par.limits.maxCoverage > 0 && !IsToXYZInitialised({})) return false;
  return fromXYZ_[IntentNumber(IntentOf(par))].Get() != nullptr;
}

int TProcICCDev::InitFromXYZ(const FromXYZPar& par) {
  if (Load() != 0) return -1;
  if (!UsesProfileB2A(par)) return inkFinders_.Make(*this, GetGrid(par)) ? 0 : -1;
  if (par.limits.maxCoverage > 0 && InitToXYZ({}) != 0) return -1;
  const int intent = IntentNumber(IntentOf(par));
  if (!IsFromXYZInitialised(par)) fromXYZ_[intent].Set(CreateFromXYZMethod(intent));
  return IsFromXYZInitialised(par) ? 0 : -1;
}

int TProcICCDev::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                           const FromXYZPar& par) const {
  // Checked first, because UsesProfileB2A reads the profile.
  if (!IsLoaded()) return -1;
  if (!UsesProfileB2A(par)) return inkFinders_.Convert(*this, GetGrid(par), xyz, device, quality, par);
  const int status = ConvertByTable(xyz, device, &quality, par);
  return status == 0 ? LimitInksOfTable(*this, device, quality, par) : status;
}

int TProcICCDev::FindInksByTable(ColorIn xyz, std::span<double> device, const FromXYZPar& par) {
  // Gives the table's values without applying the coverage limit. For requests that UsesProfileB2A
  // turns down the table's method may not be there, and the result is then -1.
  return PrepareFromXYZ(par) == 0 ? ConvertByTable(xyz, device, nullptr, par) : -1;
}

std::vector<double> TProcICCDev::GetOwnBlack() {
  return GetProfile() ? FindOwnBlack() : std::vector<double>();
}

std::vector<double> TProcICCDev::FindOwnBlack() const {
  if (!hasTableToInks_) return {};
  // Makes a method for itself instead of filling fromXYZ_, as this is const and also runs inside
  // Hold. Black needs no adaptation, since a matrix leaves 0, 0, 0 as it is.
  const auto method = CreateFromXYZMethod(kAbsolute);
  std::vector<double> device(GetNrInks());
  if (!method || method->Convert(std::array<double, 3>{}, device) != 0) device.clear();
  return device;
}

int TProcICCDev::ConvertByTable(ColorIn xyz, std::span<double> device, double* quality,
                                const FromXYZPar& par) const {
  const TICCDeviceMethod* const method = fromXYZ_[IntentNumber(IntentOf(par))].Get();
  if (!method) return -1;
  std::array<double, 3> own{xyz[0], xyz[1], xyz[2]};
  if (whiteAdaptation_) own = Times(whiteAdaptation_->toOwn, own);
  double distance = 0;
  const int status = method->Convert(own, device, quality ? &distance : nullptr);
  // Quality is the negative distance: 2.5 becomes -2.5. Subtracting from 0 avoids a negative zero
  // for an exact match.
  if (quality) *quality = 0 - distance;
  return status;
}
