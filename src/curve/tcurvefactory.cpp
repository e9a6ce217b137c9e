/*
 * Answers for the curves of one library by name and kind. The table kKinds ties a kind to its
 * code, to its values in the other enumerations and to the function that makes its object, and the
 * conversions and Describe look it up there. Curve objects are made anew when asked for, while the
 * open resources stay in files_, which is null when there are no curve files. The Keeper given to
 * files_ decides whether a file may change and notes changes in the cloud state and the version
 * record. Saving, storing, removing and reloading hold the library's loading lock.
 */
#include "curve/tcurvefactory.h"

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <istream>
#include <iterator>

#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/curves/pondi.h"
#include "platform/curves/resource.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/reasons.h"

using TQor::CurveType;
using TQor::ReferencedObjectType;
using TQor::Cloud::ColorObjectType;

namespace {

using CurvePtr = TCurveFactory::CurvePtr;

// Gives the constructors one signature, so that the table below can hold them as plain function
// pointers.
template <class Curve>
CurvePtr New(std::shared_ptr<TLibrary> library, const std::string& name) {
  return std::make_shared<Curve>(std::move(library), name);
}

struct Kind {
  CurveType type;
  int code;  // of mavel.h
  std::optional<ReferencedObjectType> referenced;
  std::optional<ColorObjectType> shared;
  CurvePtr (*make)(std::shared_ptr<TLibrary>, const std::string& name);
};
// The conversions in both directions read these rows and stop at the first match, so a value may
// stand in only one row of its column. The empty fields of the combiner match no value that the
// functions below search for.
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
constexpr int kNoLibrary = static_cast<int>(TQor::CurveException::ErrorCode::NoLibrary);

// A change has to be allowed for a copy of a shared curve, and those who share it have to know of it.
class Keeper final : public Mavel::Keeper {
 public:
  // The pointer is weak because the library's curve files hold this object, and a strong one back
  // would keep the library alive.
  explicit Keeper(std::weak_ptr<TLibrary> library) : library_(std::move(library)) {}

  TQor::CallLock Lock() override {
    const auto library = library_.lock();
    // Without the library there is nothing to guard, and the lock is an empty one.
    return library ? library->LockLoading() : TQor::CallLock();
  }
  bool MayChange(const Mavel::CurveFile& file) override {
    const auto library = library_.lock();
    if (library && GetState(library, file).MayEdit()) return true;
    error_mess_fl("TCurveFactory::Save : The curve " + file.name + ' ' + TQor::kMayNotEdit);
    return false;
  }
  bool NoteChange(const Mavel::CurveFile& file) override {
    const auto library = library_.lock();
    if (!library) return false;
    Mavel::Status status = Mavel::Done;
    // The file itself only tells reference curves from others, so the kind has to be read from the
    // content before the right curve object can update its record.
    const auto read = library->GetCurveFiles()->Open(file, status);
    const Kind* const kind = FindKind(&Kind::code, MavelResourceGetType(read));
    const auto curve = kind ? kind->make(library, file.name) : nullptr;
    TQor::CloudState& state = GetState(library, file);
    // The state is marked before the record is updated, and also when no kind was found for the
    // content. A curve that was shared once takes the other one of the two marks.
    const bool isTold = curve && curve->IsUsedToBeCloud() ? state.MarkChangedHere() : state.MarkChanged();
    return curve && curve->UpdateObjectsVersionInfo() && isTold;
  }

 private:
  // All kinds of curves that have one folder share it.
  static TQor::CloudState& GetState(const std::shared_ptr<TLibrary>& library, const Mavel::CurveFile& file) {
    // DotGain stands in for the other kinds that are no reference curves, because GetCloudState
    // looks only at the name and at whether the curve is a reference curve. Both kinds are in the
    // table, so the pointer is not null.
    const Kind* const kind =
        FindKind(&Kind::type, file.reference ? CurveType::Reference : CurveType::DotGain);
    return kind->make(library, file.name)->GetCloudState();
  }

  const std::weak_ptr<TLibrary> library_;
};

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
  // The braces make an optional of the type, to be compared with the column. None therefore finds
  // no row, rather than the combiner with its empty field.
  return TypeWith(&Kind::referenced, {type});
}

// This cannot be turned back for a kind without a value: Combiner gives DotGainCurve, and
// CloudColorObjectTypeToCurveType makes DotGain of that.
ColorObjectType CurveTypeToCloudColorObjectType(CurveType type) {
  const Kind* const kind = FindKind(&Kind::type, type);
  return kind && kind->shared ? *kind->shared : ColorObjectType::DotGainCurve;
}

CurveType CloudColorObjectTypeToCurveType(ColorObjectType type) { return TypeWith(&Kind::shared, {type}); }

