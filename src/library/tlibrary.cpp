/*
 * Opens a folder tree and turns the names of resources into paths inside it. The constructor only
 * looks at the disk and leaves its verdict in status_; filling the stores is a later step. Paths
 * below the root are made by GetPath from area, subfolder and name, and an empty path means that
 * the name was refused. SearchFile and SearchFileInDirectory add the look at the disk and tell a
 * refused name (-1) from a missing file (-2). Curves have a root of their own and go through
 * GetCurvePath.
 */
#include "library/tlibrary.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "library/json_files.h"
#include "platform/curves/mavel.h"
#include "platform/files/failures.h"
#include "platform/files/library_files.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/messages.h"

namespace {

// What the process prints of errors and of what it does.
void InitLogging() {
  const bool printsErrors = !lognam("TQOR_ENABLE_ERROR").empty();
  SetMessageLevels(printsErrors ? 1 : 3, printsErrors ? 0 : 5);
  const bool debugs = !lognam("TQOR_ENABLE_DEBUG").empty();
  // dbg_switch stands first so that it is called in both cases; the engine is named only when
  // debugging is wanted and the call returned false.
  if (!dbg_switch(debugs) && debugs) dbg(TLibrary::kEngine);
}

// A full stop in a folder does not count: "a.b/c" has no extension, while "a/b.c" has "c".
std::string ExtensionOf(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  return dot == name.npos || name.find('/', dot) != name.npos ? "" : std::string(name.substr(dot + 1));
}

// An empty extension adds no full stop either.
std::string WithExtension(std::string_view name, std::string_view extension) {
  return extension.empty() ? std::string(name) : std::string(name).append(".").append(extension);
}

// The file that a plain name stands for.
std::string FileOf(std::string_view name, std::string_view extension) {
  return ExtensionOf(name).empty() ? WithExtension(name, extension) : std::string(name);
}

// The folders that a text with full stops names.
fs::path FoldersOf(std::string_view subfolder) {
  // "idb.json" becomes "idb/json"; an empty text stays empty and so means the area itself.
  std::string folders(subfolder);
  std::ranges::replace(folders, '.', '/');
  return folders;
}

}  // namespace

fs::path NormalizeRootPath(const fs::path& path) {
  const fs::path normal = path.lexically_normal();
  // A slash at the end can survive normalising as a last element ".": from "/data/tree/." the
  // parent is "/data/tree".
  return normal.filename_is_dot() ? normal.parent_path() : normal;
}

// Members are initialised in the order of their declaration, so curveRoot_ has to stay declared
// before curveFiles_, which is opened from it. cloudStates_ receives a library whose later
// members, the stores among them, do not exist yet, and must not use them while it is constructed.
TLibrary::TLibrary(const fs::path& root, const fs::path& curveRoot)
    : root_(NormalizeRootPath(root)),
      curveRoot_(NormalizeRootPath(curveRoot)),
      curveFiles_(MavelInitByRootDir(curveRoot_)),
      cloudStates_(std::make_unique<TQor::CloudStates>(*this)) {
  InitLogging();
  if (!IsDirectory(root_)) {
    error_mess_fl("There is no folder \"" + Ostrel::ToUTF8String(root_) + "\".");
    status_ = TQor::InitError::NoProcessIndex;
    return;
  }
  if (!HasAreas()) {
    error_mess_fl("TLibrary::TLibrary : Expected subfolder structure under " + Ostrel::ToUTF8String(root_) +
                  " not present");
    // The search for the index still follows and can replace this status. NoAreas remains when the
    // index is found all the same, for example in "r" while "w" is missing.
    status_ = TQor::InitError::NoAreas;
  }
  const FoundFile index = SearchFile("cmn", "zelqor_proc.res", "res", FileName::plain, ReportMissing::yes);
  if (index.status != 0) {
    error_mess_fl("TLibrary::TLibrary : File " + Ostrel::ToUTF8String(index.path) + " could not be accessed");
    status_ = TQor::InitError::NoProcessIndex;
  }
}

TLibrary::~TLibrary() {
  MavelExit(curveFiles_);
  // The tree that was opened once more has to be unloaded here, because the destructor of a
  // library does not call Unload for itself.
  if (reopened_) reopened_->Unload();
}

bool TLibrary::HasAreas() const {
  return IsDirectory(GetPath({}, {}, {}, "r")) && IsDirectory(GetPath({}, {}, {}, "w"));
}

fs::path TLibrary::GetCurveRootPath(const fs::path& root) {
  // Normalising comes first because the parent of "/data/tree/" would be "/data/tree", and the
  // curves would be sought inside the library instead of beside it.
  const fs::path beside = NormalizeRootPath(root).parent_path() / "zel_data_dgc_v010";
  return IsDirectory(beside) ? beside : fs::path();
}

