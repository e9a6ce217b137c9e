#include "curve/tcurvefactory.h"

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <istream>
#include <iterator>

#include "library/tlibrary.h"
#include "platform/curves/pondi.h"
#include "platform/curves/resource.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"

using TQor::CurveType;
using TQor::ReferencedObjectType;
using TQor::Cloud::ColorObjectType;

namespace {

using CurvePtr = TCurveFactory::CurvePtr;

template <class Curve>
CurvePtr New(std::shared_ptr<TLibrary> library, Mavel::LibraryPtr files, const std::string& name,
             Mavel::ResourcePtr open) {
  return std::make_shared<Curve>(std::move(library), std::move(files), name, std::move(open));
}

struct Kind {
  CurveType type;
  int code;  // of mavel.h
  std::optional<ReferencedObjectType> referenced;
  std::optional<ColorObjectType> shared;
  CurvePtr (*make)(std::shared_ptr<TLibrary>, Mavel::LibraryPtr, const std::string&, Mavel::ResourcePtr);
};
constexpr Kind kKinds[] = {{CurveType::DotGain, 2, ReferencedObjectType::DotGainCurve,
                            ColorObjectType::DotGainCurve, New<TQor::TDotGainCurve>},
                           {CurveType::Strategy, 8, ReferencedObjectType::CurveStrategy,
                            ColorObjectType::CurveStrategy, New<TQor::TCurveStrategy>},
                           {CurveType::CalibrationSet, 64, ReferencedObjectType::CalvoraCurveSet,
                            ColorObjectType::CalvoraCurveSet, New<TQor::TCalvoraCurveSet>},
                           {CurveType::Reference, 16, ReferencedObjectType::ReferenceCurve,
                            ColorObjectType::ReferenceCurve, New<TQor::TReferenceCurve>},
                           {CurveType::Combiner, Mavel::kCombinerType, {}, {}, New<TQor::TCurvesCombiner>}};

// Null when no kind has this value there.
template <class Value>
const Kind* FindKind(Value Kind::*member, const Value& value) {
  const auto* kind = std::ranges::find(kKinds, value, member);
  return kind == std::end(kKinds) ? nullptr : kind;
}

template <class Value>
CurveType TypeWith(Value Kind::*member, const Value& value) {
  const Kind* const kind = FindKind(member, value);
  return kind ? kind->type : CurveType::None;
}

constexpr int kNoCurve = static_cast<int>(TQor::CurveException::ErrorCode::NoCurve);

// The answer to a save, once what is shared of the curve knows of it.
int TellCloud(const CurvePtr& saved, int status) {
  constexpr auto kNotTold = TQor::CurveException::ErrorCode::CloudStateNotSaved;
  if (!saved) return status;
  const bool isTold = saved->UpdateCloudMetaData(), isRecorded = saved->UpdateObjectsVersionInfo();
  return isTold && isRecorded ? status : static_cast<int>(kNotTold);
}

}  // namespace

int CurveTypeToMavelType(CurveType type) {
  const Kind* const kind = FindKind(&Kind::type, type);
  return kind ? kind->code : 0;
}

CurveType MavelTypeToCurveType(int code) { return TypeWith(&Kind::code, code); }

ReferencedObjectType CurveTypeToReferencedObjectType(CurveType type) {
  const Kind* const kind = FindKind(&Kind::type, type);
  return kind && kind->referenced ? *kind->referenced : ReferencedObjectType::None;
}

CurveType ReferencedObjectTypeToCurveType(ReferencedObjectType type) {
  return TypeWith(&Kind::referenced, {type});
}

ColorObjectType CurveTypeToCloudColorObjectType(CurveType type) {
  const Kind* const kind = FindKind(&Kind::type, type);
  return kind && kind->shared ? *kind->shared : ColorObjectType::DotGainCurve;
}

