/*
 * Keeps named colours in groups, stored as text files in a database folder: a common list with the
 * settings of each group, a file of colour entries for each group, and a file of values for each
 * group and process. Reading goes from the key of a group to its settings, then its entries, then
 * the values of each, and the finished group is cached until its settings are stored again.
 * Changes need the lock and are gathered in the shared Files object; cdb_update_group writes them.
 * Values given by hand for further processes wait in a map of their own until that call.
 */
#include "colourdb/cdb_data.h"

#include <algorithm>
#include <array>

#include "colourdb/cdb_files.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"

// A group is known by its key: its name in lower case and escaped, as it stands in the names of files and
// topics.

namespace {

using Files = CDB_DATA::Files;

// kGroups and kLastType are items of the kGlobal topic, the number of groups and the last type
// number. kColours stands in place of a process in the name of the entries file, so CanHaveFile
// refuses it as a process.
constexpr std::string_view kDesigner = "designer", kColours = "gen", kEntry = "cepm", kGlobal = "gr_global",
                           kGroups = "nrog", kLastType = "mtnr";

// The default argument is evaluated where the function is called, so the message carries the place
// of the refusal. The result is false for callers to return directly.
bool Refuse(std::string_view text, std::source_location where = std::source_location::current()) {
  zelqor_rdb_err(text, where);
  return false;
}

std::string TopicOf(std::string_view key) { return Joined({"gr_", key}); }
// A group without a name is the designer group. Lower case comes before escaping, so names that
// differ only in letter case share one key.
std::string KeyOf(std::string_view group) {
  std::string key = TQor_EncodeIllegalCharacters(JsonHelpers::ToLower(group.empty() ? kDesigner : group));
  // A group called global, in whatever letter case, would take the topic gr_global. With its first
  // letter written as the character code 67 it gets gr_~67lobal and the two stay apart.
  return TopicOf(key) == kGlobal ? "~67lobal" : key;  // that topic is the list's own
}
// Group key a and process CMYK give cdb_a_cmyk. With an empty process the result is cdb_a_, the
// start that the names of all files of the group have in common.
std::string FileOf(std::string_view key, std::string_view process) {
  return JsonHelpers::ToLower(Joined({"cdb_", key, "_", TQor_EncodeIllegalCharacters(process)}));
}

bool Contains(const std::vector<std::string>& processes, std::string_view process) {
  return std::ranges::any_of(processes, [&](const std::string& name) { return EqualsCi(name, process); });
}

// ---- the list of groups ----

const RdbTopic* FindTopic(const Files& files, std::string_view key) {
  // A topic without the item wp does not count as a group, so for callers of this function it does
  // not exist.
  const RdbTopic* const topic = files.GetGroups().Find(TopicOf(key));
  return topic && topic->Find("wp") ? topic : nullptr;
}

std::optional<ColourGroupSettings> FindSettings(const Files& files, std::string_view key) {
  const RdbTopic* const topic = FindTopic(files, key);
  return topic ? std::optional(ReadGroupSettings(*topic)) : std::nullopt;
}

void StoreSettings(Files& files, std::string_view key, const ColourGroupSettings& settings) {
  // The topic must already be there, since the pointer is not checked. FindTopic would not do,
  // because a topic that was just added has no wp until the settings are written.
  WriteGroupSettings(settings, *files.EditGroups().Find(TopicOf(key)));
  // The cached group was built from the former settings and entries, and without this
  // FindColourGroup would go on returning it.
  files.groups.erase(std::string(key));
}

// A missing topic, a missing item and text that is no number all count as 0.
int GetCount(const Files& files, std::string_view item) {
  const RdbTopic* const global = files.GetGroups().Find(kGlobal);
  const std::string* const value = global ? global->Find(item) : nullptr;
  std::string_view text = value ? std::string_view(*value) : std::string_view();
  // The limit also leaves room for callers that add 1 to the count, which must not overflow an
  // int.
  constexpr int kMost = 1'000'000'000;  // damaged files tell of more
  return std::min(ScanNumber<int>(text).value_or(0), kMost);
}

void SetCount(Files& files, std::string_view item, int count) {
  TopicText& groups = files.EditGroups();
  RdbTopic* global = groups.Find(kGlobal);
  if (!global) global = &groups.Add(kGlobal);
  global->Set(item, std::to_string(std::max(count, 0)));
}

// ---- files ----

// The name of a file can be read in two ways: it is that of "a_b" in "c", or of "a" in "b_c". It belongs to
// the longest group that exists.
bool HasLongerGroup(const Files& files, std::string_view key, std::string_view process) {
  // For key a and the rest b_c_d it looks for the groups a_b and a_b_c. It does not try a_b_c_d,
  // as nothing would be left for the process. The process has to be passed escaped and in lower
  // case, as in the name of the file.
  for (std::size_t end = process.find('_'); end != process.npos; end = process.find('_', end + 1))
    if (FindTopic(files, Joined({key, "_", process.substr(0, end)}))) return true;
  return false;
}

struct GroupFile {
  std::string name, process;
};

// The result includes the entries file, with kColours as its process. Removing a group relies on
// that, while WriteFurtherValues has to skip it.
std::vector<GroupFile> ListGroupFiles(const Files& files, std::string_view key) {
  std::vector<GroupFile> found;
  const std::string start = FileOf(key, "");
  for (std::string& name : files.List(start)) {
    // The comparison with longer groups needs the escaped form, so decoding waits until the file
    // is accepted.
    const std::string process = name.substr(start.size());
    if (!HasLongerGroup(files, key, process))
      found.push_back({std::move(name), TQor_DecodeIllegalCharacters(process)});
  }
  return found;
}

// Damaged files may have a name twice; the first counts.
bool IsFirst(const TopicText& text, const RdbTopic& topic) {
  // Compares addresses, so the topic must be a reference into this very text; a copy would not
  // count as first.
  return text.Find(topic.name, NameCase::exact) == &topic;
}

// Gives nothing both for a topic without an entry, such as a header, and for an entry that cannot
// be read.
std::optional<ColourEntry> ReadEntry(const RdbTopic& topic, const ColourGroupSettings& settings) {
  const std::string* const entry = topic.Find(kEntry);
  return entry ? ReadColourEntry(*entry, settings) : std::nullopt;
}

std::optional<ColourEntry> FindEntry(const TopicText* colours, std::string_view topic,
                                     const ColourGroupSettings& settings) {
  const RdbTopic* const found = colours ? colours->Find(topic, NameCase::exact) : nullptr;
  return found ? ReadEntry(*found, settings) : std::nullopt;
}

// ---- reading a group ----

std::shared_ptr<const ColourGroup> ReadGroup(const CDB_DATA& folder, std::string_view key) {
  const Files& files = folder.GetFiles();
  const auto settings = FindSettings(files, key);
  if (!settings) return nullptr;

  // Many colours share a process, so its file is read once for them all. A file that is not there
  // is remembered as null and not tried again for this group.
  std::map<std::string, std::shared_ptr<const TopicText>, LessCi> values;  // by process
  const auto find = [&](const ColourEntry& entry, const RdbTopic& topic) -> ColourHandle {
    const auto [known, isNew] = values.try_emplace(entry.process);
    if (isNew) known->second = files.Read(FileOf(key, entry.process));
    const RdbTopic* const found = known->second ? known->second->Find(topic.name, NameCase::exact) : nullptr;
    auto numbers = found ? ReadColourValues(*found) : std::nullopt;
    // A colour without readable values still stays in the group, with a null handle. Callers must
    // check the handle; cdb_get_color refuses such a colour.
    if (!numbers) return nullptr;
    return std::make_shared<TCOLOR>(folder.GetLibrary(), TQor_DecodeIllegalCharacters(topic.name),
                                    entry.process, std::move(*numbers));
  };
  std::vector<ColourGroup::Colour> colours;
  if (const auto entries = files.Read(FileOf(key, kColours)))
    for (const RdbTopic& topic : entries->Topics())
      if (auto entry = ReadEntry(topic, *settings); entry && IsFirst(*entries, topic)) {
        // The number is the place among the entries that count, whatever the file says, so entries
        // that are damaged or there twice leave no gaps.
        entry->number = static_cast<int>(colours.size());
        // This has to come before the entry is moved into the list in the next line.
        ColourHandle colour = find(*entry, topic);
        colours.push_back({TQor_DecodeIllegalCharacters(topic.name), std::move(*entry), std::move(colour)});
      }

  // The table is looked for only if the settings mention it. Without it the group gets an empty
  // set of abbreviations.
  std::optional<ColourAbbreviations> abbreviations;
  if (settings->hasAbbreviations)
    abbreviations = ReadColourAbbreviations(files.FindTable(TQor_DecodeIllegalCharacters(key) + "shrt"));
  return std::make_shared<ColourGroup>(*settings, std::move(colours),
                                       std::move(abbreviations).value_or(ColourAbbreviations()));
}

// ---- values given by hand ----

// Values in any other process are copies, which programs before this one made and used until the group
// changed, whatever became of the process.
bool IsGivenByHand(const TLibrary& library, std::string_view process) {
  constexpr std::array kByHand = {"pms", "pmshexa", "versatec", "IndiChrome"};
  if (std::ranges::any_of(kByHand, [&](const char* name) { return EqualsCi(name, process); })) return true;
  // A process that is neither in the list above nor known to the library does not count as given
  // by hand.
  const auto proc = library.GetProcFac()->FindProc(process);
  return proc && proc->GetHeader().isTable;
}

// Null for a colour that was there before.
const Files::FurtherValues* FindChanged(const Files& files, std::string_view key, const std::string& topic) {
  // An empty map differs from null. It says that the colour was removed or replaced by a change
  // made here, so values still in the files belong to the former colour and must not be used.
  const auto group = files.changedColours.find(std::string(key));
  if (group == files.changedColours.end()) return nullptr;
  const auto colour = group->second.find(topic);
  return colour == group->second.end() ? nullptr : &colour->second;
}

// Callers run this inside ReadTogether, because it may read a file and keep it in the shared
// cache. Unwritten changes take precedence over the files, even when they hold nothing for this
// process.
std::optional<std::vector<double>> FindGivenValues(CDB_DATA& folder, std::string_view key,
                                                   std::string_view colour, std::string_view process) {
  Files& files = folder.GetFiles();
  const std::string file = FileOf(key, process), topic = ColourTopicName(colour);
  const RdbTopic* found = nullptr;
  if (const Files::FurtherValues* const changed = FindChanged(files, key, topic)) {
    if (const auto given = changed->find(file); given != changed->end()) found = &given->second;
  } else {
    // A file that is not there is kept as null, so asking for further colours does not look for it
    // again.
    const auto [known, isNew] = files.values.try_emplace(file);
    if (isNew) known->second = files.Read(file);
    if (known->second) found = known->second->Find(topic, NameCase::exact);
  }
  // Values count only if there are as many as the process has channels now. For a process with
  // four channels, three stored numbers are treated as none at all.
  auto values = found ? ReadColourValues(*found) : std::nullopt;
  const auto channels = static_cast<std::size_t>(folder.GetLibrary()->GetProcFac()->GetNrs(process));
  return values && values->size() == channels ? values : std::nullopt;
}

}  // namespace

