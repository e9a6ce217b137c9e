/*
 * Keeps refinements in the library as text made of topics, with the measurements of their tone
 * curves in a second file beside it. FormatFile and ReadFrom are counterparts, and a refinement
 * that this one continues is nested whole inside its text. Writing goes through StoredRefinement,
 * which locks against other writers and replaces both files together; reading takes the lock only
 * if a replacement was left unfinished. Save compares with the stored refinement before it writes,
 * while Store puts given texts in place without comparing. The end of the code writes reports and
 * cycle logs for people.
 */
#include <algorithm>
#include <fstream>
#include <mutex>

#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "platform/colour/tcgats.h"
#include "platform/files/files.h"
#include "platform/files/joint_files.h"
#include "platform/files/locks.h"
#include "platform/parallel/forks.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"
#include "platform/text/reasons.h"
#include "platform/text/topic_text.h"
#include "process/tprocfac.h"
#include "refinement/pair_text.h"
#include "refinement/tprocrefinement.h"

namespace {

constexpr std::string_view kFolder = "procref", kExtension = "procref";

// ---- where refinements are stored ----

// A refinement and the measurements of its curves. They are put in place together.
class StoredRefinement {
 public:
  StoredRefinement(const TLibrary& library, std::string_view name)
      : folder_(library.GetPath(kFolder, {}, {}, "w")), file_(Find(library, name)) {}

  const fs::path& GetFile() const { return file_; }  // empty for a name that makes none
  // For "abc.procref" this is "abc_relin.txt" in the same folder.
  fs::path GetMeasurements() const { return file_.parent_path() / (file_.stem().native() + "_relin.txt"); }
  struct Content {
    std::optional<std::string> refinement, measurements;
  };
  // What belongs together, also while others are saving.
  Content Read() const {
    // Reads without a lock where possible: the state of the file is taken before and after, and if
    // someone saved in between, both files are read again. Otherwise a new refinement could come
    // with old measurements.
    while (!file_.empty()) {
      const auto state = GetFileState(file_);
      // An unfinished replacement has to be completed first, which Lock does. The lock lives until
      // the end of this pass, so the reading is covered and needs no comparison.
      const auto lock = GetJointFiles().IsUnfinished() ? Lock() : nullptr;
      Content content{ReadFile(file_), ReadFile(GetMeasurements())};
      if (lock || GetFileState(file_) == state) return content;
    }
    return {};
  }

  // Against others who save it. Null, which the host is told, where nobody can.
  std::shared_ptr<FileLock> Lock() const {
    auto lock = LockToWrite(fs::path(file_).replace_extension("lock"));
    // Done under the lock, so that two programs don't complete the same replacement at once.
    if (lock) GetJointFiles().Finish();
    return lock;
  }
  // To be called with the lock held, as Save and Store do.
  bool Replace(std::string content, std::optional<std::string> measurements) const {
    const JointFiles::Change changes[] = {{file_, std::move(content)},
                                          {GetMeasurements(), std::move(measurements)}};
    return GetJointFiles().Replace(changes);
  }

 private:
  // Other programs may have stored it under the plain name.
  static fs::path Find(const TLibrary& library, std::string_view name) {
    // The encoded name wins if its file exists. The plain one is taken if it alone exists, and a
    // refinement stored for the first time gets the encoded name.
    if (name.empty()) return {};
    const fs::path file = library.GetPath(kFolder, name, kExtension, "w", FileName::encoded);
    if (IsExistingNonDirectory(file) || !IsPlainName(name)) return file;
    const fs::path plain =
        PathInTree(library.GetPath(kFolder, {}, {}, "w"), std::string(name) + "." + std::string(kExtension));
    return IsExistingNonDirectory(plain) ? plain : file;
  }

  // The path follows from the file alone, so another program finds the same unfinished
  // replacement.
  JointFiles GetJointFiles() const { return {folder_, fs::path(file_).replace_extension("tmp")}; }

