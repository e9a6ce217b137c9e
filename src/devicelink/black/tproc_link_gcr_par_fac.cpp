/*
 * Holds the sets of two cache files in memory, one from the read area and one from the write area,
 * and answers by name from these before it turns to the ready sets. Add and Remove change only the
 * sets of the write area in memory and note the name in unsaved_. SaveAll brings the noted names
 * into the file, and Load reads both files again and puts the noted changes back on top. Public
 * methods lock mutex_, directly or through others; Read, GetStored and Get expect it to be locked
 * already and must not lock it again.
 */
#include "devicelink/black/tproc_link_gcr_par_fac.h"

#include <algorithm>
#include <span>
#include <utility>
#include <variant>

#include "devicelink/black/ready_black_sets.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/resourcedb/cache_file.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"

namespace {

using Classic = TProcLinkGCRParClassic;
using Values = Classic::Values;
using Form = TCacheFile::Form;

// Sets of later versions are left to later engines.
constexpr double kLatestVersion = 3.0;

// ---- the entry of a set: a topic ----

struct Item {
  std::string_view key;
  int decimals;
  std::variant<double Values::*, std::array<double, 3> Values::*, std::array<double, 4> Values::*> member;
};
// Both SetOf and Write go through this table, so a new row is read and written at once. The keys
// stand in stored files: under a changed one, the numbers of existing sets would be read as 0.
constexpr Item kItems[] = {{"gcr_str", 3, &Values::strength},  {"gcr_start", 3, &Values::start},
                           {"gcr_max_k", 3, &Values::maxK},    {"ucr_sel", 1, &Values::ucrSelection},
                           {"gcr_keep", 3, &Values::keep},     {"gcr_break", 3, &Values::breaks},
                           {"gcr_end_cmy", 3, &Values::endCMY}};

std::span<double> AsSpan(double& number) { return {&number, 1}; }
template <std::size_t N>
std::span<double> AsSpan(std::array<double, N>& numbers) {
  return numbers;
}
// The span points into the values given, which must outlive it.
std::span<double> NumbersOf(Values& values, const Item& item) {
  return std::visit([&](auto member) { return AsSpan(values.*member); }, item.member);
}

std::string NameOf(const RdbTopic& topic) { return TQor_DecodeIllegalCharacters(topic.name); }

// Zeros from the first missing number on.
void ReadNumbers(const RdbTopic& topic, std::string_view key, std::span<double> numbers) {
  const std::string* const value = topic.Find(key);
  std::string_view text = value ? std::string_view(*value) : "";
  for (double& number : numbers) number = ScanNumber<double>(text).value_or(0);
}

// A missing item gives 0. So a topic without a version is accepted, and missing flags are off.
double ReadNumber(const RdbTopic& topic, std::string_view key) {
  double number;
  ReadNumbers(topic, key, {&number, 1});
  return number;
}

// Null for one of a later version.
std::shared_ptr<const TProcLinkGCRPar> SetOf(const RdbTopic& topic) {
  if (ReadNumber(topic, "version") > kLatestVersion) return nullptr;
  const GCRFlags flags{.smoothBlack = ReadNumber(topic, "smoothblack") != 0,
                       .singleColorBlack = ReadNumber(topic, "singlecolorblack") != 0};
  if (const std::string* const text = topic.Find("gcr_values")) {
    const auto kind = TProcLinkGCRPar::Kind{static_cast<int>(ReadNumber(topic, "gcr_kind"))};
    // An unsuitable kind or an incomplete text is no failure: the topic is then read as a classic
    // set, with zeros for what it lacks.
    if (auto set = TProcLinkGCRPar::FromValuesText(kind, *text, NameOf(topic), flags)) return set;
  }
  Values values;
  for (const Item& item : kItems) ReadNumbers(topic, item.key, NumbersOf(values, item));
  return std::make_shared<Classic>(NameOf(topic), values, flags);
}

void Write(TCacheFile& file, const TProcLinkGCRPar& set) {
  const auto add = [&](std::string_view key, std::span<const double> numbers, int decimals) {
    std::string text;
    for (const double number : numbers)
      text.append(text.empty() ? "" : " ").append(FormatFixed(number, decimals, 5));
    file.AddItem(set.GetName(), key, text, Form::plain, Form::stored);
  };
  const double version = set.GetVersion();
  add("version", {&version, 1}, 3);
  if (const auto* const classic = dynamic_cast<const Classic*>(&set)) {
    // A copy, since NumbersOf gives spans that can be written to.
    Values values = classic->GetValues();
    for (const Item& item : kItems) add(item.key, NumbersOf(values, item), item.decimals);
  } else if (const std::string values = set.GetValuesText(); !values.empty()) {
    // SetOf needs the kind to make sense of the text. A set that is neither classic nor has such a
    // text gets only its version and flags, and comes back as a classic set of zeros, which is
    // empty as well.
    file.AddItem(set.GetName(), "gcr_kind", static_cast<int>(set.GetKind()), Form::plain);
    file.AddItem(set.GetName(), "gcr_values", values, Form::plain, Form::stored);
  }
  file.AddItem(set.GetName(), "singlecolorblack", set.GetSingleColorBlack(), Form::plain);
  file.AddItem(set.GetName(), "smoothblack", set.GetUseSmoothBlack(), Form::plain);
}

// Looks in the file itself, and so also finds what Read passes over, such as sets of later
// versions, and what other programs have added since.
bool HasTopic(const fs::path& path, std::string_view name) {
  TCacheFile file(path, false);
  const RdbTopic* topic = file.ScanTopics(true);
  while (topic && !EqualsCi(NameOf(*topic), name)) topic = file.ScanTopics(false);
  return topic != nullptr;
}

}  // namespace

