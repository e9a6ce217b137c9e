/*
 * Keeps a process whose colours come from an ICC profile: it fills the header, loads and copies
 * the profile, and writes changes into the profile's private tag. Loading from a file, from bytes
 * or from a loaded process ends in Hold, which sets the profile and what is derived from it.
 * Getters of profile data call Load first and give null, no value or a default when that fails.
 * FreeLoadedData drops the profile and the methods made from it.
 */
#include "process/tproc_iccdev.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <sstream>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/has_index.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

ProcHeader MakeProcHeader(const TICCDeviceProf& profile, ProcHeader header) {
  header.name = header.fileName = profile.GetProfileName();
  header.sourcePath.clear();
  header.profile.clear();
  header.type = profile.GetType();
  header.subtype = TProcICCDev::kSubType;
  header.illum = "CIE Illuminant D50";
  header.inks.clear();
  header.inkIds.clear();
  for (int i = 0; i < profile.GetNrInks(); ++i)
    header.inks.push_back({profile.GetInkN(i), profile.GetGpN(i)});
  // Only this engine's own text has room for the names of all inks.
  const ICCPrivateTag tag = ReadPrivateTag(profile);
  // Names from the tag replace those of the profile as far as both lists go: with four inks and
  // two names in the tag, only the first two inks are renamed.
  for (std::size_t i = 0; i < std::min(header.inks.size(), tag.inkNames.size()); ++i)
    header.inks[i].name = tag.inkNames[i];
  for (std::size_t i = 0; i < std::min(header.inks.size(), tag.inkBooks.size()); ++i)
    header.inks[i].group = tag.inkBooks[i];
  if (!tag.guiName.empty()) header.guiName = tag.guiName;
  header.kInk = tag.blackInk.value_or(profile.GetKInk());
  // An index outside the list of inks, from either source, becomes -1 for no black ink.
  if (!HasIndex(header.inks, header.kInk)) header.kInk = -1;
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
  // The header comes before Hold, as FindOwnBlack sizes its device values by GetNrInks.
  FillData(MakeProcHeader(*profile));
  Hold(std::move(profile));
  SetLoaded();
}

TProcICCDev::TProcICCDev(const TProcICCDev& source) : TProc(source), adaptsWhite_(source.adaptsWhite_) {
  if (!source.IsLoaded()) return;
  // The copy shares the constant profile but derives the rest anew and makes its own methods when
  // they are needed. Hold reads adaptsWhite_, so that is copied before.
  Hold(source.profile_);
  SetLoaded();
}

TProcICCDev::~TProcICCDev() = default;

std::shared_ptr<TProc> TProcICCDev::Clone() {
  Load();
  return std::make_shared<TProcICCDev>(*this);
}

int TProcICCDev::DoLoad() {
  auto profile = std::make_shared<const TICCDeviceProf>(GetHeader().profile);
  // Checked before Hold, so that a failed load leaves the held data untouched.
  if (profile->GetError() != 0 || profile->GetNrInks() != GetNrInks()) return -1;
  Hold(std::move(profile));
  return 0;
}

// The order counts: FindMostInk reads the tag and, through FindOwnBlack, hasTableToInks_, so it
// comes last.
void TProcICCDev::Hold(std::shared_ptr<const TICCDeviceProf> profile) {
  profile_ = std::move(profile);
  tag_ = ReadPrivateTag(*profile_);
  const int levels = profile_->GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1).value_or(0);
  // Without a table, or with fewer than two levels, there are no steps to search along, so 16
  // levels are taken.
  gridLevels_ = levels < 2 ? 16 : levels;
  // Greys and RGB can have formulas in its place.
  constexpr int kMostByFormulas = 3;
  hasTableToInks_ = profile_->GetNrOfGridPointsMultidimLut(TICCTagTable::sB2A1) ||
                    (profile_->GetNrInks() <= kMostByFormulas &&
                     profile_->GetMethod({TICCMethodContext::FromXYZ, TICCMethodContext::kAnyIntent}));
  PrepareWhiteAdaptation();
  mostInk_ = FindMostInk();
}

double TProcICCDev::FindMostInk() const {
  if (!profile_->IsVanu() || !tag_.isLimitUntold) return tag_.blackGeneration->GetMostInk();
  const std::vector<double> black = FindOwnBlack();
  // Device values are 1 for no ink and 0 for a solid: 0.1, 0.2, 0.2 and 0 add up to 0.5, which
  // makes 4 - 0.5 = 3.5 solids. An empty black makes 0 and so counts as unlimited.
  const double ink = std::ssize(black) - std::reduce(black.begin(), black.end());
  return ink > 0 ? ink : std::numeric_limits<double>::infinity();
}

