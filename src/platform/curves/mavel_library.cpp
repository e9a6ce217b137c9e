#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cstdlib>
#include <new>

#include "platform/curves/resource.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"

TQor::CurveException::CurveException(const Mavel::Exception& failure)
    : message(failure.message), code(ErrorCode(-1000 - failure.code)) {}

namespace Mavel {

namespace {
constexpr const char* kReferenceFolder = "refdgc";
}

int TypeOf(const Content& content, bool reference) {
  if (std::holds_alternative<CombinerData>(content)) return kCombinerType;
  return kFileKinds[reference ? kFileKinds.size() - 1 : content.index()].type;
}

Status Parse(const CurveFile& file, std::string_view bytes, Content& content) {
  const Status status = Parse(bytes, content);
  return status == Done && file.reference && !std::holds_alternative<DotGainData>(content) ? Damaged : status;
}

fs::path Library::PathOf(const CurveFile& file) const {
  if (!IsPlainName(file.name)) return {};
  const fs::path name = Ostrel::FromUTF8String(file.name);
  return PathInTree(root_, file.reference ? fs::path(kReferenceFolder) / name : name);
}

bool Library::Has(const CurveFile& file) const { return IsExistingNonDirectory(PathOf(file)); }

std::optional<CurveFile> Library::Find(const std::string& name) const {
  for (const bool reference : {false, true})
    if (const CurveFile file{name, reference}; Has(file)) return file;
  return std::nullopt;
}

std::vector<std::string> Library::List(const FileKind& kind) const {
  std::vector<std::string> names;
  boost::system::error_code failure;
  const fs::path folder = kind.reference ? PathInTree(root_, kReferenceFolder) : root_;
  for (fs::directory_iterator file(folder, failure), end; !failure && file != end; file.increment(failure)) {
    const fs::path& path = file->path();
    if (EqualsCi(path.extension().string(), kind.extension) && IsExistingNonDirectory(path))
      names.push_back(Ostrel::ToUTF8String(path.filename()));
  }
  return names;
}

Status Library::Save(const CurveFile& file, std::string_view bytes) const {
  const fs::path path = PathOf(file);
  if (path.empty()) return Report(BadName, file.name);
  boost::system::error_code failure;
  if (file.reference) fs::create_directory(path.parent_path(), failure);
  return SaveFile(path, bytes) ? Done : Report(NotWritten, file.name);
}

void Library::Tell(TQor::CurveLogMessageType type, const std::string& name, std::string_view what) const {
  if (const auto tell = log.load()) tell(type, ("Curve " + name + ": ").append(what).c_str());
}

Status Library::Report(Status failure, const std::string& name) const {
  const auto reason = [&]() -> std::string {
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
  Tell(absent ? TQor::CurveLogMessageType::Warning : TQor::CurveLogMessageType::Error, name, reason);
  return failure;
}

std::uintptr_t NextHandleNumber() {
  static std::atomic<std::uintptr_t> last = 0;
  return ++last;
}

ResourcePtr OpenNamed(const LibraryPtr& library, const std::string& name) {
  const auto file = library->Find(name);
  return MavelResourceOpen(library, name, file && file->reference);
}

namespace {

Status ReadCurve(const Library& library, const CurveFile& file, Content& content) {
  const auto bytes = ReadFile(library.PathOf(file));
  return bytes ? Parse(file, *bytes, content) : Damaged;
}

Status ReadCalibrationName(const Library& library, const CurveFile& file, Content& content) {
  if (file.reference || !library.opensCalibrationNames) return Missing;
  DotGainData data;
  const int status = ParseCalibrationName(file.name, data.calibration);
  if (status == kNoCalibrationName) return Missing;
  content = std::move(data);
  return Status(status);
}

}  // namespace
}  // namespace Mavel

using namespace Mavel;

LibraryPtr MavelInitByRootDir(const fs::path& root) {
  return root.empty() ? nullptr : std::make_shared<Library>(root);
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
  for (const auto& kind : kFileKinds)
    if (mask & kind.type) std::ranges::move(library->List(kind), std::back_inserter(names));
  std::ranges::sort(names);
  return names;
}

char** MavelMakeNameList(std::span<const std::string> names) {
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
  if (!library) return nullptr;
  const CurveFile file{name, reference};
  Content content;
  const Status status =
      library->Has(file) ? ReadCurve(*library, file, content) : ReadCalibrationName(*library, file, content);
  library->lastError = status;
  if (status != Done) {
    library->Report(status, name);
    return nullptr;
  }
  auto curve = std::make_shared<Resource>(library, file, std::move(content));
  curve->stored = Format(curve->content);
  return curve;
}

TQor::CurveResourceHandle MavelHandleOf(const ResourcePtr& curve) {
  if (!curve) return nullptr;
  const std::scoped_lock lock(curve->library->handlesMutex);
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
  return entry == library->handles.end() ? nullptr : entry->second.lock();
}

int MavelResourceGetType(const ResourcePtr& curve) {
  return curve ? TypeOf(curve->content, curve->file.reference) : 0;
}

int MavelResourceGetName(const ResourcePtr& curve, std::string& name) {
  if (!curve) return NoCurve;
  name = curve->file.name;
  return Done;
}

bool MavelResourceIsChanged(const ResourcePtr& curve) {
  return curve && (curve->stored.empty() || curve->stored != Format(curve->content));
}

int MavelCheckContent(std::string_view bytes, int type) {
  Content content;
  const Status status = Parse(bytes, content);
  return status == Done && TypeOf(content, type == 16) != type ? Damaged : status;
}

int MavelResourceSaveAs(const ResourcePtr& curve, const std::string& newName) {
  if (!curve || std::holds_alternative<CombinerData>(curve->content)) return NoCurve;
  const auto& [ownName, reference] = curve->file;
  const std::string& name = newName.empty() ? ownName : newName;
  std::string text = Format(curve->content);
  const Status status = curve->library->Save({name, reference}, text);
  if (status == Done && EqualsCi(name, ownName)) curve->stored = std::move(text);
  return status;
}

int MavelGetAnnotation(const ResourcePtr& curve, std::string& text) {
  if (!curve) return NoCurve;
  text = std::visit([](const auto& data) { return data.annotation; }, curve->content);
  return Done;
}

int MavelSetAnnotation(const ResourcePtr& curve, const std::string& text) {
  if (!curve) return NoCurve;
  std::visit([&](auto& data) { data.annotation = text; }, curve->content);
  return Done;
}
