#include "process/tproc_iccdev.h"

#include "library/tlibrary.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/names.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

namespace {

constexpr std::string_view kSubType = "iccdevproc";

}  // namespace

ProcHeader MakeProcHeader(const TICCDeviceProf& profile, ProcHeader header) {
  header.name = header.fileName = profile.GetProfileName();
  header.sourcePath.clear();
  header.type = profile.GetType();
  header.subtype = kSubType;
  header.illum = "CIE Illuminant D50";
  header.inks.clear();
  header.inkIds.clear();
  for (int i = 0; i < profile.GetNrInks(); ++i)
    header.inks.push_back({profile.GetInkN(i), profile.GetGpN(i)});
  header.kInk = profile.GetKInk();
  std::tie(header.white, header.full) = profile.GetQorEncoding();
  header.isComplete = true;
  return header;
}

TProcICCDev::TProcICCDev(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProc(std::move(library), std::move(header)) {
  header_.subtype = kSubType;
}

TProcICCDev::TProcICCDev(std::shared_ptr<TLibrary> library, std::string bytes)
    : TProcICCDev(std::move(library)) {
  auto profile = std::make_shared<const TICCDeviceProf>(TICCDeviceProf::FromBytes(std::move(bytes)));
  if (profile->GetError() != 0) {
    SetError(2);
    return;
  }
  FillData(MakeProcHeader(*profile));
  Hold(std::move(profile));
  SetLoaded();
}

TProcICCDev::TProcICCDev(const TProcICCDev& source) : TProc(source), adaptsWhite_(source.adaptsWhite_) {
  if (!source.IsLoaded()) return;
  Hold(source.profile_);
  SetLoaded();
}

TProcICCDev::~TProcICCDev() = default;

std::shared_ptr<TProc> TProcICCDev::Clone() {
  Load();
  return std::make_shared<TProcICCDev>(*this);
}

int TProcICCDev::DoLoad() {
  if (profile_) return 0;
  const auto file = Ostrel::FromUTF8String(TQor_EncodeIllegalCharacters(GetFileName(), kProfileFileSet));
  auto profile = std::make_shared<const TICCDeviceProf>(PathInTree(GetHeader().sourcePath, file));
  // Whoever converts brings as many values as the header has inks.
  if (profile->GetError() != 0 || profile->GetNrInks() != GetNrInks()) return -1;
  Hold(std::move(profile));
  return 0;
}

void TProcICCDev::Hold(std::shared_ptr<const TICCDeviceProf> profile) {
  ForgetProfile();
  profile_ = std::move(profile);
  PrepareWhiteAdaptation();
}

void TProcICCDev::ForgetProfile() {
  for (Methods* methods : {&toXYZ_, &fromXYZ_})
    for (Method& method : *methods) method.Set(nullptr);
  whiteAdaptation_.reset();
  profile_.reset();
}

void TProcICCDev::FreeLoadedData() {
  if (!GetHeader().sourcePath.empty()) ForgetProfile();
  TProc::FreeLoadedData();
}

void TProcICCDev::Clear() {
  ForgetProfile();
  adaptsWhite_ = false;
  TProc::Clear();
  header_.subtype = kSubType;
}

const TICCDeviceProf* TProcICCDev::GetProfile() { return Load() == 0 ? profile_.get() : nullptr; }

bool TProcICCDev::IsHouseICCProc() {
  const TICCDeviceProf* const profile = GetProfile();
  return profile && profile->IsVanu();
}

std::string TProcICCDev::GetDefaultSubFolder() {
  return GetRegistration() || IsCloudCache() || IsUsedToBeCloud() ? TProc::GetDefaultSubFolder() : "icc";
}

std::shared_ptr<TProcRegAndBuild> TProcICCDev::GetRegAndBuild() {
  const auto factory = GetLibrary()->GetProcFac();
  return factory ? factory->FindRegAndBuild(TProcRegAndBuild::Kind::IccFolder, GetDefaultSubFolder())
                 : nullptr;
}
