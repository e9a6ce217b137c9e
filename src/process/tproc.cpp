/*
 * Keeps the header of a process consistent and tells the library when it changes. Whole headers
 * enter through FillData, which cuts texts, repairs ids and the black ink, and drops what was
 * derived from the ink names. Most setters change one field and end in Touch, which leads to
 * SetModified; that raises the library's change number for a listed process and clears the content
 * hash. Ink names completed by the library are cached under cacheMutex_ and hold for one change
 * number.
 */
#include "process/tproc.h"

#include <algorithm>
#include <utility>

#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/words.h"

namespace {

constexpr std::size_t kLongestUserName = 32;

// Names and similar texts are cut to 255 bytes, the user name to 32. Date, illuminant and the
// others of that group are left as they are.
void CutTexts(ProcHeader& header) {
  for (std::string* text :
       {&header.name, &header.fileName, &header.guiName, &header.proposedName, &header.type, &header.subtype,
        &header.proofer, &header.inklimit, &header.eplname, &header.meascondition})
    text->resize(CutText(*text, kLongestProcName).size());
  header.userName.resize(CutText(header.userName, kLongestUserName).size());
}

// What hosts see of a header under the names that they know.
constexpr std::pair<std::string TQor::ProcInfo::*, std::string ProcHeader::*> kInfoTexts[] = {
    {&TQor::ProcInfo::inklimit, &ProcHeader::inklimit},
    {&TQor::ProcInfo::eplname, &ProcHeader::eplname},
    {&TQor::ProcInfo::orlendid, &ProcHeader::orlendid},
    {&TQor::ProcInfo::proofer, &ProcHeader::proofer},
    {&TQor::ProcInfo::inktype, &ProcHeader::inktype},
    {&TQor::ProcInfo::substrate, &ProcHeader::substrate},
    {&TQor::ProcInfo::screen, &ProcHeader::screen},
    {&TQor::ProcInfo::illuminant, &ProcHeader::illum},
    {&TQor::ProcInfo::meascondition, &ProcHeader::meascondition}};

// The colour temperature under the header's illuminant, where the library knows it.
void UpdateTemperature(const TLibrary& library, ProcHeader& header) {
  // With no name, or one that the library does not know, the temperature stays as it was.
  if (header.illum.empty()) return;
  if (const TIlluminant* const illuminant = library.GetIlluminant(header.illum))
    header.colourTemperature = illuminant->GetColorTemperature();
}

}  // namespace

// White can lie above full: a print runs from 0 to 200, a screen from 255 down to 0. The case of
// the type does not matter, and a type not in the table gets 0 for both.
ValueRange GetValueRangeOfType(std::string_view type) {
  constexpr std::pair<std::string_view, ValueRange> kRanges[] = {
      {"print", {0, 200}},  {"mon", {255, 0}},  {"xyz", {100, 0}}, {"lab", {100, 0}},
      {"lab_wp", {100, 0}}, {"klab", {100, 0}}, {"spec", {1, 0}}};
  for (const auto& [name, range] : kRanges)
    if (EqualsCi(type, name)) return range;
  return {0, 0};
}

// Either text is enough: a "print" with subtype "mc" is spectral although its type is not.
bool IsSpectralKind(std::string_view type, std::string_view subtype) {
  return EqualsCi(type, "spec") || EqualsCi(subtype, "mc") || EqualsCi(subtype, "nandk");
}

ProcHeader MakeHeaderOfKind(std::string_view type, std::string_view subtype) {
  ProcHeader header;
  header.type = type;
  header.subtype = subtype;
  const ValueRange range = GetValueRangeOfType(type);
  header.white = range.white;
  header.full = range.full;
  header.isSpectral = IsSpectralKind(type, subtype);
  header.isComplete = true;
  return header;
}