// The order matters: own_ is the last area, the one that is written, and the first one wins where
// names are looked up.
TProcLinkGCRParFac::TProcLinkGCRParFac(const TLibrary& library)
    : areas_{{{library.GetPath("gcr", "zelqor_gcrparam", "res", "r")},
              {library.GetPath("gcr", "zelqor_gcrparam", "res", "w")}}} {
  Load();
}

void TProcLinkGCRParFac::Load() {
  const std::scoped_lock lock(*mutex_);
  // The own sets must be out of the way before the first area is read, since Read stops at any
  // name that GetStored finds. They are kept for the names that aren't saved yet.
  const auto former = std::exchange(own_.sets, {});
  for (Area& area : areas_) Read(area);
  for (const std::string& name : unsaved_) {
    // What the file has under an unsaved name gives way. If the name was added here, its former
    // set returns; if it was removed, there is none and it stays away.
    own_.sets.erase(name);
    if (const auto set = former.find(name); set != former.end()) own_.sets.insert(*set);
  }
}

void TProcLinkGCRParFac::Read(Area& area) {
  CreateFileIfMissing(area.file);
  area.sets.clear();
  // Taken before the topics are read, so that a change during the reading still shows as one
  // afterwards.
  area.seen = GetFileState(area.file);
  TCacheFile file(area.file, false);
  for (auto topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false)) {
    const Set set = SetOf(*topic);
    if (!set) continue;
    if (GetStored(set->GetName())) return;  // a name that is there already ends the reading
    area.sets.emplace(set->GetName(), set);
  }
}

bool TProcLinkGCRParFac::HasChangedCacheFiles() const {
  const std::scoped_lock lock(*mutex_);
  return std::ranges::any_of(areas_, [](const Area& area) { return GetFileState(area.file) != area.seen; });
}

TProcLinkGCRParFac::Set TProcLinkGCRParFac::GetStored(std::string_view name) const {
  for (const Area& area : areas_)
    if (const auto set = area.sets.find(name); set != area.sets.end()) return set->second;
  return nullptr;
}

