/*
 * Takes a process between memory, the library's files and exported files. Load reads the stored
 * file under the library's loading lock and refuses one that no longer fits the header;
 * FreeLoadedData and Unload give the data back. Save checks the name, makes the content in memory,
 * hands it to the registration, and only then marks the process as stored. Export and
 * GetContentHash both go through ForBinaryStream, one for a copy outside the library, the other
 * for a digest of the content.
 */
#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <ranges>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/parallel/forks.h"
#include "platform/streams/digest_stream.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/large_text.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

namespace {

// Another process, with data, that the library lists under the name.
std::shared_ptr<TProc> FindOther(const TProc& proc, std::string_view name) {
  auto listed = proc.GetLibrary()->GetProcFac()->FindProc(name);
  const bool isOther = listed && listed.get() != &proc && listed->IsDatabaseProc() && !listed->IsEmptyProc();
  return isOther ? listed : nullptr;
}

}  // namespace

// ---- loaded data ----

int TProc::Load() {
  if (isLoaded_) return 0;
  const auto lock = GetLibrary()->LockLoading();
  // Loading may lead back here: a correction for the background converts colours with its own process.
  if (isLoaded_ || *isLoading_) return 0;
  // Resets the flag however the function is left, so that a failed load can be tried again.
  struct Loading {
    bool& now;
    explicit Loading(bool& flag) : now(flag) { now = true; }
    ~Loading() { now = false; }
  } const loading(*isLoading_);
  int result;
  std::optional<FileState> file;
  // If the file's state after reading differs from the one before, another program wrote in
  // between and the data may be part old and part new, so all of it is read again.
  do {
    file = GetFileState(GetStoredFile());
    result = StillSuits(file) ? DoLoad() : -1;
  } while (GetFileState(GetStoredFile()) != file);
  inksInFile_.clear();
  if (result == 0) isLoaded_ = true;
  return result;
}

// Whoever holds a process knows the inks of its header, and another program may have put another press in its
// place since.
bool TProc::StillSuits(const std::optional<FileState>& file) {
  inksInFile_.clear();
  isReplaced_ = false;
  // Only a file that has changed since the header was read is looked at anew. If it hasn't, or
  // nothing comes back, the load goes on.
  const auto now = file && file != header_.file ? GetRegistration()->ReadAnew(*this) : nullptr;
  if (!now) return true;
  const ProcHeader& stored = now->header_;
  std::vector<int> places;
  for (const auto& ink : header_.inks) {
    // Inks match by name and group, and the count keeps two inks of the same name from taking one
    // place. For a header with C, M, Y, K and a file with K, C, M, Y the places become 1, 2, 3, 0.
    const auto isSame = [&](int place) {
      const auto& other = stored.inks[place];
      return EqualsCi(ink.name, other.name) && EqualsCi(ink.group, other.group) &&
             std::ranges::count(places, place) == 0;
    };
    const auto all = std::views::iota(0, now->GetNrInks());
    if (const auto found = std::ranges::find_if(all, isSame); found != all.end()) places.push_back(*found);
  }
  // The sizes are compared first, as places[header_.kInk] can be relied on only if each ink was
  // found. In the example above, kInk 3 in the header has to be 0 in the file.
  const bool hasSameInks = std::ssize(places) == GetNrInks() && GetNrInks() == now->GetNrInks() &&
                           stored.kInk == (header_.kInk < 0 ? -1 : places[header_.kInk]);
  const bool isInOrder = std::ranges::is_sorted(places);
  if (hasSameInks && (isInOrder || TakesAnyOrder()) && EqualsCi(stored.type, header_.type) &&
      EqualsCi(stored.subtype, header_.subtype) && stored.isSpectral == header_.isSpectral) {
    // Another order is noted for the load; an empty list means that the order of the header holds.
    if (!isInOrder) inksInFile_ = std::move(places);
    return true;
  }
  isReplaced_ = true;
  error_mess_fl(TellReplaced());
  return false;
}

std::string TProc::TellReplaced() const {
  if (!isReplaced_) return "";
  return "The process \"" + GetName() + "\" was " + (IsDataProc() ? "measured anew" : "replaced") +
         " by another program, with other inks. Synchronize the library to print with it.";
}

int TProc::DoLoad() {
  error_mess_fl("TProc::Load virtual method Load not defined");
  return -1;
}

void TProc::FreeLoadedData() {
  // The white, the digest and the ink data below go together with the loaded mark: left behind,
  // they could describe other colours than the next load brings.
  const std::scoped_lock lock(cacheMutex_);
  isLoaded_ = false;
  whites_.Clear();
  contentHash_.clear();
  inkInfo_.reset();
  derivedInks_.clear();
}

