#include <algorithm>
#include <map>
#include <optional>
#include <variant>

#include "library/new_ink_names.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/files/joint_files.h"
#include "platform/files/locks.h"
#include "platform/resourcedb/marked_text.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"
#include "process/tproc.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

const std::string_view kEmptyProcessIndex =
    "[proc_global]\n"
    "date = Friday 10 - DEC - 93 at 15 - 17 - 30\n"
    "nrop = 0\n"
    "nrop_xyz = 0\n"
    "nrop_lab = 0\n"
    "nrop_print = 0\n"
    "nrop_mon = 0\n"
    "nrop_spec = 0\n"
    "nrop_scantr = 0; Number of process of this type\n"
    "nrop_scanng = 0; Number of process of this type\n"
    "nrop_scanrf = 0; Number of process of this type\n"
    "def_tag_print = crom_offs\n"
    "def_tag_mon = calibrator";

namespace {

// ---- the entry of a process: a topic ----

struct Item {
  std::string_view name;
  std::variant<std::string ProcHeader::*, int ProcHeader::*, double ProcHeader::*, bool ProcHeader::*> member;
};
// What has no item is as in MakeHeaderOfKind.
constexpr Item kItems[] = {
    {"type", &ProcHeader::type},           {"subtype", &ProcHeader::subtype},
    {"kink", &ProcHeader::kInk},           {"white", &ProcHeader::white},
    {"full", &ProcHeader::full},           {"compl", &ProcHeader::isComplete},
    {"spectral", &ProcHeader::isSpectral}, {"proofpr", &ProcHeader::isProof},
    {"edited", &ProcHeader::isEdited},     {"cdbsupp", &ProcHeader::supportsColourDatabase},
    {"tableproc", &ProcHeader::isTable},   {"extref", &ProcHeader::extref},
    {"ucpr", &ProcHeader::ucpr},           {"version", &ProcHeader::version},
    {"guiname", &ProcHeader::guiName},     {"date", &ProcHeader::date},
    {"illum", &ProcHeader::illum},         {"meascondition", &ProcHeader::meascondition},
    {"substrate", &ProcHeader::substrate}, {"screen", &ProcHeader::screen},
    {"inktype", &ProcHeader::inktype},     {"inklimit", &ProcHeader::inklimit},
    {"eplname", &ProcHeader::eplname},     {"proofer", &ProcHeader::proofer},
    {"orlendid", &ProcHeader::orlendid},
};

std::string AsText(const std::string& value) { return value; }
std::string AsText(int value) { return std::to_string(value); }
std::string AsText(double value) { return FormatNumber(value); }

void TakeText(const std::string& text, std::string& value) { value = text; }
void TakeText(std::string_view text, bool& value) { value = ScanNumber<int>(text).value_or(value) != 0; }
template <class Number>
void TakeText(std::string_view text, Number& value) {
  value = ScanNumber<Number>(text).value_or(value);
}

template <class Number>
std::vector<Number> NumbersOf(std::string_view text) {
  std::vector<Number> numbers;
  while (const auto number = ScanNumber<Number>(text)) numbers.push_back(*number);
  return numbers;
}

const std::string* FindItem(const RdbTopic& topic, std::string_view item) {
  return topic.Find(item, NameCase::exact);
}

std::string InkItem(std::string_view item, std::size_t ink) {
  return std::string(item) + std::to_string(ink);
}

using Items = decltype(RdbTopic::items);

Items ItemsOf(const ProcHeader& header) {
  Items items;
  const auto add = [&](std::string name, std::string value) {
    if (!value.empty()) items.emplace_back(std::move(name), std::move(value));
  };
  for (const Item& item : kItems)
    std::visit([&](auto member) { add(std::string(item.name), AsText(header.*member)); }, item.member);
  add("nrinks", AsText(static_cast<int>(header.inks.size())));
  for (std::size_t i = 0; i < header.inks.size(); ++i) {
    add(InkItem("inkn", i), header.inks[i].name);
    add(InkItem("grpn", i), header.inks[i].group);
  }
  const std::vector<double> saturated(header.saturatedInks.begin(), header.saturatedInks.end());
  add("saturated_inks", str_itemstr_from_double(saturated));
  add("spectrum", str_itemstr_from_double(header.spectrum));
  return items;
}

// Makes in an entry the changes that lead from one list of items to another.
void ChangeEntry(RdbTopic& entry, const Items& from, const Items& to) {
  for (const auto& item : to)
    if (std::ranges::count(from, item) == 0) entry.Set(item.first, item.second, NameCase::exact);
  for (const auto& [name, value] : from)
    if (std::ranges::count(to, name, &Items::value_type::first) == 0) entry.Remove(name, NameCase::exact);
}

// Nothing for a topic that is no process.
std::optional<ProcHeader> HeaderOf(const RdbTopic& topic) {
  const std::string* const type = FindItem(topic, "type");
  if (!type || !StartsWithCi(topic.name, TProcFac::ProcTopicPrefix)) return std::nullopt;

  const std::string* const subtype = FindItem(topic, "subtype");
  ProcHeader header = MakeHeaderOfKind(*type, subtype ? *subtype : std::string());
  header.name = TQor_DecodeIllegalCharacters(topic.name.substr(TProcFac::ProcTopicPrefix.size()));
  for (const Item& item : kItems)
    if (const std::string* const value = FindItem(topic, item.name))
      std::visit([&](auto member) { TakeText(*value, header.*member); }, item.member);

  int inks = 0;
  if (const std::string* const count = FindItem(topic, "nrinks")) TakeText(*count, inks);
  if (inks < 0 || inks > kMostInks) return std::nullopt;
  header.inks.resize(inks);
  for (std::size_t i = 0; i < header.inks.size(); ++i) {
    if (const std::string* const name = FindItem(topic, InkItem("inkn", i))) header.inks[i].name = *name;
    if (const std::string* const group = FindItem(topic, InkItem("grpn", i))) header.inks[i].group = *group;
  }
  if (const std::string* const list = FindItem(topic, "saturated_inks"))
    header.saturatedInks = NumbersOf<int>(*list);
  if (const std::string* const list = FindItem(topic, "spectrum")) header.spectrum = NumbersOf<double>(*list);
  return header;
}

// ---- the file ----

constexpr std::string_view kSummary = "proc_global";

std::string TopicOf(const std::string& name) {
  std::string topic(TProcFac::ProcTopicPrefix);
  topic += TQor_EncodeIllegalCharacters(name);
  // A process of that name gets another spelling, which reads the same.
  if (EqualsCi(topic, kSummary))
    topic.replace(TProcFac::ProcTopicPrefix.size(), 1, name.front() == 'g' ? "~67" : "~47");
  return topic;
}

// Renews what the index tells of itself.
void Summarise(TopicText& index) {
  if (!index.Find(kSummary, NameCase::exact)) index.Add(kSummary, NameCase::exact);
  RdbTopic& summary = *index.Find(kSummary, NameCase::exact);
  const std::string count = "nrop", countOfType = "nrop_";

  int all = 0;
  std::map<std::string, int> byType;
  for (const auto& [name, value] : summary.items)
    if (name.starts_with(countOfType)) byType[name] = 0;
  for (const RdbTopic& topic : index.Topics()) {
    const std::string* const type = FindItem(topic, "type");
    if (!type) continue;
    ++all;
    ++byType[countOfType + *type];
  }
  summary.Set("date", time_get_date(), NameCase::exact);
  summary.Set(count, std::to_string(all), NameCase::exact);
  for (const auto& [name, number] : byType) summary.Set(name, std::to_string(number), NameCase::exact);
}

class ProcessIndex : public TProcRegAndBuild {
 public:
  ProcessIndex(std::shared_ptr<TLibrary> library, const fs::path& file, bool readOnly)
      : TProcRegAndBuild(std::move(library), Kind::Index, file, file.parent_path(), readOnly),
        files_(file.parent_path(), fs::path(file).replace_extension(".changes")) {}

