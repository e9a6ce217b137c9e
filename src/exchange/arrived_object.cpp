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
using Arrived = std::optional<ArrivedObject>;

// `find` gives what the library has, `make` what takes its place, and nothing when that cannot be. `put`
// stores either.
template <class Find, class Make, class Put, class Remove>
Arrived InPlaceOf(const Library& library, Find find, Make make, Put put, Remove remove) {
  const auto former = std::make_shared<std::invoke_result_t<Find>>();
  return ArrivedObject{.store =
                           [=] {
                             const auto loading = library->LockLoading();
                             *former = find();
                             const auto made = make(*former);
                             return made && put(made);
                           },
                       .takeBack =
                           [=] {
                             const auto loading = library->LockLoading();
                             if (*former)
                               put(*former);
                             else
                               remove();
                           }};
}

Arrived ReadProcess(const Library& library, const std::string& name, const std::string& stream) {
  const auto processes = library->GetProcFac();
  std::istringstream in(stream);
  // While it is held, others would find a new process by its name.
  const auto process = processes->MakeProcFromBinaryStream(in, name, IfExists::Replace);
  if (!process) return {};
  process->SetUsedToBeCloud(true);
  if (process->GetFilePath("w", name).empty()) return {};
  return InPlaceOf(
      library,
      [=] {
        const auto listed = processes->FindProc(name);
        return listed == process ? nullptr : listed;
      },
      [process](const auto&) { return process; },
      [name](const std::shared_ptr<TProc>& one) { return one->Save(name, true) == 0; },
      [=] { processes->RemoveProc(name, TProcFac::InUse::removeToo); });
}

Arrived ReadLink(const Library& library, const TProcLink::Names& names, const std::string& stream) {
  const auto links = library->GetProcLinkFac();
  const auto make = [=, &stream](const auto&) {
    std::istringstream in(stream);
    return links->MakeProcLinkFromBinaryStream(in, names, IfExists::Replace);
  };
  if (!IsForLinks(*library, names.product) || !make(nullptr)) return {};
  // It is made again when it is stored, to convert between the processes that the library has by then.
  return InPlaceOf(
      library, [=] { return links->FindProcLink(names.product, names.name); }, make,
      [links](const std::shared_ptr<TProcLink>& one) { return links->SaveProcLinkInDB(one) == 0; },
      [=] { links->DeleteProcLink(names.product, names.name); });
}

Arrived ReadBook(const Library& library, const ReferencedObjectInfo& info, const std::string& stream) {
  using Book = std::shared_ptr<TInkBookJson>;
  const auto database = library->GetInkDatabase();
  const auto lock = database->Lock();
  const auto books = database->GetJsonBookFactory();
  std::istringstream in(stream);
  const Book arrived = books->MakeFromBinaryStream(info.qorName, info.guiName, in);
  if (!arrived) return {};
  const std::string name = arrived->GetBookName();
  const auto copyListed = [=]() -> Book {  // nobody lists the copy
    const auto listed = books->FindBook(name);
    std::stringstream copy;
    return listed && listed->ToBinaryStream(copy) ? books->MakeFromBinaryStream({}, {}, copy) : nullptr;
  };
  const auto addInks = [=](const Book& former) -> Book {
    if (!former) return books->FindBook(name) ? nullptr : arrived;
    const Book whole = copyListed();
    return whole && whole->TakeInksOf(*arrived) ? whole : nullptr;
  };
  const auto put = [=](const Book& book) {
    return books->Store(book, books->FindBook(name) ? TInkBook::Existing::replace : TInkBook::Existing::keep);
  };
  return InPlaceOf(library, copyListed, addInks, put,
                   [=] { database->DestroyBook(name, TInkDatabase::InUse::removeToo); });
}

Arrived ReadCurve(const Library& library, const ReferencedObjectInfo& info, const std::string& stream) {
  using enum CurveType;
  // Strategies name any curve that corrects inks as a dot-gain curve.
  const CurveType told = ReferencedObjectTypeToCurveType(info.type);
  const std::array types{told, told == DotGain ? CalibrationSet : told, told == DotGain ? Strategy : told};
  const auto* const found = std::ranges::find_if(types, [&](CurveType type) {
    return MavelCheckContent(stream, CurveTypeToMavelType(type)) == Mavel::Done;
  });
  if (found == types.end() || library->GetCurvePath(info.qorName, "dgc").empty()) return {};

  struct Content {
    std::string bytes;
    bool wasCopy;
  };
  using Stored = std::optional<Content>;
  const auto curves = library->GetCurveFactory();
  const std::string& name = info.qorName;
  const CurveType type = *found;
  const auto find = [=]() -> Stored {
    const auto listed = curves->GetCurve(name, type);
    std::ostringstream content;
    if (!listed || !listed->WriteResourceContent(content)) return {};
    return Content{std::move(content).str(), listed->IsUsedToBeCloud()};
  };
  const auto make = [=, &stream](const Stored& former) -> Stored {
    const bool isUnreadable = !former && curves->GetCurve(name, type);
    return isUnreadable ? std::nullopt : Stored({stream, true});
  };
  const auto put = [=](const Stored& content) {
    std::istringstream in(content->bytes);
    const auto written =
        curves->WriteCurveFromStream(name, type, in) ? curves->GetCurve(name, type) : nullptr;
    return written && written->SetUsedToBeCloud(content->wasCopy);
  };
  return InPlaceOf(library, find, make, put, [=] { curves->RemoveCurve(name, type); });
}

}  // namespace

Arrived ReadArrivedObject(const Library& library, const ReferencedObjectInfo& info,
                          const std::string& stream) {
  using enum ReferencedObjectType;
  if (info.qorName.empty()) return {};
  switch (info.type) {
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return ReadProcess(library, info.qorName, stream);
    case DeviceLink:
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