  fs::path folder_, file_;
};

// ---- what stands in a file ----

// Colours that were printed and corrected so often are near their aims.
constexpr int kSettledRounds = 3;

// What a reader must understand. ReadFrom takes the ink set from 101 on and the tone curves from
// 102 on.
constexpr int kPlainVersion = 100, kInkSetVersion = 101, kCurvesVersion = 102;

using Description = TProcRefinement::Description;
// FormatFile and ReadFrom both walk this list, so a text added here is written and read alike.
constexpr std::pair<const char*, std::string Description::*> kTexts[] = {
    {"Strategy", &Description::strategy}, {"Proofer", &Description::proofer}, {"Chart", &Description::chart}};

constexpr std::string_view kPreviousTopic = "Continued", kPreviousFile = "Refinement",
                           kPreviousMeasurements = "Measurements";

// Nothing for a damaged item.
std::optional<int> ReadNumber(const RdbTopic& topic, std::string_view item, std::optional<int> ifMissing) {
  const std::string* const value = topic.Find(item);
  if (!value) return ifMissing;
  std::string_view text = *value;
  return ScanNumber<int>(text);
}

// Null for a damaged one.
std::shared_ptr<const TCgats> ReadTable(std::string_view text) {
  auto table = std::make_shared<const TCgats>(TCgats::FromText(text));
  return table->GetErrorCode() == TCgats::kSound ? std::move(table) : nullptr;
}

}  // namespace

// Writes what ReadFrom needs to build the same refinement again, apart from the curve
// measurements, which FormatMeasurements gives. An item that has no content is mostly left out and
// is read back as empty.
std::string TProcRefinement::FormatFile() const {
  TopicText file;
  RdbTopic& general = file.Add("General");
  const auto setNumber = [&](std::string_view item, auto value) {
    general.Set(item, std::to_string(static_cast<int>(value)));
  };
  // The lowest version that can hold the content, so older readers keep what they can read. Curves
  // are asked first because 102 covers the ink set too: CMYK without curves makes 100, another ink
  // set without curves 101.
  setNumber("Version", !tones_.IsEmpty()                    ? kCurvesVersion
                       : what_.inkSet != TQor::InkSet::CMYK ? kInkSetVersion
                                                            : kPlainVersion);
  general.Set("RefinementVersion", "10.1 EP");
  for (const auto& [item, text] : kTexts)
    if (!(what_.description.*text).empty()) general.Set(item, what_.description.*text);
  if (process_) general.Set("Profile", process_->GetName());
  if (!what_.previous.empty()) general.Set("Previous", what_.previous);
  setNumber("Global", what_.isGlobal);
  setNumber("NrInks", what_.inks);
  setNumber("InkSet", what_.inkSet);
  if (const std::string inks = FormatInks(GetInkNames()); !inks.empty()) general.Set("Inks", inks);
  // Counts the base pairs as well; NrBasePairs below tells how many of them stand in front.
  setNumber("NrPairs", pairs_.size());
  setNumber("DifferenceFunction", difference_);
  setNumber("Iteration", iteration_);
  setNumber("Relative", isRelative_);
  if (!linkName_.empty()) general.Set("Link", linkName_);
  if (what_.toneTargets) general.Set("ToneTargets", str_itemstr_from_double(*what_.toneTargets));
  // ReadFrom asks whether this item is there and not for its value, so it must be left out when
  // there are no measured steps.
  if (!tones_.measured.empty()) setNumber("MeasuredSteps", true);
  if (baseChart_) {
    setNumber("NrBasePairs", basePairs_);
    general.Set("BaseChart", baseChart_->WriteToBuffer());
  }
  WritePairs(pairs_, file);
  tones_.WriteTo(file, what_.inkSet);
  // Stored whole, with its own previous one inside it, so this refinement doesn't depend on a file
  // that may change or go. Its measurements need an item of their own, as FormatFile doesn't
  // contain them.
  if (previous_) {
    RdbTopic& previous = file.Add(kPreviousTopic);
    previous.Set(kPreviousFile, previous_->FormatFile());
    if (const auto measurements = previous_->FormatMeasurements())
      previous.Set(kPreviousMeasurements, *measurements);
  }
  return file.Format("=\t");
}

