#include "strategy/strategy_record.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "strategy/job/referenced_inks.h"
#include "strategy/tcoltransf.h"

using Policy = TQor::ColTransfDeviceLinkPolicy;
using Record = StrategyRecord;
using enum TQor::ReferencedObjectType;

TQor::CloudState& GetCloudState(const TLibrary& library, std::string_view strategy) {
  const auto isIn = [&](std::string_view area) {
    return IsExistingNonDirectory(library.GetPath("coltrfrm", strategy, "ctr", area, FileName::encoded));
  };
  const bool isShipped = !isIn("w") && isIn("r");
  return library.GetCloudStates().Get(strategy, isShipped ? 1 : 0, TQor::CloudMetaDataObjectKind::Strategy);
}

bool IsCloudCache(const TColTransf& strategy) {
  const std::string& name = strategy.GetName();
  return !name.empty() && GetCloudState(*strategy.GetLibrary(), name).IsCopy();
}

std::shared_ptr<Record> FindRecord(const std::shared_ptr<TLibrary>& library, std::string_view strategy) {
  const auto loadFrom = [&](TQor::Branch area) {
    return Record::Load(library, strategy, Record::TopObjectType::Strategy, area);
  };
  const auto own = loadFrom(TQor::Branch::w);
  return own ? own : loadFrom(TQor::Branch::r);
}

bool CreateRecord(TColTransf& strategy) {
  const auto& library = strategy.GetLibrary();
  const std::string& name = strategy.GetName();
  if (FindRecord(library, name)) return false;
  Record record(library, name, Record::TopObjectType::Strategy, TQor::Branch::w, nlohmann::json());
  return FillRecord(strategy, record) && record.WriteFile();
}

// ---- what it depends on ----

namespace {

// Leaves those of the type that are no longer needed.
void Keep(Record& record, TQor::ReferencedObjectType type, const std::set<std::string, LessCi>& names) {
  for (const TQor::ReferencedObjectInfo& info : record.GetReferencedObjectsInfo(type))
    if (!names.contains(info.qorName)) record.RemoveReferencedObject(type, info.qorName);
}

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
  Keep(record, DeviceLink, {isStored ? settings.linkName : std::string()});
  return !isStored || record.AddReferencedDeviceLink(settings.linkProduct, settings.linkName);
}

bool AddInks(TColTransf& strategy, Record& record) {
  const auto database = strategy.GetLibrary()->GetInkDatabase();
  std::map<std::string, std::vector<TQor::InkInfo>, LessCi> books;
  for (const TQor::InkInfo& ink : strategy.GetReferencedInks()) {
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

bool FillRecord(TColTransf& strategy, Record& record, const std::function<void(int percent)>& progress) {
  const auto report = [&](int percent) {
    if (progress) progress(percent);
    return true;
  };
  return record.UpdateTopObject() && report(10) && AddProfiles(strategy, record) && report(30) &&
         AddLink(strategy, record) && report(50) && AddInks(strategy, record) && report(90) &&
         AddCurves(strategy, record);
}
