#include "tqor/process.h"
#include "api/exported.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

// What a process is, and changing it.

namespace {

constexpr int kStandardizedVersion = 122;

const char* Text(const std::shared_ptr<const TProc>& proc, const std::string& (TProc::*get)() const) {
  return proc ? ((*proc).*get)().c_str() : nullptr;
}

const char* Text(const std::shared_ptr<const TProc>& proc, std::string ProcHeader::*field) {
  return proc ? (proc->GetHeader().*field).c_str() : nullptr;
}

// What was noted when it was measured stands with the measurements.
const char* Text(const std::shared_ptr<TProc>& proc, const char* (TProc::*get)() const) {
  if (proc && (proc->IsDataProc() || proc->IsXYZDevProc())) proc->Load();
  return proc ? ((*proc).*get)() : nullptr;
}

template <class Predicate>
bool Is(const std::shared_ptr<TProc>& proc, Predicate predicate) {
  return Exported(proc, false, [&](TProc& p) -> bool { return std::invoke(predicate, p); });
}

template <class Value>
int Set(const std::shared_ptr<TProc>& proc, void (TProc::*set)(Value), std::type_identity_t<Value> value) {
  return Exported(proc, -1, [&](TProc& p) {
    (p.*set)(value);
    return 0;
  });
}

}  // namespace

const char* TQor_ProcGetName(std::shared_ptr<const TProc> proc) { return Text(proc, &TProc::GetName); }
const char* TQor_ProcGetGuiName(std::shared_ptr<TProc> proc) { return Text(proc, &TProc::GetGuiName); }
const char* TQor_ProcGetProposedName(std::shared_ptr<TProc> proc) {
  return Text(proc, &TProc::GetProposedName);
}
const char* TQor_ProcGetType(std::shared_ptr<TProc> proc) { return Text(proc, &TProc::GetType); }
const char* TQor_ProcGetUserName(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::userName); }
const char* TQor_ProcGetDate(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::date); }
const char* TQor_ProcGetIlluminant(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::illum); }
const char* TQor_ProcGetSubstrate(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::substrate); }
const char* TQor_ProcGetScreening(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::screen); }
const char* TQor_ProcGetInkType(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::inktype); }
const char* TQor_ProcGetOrlendID(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::orlendid); }
const char* TQor_ProcGetProoferName(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::proofer); }
const char* TQor_ProcGetInkLimit(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::inklimit); }
const char* TQor_ProcGetEPLName(std::shared_ptr<TProc> proc) { return Text(proc, &ProcHeader::eplname); }
const char* TQor_ProcGetMeasurementCondition(std::shared_ptr<TProc> proc) {
  return Text(proc, &ProcHeader::meascondition);
}
const char* TQor_ProcGetChartName(std::shared_ptr<TProc> proc) { return Text(proc, &TProc::GetChartName); }
const char* TQor_ProcGetGeometryName(std::shared_ptr<TProc> proc) {
  return Text(proc, &TProc::GetGeometryName);
}
const char* TQor_ProcGetSpectrophotometerName(std::shared_ptr<TProc> proc) {
  return Text(proc, &TProc::GetSpectrophotometerName);
}

int TQor_ProcGetNrInks(std::shared_ptr<const TProc> proc) { return proc ? proc->GetNrInks() : 0; }
int TQor_ProcGetKInk(std::shared_ptr<TProc> proc) { return proc ? proc->GetKInk() : -1; }
int TQor_ProcGetVersionNumber(std::shared_ptr<TProc> proc) { return proc ? proc->GetHeader().version : -1; }

std::vector<TQor::InkInfo> TQor_ProcGetInkInfo(std::shared_ptr<const TProc> proc) {
  return Exported(proc, std::vector<TQor::InkInfo>(), [](const TProc& p) { return p.GetInkInfo(); });
}

std::vector<std::shared_ptr<TInk>> TQor_ProcGetInks(std::shared_ptr<const TProc> proc) {
  // Some kinds load their inks first, which changes nothing that others see.
  return Exported(std::const_pointer_cast<TProc>(proc), std::vector<std::shared_ptr<TInk>>(),
                  [](TProc& p) { return p.GetInks(); });
}

std::vector<std::shared_ptr<TInk>> TQor_ProcToInks(std::shared_ptr<TProc> proc) {
  return Exported(proc, std::vector<std::shared_ptr<TInk>>(), [](TProc& p) { return p.ToInks(); });
}

TQor::InkSet TQor_ProcGetInkSet(std::shared_ptr<TProc> proc, bool exact) {
  return Exported(proc, TQor::InkSet::Unknown, [&](TProc& p) { return p.GetInkSet(exact); });
}