CDB_DATA::CDB_DATA(std::shared_ptr<TLibrary> library, std::unique_ptr<Files> files)
    : TQorObj(std::move(library)), files_(std::move(files)) {}

CDB_DATA::~CDB_DATA() = default;

// ---- opening ----

bool cdbi_gr_create_group(const std::shared_ptr<TLibrary>& library, std::string_view folder) {
  const fs::path file = library->GetPath(folder, "cdb_group.res", "res", "w");
  if (file.empty()) return false;
  // The lock is held until the function returns. The file is looked for again under it, so one
  // that another program has just made is kept and counts as success.
  const auto lock = LockToWrite(file.parent_path() / "cdb_lock.lock");
  if (lock && IsExistingNonDirectory(file)) return true;
  TopicText text;
  RdbTopic& global = text.Add(kGlobal);
  global.Set("date", time_get_date());
  global.Set(kGroups, "0");
  // The first group added with a negative type therefore gets 101, as cdb_gr_add_group takes the
  // last number plus one.
  global.Set(kLastType, "100");
  // Without the lock nothing is written, and the function ends in the same error as a failed save.
  if (lock && SaveFile(file, text.Format("=\t"))) return true;
  error_mess_fl("cdbi_gr_create_group : Cannot create " + Ostrel::ToUTF8String(file));
  return false;
}

