/*
 * Keeps the list of lights that can be found by name or temperature, read from folders of files or
 * added by the program. The folder added first is the library's own, and its names cannot be taken
 * by later folders or by AddIlluminant. Synchronize reads all folders again and merges the result
 * with what was listed before. Illuminants are shared over the whole process and not destroyed, so
 * pointers handed out stay valid when a light leaves the list. Read, FindFiles and List expect
 * mutex_ to be held by their caller.
 */
#include "platform/colour/illuminantfactory.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <tuple>
#include <utility>

#include "platform/colour/illuminantfile.h"
#include "platform/parallel/forks.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/reasons.h"

namespace {

// What colours are meant for when nothing else is said.
constexpr std::string_view kStandard = "CIE Illuminant D50";

std::string_view ShortName(std::string_view name) {
  // The longer start is tried first; otherwise "CIE Illuminant D50" would become "Illuminant D50".
  for (const std::string_view start : {"CIE Illuminant ", "CIE "})
    if (StartsWithCi(name, start)) return name.substr(start.size());
  return name;
}

auto FindByName(auto& illuminants, std::string_view name) {
  return std::ranges::find_if(
      illuminants, [name](const TIlluminant* illuminant) { return EqualsCi(illuminant->GetName(), name); });
}

std::string NameIsTaken(std::string_view name) {
  return "The library has a light of its own with the name " + std::string(name) + ".";
}

// The process's one illuminant with these data.
const TIlluminant* GetShared(const IlluminantData& data) {
  static TQor::MutexOverForks mutex;
  static auto& all = *new std::vector<std::unique_ptr<const TIlluminant>>;  // outlives every user
  const std::scoped_lock lock(mutex);
  for (const auto& illuminant : all) {
    const IlluminantData& known = illuminant->GetData();
    // All three must be equal, the name to the letter. Reading an unchanged file again thus gives
    // the same pointer, and Synchronize can compare pointers.
    if (known.name == data.name && known.power == data.power && known.kelvin == data.kelvin)
      return illuminant.get();
  }
  return all.emplace_back(std::make_unique<TIlluminant>(std::make_unique<IlluminantData>(data))).get();
}

}  // namespace

// ---- files ----

void TIlluminantFactory::AddDirectory(const fs::path& folder) {
  const std::scoped_lock lock(mutex_);
  // Comes before Read, which compares the folder with the first of the list.
  folders_.push_back(folder);
  Read(folder);
}

void TIlluminantFactory::Read(const fs::path& folder) {
  for (const fs::path& file : ListFiles(folder, "ill")) {
    files_[file] = GetFileState(file);  // first: what changes meanwhile is found the next time
    const auto text = ReadFile(file);
    const auto data = text ? ParseIlluminant(*text) : std::nullopt;
    // The state of an unreadable file is recorded above as well, so HasChanged does not report it
    // until it changes.
    if (!data) {
      error_mess_fl("Not an illuminant file: " + Ostrel::ToUTF8String(file));
      continue;
    }
    // The own names must be known before other folders are read, so the order of folders_ counts.
    if (folder == folders_.front()) {
      own_.insert(data->name);
    } else if (own_.contains(data->name)) {
      error_mess_fl(NameIsTaken(data->name) + " It hides " + Ostrel::ToUTF8String(file));
      continue;
    }
    const TIlluminant* const illuminant = GetShared(*data);
    stored_.insert(illuminant);
    List(illuminant);
  }
}

TIlluminantFactory::Files TIlluminantFactory::FindFiles() const {
  Files files;
  for (const fs::path& folder : folders_)
    for (const fs::path& file : ListFiles(folder, "ill")) files.emplace(file, GetFileState(file));
  return files;
}

bool TIlluminantFactory::HasChanged() const {
  const std::scoped_lock lock(mutex_);
  // Differs when a file was added, removed or changed since it was read.
  return FindFiles() != files_;
}

void TIlluminantFactory::Synchronize() {
  const std::scoped_lock lock(mutex_);
  // Both are emptied because Read fills them anew; the old contents are needed for the merge
  // below.
  const auto before = std::exchange(illuminants_, {});
  const auto stored = std::exchange(stored_, {});
  files_.clear();
  own_.clear();
  for (const fs::path& folder : folders_) Read(folder);
  // The standard light keeps its earlier illuminant, even if its file now says something else.
  // Lights added by the program stay, unless the library now has that name. Those that came from
  // files are left to what Read found, and the earlier one goes to former_, even when its file is
  // still there.
  for (const TIlluminant* const illuminant : before) {
    const std::string& name = illuminant->GetName();
    if (EqualsCi(name, kStandard) || (!stored.contains(illuminant) && !own_.contains(name)))
      List(illuminant);
    else
      former_[name] = illuminant;
  }
}