  int GetErrorCode() const override { return error_; }
  bool HasChanged() const override;
  std::vector<std::shared_ptr<TProc>> Read(const Listed& listed) override;
  std::shared_ptr<TProc> ReadAnew(const TProc& proc) override;
  std::shared_ptr<TProc> ListAnew(const TProc& proc) override;
  std::shared_ptr<FileLock> Lock() const override;
  int Put(TProc& proc, std::optional<std::string> content, const Origin& origin) override;
  int Remove(TProc& proc) override;
  int PutChanges(std::span<const std::shared_ptr<TProc>> procs) override;

 private:
  // An entry as the listed process has it from here, and the file that belongs to it.
  struct Known {
    Items entry;
    fs::path path;
    std::optional<FileState> file;

    bool operator==(const Known&) const = default;
  };
  Known KnownOf(TProc& proc) const;
  struct Content {
    TopicText text;
    bool isWhole;
  };
  Content ReadContent() const;
  std::shared_ptr<TProc> MakeProc(const RdbTopic& entry);  // null for one that is no process
  bool IsUnfinished() const { return !IsReadOnly() && files_.IsUnfinished(); }
  // Under the lock. The files of processes change with the index.
  int Change(const std::function<void(TopicText&)>& change, std::vector<JointFiles::Change> files = {});

