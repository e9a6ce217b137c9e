/*
 * Takes each kind of colour object through the same steps between two libraries and their
 * repository: publish, fetch, edit, update, remove. A table gives each kind functions to save,
 * read, remove and copy an object that carries one number, so a test is written once and sees by
 * that number which version a site has. The fixture wraps the exchange calls and runs a step for
 * every kind, whose object has just been saved in the first library. The kinds of one test share
 * its libraries and repository, so what one leaves behind is there for the next. Other tests cover
 * killed programs, a repository that has gone back, a disk that takes nothing more, and hosts that
 * go on using the library meanwhile.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <future>
#include <random>
#include <set>
#include <thread>
#include <utility>

#include "cloud/cloud_names.h"
#include "exchange/site.h"
#include "ink/database/tinkdatabase.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/testing.h"
#include "support/cloud_accident.h"
#include "support/full_disk.h"
#include "support/library_tree.h"
#include "tqor/cloud_exchange.h"
#include "tqor/curves.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// Every kind of object takes every step between a library and its repository, as hosts do it.

using TQor::CurveType;
using namespace TQor::Cloud;
using Library = std::shared_ptr<TQorLibrary>;

namespace {

constexpr int kNone = -1;

// Each object has a number that hosts can change.
struct Kind {
  ColorObjectType type;
  // Only a pointer. A test that changes the name of a kind has to keep the string alive as long as
  // it uses that kind.
  const char* name;
  bool (*save)(const Library& library, const char* name, int value);  // makes it when it is missing
  int (*read)(const Library& library, const char* name);              // kNone without the object
  bool (*remove)(const Library& library, const char* name);
  bool (*copy)(const Library& library, const char* name, const char* newName);
  // Makes something that needs it. Null where nothing can.
  bool (*use)(const Library& library, const char* name);
};

// ---- profiles ----

// As a host that puts an adapted press in the place of the one that it printed with.
bool SaveProfile(const Library& library, const char* name, int value) {
  constexpr const char* kDraft = "Draft";
  // Each step takes the profile from the library by name again. The number is set as the ink type
  // of the draft, and the draft is then saved under the real name, also over a profile that is
  // there already.
  return TQor_ProcSave(TQor_ProcDBNew(library, "crom_offs"), kDraft, true, nullptr, nullptr) == 0 &&
         TQor_ProcSetInkType(TQor_ProcDBNew(library, kDraft), std::to_string(value).c_str()) == 0 &&
         TQor_ProcSave(TQor_ProcDBNew(library, kDraft), name, true, nullptr, nullptr) == 0;
}

int ReadProfile(const Library& library, const char* name) {
  const auto profile = TQor_ProcDBNew(library, name);
  return profile ? std::atoi(TQor_ProcGetInkType(profile)) : kNone;
}

bool RemoveProfile(const Library& library, const char* name) {
  return TQorDB_ProcRem(library, name, true) == 0;
}

bool CopyProfile(const Library& library, const char* name, const char* newName) {
  return TQorDB_ProcCopy(library, name, newName) == 0;
}

// ---- strategies ----

std::shared_ptr<TColTransf> NewStrategy(const Library& library, const char* destination) {
  return TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", "crom_offs", destination, {}, {},
                           TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
}

bool SaveStrategy(const Library& library, const char* name, int value) {
  // An existing strategy is copied and changed, so the save is an edit of that object and not a
  // new one in its place.
  auto strategy = TQor_ColTransfDBNewCopy(library, name);
  if (!strategy) strategy = NewStrategy(library, "crom_offs");
  TQor_ColTransfSetMaxCoverage(strategy, value);
  return TQor_ColTransfSave(strategy, name, {}, true, false) == 0;
}

int ReadStrategy(const Library& library, const char* name) {
  const auto strategy = TQor_ColTransfDBNew(library, name);
  return strategy ? TQor_ColTransfGetMaxCoverage(strategy) : kNone;
}

bool RemoveStrategy(const Library& library, const char* name) {
  return TQorDB_ColTransfRemove(library, name) == 0;
}

bool CopyStrategy(const Library& library, const char* name, const char* newName) {
  return TQor_ColTransfSave(TQor_ColTransfDBNewCopy(library, name), newName) == 0;
}

// Makes the profile the destination of a saved strategy, which keeps the profile from being
// removed.
bool PrintOn(const Library& library, const char* profile) {
  return TQor_ColTransfSave(NewStrategy(library, profile), "Printing on it", {}, true, false) == 0;
}

// ---- ink books ----

constexpr const char* kInk = "Sky";

bool SaveBook(const Library& library, const char* name, int value) {
  // The book and its ink are made only the first time. After that only the ink's name for people
  // changes, which carries the number.
  const bool isThere = TIDB_BookExists(library, name);
  if (!isThere &&
      (TIDB_CreateInkBook(library, name, name, 1, 1, 1, TQor::InkBookType::Local, true, "M1") != 0 ||
       TIDB_AddInk(library, name, -1, 0, 0, TIDB_GetInk(library, "process", "Cyan"), kInk, false) != 0))
    return false;
  return TIDB_SetGUINameOfInk(library, name, kInk, std::to_string(value).c_str()) == 0 &&
         TIDB_SaveBook(library, name) == 0;
}

int ReadBook(const Library& library, const char* name) {
  std::array<char, 1024> text{};
  // The second call runs only if the book exists, and the text is used only if that call succeeds,
  // so a missing book or ink gives kNone and not 0.
  const bool isThere =
      TIDB_BookExists(library, name) && TIDB_ZelNameToGUINameOfInk(library, name, kInk, text.data()) == 0;
  return isThere ? std::atoi(text.data()) : kNone;
}

bool RemoveBook(const Library& library, const char* name) {
  return TIDB_RemoveBook(library, name, true) == 0;
}

bool CopyBook(const Library& library, const char* name, const char* newName) {
  return library->Get()->GetInkDatabase()->SaveBookAs(name, newName, newName, TInkDatabase::Existing::keep);
}

bool PrintWithInk(const Library& library, const char* book) {
  const auto strategy = NewStrategy(library, "crom_offs");
  // The strategy names both the ink and its book, so the book is needed as long as this strategy
  // is stored.
  TQor_ColTransfAdvItemAdd(strategy, -1, kInk, book, TQor::ColTransfInkOption::Default, 0, nullptr, nullptr,
                           nullptr);
  return TQor_ColTransfSave(strategy, "Printing with it", {}, true, false) == 0;
}

// ---- ink limitations ----

bool SaveLimitation(const Library& library, const char* name, int value) {
  // Made anew each time, so saving replaces the whole limitation and keeps nothing of the one
  // before.
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::SingleInks, {90, 100, 100, 100});
  TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::TotalInk, {static_cast<double>(value)});
  return TQorIL_InkLimitSave(limit, name) == 0;
}

int ReadLimitation(const Library& library, const char* name) {
  // The total is the first value of its step. It is saved from a whole number, so the cast back to
  // int loses nothing.
  std::vector<double> values;
  const auto limit = TQorIL_InkLimitDBNew(library, name);
  if (!limit || TQorIL_GetValues(limit, QorInkLimit::Step::TotalInk, values) != 0) return kNone;
  return static_cast<int>(values.front());
}

bool RemoveLimitation(const Library& library, const char* name) {
  return TQorIL_InkLimitRemove(library, name) == 0;
}

bool CopyLimitation(const Library& library, const char* name, const char* newName) {
  return TQorIL_InkLimitSave(TQorIL_InkLimitDBNew(library, name), newName) == 0;
}

// ---- curves ----

template <CurveType type>
bool SaveCurve(const Library& library, const char* name, int value) {
  try {
    // Makes the curve only when it is missing. Each kind has a call of its own for that, and a
    // reference is made from the identity curve. The number is then set as the annotation, in a
    // new curve and an old one alike.
    if (!TQor_CurveDoesExist(library, name, type)) {
      if (type == CurveType::DotGain) TQor_CurveDGCNew(library, name);
      if (type == CurveType::Strategy) TQor_CurveStrategyNew(library, name);
      if (type == CurveType::CalibrationSet) TQor_CurveCalvoraStratNew(library, name);
      if (type == CurveType::Reference) TQor_CurveSaveDGCAsDesiredCurve(library, "identity.dgc", name);
    }
    TQor_CurveSetAnnotation(library, name, type, std::to_string(value));
    TQor_CurveResourceSaveAs(library, name, type, "");
    return true;
  } catch (const TQor::CurveException&) {
    // The annotation has been changed in memory by now. Dropping the curve from the cache makes
    // later reads see the stored one again, which tests of refused edits rely on.
    TQor_CurveRemoveFromCache(library, name, type);
    return false;
  }
}

template <CurveType type>
int ReadCurve(const Library& library, const char* name) {
  if (!TQor_CurveDoesExist(library, name, type)) return kNone;
  std::string text;
  TQor_CurveGetAnnotation(library, name, type, text);
  return std::atoi(text.c_str());
}

template <CurveType type>
bool RemoveCurve(const Library& library, const char* name) {
  // Asked first, because the result says whether there was a curve to remove.
  const bool isThere = TQor_CurveDoesExist(library, name, type);
  if (isThere) TQor_RemoveCurve(library, name, type);
  return isThere;
}

template <CurveType type>
bool CopyCurve(const Library& library, const char* name, const char* newName) {
  // The call gives no result here, so success is seen from whether the new curve exists.
  TQor_CurveResourceSaveAs(library, name, type, newName);
  return TQor_CurveDoesExist(library, newName, type);
}

// Serves dot gain curves and curve strategies alike, as a strategy takes either as its default.
bool CorrectWith(const Library& library, const char* curve) {
  const auto strategy = NewStrategy(library, "crom_offs");
  return TQor_ColTransfSetDefaultDGC(strategy, curve) == 0 &&
         TQor_ColTransfSave(strategy, "Corrected with it", {}, true, false) == 0;
}

// Saves a dot gain curve that points to the reference. A failure comes as an exception and not as
// false.
bool AimAt(const Library& library, const char* reference) {
  constexpr const char* kAiming = "aiming.dgc";
  TQor_CurveDGCNew(library, kAiming);
  TQor_CurveDGCSetDesiredCurve(library, kAiming, reference);
  TQor_CurveResourceSaveAs(library, kAiming, CurveType::DotGain, "");
  return true;
}

// Puts the set into a node of a saved curve strategy. The buffer receives the text of that node.
bool HandOut(const Library& library, const char* set) {
  constexpr const char* kStrategy = "handing out.icpro";
  std::array<char, TQor::kCurveNodeTextSize> node{};
  TQor_CurveStrategyNew(library, kStrategy);
  TQor_CurveStrategySetCVCurveSetNode(library, kStrategy, "0", "", "", set, node.data());
  TQor_CurveResourceSaveAs(library, kStrategy, CurveType::Strategy, "");
  return true;
}

// Chooses the functions for one curve type at compile time, and pairs that type with the one the
// repository knows.
template <CurveType type>
constexpr Kind Curve(ColorObjectType shared, const char* name, bool (*use)(const Library&, const char*)) {
  return {shared, name, SaveCurve<type>, ReadCurve<type>, RemoveCurve<type>, CopyCurve<type>, use};
}

// The profile has to stay first, because a test below takes it by its index. The names hold
// spaces, quotes, a comma and a percent sign, so that each test also covers how names are turned
// into paths. A strategy and an ink limitation have nothing here that could need them.
constexpr Kind kKinds[] = {
    {ColorObjectType::Profile, "Press of the house", SaveProfile, ReadProfile, RemoveProfile, CopyProfile,
     PrintOn},
    {ColorObjectType::InkBook, "Brands", SaveBook, ReadBook, RemoveBook, CopyBook, PrintWithInk},
    {ColorObjectType::Strategy, "Day", SaveStrategy, ReadStrategy, RemoveStrategy, CopyStrategy, nullptr},
    Curve<CurveType::DotGain>(ColorObjectType::DotGainCurve, "Offset.dgc", CorrectWith),
    Curve<CurveType::Reference>(ColorObjectType::ReferenceCurve, "Target.dgc", AimAt),
    Curve<CurveType::Strategy>(ColorObjectType::CurveStrategy, "Inks.icpro", CorrectWith),
    Curve<CurveType::CalibrationSet>(ColorObjectType::CalvoraCurveSet, "Calibrated.calvset", HandOut),
    {ColorObjectType::InkLimitation, "Uncoated, \"300 %\"", SaveLimitation, ReadLimitation, RemoveLimitation,
     CopyLimitation, nullptr}};

// Three different numbers, so that a read tells which save has reached a site. Each of them has to
// be valid for every kind, as an ink coverage just as well as a text.
constexpr int kFirst = 310, kSecond = 320, kThird = 330;

class SharedKinds : public TwoSites {
 protected:
  SharedKinds() {
    // Keeps the log of the ink limitations out of the test's output until the destructor takes the
    // function away.
    TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  }
  ~SharedKinds() override { TQorIL_SetLogCallBacks(nullptr, nullptr); }

  // Does the step with each kind, whose object is new here.
  template <class Step>
  void WithEachKind(Step step) {
    // A failed ASSERT_TRUE here ends the loop and skips the remaining kinds. One inside a step
    // leaves only that step, and the next kind still gets its turn.
    for (const Kind& kind : kKinds) {
      SCOPED_TRACE(kind.name);
      ASSERT_TRUE(kind.save(here.Handle(), kind.name, kFirst));
      step(kind);
    }
  }

  // Whatever fails says why.
  template <class Result>
  static Result Told(const std::pair<Result, std::string>& answer) {
    // Any answer but success has to come with a message, so each call that goes through here
    // checks that as well.
    EXPECT_TRUE(answer.first == Result::Success || !answer.second.empty());
    return answer.first;
  }
  Site::Key KeyOf(const Kind& kind) const { return {kind.name, kind.type, cloud.north}; }
  auto Publish(const Site& site, const Kind& kind, const TQor_CloudProgress& progress = {}) const {
    return Told(TQor_PublishColorObjectToCloud(site.Handle(), KeyOf(kind), progress));
  }
  static auto PublishChanges(const Site& site, const Kind& kind, const TQor_CloudProgress& progress = {}) {
    return Told(TQor_PublishCloudColorObjectChanges(site.Handle(), kind.name, kind.type, progress));
  }
  // Makes the first copy at a site and is refused where there is one already. Update below is for
  // copies that exist.
  auto Fetch(const Site& site, const Kind& kind, const TQor_CloudProgress& progress = {}) const {
    return Told(TQor_DownloadColorObjectFromCloud(site.Handle(), KeyOf(kind), {}, progress));
  }
  static auto Update(const Site& site, const Kind& kind, const TQor_CloudProgress& progress = {},
                     const TQor::Cloud::TDownloadOptions& options = {}) {
    return Told(TQor_DownloadChangedCloudContent(site.Handle(), kind.name, kind.type, options, progress));
  }
  auto Remove(const Site& site, const Kind& kind, RemoveMode mode) const {
    return TQor_RemoveColorObjectFromCloud(site.Handle(), KeyOf(kind), {}, mode);
  }
  // Sets the right in the library only. The repository still decides for itself whether it takes a
  // publication.
  static bool AllowEdits(const Site& site, const Kind& kind) {
    return TQor_CachedCloudColorObjectSetHasEditRights(site.Handle(), kind.name, kind.type, true);
  }
  // An object that is only local has no account, so comparing the account tells the two apart.
  bool IsCopy(const Site& site, const Kind& kind) const {
    return TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(site.Handle(), kind.name, kind.type)
               .accountId == cloud.north.accountId;
  }
  static bool HasLocalChanges(const Site& site, const Kind& kind) {
    return TQor_CachedCloudColorObjectHasLocalChanges(site.Handle(), kind.name, kind.type);
  }
  static int Read(const Site& site, const Kind& kind) { return kind.read(site.Handle(), kind.name); }
  static bool Save(const Site& site, const Kind& kind, int value) {
    return kind.save(site.Handle(), kind.name, value);
  }
};

}  // namespace

// Sends an edit first from the copy to the original and then the other way, and uses an upper-case
// name now and then to show that case makes no difference to which object is meant.
TEST_F(SharedKinds, FollowEditsFromEitherSideAndKeepTheirNames) {
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    EXPECT_EQ(Publish(here, kind), PublishResult::AlreadyCloudObject);
    std::string name = kind.name;
    std::ranges::transform(name, name.begin(), [](char c) { return std::toupper(c); });
    Kind shouted = kind;
    // Points into the string above, which lives until the end of the step.
    shouted.name = name.c_str();
    ASSERT_EQ(Fetch(there, shouted), DownloadResult::Success);
    // The copy fetched under the upper-case name is found under the usual one, so no second object
    // was made.
    EXPECT_EQ(Fetch(there, kind), DownloadResult::LocalObjectExists);
    EXPECT_EQ(Read(there, kind), kFirst);

    // The copy edits first and sends kSecond, then the original sends kThird, so each side
    // publishes on top of what it has fetched from the other.
    for (const auto& [from, to, value] : {std::tuple(&there, &here, kSecond), {&here, &there, kThird}}) {
      EXPECT_TRUE(AllowEdits(*from, kind));
      EXPECT_TRUE(Save(*from, kind, value));
      EXPECT_TRUE(HasLocalChanges(*from, kind));
      // An edit that is not published yet is nothing new for the other site.
      EXPECT_EQ(Update(*to, kind), DownloadResult::UpToDate);
      EXPECT_EQ(PublishChanges(*from, shouted), PublishChangesResult::Success);
      EXPECT_FALSE(HasLocalChanges(*from, kind));
      EXPECT_FALSE(TQor_ColorObjectIsUpToDateWithCloud(to->Handle(), kind.name, kind.type));
      EXPECT_EQ(Update(*to, kind), DownloadResult::Success);
      EXPECT_EQ(Read(*to, kind), value);
      // Nothing has changed since.
      EXPECT_EQ(PublishChanges(*from, kind), PublishChangesResult::Success);
      EXPECT_EQ(Update(*to, kind), DownloadResult::UpToDate);
    }
    const auto listed = TQor_ListAllCloudColorObjects(here.Handle(), kind.type, {});
    ASSERT_EQ(listed.size(), 1u);
    // Listed once and in its first spelling, although it was also published to under the
    // upper-case name.
    EXPECT_EQ(listed.front().info->name, kind.name);
  });
}

// Made there by chance, or got in an archive.
TEST_F(SharedKinds, TakeThePlaceOfWhatTheLibraryHasAlikeOrGivesUp) {
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    // Calls the function itself and not Fetch, because the message is looked at too.
    const auto fetch = [&](const TQor::Cloud::TDownloadOptions& options = {}) {
      return TQor_DownloadColorObjectFromCloud(there.Handle(), KeyOf(kind), options, {});
    };
    // The other library now has an object of that name with another content, and it is no copy of
    // the shared one.
    ASSERT_TRUE(Save(there, kind, kSecond));
    const auto [refused, reason] = fetch();
    EXPECT_EQ(refused, DownloadResult::LocalObjectExists);
    // The refusal has to tell the way out, which is the option used next.
    EXPECT_NE(reason.find("let the repository's take its place"), reason.npos) << reason;
    EXPECT_EQ(Read(there, kind), kSecond);
    EXPECT_FALSE(IsCopy(there, kind));
    TQor::Cloud::TDownloadOptions replacing;
    replacing.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
    const auto [replaced, failure] = fetch(replacing);
    EXPECT_EQ(replaced, DownloadResult::Success) << failure;
    EXPECT_EQ(Read(there, kind), kFirst);
    EXPECT_TRUE(IsCopy(there, kind));

    EXPECT_TRUE(kind.remove(there.Handle(), kind.name));
    // This time the content equals the published one. Nothing would be lost, so the object becomes
    // a copy without a decision.
    ASSERT_TRUE(Save(there, kind, kFirst));
    const auto [taken, why] = fetch();
    EXPECT_EQ(taken, DownloadResult::Success) << why;
    EXPECT_TRUE(IsCopy(there, kind));
    // Shows that an object taken over like this follows later changes as a downloaded one does.
    EXPECT_TRUE(Save(here, kind, kSecond));
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success);
    EXPECT_EQ(Update(there, kind), DownloadResult::Success);
    EXPECT_EQ(Read(there, kind), kSecond);
  });
}

// A copy refuses edits until the host allows them. When both sides have edited, the later one
// cannot publish, and its edit stays until the host gives it up.
TEST_F(SharedKinds, AreEditedByThoseWhoMayAndOneAtATime) {
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_EQ(Fetch(there, kind), DownloadResult::Success);
    // Empties the messages, so that those read below come from the refused save.
    TQor_TakeMessages();
    EXPECT_FALSE(Save(there, kind, kSecond));
    const std::string messages = TQor_TakeMessages();
    // The message names the calls with which a host can ask for the right and grant it.
    for (const char* const call :
         {"TQor_HaveEditRightsForCloudColorObjects", "TQor_CachedCloudColorObjectSetHasEditRights"})
      EXPECT_NE(messages.find(call), messages.npos) << messages;
    EXPECT_EQ(Read(there, kind), kFirst);
    EXPECT_FALSE(HasLocalChanges(there, kind));
    EXPECT_TRUE(AllowEdits(there, kind));
    EXPECT_TRUE(Save(there, kind, kSecond));

    EXPECT_TRUE(Save(here, kind, kThird));
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success);
    EXPECT_EQ(PublishChanges(there, kind), PublishChangesResult::NotUpToDate);
    // Without a decision the update fails and leaves the local edit alone.
    EXPECT_EQ(Update(there, kind), DownloadResult::LocalStoreFailed);
    EXPECT_EQ(Read(there, kind), kSecond);
    // The host decides what becomes of the edit.
    for (const auto decision : {TQor::ReferencedObjectConflictResolution::KeepLocal,
                                TQor::ReferencedObjectConflictResolution::UseCloud}) {
      EXPECT_TRUE(HasLocalChanges(there, kind));
      int asked = 0;
      TQor::Cloud::TDownloadOptions options;
      options.decideConflictResolutions = [&](auto& resolutions) {
        // Decides only for the object itself and counts how often it comes up, which has to be
        // once.
        for (auto& [info, resolution] : resolutions)
          if (info.qorName == kind.name) resolution = decision, ++asked;
        return true;
      };
      const bool isGivenUp = decision == TQor::ReferencedObjectConflictResolution::UseCloud;
      EXPECT_EQ(Update(there, kind, {}, options),
                isGivenUp ? DownloadResult::Success : DownloadResult::LocalStoreFailed);
      EXPECT_EQ(asked, 1);
      EXPECT_EQ(Read(there, kind), isGivenUp ? kThird : kSecond);
    }
    EXPECT_FALSE(HasLocalChanges(there, kind));
  });
}

TEST_F(SharedKinds, AreRefusedFromThoseWhoOnlyRead) {
  // Opens the same library as the second site, but for a person who may only read.
  const Site reader(cloud, cloud.northPeople[::Cloud::Role::ReadOnly], thereTree.root);
  WithEachKind([&](const Kind& kind) {
    // Local objects are free to edit, as the role only matters to the repository.
    EXPECT_TRUE(Save(reader, kind, kSecond));
    const auto [result, reason] = TQor_PublishColorObjectToCloud(reader.Handle(), KeyOf(kind), {});
    EXPECT_EQ(result, PublishResult::NotAuthorized);
    EXPECT_NE(reason.find(kind.name), reason.npos) << reason;
    EXPECT_FALSE(IsCopy(reader, kind));
    EXPECT_TRUE(kind.remove(reader.Handle(), kind.name));
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_EQ(Fetch(reader, kind), DownloadResult::Success);
    // The right granted in the library allows the edit here, but the repository still refuses it,
    // and the next check shows that nothing has arrived there.
    EXPECT_TRUE(AllowEdits(reader, kind) && Save(reader, kind, kSecond));
    EXPECT_EQ(PublishChanges(reader, kind), PublishChangesResult::Forbidden);
    EXPECT_EQ(Update(here, kind), DownloadResult::UpToDate);
  });
}

TEST_F(SharedKinds, GetIntoALibraryThatHasNothingYet) {
  const TemporaryFolder tree;
  const fs::path& installed = EmptyLibrary();  // its curves lie beside it
  // Copies the folder above the library, so that the curves beside it come along and the test
  // writes to a copy of its own.
  fs::copy(installed.parent_path(), tree.Path(), fs::copy_options::recursive);
  const Site newcomer(cloud, cloud.traveller, tree.Path() / installed.filename());
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    EXPECT_EQ(Fetch(newcomer, kind), DownloadResult::Success);
    EXPECT_EQ(Read(newcomer, kind), kFirst);
  });
}

TEST_F(SharedKinds, StayWhereTheyAreUsedWhenTheyLeaveTheRepository) {
  WithEachKind([&](const Kind& kind) {
    using enum RemoveMode;
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    // 7 stands for no mode, so the call has to be turned down before it does anything.
    EXPECT_EQ(Remove(here, kind, static_cast<RemoveMode>(7)), DeleteResult::Error);
    // The precondition does not match the stored object. The two checks that follow show that
    // neither the copy nor the object in the repository was touched.
    EXPECT_EQ(TQor_RemoveColorObjectFromCloud(here.Handle(), KeyOf(kind), "another", RemoveLocalCopy),
              DeleteResult::PreconditionFailed);
    EXPECT_TRUE(IsCopy(here, kind));
    EXPECT_EQ(Update(here, kind), DownloadResult::UpToDate);

    // From here on the object is local again with its value kept, so steps that need a shared
    // object say that there is none.
    EXPECT_EQ(Remove(here, kind, KeepLocalCopy), DeleteResult::Success);
    EXPECT_FALSE(IsCopy(here, kind));
    EXPECT_EQ(Read(here, kind), kFirst);
    EXPECT_EQ(Remove(here, kind, RemoveLocalCopy), DeleteResult::NotFound);
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::NotCloudObject);
    EXPECT_EQ(Update(here, kind), DownloadResult::NotCloudObject);
    EXPECT_EQ(Publish(here, kind), PublishResult::Success);
    // Now the local object goes too, and each call then has to tell whether it misses the object
    // in the library or in the repository.
    EXPECT_EQ(Remove(here, kind, RemoveLocalCopy), DeleteResult::Success);
    EXPECT_EQ(Read(here, kind), kNone);
    EXPECT_EQ(Publish(here, kind), PublishResult::LocalObjectNotFound);
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::LocalObjectNotFound);
    EXPECT_EQ(Update(here, kind), DownloadResult::LocalObjectNotFound);
    EXPECT_EQ(Fetch(here, kind), DownloadResult::NotFound);

    // What follows needs something that uses the object, which not every kind has.
    if (!kind.use) return;
    EXPECT_TRUE(Save(here, kind, kSecond));
    EXPECT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_TRUE(kind.use(here.Handle(), kind.name));
    // The local object is needed, so it stays with its value, but it is no copy any more.
    EXPECT_EQ(Remove(here, kind, RemoveLocalCopy), DeleteResult::LocalRemoveFailed);
    EXPECT_FALSE(IsCopy(here, kind));
    EXPECT_EQ(Read(here, kind), kSecond);
  });
}

TEST_F(SharedKinds, GoOnAsLocalObjectsWhenOthersRemoveThem) {
  using enum RemoveMode;
  // Different ways for the other site to notice, or not to notice, that the object is gone. After
  // each of them its own edit has to be there still and has to be publishable as a new object.
  const std::function<void(const Kind& kind)> steps[] = {
      [&](const Kind& kind) { EXPECT_EQ(Update(there, kind), DownloadResult::NotFound); },
      [&](const Kind& kind) {
        EXPECT_EQ(PublishChanges(there, kind), PublishChangesResult::CloudObjectNotFound);
      },
      [&](const Kind& kind) { EXPECT_EQ(Remove(there, kind, KeepLocalCopy), DeleteResult::Success); },
      [&](const Kind& kind) {  // who has made another one of that name
        EXPECT_TRUE(Save(here, kind, kThird));
        EXPECT_EQ(Publish(here, kind), PublishResult::Success);
        // The name is the same but the object is another one, and there is a local edit. So the
        // site neither takes it over nor publishes over it.
        EXPECT_EQ(Update(there, kind), DownloadResult::CloudIdMismatch);
        EXPECT_EQ(Publish(there, kind), PublishResult::CloudObjectExists);
        // Frees the name again, so that the publication after the step can succeed.
        EXPECT_EQ(Remove(here, kind, RemoveLocalCopy), DeleteResult::Success);
      },
      [](const Kind&) {}};
  WithEachKind([&](const Kind& kind) {
    for (std::size_t step = 0; step < std::size(steps); ++step) {
      SCOPED_TRACE(step);
      EXPECT_TRUE(Save(here, kind, kFirst));
      ASSERT_EQ(Publish(here, kind), PublishResult::Success);
      ASSERT_EQ(Fetch(there, kind), DownloadResult::Success);
      EXPECT_TRUE(AllowEdits(there, kind) && Save(there, kind, kSecond));
      EXPECT_EQ(Remove(here, kind, RemoveLocalCopy), DeleteResult::Success);
      steps[step](kind);
      EXPECT_EQ(Read(there, kind), kSecond);
      EXPECT_EQ(Publish(there, kind), PublishResult::Success);
      // Leaves neither site nor the repository with the object, so that the next step starts like
      // the first.
      EXPECT_EQ(Remove(there, kind, RemoveLocalCopy), DeleteResult::Success);
    }
  });
}

// The counterpart of the test above: without an edit of its own, a copy simply takes over the new
// object of its name.
TEST_F(SharedKinds, FollowAnotherObjectOfTheirNameWhenNothingIsLost) {
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_EQ(Fetch(there, kind), DownloadResult::Success);
    // Ends the first object in the repository, so the publication below makes a different one
    // under the same name.
    EXPECT_EQ(Remove(here, kind, RemoveMode::KeepLocalCopy), DeleteResult::Success);
    EXPECT_TRUE(Save(here, kind, kSecond));
    EXPECT_EQ(Publish(here, kind), PublishResult::Success);
    EXPECT_EQ(Update(there, kind), DownloadResult::Success);
    EXPECT_EQ(Read(there, kind), kSecond);
    EXPECT_EQ(Update(there, kind), DownloadResult::UpToDate);
  });
}

TEST_F(SharedKinds, StayCopiesOfWhatTheUserMayNotSeeAnyMore) {
  const auto repository =
      cloud.As(cloud.northPeople[::Cloud::Role::SuperUsers]).GetRepoAPI(cloud.north.repositoryId);
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_EQ(Fetch(there, kind), DownloadResult::Success);
    const auto path = ColorObjectPath(kind.name, kind.type);
    // Only somebody else may read the object now, so the user of the second site cannot see it any
    // longer.
    EXPECT_EQ((*repository.SetACL(path, {{"somebody", "allow-read"}}))().status(), 200);
    EXPECT_EQ(Update(there, kind), DownloadResult::NotFound);
    // The answer is the same as for a removed object, yet the copy stays a copy, as the object
    // itself still exists.
    EXPECT_TRUE(IsCopy(there, kind));
  });
}

TEST_F(SharedKinds, AreNewObjectsUnderAnotherName) {
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_EQ(Fetch(there, kind), DownloadResult::Success);
    // The renamed kind points into this string, so it has to live until the end of the step.
    const std::string newName = std::string("New ") + kind.name;
    Kind renamed = kind;
    renamed.name = newName.c_str();
    ASSERT_TRUE(AllowEdits(there, kind) && kind.copy(there.Handle(), kind.name, renamed.name));
    EXPECT_TRUE(kind.remove(there.Handle(), kind.name));
    // The copy under the new name has no tie to the repository, so it can be edited and published
    // as an object of its own.
    EXPECT_FALSE(IsCopy(there, renamed));
    EXPECT_EQ(Read(there, renamed), kFirst);

    EXPECT_TRUE(Save(there, renamed, kSecond));
    EXPECT_EQ(Publish(there, renamed), PublishResult::Success);
    EXPECT_EQ(Fetch(here, renamed), DownloadResult::Success);
    EXPECT_EQ(Read(here, renamed), kSecond);
    // Only the local copy of the old name was removed, so the object can be fetched again with its
    // first content.
    EXPECT_EQ(Fetch(there, kind), DownloadResult::Success);
    EXPECT_EQ(Read(there, kind), kFirst);
  });
}

// Drops the answer to each request of a publication in turn. The publisher's view then has to
// match what the other site can fetch.
TEST_F(SharedKinds, ArePublishedWholeOrNotAtAllWhenAnAnswerIsLost) {
  WithEachKind([&](const Kind& kind) {
    // The bound follows the count of each round. The last round lies one beyond the last request,
    // so there the publication goes through undisturbed.
    for (int number = 1, requests = 1; number <= requests + 1; ++number) {
      SCOPED_TRACE(number);
      {
        const CloudAccident accident(number, CloudAccident::Kind::unanswered);
        Publish(here, kind);
        requests = accident.CountRequests();
      }
      const bool isThere = Fetch(there, kind) == DownloadResult::Success;
      EXPECT_EQ(isThere, IsCopy(here, kind));
      EXPECT_EQ(Read(there, kind), isThere ? kFirst : kNone);
      // The state found above decides the answer: a publication that did arrive is known as such,
      // and one that did not can simply be repeated.
      EXPECT_EQ(Publish(here, kind), isThere ? PublishResult::AlreadyCloudObject : PublishResult::Success);
      EXPECT_EQ(Remove(here, kind, RemoveMode::KeepLocalCopy), DeleteResult::Success);
      // Together with the removal above this takes everything back to a local object here and none
      // there. There is a copy to remove only if the download had succeeded.
      EXPECT_EQ(kind.remove(there.Handle(), kind.name), isThere);
    }
  });
}

TEST_F(SharedKinds, ArePublishedByOneOfTwoPrograms) {
  WithEachKind([&](const Kind& kind) {
    // A second program on the same library, signed in as another person.
    const Site beside(cloud, cloud.northPeople[::Cloud::Role::SuperUsers], hereTree.root);
    auto other = std::async(std::launch::async, [&] { return Publish(beside, kind); });
    // A set holds equal results once. Only one success and one AlreadyCloudObject give the
    // expected pair, while two successes would leave a single element.
    const std::set results{Publish(here, kind), other.get()};
    EXPECT_EQ(results, (std::set{PublishResult::Success, PublishResult::AlreadyCloudObject}));
    for (const Site* site : {&std::as_const(here), &beside}) {
      EXPECT_TRUE(IsCopy(*site, kind));
      EXPECT_FALSE(HasLocalChanges(*site, kind));
    }
  });
}

TEST_F(SharedKinds, TellWhyTheyCannotBeStored) {
  const auto tell = [&](const Kind& kind, bool isNew) {
    // Lasts only for this call, so the steps after it can store again.
    const FullDisk disk;
    const auto [result, message] =
        isNew ? TQor_DownloadColorObjectFromCloud(there.Handle(), KeyOf(kind), {}, {})
              : TQor_DownloadChangedCloudContent(there.Handle(), kind.name, kind.type, {}, {});
    EXPECT_NE(result, DownloadResult::Success);
    // The text of the system error has to reach the host. EFBIG is what a write reports when a
    // file would grow beyond what is allowed.
    EXPECT_NE(message.find(std::strerror(EFBIG)), std::string::npos) << message;
  };
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    tell(kind, true);
    EXPECT_EQ(Fetch(there, kind), DownloadResult::Success);
    EXPECT_TRUE(Save(here, kind, kSecond));
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success);
    tell(kind, false);
    // The failed update has left the old copy readable, and the one that follows works as if
    // nothing had happened.
    EXPECT_EQ(Read(there, kind), kFirst);
    EXPECT_EQ(Update(there, kind), DownloadResult::Success);
    EXPECT_EQ(Read(there, kind), kSecond);
  });
}

// As when a backup of the day before has taken its place.
TEST_F(SharedKinds, ArePublishedAgainWhereTheRepositoryHasGoneBack) {
  // The test copies the repository as a folder, which is possible only when it is kept as one.
  if (fs::is_empty(cloud.Folder())) GTEST_SKIP() << "The repository is no folder";
  // All kinds are shared before the one backup is taken, so it holds each of them with kFirst.
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_EQ(Fetch(there, kind), DownloadResult::Success);
  });
  const TemporaryFolder backup;
  fs::copy(cloud.Folder(), backup.Path(), fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  for (const Kind& kind : kKinds) {
    EXPECT_TRUE(Save(here, kind, kSecond));
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success);
    EXPECT_EQ(Update(there, kind), DownloadResult::Success);
  }
  const std::string domain = Ostrel::ToUTF8String(backup.Path());
  // Both sites now talk to the backup, which knows nothing of kSecond, though both copies have it
  // already.
  here.Library().SetSessionCredentials({domain, cloud.northPeople[Cloud::Role::Users].token});
  there.Library().SetSessionCredentials({domain, cloud.traveller.token});
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    EXPECT_FALSE(TQor_ColorObjectIsUpToDateWithCloud(here.Handle(), kind.name, kind.type));
    // The publisher may not simply send its state to a repository that differs from what it knew.
    // It has to update first, and that keeps its newer content.
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::NotUpToDate);
    EXPECT_EQ(Update(there, kind), DownloadResult::LocalStoreFailed) << "who may not publish it";
    EXPECT_TRUE(AllowEdits(here, kind));
    EXPECT_EQ(Update(here, kind), DownloadResult::Success);
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success);
    // Left unchecked, since the state after it is what counts: this site has to agree with the
    // repository again and still read kSecond.
    Update(there, kind);
    EXPECT_TRUE(TQor_ColorObjectIsUpToDateWithCloud(there.Handle(), kind.name, kind.type));
    EXPECT_EQ(Read(here, kind), kSecond);
    EXPECT_EQ(Read(there, kind), kSecond);
  }
}

TEST_F(SharedKinds, AreFoundByProgramsThatWereOpenBefore) {
  // Both are opened before anything is shared, so they have to notice what the programs beside
  // them store later.
  const Site besideHere(cloud, cloud.northPeople[::Cloud::Role::Users], hereTree.root);
  const Site besideThere(cloud, cloud.traveller, thereTree.root);
  WithEachKind([&](const Kind& kind) {
    EXPECT_EQ(Publish(besideHere, kind), PublishResult::Success);
    EXPECT_EQ(Fetch(there, kind), DownloadResult::Success);
    EXPECT_EQ(Fetch(besideThere, kind), DownloadResult::LocalObjectExists);
    EXPECT_EQ(Update(besideThere, kind), DownloadResult::UpToDate);
  });
}

// Kills a program at a random moment of each step. What it leaves behind has to be usable by the
// next program, whether or not the step had finished.
TEST_F(SharedKinds, GetThereThoughProgramsAreKilled) {
  // Each run kills at other moments, so the moment is written with each failure.
  std::mt19937 random(std::random_device{}());
  const auto killAtSomeMoment = [&](const auto& step) {
    const std::chrono::microseconds moment(std::uniform_int_distribution(0, 20'000)(random));
    // The child works on a copy of this process's memory, so nothing it learns gets back here.
    // Only what it stored in the library and the repository remains.
    const pid_t program = fork();
    if (program == 0) {
      step();
      // Ends the child at once, without running the cleanup of the test program a second time.
      _exit(0);
    }
    std::this_thread::sleep_for(moment);
    // The child may have finished already. Until waitpid it still holds its number, so the signal
    // cannot reach another process.
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    return moment.count();
  };
  WithEachKind([&](const Kind& kind) {
    auto moment = killAtSomeMoment([&] { Publish(here, kind); });
    // Opened anew, because this process still has the state from before the child's work.
    here.Open();
    // Killed early, the object is still local and has to be publishable. Killed late, it is a copy
    // already.
    if (!IsCopy(here, kind)) {
      EXPECT_EQ(Publish(here, kind), PublishResult::Success) << moment;
    }
    moment = killAtSomeMoment([&] { Fetch(there, kind); });
    there.Open();
    // Either nothing of the object is there and it can be fetched, or it is a full copy, as the
    // next two checks require.
    if (Read(there, kind) == kNone) {
      EXPECT_EQ(Fetch(there, kind), DownloadResult::Success) << moment;
    }
    EXPECT_TRUE(IsCopy(there, kind)) << moment;
    EXPECT_FALSE(HasLocalChanges(there, kind)) << moment;

    EXPECT_TRUE(AllowEdits(here, kind) && Save(here, kind, kSecond));
    moment = killAtSomeMoment([&] { PublishChanges(here, kind); });
    here.Open();
    // Has to succeed both when the killed program had sent the edit and when it had not.
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success) << moment;
    moment = killAtSomeMoment([&] { Update(there, kind); });
    there.Open();
    const auto updated = Update(there, kind);
    EXPECT_TRUE(updated == DownloadResult::Success || updated == DownloadResult::UpToDate) << moment;
    EXPECT_EQ(Read(there, kind), kSecond) << moment;
  });
}

// Shared presses have a folder of their own.
TEST_F(SharedKinds, AreSavedThoughAKilledProgramHasLeftAPressInBothItsPlaces) {
  // Relies on the profile being the first in the table.
  const Kind& press = kKinds[0];
  ASSERT_TRUE(Save(here, press, kFirst));
  const TemporaryFolder before;
  const auto copy = [&](const fs::path& from, const fs::path& to) {
    for (const char* const folder : {"cmn", "cloudproc/cloudmetadata"})
      if (fs::exists(from / folder)) {
        fs::create_directories(to / folder);
        fs::copy(from / folder, to / folder,
                 fs::copy_options::recursive | fs::copy_options::overwrite_existing);
      }
  };
  {
    // Copies the folders at every request of the publication, so the copy ends up with the state
    // at the last one, before the publisher has finished its own part.
    const ::Cloud::Testing::ScriptGuard untilItIsThere([&](const auto&) {
      copy(hereTree.root / "w", before.Path());
      return std::optional<::Cloud::Testing::Refusal>();
    });
    ASSERT_EQ(Publish(here, press), PublishResult::Success);
  }
  // Copies over the published state without removing anything. So the files from before the press
  // moved and those from after it lie side by side, as if the program had been killed in between.
  copy(before.Path(), hereTree.root / "w");
  here.Open();
  // The repository has the press already, but this program finds it in both places and has to end
  // up with a single shared one.
  EXPECT_EQ(Publish(here, press), PublishResult::Success);
  EXPECT_TRUE(Save(here, press, kSecond));
  EXPECT_EQ(Read(here, press), kSecond);
  EXPECT_EQ(PublishChanges(here, press), PublishChangesResult::Success);
  EXPECT_EQ(Fetch(there, press), DownloadResult::Success);
  EXPECT_EQ(Read(there, press), kSecond);
}

// An unreachable repository must not look like one that lacks the object, or a host might drop its
// copy. The edit has to survive as well.
TEST_F(SharedKinds, TellThatTheRepositoryIsOutOfReach) {
  WithEachKind([&](const Kind& kind) {
    ASSERT_EQ(Publish(here, kind), PublishResult::Success);
    ASSERT_TRUE(Save(here, kind, kSecond));
    const TQorVanuCloudConnectionManager session(here.Handle());
    // First a repository that does not answer, then the right one with a token that it does not
    // accept. Both have to give the same results.
    for (const auto& [domain, token] :
         {std::pair<std::string, std::string>("https://127.0.0.1:1", "token"), {cloud.Domain(), "expired"}}) {
      SCOPED_TRACE(domain);
      session.SetSessionCredentials(domain, token);
      // Granted again after each change of the session, so that the failures below come from the
      // repository and not from a missing right.
      EXPECT_TRUE(AllowEdits(here, kind));
      EXPECT_EQ(Update(here, kind), DownloadResult::RequestFailed);
      EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::RepositoryFailed);
      // No library has this object, so the answer has to come from the repository, and
      // RequestFailed shows that silence is not taken for absence.
      const Site::Key other{"Other.dgc", kind.type, cloud.north};
      EXPECT_EQ(TQor_DownloadColorObjectFromCloud(here.Handle(), other, {}, {}).first,
                DownloadResult::RequestFailed);
      EXPECT_NE(Remove(here, kind, RemoveMode::RemoveLocalCopy), DeleteResult::NotFound);
      EXPECT_TRUE(HasLocalChanges(here, kind));
      EXPECT_EQ(Read(here, kind), kSecond);
    }
    session.SetSessionCredentials(cloud.Domain(), cloud.northPeople[::Cloud::Role::Users].token);
    EXPECT_TRUE(AllowEdits(here, kind));
    // Once signed in properly again, the edit that was kept through all the failures can be sent.
    EXPECT_EQ(PublishChanges(here, kind), PublishChangesResult::Success);
  });
}

// Reads from the library in a thread of its own at every request and progress call. If an
// operation held a lock on the library meanwhile, the read would not finish in time.
TEST_F(SharedKinds, AreSentAndFetchedWhileOthersUseTheLibrary) {
  // What a host shows meanwhile, from the thread that owns its window.
  Library library;
  std::vector<std::future<void>> shown;
  const auto show = [&](const std::string& where) {
    // The future is kept in the vector, because the destructor of one made by std::async waits for
    // its thread. A read that hangs is then reported after ten seconds and does not block right
    // here.
    shown.push_back(std::async(std::launch::async, [library] {
      TQor_ProcDBNew(library, "crom_offs");
      TIDB_GetInk(library, "process", "Cyan");
      TQor_ColTransfDBNew(library, "Day");
      TQor_CurveDoesExist(library, "identity.dgc", CurveType::DotGain);
    }));
    EXPECT_EQ(shown.back().wait_for(std::chrono::seconds(10)), std::future_status::ready) << where;
    return false;
  };
  const auto showAt = [&](int percent) { return show(std::to_string(percent) + " %"); };
  const ::Cloud::Testing::ScriptGuard asked(
      [&](const ::Cloud::Testing::Exchange& exchange) -> std::optional<::Cloud::Testing::Refusal> {
        // Only whole requests count, and only before they are carried out, so each one is shown
        // once.
        if (library && !exchange.child && !exchange.done) show(exchange.operation);
        return std::nullopt;
      });
  WithEachKind([&](const Kind& kind) {
    // Set before each step to the site that is about to work, as the script cannot tell whose
    // request it sees.
    library = here.Handle();
    EXPECT_EQ(Publish(here, kind, showAt), PublishResult::Success);
    EXPECT_TRUE(Save(here, kind, kSecond));
    EXPECT_EQ(PublishChanges(here, kind, showAt), PublishChangesResult::Success);
    library = there.Handle();
    EXPECT_EQ(Fetch(there, kind, showAt), DownloadResult::Success);
    library = here.Handle();
    EXPECT_TRUE(Save(here, kind, kThird));
    EXPECT_EQ(PublishChanges(here, kind, showAt), PublishChangesResult::Success);
    library = there.Handle();
    EXPECT_EQ(Update(there, kind, showAt), DownloadResult::Success);
    EXPECT_EQ(Remove(there, kind, RemoveMode::RemoveLocalCopy), DeleteResult::Success);
    library.reset();
  });
}