std::shared_ptr<CDB_DATA> cdb_open(std::shared_ptr<TLibrary> library, std::string_view folder) {
  // These cases give null without a message. Only a folder that has a path but cannot be read is
  // reported below.
  if (folder.empty() || !library->GetProcFac() || library->GetPath(folder, {}, {}, "w").empty())
    return nullptr;
  auto files = std::make_unique<Files>(*library, folder);
  if (files->Refresh()) return std::make_shared<CDB_DATA>(std::move(library), std::move(files));
  Refuse(Joined({"cdbi_gr_fill_str : Error opening colour database ", folder}));
  return nullptr;
}

// ---- reading ----

void ReadTogether(CDB_DATA& folder, const std::function<void()>& read) {
  folder.GetFiles().ReadTogether(read);
}

bool cdb_gr_group_exists(CDB_DATA& folder, std::string_view group) {
  // The list is refreshed first, so that groups which other programs have added or removed
  // meanwhile are seen.
  folder.GetFiles().Refresh();
  return FindTopic(folder.GetFiles(), KeyOf(group)) != nullptr;
}

std::shared_ptr<const ColourGroup> FindColourGroup(CDB_DATA& folder, std::string_view group) {
  Files& files = folder.GetFiles();
  const std::string key = KeyOf(group);
  std::shared_ptr<const ColourGroup> found;
  files.ReadTogether([&] {
    // This refers to the place in the cache, so assigning to it stores the group. A null result is
    // not kept as an answer: the next call reads again.
    std::shared_ptr<const ColourGroup>& known = files.groups[key];
    if (!known) known = ReadGroup(folder, key);
    // The caller shares ownership and can go on using the group after a change has dropped it from
    // the cache.
    found = known;
  });
  return found;
}