void TProc::Unload() {
  const auto factory = GetLibrary()->GetProcFac();
  // Only a stored process can be read again later.
  if (!factory || !IsDatabaseProc()) return;
  factory->ChangeUnused(*this, [this] {
    // Asked right before the freeing, as unsaved data stand in no file and would be lost.
    if (HasUnsavedData()) return;
    FreeLoadedData();
    SetError(0);
  });
}

void TProc::LeaveLibrary() {
  hasLeftLibrary_ = true;
  isModified_ = false;
}

void TProc::Clear() {
  FreeLoadedData();
  PutOn(nullptr);
  SetError(0);
  FillData({});
  {
    const std::scoped_lock lock(cloudMutex_);
    newCloudInfo_.reset();
  }
  isModified_ = hasEdits_ = false;
  fileTime_ = kNotRead;
}

// ---- places ----

std::string TProc::GetDefaultSubFolder() {
  if (const auto& registration = GetRegistration()) return registration->GetSubFolder();
  return IsCloudCache() || IsUsedToBeCloud() ? "cloudproc" : "cmn";
}

std::shared_ptr<TProcRegAndBuild> TProc::GetRegAndBuild() {
  const auto factory = GetLibrary()->GetProcFac();
  return factory ? factory->FindRegAndBuild(TProcRegAndBuild::Kind::Index, GetDefaultSubFolder()) : nullptr;
}

fs::path TProc::GetFilePath(std::string_view area) {
  const auto& registration = GetRegistration();
  // The path in header_.profile holds for the area where the process is listed. If that is the
  // read-only one, asking for "w" gives the path that its name would have there instead.
  const bool isThere = registration && registration->IsReadOnly() == (area == "r");
  return isThere && !header_.profile.empty() ? header_.profile : GetFilePath(area, header_.name);
}

fs::path TProc::GetFilePath(std::string_view area, std::string_view name) {
  const auto extension = GetFileExtension();
  if (!extension || name.empty()) return {};
  return GetLibrary()->GetPath(GetDefaultSubFolder(), name, *extension, area, FileName::encoded,
                               IsICCProc() ? kProfileFileSet : kNameSet);
}

fs::path TProc::GetStoredFile() {
  const auto& registration = GetRegistration();
  return registration ? GetFilePath(registration->IsReadOnly() ? "r" : "w") : fs::path();
}

std::int64_t TProc::GetFileTime() {
  // The mark kNotRead is kept apart from -1, which stands for no file, so that a missing file
  // isn't looked for at every call.
  if (fileTime_ == kNotRead) {
    boost::system::error_code isMissing;  // then it is -1
    fileTime_ = GetRegistration() && !IsEmptyProc() ? fs::last_write_time(GetStoredFile(), isMissing) : -1;
  }
  return fileTime_;
}

// ---- saving ----

bool TProc::MayTakeName(std::string_view name, bool overwrite, const TProc* other) {
  // A listed process gives way only if overwriting is asked for and it lies in the writable area.
  if (other) {
    const auto& place = other->GetRegistration();
    if (!overwrite || !place || place->IsReadOnly()) return false;
  }
  if (IsEmptyProc()) return true;
  const bool maySaveAgain = overwrite && (IsLoaded() || !IsUsedToBeCloud());
  // A file of that name in the read-only area refuses the save even with overwrite; one in the
  // writable area does so only without maySaveAgain.
  return !IsExistingNonDirectory(GetFilePath("r", name)) &&
         (maySaveAgain || !IsExistingNonDirectory(GetFilePath("w", name)));
}

std::string TProc::TellGroundIsLost() const {
  return "\"" + GetName() +
         "\" prints on another ground than its paper, which no file of a process can hold. " +
         "An ICC profile of it can.";
}

std::optional<std::string> TProc::MakeFileContent() {
  // Written to memory first, so that an error on the way leaves the stored file as it was.
  LargeText content;
  const bool isWritten = WriteToStream(content) && GetErrorCode() == 0;
  return isWritten ? std::optional(std::move(content.Text())) : std::nullopt;
}