CurveType CloudColorObjectTypeToCurveType(ColorObjectType type) { return TypeWith(&Kind::shared, {type}); }

TCurveFactory::TCurveFactory(std::shared_ptr<TLibrary> library)
    : TQorObj(std::move(library)), files_(MavelInitByRootDir(GetLibrary()->GetCurveRoot())) {
  FinishDownloads();
}

TCurveFactory::ListKey TCurveFactory::KeyOf(std::string_view name, CurveType type) {
  return {JsonHelpers::ToLower(name), type};
}

CurvePtr TCurveFactory::FindListed(std::string_view name, CurveType type) const {
  const auto entry = curves_.find(KeyOf(name, type));
  return entry == curves_.end() ? nullptr : entry->second;
}

CurvePtr TCurveFactory::List(const std::string& name, CurveType type, Mavel::ResourcePtr open) {
  const Kind* const kind = FindKind(&Kind::type, type);
  if (!kind) return nullptr;
  const auto temporaryName = [] { return "_tmp_" + to_string(boost::uuids::random_generator()()); };
  CurvePtr curve = kind->make(GetLibrary(), files_, name, std::move(open));
  curves_[KeyOf(name.empty() ? temporaryName() : name, type)] = curve;
  return curve;
}

CurvePtr TCurveFactory::GetCurve(const std::string& name, CurveType type) {
  const auto lock = GetLibrary()->LockLoading();
  FinishDownloads();
  if (name.empty()) return List(name, type, MavelDGCNew(files_));
  if (CurvePtr listed = FindListed(name, type)) return listed;
  return TQor::IsCalibrationName(name) || DoesCurveExist(name, type) ? List(name, type, {}) : nullptr;
}

bool TCurveFactory::DoesCurveExist(const std::string& name, CurveType type) const {
  const auto lock = GetLibrary()->LockLoading();
  return FindListed(name, type) || (files_ && files_->Has({name, type == CurveType::Reference}));
}

CurvePtr TCurveFactory::FindUsedCurve(const std::string& name) {
  const auto lock = GetLibrary()->LockLoading();
  FinishDownloads();
  for (const CurveType type : {CurveType::DotGain, CurveType::CalibrationSet, CurveType::Strategy})
    if (const CurvePtr listed = FindListed(name, type))
      if (MavelResourceGetType(listed->GetResourceHandle()) == CurveTypeToMavelType(type)) return listed;
  const CurvePtr read = MakeCurve(name, MavelResourceOpen(files_, name, false));
  return read ? read : GetCurve(name, CurveType::Reference);
}

CurvePtr TCurveFactory::FindByContent(const std::string& name, bool isReference) {
  const auto read = MavelResourceOpen(files_, name, isReference);
  return read ? GetCurve(name, MavelTypeToCurveType(MavelResourceGetType(read))) : nullptr;
}

bool TCurveFactory::IsOfNewerVersion(const std::string& name, CurveType type) const {
  return !MavelResourceOpen(files_, name, type == CurveType::Reference) &&
         MavelGetLastError(files_) == Mavel::NewerVersion;
}

std::vector<std::string> TCurveFactory::ListResources(CurveType type, WithIssues curves) {
  auto names = MavelListResources(files_, CurveTypeToMavelType(type));
  if (curves == WithIssues::leftOut)
    std::erase_if(names, [&](const auto& name) { return HasIntegrityIssues(name, type, false); });
  return names;
}

std::vector<TCurveFactory::NameAndType> TCurveFactory::ListAllResources(WithIssues curves) {
  std::vector<NameAndType> all;
  for (const auto& [name, code] : MavelListAllResources(files_))
    if (const CurveType type = MavelTypeToCurveType(code);
        curves == WithIssues::kept || !HasIntegrityIssues(name, type, false))
      all.emplace_back(name, type);
  return all;
}