// The same message covers a missing group, a missing colour, unreadable values and a wrong number
// of them; callers see just null.
ColourHandle cdb_get_color(CDB_DATA& folder, std::string_view group, std::string_view colour) {
  const auto found = FindColourGroup(folder, group);
  const ColourGroup::Colour* const entered = found ? found->Find(colour) : nullptr;
  if (entered && entered->colour) {
    const auto channels =
        static_cast<std::size_t>(folder.GetLibrary()->GetProcFac()->GetNrs(entered->entry.process));
    // The process may have changed since the colour was stored, so the number of values is checked
    // against the channels it has at present.
    if (entered->colour->GetStoredValues().size() == channels) return entered->colour;
  }
  Refuse(Joined({"cdbi_get_col : Unable to get colour values for colour ", colour, " in group ", group}));
  return nullptr;
}

// Values given by hand for the process win. Without them the values are calculated from the colour
// in the process it was entered in.
std::optional<std::vector<double>> cdbi_get_col(CDB_DATA& folder, std::string_view group,
                                                std::string_view colour, std::string_view process) {
  const auto found = FindColourGroup(folder, group);
  const ColourGroup::Colour* const entered = found ? found->Find(colour) : nullptr;
  // The lookup goes on with the name from the group, not with the spelling of the caller, as
  // topics are matched exactly.
  if (entered && IsGivenByHand(*folder.GetLibrary(), process)) {
    std::optional<std::vector<double>> given;
    folder.GetFiles().ReadTogether(
        [&] { given = FindGivenValues(folder, KeyOf(group), entered->name, process); });
    if (given) return given;
  }
  return cdb_color_get_values(cdb_get_color(folder, group, colour), process, TQor::RenderingIntent::Absolute);
}

GivenValues GetGivenValues(CDB_DATA& folder, std::string_view group, std::string_view colour) {
  const auto found = FindColourGroup(folder, group);
  const ColourGroup::Colour* const entered = found ? found->Find(colour) : nullptr;
  GivenValues given;
  if (!entered) return given;
  folder.GetFiles().ReadTogether([&] {
    // Each run of the body starts empty, so that a repeated run would not mix values from two
    // states of the files.
    given.clear();
    const std::string key = KeyOf(group);
    // The process that the colour was entered in is left out, since its values are the colour
    // itself. Copies in other processes are left out because they are not given by hand.
    for (const auto& [name, process] : ListGroupFiles(folder.GetFiles(), key))
      if (!EqualsCi(process, entered->entry.process) && IsGivenByHand(*folder.GetLibrary(), process))
        if (auto values = FindGivenValues(folder, key, entered->name, process))
          given.emplace(process, std::move(*values));
  });
  return given;
}

