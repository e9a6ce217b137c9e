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

class ArrivedProcess final : public ArrivedObject {
 public:
  static std::unique_ptr<ArrivedObject> Read(const Library& library, const std::string& name,
                                             const std::string& stream) {
    const auto processes = library->GetProcFac();
    std::istringstream in(stream);
    // While it is held, others would find a new process by its name.
    auto process = processes->MakeProcFromBinaryStream(in, name, IfExists::Replace);
    if (!process) return nullptr;
    process->SetUsedToBeCloud(true);
    if (process->GetFilePath("w", name).empty()) return nullptr;
    return std::make_unique<ArrivedProcess>(processes, std::move(process));
  }
  ArrivedProcess(std::shared_ptr<TProcFac> processes, std::shared_ptr<TProc> process)
      : processes_(std::move(processes)), process_(std::move(process)), name_(process_->GetName()) {}

  bool Store() override {
    const auto listed = processes_->FindProc(name_);
    if (listed != process_) former_ = listed;
    return process_->Save(name_, true) == 0;
  }
  void TakeBack() override {
    if (former_)
      former_->Save(name_, true);
    else
      processes_->RemoveProc(name_, TProcFac::InUse::removeToo);
  }

 private:
  const std::shared_ptr<TProcFac> processes_;
  const std::shared_ptr<TProc> process_;
  const std::string name_;
  std::shared_ptr<TProc> former_;
};

class ArrivedLink final : public ArrivedObject {
 public:
  static std::unique_ptr<ArrivedObject> Read(const Library& library, const TProcLink::Names& names,
                                             const std::string& stream) {
    const bool isSound = IsForLinks(*library, names.product) && MakeLink(*library, names, stream);
    return isSound ? std::make_unique<ArrivedLink>(library, names, stream) : nullptr;
  }
  ArrivedLink(Library library, TProcLink::Names names, const std::string& stream)
      : library_(std::move(library)), names_(std::move(names)), stream_(stream) {}

  // It converts between the processes that the library has by now.
  bool Store() override {
    const auto links = library_->GetProcLinkFac();
    former_ = links->FindProcLink(names_.product, names_.name);
    const auto link = MakeLink(*library_, names_, stream_);
    return link && links->SaveProcLinkInDB(link) == 0;
  }
  void TakeBack() override {
    const auto links = library_->GetProcLinkFac();
    if (former_)
      links->SaveProcLinkInDB(former_);
    else
      links->DeleteProcLink(names_.product, names_.name);
  }

 private:
  static std::shared_ptr<TProcLink> MakeLink(const TLibrary& library, const TProcLink::Names& names,
                                             const std::string& stream) {
    std::istringstream in(stream);
    return library.GetProcLinkFac()->MakeProcLinkFromBinaryStream(in, names, IfExists::Replace);
  }

  const Library library_;
  const TProcLink::Names names_;
  const std::string& stream_;
  std::shared_ptr<TProcLink> former_;
};

class ArrivedBook final : public ArrivedObject {
 public:
  static std::unique_ptr<ArrivedObject> Read(const Library& library, const ReferencedObjectInfo& info,
                                             const std::string& stream) {
    const auto database = library->GetInkDatabase();
    const auto lock = database->Lock();
    std::istringstream in(stream);
    auto book = database->GetJsonBookFactory()->MakeFromBinaryStream(info.qorName, info.guiName, in);
    return book ? std::make_unique<ArrivedBook>(database, std::move(book)) : nullptr;
  }
  ArrivedBook(std::shared_ptr<TInkDatabase> database, std::shared_ptr<TInkBookJson> book)
      : database_(std::move(database)), book_(std::move(book)), name_(book_->GetBookName()) {}