std::vector<TCurveFactory::NameAndType> TCurveFactory::ListAllWithIntegrityIssues() {
  std::vector<NameAndType> found;
  for (const CurveType type : {CurveType::DotGain, CurveType::CalibrationSet, CurveType::Strategy})
    for (const std::string& name : ListResources(type))
      if (HasIntegrityIssues(name, type, false)) found.emplace_back(name, type);
  return found;
}

CurvePtr TCurveFactory::MakeCurve(const std::string& name, const Mavel::ResourcePtr& made) {
  const auto lock = GetLibrary()->LockLoading();
  return made ? List(name, MavelTypeToCurveType(MavelResourceGetType(made)), made) : nullptr;
}

std::optional<TCurveFactory::NameAndType> TCurveFactory::FindName(TQor::CurveResourceHandle handle) const {
  const auto lock = GetLibrary()->LockLoading();
  const Mavel::ResourcePtr wanted = MavelResourceByHandle(files_, handle);
  const auto entry = std::ranges::find_if(
      curves_, [&](const auto& listed) { return wanted && listed.second->Holds(wanted); });
  return entry == curves_.end() ? std::nullopt : std::optional(entry->first);
}

bool TCurveFactory::RemoveFromCache(const std::string& name, CurveType type) {
  const auto lock = GetLibrary()->LockLoading();
  const CurvePtr listed = FindListed(name, type);
  if (listed) listed->CloseResource();
  return curves_.erase(KeyOf(name, type)) > 0;
}

CurvePtr TCurveFactory::TakeOver(const std::string& name, CurveType type) {
  if (const CurvePtr listed = FindListed(name, type)) listed->CloseResource();
  return GetCurve(name, type);
}

int TCurveFactory::ResourceSaveAs(const std::string& name, CurveType type, const std::string& newName) {
  const auto lock = GetLibrary()->LockLoading();
  const CurvePtr curve = GetCurve(name, type);
  if (!curve) return kNoCurve;
  const int status = MavelResourceSaveAs(curve->GetResourceHandle(), newName);
  if (status < 0) return status;
  const bool isCopy = !newName.empty() && !EqualsCi(newName, name);
  return TellCloud(isCopy ? TakeOver(newName, type) : curve, status);
}

int TCurveFactory::SaveDGCAsDesiredCurve(const std::string& name, const std::string& desired) {
  const auto lock = GetLibrary()->LockLoading();
  const CurvePtr curve = GetCurve(name, CurveType::DotGain);
  if (!curve) return kNoCurve;
  const int status = MavelDGCSaveAsRef(curve->GetResourceHandle(), desired);
  return status < 0 ? status : TellCloud(TakeOver(desired, CurveType::Reference), status);
}

int TCurveFactory::Import(const fs::path& archive, const std::string& newName, Mavel::Streams* streams) {
  const MavelImportInfo info = MavelResourceGetImportInfo(files_, archive);
  const std::string& name = newName.empty() ? info.name : newName;
  const int status = MavelResourceImport(files_, archive, name, streams);
  if (status >= 0) RemoveFromCache(name, MavelTypeToCurveType(info.type));
  return status;
}

int TCurveFactory::Unpack(TQor::CurvePackHandle pack, bool overwrite) {
  const int status = MavelFilePackerUnpack(files_, pack, overwrite);
  if (status >= 0 && overwrite)
    for (const auto& [name, code] : MavelFilePackerListTypes(files_, pack))
      RemoveFromCache(name, MavelTypeToCurveType(code));
  return status;
}

bool TCurveFactory::CheckContent(const std::string& name, CurveType type, std::string_view bytes) const {
  if (!files_) {
    error_mess_fl("TCurveFactory::getCurvesPath : Curves path not found");
    return false;
  }
  const int status = MavelCheckContent(bytes, CurveTypeToMavelType(type));
  if (status != Mavel::Done) files_->Report(static_cast<Mavel::Status>(status), name);
  return status == Mavel::Done;
}

