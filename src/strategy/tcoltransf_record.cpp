/*
 * Keeps the version record of a strategy, which lists the profiles, device link, ink books and
 * curves it depends on, and finds its cloud state. FillRecord brings a record up to date type by
 * type, dropping what the strategy no longer uses and adding what it uses now. The member record_
 * holds the record last found or created, and the methods that find, create and delete it all
 * update it.
 */
#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "strategy/job/referenced_inks.h"
#include "strategy/tcoltransf.h"

// What a repository of shared colours has to know of a strategy.

using Policy = TQor::ColTransfDeviceLinkPolicy;
using Record = TQor::TReferencedObjectsVersionInfo;
using enum TQor::ReferencedObjectType;

TQor::CloudState& TColTransf::GetCloudState() const {
  const auto pathIn = [this](std::string_view area) {
    return GetLibrary()->GetPath("coltrfrm", name_, "ctr", area, FileName::encoded);
  };
  // A writable file hides a shipped one of the same name. The state is therefore that of the
  // shipped strategy only if the file is in "r" and not in "w"; with neither, it is the writable
  // one.
  const bool isShipped = !IsExistingNonDirectory(pathIn("w")) && IsExistingNonDirectory(pathIn("r"));
  return GetLibrary()->GetCloudStates().Get(name_, isShipped ? 1 : 0,
                                            TQor::CloudMetaDataObjectKind::Strategy);
}

// A strategy without a name has no file to look up, so the state isn't asked for.
bool TColTransf::IsCloudCache() const { return !name_.empty() && GetCloudState().IsCopy(); }

// Replaces record_ with whatever Follow answers, so a pointer from an earlier call may be to
// another record.
std::shared_ptr<Record> TColTransf::GetObjectsVersionInfo() {
  return record_ = Record::Follow(record_, GetLibrary(), name_, Record::TopObjectType::Strategy);
}

// Refuses if there is a record already. The new one is remembered only after its file is written,
// so a failure leaves no unsaved record in record_.
bool TColTransf::CreateObjectsVersionInfo(const RecordProgress& progress) {
  if (HasObjectsVersionInfo()) return false;
  const auto record = std::make_shared<Record>(GetLibrary(), name_, Record::TopObjectType::Strategy,
                                               TQor::Branch::w, nlohmann::json());
  if (!FillRecord(*record, progress) || !record->WriteFile()) return false;
  record_ = record;
  return true;
}

// Having nothing to delete counts as success. The member is let go first, so after a failed
// deletion the next call looks the record up again.
bool TColTransf::DeleteObjectsVersionInfo() {
  const auto record = GetObjectsVersionInfo();
  record_.reset();
  return !record || record->DeleteFile();
}

bool TColTransf::UsesCloudDotGainCurves() const {
  const auto curves = GetLibrary()->GetCurveFactory();
  return curves && std::ranges::any_of(GetDGCs(), [&](const std::string& name) {
           const auto curve = curves->GetCurve(name, TQor::CurveType::DotGain);
           return curve && (curve->IsCloudCache() || curve->IsUsedToBeCloud());
         });
}

// ---- what it depends on ----

namespace {

// Leaves those of the type that are no longer needed.
void Keep(Record& record, TQor::ReferencedObjectType type, const std::set<std::string, LessCi>& names) {
  // Names are compared without regard to case: an entry "Coated" stays if the strategy now says
  // "COATED".
  for (const TQor::ReferencedObjectInfo& info : record.GetReferencedObjectsInfo(type))
    if (!names.contains(info.qorName)) record.RemoveReferencedObject(type, info.qorName);
}

// Former profiles are dropped before the present ones are added, so a changed choice doesn't leave
// two of a type.
bool AddProfiles(TColTransf& strategy, Record& record) {
  const auto names = strategy.GetSrcDstProfileNames().WithDefaults();
  Keep(record, InputProfile, {names.source});
  Keep(record, OutputProfile, {names.destination});
  return record.AddReferencedProfile(InputProfile, names.source) &&
         record.AddReferencedProfile(OutputProfile, names.destination);
}

// A link that is made from the settings each time is none.
bool AddLink(TColTransf& strategy, Record& record) {
  const StrategySettings& settings = strategy.GetSettings();
  const bool isStored = settings.linkPolicy != Policy::FromSettings && !settings.linkName.empty();
  // Without a stored link no real name is kept, so a link from an earlier choice leaves the
  // record.
  Keep(record, DeviceLink, {isStored ? settings.linkName : std::string()});
  return !isStored || record.AddReferencedDeviceLink(settings.linkProduct, settings.linkName);
}

bool AddInks(TColTransf& strategy, Record& record) {
  const auto database = strategy.GetLibrary()->GetInkDatabase();
  // The map ignores case, so inks under "Spot" and "SPOT" are handed over together as one book.
  std::map<std::string, std::vector<TQor::InkInfo>, LessCi> books;
  for (const TQor::InkInfo& ink : strategy.GetReferencedInks()) {
    // An ink that the database doesn't know is passed over only if nothing but the process refers
    // to it. Otherwise its book is recorded, and a failure to add that book ends the filling.
    const auto isIt = [&](const TQor::InkInfo& named) { return named == ink; };
    // The colours of a screen are in no book, but in the process alone.
    if (database->NewInkByInfo(ink) || AnyReferencedInk(strategy, WithProcessInks::no, isIt))
      books[ink.GetBookName()].push_back(ink);
  }
  std::set<std::string, LessCi> names;
  for (const auto& [book, inks] : books) {
    if (!record.AddReferencedInkBook(book, inks)) return false;
    names.insert(book);
  }
  // Comes last because the books in use are known only after the loop.
  Keep(record, InkBook, names);
  return true;
}

bool AddCurves(const TColTransf& strategy, Record& record) {
  const auto curves = strategy.GetDGCs();
  Keep(record, DotGainCurve, {curves.begin(), curves.end()});
  return std::ranges::all_of(
      curves, [&](const std::string& curve) { return record.AddReferencedCurve(curve, DotGainCurve); });
}

}  // namespace

// Stops at the first step that fails, which leaves the record partly updated, so callers must not
// write it then. The helper returns true merely to fit into the chain. It reports 10, 30, 50 and
// 90; the end is told by the return value.
bool TColTransf::FillRecord(Record& record, const RecordProgress& progress) {
  const auto report = [&](int percent) {
    if (progress) progress(percent);
    return true;
  };
  return record.UpdateTopObject() && report(10) && AddProfiles(*this, record) && report(30) &&
         AddLink(*this, record) && report(50) && AddInks(*this, record) && report(90) &&
         AddCurves(*this, record);
}
