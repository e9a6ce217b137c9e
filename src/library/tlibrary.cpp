#include "library/tlibrary.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>

#include "platform/colour/illuminantandobserver.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"

namespace {

constexpr std::string_view kVersion = "Qor V25.03";

// What the process prints of errors and of what it does.
void InitLogging() {
  const bool printsErrors = !lognam("TQOR_ENABLE_ERROR").empty();
  SetMessageLevels(printsErrors ? 1 : 3, printsErrors ? 0 : 5);
  const bool debugs = !lognam("TQOR_ENABLE_DEBUG").empty();
  if (!dbg_switch(debugs) && debugs) dbg(kVersion);
}

std::string ExtensionOf(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  return dot == name.npos || name.find('/', dot) != name.npos ? "" : std::string(name.substr(dot + 1));
}

std::string WithExtension(std::string_view name, std::string_view extension) {
  return extension.empty() ? std::string(name) : std::string(name).append(".").append(extension);
}

// The folders that a text with full stops names.
fs::path FoldersOf(std::string_view subfolder) {
  std::string folders(subfolder);
  std::ranges::replace(folders, '.', '/');
  return folders;
}

}  // namespace

const char* TQor_VersionString() { return kVersion.data(); }

TLibrary::TLibrary(const fs::path& root, const fs::path& curveRoot) : root_(root), curveRoot_(curveRoot) {
  InitLogging();
  if (!IsDirectory(GetPath({}, {}, {}, "r")) || !IsDirectory(GetPath({}, {}, {}, "w"))) {
    error_mess_fl("TLibrary::TLibrary : Expected subfolder structure under " + Ostrel::ToUTF8String(root_) +
                  " not present");
    status_ = TQor::InitError::NoAreas;
  }
  const FoundFile index = SearchFile("cmn", "zelqor_proc.res", "res", FileName::plain, ReportMissing::yes);
  if (index.status != 0) {
    error_mess_fl("TLibrary::TLibrary : File " + Ostrel::ToUTF8String(index.path) + " could not be accessed");
    status_ = TQor::InitError::NoProcessIndex;
  }
}

TLibrary::~TLibrary() { Unload(); }

fs::path TLibrary::GetPath(std::string_view subfolder, std::string_view name, std::string_view extension,
                           std::string_view area, FileName form, std::string_view illegalCharacters) const {
  std::string file(name);
  if (form == FileName::encoded) {
    file =
        WithExtension(TQor_EncodeIllegalCharacters(name, illegalCharacters), name.empty() ? "" : extension);
  } else if (const std::string own = ExtensionOf(name); own.empty() && !name.empty()) {
    file = WithExtension(name, extension);
  } else if (!own.empty() && !extension.empty() && strcmp_ci(own, extension) != 0) {
    error_mess_fl("TLibrary::GetPath : File " + file + " has wrong extension, should be " +
                  std::string(extension));
    return {};
  }
  const fs::path folder = PathInTree(root_, fs::path(area.begin(), area.end()) / FoldersOf(subfolder));
  return file.empty() ? folder : PathInTree(folder, file);
}

FoundFile TLibrary::SearchFile(std::string_view subfolder, std::string_view name, std::string_view extension,
                               FileName form, ReportMissing report,
                               std::string_view illegalCharacters) const {
  FoundFile found{};
  for (const std::string_view area : {"w", "r"}) {
    found =
        SearchFileInDirectory(subfolder, name, extension, area, form, ReportMissing::no, illegalCharacters);
    if (found.status != -2) return found;
  }
  if (report == ReportMissing::yes)
    error_mess_fl("TLibrary::SearchFile : File " + Ostrel::ToUTF8String(found.path.filename()) +
                  " not found");
  return found;
}

FoundFile TLibrary::SearchFileInDirectory(std::string_view subfolder, std::string_view name,
                                          std::string_view extension, std::string_view area, FileName form,
                                          ReportMissing report, std::string_view illegalCharacters) const {
  if (area.empty()) return SearchFile(subfolder, name, extension, form, ReportMissing::no, illegalCharacters);
  const fs::path path = GetPath(subfolder, name, extension, area, form, illegalCharacters);
  if (path.empty()) return {-1, path};
  if (IsExistingNonDirectory(path)) return {0, path};
  if (report == ReportMissing::yes)
    error_mess_fl("TLibrary::SearchFileInDirectory : File " + Ostrel::ToUTF8String(path.filename()) +
                  " not found");
  return {-2, path};
}

std::string TLibrary::GetRelativeName(const fs::path& path) const {
  fs::path folder = IsDirectory(path) ? path : path.parent_path();
  std::string name;
  boost::system::error_code error;
  for (; !folder.filename().empty() && !fs::equivalent(folder, root_, error) && !error;
       folder = folder.parent_path())
    if (const std::string level = folder.filename().native(); level != "r" && level != "w")
      name = name.empty() ? level : level + "." + name;
  return name;
}

fs::path TLibrary::GetCurvePath(std::string_view name, std::string_view extension) const {
  return PathInTree(curveRoot_, name.ends_with("." + std::string(extension))
                                    ? std::string(name)
                                    : WithExtension(name, extension));
}

int TLibrary::MakeProduct(std::string_view subfolder, Areas areas) const {
  for (const std::string_view area : {"r", "w"}) {
    if (area == "r" && areas == Areas::onlyWritable) continue;
    const fs::path folder = GetPath(subfolder, {}, {}, area);
    boost::system::error_code error;
    if (folder.empty() || (!IsDirectory(folder) && !fs::create_directories(folder, error))) return -1;
  }
  return 0;
}

bool TLibrary::RemoveFile(const fs::path& path) {
  boost::system::error_code error;
  return fs::remove(path, error) && !error;
}

bool TLibrary::RemoveDirectoryTree(const fs::path& path) {
  boost::system::error_code error;
  fs::remove_all(path, error);
  return !error;
}

void TLibrary::GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) const {
  if (!illuminant) illuminant = defaultIlluminant_;
  if (!observer) observer = &defaultObserver_;
  if (illuminant == defaultIlluminant_ && *observer == defaultObserver_)
    std::ranges::copy(white_, xyz.begin());
  else
    TIlluminantAndObserver(*illuminant, *observer).GetXYZWhite(xyz);
}