// A group with a list of its own goes by that alone, and an empty list supports no process. A
// group without one, or one that does not exist, goes by the library.
bool cdb_group_supports_proc(CDB_DATA& folder, std::string_view process, std::string_view group) {
  folder.GetFiles().Refresh();
  const auto settings = FindSettings(folder.GetFiles(), KeyOf(group));
  if (!settings || !settings->processes)
    return CanKeepColoursIn(process) && folder.GetLibrary()->GetProcFac()->GetCDBSupp(process);
  return Contains(*settings->processes, process);
}

bool CanKeepColoursIn(std::string_view process) {
  // The name becomes part of a file name and also stands in text files, where a tab or a line
  // break inside it would upset the layout.
  return IsPlainName(process) && process.find_first_of("\t\r\n") == process.npos;
}

// ---- changing ----

namespace {

// Refuses a change before it has begun. Whoever took the lock for it alone lets go of it.
template <class Body>
bool Change(CDB_DATA& folder, Body&& change) {
  Files& files = folder.GetFiles();
  // A change that succeeds keeps the lock, since it still has to be written. One that is refused
  // gives up the lock only if it was taken here, so a caller's own lock survives.
  const bool wasLocked = files.IsLocked();
  if (!files.Lock()) return false;
  // Nothing is undone when the body returns false, so each body has to finish its checks before
  // its first edit.
  if (change(files)) return true;
  if (!wasLocked) files.Unlock();
  return false;
}

// Whether a shorter group has colours in a process whose files would be those of a new group.
bool AreFilesTaken(const Files& files, std::string_view key) {
  // If group a has colours in process b_c, their file is cdb_a_b_c. A new group a_b would claim it
  // as its own file for process c, and adding the group would delete it.
  const std::vector<std::string> names = files.List(FileOf(key, ""));
  if (names.empty()) return false;
  // For the key a_b_c the shorter groups are a and a_b.
  for (std::size_t end = key.find('_'); end != key.npos; end = key.find('_', end + 1)) {
    const std::string_view shorter = key.substr(0, end);
    const auto settings = FindSettings(files, shorter);
    const auto colours = settings ? files.Read(FileOf(shorter, kColours)) : nullptr;
    if (!colours) continue;
    // The binary search relies on List giving the names in sorted order.
    for (const RdbTopic& topic : colours->Topics())
      if (const auto entry = ReadEntry(topic, *settings);
          entry && std::ranges::binary_search(names, FileOf(shorter, entry->process)))
        return true;
  }
  return false;
}

// Without a list the library decides what is supported, so there is nothing to add to. Starting a
// list is left to cdb_gr_set_group_caching.
void AddProcess(ColourGroupSettings& settings, std::string_view process) {
  if (settings.processes && !Contains(*settings.processes, process))
    settings.processes->emplace_back(process);
}

// Whether the file of the process can be that of this group.
bool CanHaveFile(const Files& files, std::string_view key, std::string_view process) {
  // Besides unsuitable names this refuses a process whose file would be read as that of a longer
  // group, such as b_c in group a while a group a_b exists.
  return CanKeepColoursIn(process) && IsPlainName(FileOf(key, process) + ".res") &&
         !EqualsCi(process, kColours) &&
         !HasLongerGroup(files, key, JsonHelpers::ToLower(TQor_EncodeIllegalCharacters(process)));
}

// Lowers the count only in the settings passed in, so the caller has to store them afterwards.
void RemoveColour(Files& files, const std::string& key, const std::string& topic, const ColourEntry& entry,
                  ColourGroupSettings& settings) {
  files.Edit(FileOf(key, kColours)).Remove(topic, NameCase::exact);
  // The file is read first so that one which does not exist is not opened for editing.
  if (const std::string values = FileOf(key, entry.process); files.Read(values))
    files.Edit(values).Remove(topic, NameCase::exact);
  // Clearing leaves an empty map in place on purpose: it hides the former values from
  // FindGivenValues and makes WriteFurtherValues delete them from the files.
  files.changedColours[key][topic].clear();
  --settings.colours;
}

// Other programs would take former values in further processes for those of a new colour of that name. They
// also go by the numbers of colours.
void WriteFurtherValues(Files& files, const std::string& key,
                        const std::map<std::string, Files::FurtherValues>& changed) {
  const auto settings = FindSettings(files, key);
  // A group that no longer exists has no files to bring up to date.
  if (!settings) return;
  TopicText& colours = files.Edit(FileOf(key, kColours));
  // Closes the gaps that removals have left: of the entries 0, 1 and 2, when 1 has gone, the last
  // becomes 1. The same entries are skipped as in ReadGroup, so both give the same numbers.
  int number = 0;
  for (const RdbTopic& topic : colours.Topics())
    if (auto entry = ReadEntry(topic, *settings); entry && IsFirst(colours, topic)) {
      entry->number = number++;
      colours.Find(topic.name, NameCase::exact)->Set(kEntry, cdbi_format_cepm(*entry, *settings));
    }
  for (const auto& [name, process] : ListGroupFiles(files, key)) {
    if (process == kColours) continue;
    TopicText& values = files.Edit(name);
    for (const auto& [topic, further] : changed) {
      // Values in the process that the colour is entered in are its own and stay. In other
      // processes they are former ones and go, as they do everywhere for a colour that was
      // removed.
      const auto entry = FindEntry(&colours, topic, *settings);
      if (!entry || !EqualsCi(entry->process, process)) values.Remove(topic, NameCase::exact);
    }
    const auto isHeader = [](const RdbTopic& topic) {
      return EqualsCi(topic.name, "global") || EqualsCi(topic.name, "_internal_");
    };
    // A file with nothing but header topics, or with no topics at all, holds no values any more
    // and is removed as a whole.
    if (std::ranges::all_of(values.Topics(), isHeader)) files.Remove(name);
  }
  // This must follow the removal above, which would otherwise take the new values away again.
  for (const auto& [topic, further] : changed)
    for (const auto& [name, values] : further)
      files.Edit(name).Add(topic, NameCase::exact).items = values.items;
}

}  // namespace

