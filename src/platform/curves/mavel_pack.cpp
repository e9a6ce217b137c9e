/*
 * Carries curves between a library and archive files, either in one call or through a pack handle.
 * Going out, Collect gathers the asked curves with those they name and Write stores them; coming
 * in, Read fills an Archive and Install checks its curves and puts them into the library. A Pack
 * kept in library.packs, guarded by handlesMutex, has one direction: made from names it can be
 * packed, opened from an archive it can be unpacked. The first curve of an exported or imported
 * Archive is the main one, so the order must be kept.
 */
#include <algorithm>

#include "platform/curves/resource.h"
#include "platform/streams/file_packer.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"

namespace Mavel {

namespace {

constexpr std::string_view kPackTitle = "Curve Pack v1.0";
constexpr std::string_view kCurveFolder = "curve/", kReferenceFolder = "refdgc/", kStreamFolder = "stream/";

struct Archive {
  int type = 0;  // of the first curve; 0 for a pack of several
  std::vector<PackedCurve> curves;
  Streams streams;
};

// The first entry that fails makes the && skip all later ones and Close as well, and the answer is
// NotWritten.
Status Write(const fs::path& path, const Archive& archive) {
  FilePacker packer(path, FilePacker::write, MavelGetArchiveHeaderType(archive.type));
  bool written = true;
  for (const auto& [file, bytes] : archive.curves) {
    const std::string_view folder = file.reference ? kReferenceFolder : kCurveFolder;
    written = written && packer.AddFileAsBuffer({std::string(folder) + file.name, bytes}) == 0;
  }
  for (const auto& [key, bytes] : archive.streams) {
    const PackedFile stream{std::string(kStreamFolder) + key, {bytes.begin(), bytes.end()}};
    written = written && packer.AddFileAsBuffer(stream) == 0;
  }
  return written && packer.Close() == 0 ? Done : NotWritten;
}

// False for a name that no archive of ours has.
bool Take(PackedFile& item, Archive& archive) {
  const auto after = [&](std::string_view folder) -> std::optional<std::string> {
    return item.name.starts_with(folder) ? std::optional(item.name.substr(folder.size())) : std::nullopt;
  };
  if (const auto key = after(kStreamFolder)) {
    archive.streams[*key].assign(item.bytes.begin(), item.bytes.end());
    return true;
  }
  const auto reference = after(kReferenceFolder), curve = after(kCurveFolder);
  // An entry in neither curve folder gets an empty name and is left to IsPlainName. It is in the
  // archive by then, but the callers of Read drop the archive when it fails.
  const CurveFile file{reference ? *reference : curve.value_or(""), reference.has_value()};
  archive.curves.push_back({file, std::move(item.bytes)});
  return IsPlainName(file.name);
}

// Gives the curve the extension of its kind. Damaged ones keep their names.
void Complete(PackedCurve& curve) {
  Content content;
  // A failed Parse is no error at this point: Install parses the curves again and reports a
  // damaged one by its name.
  if (Parse(curve.bytes, content) == Done)
    curve.file.name = FileNameOf(curve.file.name, TypeOf(content, curve.file.reference));
}

Status Read(const fs::path& path, Archive& archive) {
  if (!IsExistingNonDirectory(path)) return Missing;
  FilePacker packer(path, FilePacker::read);
  const std::string& title = packer.GetDescription();
  // The title leads back to the type that MavelGetArchiveHeaderType turned into it. kPackTitle
  // passes without a kind and gives 0; other unknown titles are refused.
  const auto kind = std::ranges::find(kFileKinds, title, &FileKind::archive);
  if (packer.GetError() != 0 || (kind == kFileKinds.end() && title != kPackTitle)) return Damaged;
  archive.type = kind == kFileKinds.end() ? 0 : kind->type;

  PackedFile item;
  int status = 0;
  // Any nonzero status ends the loop. Only noneLeft means that the archive was read to its end,
  // and another one gives Damaged below.
  while ((status = packer.UnpackFileAsBuffer(item)) == 0)
    if (!Take(item, archive)) return Damaged;
  std::ranges::for_each(archive.curves, Complete);
  // An archive without curves is refused, which lets the callers use curves.front() without a
  // test.
  return status == FilePacker::noneLeft && !archive.curves.empty() ? Done : Damaged;
}

// The curves of these names and all that they name in turn, each once.
Status Collect(Library& library, std::span<const CurveFile> files, std::vector<PackedCurve>& curves) {
  // Both the queue and the memory of what was seen. If A names B and C, and B names C, it grows
  // from A to A, B, C and no further, so curves that name each other in a circle end the loop too.
  std::vector<CurveFile> wanted;
  const auto want = [&](const CurveFile& file) {
    if (std::ranges::find(wanted, file) == wanted.end()) wanted.push_back(file);
  };
  std::ranges::for_each(files, want);
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    // A copy, because want may push to the vector and so move its elements while this one is in
    // use.
    const CurveFile file = wanted[i];
    auto bytes = library.BytesOf(file);
    if (!bytes) return library.Report(NotThere, file.name);
    Content content;
    if (const Status status = Parse(file, *bytes, content); status != Done)
      return library.Report(status, file.name);
    // A needed curve that the library lacks is left out here, while one that the caller asked for
    // fails with NotThere above.
    for (const CurveFile& needed : CurvesNeededBy(library, content))
      if (library.IsThere(needed)) want(needed);
    curves.push_back({file, std::move(*bytes)});
  }
  return Done;
}

// Saves the curves when all of them are sound. Only the first ones, so many as told, replace curves that are
// there. OwnUsed when others differ from those that came.
Status Install(Library& library, std::span<const PackedCurve> curves, std::size_t replacing) {
  // All curves are parsed before the first is stored, so one damaged curve stops the import before
  // the library is changed.
  for (const auto& [file, bytes] : curves) {
    Content content;
    if (const Status status = Parse(file, bytes, content); status != Done)
      return library.Report(status, file.name);
  }
  std::vector<PackedCurve> wanted;
  std::vector<std::string> others;
  // With three curves and replacing at 1, the first is put in any case and the other two just
  // where the library has none; where it has a different one, the name goes to others.
  for (const auto& curve : curves) {
    // The address gives the position, so curve has to be a reference into the span and not a copy.
    const bool replaces = &curve < curves.data() + replacing;
    if (replaces || !library.IsThere(curve.file))
      wanted.push_back(curve);
    else if (library.BytesOf(curve.file) != curve.bytes)
      others.push_back(curve.file.name);
  }
  const Status status = library.Put(wanted);
  if (status != Done || others.empty()) return status;
  constexpr std::string_view kOther = "the library uses its own, which is not the same";
  for (const std::string& name : others) {
    library.Tell(TQor::CurveLogMessageType::Warning, name, kOther);
    error_mess_fl(("Curve " + name + ": ").append(kOther));
  }
  return OwnUsed;
}

TQor::CurvePackHandle Keep(Library& library, Pack pack) {
  const auto handle = NextHandle<TQor::CurvePackHandle>();
  const std::scoped_lock lock(library.handlesMutex);
  library.packs.emplace(handle, std::make_shared<const Pack>(std::move(pack)));
  return handle;
}

// Calls `work` on the pack of this handle.
template <class Work>
auto WithPack(const LibraryPtr& library, TQor::CurvePackHandle handle, const Work& work) {
  using Answer = std::invoke_result_t<Work, const Pack&>;
  // A null library and an unknown or closed handle get the same answer, so work may dereference
  // the library without a test.
  if (!library) return WithoutCurve<Answer>();
  // The lock covers just the lookup. The shared pointer keeps the pack alive while work runs, even
  // when another thread closes the handle meanwhile.
  const auto pack = [&]() -> std::shared_ptr<const Pack> {
    const std::scoped_lock lock(library->handlesMutex);
    const auto entry = library->packs.find(handle);
    return entry == library->packs.end() ? nullptr : entry->second;
  }();
  return pack ? work(*pack) : WithoutCurve<Answer>();
}

template <class Choice>
std::vector<std::string> ListNames(const LibraryPtr& library, TQor::CurvePackHandle handle,
                                   const Choice& choice) {
  return WithPack(library, handle, [&](const Pack& pack) {
    std::vector<std::string> names;
    for (const auto& file : pack.files)
      if (choice(file)) names.push_back(file.name);
    return names;
  });
}

}  // namespace
}  // namespace Mavel

