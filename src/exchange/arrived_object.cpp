/*
 * Turns the stream of a downloaded object into two nested steps: reading checks the stream and
 * returns a function that stores, and storing returns a function that undoes this.
 * ReadArrivedObject picks the reader by type, and an empty function at either stage means failure.
 * What the library holds under the name is noted when the storing function runs, not while
 * reading, so the undo leads back to the state just before storing. The readers of links and
 * curves keep a reference to the stream, which must therefore outlive the object.
 */
#include "exchange/arrived_object.h"

#include <algorithm>
#include <array>
#include <sstream>

#include "curve/tcurvefactory.h"
#include "devicelink/link_archive.h"
#include "devicelink/tproc_link_fac.h"
#include "exchange/library_objects.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"

namespace TQor {

namespace {

using Library = std::shared_ptr<TLibrary>;

ArrivedObject ReadProcess(const Library& library, const std::string& name, const std::string& stream) {
  const auto processes = library->GetProcFac();
  std::istringstream in(stream);
  // While it is held, others would find a new process by its name.
  const auto process = processes->MakeProcFromBinaryStream(in, name, IfExists::Replace);
  if (!process) return {};
  process->SetUsedToBeCloud(true);
  // An empty path for writing means that the library has no place for this name, so it is refused
  // before anything is stored.
  if (process->GetFilePath("w", name).empty()) return {};
  return [=]() -> TakeBack {
    const auto former = processes->FindProc(name);
    // Save answers 0 for success.
    if (process->Save(name, true) != 0) return {};
    // A different process that had the name is written over the new one again. Without one, or
    // when FindProc gave this very object, the name is removed instead.
    return [=] {
      if (former && former != process)
        former->Save(name, true);
      else
        processes->RemoveProc(name, TProcFac::InUse::removeToo);
    };
  };
}

ArrivedObject ReadLink(const Library& library, const TProcLink::Names& names, const std::string& stream) {
  const auto links = library->GetProcLinkFac();
  // Takes the stream by reference and the rest by value, since it lives on in the returned
  // function. Each call reads the stream from its start.
  const auto make = [=, &stream] {
    std::istringstream in(stream);
    return links->MakeProcLinkFromBinaryStream(in, names, IfExists::Replace);
  };
  // The link made here is dropped at once: it only shows that the stream can be read.
  if (!IsForLinks(*library, names.product) || !make()) return {};
  return [=]() -> TakeBack {
    const auto former = links->FindProcLink(names.product, names.name);
    // Made again, to convert between the processes that the library has by now.
    const auto link = make();
    if (!link || links->SaveProcLinkInDB(link) != 0) return {};
    return [=] {
      if (former)
        links->SaveProcLinkInDB(former);
      else
        links->DeleteProcLink(names.product, names.name);
    };
  };
}

ArrivedObject ReadBook(const Library& library, const ReferencedObjectInfo& info, const std::string& stream) {
  using Book = std::shared_ptr<TInkBookJson>;
  using enum TInkBook::Existing;
  const auto database = library->GetInkDatabase();
  const auto lock = database->Lock();
  const auto books = database->GetJsonBookFactory();
  std::istringstream in(stream);
  const Book arrived = books->MakeFromBinaryStream(info.qorName, info.guiName, in);
  if (!arrived) return {};
  return [=]() -> TakeBack {
    const std::string name = arrived->GetBookName();
    const Book listed = books->FindBook(name);
    if (!listed) {
      if (!books->Store(arrived, keep)) return {};
      return [=] { database->DestroyBook(name, TInkDatabase::InUse::removeToo); };
    }
    const auto copyListed = [&]() -> Book {  // nobody lists the copy
      std::stringstream copy;
      return listed->ToBinaryStream(copy) ? books->MakeFromBinaryStream({}, {}, copy) : nullptr;
    };
    // Both copies are made before anything is stored, so a failure leaves the listed book alone.
    // One takes the arrived inks and replaces the book, the other stays untouched for the undo.
    // With A and B listed and a new B arriving, the first holds A and the new B.
    const Book former = copyListed(), whole = copyListed();
    if (!former || !whole || !whole->TakeInksOf(*arrived) || !books->Store(whole, replace)) return {};
    return [=] { books->Store(former, replace); };
  };
}

ArrivedObject ReadCurve(const Library& library, const ReferencedObjectInfo& info, const std::string& stream) {
  using enum CurveType;
  // Strategies name any curve that corrects inks as a dot-gain curve.
  const CurveType told = ReferencedObjectTypeToCurveType(info.type);
  // A dot-gain curve is tried as DotGain, then as CalibrationSet, then as Strategy, and the first
  // type that the content fits is used. For other types the three places hold the same value.
  const std::array types{told, told == DotGain ? CalibrationSet : told, told == DotGain ? Strategy : told};
  const auto* const found = std::ranges::find_if(types, [&](CurveType type) {
    return MavelCheckContent(stream, CurveTypeToMavelType(type)) == Mavel::Done;
  });
  if (found == types.end() || library->GetCurvePath(info.qorName, "dgc").empty()) return {};

  const auto curves = library->GetCurveFactory();
  // Serves both storing and undoing. The curve is marked only after a successful write, since
  // GetCurve has to find it by then.
  const auto put = [=, name = info.qorName, type = *found](const std::string& content, bool wasCopy) {
    std::istringstream in(content);
    return curves->WriteCurveFromStream(name, type, in) &&
           curves->GetCurve(name, type)->SetUsedToBeCloud(wasCopy);
  };
  return [=, &stream, name = info.qorName, type = *found]() -> TakeBack {
    const auto former = curves->GetCurve(name, type);
    std::ostringstream content;
    // A former curve that cannot be written out could not be restored either, so this stops before
    // the library changes.
    if (former && !former->WriteResourceContent(content)) return {};
    const bool wasCopy = former && former->IsUsedToBeCloud();
    if (!put(stream, true)) return {};
    if (!former) return [=] { curves->RemoveCurve(name, type); };
    return [=, bytes = std::move(content).str()] { put(bytes, wasCopy); };
  };
}

}  // namespace

ArrivedObject ReadArrivedObject(const Library& library, const ReferencedObjectInfo& info,
                                const std::string& stream) {
  using enum ReferencedObjectType;
  if (info.qorName.empty()) return {};
  switch (info.type) {
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return ReadProcess(library, info.qorName, stream);
    case DeviceLink:
      // Without a product in the metadata, or with an empty one, the link goes to kCachedLinks.
      return ReadLink(
          library,
          {GetText(info, ReferencedObjectExtraMetaDataKey::Product, kCachedLinks), info.qorName, {}, {}},
          stream);
    case InkBook:
      return ReadBook(library, info, stream);
    case DotGainCurve:
    case ReferenceCurve:
    case CalvoraCurveSet:
      return ReadCurve(library, info, stream);
    default:
      return {};
  }
}

}  // namespace TQor