// A plain "cyan" with "json", subfolder "idb.json" and area "w" gives w/idb/json/cyan.json below
// the root. A plain name may bring its extension along; an encoded one is free text, so the
// extension is appended whatever full stops it holds.
fs::path TLibrary::GetPath(std::string_view subfolder, std::string_view name, std::string_view extension,
                           std::string_view area, FileName form, std::string_view illegalCharacters) const {
  const fs::path folder = PathInTree(root_, fs::path(area.begin(), area.end()) / FoldersOf(subfolder));
  if (name.empty()) return folder;
  if (form == FileName::encoded) {
    const std::string file = WithExtension(TQor_EncodeIllegalCharacters(name, illegalCharacters), extension);
    fs::path path = PathInTree(folder, file);
    // Only "w" gets a message, since there a file was perhaps to be written. SearchFile asks for
    // "w" first and stops at a refused name, so the message comes once.
    if (path.empty() && !folder.empty() && area == "w")
      error_mess_fl("No file can have the name \"" + file +
                    (file == ".." ? "\", which is that of a folder." : "\", which is too long."));
    return path;
  }

  const std::string own = ExtensionOf(name);
  // Case is ignored here and the name's own spelling is kept: "a.JSON" passes for "json" and stays
  // "a.JSON".
  if (!own.empty() && !extension.empty() && !EqualsCi(own, extension)) {
    error_mess_fl("TLibrary::GetPath : File " + std::string(name) + " has wrong extension, should be " +
                  std::string(extension));
    return {};
  }
  return PathInTree(folder, FileOf(name, extension));
}

FoundFile TLibrary::SearchFile(std::string_view subfolder, std::string_view name, std::string_view extension,
                               FileName form, ReportMissing report,
                               std::string_view illegalCharacters) const {
  FoundFile found{};
  for (const std::string_view area : {"w", "r"}) {
    found =
        SearchFileInDirectory(subfolder, name, extension, area, form, ReportMissing::no, illegalCharacters);
    // Only "not there" leads on to "r"; a name that makes no path ends the search at once. After
    // both areas have failed, the path returned is the one in "r".
    if (found.status != -2) return found;
  }
  if (report == ReportMissing::yes)
    error_mess_fl("TLibrary::SearchFile : File " + FileOf(name, extension) + " not found");
  return found;
}

FoundFile TLibrary::SearchFileInDirectory(std::string_view subfolder, std::string_view name,
                                          std::string_view extension, std::string_view area, FileName form,
                                          ReportMissing report, std::string_view illegalCharacters) const {
  // Here an empty area means both areas, not the root as in GetPath. The two methods do not call
  // each other endlessly, because SearchFile passes "w" and "r".
  if (area.empty()) return SearchFile(subfolder, name, extension, form, ReportMissing::no, illegalCharacters);
  const fs::path path = GetPath(subfolder, name, extension, area, form, illegalCharacters);
  if (path.empty()) return {-1, path};
  // A folder of that name counts as missing.
  if (IsExistingNonDirectory(path)) return {0, path};
  if (report == ReportMissing::yes)
    error_mess_fl("TLibrary::SearchFileInDirectory : File " + FileOf(name, extension) + " not found");
  return {-2, path};
}

fs::path TLibrary::GetCurvePath(std::string_view name, std::string_view extension) const {
  // Unlike GetPath, this heeds case and refuses no other extension: "a.b" with "x" becomes
  // "a.b.x".
  return PathInTree(curveRoot_, name.ends_with("." + std::string(extension))
                                    ? std::string(name)
                                    : WithExtension(name, extension));
}

int TLibrary::MakeProduct(std::string_view subfolder, Areas areas) const {
  const auto make = [&](std::string_view area) {
    const fs::path folder = GetPath(subfolder, {}, {}, area);
    return !folder.empty() && MakeFolder(folder);
  };
  // "r" comes first, and when it cannot be made, "w" is not tried.
  return (areas == Areas::onlyWritable || make("r")) && make("w") ? 0 : -1;
}

bool TLibrary::HasHpResources(std::string_view subfolder) const {
  boost::system::error_code error;
  // A missing folder sets the error instead of throwing, so the loop does not start and the answer
  // is false.
  fs::directory_iterator entry(GetPath(subfolder, {}, {}, "r"), error);
  for (; !error && entry != fs::directory_iterator(); entry.increment(error))
    if (entry->path().filename().native().starts_with("HPI")) return true;
  return false;
}

bool TLibrary::RemoveFile(const fs::path& path) {
  boost::system::error_code error;
  // For a file that is already gone this is false without an error: the caller gets false, but no
  // failure is kept.
  const bool isRemoved = fs::remove(path, error);
  if (error) KeepFailure("file", path, "removed", error.value());
  return isRemoved && !error;
}

bool TLibrary::RemoveDirectoryTree(const fs::path& path) {
  boost::system::error_code error;
  // Here, unlike in RemoveFile, a tree that is already gone counts as success.
  fs::remove_all(path, error);
  return !error;
}

TQor::QorVersionInfo TLibrary::ReadVersionInfo() const {
  TQor::QorVersionInfo info;
  const fs::path file = GetPath({}, "qor_version_info", "json", {});
  const auto document = LoadJsonFile(file);
  if (!document) return info;
  const auto read = [&](const char* key, auto& value) {
    // The present value goes in as the fallback, so a missing key leaves the default of the
    // structure.
    value = TQor::JsonGetOptional(*document, key, value);
  };
  read("majorVersion", info.majorVersion);
  read("minorVersion", info.minorVersion);
  read("buildNumber", info.buildNumber);
  read("creationTimestamp", info.creationTimestamp);
  read("installTimestamp", info.installTimestamp);
  return info;
}