ProcHeader SelectInks(ProcHeader whole, std::span<const int> inks) {
  // Moves the old lists out and leaves empty ones, which the loop fills again in the new order.
  const auto allInks = std::exchange(whole.inks, {});
  const auto allIds = std::exchange(whole.inkIds, {});
  const int black = std::exchange(whole.kInk, -1);
  for (const int ink : inks) {
    // The size before the ink is added is its new index. Choosing inks 3 and 0 of a process whose
    // black is 3 makes kInk 0; without ink 3 it stays -1.
    if (ink == black) whole.kInk = static_cast<int>(whole.inks.size());
    // at throws for an index outside the list, so a wrong choice does not pass unnoticed.
    whole.inks.push_back(allInks.at(ink));
    whole.inkIds.push_back(allIds.at(ink));
  }
  return whole;
}

TProc::TProc(std::shared_ptr<TLibrary> library, ProcHeader header) : TQorObj(std::move(library)) {
  FillData(std::move(header));
}

// Takes the header as a locked copy and passes it through FillData, so the new process does not
// share the cached ink names.
TProc::TProc(const TProc& source) : TQorObj(source), std::enable_shared_from_this<TProc>(source) {
  FillData(source.GetHeaderCopy());
}

TProc::~TProc() = default;

ProcHeader TProc::GetHeaderCopy() const {
  // Keeps a thread that holds the loading lock from changing the header while it is being copied.
  const auto lock = GetLibrary()->LockLoading();
  return header_;
}

void TProc::FillData(ProcHeader header) {
  header_ = std::move(header);
  CutTexts(header_);
  // Ids that do not match the inks in number are all replaced: three inks with two ids get 0, 1
  // and 2.
  if (header_.inkIds.size() != header_.inks.size()) {
    header_.inkIds.resize(header_.inks.size());
    std::ranges::generate(header_.inkIds, [id = 0]() mutable { return id++; });
  }
  // A black ink at index 3 of a process with three inks becomes -1, so later code can use kInk as
  // an index once it is not negative.
  if (header_.kInk >= GetNrInks()) header_.kInk = -1;
  UpdateTemperature(*GetLibrary(), header_);
  ForgetInkNames();
}

bool TProc::IsPrintProc() const {
  // Only the first five characters of the type count, without regard to case, so a longer type
  // that begins with "print" passes too.
  return StartsWithCi("print", std::string_view(header_.type).substr(0, std::size("print") - 1));
}

// ---- inks ----

std::vector<TQor::InkInfo> TProc::GetInkInfo() const {
  // Read before the inks. If the library changes during the work, the answer is cached under the
  // old number and the next call makes it anew.
  const int changeNumber = GetLibrary()->GetChangeNumber();
  std::vector<ProcHeader::Ink> stored;
  {
    const std::scoped_lock lock(cacheMutex_);
    if (inkInfo_ && inkInfo_->changeNumber == changeNumber) return inkInfo_->answer;
    stored = header_.inks;
  }
  // Without the lock, since the database may read an ink book now.
  std::vector<TQor::InkInfo> inks;
  for (const auto& [name, group] : stored) {
    // An ink without name or book still gets an entry, so that the indexes match those of the
    // header.
    const bool isNamed = !name.empty() && !group.empty();
    inks.push_back(isNamed ? CompleteInk(*GetLibrary(), {group, name}) : TQor::InkInfo());
  }
  const std::scoped_lock lock(cacheMutex_);
  // SetInks may have renamed the inks while the lock was free. Then the answer is returned but not
  // cached.
  if (stored == header_.inks) inkInfo_ = {changeNumber, inks};
  return inks;
}

TQor::InkSet TProc::GetInkSet(bool exact) const {
  return GetInkSetNumberOfInks(*GetLibrary(), GetInkInfo(), exact);
}

// Takes cacheMutex_ itself, which is why SetInks gives it back before calling.
void TProc::ForgetInkNames() {
  const std::scoped_lock lock(cacheMutex_);
  inkInfo_.reset();
  cmykInks_.reset();
  inksByLightness_.reset();
}

int TProc::SetInks(std::span<const TQor::InkInfo> inks) {
  // Too few inks change nothing. Of too many, the first ones are used: five given for a process of
  // four set four.
  if (inks.size() < header_.inks.size()) return -1;
  std::vector<ProcHeader::Ink> named;
  for (const TQor::InkInfo& ink : inks.first(header_.inks.size()))
    named.push_back({ink.GetInkName(), ink.GetBookName()});
  {
    const std::scoped_lock lock(cacheMutex_);
    std::ranges::move(named, header_.inks.begin());  // in place: conversions ask for their number
  }
  // Comes after the renaming, since a cache emptied earlier could be filled again with the old
  // names by another thread.
  ForgetInkNames();
  Touch();
  return 0;
}