std::optional<std::string> TProcRefinement::FormatMeasurements() const {
  return tones_.ramps ? std::optional(tones_.ramps->WriteToBuffer()) : std::nullopt;
}

// Stores the refinement under a name, unless that would replace one that is further on. Gives 0
// when both files are in place.
int TProcRefinement::Save(std::string_view name) {
  const StoredRefinement stored(*GetLibrary(), name);
  if (stored.GetFile().empty() || GetLibrary()->MakeProduct(kFolder, TLibrary::Areas::onlyWritable) != 0)
    return -1;
  if (pairs_.empty() && tones_.IsEmpty() && !baseChart_ && !previous_) return Refuse("Save", kNoContent);
  // Held from before the stored one is read until the new one is in place, so nobody can save
  // between the comparison and the writing.
  const auto lock = stored.Lock();
  if (!lock) return -1;
  // Decisions made patch by patch are settled first, so that the file holds those for the whole
  // sheet.
  EndLastPrint("Save");
  const auto old = IsExistingNonDirectory(stored.GetFile()) ? Load(GetLibrary(), name) : nullptr;
  // What only prints as the one before may be this one, which has gone on.
  const bool hasBegunAlike = old && old->PrintsAsPrevious() && EqualsCi(old->what_.previous, what_.previous);
  // A stored one of three rounds or more is protected. If it has 500 colours, a new one of two
  // rounds is refused, and so is one of three rounds with 400 colours; three rounds with 500 may
  // replace it. A stored one of two rounds gives way to whatever is saved.
  if (old && !hasBegunAlike && old->CountRounds() >= kSettledRounds) {
    constexpr const char* kAdvice = "Remove it first, or take another name.";
    if (CountRounds() < kSettledRounds)
      return Refuse("Save", std::string("The stored one has colours of more rounds. ") + kAdvice);
    if (pairs_.size() < old->pairs_.size())
      return Refuse("Save", std::string("The stored one has more colours. ") + kAdvice);
  }
  return stored.Replace(FormatFile(), FormatMeasurements()) ? 0 : -1;
}

namespace {

// The topic that tells what it was made for. Behind it stand thousands of patches, which take long to read,
// and whoever copies a strategy waits for all refinements.
TopicText ReadGeneral(const fs::path& file) {
  std::ifstream in(file.native(), std::ios::binary);
  std::string topic;
  // The loop's last step also runs after `continue`, so a heading that ends one topic becomes the
  // first line of the next. After `break` it doesn't run, and the heading behind General stays
  // out. If there is no General, the last topic is returned and the searches for General find
  // nothing.
  for (std::string line; std::getline(in, line); topic += line + '\n') {
    if (!line.starts_with('[')) continue;
    if (topic.starts_with("[General]")) break;
    topic.clear();
  }
  return TopicText::Parse(topic);
}

}  // namespace

std::vector<std::string> TProcRefinement::ListAll(const TLibrary& library) {
  std::vector<std::string> names;
  // File names are stored encoded, so the stem is decoded to give the name that the host knows.
  for (const fs::path& file : ListFiles(library.GetPath(kFolder, {}, {}, "w"), kExtension))
    names.push_back(TQor_DecodeIllegalCharacters(Ostrel::ToUTF8String(file.stem())));
  return names;
}

