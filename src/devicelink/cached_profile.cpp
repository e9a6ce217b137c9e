#include "devicelink/cached_profile.h"

#include <algorithm>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/computed_profile.h"
#include "devicelink/kept_tables.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tproc_iccdev.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

namespace {

constexpr std::string_view kFolder = "cmn.cache";
constexpr int kCMY = 3, kCMYK = 4;

bool CanHaveCachedICC(const TProc& proc) {
  if (!proc.IsDatabaseProc() || !proc.GetRegistration() || proc.IsPartProc()) return false;
  return proc.IsICCProc() || proc.IsDataProc() || proc.IsXYZDevProc() ||
         (proc.IsInkProc() && proc.GetNrInks() <= kCMYK);
}

// Hosts that need a profile can use those of four inks at most, and expect black beside cyan, magenta and
// yellow.
bool IsItsOwnProfile(const TProc& proc) {
  return proc.IsICCProc() && proc.GetNrInks() <= kCMYK && proc.GetNrInks() != kCMY;
}

fs::path GetCachedICCPath(const TProc& proc, std::string_view area) {
  return proc.GetLibrary()->GetPath(kFolder, EncodeProcessName(proc.GetName()), "icc", area);
}

// Whether the file is a profile of just that content. File times would not tell: they count in seconds.
bool IsCurrent(const fs::path& file, const std::string& contentHash) {
  if (!IsExistingNonDirectory(file)) return false;
  const auto profile = TICCDeviceProf::WithoutTables(file);
  return profile.GetError() == 0 && ReadPrivateTag(profile).measuredProfileHash == contentHash;
}

int Fail(std::string_view reason) {
  error_mess_fl("TProc::CheckCachedICCProc : " + std::string(reason));
  return -1;
}

// Prints black beside cyan, magenta and yellow, for programs that expect it. The profile makes no use of it.
std::shared_ptr<TProc> AddBlack(const std::shared_ptr<TProc>& press) {
  const auto& library = press->GetLibrary();
  const auto database = library->GetInkDatabase();
  if (!database || !EqualsCi(press->GetType(), "print")) return nullptr;
  auto inks = press->GetInks();
  inks.push_back(database->NewInkByInfo(GetInksInInkSet(TQor::InkSet::CMYK).back()));
  if (std::ranges::count(inks, nullptr) != 0) return nullptr;
  return library->GetProcFac()->MakeUnifiedProc({.inks = std::move(inks), .base = press, .kInk = kCMY});
}

std::shared_ptr<TProcICCDev> MakeProfile(const std::shared_ptr<TProc>& press) {
  ICCProfileRequest request{.source = press, .resolution = kFinestProfile};
  if (press->GetNrInks() != kCMY) return MakeICCDevProc(request);
  request.origin = press;
  request.source = AddBlack(press);
  if (!request.source) {
    Fail("Couldn't create CMYK source profile from CMY profile for caching ICC profile");
    return nullptr;
  }
  constexpr double kNoBlack = 1;
  request.gcr =
      std::make_shared<TProcLinkGCRParClassic>("gcr", TProcLinkGCRParClassic::Values{.maxK = kNoBlack});
  return MakeICCDevProc(request);
}

// Makes sure that there is a current one, and tells where.
int CheckCachedICCProc(TProc& proc, fs::path& file) {
  const fs::path own = GetCachedICCPath(proc, "w");
  if (own.empty()) return Fail("Couldn't get cached ICC profile path for profile " + proc.GetName());
  bool failed = false;
  const std::string contentHash = proc.GetContentHash(failed);
  if (failed) return Fail("Couldn't generate cached ICC profile");
  for (const fs::path& known : {own, GetCachedICCPath(proc, "r")})
    if (IsCurrent(known, contentHash)) {
      file = known;
      return 0;
    }
  const auto profile = MakeProfile(proc.shared_from_this());
  if (!profile) return Fail("Couldn't generate cached ICC profile");
  // Other programs may be making it, too: each file is whole, and equal.
  if (proc.GetLibrary()->MakeProduct(kFolder, TLibrary::Areas::onlyWritable) != 0 ||
      !SaveFile(own, profile->GetProfile()->GetProfile()))
    return Fail("Error saving temporary cached ICC profile");
  file = own;
  return 0;
}

}  // namespace

fs::path GetCachedICCProcName(TProc& proc) {
  fs::path file;
  if (!CanHaveCachedICC(proc)) return file;
  if (IsItsOwnProfile(proc)) return proc.GetFilePath(proc.GetRegistration()->IsReadOnly() ? "r" : "w");
  CheckCachedICCProc(proc, file);
  return file;
}

void RemoveCachedICC(TProc& proc) {
  const fs::path file = GetCachedICCPath(proc, "w");
  if (IsExistingNonDirectory(file)) TLibrary::RemoveFile(file);
  KeptTables::Remove(*proc.GetLibrary(), proc.GetName());
}