using namespace Mavel;

std::string MavelGetArchiveHeaderType(int type) {
  const auto kind = std::ranges::find(kFileKinds, type, &FileKind::type);
  return std::string(kind == kFileKinds.end() ? kPackTitle : kind->archive);
}

int MavelResourceExport(const LibraryPtr& library, const std::string& name, const fs::path& path,
                        const Streams& streams) {
  if (!library) return NoCurve;
  const CurveFile file = library->Find(name);
  Archive archive;
  archive.streams = streams;
  // Collect reports its own failures, so its status is returned as it is. Write does not, which is
  // why the path is reported below.
  if (const Status status = Collect(*library, {&file, 1}, archive.curves); status != Done) return status;
  Content content;
  Parse(archive.curves.front().bytes, content);
  archive.type = TypeOf(content, file.reference);
  const Status status = Write(path, archive);
  return status == Done ? status : library->Report(status, Ostrel::ToUTF8String(path));
}

int MavelResourceImport(const LibraryPtr& library, const fs::path& path, const std::string& newName,
                        Streams* streams) {
  if (!library) return NoCurve;
  Archive archive;
  if (const Status status = Read(path, archive); status != Done)
    return library->Report(status, Ostrel::ToUTF8String(path));
  PackedCurve& curve = archive.curves.front();
  if (!newName.empty()) curve.file.name = newName;
  Complete(curve);
  // The 1 lets the main curve replace one that is there, while the curves it needs give way to
  // those of the library.
  const Status status = Install(*library, archive.curves, 1);
  if (status >= Done && streams) *streams = std::move(archive.streams);
  return status;
}