std::vector<std::string> TProcRefinement::ListForStrategy(const TLibrary& library,
                                                          std::string_view strategy) {
  // An empty name would match the refinements that were saved without a strategy.
  if (strategy.empty()) return {};
  std::vector<std::string> names = ListAll(library);
  std::erase_if(names, [&](const std::string& name) {
    std::string ofStrategy;
    str_search_rdb(ReadGeneral(StoredRefinement(library, name).GetFile()), "General", "Strategy", ofStrategy);
    return !EqualsCi(ofStrategy, strategy);
  });
  return names;
}

// Finds the press from the General topic alone, without loading the colours. Null for a refinement
// of a link, as well as for an unknown press.
std::shared_ptr<TProc> TProcRefinement::FindPress(const TLibrary& library, std::string_view name) {
  const TopicText general = ReadGeneral(StoredRefinement(library, name).GetFile());
  std::string press, link;
  str_search_rdb(general, "General", "Profile", press);
  str_search_rdb(general, "General", "Link", link);
  const auto processes = library.GetProcFac();
  return processes && link.empty() ? processes->FindProc(press) : nullptr;
}

std::optional<TProcRefinement::StoredFiles> TProcRefinement::ReadFiles(const TLibrary& library,
                                                                       const std::string& name,
                                                                       ReportMissing report) {
  auto [refinement, measurements] = StoredRefinement(library, name).Read();
  if (refinement) return StoredFiles{name, *std::move(refinement), std::move(measurements)};
  if (report == ReportMissing::yes) error_mess_fl(ThereIsNo("refinement", name, ListAll(library)));
  return std::nullopt;
}

// Tries the texts on a refinement that is thrown away. The measurements are tested separately,
// because ReadFrom ignores them before version 102 and from then on accepts a damaged table as
// none.
bool TProcRefinement::AreSound(const std::shared_ptr<TLibrary>& library, const StoredFiles& files) {
  return TProcRefinement(library, NewRefinement{})
             .ReadFrom(TopicText::Parse(files.refinement), files.measurements) &&
         (!files.measurements || TCgats::FromText(*files.measurements).GetErrorCode() == TCgats::kSound);
}

// Unlike Save it writes the texts as they are and doesn't look at what is stored under the name.
// Whoever needs them tested calls AreSound before.
int TProcRefinement::Store(const TLibrary& library, const StoredFiles& files) {
  const StoredRefinement stored(library, files.name);
  if (stored.GetFile().empty() || library.MakeProduct(kFolder, TLibrary::Areas::onlyWritable) != 0) return -1;
  const auto lock = stored.Lock();
  return lock && stored.Replace(files.refinement, files.measurements) ? 0 : -1;
}

int TProcRefinement::Remove(const TLibrary& library, std::string_view name) {
  // Called for its message: if the name isn't there, the host is told which ones are.
  if (!ReadFiles(library, std::string(name), ReportMissing::yes)) return -1;
  const StoredRefinement stored(library, name);
  const auto lock = stored.Lock();
  return TLibrary::RemoveFile(stored.GetFile()) ? 0 : -1;
}

std::shared_ptr<TProcRefinement> TProcRefinement::Load(std::shared_ptr<TLibrary> library,
                                                       std::string_view name) {
  const auto files = ReadFiles(*library, std::string(name), ReportMissing::yes);
  if (!files) return nullptr;
  auto refinement = std::make_shared<TProcRefinement>(std::move(library), NewRefinement{});
  if (!refinement->ReadFrom(TopicText::Parse(files->refinement), files->measurements))
    return Refuse("Load", "\"" + files->name + "\" is damaged, or of a later version."), nullptr;
  // With neither a press nor ink names, nothing in the file ties it to one press.
  refinement->isForAnyPress_ = !refinement->process_ && refinement->inks_.empty();
  // It took the place of the one that it continues.
  if (!refinement->previous_ && EqualsCi(refinement->what_.previous, name))
    refinement->what_.previous.clear();
  return refinement;
}