int TIlluminantFactory::SaveIlluminant(const TIlluminant& illuminant, const fs::path& file) {
  // Nothing is recorded if saving fails.
  if (!SaveFile(file, FormatIlluminant(illuminant.GetData()))) return -1;
  const std::scoped_lock lock(mutex_);
  // Our own saving into one of the folders should not look like a change to HasChanged.
  files_[file] = GetFileState(file);
  // From now on it counts as coming from a file, so Synchronize no longer keeps it by itself.
  stored_.insert(&illuminant);
  return 0;
}

int TIlluminantFactory::WriteStandardIlluminants(const fs::path& folder) {
  for (const IlluminantData& illuminant : StandardIlluminants()) {
    const fs::path file = folder / (TQor_EncodeIllegalCharacters(illuminant.name) + ".ill");
    // Stops at the first failure; files written before it remain.
    if (!SaveFile(file, FormatIlluminant(illuminant))) return -1;
  }
  return 0;
}

// ---- illuminants ----

const TIlluminant* TIlluminantFactory::GetIlluminant(std::string_view name) const {
  const std::scoped_lock lock(mutex_);
  // The full name has precedence. Only then are the starts ignored, so that "D50" or "CIE D50"
  // finds "CIE Illuminant D50".
  auto found = FindByName(illuminants_, name);
  if (found == illuminants_.end())
    found = std::ranges::find_if(illuminants_, [name](const TIlluminant* illuminant) {
      return EqualsCi(ShortName(illuminant->GetName()), ShortName(name));
    });
  return found == illuminants_.end() ? nullptr : *found;
}

const TIlluminant* TIlluminantFactory::FindIlluminant(std::string_view name) const {
  const TIlluminant* const found = GetIlluminant(name);
  if (found) return found;
  // Suggestions get the start that the caller used: for "CIE D51" it is "CIE ", and the known
  // names are offered as "CIE D50" and so on.
  const std::string start(name.substr(0, name.size() - ShortName(name).size()));
  std::vector<std::string> known;
  for (const TIlluminant* const illuminant : GetListOfIlluminants())
    known.push_back(start + std::string(ShortName(illuminant->GetName())));
  error_mess_fl(ThereIsNo("light", name, known));
  return nullptr;
}

const TIlluminant* TIlluminantFactory::GetLastIlluminant(std::string_view name) const {
  // A listed light goes first, since former_ may hold an older one of the same name. GetIlluminant
  // locks for itself, so the lock here is taken after it.
  if (const TIlluminant* const present = GetIlluminant(name)) return present;
  const std::scoped_lock lock(mutex_);
  const auto last = former_.find(name);
  return last == former_.end() ? nullptr : last->second;
}

const TIlluminant* TIlluminantFactory::GetIlluminant(double kelvin) const {
  if (kelvin == 0) return GetIlluminant(kStandard);
  constexpr double kFarthest = 50;
  // Those too far away come last.
  const auto distance = [kelvin](const TIlluminant* illuminant) {
    const double difference = std::abs(illuminant->GetColorTemperature() - kelvin);
    // false sorts before true: first those within 50 K, among them daylight, and only then the
    // nearest. For 6500, a daylight of 6504 is preferred to a lamp of exactly 6500.
    return std::tuple(difference > kFarthest, !illuminant->GetData().IsDaylight(), difference);
  };
  const std::scoped_lock lock(mutex_);
  const auto nearest = std::ranges::min_element(illuminants_, {}, distance);
  // The list may be empty, or even the best may be too far away.
  return nearest == illuminants_.end() || std::get<0>(distance(*nearest)) ? nullptr : *nearest;
}

std::vector<const TIlluminant*> TIlluminantFactory::GetListOfIlluminants() const {
  const std::scoped_lock lock(mutex_);
  return illuminants_;
}

const TIlluminant* TIlluminantFactory::AddIlluminant(const TSpectrum& power, std::string_view name) {
  // Computed before the lock is taken, since it needs nothing of the factory.
  const IlluminantData data(name, MakePower(power));
  if (!data.IsUsable()) {
    error_mess_fl("The spectrum of the light \"" + std::string(name) + "\" shows no colours.");
    return nullptr;
  }
  const std::scoped_lock lock(mutex_);
  // The standard name is refused even when no folder has been read.
  if (own_.contains(name) || EqualsCi(name, kStandard)) {
    error_mess_fl(NameIsTaken(name));
    return nullptr;
  }
  const TIlluminant* const illuminant = GetShared(data);
  List(illuminant);
  return illuminant;
}

void TIlluminantFactory::List(const TIlluminant* illuminant) {
  // A light of the same name, whatever its case, is replaced in its place, so the list has each
  // name once.
  const auto before = FindByName(illuminants_, illuminant->GetName());
  if (before == illuminants_.end())
    illuminants_.push_back(illuminant);
  else
    *before = illuminant;
}
