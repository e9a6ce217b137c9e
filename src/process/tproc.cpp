#include "process/tproc.h"

#include <algorithm>

#include "ink/database/inksettable.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/text/fold.h"
#include "platform/text/words.h"

namespace {

constexpr std::size_t kNameLength = 255, kUserNameLength = 32;

bool EqualsCi(std::string_view a, std::string_view b) { return strcmp_ci(a, b) == 0; }

const TIlluminant* FindIlluminant(const TProc& proc, const std::string& name) {
  if (name.empty()) return nullptr;
  const auto factory = proc.GetLibrary()->GetIlluminantFactory();
  return factory ? factory->GetIlluminant(name) : nullptr;
}

}  // namespace

ValueRange GetValueRangeOfType(std::string_view type) {
  static const std::map<std::string, ValueRange, LessCi> kRanges{
      {"print", {0, 200}},  {"mon", {255, 0}},  {"xyz", {100, 0}}, {"lab", {100, 0}},
      {"lab_wp", {100, 0}}, {"klab", {100, 0}}, {"spec", {1, 0}}};
  const auto range = kRanges.find(type);
  return range == kRanges.end() ? ValueRange{0, 0} : range->second;
}

bool IsSpectralKind(std::string_view type, std::string_view subtype) {
  return EqualsCi(type, "spec") || EqualsCi(subtype, "mc") || EqualsCi(subtype, "nandk");
}

std::uint64_t HashProcName(std::string_view name) {
  std::uint64_t hash = 0xcbf29ce484222325;
  for (const char c : name) hash = (hash ^ static_cast<unsigned char>(FoldCase(c))) * 0x100000001b3;
  return hash;
}

TProc::TProc(std::shared_ptr<TLibrary> library, ProcHeader header) : TQorObj(std::move(library)) {
  FillData(std::move(header));
}

TProc::TProc(const TProc& source) : TQorObj(source), std::enable_shared_from_this<TProc>() {
  FillData(source.header_);
}

TProc::~TProc() = default;

void TProc::FillData(ProcHeader header) {
  header_ = std::move(header);
  for (std::string* text :
       {&header_.name, &header_.fileName, &header_.guiName, &header_.proposedName, &header_.type,
        &header_.subtype, &header_.proofer, &header_.inklimit, &header_.eplname, &header_.meascondition})
    text->resize(CutText(*text, kNameLength).size());
  if (header_.inkIds.size() != header_.inks.size()) {
    header_.inkIds.resize(header_.inks.size());
    std::ranges::generate(header_.inkIds, [id = 0]() mutable { return id++; });
  }
  if (const TIlluminant* illuminant = FindIlluminant(*this, header_.illum))
    header_.colourTemperature = illuminant->GetColorTemperature();
  nameHash_ = HashProcName(header_.name);
  ForgetInkNames();
}

void TProc::CopyHeader(const TProc& source, std::span<const int> inks) {
  ProcHeader header = source.header_;
  header.inks.clear();
  header.inkIds.clear();
  const auto extraInks = GetInksInInkSet(TQor::InkSet::CMYKOGV);
  for (std::size_t i = 0; i < inks.size(); ++i) {
    if (inks[i] >= 0)
      header.inks.push_back(source.header_.inks.at(inks[i]));
    else if (i < extraInks.size())
      header.inks.push_back({extraInks[i].GetInkName(), extraInks[i].GetBookName()});
  }
  FillData(std::move(header));
}

bool TProc::IsNamed(std::uint64_t hash, std::string_view name) const {
  return hash == nameHash_ && EqualsCi(name, header_.name);
}

bool TProc::MatchesFileOrName(std::string_view name) const { return EqualsCi(GetFileName(), name); }

bool TProc::IsPrintProc() const {
  return StartsWithCi("print", std::string_view(header_.type).substr(0, std::size("print") - 1));
}

// ---- inks ----

std::vector<TQor::InkInfo> TProc::GetInkInfo() const {
  const std::scoped_lock lock(cacheMutex_);
  if (!inkInfo_) {
    const auto database = GetLibrary()->GetInkDatabase();
    inkInfo_.emplace();
    for (const auto& [name, group] : header_.inks) {
      const bool isNamed = !name.empty() && !group.empty();
      inkInfo_->push_back(
          isNamed ? TQor::InkInfo(group, database ? database->GetCompleteInkName(group, name) : name)
                  : TQor::InkInfo());
    }
  }
  return *inkInfo_;
}

TQor::InkSet TProc::GetInkSet(bool exact) const {
  const auto database = GetLibrary()->GetInkDatabase();
  return database ? GetInkSetNumberOfInks(*database, GetInkInfo(), exact) : TQor::InkSet::Unknown;
}

void TProc::ForgetInkNames() {
  const std::scoped_lock lock(cacheMutex_);
  inkInfo_.reset();
  inksByLightness_.clear();
}

int TProc::SetInkName(int ink, std::string_view name) {
  if (ink < 0 || ink >= GetNrInks()) return -1;
  header_.inks[ink].name = name;
  ForgetInkNames();
  Touch();
  return 0;
}

int TProc::SetInkGroupName(int ink, std::string_view group) {
  if (ink < 0 || ink >= GetNrInks()) return -1;
  header_.inks[ink].group = group;
  ForgetInkNames();
  Touch();
  return 0;
}

int TProc::SetInks(std::span<const TQor::InkInfo> inks) {
  if (inks.size() < header_.inks.size()) return -1;
  for (std::size_t i = 0; i < header_.inks.size(); ++i)
    header_.inks[i] = {inks[i].GetInkName(), inks[i].GetBookName()};
  ForgetInkNames();
  Touch();
  return 0;
}