// Fills this object step by step and can stop halfway, so after false it must be thrown away, as
// its callers here do.
bool TProcRefinement::ReadFrom(const TopicText& file, const std::optional<std::string>& measurements) {
  const RdbTopic* const general = file.Find("General", NameCase::any);
  if (!general) return false;
  // A missing item counts as 0 unless the caller says otherwise. With {} a missing item is as bad
  // as a damaged one, which is how the numbers of inks and pairs are read.
  const auto read = [&](std::string_view item, std::optional<int> ifMissing = 0) {
    return ReadNumber(*general, item, ifMissing);
  };
  const auto version = read("Version"), inks = read("NrInks", {}), pairs = read("NrPairs", {}),
             inkSet = read("InkSet"), global = read("Global"), difference = read("DifferenceFunction");
  // A version above 102 is refused, since it may hold things that this reader would drop without a
  // word.
  const bool isSound = version && *version <= kCurvesVersion && inks && CanHaveInks(*inks) && inkSet &&
                       global && pairs && *pairs >= 0 && difference;
  if (!isSound) return false;

  const auto getText = [&](std::string_view item) {
    const std::string* const text = general->Find(item);
    return text ? *text : std::string();
  };
  for (const auto& [item, text] : kTexts) what_.description.*text = getText(item);
  what_.previous = getText("Previous");
  what_.isGlobal = *global != 0;
  what_.inks = *inks;
  // In version 100 the item is written too but not used, and the ink set stays the one of a new
  // refinement.
  if (*version >= kInkSetVersion) what_.inkSet = TQor::InkSet{*inkSet};
  difference_ = TQor::DifferenceFunction{*difference};
  if (const auto processes = GetLibrary()->GetProcFac())
    process_ = TProcFac::AddProcReference(processes->FindProc(getText("Profile")));
  inks_ = ParseInks(getText("Inks"));
  // Names may be missing altogether, but if there are some, there must be one for each ink.
  if (!inks_.empty() && std::ssize(inks_) != *inks) return false;

  auto stored = ReadPairs(file, *pairs, *inks, GetRules());
  if (!stored) return false;
  pairs_ = std::move(*stored);
  // Read after pairs_ is set, because a file without the item takes the number of rounds that its
  // pairs have.
  const auto iteration = read("Iteration", CountRounds()), basePairs = read("NrBasePairs"),
             isRelative = read("Relative");
  // More base pairs than pairs would make the loops that begin at basePairs_ skip everything and
  // the host's numbers wrong.
  if (!iteration || *iteration < 0 || !basePairs || *basePairs < 0 || *basePairs > *pairs || !isRelative)
    return false;
  iteration_ = *iteration;
  basePairs_ = *basePairs;
  isRelative_ = *isRelative != 0;
  linkName_ = getText("Link");
  if (const std::string* const chart = general->Find("BaseChart")) {
    baseChart_ = ReadTable(*chart);
    if (!baseChart_) return false;
  }
  if (const std::string* const targets = general->Find("ToneTargets")) {
    // Set even if no number follows, because having no targets and having an empty list are
    // different states.
    what_.toneTargets.emplace();
    std::string_view text = *targets;
    while (const auto target = ScanNumber<double>(text)) what_.toneTargets->push_back(*target);
  }
  if (*version >= kCurvesVersion) {
    auto tones = ToneCorrection::ReadFrom(file, what_.inkSet, *inks);
    if (!tones) return false;
    tones_ = *std::move(tones);
    // A damaged table leaves the ramps null and the refinement is still read.
    if (measurements) tones_.ramps = ReadTable(*measurements);
    if (general->Find("MeasuredSteps")) tones_.MeasureSteps();
  }
  if (!ReadPrevious(file)) return false;
  SetPress(process_);
  return true;
}