int TProc::Save(std::string_view name, bool overwrite, const Progress& progress) {
  const auto refuse = [](const std::string& reason) {
    error_mess_fl(reason);
    return -1;
  };
  if (name.empty()) return refuse("A process is saved under a name, which was empty.");
  const auto factory = GetLibrary()->IsLoaded() ? GetLibrary()->GetProcFac() : nullptr;
  if (name.size() > kLongestProcName)
    return refuse("No process can have the name \"" + std::string(name) + "\", which is too long.");
  if (!GetFileExtension())
    return refuse("\"" + GetName() + "\" can't be stored: the library has no files for " +
                  (IsUnifiedProc() ? "spot inks that print together with a process." : "such a process."));
  if (!factory || header_.inks.size() > kMostInks) return -1;
  if (background_) return refuse(TellGroundIsLost());
  if (header_.isComplete && !IsEmptyProc() && LacksPaper()) return -1;
  // Whoever asks for the name means the process as it is stored.
  if (IsDatabaseProc() && !EqualsCi(name, GetName())) {
    // Copy takes the stored mark off, so the copy's Save doesn't come this way again. A name that
    // differs only in case skips this branch and is changed in place.
    const auto copy = Copy(name);
    return copy ? copy->Save(name, overwrite, progress) : -1;
  }
  if (!MayReplaceShared(name)) return -1;
  if (progress) {
    // The inner call gets no progress, so it goes past this branch and does the work.
    for (const int percent : {20, 40}) progress(percent);
    // Meanwhile others may have saved it, or taken the name: all is looked at once more.
    const int result = Save(name, overwrite);
    if (result == 0) progress(60);
    return result;
  }

  // Held to the end, so that whoever takes the same lock can't claim the name between the check
  // and the entry.
  const auto loading = GetLibrary()->LockLoading();
  // A process listed as read-only gets an entry in the writable area instead, and its own file
  // there is left alone.
  const bool isListedInWritable = GetRegistration() && !GetRegistration()->IsReadOnly();
  auto registration = isListedInWritable ? GetRegistration() : GetRegAndBuild();
  const auto other = FindOther(*this, name);
  if (!registration) return -1;
  if (!MayTakeName(name, overwrite, other.get()))
    return refuse("There is a process \"" + std::string(name) +
                  (overwrite ? "\" already, which can't be replaced."
                             : "\" already: replace it or choose another name."));

  if (other) other->Load();  // its holders go on with what it was
  // Others may be reading the name of a listed process.
  if (name != GetName()) {
    if (!IsEmptyProc() && Load() != 0) return -1;  // from the file of the former name
    SetName(name);
    // With the old path still set, GetFilePath could go on giving the file of the former name.
    header_.profile.clear();
    // Shared processes have a place of their own, and so has what replaces them.
    if (!isListedInWritable) registration = GetRegAndBuild();
    if (!registration) return -1;
  }
  // Taken before the process is marked as stored and the new record is forgotten, as the answer
  // depends on both.
  const CloudInfo origin = GetCloudInfoToSave();
  if (!header_.guiName.empty()) SetGuiName(name);
  std::optional<std::string> content;
  if (!IsEmptyProc()) {
    content = MakeFileContent();
    if (!content || GetLibrary()->MakeProduct(GetDefaultSubFolder(), TLibrary::Areas::onlyWritable) != 0)
      return -1;
  }
  const auto changeOrigin = [&]() -> std::optional<JointFiles::Change> {
    if (!origin) return std::nullopt;
    // Another program may have published it since.
    const CloudInfo now = GetCloudInfoToSave();
    // A newer record counts only if it is of the same node; otherwise the one taken before the
    // write holds.
    return GetCloudState().ChangeTo(now && now->nodeId == origin->nodeId ? *now : *origin);
  };
  // A failed Put returns before the new record is forgotten, so a second try still has it.
  if (registration->Put(*this, std::move(content), changeOrigin) != 0) return -1;
  ForgetNewCloudInfo();

  SetFileName(name);
  if (GetRegistration() != registration) SetRegistration(registration);
  SetIsDatabaseProc(true);
  header_.sourcePath = registration->GetPath();
  fileTime_ = kNotRead;
  if (const fs::path file = GetFilePath("w"); IsICCProc() && header_.profile != file) header_.profile = file;
  return factory->KeepProc(shared_from_this());
}

std::shared_ptr<TProc> TProc::Copy(std::string_view newName, std::shared_ptr<const TWFC> background) {
  Load();
  const auto copy = Clone();
  if (!copy || !copy->PutOn(std::move(background))) return nullptr;
  // The copy loads before it loses its registration, since GetStoredFile finds the file through
  // that.
  copy->Load();
  copy->SetRegistration(nullptr);
  copy->SetIsDatabaseProc(false);
  copy->SetName(newName);
  copy->SetGuiName(newName);
  copy->header_.supportsColourDatabase = false;
  copy->header_.profile.clear();
  return copy;
}

// ---- leaving the library ----