bool cdb_lock_for_write(CDB_DATA& folder) { return folder.GetFiles().Lock(); }

void cdb_unlock(CDB_DATA& folder) { folder.GetFiles().Unlock(); }

bool cdb_update_group(CDB_DATA& folder, std::span<const JointFiles::Change> others) {
  Files& files = folder.GetFiles();
  // Edits files itself, so it has to run before Write; until then the values given by hand are not
  // in the files.
  for (const auto& [key, changed] : files.changedColours) WriteFurtherValues(files, key, changed);
  return files.Write(others) || Refuse("cdb_update_group : Unable to write the colour groups");
}

bool CanNameColourGroup(std::string_view group) {
  constexpr std::string_view kLongestStandardProcess = "calibrator";
  // The longest name stands for the others: if cdb_x_calibrator.res is acceptable for group x, the
  // files of shorter standard processes fit as well.
  return IsPlainName(FileOf(KeyOf(group), kLongestStandardProcess) + ".res");
}

// All refusals come before the first edit. The settings are taken by value, as type, counts and
// layout are adjusted before they are stored.
bool cdb_gr_add_group(CDB_DATA& folder, std::string_view group, ColourGroupSettings settings) {
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group), colours = FileOf(key, kColours);
    if (FindTopic(files, key)) {
      reuse_warn(1, Joined({"cdbi_gr_add_group : Colour group ", group, " already exists, not overwritten"}));
      return false;
    }
    if (!CanNameColourGroup(group))
      return Refuse(
          Joined({"cdbi_gr_add_group : The files of colour group ", group, " have too long names"}));
    if (files.IsOnlyReadable(colours) || AreFilesTaken(files, key))
      return Refuse(Joined({"cdbi_create_group_proc : Colour group ", group,
                            " already exists in other tree, not overwritten"}));

    // What an earlier group of that name has left.
    for (const GroupFile& file : ListGroupFiles(files, key)) files.Remove(file.name);
    files.Edit(colours);
    const int lastType = GetCount(files, kLastType);
    // A negative type asks for the next free number, so after 100 it becomes 101. The designer
    // group has type 3 whatever was asked for.
    if (settings.type < 0) settings.type = lastType + 1;
    if (key == kDesigner) settings.type = 3;
    if (!settings.hasColumns) settings.columns = 1;
    if (!settings.hasRows) settings.rows = 1;
    // A new group starts without colours, even if the settings were copied from a group that has
    // some.
    settings.colours = settings.pages = 0;
    // The topic has to exist before StoreSettings, which looks it up without a check.
    files.EditGroups().Add(TopicOf(key));
    StoreSettings(files, key, settings);
    SetCount(files, kGroups, GetCount(files, kGroups) + 1);
    // The number rises with every group added, also when the type was given or fixed.
    SetCount(files, kLastType, lastType + 1);
    return true;
  });
}