std::string TQor_ProcGetContentHash(std::shared_ptr<TProc> proc, bool& failed) {
  failed = !proc;
  return Exported(proc, std::string("error getting content hash"),
                  [&](TProc& p) { return p.GetContentHash(failed); });
}

bool TQor_ProcIsICCProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsICCProc); }
bool TQor_ProcIsVanuICCProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsHouseICCProc); }
bool TQor_ProcIsOrlendProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsExtendedGamutProc); }
bool TQor_ProcIsMCProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsMCProc); }
bool TQor_ProcIsNAndKProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsNAndKProc); }
bool TQor_ProcIsInkProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsInkProc); }
bool TQor_ProcIsPartProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsPartProc); }
bool TQor_ProcIsXYZDevProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsXYZDevProc); }
bool TQor_ProcIsInkDefined(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsInkDefined); }
bool TQor_ProcIsIlluminantIndependent(std::shared_ptr<TProc> proc) {
  return Is(proc, &TProc::IsIlluminantIndependent);
}
bool TQor_ProcIsCloudCache(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsCloudCache); }
bool TQor_ProcIsUsedToBeCloud(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsUsedToBeCloud); }
bool TQor_ProcIsReadOnly(std::shared_ptr<TProc> proc, bool cloudRights) {
  const auto rights = cloudRights ? TProc::CloudRights::counted : TProc::CloudRights::ignored;
  return Is(proc, [rights](TProc& p) { return p.IsReadOnly(rights); });
}
bool TQor_ProcIsDatabaseProc(std::shared_ptr<TProc> proc) { return Is(proc, &TProc::IsDatabaseProc); }
bool TQor_ProcGetIsEditedProc(std::shared_ptr<TProc> proc) {
  return Is(proc, [](TProc& p) { return p.GetHeader().isEdited; });
}

int TQor_ProcSetUserName(std::shared_ptr<TProc> proc, const char* name) {
  return Set(proc, &TProc::SetUserName, View(name));
}
int TQor_ProcSetInkType(std::shared_ptr<TProc> proc, const char* inkType) {
  return Set(proc, &TProc::SetInkType, View(inkType));
}
int TQor_ProcSetOrlendID(std::shared_ptr<TProc> proc, const char* id) {
  return Set(proc, &TProc::SetOrlendId, View(id));
}
int TQor_ProcSetMeasurementCondition(std::shared_ptr<TProc> proc, const char* condition) {
  return Set(proc, &TProc::SetMeasurementCondition, View(condition));
}

int TQor_ProcSetChartName(std::shared_ptr<TProc> proc, const char* name) {
  if (!View(TQor_ProcGetChartName(proc)).empty()) return -1;
  return Exported(proc, -1, [&](TProc& p) { return p.SetChartName(View(name)); });
}

int TQor_ProcSetSpectrophotometerName(std::shared_ptr<TProc> proc, const char* name) {
  if (!View(TQor_ProcGetSpectrophotometerName(proc)).empty()) return -1;
  return Exported(proc, -1, [&](TProc& p) { return p.SetSpectrophotometerName(View(name)); });
}

int TQor_ProcSetKInk(std::shared_ptr<TProc> proc, int ink) { return Set(proc, &TProc::SetKInk, ink); }
int TQor_ProcSetIsProofProc(std::shared_ptr<TProc> proc, bool isProof) {
  return Set(proc, &TProc::SetIsProofProc, isProof);
}

int TQor_ProcSetInks(std::shared_ptr<TProc> proc, const std::vector<TQor::InkInfo>& inks) {
  return Exported(proc, -1, [&](TProc& p) { return p.SetInks(inks); });
}

int TQor_ProcSetProoferSettings(std::shared_ptr<TProc> proc, const char* proofer, const char* inkLimit,
                                const char* eplName) {
  return Exported(proc, -1, [&](TProc& p) {
    p.SetProofer(View(proofer));
    p.SetInklimit(View(inkLimit));
    p.SetEPLName(View(eplName));
    return 0;
  });
}

void TQor_ProcSetIsEditedProc(std::shared_ptr<TProc> proc, bool isEdited) {
  Set(proc, &TProc::SetEdited, isEdited);
}

void TQor_ProcSetIsStandardized(std::shared_ptr<TProc> proc) {
  Set(proc, &TProc::SetVersion, kStandardizedVersion);
}

int TQor_IsCMY(int inks, const std::vector<bool>& inkMask) { return InkMaskIsCMY(inks, inkMask); }