TProcLinkGCRParFac::Set TProcLinkGCRParFac::Get(std::string_view name) const {
  // A stored set hides a ready one of the same name, whatever the letter case.
  if (Set stored = GetStored(name)) return stored;
  const auto sets = GetReadyBlackSets();
  const auto ready =
      std::ranges::find_if(sets, [&](const Set& set) { return EqualsCi(set->GetName(), name); });
  return ready == sets.end() ? nullptr : *ready;
}

bool TProcLinkGCRParFac::IsStored(std::string_view name) const {
  const std::scoped_lock lock(*mutex_);
  // Ready sets don't count: for one that nothing hides this is false, although Find returns it.
  return GetStored(name) != nullptr;
}

TProcLinkGCRParFac::Set TProcLinkGCRParFac::Find(std::string_view name) const {
  const std::scoped_lock lock(*mutex_);
  return Get(name);
}

std::vector<std::string> TProcLinkGCRParFac::ListNames() const {
  const std::scoped_lock lock(*mutex_);
  std::vector<std::string> names;
  for (const Set& ready : GetReadyBlackSets())
    if (!GetStored(ready->GetName())) names.push_back(ready->GetName());
  for (const auto& [name, set] : areas_.front().sets) names.push_back(name);
  // Sorts before the own names are added, which keeps those at the end; their map has them in the
  // same order already. A ready set hidden by an own one is listed there alone.
  std::ranges::sort(names, LessCi());
  for (const auto& [name, set] : own_.sets) names.push_back(name);
  return names;
}

std::vector<std::string> TProcLinkGCRParFac::ListNamesNoSingleColorBlack() const {
  // Takes no lock here, because ListNames and Find each take it themselves. A set may vanish
  // between the two calls, hence the test for null.
  auto names = ListNames();
  std::erase_if(names, [this](const std::string& name) {
    const Set set = Find(name);
    return !set || set->GetSingleColorBlack();
  });
  return names;
}

bool TProcLinkGCRParFac::Add(const Set& set) {
  if (!set || set->GetName().empty()) return false;
  const std::string& name = set->GetName();
  const std::scoped_lock lock(*mutex_);
  // A removed set keeps its topic in the file until SaveAll, so the file isn't asked about unsaved
  // names. Otherwise a set could not be removed and added again before saving. The name of a ready
  // set is free to take.
  if (GetStored(name) || (!unsaved_.contains(name) && HasTopic(own_.file, name))) return false;
  own_.sets.emplace(name, set);
  unsaved_.insert(name);
  return true;
}

bool TProcLinkGCRParFac::Remove(std::string_view name) {
  const std::scoped_lock lock(*mutex_);
  if (!Get(name)) return false;
  if (const auto set = own_.sets.find(name); set != own_.sets.end()) {
    // The name must be noted before the erasing, which destroys the key. It is noted even for a
    // set that was never saved; SaveAll then finds nothing to write for it.
    unsaved_.insert(set->first);
    own_.sets.erase(set);
  }
  return true;
}

bool TProcLinkGCRParFac::SaveAll() {
  const std::scoped_lock lock(*mutex_);
  if (unsaved_.empty()) return true;
  MakeFolderOf(own_.file);

  TCacheFile file(own_.file, false);
  // Must be asked before Save, which changes the file itself.
  const bool isAsSeen = GetFileState(own_.file) == own_.seen;
  // Old topics go first, for removed and replaced sets alike, so that no name stands twice: Read
  // would stop at the second. Topics of other names are left alone.
  for (auto topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false))
    if (unsaved_.contains(NameOf(*topic))) file.RemoveTopic(topic->name, Form::stored);
  for (const std::string& name : unsaved_)
    if (const auto set = own_.sets.find(name); set != own_.sets.end()) Write(file, *set->second);
  // After a failure the names stay in unsaved_, so the next call tries again and Load still keeps
  // the changes.
  if (!file.Save()) return false;

  // Otherwise the changes of others are still to be read.
  if (isAsSeen && !file.TookOutsideChanges()) own_.seen = GetFileState(own_.file);
  unsaved_.clear();
  return true;
}