// The library has been moved into the base by the time files_ is set, hence GetLibrary() there and
// not the parameter.
TCurveFactory::TCurveFactory(std::shared_ptr<TLibrary> library)
    : TQorObj(std::move(library)), files_(GetLibrary()->GetCurveFiles()) {
  if (files_) files_->SetKeeper(std::make_shared<Keeper>(GetLibrary()));
}

CurvePtr TCurveFactory::Describe(const std::string& name, CurveType type) const {
  const Kind* const kind = FindKind(&Kind::type, type);
  return kind ? kind->make(GetLibrary(), name) : nullptr;
}

Mavel::CurveFile TCurveFactory::FileOf(const std::string& name, CurveType type) const {
  return files_ ? files_->FileOf(name, CurveTypeToMavelType(type)) : Mavel::CurveFile{name};
}

CurvePtr TCurveFactory::GetCurve(const std::string& name, CurveType type) {
  // With curve files the kind asked for does not matter here: the curve gets the kind of what
  // MavelDGCNew made.
  if (name.empty()) return files_ ? MakeCurve(MavelDGCNew(files_)) : Describe(name, type);
  const Mavel::CurveFile file = FileOf(name, type);
  const bool isKnown = (files_ && files_->IsThere(file)) || IsCalibrationName(name);
  // The curve carries the name that FileOf worked out, not the one that the caller wrote.
  return isKnown ? Describe(file.name, type) : nullptr;
}

bool TCurveFactory::DoesCurveExist(const std::string& name, CurveType type) const {
  return files_ && files_->IsThere(FileOf(name, type));
}

CurvePtr TCurveFactory::FindUsedCurve(const std::string& name) { return Describe(OpenNamed(files_, name)); }

CurvePtr TCurveFactory::FindByName(const std::string& name, bool isReference) {
  return Describe(MavelResourceOpen(files_, name, isReference));
}

CurvePtr TCurveFactory::Describe(const Mavel::ResourcePtr& open) const {
  return open ? Describe(open->file.name, MavelTypeToCurveType(MavelResourceGetType(open))) : nullptr;
}

