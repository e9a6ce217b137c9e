/*
 * Keeps the curves of one root folder: finds files by name, reads, saves and lists them, and
 * tracks which are open. A name becomes a CurveFile through Find or FileOf, Read parses it into a
 * Resource, and the open list lets later calls share that resource. Saving goes through Put, which
 * asks the keeper first and closes open copies that the new file makes stale. The open list and
 * the keeper are guarded by openMutex_, the handles by a lock of their own. Failures go through
 * Report, which keeps the reason and tells the host.
 */
#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <cstdlib>
#include <new>

#include "platform/curves/resource.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "platform/text/reasons.h"

// Moves the codes below -1000: a failure code of 3 becomes -1003.
TQor::CurveException::CurveException(const Mavel::Exception& failure)
    : message(failure.message), code(ErrorCode(-1000 - failure.code)) {}

namespace Mavel {

namespace {
constexpr const char* kReferenceFolder = "refdgc";
}

int TypeOf(const Content& content, bool reference) {
  // Combiners have no entry in kFileKinds and must be dealt with first. For the rest, the order of
  // the alternatives in Content has to match that of kFileKinds, whose last entry is the
  // reference.
  if (std::holds_alternative<CombinerData>(content)) return kCombinerType;
  return kFileKinds[reference ? kFileKinds.size() - 1 : content.index()].type;
}

namespace {

bool HasExtension(std::string_view name, const FileKind& kind) {
  // A name that is nothing but the extension doesn't count as having one.
  return name.size() > kind.extension.size() && EndsWithCi(name, kind.extension);
}
bool HasExtension(std::string_view name) {
  return std::ranges::any_of(kFileKinds, [&](const FileKind& kind) { return HasExtension(name, kind); });
}

}  // namespace

std::string FileNameOf(const std::string& name, int type) {
  const auto kind = std::ranges::find(kFileKinds, type, &FileKind::type);
  // Returned unchanged too when the type is unknown or the name isn't plain, so callers still have
  // to test the name.
  if (kind == kFileKinds.end() || !IsPlainName(name) || HasExtension(name, *kind)) return name;
  return name + std::string(kind->extension);
}

Status Parse(const CurveFile& file, std::string_view bytes, Content& content) {
  Content parsed;
  const Status status = Parse(bytes, parsed);
  if (status != Done) return status;
  const int type = TypeOf(parsed, false);
  // A reference must hold a dot gain curve. Elsewhere a known extension has to fit what the bytes
  // hold, while a name without one may hold any kind. `content` is written only once this is
  // settled.
  const bool isOfItsKind = file.reference
                               ? type == kDotGainType
                               : !HasExtension(file.name) || FileNameOf(file.name, type) == file.name;
  if (!isOfItsKind) return Damaged;
  content = std::move(parsed);
  return Done;
}

fs::path Library::PathOf(const CurveFile& file) const {
  // An empty path tells callers that the name can't be a file's.
  if (!IsPlainName(file.name)) return {};
  const fs::path name = Ostrel::FromUTF8String(file.name);
  return PathInTree(root_, file.reference ? fs::path(kReferenceFolder) / name : name);
}

bool Library::Has(const CurveFile& file) const { return IsExistingNonDirectory(PathOf(file)); }

CurveFile Library::FileOf(const std::string& name, int type) const {
  const bool reference = type == kReferenceType;
  CurveFile file{FileNameOf(name, type), reference}, bare{name, reference};
  // The name with the extension wins when both files exist. The bare name is taken only if its own
  // file is there or, for curves that aren't references, if it is a calibration name, which needs
  // no file.
  const bool isBare =
      !HasExtension(name) && !IsThere(file) && (IsThere(bare) || (!reference && IsCalibrationName(name)));
  return isBare ? bare : file;
}

CurveFile Library::Find(const std::string& name, References references) const {
  for (const FileKind& kind : kFileKinds) {
    if (kind.reference && references == References::no) continue;
    // A name with a known extension is tried only as that kind; one without is tried as each kind
    // in turn, and the first that is there wins.
    if (HasExtension(name) && !HasExtension(name, kind)) continue;
    if (CurveFile file = FileOf(name, kind.type); IsThere(file)) return file;
  }
  // Nothing was found, but the name is kept so that opening it can report what was missing.
  return {name};
}

std::vector<std::string> Library::List(const FileKind& kind) const {
  std::vector<std::string> names;
  boost::system::error_code failure;
  const fs::path folder = kind.reference ? PathInTree(root_, kReferenceFolder) : root_;
  // Errors end the loop instead of throwing, so a folder that doesn't exist gives an empty list.
  for (fs::directory_iterator file(folder, failure), end; !failure && file != end; file.increment(failure)) {
    const fs::path& path = file->path();
    if (EqualsCi(path.extension().string(), kind.extension) && IsExistingNonDirectory(path))
      names.push_back(Ostrel::ToUTF8String(path.filename()));
  }
  return names;
}

void Library::SetKeeper(std::shared_ptr<Keeper> keeper) {
  const std::scoped_lock lock(openMutex_);
  // The former keeper leaves in the parameter, which is destroyed after the lock is released.
  keeper_.swap(keeper);
}

Status Library::Put(std::span<const PackedCurve> curves, const Resource* saved) {
  // The copy keeps the keeper alive for the whole call, even if SetKeeper replaces it meanwhile.
  const auto keeper = [&] {
    const std::scoped_lock lock(openMutex_);
    return keeper_;
  }();
  const auto lock = keeper ? keeper->Lock() : TQor::CallLock();
  const auto mayChange = [&](const PackedCurve& curve) { return !keeper || keeper->MayChange(curve.file); };
  // Every curve is asked about before the first is written, so a refusal changes no file. A failed
  // save further on doesn't undo those before it.
  if (!std::ranges::all_of(curves, mayChange)) return NotWritten;
  Status noted = Done;
  for (const PackedCurve& curve : curves) {
    if (const Status status = Save(curve, saved); status != Done) return status;
    // The file is already written, so the loop goes on and NotNoted is returned only at the end.
    if (keeper && !keeper->NoteChange(curve.file)) noted = NotNoted;
  }
  return noted;
}

Status Library::Save(const PackedCurve& curve, const Resource* saved) {
  const auto& [file, bytes] = curve;
  const fs::path path = PathOf(file);
  if (path.empty()) return Report(BadName, file.name);
  boost::system::error_code failure;
  // A failure here is ignored, because SaveFile then fails as well and is reported.
  if (file.reference) fs::create_directory(path.parent_path(), failure);
  if (!SaveFile(path, bytes)) return Report(NotWritten, file.name);
  // An open copy other than the one being saved holds old content; closing it makes the next
  // opening read the new file.
  if (FindOpen(file).get() != saved) Close(file);
  return Done;
}

ResourcePtr Library::FindOpen(const CurveFile& file) const {
  const std::scoped_lock lock(openMutex_);
  const auto entry = open_.find(file);
  return entry == open_.end() ? nullptr : entry->second;
}

ResourcePtr Library::KeepOpen(const CurveFile& file) {
  Status status = Done;
  ResourcePtr curve;
  {
    // Who writes the file closes the curve after it: so what was read before doesn't stay.
    const std::scoped_lock lock(openMutex_);
    const auto entry = open_.find(file);
    if (entry != open_.end()) return entry->second;
    curve = Read(file, status);
    if (curve) open_.emplace(file, curve);
  }
  // Also clears an earlier error when the curve was read. A curve that was already open returns
  // above and leaves lastError as it was.
  lastError = status;
  if (!curve) Report(status, file.name);
  return curve;
}

CurveFile Library::KeepOpen(const ResourcePtr& made) {
  CurveFile file = made->file;
  if (file.name.empty())
    file.name =
        FileNameOf("_tmp_" + to_string(boost::uuids::random_generator()()), MavelResourceGetType(made));
  // Declared before the lock and so destroyed after it: a resource that is replaced is let go
  // outside the lock.
  ResourcePtr former = made;
  const std::scoped_lock lock(openMutex_);
  open_[file].swap(former);
  return file;
}

bool Library::Close(const CurveFile& file) {
  const std::scoped_lock lock(openMutex_);
  return open_.erase(file) > 0;
}

void Library::CloseAll() {
  const std::scoped_lock lock(openMutex_);
  open_.clear();
}

std::vector<std::pair<CurveFile, ResourcePtr>> Library::ListOpen() const {
  const std::scoped_lock lock(openMutex_);
  return {open_.begin(), open_.end()};
}

void Library::Tell(TQor::CurveLogMessageType type, const std::string& name, std::string_view what) const {
  if (!log) return;
  // The message holds the library and its own text, so both last until it is delivered. The log
  // function is loaded again then, as it may have been taken away since.
  TQor::TellHost({[library = shared_from_this(), type, text = ("Curve " + name + ": ").append(what)] {
    if (const auto tell = library->log.load()) tell(type, text.c_str());
  }});
}

Status Library::Report(Status failure, const std::string& name, const std::string& fault) const {
  const auto reason = [&]() -> std::string {
    // The parser's own words are preferred, being more exact than the status.
    if (!fault.empty()) return fault;
    switch (failure) {
      case Missing:
      case NotThere:
        return "not found";
      case Damaged:
        return "damaged";
      case NewerVersion:
        return "made by a newer version";
      case BadName:
        return "cannot be the name of a file";
      case NotWritten:
        return "could not be written";
      default:
        return "error " + std::to_string(failure);
    }
  }();
  const bool absent = failure == Missing || failure == NotThere;
  KeepReason("Curve " + name + ": " + reason);
  Tell(absent ? TQor::CurveLogMessageType::Warning : TQor::CurveLogMessageType::Error, name, reason);
  return failure;
}

std::uintptr_t NextHandleNumber() {
  // Shared by all libraries, so two of them don't give out the same number. It starts at 1, not 0.
  static std::atomic<std::uintptr_t> last = 0;
  return ++last;
}

ResourcePtr Library::Open(const CurveFile& file, Status& status) {
  status = Done;
  const ResourcePtr open = FindOpen(file);
  // What is read here isn't added to the open list: unlike with KeepOpen, the next call reads the
  // file again.
  return open ? open : Read(file, status);
}

bool HasFileChanged(const ResourcePtr& curve) {
  // Unsaved changes have precedence over the file, so such a curve isn't called changed on disk.
  if (curve->file.name.empty() || MavelResourceIsChanged(curve)) return false;
  Library& library = *curve->library;
  const auto state = GetFileState(library.PathOf(curve->file));
  if (state && state == curve->seen) return false;
  // It may have been saved here, or say the same.
  Status status = Done;
  const ResourcePtr read = library.Read(curve->file, status);
  if (!read || read->GetStored() != curve->GetStored()) return true;
  // Remembers the new state, so a file that was rewritten with the same content is read only once
  // for it.
  curve->seen = read->seen;
  return false;
}

std::optional<std::string> Library::BytesOf(const CurveFile& file) const {
  const ResourcePtr open = FindOpen(file);
  // Unsaved edits win over the file, so the caller gets the curve as it stands now.
  return open && MavelResourceIsChanged(open) ? Format(*open->GetContent()) : ReadFile(PathOf(file));
}

namespace {

Status ReadCalibrationName(const Library& library, const CurveFile& file, Content& content) {
  if (file.reference || !library.opensCalibrationNames) return Missing;
  DotGainData data;
  const int status = ParseCalibrationName(file.name, data.calibration);
  // A name of another form is simply a missing file; other failures keep their own status.
  if (status == kNoCalibrationName) return Missing;
  content = std::move(data);
  return Status(status);
}

}  // namespace

ResourcePtr OpenFile(const LibraryPtr& library, const CurveFile& file) {
  if (!library) return nullptr;
  Status status = Done;
  ResourcePtr curve = library->Open(file, status);
  library->lastError = status;
  if (!curve) library->Report(status, file.name);
  return curve;
}

ResourcePtr Library::Read(const CurveFile& file, Status& status) {
  const fs::path path = PathOf(file);
  // Taken before the bytes are read. If the file changes in between, the older state is remembered
  // and HasFileChanged looks again.
  const auto seen = GetFileState(path);
  Content content;
  // A file wins over a calibration name spelled the same.
  if (IsExistingNonDirectory(path)) {
    const auto bytes = ReadFile(path);
    status = bytes ? Parse(file, *bytes, content) : Damaged;
  } else {
    status = ReadCalibrationName(*this, file, content);
  }
  if (status != Done) return nullptr;
  const auto curve = std::make_shared<Resource>(shared_from_this(), file, std::move(content));
  // Stores the content as Format writes it, not the file's bytes, since MavelResourceIsChanged
  // compares with Format. Otherwise a mere difference in layout would count as a change.
  curve->SetStored(Format(*curve->GetContent()));
  curve->seen = seen;
  return curve;
}

ResourcePtr OpenNamed(const LibraryPtr& library, const std::string& name, Library::References references) {
  return library ? OpenFile(library, library->Find(name, references)) : nullptr;
}

}  // namespace Mavel