void TProcICCDev::FreeLoadedData() {
  // Pointers that Method::Get gave out end here, so no conversion may still be running.
  for (Methods* methods : {&toXYZ_, &fromXYZ_})
    for (Method& method : *methods) method.Set(nullptr);
  inkFinders_.Clear();
  whiteAdaptation_.reset();
  tag_ = {};
  profile_.reset();
  TProc::FreeLoadedData();
}

void TProcICCDev::Clear() {
  adaptsWhite_ = false;
  TProc::Clear();
  // Set after the base class has cleared, so that the subtype stands whatever that does to the
  // header.
  header_.subtype = kSubType;
}

const TICCDeviceProf* TProcICCDev::GetProfile() { return Load() == 0 ? profile_.get() : nullptr; }

bool TProcICCDev::IsHouseICCProc() {
  const TICCDeviceProf* const profile = GetProfile();
  return profile && profile->IsVanu();
}

// ---- the making of the profile ----

int TProcICCDev::SetInks(std::span<const TQor::InkInfo> inks) {
  if (Load() != 0 || inks.size() < header_.inks.size()) return -1;
  ICCPrivateTag tag = tag_;
  tag.inkBooks.clear();
  tag.inkNames.clear();
  // Inks beyond the header's number stay out of the tag; fewer have been refused above.
  for (const TQor::InkInfo& ink : inks.first(header_.inks.size())) {
    tag.inkBooks.push_back(ink.GetBookName());
    tag.inkNames.push_back(ink.GetInkName());
  }
  tag.guiName = GetGuiName();
  // The tag goes first: when it can't be written, the inks of the process stay as they were.
  return PutTag(std::move(tag)) ? TProc::SetInks(inks) : -1;
}

bool TProcICCDev::NoteBlackInk(int ink) {
  if (Load() != 0) return false;
  ICCPrivateTag tag = tag_;
  tag.blackInk = ink;
  if (!PutTag(std::move(tag))) return false;
  SetKInk(ink);
  return true;
}

// Changes a copy, because clones may share the held profile, and swaps it in only on success.
// Methods, mostInk_ and the other values from Hold are not derived again, so only fields that
// don't affect them may change here.
bool TProcICCDev::PutTag(ICCPrivateTag tag) {
  std::ostringstream text;
  tag.PrivateTagForBinaryStream(text);
  auto profile = std::make_shared<TICCDeviceProf>(*profile_);
  if (profile->CreateQVBDTag(text.str()) != 0) return false;
  profile_ = std::move(profile);
  tag_ = std::move(tag);
  return true;
}

const ICCPrivateTag* TProcICCDev::GetPrivateTag() { return Load() == 0 ? &tag_ : nullptr; }

std::shared_ptr<const TProcLinkGCRPar> TProcICCDev::GetGCRPar() {
  return Load() == 0 ? tag_.blackGeneration : nullptr;
}

double TProcICCDev::GetMostInk() { return Load() == 0 ? mostInk_ : std::numeric_limits<double>::infinity(); }

TQor::GamutMapping TProcICCDev::GetGamutMappingTechnique() {
  return Load() == 0 ? tag_.gamutMapping : TQor::GamutMapping::OfProcess;
}

std::optional<int> TProcICCDev::GetNrOfGridPointsA2B() {
  if (Load() != 0) return std::nullopt;
  return profile_->GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1);
}

std::optional<int> TProcICCDev::GetNrOfGridPointsB2A() {
  if (Load() != 0) return std::nullopt;
  // A count in the private tag goes before that of the table itself.
  if (tag_.b2aGridPoints > 0) return tag_.b2aGridPoints;
  return profile_->GetNrOfGridPointsMultidimLut(TICCTagTable::sB2A1);
}

std::optional<TQor::Resolution> TProcICCDev::GetResolution() {
  if (Load() != 0) return std::nullopt;
  const int points = tag_.b2aGridPoints;
  if (points < 4) return TQor::Resolution{-1};
  // Tested before the range up to 16, which would otherwise take 9 as well. From there 17 points
  // give 1 and 33 give 2.
  if (points == 9) return TQor::Resolution{666};
  if (points <= 16) return TQor::Resolution{0};
  return TQor::Resolution{points <= 24 ? 1 : 2};
}

// ---- its place in the library ----

std::string TProcICCDev::GetDefaultSubFolder() {
  return GetRegistration() || IsCloudCache() || IsUsedToBeCloud() ? TProc::GetDefaultSubFolder() : "icc";
}

std::shared_ptr<TProcRegAndBuild> TProcICCDev::GetRegAndBuild() {
  const auto factory = GetLibrary()->GetProcFac();
  // The search uses the same folder as storage, so both follow the registration and cloud state
  // together.
  return factory ? factory->FindRegAndBuild(TProcRegAndBuild::Kind::IccFolder, GetDefaultSubFolder())
                 : nullptr;
}