bool TCurveFactory::IsOfNewerVersion(const std::string& name, CurveType type) const {
  Mavel::Status status = Mavel::Done;
  if (!files_ || files_->Read(FileOf(name, type), status)) return false;
  // The status is kept for any failed read, also when the answer is false because the failure was
  // another one.
  files_->lastError = status;
  return status == Mavel::NewerVersion;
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

bool TCurveFactory::HasIntegrityIssues(const std::string& name, CurveType type, bool looksAnew) {
  const auto curve = name.empty() || type == CurveType::Reference ? nullptr : GetCurve(name, type);
  return curve && curve->GetCloudState().IsCopy() && !curve->GetCloudState().HasLocalChanges() &&
         curve->HasIntegrityIssues(looksAnew);
}

CurvePtr TCurveFactory::MakeCurve(const Mavel::ResourcePtr& made) {
  // KeepOpen may give the curve a temporary name, so the name is taken from its answer and the
  // kind from the resource.
  return made ? Describe(files_->KeepOpen(made).name, MavelTypeToCurveType(MavelResourceGetType(made)))
              : nullptr;
}

std::optional<TCurveFactory::NameAndType> TCurveFactory::FindName(TQor::CurveResourceHandle handle) const {
  const Mavel::ResourcePtr wanted = MavelResourceByHandle(files_, handle);
  if (!wanted) return std::nullopt;
  for (const auto& [file, open] : files_->ListOpen())
    if (open == wanted)
      return NameAndType{JsonHelpers::ToLower(file.name), MavelTypeToCurveType(MavelResourceGetType(open))};
  return std::nullopt;
}

bool TCurveFactory::RemoveFromCache(const std::string& name, CurveType type) {
  return files_ && files_->Close(FileOf(name, type));
}

int TCurveFactory::ResourceSaveAs(const std::string& name, CurveType type, const std::string& newName) {
  // Held from the lookup until the save is done, so that ReloadCurves in another thread cannot
  // close the curve in between.
  const auto lock = GetLibrary()->LockLoading();
  if (!files_) return kNoLibrary;
  const CurvePtr curve = GetCurve(name, type);
  return curve ? MavelResourceSaveAs(curve->GetResourceHandle(), newName) : kNoCurve;
}

int TCurveFactory::SaveDGCAsDesiredCurve(const std::string& name, const std::string& desired) {
  const auto lock = GetLibrary()->LockLoading();
  if (!files_) return kNoLibrary;
  const CurvePtr curve = GetCurve(name, CurveType::DotGain);
  return curve ? MavelDGCSaveAsRef(curve->GetResourceHandle(), desired) : kNoCurve;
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

bool TCurveFactory::WriteCurveFromStream(const std::string& name, CurveType type, std::istream& in,
                                         Sender sender) {
  // The stream is read to its end and checked before the lock is taken, so a slow or wrong one
  // holds up nobody else.
  std::string bytes(std::istreambuf_iterator<char>(in), {});
  if (!CheckContent(name, type, bytes)) return false;
  const auto lock = GetLibrary()->LockLoading();
  const Mavel::PackedCurve curve{FileOf(name, type), std::move(bytes)};
  const bool isFetched = sender == Sender::repository;
  if ((isFetched ? files_->PutFetched(curve) : files_->Put({&curve, 1})) != Mavel::Done) return false;
  const CurvePtr written = GetCurve(name, type);
  // Being stored is not enough: the curve must also open again to count as written.
  return written && written->GetResourceHandle();
}

bool TCurveFactory::RemoveCurve(const std::string& name, CurveType type) {
  const auto lock = GetLibrary()->LockLoading();
  // GetCurve would make a new curve for an empty name, so the name is tested first.
  const CurvePtr curve = files_ && !name.empty() ? GetCurve(name, type) : nullptr;
  if (!curve) {
    error_mess_fl(ThereIsNo("curve", name, ListResources(type, WithIssues::kept)));
    return false;
  }
  // The file is removed first: if that fails, the open curve, its record and its marker stay as
  // they were. A file that is not there is no failure.
  const fs::path file = curve->GetPathToCurveResource();
  if (IsExistingNonDirectory(file) && !TLibrary::RemoveFile(file)) return false;
  files_->Close({curve->GetName(), type == CurveType::Reference});
  // This stops at the first failure, so false can also mean that the file is gone but something
  // beside it is left.
  return curve->RemoveObjectsVersionInfo() && curve->GetCloudState().SetRecord(nullptr) &&
         curve->SetUsedToBeCloud(false);
}

bool TCurveFactory::HaveFilesChanged() const {
  const auto lock = GetLibrary()->LockLoading();
  return files_ && std::ranges::any_of(files_->ListOpen(), Mavel::HasFileChanged,
                                       &std::pair<Mavel::CurveFile, Mavel::ResourcePtr>::second);
}

int TCurveFactory::ReloadCurves() {
  const auto lock = GetLibrary()->LockLoading();
  int status = 0;
  if (!files_) return status;
  for (const auto& [file, open] : files_->ListOpen()) {
    if (!Mavel::HasFileChanged(open)) continue;
    files_->Close(file);
    // A file that was deleted is just closed. One that is there but cannot be opened gives -1, and
    // the loop goes on with the others.
    if (files_->Has(file) && !files_->KeepOpen(file)) status = -1;
  }
  return status;
}

std::set<TCurveFactory::NameAndType> TCurveFactory::FindReferencingCurves(const std::string& name,
                                                                          CurveType type) {
  using enum CurveType;
  // Pairs of what is used and what may use it. For CalibrationSet only strategies are searched,
  // for DotGain strategies and calibration sets, and for Strategy or Combiner nothing is found.
  // Only direct users count: a strategy is not given for a reference curve that its dot-gain curve
  // needs.
  constexpr std::pair<CurveType, CurveType> kUsers[] = {{DotGain, Strategy},
                                                        {DotGain, CalibrationSet},
                                                        {CalibrationSet, Strategy},
                                                        {Reference, CalibrationSet},
                                                        {Reference, DotGain}};
  std::set<NameAndType> found;
  for (const auto& [used, user] : kUsers) {
    if (used != type) continue;
    for (const std::string& candidate : ListResources(user))
      if (CurveReferences(candidate, user, name, CurveTypeToReferencedObjectType(type)))
        found.emplace(candidate, user);
  }
  return found;
}

bool TCurveFactory::CurveReferences(const std::string& name, CurveType type, const std::string& object,
                                    ReferencedObjectType objectType) {
  const CurvePtr curve = GetCurve(name, type);
  // The name is brought to the library's form before it is compared, as callers may leave out the
  // extension.
  const std::string file = FileOf(object, ReferencedObjectTypeToCurveType(objectType)).name;
  return curve && std::ranges::any_of(curve->GetReferencedResourcesList(), [&](const auto& reference) {
           return reference.second == objectType && EqualsCi(reference.first, file);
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
  // The output may be longer: with 3 inputs and 5 places the first 3 are written and the last 2
  // stay untouched.
  if (input.empty() || output.size() < input.size())
    return fail("Invalid input data given or output buffer not allocated.");
  const fs::path path =
      files_ ? files_->PathOf({Mavel::FileNameOf(curveName, Mavel::kDotGainType)}) : fs::path();
  if (path.empty()) return fail("Error creating path for DGC curve " + curveName);
  const ToneCurve curve = MavelDGCGetCourse(files_, curveName);
  if (!curve) return fail("Could not load DGC curve " + curveName + " at " + Ostrel::ToUTF8String(path));
  // The loop ends at the first value that fails, which leaves the values before it already
  // converted in the output.
  for (std::size_t i = 0; i < input.size(); ++i)
    if (dgcif_correct(curve, input[i], &output[i]) != 0) return fail("Error applying DGC curve " + curveName);
  return 0;
}