using namespace Mavel;

LibraryPtr MavelInitByRootDir(const fs::path& root) {
  return root.empty() ? nullptr : std::make_shared<Library>(root);
}

void MavelExit(const LibraryPtr& library) {
  if (library) library->CloseAll();
}

int MavelGetLastError(const LibraryPtr& library) { return library ? library->lastError.load() : -13; }

void MavelSetLogFunction(const LibraryPtr& library, TQor::CurveLogFunction log) {
  if (library) library->log = log;
}

bool MavelSetCalvoraSupport(const LibraryPtr& library, bool on) {
  if (library) library->opensCalibrationNames = on;
  return library != nullptr;
}

std::vector<std::pair<std::string, int>> MavelListAllResources(const LibraryPtr& library) {
  std::vector<std::pair<std::string, int>> curves;
  for (const auto& kind : kFileKinds)
    for (auto& name : MavelListResources(library, kind.type)) curves.emplace_back(std::move(name), kind.type);
  return curves;
}

std::vector<std::string> MavelListResources(const LibraryPtr& library, int mask) {
  std::vector<std::string> names;
  if (!library) return names;
  // The mask may join several types. The names are sorted across all kinds, not kind by kind.
  for (const auto& kind : kFileKinds)
    if (mask & kind.type) std::ranges::move(library->List(kind), std::back_inserter(names));
  std::ranges::sort(names);
  return names;
}