// Older programs stored its name alone.
bool TProcRefinement::ReadPrevious(const TopicText& file) {
  const RdbTopic* const topic = file.Find(kPreviousTopic);
  if (!topic) return true;
  const std::string* const text = topic->Find(kPreviousFile);
  const std::string* const measurements = topic->Find(kPreviousMeasurements);
  const auto previous = std::make_shared<TProcRefinement>(GetLibrary(), NewRefinement{});
  if (!text ||
      !previous->ReadFrom(TopicText::Parse(*text),
                          measurements ? std::optional(*measurements) : std::nullopt) ||
      previous->what_.inks != what_.inks)
    return false;
  previous_ = previous;
  return true;
}

// ---- for people ----

int TProcRefinement::SaveReport(const fs::path& file, std::string_view measurementMode) const {
  const std::string letters = GetInkAbbreviationsInInkSet(what_.inkSet);
  if (letters.empty()) return -1;
  // Seven blanks stand over the four places of the number and the " - " behind it.
  std::string text = std::string(7, ' ') + ReportHeader(letters) + "\n\n";
  double sum = 0, largest = 0;
  std::size_t count = 0, farthest = 0;  // 1 for the first pair
  // Base pairs have no row but keep their numbers: behind 40 of them the first row is 41.
  for (std::size_t i = basePairs_; i < pairs_.size(); ++i) {
    const auto [row, difference] = ReportRow(pairs_[i], difference_);
    text += FormatFixed(i + 1.0, 0, 4) + " - " + row + "\n";
    // A pair without a difference has its row but doesn't count for the average or the maximum.
    if (!difference) continue;
    sum += *difference;
    ++count;
    // Of equal differences the first one is named. Differences of 1, 3 and 3 give an average of
    // 2.33 and a maximum of 3.00 at the second.
    if (*difference <= largest) continue;
    largest = *difference;
    farthest = i + 1;
  }
  // Without a single difference, average and maximum are 0 and the sample is number 0.
  text += "\nAverage dE: " + FormatFixed(count > 0 ? sum / count : 0, 2, 6) +
          "\nMaximum dE: " + FormatFixed(largest, 2, 6) + " (sample " + std::to_string(farthest) +
          ")\nMeasurement Mode: " + std::string(measurementMode) + "\n";
  return SaveFile(file, text) ? 0 : -1;
}

namespace {

struct LogPath {
  TQor::MutexOverForks mutex;
  fs::path folder;
};
LogPath& GetLogPath() {
  // Made once and not destroyed, so it can still be used while the program's other static objects
  // go.
  static auto& path = *new LogPath;
  return path;
}

}  // namespace

int TProcRefinement::SetLogPath(const fs::path& folder) {
  if (folder.empty()) return -1;
  const std::scoped_lock lock(GetLogPath().mutex);
  GetLogPath().folder = folder;
  return 0;
}

// Writes one line per pair, base pairs included. Without a log name or a folder it does nothing,
// and a log that can't be saved doesn't stop the cycle.
void TProcRefinement::WriteCycleLog() const {
  const std::string name = cycleLog_ + " Cycle " + std::to_string(iteration_) + ".txt";
  const std::string& subFolder = what_.logSubFolder;
  // The names become part of a path, so each must be plain.
  if (cycleLog_.empty() || !IsPlainName(name) || !(subFolder.empty() || IsPlainName(subFolder))) return;
  fs::path folder;
  {
    // Copied under the lock, so the file is written without holding up others.
    const std::scoped_lock lock(GetLogPath().mutex);
    folder = GetLogPath().folder;
  }
  // A folder given to SetLogPath goes before the one from ZEL_TMP.
  if (folder.empty()) folder = Ostrel::FromUTF8String(lognam("ZEL_TMP"));
  if (folder.empty()) return;
  std::string text;
  for (std::size_t i = 0; i < pairs_.size(); ++i)
    text += FormatFixed(i + 1.0, 0, 4) + " - " + ActionText(pairs_[i]) + "\n";
  SaveFile(subFolder.empty() ? folder / name : folder / subFolder / name, text);
}