int TProc::Export(std::ostream& out, const ProcessList& streams, const Progress& progress) {
  const auto report = [&](int percent) {
    if (progress) progress(percent);
  };
  report(10);
  if (background_) {
    error_mess_fl(TellGroundIsLost());
    return -1;
  }
  // Stored ones open as they are, but no library takes them.
  if (Load() == 0 && LacksPaper()) return -1;
  if (!ForBinaryStream(out) || GetErrorCode() != 0) {
    error_mess_fl("TProc::Export : Cannot export process " + GetName());
    // Cleared, as a leftover error would make the next MakeFileContent fail too.
    SetError(0);
    return -1;
  }
  report(90);
  if (!streams.empty()) WriteProcessList(out, streams);
  report(100);
  return out ? 0 : -1;
}

int TProc::Export(const fs::path& file, const ProcessList& streams, const Progress& progress) {
  const auto fail = [](std::string_view reason, const std::string& what) {
    error_mess_fl("TProc::Export : Cannot " + std::string(reason) + " " + what);
    return -1;
  };
  if (IsCloudCache()) return fail("export cloud profile", GetName());
  if (IsUsedToBeCloud()) return fail("export UTBC profile", GetName());
  AtomicFile out(file);
  if (!out.Stream()) return fail("open export file", Ostrel::ToUTF8String(file));
  LargeText content;
  if (Export(content, streams, progress) != 0) return -1;
  // The digest covers the content with its streams but not the mark, so a reader has to cut at the
  // mark before comparing.
  out.Stream() << content.Text() << kDigestMark << MD5String(content.Text());
  return out.Commit() ? 0 : -1;
}

namespace {

// The digests of processes that are not loaded, by their files.
class KnownHashes {
 public:
  // An entry holds only while both the file's state and the written header are the same, as either
  // can differ without the other.
  struct Of {
    std::optional<FileState> file;
    std::string header;

    bool operator==(const Of&) const = default;
  };
  std::string Find(const fs::path& file, const Of& content) {
    const std::scoped_lock lock(mutex_);
    const auto found = hashes_.find(file);
    return found != hashes_.end() && found->second.first == content ? found->second.second : std::string();
  }
  void Add(const fs::path& file, Of content, const std::string& hash) {
    const std::scoped_lock lock(mutex_);
    hashes_.insert_or_assign(file, std::pair(std::move(content), hash));
  }

 private:
  TQor::MutexOverForks mutex_;
  std::map<fs::path, std::pair<Of, std::string>> hashes_;
};

}  // namespace

std::string TProc::GetContentHash(bool& failed) {
  failed = false;
  {
    const std::scoped_lock lock(cacheMutex_);
    if (!contentHash_.empty()) return contentHash_;
  }
  if (!IsLoaded() && IsDatabaseProc() && GetRegistration() && !background_) {
    // Who asks for it may never need the colours: another object reads them, and goes.
    static auto& known = *new KnownHashes;
    const fs::path file = GetStoredFile();
    std::ostringstream header;
    WriteHeader(header, StreamFor::Hash);
    // What inks tell stands in their books, not in the file.
    const KnownHashes::Of content{IsInkDefined() ? std::nullopt : GetFileState(file),
                                  std::move(header).str()};
    // Without a file state there is nothing to compare by, so a process defined by its inks is
    // hashed anew each time.
    std::string hash = content.file ? known.Find(file, content) : std::string();
    if (!hash.empty()) return hash;
    // The other object is loaded here, so its own GetContentHash takes the lower path, and its
    // data go with it at the return.
    const auto other = MakeProcOfKind(GetLibrary(), GetHeaderCopy());
    failed = other->Load() != 0;
    if (!failed) hash = other->GetContentHash(failed);
    if (failed) return "error writing data to stream";
    known.Add(file, content, hash);
    return hash;
  }
  Load();
  DigestStream content;
  failed = !ForBinaryStream(content, StreamFor::Hash) || GetErrorCode() != 0;
  // This text is no digest and isn't kept, so callers have to look at failed first.
  if (failed) return "error writing data to stream";
  const std::scoped_lock lock(cacheMutex_);
  return contentHash_ = content.TakeDigest();
}

void WriteProcessList(std::ostream& out, const TProc::ProcessList& streams) {
  out << OpenBracket;
  for (const auto& [name, bytes] : streams) {
    WriteString(out, name);
    WriteBinary(out, bytes);
  }
  out << CloseBracket;
}

TProc::ProcessList ReadProcessList(std::istream& in) {
  TProc::ProcessList streams;
  if (!OpenBracketOn(in)) return streams;
  in >> OpenBracket;
  std::string name;
  std::vector<char> bytes;
  while (!CloseBracketOn(in) && ReadString(in, name) && ReadBinary(in, bytes)) streams.emplace(name, bytes);
  in >> CloseBracket;
  // A name or a block of bytes that can't be read ends the loop, and the pairs before it are still
  // returned.
  return streams;
}