bool TCurveFactory::WriteCurveFromStream(const std::string& name, CurveType type, std::istream& in) {
  const std::string bytes(std::istreambuf_iterator<char>(in), {});
  if (!CheckContent(name, type, bytes)) return false;
  FinishDownloads();
  const auto lock = GetLibrary()->LockLoading();
  if (files_->Save({name, type == CurveType::Reference}, bytes) != Mavel::Done) return false;
  const CurvePtr written = TakeOver(name, type);
  return written && written->GetResourceHandle();
}

bool TCurveFactory::RemoveCurve(const std::string& name, CurveType type) {
  const auto lock = GetLibrary()->LockLoading();
  const CurvePtr curve = name.empty() ? nullptr : GetCurve(name, type);
  if (!curve) return false;
  const fs::path file = curve->GetPathToCurveResource();
  if (IsExistingNonDirectory(file) && !TLibrary::RemoveFile(file)) return false;
  const bool isClean =
      curve->RemoveObjectsVersionInfo() && curve->RemoveCloudMetaData() && curve->SetUsedToBeCloud(false);
  return RemoveFromCache(name, type) && isClean;
}

bool TCurveFactory::HaveFilesChanged() const {
  const auto lock = GetLibrary()->LockLoading();
  return std::ranges::any_of(curves_, [](const auto& entry) { return entry.second->HasFileChanged(); });
}

int TCurveFactory::ReloadCurves() {
  const auto lock = GetLibrary()->LockLoading();
  int status = 0;
  std::erase_if(curves_, [&](const auto& entry) {
    const auto& [key, curve] = entry;
    if (curve->ReloadResource() == 0) return false;
    const bool isThere = files_ && files_->Has({curve->GetName(), key.second == CurveType::Reference});
    if (isThere) status = -1;
    return !isThere;
  });
  return status;
}

std::set<TCurveFactory::NameAndType> TCurveFactory::FindReferencingCurves(const std::string& name,
                                                                          CurveType type) {
  using enum CurveType;
  constexpr std::pair<CurveType, CurveType> kUsers[] = {
      {DotGain, Strategy}, {CalibrationSet, Strategy}, {Reference, CalibrationSet}, {Reference, DotGain}};
  std::set<NameAndType> found;
  for (const auto& [used, user] : kUsers) {
    if (used != type) continue;
    for (const std::string& candidate : ListResources(user))
      if (CurveReferences(candidate, user, name, CurveTypeToReferencedObjectType(type)))
        found.emplace(candidate, user);
  }
  return found;
}

bool TCurveFactory::CurveReferences(const std::string& name, CurveType type, std::string_view object,
                                    ReferencedObjectType objectType) {
  const CurvePtr curve = GetCurve(name, type);
  return curve && std::ranges::any_of(curve->GetReferencedResourcesList(), [&](const auto& reference) {
           return reference.second == objectType && EqualsCi(reference.first, object);
         });
}

int TCurveFactory::DGCConvert(std::string_view name, std::span<const double> input,
                              std::span<double> output) const {
  const auto fail = [](const std::string& reason) {
    error_mess_fl("TCurveFactory::DGCConvert : " + reason);
    return 1;
  };
  const std::string curveName(name);
  if (name.empty()) return fail("Invalid DGC curve name given.");
  if (input.empty() || output.size() < input.size())
    return fail("Invalid input data given or output buffer not allocated.");
  const fs::path path = GetLibrary()->GetCurvePath(name, "dgc");
  if (path.empty()) return fail("Error creating path for DGC curve " + curveName);
  const ToneCurve curve = dgcif_load(path);
  if (!curve) return fail("Could not load DGC curve " + curveName + " at " + Ostrel::ToUTF8String(path));
  for (std::size_t i = 0; i < input.size(); ++i)
    if (dgcif_correct(curve, input[i], &output[i]) != 0) return fail("Error applying DGC curve " + curveName);
  return 0;
}