  bool Store() override {
    const auto lock = database_->Lock();
    const auto books = database_->GetJsonBookFactory();
    const auto listed = books->FindBook(name_);
    if (!listed) return books->Store(book_, TInkBook::Existing::keep);
    former_ = Copy(*listed);
    const auto whole = Copy(*listed);
    return former_ && whole && whole->TakeInksOf(*book_) && books->Store(whole, TInkBook::Existing::replace);
  }
  void TakeBack() override {
    const auto lock = database_->Lock();
    if (former_)
      database_->GetJsonBookFactory()->Store(former_, TInkBook::Existing::replace);
    else
      database_->DestroyBook(name_, TInkDatabase::InUse::removeToo);
  }

 private:
  // That nobody lists.
  std::shared_ptr<TInkBookJson> Copy(TInkBookJson& book) const {
    std::stringstream stream;
    return book.ToBinaryStream(stream) ? database_->GetJsonBookFactory()->MakeFromBinaryStream({}, {}, stream)
                                       : nullptr;
  }

  const std::shared_ptr<TInkDatabase> database_;
  const std::shared_ptr<TInkBookJson> book_;
  const std::string name_;
  std::shared_ptr<TInkBookJson> former_;
};

class ArrivedCurve final : public ArrivedObject {
 public:
  static std::unique_ptr<ArrivedObject> Read(const Library& library, const ReferencedObjectInfo& info,
                                             const std::string& stream) {
    using enum CurveType;
    // Strategies name any curve that corrects inks as a dot-gain curve.
    const CurveType told = ReferencedObjectTypeToCurveType(info.type);
    const std::array types{told, told == DotGain ? CalibrationSet : told, told == DotGain ? Strategy : told};
    const auto type = std::ranges::find_if(types, [&](CurveType t) {
      return MavelCheckContent(stream, CurveTypeToMavelType(t)) == Mavel::Done;
    });
    const bool isSound = type != types.end() && !library->GetCurvePath(info.qorName, "dgc").empty();
    return isSound ? std::make_unique<ArrivedCurve>(library->GetCurveFactory(), info.qorName, *type, stream)
                   : nullptr;
  }
  ArrivedCurve(std::shared_ptr<TCurveFactory> curves, std::string name, CurveType type,
               const std::string& stream)
      : curves_(std::move(curves)), name_(std::move(name)), type_(type), stream_(stream) {}

  bool Store() override {
    if (const auto listed = curves_->GetCurve(name_, type_)) {
      std::ostringstream content;
      if (!listed->WriteResourceContent(content)) return false;
      former_ = {std::move(content).str(), listed->IsUsedToBeCloud()};
    }
    return Write({stream_, true});
  }
  void TakeBack() override {
    if (former_)
      Write(*former_);
    else
      curves_->RemoveCurve(name_, type_);
  }

 private:
  struct Content {
    std::string bytes;
    bool wasCopy;
  };
  bool Write(const Content& content) {
    std::istringstream in(content.bytes);
    const auto written =
        curves_->WriteCurveFromStream(name_, type_, in) ? curves_->GetCurve(name_, type_) : nullptr;
    return written && written->SetUsedToBeCloud(content.wasCopy);
  }

  const std::shared_ptr<TCurveFactory> curves_;
  const std::string name_;
  const CurveType type_;
  const std::string& stream_;
  std::optional<Content> former_;
};

}  // namespace

std::unique_ptr<ArrivedObject> ArrivedObject::Read(const Library& library, const ReferencedObjectInfo& info,
                                                   const std::string& stream) {
  using enum ReferencedObjectType;
  if (info.qorName.empty()) return nullptr;
  switch (info.type) {
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return ArrivedProcess::Read(library, info.qorName, stream);
    case DeviceLink:
      return ArrivedLink::Read(
          library,
          {GetText(info, ReferencedObjectExtraMetaDataKey::Product, kCachedLinks), info.qorName, {}, {}},
          stream);
    case InkBook:
      return ArrivedBook::Read(library, info, stream);
    case DotGainCurve:
    case ReferenceCurve:
    case CalvoraCurveSet:
      return ArrivedCurve::Read(library, info, stream);
    default:
      return nullptr;
  }
}

}  // namespace TQor