  const JointFiles files_;
  std::map<std::string, Known> known_;  // by topic
  int error_ = 0;
  std::optional<FileState> seen_;  // of the file as it was last read or changed here
  InkNameRecords inkNames_;        // as they were when the file was last read
};

ProcessIndex::Content ProcessIndex::ReadContent() const {
  if (!GetFileState(GetPath())) return {TopicText::Parse(kEmptyProcessIndex), true};
  auto [text, end] = MarkedText::Parse(ReadFile(GetPath()).value_or(""), kSummary);
  // One without a topic has lost all it held.
  const bool isWhole = end != MarkedText::End::missing && !text.Topics().empty();
  return {std::move(text), isWhole};
}

ProcessIndex::Known ProcessIndex::KnownOf(TProc& proc) const {
  fs::path path = proc.GetFilePath(IsReadOnly() ? "r" : "w");  // it may not be listed yet
  const auto file = GetFileState(path);
  return {ItemsOf(proc.GetHeader()), std::move(path), file};
}

// People copy and edit files of processes without the index.
bool ProcessIndex::HasChanged() const {
  return GetFileState(GetPath()) != seen_ || IsUnfinished() ||
         ListInkNameRecords(*GetLibrary()) != inkNames_ || std::ranges::any_of(known_, [](const auto& known) {
           return GetFileState(known.second.path) != known.second.file;
         });
}

std::vector<std::shared_ptr<TProc>> ProcessIndex::Read(const Listed& listed) {
  if (IsUnfinished()) Lock();
  seen_ = GetFileState(GetPath());
  inkNames_ = ListInkNameRecords(*GetLibrary());
  const auto [index, isWhole] = ReadContent();
  error_ = !isWhole || (IsReadOnly() && !seen_);
  if (!isWhole)
    error_mess_fl("The process index " + Ostrel::ToUTF8String(GetPath()) +
                  " is damaged. It is not written over.");

  std::vector<std::shared_ptr<TProc>> procs;
  std::vector<std::pair<std::shared_ptr<TProc>, std::optional<FileState>>> made;
  const auto known = std::exchange(known_, {});
  for (const RdbTopic& topic : index.Topics()) {
    auto proc = MakeProc(topic);
    if (!proc) continue;
    const Known& found = known_[topic.name] = KnownOf(*proc);
    const auto last = known.find(topic.name);
    const auto before = last != known.end() && last->second == found ? listed(proc->GetName()) : nullptr;
    if (!before) made.emplace_back(proc, found.file);
    procs.push_back(before ? before : proc);
  }
  // Else another program has changed both meanwhile, and they may not belong together.
  if (GetFileState(GetPath()) == seen_ && !IsUnfinished())
    for (const auto& [proc, file] : made) proc->SetFileState(file);
  return procs;
}

std::shared_ptr<TProc> ProcessIndex::MakeProc(const RdbTopic& entry) {
  auto header = HeaderOf(entry);
  if (!header) return nullptr;
  header->fileName = header->name;
  header->sourcePath = GetPath();
  header->registration = shared_from_this();
  header->isInDatabase = true;
  auto proc = MakeProcOfKind(GetLibrary(), *header);
  const auto renamed = IsReadOnly() || !proc->IsInkDefined()
                           ? std::vector<RenamedInks>()
                           : FindNewInkNames(*GetLibrary(), proc->GetFilePath("w"));
  if (renamed.empty()) return proc;
  for (auto& [name, group] : header->inks) name = TakeNewName(renamed, group, std::move(name));
  return MakeProcOfKind(GetLibrary(), std::move(*header));
}

std::shared_ptr<TProc> ProcessIndex::ListAnew(const TProc& proc) {
  auto now = ReadAnew(proc);
  if (!now) return nullptr;
  const Known& known = known_[TopicOf(now->GetName())] = KnownOf(*now);
  now->SetFileState(known.file);
  return now;
}

std::shared_ptr<TProc> ProcessIndex::ReadAnew(const TProc& proc) {
  if (IsUnfinished()) Lock();
  const auto index = ReadContent().text;
  const RdbTopic* const entry = index.Find(TopicOf(proc.GetName()), NameCase::any);
  return entry ? MakeProc(*entry) : nullptr;
}

std::shared_ptr<FileLock> ProcessIndex::Lock() const {
  if (IsReadOnly()) return nullptr;
  auto lock = LockToWrite(fs::path(GetPath()).replace_extension(".lock"));
  return lock && files_.Finish() ? lock : nullptr;
}

int ProcessIndex::Change(const std::function<void(TopicText&)>& change,
                         std::vector<JointFiles::Change> files) {
  const auto found = GetFileState(GetPath());
  auto [index, isWhole] = ReadContent();
  if (!isWhole) return -1;
  change(index);
  Summarise(index);
  std::string text = MarkedText::Format(index, "=");
  if (files.empty()) {
    if (!SaveFile(GetPath(), text)) return -1;
  } else {
    files.push_back({GetPath(), std::move(text)});
    if (!files_.Replace(files)) return -1;
  }
  // What another program has written since the last reading is still to be read.
  if (found == seen_) seen_ = GetFileState(GetPath());
  return 0;
}

int ProcessIndex::Put(TProc& proc, std::optional<std::string> content, const Origin& origin) {
  const auto lock = Lock();
  if (!lock) return -1;
  const std::string topic = TopicOf(proc.GetName());
  std::vector<JointFiles::Change> files;
  if (content) files.push_back({proc.GetFilePath("w"), std::move(content)});
  if (auto change = origin()) files.push_back(std::move(*change));
  const int result = Change(
      [&](TopicText& index) {
        RdbTopic* const entry = index.Find(topic, NameCase::exact);
        // A new one replaces those that differ in letter case.
        (entry ? *entry : index.Add(topic, NameCase::any)).items = ItemsOf(proc.GetHeader());
      },
      std::move(files));
  if (result != 0) return result;
  const Known& now = known_[topic] = KnownOf(proc);
  proc.SetFileState(now.file);
  return 0;
}

int ProcessIndex::PutChanges(std::span<const std::shared_ptr<TProc>> procs) {
  if (procs.empty()) return 0;
  const auto lock = Lock();
  if (!lock) return -1;
  std::map<std::string, Known> written;
  const int result = Change([&](TopicText& index) {
    for (const auto& proc : procs) {
      const std::string topic = TopicOf(proc->GetName());
      const Known now = KnownOf(*proc);
      const auto known = known_.find(topic);
      RdbTopic* const entry = index.Find(topic, NameCase::any);
      const bool isNew = known == known_.end();
      // What others saved or removed meanwhile is another process.
      if (isNew ? entry != nullptr : !entry || known->second.file != now.file) continue;
      if (isNew)
        index.Add(topic).items = now.entry;
      else
        ChangeEntry(*entry, known->second.entry, now.entry);
      written[topic] = now;
    }
  });
  if (result != 0) return result;
  for (const auto& [topic, now] : written) known_[topic] = now;
  return written.size() == procs.size() ? 0 : -1;
}

int ProcessIndex::Remove(TProc& proc) {
  const auto lock = Lock();
  if (!lock) return -1;
  const std::string topic = TopicOf(proc.GetName());
  known_.erase(topic);
  std::vector<JointFiles::Change> files;
  if (fs::path file = proc.GetFilePath("w"); IsExistingNonDirectory(file))
    files.push_back({std::move(file), std::nullopt});
  return Change([&](TopicText& index) { index.Remove(topic, NameCase::any); }, std::move(files));
}

}  // namespace

std::shared_ptr<TProcRegAndBuild> TProcRegAndBuild::OpenIndex(std::shared_ptr<TLibrary> library,
                                                              const fs::path& file, bool readOnly) {
  return std::make_shared<ProcessIndex>(std::move(library), file, readOnly);
}