// ---- the header ----

void TProc::Touch() {
  if (header_.isInDatabase) isModified_ = true;
  contentHash_.clear();
}

void TProc::SetModified(bool isModified) {
  if (header_.isInDatabase) isModified_ = isModified;
  if (isModified) contentHash_.clear();
}

void TProc::SetIsDatabaseProc(bool isInDatabase) {
  if (isInDatabase != header_.isInDatabase) isModified_ = true;
  header_.isInDatabase = isInDatabase;
}

void TProc::SetName(std::string_view name) {
  if (!name.empty()) header_.name = CutText(name, kNameLength);
  nameHash_ = HashProcName(header_.name);
  Touch();
}

void TProc::SetGuiName(std::string_view name) {
  if (name.empty() || EqualsCi(name, header_.guiName)) return;
  header_.guiName = CutText(name, kNameLength);
  Touch();
}

void TProc::SetFileName(std::string_view name) {
  if (!name.empty()) header_.fileName = CutText(name, kNameLength);
}

void TProc::SetProposedName(std::string_view name) {
  header_.proposedName = CutText(name, kNameLength);
  Touch();
}

void TProc::SetUserName(std::string_view name) {
  header_.userName = CutText(name, kUserNameLength);
  Touch();
}

void TProc::SetSubFolder(std::string_view subfolder) {
  if (!subfolder.empty()) subFolder_ = subfolder;
}

void TProc::SetType(std::string_view type) { header_.type = CutText(type, kNameLength); }

void TProc::SetSubType(std::string_view subtype) {
  if (subtype.empty()) return;
  header_.subtype = subtype;
  Touch();
}

void TProc::SetDate(std::string_view date) {
  if (date.empty()) return;
  header_.date = date;
  Touch();
}

void TProc::SetEPLName(std::string_view name) {
  if (name.empty()) return;
  header_.eplname = CutText(name, kNameLength);
  Touch();
}

void TProc::SetInklimit(std::string_view name) {
  if (name.empty()) return;
  header_.inklimit = CutText(name, kNameLength);
  Touch();
}

void TProc::SetProofer(std::string_view name) {
  if (name.empty()) return;
  header_.proofer = CutText(name, kNameLength);
  Touch();
}

void TProc::SetMeasurementCondition(std::string_view condition) {
  if (condition.empty() || EqualsCi(condition, header_.meascondition)) return;
  header_.meascondition = CutText(condition, kNameLength);
  Touch();
}

void TProc::SetScreen(std::string_view screen) {
  if (screen.empty() || EqualsCi(screen, header_.screen)) return;
  header_.screen = screen;
  Touch();
}

void TProc::SetInkType(std::string_view inkType) {
  if (inkType.empty() || EqualsCi(inkType, header_.inktype)) return;
  header_.inktype = inkType;
  Touch();
}

void TProc::SetOrlendId(std::string_view id) {
  if (id.empty() || EqualsCi(id, header_.orlendid)) return;
  header_.orlendid = id;
  Touch();
}

void TProc::SetIlluminant(std::string_view name) {
  header_.illum = IsIlluminantIndependent() ? "" : name;
  if (header_.illum.empty())
    header_.colourTemperature = 0;
  else if (const TIlluminant* illuminant = FindIlluminant(*this, header_.illum))
    header_.colourTemperature = illuminant->GetColorTemperature();
  Touch();
}

void TProc::SetKInk(int ink) {
  header_.kInk = ink;
  Touch();
}

void TProc::SetUcpr(int value) {
  header_.ucpr = value;
  Touch();
}

void TProc::SetVersion(int version) {
  header_.version = version;
  Touch();
}

void TProc::SetExtRef(int count) {
  header_.extref = count;
  Touch();
}

void TProc::SetIsProofProc(bool isProof) {
  header_.isProof = isProof;
  Touch();
}

void TProc::SetComplete(bool isComplete) {
  header_.isComplete = isComplete;
  Touch();
}

void TProc::SetRegistration(std::shared_ptr<TProcRegAndBuild> registration) {
  header_.registration = std::move(registration);
}

ProcHeader MakeProcHeader(const TQor::ProcInfo& info) {
  ProcHeader header;
  header.version = info.version;
  header.inklimit = info.inklimit;
  header.eplname = info.eplname;
  header.orlendid = info.orlendid;
  header.proofer = info.proofer;
  header.inktype = info.inktype;
  header.substrate = info.substrate;
  header.screen = info.screen;
  header.illum = info.illuminant;
  header.meascondition = info.meascondition;
  return header;
}

void TProc::GetHeaderRecord(TQor::ProcInfo& info) const {
  info.version = header_.version;
  info.inklimit = header_.inklimit;
  info.eplname = header_.eplname;
  info.orlendid = header_.orlendid;
  info.proofer = header_.proofer;
  info.inktype = header_.inktype;
  info.substrate = header_.substrate;
  info.screen = header_.screen;
  info.illuminant = header_.illum;
  info.meascondition = header_.meascondition;
  if (const char* name = GetChartName()) info.chartname = name;
  if (const char* name = GetGeometryName()) info.geometry = name;
  if (const char* name = GetSpectrophotometerName()) info.spectrophotometer = name;
}

std::vector<std::vector<double>> TProc::DoGetGridCombinations() {
  return std::vector<std::vector<double>>(GetNrInks(), {0.0, 1.0});
}

bool TProc::IsSameProcess(const TProc& other) const { return EqualsCi(header_.name, other.header_.name); }