// Refuses an unknown group, one whose files can only be read, and a protected one, in that order,
// before anything is removed.
bool cdb_gr_rem_group(CDB_DATA& folder, std::string_view group) {
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group);
    const auto settings = FindSettings(files, key);
    if (!settings || files.IsOnlyReadable(FileOf(key, kColours)))
      return Refuse(Joined({"cdbi_gr_rem_group : Could not remove group ", group}));
    if (settings->IsProtected()) return Refuse("cdbi_gr_rem_group : Group is write protected, not removed");

    for (const GroupFile& file : ListGroupFiles(files, key)) files.Remove(file.name);
    files.EditGroups().Remove(TopicOf(key));
    files.groups.erase(key);
    // Waiting changes go too, or they would be applied to a new group of the same name added
    // before the next write.
    files.changedColours.erase(key);
    SetCount(files, kGroups, GetCount(files, kGroups) - 1);
    // The last type number falls only if this group had it: with 101 as the last, removing type
    // 101 frees the number for the next group, while removing type 100 leaves it alone.
    if (const int last = GetCount(files, kLastType); settings->type == last)
      SetCount(files, kLastType, last - 1);
    return true;
  });
}

bool cdbi_gr_set_group_wp(CDB_DATA& folder, std::string_view group, int protection) {
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group);
    auto settings = FindSettings(files, key);
    if (!settings)
      return Refuse(Joined({"cdbi_gr_set_group_wp : Error modifying 'uwp' in group topic ", group}));
    // There is no check for protection here, since otherwise a protected group could not be
    // released again.
    settings->userProtection = protection;
    StoreSettings(files, key, *settings);
    return true;
  });
}

bool cdbi_add_color(CDB_DATA& folder, std::string_view group, const ColourHandle& colour,
                    const AddColour& how) {
  // A name given by the caller wins over that of the colour, so a colour can be stored under
  // another name.
  const std::string name(how.name.empty() && colour ? std::string_view(colour->GetName()) : how.name);
  if (!colour || name.empty()) return Refuse("cdbi_add_color : Colour has no name, hence it's not added");
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group), topic = ColourTopicName(name), colours = FileOf(key, kColours);
    auto settings = FindSettings(files, key);
    if (!settings || settings->IsProtected() || files.IsOnlyReadable(colours))
      return Refuse(
          Joined({"cdbi_add_color : Group ", group, " is not writable, hence the color is not added"}));

    std::string process = colour->GetProcess();
    auto values = cdb_color_get_values(colour, process);
    // The fallback applies both when the group does not support the process and when the process
    // cannot have a file in this group. The colour is then converted and stored as xyz.
    if (!cdb_group_supports_proc(folder, process, group) || !CanHaveFile(files, key, process)) {
      zelqor_rdb_err(Joined(
          {"cdbi_add_color : Entrance proces ", process, " should have cdb_support, color added as xyz"}));
      process = "xyz";
      values = cdb_color_get_values(colour, process, TQor::RenderingIntent::Absolute);
    }
    if (!values || values->empty())
      return Refuse(Joined({"cdbi_add_color : Entrance proces ", colour->GetProcess(), " does not exist"}));
    // All values are first written into local topics, so that a failure on any of them leaves the
    // files untouched.
    RdbTopic stored;
    Files::FurtherValues further;
    bool isStorable = WriteColourValues(*values, how.values, stored);
    // Processes that cannot have a file in this group are passed over and do not make the colour
    // fail.
    for (const auto& [given, amounts] : how.given ? *how.given : GivenValues())
      if (CanHaveFile(files, key, given))
        isStorable &= WriteColourValues(amounts, how.values, further[FileOf(key, given)]);
    if (!isStorable) return Refuse(Joined({"cdbi_add_color : Unable to add colour ", name, " to database"}));
    const auto former = FindEntry(files.Read(colours).get(), topic, *settings);
    if (former && !how.replaces)
      return Refuse(Joined({"cdbi_add_color : Colour ", name, " already exists in group, not replaced"}));

    // Replacing means removing and adding at the end. In a group of 5 the count falls to 4, the
    // new entry gets number 4, the last one, and the count returns to 5.
    if (former) RemoveColour(files, key, topic, *former, *settings);
    const ColourEntry entry = MakeColourEntry(process, settings->colours);
    // An entry at place 0, 0 is the first on its page, so the number of pages grows with it.
    if (entry.x == 0 && entry.y == 0) ++settings->pages;
    ++settings->colours;
    AddProcess(*settings, process);
    files.Edit(colours).Add(topic, NameCase::exact).Set(kEntry, cdbi_format_cepm(entry, *settings));
    files.Edit(FileOf(key, process)).Add(topic, NameCase::exact).items = std::move(stored.items);
    // If there are no further values, the empty map that RemoveColour may have left stays, and it
    // still causes the former values to be deleted.
    if (!further.empty()) files.changedColours[key][topic] = std::move(further);
    StoreSettings(files, key, *settings);
    return true;
  });
}