MavelImportInfo MavelResourceGetImportInfo(const LibraryPtr& library, const fs::path& path) {
  Archive archive;
  Content content;
  if (!library || Read(path, archive) != Done || Parse(archive.curves.front().bytes, content) != Done)
    return {};
  const CurveFile& file = archive.curves.front().file;
  // The [] adds an empty stream when the archive has none, which leads to an empty list and
  // touches only this local archive.
  const auto& references = archive.streams[TQor::CurveInfo::sReferenceListTagIdentifier];
  return {.readable = true,
          .type = archive.type,
          .name = file.name,
          .exists = library->IsThere(file),
          .annotation = std::visit([](const auto& data) { return data.annotation; }, content),
          .referenceList = {references.begin(), references.end()}};
}

TQor::CurvePackHandle MavelFilePackerNew(const LibraryPtr& library, std::span<const std::string> names,
                                         const fs::path& archive) {
  if (!library) return nullptr;
  Pack pack;
  pack.archive = archive;
  for (const auto& name : names) pack.files.push_back(library->Find(name));
  return Keep(*library, std::move(pack));
}

TQor::CurvePackHandle MavelFilePackerOpen(const LibraryPtr& library, const fs::path& path,
                                          const std::string& only) {
  if (!library) return nullptr;
  Archive archive;
  if (const Status status = Read(path, archive); status != Done) {
    library->Report(status, Ostrel::ToUTF8String(path));
    return nullptr;
  }
  const auto isWanted = [&](const PackedCurve& curve) {
    return std::ranges::any_of(kFileKinds, [&](const FileKind& kind) {
      return EqualsCi(curve.file.name, FileNameOf(only, kind.type));
    });
  };
  // When nothing matches, the pack is kept without curves and the caller still gets a handle.
  if (!only.empty()) std::erase_if(archive.curves, std::not_fn(isWanted));
  Pack pack;
  pack.archive = path;
  for (const auto& curve : archive.curves) pack.files.push_back(curve.file);
  // Set even when the list is empty: this makes MavelFilePackerUnpack accept the pack and
  // MavelFilePackerPack refuse it.
  pack.curves = std::move(archive.curves);
  return Keep(*library, std::move(pack));
}

int MavelFilePackerPack(const LibraryPtr& library, TQor::CurvePackHandle handle) {
  return WithPack(library, handle, [&](const Pack& pack) -> int {
    if (pack.curves) return BadValue;
    Archive archive;
    if (const Status status = Collect(*library, pack.files, archive.curves); status != Done) return status;
    // The type stays 0 even for a single curve, so the title is that of a pack of several.
    const Status status = Write(pack.archive, archive);
    return status == Done ? status : library->Report(status, Ostrel::ToUTF8String(pack.archive));
  });
}

int MavelFilePackerUnpack(const LibraryPtr& library, TQor::CurvePackHandle handle, bool overwrite) {
  return WithPack(library, handle, [&](const Pack& pack) -> int {
    if (!pack.curves) return BadValue;
    // With 0 the library keeps every curve it has, and differing ones lead to OwnUsed.
    return Install(*library, *pack.curves, overwrite ? pack.curves->size() : 0);
  });
}

int MavelFilePackerClose(const LibraryPtr& library, TQor::CurvePackHandle handle) {
  if (!library) return NoCurve;
  const std::scoped_lock lock(library->handlesMutex);
  // The erase counts what it removed, so closing a handle a second time gives NoCurve.
  return library->packs.erase(handle) ? Done : NoCurve;
}

std::vector<std::string> MavelFilePackerListAllResourcesInPack(const LibraryPtr& library,
                                                               TQor::CurvePackHandle pack) {
  return ListNames(library, pack, [](const CurveFile&) { return true; });
}

std::vector<std::string> MavelFilePackerListExistingResources(const LibraryPtr& library,
                                                              TQor::CurvePackHandle pack) {
  return ListNames(library, pack, [&](const CurveFile& file) { return library->IsThere(file); });
}

std::vector<std::string> MavelFilePackerListMissingResources(const LibraryPtr& library,
                                                             TQor::CurvePackHandle pack) {
  return ListNames(library, pack, [&](const CurveFile& file) { return !library->IsThere(file); });
}