char** MavelMakeNameList(std::span<const std::string> names) {
  // One block holds the pointers, the closing null and then the texts, so a single free releases
  // it all. For "a" and "bc" with pointers of 8 bytes that is 3 * 8 + 2 + 3 = 29 bytes.
  std::size_t size = (names.size() + 1) * sizeof(char*);
  for (const auto& name : names) size += name.size() + 1;
  const auto list = static_cast<char**>(std::malloc(size));
  if (!list) throw std::bad_alloc();
  char** entry = list;
  char* text = reinterpret_cast<char*>(list + names.size() + 1);
  for (const auto& name : names) {
    *entry++ = text;
    text = std::copy_n(name.c_str(), name.size() + 1, text);
  }
  *entry = nullptr;
  return list;
}

ResourcePtr MavelResourceOpen(const LibraryPtr& library, const std::string& name, bool reference) {
  // Without the flag references are never found, so a reference of the same name can't be opened
  // by mistake.
  if (!library || !reference) return OpenNamed(library, name, Library::References::no);
  return OpenFile(library, library->FileOf(name, kReferenceType));
}

TQor::CurveResourceHandle MavelHandleOf(const ResourcePtr& curve) {
  if (!curve) return nullptr;
  const std::scoped_lock lock(curve->library->handlesMutex);
  // Made at the first request and kept, so a curve has one handle however often it is asked for.
  if (!curve->handle) {
    curve->handle = NextHandle<TQor::CurveResourceHandle>();
    curve->library->handles[curve->handle] = curve;
  }
  return curve->handle;
}