// ---- the header ----

void TProc::Touch() { SetModified(true); }

void TProc::SetModified(bool isModified) {
  // Only processes of the library record edits. The raised change number makes cached ink names
  // out of date in other processes as well.
  if (IsDatabaseProc()) {
    isModified_ = hasEdits_ = isModified;
    if (isModified) GetLibrary()->RaiseChangeNumber();
  }
  if (!isModified) return;
  // The hash is cleared for processes outside the library too, but not when the mark is merely
  // taken back.
  const std::scoped_lock lock(cacheMutex_);
  contentHash_.clear();
}

// Who uses a process changes nothing of it.
void TProc::CountReferences(int more) {
  // The count stops at zero: 1 with -3 more gives 0. The header has to be saved then, but
  // hasEdits_, the change number and the hash stay untouched.
  header_.extref = std::max(0, header_.extref + more);
  if (IsDatabaseProc()) isModified_ = true;
}

void TProc::SetIsDatabaseProc(bool isInDatabase) {
  if (isInDatabase == IsDatabaseProc()) return;
  header_.isInDatabase = isInDatabase;
  hasLeftLibrary_ = false;
  // Set both on entering and on leaving the library; a call that changes nothing returns earlier.
  isModified_ = true;
}

void TProc::Replace(std::string ProcHeader::*field, std::string_view text) {
  // An empty text means no change, so a field cannot be cleared this way.
  if (text.empty()) return;
  header_.*field = text;
  CutTexts(header_);
  Touch();
}

void TProc::ReplaceByOther(std::string ProcHeader::*field, std::string_view text) {
  // A text that differs only in case is not an edit, and the old spelling stays.
  if (!EqualsCi(text, header_.*field)) Replace(field, text);
}

void TProc::SetFileName(std::string_view name) {
  // Does not call Touch, so a new file name does not count as an edit.
  if (!name.empty()) header_.fileName = CutText(name, kLongestProcName);
}

void TProc::SetProposedName(std::string_view name) {
  // Unlike in Replace, an empty text is taken and clears the proposal.
  header_.proposedName = CutText(name, kLongestProcName);
  Touch();
}

void TProc::SetUserName(std::string_view name) {
  header_.userName = CutText(name, kLongestUserName);
  Touch();
}

void TProc::SetIlluminant(std::string_view name) {
  header_.illum = IsIlluminantIndependent() ? "" : name;
  // Without an illuminant the temperature has to be reset here, because UpdateTemperature returns
  // early for an empty name.
  if (header_.illum.empty()) header_.colourTemperature = 0;
  UpdateTemperature(*GetLibrary(), header_);
  Touch();
}

void TProc::SetRegistration(std::shared_ptr<TProcRegAndBuild> registration) {
  header_.registration = std::move(registration);
}

ProcHeader MakeProcHeader(const TQor::ProcInfo& info) {
  ProcHeader header;
  header.version = info.version;
  // Uses the same table as GetHeaderRecord, so a text added there goes both ways.
  for (const auto& [shown, own] : kInfoTexts) header.*own = info.*shown;
  return header;
}

void TProc::GetHeaderRecord(TQor::ProcInfo& info) const {
  info.version = header_.version;
  for (const auto& [shown, own] : kInfoTexts) info.*shown = header_.*own;
  // Names that are null leave what the caller has in the record.
  if (const char* name = GetChartName()) info.chartname = name;
  if (const char* name = GetGeometryName()) info.geometry = name;
  if (const char* name = GetSpectrophotometerName()) info.spectrophotometer = name;
}

std::vector<std::vector<double>> TProc::DoGetGridCombinations() {
  // One list for each ink, with the levels full and none: four inks span 2 * 2 * 2 * 2 = 16
  // combinations.
  return std::vector<std::vector<double>>(GetNrInks(), {1.0, 0.0});
}