bool cdbi_rem_col(CDB_DATA& folder, std::string_view group, std::string_view colour) {
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group), topic = ColourTopicName(colour), colours = FileOf(key, kColours);
    auto settings = FindSettings(files, key);
    // Missing settings, a missing colour and an unreadable entry all leave this empty and lead to
    // the refusal below.
    const auto entry = settings ? FindEntry(files.Read(colours).get(), topic, *settings) : std::nullopt;
    const bool isProtected = settings && (settings->IsProtected() || files.IsOnlyReadable(colours));
    if (!entry || isProtected)
      return Refuse(Joined({"cdbi_rem_col : Unable to remove colour ", colour, " from group ", group,
                            isProtected ? ", is write protected" : ""}));
    RemoveColour(files, key, topic, *entry, *settings);
    // RemoveColour has changed only the local copy of the settings, so the new count must be
    // stored here.
    StoreSettings(files, key, *settings);
    return true;
  });
}

bool cdb_gr_set_group_caching(CDB_DATA& folder, std::string_view group, std::string_view process) {
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group);
    auto settings = FindSettings(files, key);
    if (!settings || !CanKeepColoursIn(process))
      return Refuse(Joined({"cdbi_gr_set_group_caching : Unable to add item 'supproc' to group ", group}));
    // From here on the list decides in place of the library. The processes already in use are
    // therefore added before the one asked for, or the group would stop supporting its own
    // colours.
    if (!settings->processes) settings->processes.emplace();
    if (const auto colours = files.Read(FileOf(key, kColours)))
      for (const RdbTopic& topic : colours->Topics())
        if (const auto entry = ReadEntry(topic, *settings)) AddProcess(*settings, entry->process);
    // Values given by hand keep their processes in the list too; files with mere copies do not.
    for (const GroupFile& file : ListGroupFiles(files, key))
      if (IsGivenByHand(*folder.GetLibrary(), file.process)) AddProcess(*settings, file.process);
    AddProcess(*settings, process);
    StoreSettings(files, key, *settings);
    return true;
  });
}

// Works only on a group that already has a list, which cdb_gr_set_group_caching starts.
bool cdb_gr_set_proc_support(CDB_DATA& folder, std::string_view group, std::string_view process,
                             bool isSupported) {
  return Change(folder, [&](Files& files) {
    const std::string key = KeyOf(group), values = FileOf(key, process);
    auto settings = FindSettings(files, key);
    if (!settings || !settings->processes)
      return Refuse(Joined({"cdbi_gr_set_proc_cdb_supp : Group caching is not enabled for group ", group}));
    if (isSupported) {
      if (!CanKeepColoursIn(process))
        return Refuse("cdbi_gr_set_proc_cdb_supp : Unable to modify list of supported processes");
      AddProcess(*settings, process);
    } else {
      const auto colours = files.Read(FileOf(key, kColours));
      // A process stays as long as a colour is entered in it, since its values file is removed
      // along with the support and the colour would lose its values.
      const bool isUsed = colours && std::ranges::any_of(colours->Topics(), [&](const RdbTopic& topic) {
                            const auto entry = ReadEntry(topic, *settings);
                            return entry && EqualsCi(entry->process, process);
                          });
      // This refusal gives no message, unlike the others here.
      if (isUsed) return false;
      std::erase_if(*settings->processes, [&](const std::string& name) { return EqualsCi(name, process); });
      // Values given by hand for this process go with the file.
      if (files.Read(values)) files.Remove(values);
    }
    StoreSettings(files, key, *settings);
    return true;
  });
}