ResourcePtr MavelResourceByHandle(const LibraryPtr& library, TQor::CurveResourceHandle handle) {
  if (!library) return nullptr;
  const std::scoped_lock lock(library->handlesMutex);
  const auto entry = library->handles.find(handle);
  // The table doesn't keep curves alive: a handle whose curve is gone gives null, like an unknown
  // one.
  return entry == library->handles.end() ? nullptr : entry->second.lock();
}

int MavelResourceGetType(const ResourcePtr& curve) {
  return curve ? TypeOf(*curve->GetContent(), curve->file.reference) : 0;
}

int MavelResourceGetName(const ResourcePtr& curve, std::string& name) {
  if (!curve) return NoCurve;
  name = curve->file.name;
  return Done;
}

bool MavelResourceIsChanged(const ResourcePtr& curve) {
  if (!curve) return false;
  const std::string stored = curve->GetStored();
  // Empty stored text means there is no saved state to compare with, which counts as changed.
  return stored.empty() || stored != Format(*curve->GetContent());
}

int MavelCheckContent(std::string_view bytes, int type) {
  Content content;
  const Status status = Parse(bytes, content);
  // A parse failure keeps its own status; bytes that are sound but of another type are Damaged.
  return status == Done && TypeOf(content, type == 16) != type ? Damaged : status;
}

int MavelResourceSaveAs(const ResourcePtr& curve, const std::string& newName) {
  const int type = MavelResourceGetType(curve);
  if (!curve) return NoCurve;
  Library& library = *curve->library;
  if (type == kCombinerType)
    return library.Report(NoCurve, newName.empty() ? curve->file.name : newName, "combiners have no file");
  const CurveFile& own = curve->file;
  const CurveFile file =
      newName.empty() && library.Has(own)
          ? own
          : CurveFile{FileNameOf(newName.empty() ? own.name : newName, type), own.reference};
  std::string text = Format(*curve->GetContent());
  const PackedCurve packed{file, text};
  const bool isOwn = file == own;
  const Status status = library.Put({&packed, 1}, isOwn ? curve.get() : nullptr);
  // NotNoted means the file was written all the same, so the curve counts as saved. Saving under
  // another name leaves this curve's own state alone.
  if ((status == Done || status == NotNoted) && isOwn) curve->SetStored(std::move(text));
  return status;
}

int MavelGetAnnotation(const ResourcePtr& curve, std::string& text) {
  if (!curve) return NoCurve;
  text = std::visit([](const auto& data) { return data.annotation; }, *curve->GetContent());
  return Done;
}

int MavelSetAnnotation(const ResourcePtr& curve, const std::string& text) {
  if (!curve) return NoCurve;
  // Changes a copy and sets it whole, so those who still hold the former content don't see it
  // change. It doesn't go through Edit, so calibrated curves can be annotated too.
  Content content = *curve->GetContent();
  std::visit([&](auto& data) { data.annotation = text; }, content);
  curve->SetContent(std::move(content));
  return Done;
}
