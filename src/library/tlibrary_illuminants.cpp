/*
 * Keeps the lights of a library and the white that belongs to the default ones.
 * CreateIlluminantAndObserverFactory has to succeed first; until then the lookups give null and
 * adding a light fails. The factory, the default light and white_ are set together there and then
 * shared by the other methods.
 */
#include <algorithm>
#include <cmath>

#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"

// The lights of a library.

int TLibrary::CreateIlluminantAndObserverFactory() {
  // A second load keeps the factory, so that pointers to its lights, defaultIlluminant_ among
  // them, stay good.
  if (illuminants_) return 0;
  const auto factory = std::make_shared<TIlluminantFactory>();
  for (const std::string_view area : {"r", "w"}) factory->AddDirectory(GetPath("cmn", {}, {}, area));
  constexpr const char* kDefault = "CIE Illuminant D50";
  defaultIlluminant_ = factory->GetIlluminant(kDefault);
  if (!defaultIlluminant_) {
    error_mess_fl(
        "TLibrary::CreateIlluminantAndObserverFactory : Qor data tree not compatible with current software");
    error_mess_fl("TLibrary::CreateIlluminantAndObserverFactory : Could not create illuminant. It lacks " +
                  Ostrel::ToUTF8String(GetPath("cmn", kDefault, "ill", "r", FileName::encoded)));
    return -1;
  }
  TIlluminantAndObserver(*defaultIlluminant_, defaultObserver_).GetXYZWhite(white_);
  // Set only after the default light was found, so after a failure the next call tries again.
  illuminants_ = factory;
  return 0;
}

int TLibrary::AddIlluminant(const TSpectrum& power, std::string_view name) {
  const TIlluminant* const added =
      illuminants_ && !power.GetError() ? illuminants_->AddIlluminant(power, name) : nullptr;
  if (!added) return -1;
  // The light already serves in memory, so the number rises even when saving its file fails below.
  RaiseChangeNumber();
  const fs::path file = GetPath("cmn", name, "ill", "w", FileName::encoded);
  return file.empty() ? -1 : illuminants_->SaveIlluminant(*added, file);
}

const TIlluminant* TLibrary::GetIlluminant(std::string_view name) const {
  return illuminants_ ? illuminants_->GetIlluminant(name) : nullptr;
}

const TIlluminant* TLibrary::FindIlluminant(std::string_view name) const {
  return illuminants_ ? illuminants_->FindIlluminant(name) : nullptr;
}

const TIlluminant* TLibrary::GetIlluminant(double kelvin) const {
  return illuminants_ ? illuminants_->GetIlluminant(kelvin) : nullptr;
}

std::string TLibrary::GetDigestOfLight(std::string_view name) const {
  const TIlluminant* const light = GetIlluminant(name);
  if (!light || light == defaultIlluminant_) return {};
  const auto& power = light->GetData().power;
  constexpr double kSteps = 1e6;  // whoever computes the same light otherwise may be off by less
  std::string text;
  // Dividing by the maximum removes the power: 50 and 100 give "500000 1000000 ", and so do 100
  // and 200. The space keeps neighbouring numbers apart. Changing the steps or the separator
  // changes the digests, which then no longer match those made before.
  for (const double value : power)
    text += std::to_string(std::lround(kSteps * value / std::ranges::max(power))) + " ";
  return MD5String(text);
}

void TLibrary::GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) const {
  if (!illuminant) illuminant = defaultIlluminant_;
  if (!observer) observer = &defaultObserver_;
  // The light is compared by address but the observer by value, so a caller's own equal observer
  // also gets the stored white without a new calculation.
  if (illuminant == defaultIlluminant_ && *observer == defaultObserver_)
    std::ranges::copy(white_, xyz.begin());
  else
    TIlluminantAndObserver(*illuminant, *observer).GetXYZWhite(xyz);
}
