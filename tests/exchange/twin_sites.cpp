/*
 * Plays hosts at three libraries that share colours through one repository, and looks for a
 * strategy that prints differently at two of them although neither was told why. World rolls an
 * operation for each number, carries it out at a site and writes down what happened. At times, and
 * at the end of a run without a difference, the sites meet and their prints are compared. What
 * answers name is kept in told of a site and excuses a difference; Differ records one that nothing
 * excuses. Shorten repeats a run with fewer operations to find a short road to a difference.
 */
#include "exchange/twin_sites.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <numeric>
#include <optional>
#include <random>
#include <set>
#include <stdexcept>
#include <utility>

#include "exchange/twin_site.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "support/cloud.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/black_presets.h"
#include "tqor/cloud_exchange.h"
#include "tqor/curves.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_records.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

using namespace Twins;

namespace {

// ---- what hosts do ----

class World {
 public:
  // The sites come first, since Begin fills the first one and lets the second one fetch. The roll
  // for the role of C comes from the seed alone, before an operation sets the dice anew.
  explicit World(unsigned seed) : seed_(seed) {
    for (const char name : {'A', 'B', 'C'}) sites_.push_back(MakeSite(name));
    Begin();
  }

  // Fresh dice for each operation: with seed 2, operation 5 rolls from 2000011 whether or not
  // operation 4 was carried out. This lets Shorten leave some out without changing the rolls of
  // the rest, though the state of the sites can still change what an operation does.
  void Do(int number) {
    dice_ = Dice(seed_ * 1'000'003U + static_cast<unsigned>(number));
    Site& site = AnySite();
    // The limits add up, so the share of a kind is its distance from the limit before it: 20 of
    // 100 rolls change an ink, 14 make a press (27 to 40), and the last 7, from 93 on, let the
    // sites meet.
    const int choice = dice_.Below(100);
    if (choice < 20) return ChangeInk(site);
    if (choice < 24) return RenameInk(site);
    if (choice < 27) return RemoveInk(site);
    if (choice < 41) return MakePress(site);
    if (choice < 48) return MakeCurve(site);
    if (choice < 50) return MakeLimits(site);
    if (choice < 67) return MakeStrategy(site);
    if (choice < 69) return CopyThing(site);
    if (choice < 72) return RemoveThing(site);
    if (choice < 76) return SendArchive(site);
    if (choice < 78) return SendPress(site);
    if (choice < 80) return Reopen(site);
    if (choice < 81) return BeginAnew(site);
    if (choice < 82) return HideShared(site);
    if (choice < 83) return RemoveShared(site);
    if (choice < 90) return PublishOne(site);
    if (choice < 93) return FetchOne(site);
    Meet();
  }

  // All publish, all fetch, and all print.
  void Meet() {
    Tell("they meet");
    constexpr int kRounds = 2;  // who was not up to date publishes then
    for (int round = 0; round < kRounds; ++round) {
      // Nobody fetches in a round until the last site has published, so that the first to fetch
      // gets the changes of the last one too.
      for (const auto& site : sites_)
        for (const Thing& thing : kThings) Publish(*site, thing);
      // Strategies are fetched even by a site that lacks them and bring along what they need.
      // Other things are merely brought up to date where there is a copy.
      for (const auto& site : sites_)
        for (const Thing& thing : kThings)
          if (thing.type == ColorObjectType::Strategy || site->HasCopy(thing)) Fetch(*site, thing);
    }
    Compare();
  }

  TwinSites::Run run;

 private:
  // The first site has all things and has published them; the second one has the strategies with what they
  // need.
  void Begin() {
    // The order follows the needs: the book before the press made of its inks, the norm before the
    // curve that aims at it, presses and curve before the strategies.
    Site& site = *sites_.front();
    TIDB_CreateInkBook(site.library, kBook, nullptr, 1, 5, 5);
    for (const char* const ink : kInks) {
      // Ruby gets Lab 50 50 30, Leaf 50 -50 30 and Slate 50 50 -30. The comparison is one of
      // pointers, which works because the loop runs over kInks itself.
      const std::array lab{50.0, ink == kInks[1] ? -50.0 : 50.0, ink == kInks[2] ? -30.0 : 30.0};
      TIDB_AddInk(site.library, kBook, -1, 0, 0, TIDB_GetColorInk(site.library, "lab", lab.data()), ink);
    }
    TIDB_SaveBook(site.library, kBook);
    SaveNorm(site, 60);
    SaveCurve(site, 70, true);
    SaveLimits(site, 300);
    const std::vector<Ink> inks{TIDB_GetInk(site.library, kBook, kInks[0]),
                                TIDB_GetInk(site.library, kBook, kInks[1])};
    // The number after the inks is the place of Black among them: -1 here, where there is none,
    // and 1 for the source below.
    TQor_ProcSave(TQor_ProcNew(site.library, inks, -1, kPresses[0], nullptr, 0, nullptr, true), kPresses[0]);
    Tell(site, "makes presses", TQor_ProcSave(SmallPresses::Profile(site.library, 1), kPresses[1]));
    const std::vector<Ink> page{TIDB_GetInk(site.library, "process", "Cyan"),
                                TIDB_GetInk(site.library, "process", "Black")};
    TQor_ProcSave(TQor_ProcNew(site.library, page, 1, kSource, nullptr, 0, nullptr, true), kSource);
    for (const int i : {0, 1}) {
      const Strategy strategy =
          TQor_ColTransfNew(site.library, TQor::ColTransfType::Classic, kProduct, kSource, kPresses[i], {});
      // Labels alone gets the curve here, so at the beginning one strategy depends on curve and
      // norm and the other does not.
      if (i == 1) TQor_ColTransfSetDefaultDGC(strategy, kCurve);
      TQor_ColTransfSave(strategy, kStrategies[i]);
    }
    for (const Thing& thing : kThings) Publish(site, thing);
    for (const Thing& thing : kThings)
      if (thing.type == ColorObjectType::Strategy) Fetch(*sites_[1], thing);
  }

  // The last site can belong to somebody who may only read.
  std::unique_ptr<Site> MakeSite(char name) {
    // The dice are rolled for C alone. BeginAnew comes here too, so C can have another role after
    // it.
    const bool reads = name == 'C' && dice_.Is(40);
    if (reads) Tell("C may only read");
    return std::make_unique<Site>(name, cloud_, reads ? Cloud::Role::ReadOnly : Cloud::Role::Users);
  }
  Site& AnySite() { return *sites_[dice_.Below(static_cast<int>(sites_.size()))]; }
  void Tell(const std::string& text) { run.road.push_back(text); }
  void Changed(Site& site, const char* name, const std::string& text, int status) {
    // A successful change makes a thing that had merely come along the site's own, and Publish no
    // longer passes over it. After a failure the mark stays.
    if (status == 0) site.came.erase(name);
    Tell(site, text, status);
  }
  void Tell(const Site& site, const std::string& text, int status = 0) {
    // Takes the messages even if the status is 0, so that they are not blamed on a later failure.
    // Just the first line is kept; without a line break find gives npos, and min leaves the whole
    // text.
    std::string reason = TQor_TakeMessages();
    reason.resize(std::min(reason.find('\n'), reason.size()));
    Tell(std::string(1, site.name) + ": " + text +
         (status == 0 ? "" : " (" + std::to_string(status) + (reason.empty() ? "" : " " + reason) + ")"));
  }

  // ---- inks and their books ----

  // Who lacks a shared thing mostly fetches it before he changes anything.
  void Prepare(Site& site, const char* name) {
    // Compares pointers, so the name has to be one of the constants from twin_site.h. The older
    // book is not in kThings, so nothing is fetched for it. The dice come first in the condition
    // below and are rolled in any case, so that later rolls do not depend on what the site has.
    const auto thing = std::ranges::find_if(kThings, [&](const Thing& one) { return one.name == name; });
    if (dice_.Is(85) && thing != std::end(kThings) && !site.Has(*thing)) Fetch(site, *thing);
  }
  const char* AnyBook(Site& site) {
    // One call in five takes the older book, which gives strategies and presses inks that the
    // shared book does not have. A book that is still lacking after Prepare is created without
    // inks.
    const char* const book = dice_.Is(80) ? kBook : kOlderBook;
    Prepare(site, book);
    if (!TIDB_BookExists(site.library, book))
      TIDB_CreateInkBook(site.library, book, nullptr, 1, 5, 5, TQor::InkBookType::Local, book == kBook);
    return book;
  }
  std::pair<Ink, std::string> AnyColour(const Site& site) {
    const auto make = [&](const char* kind, const auto& values, double opacity = 0) {
      return TIDB_GetColorInk(site.library, kind, values.data(), opacity);
    };
    // Leaves out the upper end: number(30, 80) gives 30 to 79.
    const auto number = [&](int from, int to) { return static_cast<double>(from + dice_.Below(to - from)); };
    switch (dice_.Below(5)) {
      case 0: {
        std::array<double, 36> spectrum;
        // The level is 0.1, 0.2 or 0.3. With a step of 12 and a level of 0.2, the first 12 of the
        // 36 values are 0.08 and the others 0.5.
        const double level = number(1, 4) / 10;
        const int step = dice_.Below(30);
        for (int i = 0; i < 36; ++i) spectrum[i] = i < step ? 0.08 : 0.3 + level;
        return {make("spec", spectrum), "a spectrum from " + std::to_string(step)};
      }
      case 1: {
        // Four amounts need a press of four inks. One made of the inks of a book has two or three,
        // and a press can also be absent; then the case below takes a measured ink instead.
        std::array<double, 4> amounts;
        for (double& amount : amounts) amount = number(0, 10) / 10;
        const char* const press = dice_.Is(70) ? "crom_offs" : dice_.OneOf(kPresses);
        if (TQorDB_ProcGetNrs(site.library, press) == 4)
          return {make(press, amounts), std::string("amounts of ") + press};
        [[fallthrough]];
      }
      case 2: {
        const char* const ink = dice_.OneOf(std::array{"Red", "Green", "Blue"});
        return {TIDB_GetInk(site.library, "ClassicColors", ink), std::string("measured ") + ink};
      }
      // Rolls 3 and 4 both end here, so Lab colours are twice as likely as spectra.
      default: {
        const std::array lab{number(30, 80), number(-60, 60), number(-60, 60)};
        const double opacity = dice_.Is(20) ? 0.8 : 0;
        return {make("lab", lab, opacity), (opacity > 0 ? "opaque Lab " : "Lab ") + Digits(lab)};
      }
    }
  }
  void ChangeInk(Site& site) {
    const char *const book = AnyBook(site), *const ink = dice_.OneOf(kInks);
    const auto [colour, text] = AnyColour(site);
    // The book is saved even if the ink could not be added. The statuses are joined by |, so that
    // 0 remains only if both calls gave 0. RenameInk and RemoveInk do the same.
    const int status = TIDB_AddInk(site.library, book, -1, 0, 0, colour, ink, true);
    Changed(site, book, std::string(book) + "/" + ink + " is " + text,
            status | TIDB_SaveBook(site.library, book));
  }
  void RenameInk(Site& site) {
    // Both names come from the same three, so one roll in three asks for the name that the ink has
    // already, and others for a name that may be taken. The status in the road tells what the
    // library made of it.
    const char *const book = AnyBook(site), *const ink = dice_.OneOf(kInks),
                      *const other = dice_.OneOf(kInks);
    const int status = TIDB_RenameInk(site.library, book, ink, other);
    Changed(site, book, std::string(book) + "/" + ink + " is called " + other,
            status | TIDB_SaveBook(site.library, book));
  }
  void RemoveInk(Site& site) {
    const char *const book = AnyBook(site), *const ink = dice_.OneOf(kInks);
    const int status = TIDB_RemoveInk(site.library, book, ink);
    Changed(site, book, std::string(book) + "/" + ink + " is removed",
            status | TIDB_SaveBook(site.library, book));
  }
  Ink AnyInk(const Site& site, const char* book) {
    for (const int first = dice_.Below(3); const int i : {0, 1, 2})
      if (const Ink ink = TIDB_GetInk(site.library, book, kInks[(first + i) % 3])) return ink;
    return nullptr;
  }

  // ---- presses ----

  void MakePress(Site& site) {
    const char* const press = dice_.OneOf(kPresses);
    Prepare(site, press);
    const auto save = [&](const std::shared_ptr<TProc>& made, const std::string& text) {
      // A press that could not be made is told like one that could not be saved, and leaves the
      // mark in came as it is.
      Changed(site, press, std::string(press) + " is " + text, made ? TQor_ProcSave(made, press, true) : -1);
    };
    // Rolls 0 to 4 make a press of one or two inks of a book and Black, 5 to 7 take a profile, 8
    // and 9 a chart.
    const int kind = dice_.Below(10);
    if (kind < 5) {
      const char* const book = AnyBook(site);
      std::vector<Ink> inks;
      std::string names;
      const int count = 1 + dice_.Below(2);
      // Starts at an ink that depends on the kind and goes round once, passing over those that the
      // book lacks. Kind 4 with a count of 2 takes Leaf and Slate, or Slate and Ruby where Leaf is
      // missing.
      for (int i = 0; i < 3 && std::ssize(inks) < count; ++i)
        if (const Ink ink = TIDB_GetInk(site.library, book, kInks[(i + kind) % 3])) {
          inks.push_back(ink);
          names += std::string(" ") + kInks[(i + kind) % 3];
        }
      if (inks.empty()) return Tell(site, std::string("there are no inks for ") + press);
      // Black goes last, which makes its place size - 1 in the call below.
      inks.push_back(TIDB_GetInk(site.library, "process", "Black"));
      save(TQor_ProcNew(site.library, inks, static_cast<int>(inks.size()) - 1, press, nullptr, 0, nullptr,
                        true),
           std::string("made of") + names + " of " + book);
    } else {
      const bool isProfile = kind < 8;
      const int number = dice_.Below(SmallPresses::kCount);
      const auto made = isProfile ? SmallPresses::Profile(site.library, number)
                                  : SmallPresses::Measured(site.library, number);
      // Has to come before the press is saved, or the names would not get into the library. If the
      // inks are not accepted, the press is saved all the same and the text does not mention a
      // book.
      const bool hasBookInks = dice_.Is(30) && NameInks(made, AnyBook(site));
      save(made, (isProfile ? "profile " : "chart ") + std::to_string(number) +
                     (hasBookInks ? " with the inks of a book" : ""));
    }
  }

  // The places of cyan, magenta and yellow.
  static bool NameInks(const SmallPresses::Process& press, const char* book) {
    std::vector<TQor::InkInfo> inks;
    for (const char* const ink : kInks) inks.emplace_back(book, ink);
    inks.emplace_back("process", "Black");
    return TQor_ProcSetInks(press, inks) == 0;
  }

  // ---- curves ----

  static int SaveNorm(const Site& site, double middle) {
    // The norm is made by way of a draft, which gets one measured point at 50 % and is then saved
    // as a desired curve under the name of the norm.
    return Edit(site.library, kNorm, CurveType::Reference, [&] {
      TQor_CurveDGCNew(site.library, "draft.dgc");
      TQor_CurveDGCAddMeasuredValue(site.library, "draft.dgc", CurveType::DotGain, 50, middle, 0);
      TQor_CurveSaveDGCAsDesiredCurve(site.library, "draft.dgc", kNorm);
    });
  }
  static int SaveCurve(const Site& site, double middle, bool hasNorm) {
    // Edited under its own name, so after an exception Edit has to take the unfinished curve out
    // of the cache. Callers set hasNorm only where the norm exists.
    return Edit(site.library, kCurve, CurveType::DotGain, [&] {
      TQor_CurveDGCNew(site.library, kCurve);
      TQor_CurveDGCAddMeasuredValue(site.library, kCurve, CurveType::DotGain, 50, middle, 0);
      if (hasNorm) TQor_CurveDGCSetDesiredCurve(site.library, kCurve, kNorm);
      TQor_CurveResourceSaveAs(site.library, kCurve, CurveType::DotGain, "");
    });
  }
  void MakeCurve(Site& site) {
    // From 50 to 75 in steps of 5. At 50 the curve leaves the middle where it is.
    const int middle = 50 + 5 * dice_.Below(6);
    const bool isNorm = dice_.Is(50);
    Prepare(site, isNorm ? kNorm : kCurve);
    const std::string text = " has 50 % at " + std::to_string(middle);
    if (isNorm) return Changed(site, kNorm, kNorm + text, SaveNorm(site, middle));
    const bool hasNorm = dice_.Is(60) && TQor_CurveDoesExist(site.library, kNorm, CurveType::Reference);
    Changed(site, kCurve, kCurve + text + (hasNorm ? std::string(" and aims at ") + kNorm : ""),
            SaveCurve(site, middle, hasNorm));
  }

  // ---- ink limitations ----

  static int SaveLimits(const Site& site, double most) {
    const auto limits = TQorIL_InkLimitNew(site.library, TQor::InkSet::CMYK);
    TQorIL_SetValuesFromVisual(limits, QorInkLimit::Step::SingleInks, {90, 100, 100, 100});
    TQorIL_SetValuesFromVisual(limits, QorInkLimit::Step::TotalInk, {most});
    return TQorIL_InkLimitSave(limits, kLimits);
  }
  void MakeLimits(Site& site) {
    Prepare(site, kLimits);
    // From 240 to 340 in steps of 20, so 300, with which the first site began, can come up again.
    const int most = 240 + 20 * dice_.Below(6);
    Changed(site, kLimits, std::string(kLimits) + " allows " + std::to_string(most), SaveLimits(site, most));
  }

  // ---- things of all kinds ----

  void CopyThing(Site& site) {
    // Both lists hold two names, so 1 - from is the other one, and one reference can stand for
    // either list. The target is mostly fetched first, so that the copy changes a shared thing and
    // does not start another one of the same name.
    const int from = dice_.Below(2);
    const bool isPress = dice_.Is(50);
    const auto& names = isPress ? kPresses : kStrategies;
    const char* const to = names[1 - from];
    Prepare(site, to);
    const auto copy = [&] {
      if (!isPress) {
        const Strategy strategy = TQor_ColTransfDBNewCopy(site.library, names[from]);
        return strategy ? TQor_ColTransfSave(strategy, to, nullptr, true) : -1;
      }
      const auto press = TQor_ProcDBNew(site.library, names[from]);
      return press ? TQor_ProcSave(press, to, true) : -1;
    };
    Changed(site, to, std::string(to) + " becomes a copy of " + names[from], copy());
  }

  // Whoever forces it knows that.
  void RemoveThing(Site& site) {
    const Thing thing = dice_.OneOf(kThings);
    if (!site.Has(thing)) return;
    // Counts for books and profiles alone; the calls for the other kinds do not take it.
    const bool isForced = dice_.Is(30);
    const auto remove = [&] {
      switch (thing.type) {
        case ColorObjectType::InkBook:
          return TIDB_RemoveBook(site.library, thing.name, isForced);
        case ColorObjectType::Profile:
          return TQorDB_ProcRem(site.library, thing.name, isForced);
        case ColorObjectType::Strategy:
          return TQorDB_ColTransfRemove(site.library, thing.name);
        case ColorObjectType::InkLimitation:
          return TQorIL_InkLimitRemove(site.library, thing.name);
        default:
          return Edit(site.library, thing.name, Site::TypeOf(thing),
                      [&] { TQor_RemoveCurve(site.library, thing.name, Site::TypeOf(thing)); });
      }
    };
    const int status = remove();
    Changed(site, thing.name, std::string("removes ") + thing.name + (isForced ? " by force" : ""), status);
    // Whoever has removed a thing knows why prints differ. Its own name in told makes Compare
    // excuse the site until a later answer about this thing clears it.
    if (status == 0) site.told[thing.name].insert(thing.name);
  }

  // ---- strategies ----

  void MakeStrategy(Site& site) {
    const char *const name = dice_.OneOf(kStrategies), *const press = dice_.OneOf(kPresses);
    Prepare(site, name);
    // Looked up after Prepare, since fetching the strategy can bring the press along.
    if (TQorDB_ProcGetNrs(site.library, press) == 0) return Tell(site, std::string("there is no ") + press);
    // About a third of the rolls go on from the saved strategy and keep what was set before. If no
    // copy comes back, a new strategy is made below.
    Strategy strategy = dice_.Is(35) ? TQor_ColTransfDBNewCopy(site.library, name) : nullptr;
    std::string text = std::string(name) + " goes on";
    if (!strategy) {
      const auto kind = static_cast<TQor::ColTransfType>(1 + dice_.Below(4));
      const bool hasLink = dice_.Is(10) && MakeLink(site, press);
      // A strategy by a link is given neither source nor press, for the link already leads from
      // one to the other.
      strategy = hasLink ? TQor_ColTransfNew(site.library, kind, kProduct, kLink, {})
                         : TQor_ColTransfNew(site.library, kind, kProduct, kSource, press, {});
      text = std::string(name) + " leads to " + press + " as kind " + std::to_string(static_cast<int>(kind)) +
             (hasLink ? std::string(" by ") + kLink : "");
    }
    if (!strategy) return Tell(site, text, -1);
    // Each setting from here on is rolled by itself, so a strategy can get several of them or
    // none. Inks and curves are looked up before the strategy names them.
    if (dice_.Is(60)) {
      const char *const book = AnyBook(site), *const ink = dice_.OneOf(kInks);
      const bool isAdded =
          TIDB_GetInk(site.library, book, ink) && TQor_ColTransfAdvItemAdd(strategy, -1, ink, book) >= 0;
      if (isAdded) text += std::string(", with an item for ") + book + "/" + ink;
    }
    if (dice_.Is(40) && TQor_CurveDoesExist(site.library, kCurve, CurveType::DotGain)) {
      TQor_ColTransfSetDefaultDGC(strategy, kCurve);
      text += std::string(", with ") + kCurve;
    }
    if (dice_.Is(15)) {
      const char *const book = AnyBook(site), *const ink = dice_.OneOf(kInks);
      if (TIDB_GetInk(site.library, book, ink) &&
          TQor_ColTransfSetOverruleSubstrateColor(strategy, book, ink) == 0)
        text += std::string(", on ") + book + "/" + ink;
    }
    if (dice_.Is(15) && TQor_CurveDoesExist(site.library, kCurve, CurveType::DotGain)) {
      const char* const ink = dice_.OneOf(std::array{"Cyan", "Black"});
      TQor_ColTransfSetInkBasedDGC(strategy, "process", ink, kCurve);
      text += std::string(", with ") + kCurve + " for " + ink;
    }
    if (dice_.Is(10) && TQor_CurveDoesExist(site.library, kCurve, CurveType::DotGain)) {
      TQor_ColTransfSetTuningCurve(strategy, "process", "Black", kCurve);
      text += std::string(", with Black tuned by ") + kCurve;
    }
    // AnyRefinement runs only if the dice ask for it, and before the setter, so that the library
    // gets the refinement before the strategy names it. AnyLight, AnyBlack and AnyPreset below are
    // used in the same way.
    if (dice_.Is(10) && TQor_ColTransfSetProcLinkRefinementFile(strategy, AnyRefinement(site)) == 0)
      text += std::string(", with ") + kRefinement;
    if (dice_.Is(30)) {
      const int most = 200 + 20 * dice_.Below(6);
      TQor_ColTransfSetMaxCoverage(strategy, most);
      text += ", with at most " + std::to_string(most);
    }
    const bool hasSpectra = TQor_ProcIsIlluminantIndependent(TQor_ProcDBNew(site.library, press));
    if (dice_.Is(hasSpectra ? 40 : 5) && TQor_ColTransfSetIlluminantName(strategy, AnyLight(site)) == 0)
      text += std::string(", in the light ") + kLight;
    if (dice_.Is(15) && TQor_ColTransfSetSpecialGCRByName(strategy, AnyBlack(site)) == 0)
      text += std::string(", with the black ") + kBlack;
    if (dice_.Is(10) && TQor_ColTransfSetProcessGCRByName(strategy, AnyPreset(site)) == 0)
      text += std::string(", with the preset ") + kPreset;
    if (dice_.Is(15)) {
      TQor_ColTransfSetRenderingIntent(strategy, TQor::RenderingIntent::Absolute);
      text += ", with its paper";
    }
    Changed(site, name, text, TQor_ColTransfSave(strategy, name, nullptr, true));
  }
  bool MakeLink(const Site& site, const char* press) {
    // Gives 100, 140, 180 or 220.
    const int most = 100 + 40 * dice_.Below(4);
    const auto link = TQor_ProcLinkNew(
        site.library, kProduct, TQor_ProcDBNew(site.library, kSource), TQor_ProcDBNew(site.library, press),
        {.refinement = dice_.Is(20) ? AnyRefinement(site) : "", .maxCoverage = most});
    // The chain stops at the first failure, so a link is stored only after it was made and got its
    // name. MakeStrategy then leads directly to the press if this gives false.
    const bool isStored =
        link && TQor_ProcLinkSetName(link, kLink) == 0 && TQor_ProcLinkSaveInDB(link, 0) == 0;
    Tell(site, std::string(kLink) + " leads to " + press + " with " + std::to_string(most),
         isStored ? 0 : -1);
    return isStored;
  }

  // Each site makes its own when it first needs one, and now and then another one.
  const char* AnyLight(const Site& site) {
    const auto names = TQor_GetListOfIlluminantNames(site.library);
    if (std::ranges::count(names, kLight) != 0 && dice_.Is(70)) return kLight;
    // The 36 values from 380 to 730 lie 10 apart. A slope of 0 gives an even 40, a slope of 3
    // rises from 40 to 145.
    std::array<double, 36> power;
    const int slope = dice_.Below(4);
    for (int i = 0; i < 36; ++i) power[i] = 40 + slope * i;
    Tell(site, std::string(kLight) + " rises by " + std::to_string(slope),
         TQor_IllumSave(site.library, kLight, 380, 730, power.data(), power.size(), 0));
    return kLight;
  }
  const char* AnyPreset(const Site& site) {
    // Made where it is missing, and made anew under the same name in 30 of 100 further calls, so
    // that sites come to hold different ones. The name is returned even if saving fails; the
    // setter then decides by its status.
    if (!TQor_BlackGenerationPresetDBNew(site.library, kPreset) || dice_.Is(30)) {
      const int most = 240 + 20 * dice_.Below(5), start = 10 * dice_.Below(5);
      const auto preset = TQor_BlackGenerationPresetNew(site.library, TQor::BlackGenerationType::Preset, "",
                                                        most, start, 100, 0, 0, false, false, false);
      Tell(site, std::string(kPreset) + " has " + std::to_string(most) + " from " + std::to_string(start),
           TQor_BlackGenerationVeltraPresetSave(preset, kPreset, nullptr, true, false));
    }
    return kPreset;
  }
  const char* AnyRefinement(const Site& site) {
    if (!TQor_ProcLinkRefinementDBNew(site.library, kRefinement) || dice_.Is(30)) {
      constexpr int kRegions = 14;
      const int percent = 5 * (1 + dice_.Below(5));
      // One number for each of the four inks in each region, 56 in all. They are equal, from 5 to
      // 25, so one number describes the refinement in the road.
      const std::vector<int> corrections(4 * kRegions, percent);
      const auto refinement =
          TQor_ProcLinkRefinementNew(site.library, TQor::InkSet::CMYK, corrections.data());
      Tell(site, std::string(kRefinement) + " adds " + std::to_string(percent),
           TQor_ProcLinkRefinementSave(site.library, refinement, kRefinement));
    }
    return kRefinement;
  }
  const char* AnyBlack(const Site& site) {
    if (TQor_ProcLinkGCRParFind(site.library, kBlack) && dice_.Is(70)) return kBlack;
    // The old set goes before another one is made under its name. The strength is 0.25, 0.5, 0.75
    // or 1.
    TQor_ProcLinkGCRParRemove(site.library, kBlack);
    constexpr std::array<double, 4> kNone{};
    const double strength = 0.25 * (1 + dice_.Below(4));
    const auto set = TQor_ProcLinkGCRParDBNew(site.library, kBlack, strength, 1, 0, 0, kNone.data(),
                                              kNone.data(), kNone.data(), 1, 0);
    Tell(site, std::string(kBlack) + " is of strength " + std::to_string(strength),
         set ? TQor_ProcLinkGCRParSave(site.library) : -1);
    return kBlack;
  }

  // It is the same there, or refused.
  void SendPress(Site& from) {
    // Rolled among all sites, the sender included; a site that draws itself does nothing.
    Site& to = AnySite();
    const char* const name = dice_.OneOf(kPresses);
    const auto press = TQor_ProcDBNew(from.library, name);
    if (&from == &to || !press) return;
    const TemporaryFolder folder("/dev/shm");
    const std::string archive = (folder.Path() / "press").string();
    if (TQor_ProcExport(press, archive.c_str()) != 0) return;
    constexpr int kReplace = 3;
    const auto arrived = TQor_ProcNewImport(to.library, archive.c_str(), kReplace, name);
    const bool isSaved = arrived && TQor_ProcSave(arrived, name, true) == 0;
    // Has to come before Came: a success erases the mark in came, which Came then sets for a press
    // that has no copy in the repository. The other way round, the mark would be lost and the site
    // would publish the press.
    Changed(to, name, std::string("gets ") + name + " from " + from.name, isSaved ? 0 : -1);
    if (!isSaved) return;
    Came(to, name);
    // The press is read from the receiving library again, so that a loss in saving is found as
    // well as one in the archive.
    ++run.compared;
    if (!HaveSameColours(TQor_ProcDBNew(to.library, name), press))
      Differ(std::string("The archive of ") + name + " has other colours at " + to.name);
  }
  // But for the rounding of files.
  static bool HaveSameColours(const SmallPresses::Process& a, const SmallPresses::Process& b) {
    constexpr int kColours = 4;
    constexpr double kRounding = 0.01;
    const int inks = TQor_ProcGetNrInks(a);
    // Without this, amounts laid out for the inks of one press would be read with the number of
    // inks of the other.
    if (inks != TQor_ProcGetNrInks(b)) return false;
    std::vector<double> device, first(3 * kColours), second(3 * kColours);
    // Goes round through 0, 0.25, 0.5, 0.75 and 1. With three inks the four colours are 0 0.25
    // 0.5, then 0.75 1 0, then 0.25 0.5 0.75, then 1 0 0.25.
    for (int i = 0; i < kColours * inks; ++i) device.push_back(0.25 * (i % 5));
    return TQor_ProcToLAB(a, false, device.data(), first.data(), nullptr, kColours) == 0 &&
           TQor_ProcToLAB(b, false, device.data(), second.data(), nullptr, kColours) == 0 &&
           std::ranges::equal(first, second, [](double x, double y) { return std::abs(x - y) < kRounding; });
  }

  // Who got it by mail does not publish it.
  static void Came(Site& site, std::string_view name) {
    // Marks a thing that the site has without an account of the repository, and Publish passes
    // over it until the site changes it. Copies stay unmarked, since their changes belong in the
    // repository.
    for (const Thing& thing : kThings)
      if (thing.name == name && site.Has(thing) && !site.HasCopy(thing)) site.came.insert(thing.name);
  }

  // To a site that may have other things of these names.
  void SendArchive(Site& from) {
    Site& to = AnySite();
    const char* const name = dice_.OneOf(kStrategies);
    const Strategy strategy = TQor_ColTransfDBNew(from.library, name);
    if (&from == &to || !strategy) return;
    const TemporaryFolder folder("/dev/shm");
    const std::string archive = (folder.Path() / "archive").string();
    if (TQor_ColTransfExport(strategy, archive.c_str()) != 0) return;
    // Read right after the export, to which it belongs. If it is not empty, a different print at
    // the other site is no surprise.
    const std::string lacks = TQor_ColTransfGetError(strategy);
    const auto printed = Print(from, strategy);
    const auto kind = TQor_ColTransfGetImportType(to.library, archive.c_str());
    const Strategy arrived = TQor_ColTransfNew(to.library, kind);
    // Taken before the import, which can bring books, presses and curves along with the strategy.
    const auto had = to.ListThings();
    using If = TQor::ColTransfImportIfOthers;
    const If others = dice_.OneOf(std::array{If::Refuse, If::Serve, If::Replace});
    const int status = TQor_ColTransfImport(arrived, archive.c_str(), nullptr, nullptr, nullptr, others);
    const std::string warning = TQor_ColTransfGetError(arrived);
    const std::string text = std::string(1, from.name) + " sends " + name + " to " + to.name;
    Tell(text + " (" + std::to_string(status) + ") " + warning);
    if (status != 0) return;
    // What the warning names under If::Replace loses its mark. Four letters tell the things apart
    // and also find them where the ending is left out: "Gain" stands for Gain.dgc.
    if (others == If::Replace)
      for (const Thing& thing : kThings)
        if (Names(warning, std::string_view(thing.name).substr(0, 4))) to.came.erase(thing.name);
    // Prints the strategy as it arrived, before the dice decide whether it is kept under its name.
    const auto there = Print(to, arrived);
    if (dice_.Is(30))
      Tell(to, std::string("keeps it as ") + name, TQor_ColTransfSave(arrived, name, nullptr, true));
    for (const Thing& thing : kThings)
      if (!had.contains(thing.name)) Came(to, thing.name);
    // One of the two has no such job, for want of an ink or the light, so there is nothing to
    // compare.
    if (!printed || !there) return;
    ++run.compared;
    if (there == printed) return;
    // What has taken the place of the library's own is as at home.
    const bool isAsAtHome =
        others == If::Replace && !Names(warning, "not the same") && !Names(warning, "lacks");
    // Counts as a difference if the export lacked nothing and the import either gave no warning or
    // replaced things without calling any of them different or lacking. Otherwise the host has
    // been told, and the run only counts that.
    if (lacks.empty() && (warning.empty() || isAsAtHome))
      Differ(std::string("The archive of ") + name + " prints " + Digits(*there) + " instead of " +
             Digits(*printed));
    else
      ++run.told;
  }

  void Reopen(Site& site) {
    site.Open();
    Tell(site, "starts again");
  }

  void BeginAnew(Site& site) {
    // Copied because the reset below destroys the site, after which the reference must not be
    // used. Callers do nothing more with it either.
    const char name = site.name;
    for (auto& one : sites_)
      if (one.get() == &site) {
        one.reset();
        one = MakeSite(name);
      }
    Tell(std::string(1, name) + ": begins with another library");
  }

  // ---- the repository ----

  static bool Names(std::string_view text, std::string_view name) {
    // Finds a part of the text whatever its case, so "Offset" is found in "the press offset.icc"
    // too.
    return JsonHelpers::ToLower(text).find(JsonHelpers::ToLower(name)) != std::string::npos;
  }
  static void Note(Site& site, const Thing& thing, const std::string& answer) {
    auto& told = site.told[thing.name];
    for (const Thing& other : kThings)
      if (Names(answer, other.name)) told.insert(other.name);
    // The name of an ink stands for its book: the older one if the answer speaks of an own ink,
    // otherwise the shared one.
    for (const char* const ink : kInks)
      if (Names(answer, ink)) told.insert(Names(answer, "own ink") ? kOlderBook : kBook);
    for (const char* const other : {kLight, kBlack, kPreset, kLink, kRefinement})
      if (Names(answer, other)) told.insert(other);
  }
  template <class Result>
  void Hear(Site& site, const char* verb, const Thing& thing, const std::pair<Result, std::string>& answer,
            bool isDone) {
    // A new answer replaces what was told about this thing before. A failure adds the thing's own
    // name, so that told is not empty even if the answer has no text, and Compare can excuse the
    // site.
    site.told[thing.name].clear();
    if (!isDone) site.told[thing.name].insert(thing.name);
    Note(site, thing, answer.second);
    TQor_TakeMessages();  // the same once more
    Tell(site, std::string(verb) + " " + thing.name + (answer.second.empty() ? "" : ": " + answer.second),
         isDone ? 0 : static_cast<int>(answer.first));
  }

  void Publish(Site& site, const Thing& thing) {
    if (!site.Has(thing) || site.came.contains(thing.name)) return;
    if (!site.HasCopy(thing)) {
      // Entered before the answer is known and kept when a site begins anew, so the new site of
      // the same letter still counts as the maker.
      makers_[thing.name] = site.name;
      const auto answer =
          TQor_PublishColorObjectToCloud(site.library, {thing.name, thing.type, cloud_.north}, {});
      return Hear(site, "publishes", thing, answer, answer.first == TQor::Cloud::PublishResult::Success);
    }
    // What a strategy needs can have changed.
    const bool isOwn = thing.type == ColorObjectType::Strategy && makers_[thing.name] == site.name;
    // Strategies of other makers, and things of other kinds, go out only after a local change. A
    // strategy of the site's own is offered each time.
    if (!isOwn && !TQor_CachedCloudColorObjectHasLocalChanges(site.library, thing.name, thing.type)) return;
    const auto answer = TQor_PublishCloudColorObjectChanges(site.library, thing.name, thing.type, {});
    Hear(site, "publishes changes of", thing, answer,
         answer.first == TQor::Cloud::PublishChangesResult::Success);
  }
  void Fetch(Site& site, const Thing& thing) {
    using enum TQor::Cloud::DownloadResult;
    const TQor::Cloud::TColorObjectTypeNameAndUBA key{thing.name, thing.type, cloud_.north};
    const bool isCopy = site.HasCopy(thing);
    if (!isCopy && !TQor_CloudColorObjectExists(site.library, key)) return;
    const auto had = site.ListThings();
    TQor::Cloud::TDownloadOptions options;
    // Used for copies that exist already. The thing that is fetched follows the repository, while
    // conflicts in what it refers to keep the local state: if Adverts is fetched and Offset is in
    // conflict, Offset stays. Entries that are decided already are left alone.
    options.decideConflictResolutions = [&](auto& resolutions) {
      using enum TQor::ReferencedObjectConflictResolution;
      for (auto& [info, resolution] : resolutions)
        if (resolution == Conflict) resolution = info.qorName == thing.name ? UseCloud : KeepLocal;
      return true;
    };
    const auto answer =
        isCopy ? TQor_DownloadChangedCloudContent(site.library, thing.name, thing.type, options, {})
               : TQor_DownloadColorObjectFromCloud(site.library, key, {}, {});
    // Whoever is up to date prints what the repository has, whatever was told before. Of inks that no
    // repository has, a press tells when it comes.
    if (answer.first == UpToDate) {
      std::erase_if(site.told[thing.name], [](const auto& name) { return name != kOlderBook; });
      return;
    }
    Hear(site, "fetches", thing, answer, answer.first == Success);
    // Looks at newcomers alone, so that a thing which the site had made before is not marked as
    // one that came.
    for (const Thing& one : kThings)
      if (!had.contains(one.name)) Came(site, one.name);
    // Open has set the rights for the copies of that time; those that have just arrived need them
    // as well.
    site.TakeRights();
  }
  void PublishOne(Site& site) { Publish(site, dice_.OneOf(kThings)); }
  void FetchOne(Site& site) { Fetch(site, dice_.OneOf(kThings)); }
  // From the one who may only read, or shows it again.
  void HideShared(Site& site) {
    using enum Cloud::Role;
    const Thing thing = dice_.OneOf(kThings);
    const bool hides = dice_.Is(70);
    // The pair leads from the old right to the new one, so showing a thing again is the same
    // change backwards.
    const std::pair change = hides ? std::pair(ReadOnly, None) : std::pair(None, ReadOnly);
    Cloud::UserInfo reader;
    reader.id = cloud_.northPeople.at(ReadOnly).id;
    const auto changed = TQor_SetAccessRightsForCloudColorObjectAndUsers(
        site.library, {thing.name, thing.type, cloud_.north}, {{reader, change}});
    Tell(site, std::string(hides ? "hides " : "shows ") + thing.name, static_cast<int>(changed));
  }
  void RemoveShared(Site& site) {
    const Thing thing = dice_.OneOf(kThings);
    // The site keeps its copy, so later operations have to cope with a copy whose counterpart is
    // gone.
    const auto removed = TQor_RemoveColorObjectFromCloud(site.library, {thing.name, thing.type, cloud_.north},
                                                         "", TQor::Cloud::RemoveMode::KeepLocalCopy);
    Tell(site, std::string("removes ") + thing.name + " from the repository", static_cast<int>(removed));
  }

  // ---- what they print ----

  void Differ(const std::string& difference) {
    Tell(difference);
    // The first difference is the one that is reported. Later ones of the same operation appear in
    // the road alone.
    if (run.difference.empty()) run.difference = difference;
  }

  // Things that the strategy prints with, by their names.
  static std::set<std::string> NeedsOf(const Site& site, const char* name) {
    const Strategy strategy = TQor_ColTransfDBNew(site.library, name);
    // Where the strategy is gone, its own name remains, under which RemoveThing has noted the
    // removal.
    if (!strategy) return {name};
    // Compare looks up each of these names in told. Light, black, preset, link and refinement need
    // no place here, because Note files them under the thing that the answer was about.
    const char* press = nullptr;
    TQor_ColTransfGetSrcDstProfileNames(strategy, nullptr, &press, true);
    std::set<std::string> names{name, press ? press : ""};
    for (const TQor::InkInfo& ink : TQorDB_ProcInkInfo(site.library, press ? press : ""))
      names.insert(ink.GetBookName());
    for (const TQor::InkInfo& ink : TQor_ColTransfGetReferencedInks(strategy))
      names.insert(ink.GetBookName());
    const char* const curve = TQor_ColTransfGetDefaultDGCName(strategy);
    // Any use of a curve brings in the norm too, whether or not the curve aims at it. This excuses
    // rather too much than too little.
    if ((curve && *curve) || TQor_ColTransfGetNumberOfInkBasedDGCs(strategy) > 0 ||
        TQor_ColTransfGetNumberOfTuningCurves(strategy) > 0)
      names.insert({kCurve, kNorm});
    return names;
  }

  void CompareLimits() {
    const Site* first = nullptr;
    std::vector<double> expected;
    for (const auto& site : sites_) {
      // Copies without changes of their own should agree, so others are passed over. The first one
      // left gives the values against which the later ones are held.
      if (!site->HasCopy({kLimits, ColorObjectType::InkLimitation}) ||
          TQor_CachedCloudColorObjectHasLocalChanges(site->library, kLimits, ColorObjectType::InkLimitation))
        continue;
      std::vector<double> values;
      TQorIL_GetValues(TQorIL_InkLimitDBNew(site->library, kLimits), QorInkLimit::Step::TotalInk, values);
      if (!first) {
        first = site.get();
        expected = values;
      } else if (values != expected && site->told[kLimits].empty()) {
        Differ(std::string(kLimits) + " allows " + Digits(expected) + " at " + first->name + " and " +
               Digits(values) + " at " + site->name);
      }
    }
  }

  void Compare() {
    CompareLimits();
    std::set<Site*> others;  // that were told
    for (const char* const strategy : kStrategies) {
      Site* first = nullptr;
      Bytes expected;
      for (const auto& site : sites_) {
        // A site with unpublished changes may well print something else, so it is neither the
        // measure nor compared with it.
        if (!site->HasCopy({strategy, ColorObjectType::Strategy}) ||
            TQor_CachedCloudColorObjectHasLocalChanges(site->library, strategy, ColorObjectType::Strategy))
          continue;
        const auto printed = Print(*site, strategy);
        if (!printed) continue;
        // The first site that can print the strategy becomes the measure. If A is passed over, B
        // takes its place, and C is compared with B.
        if (!first) {
          first = site.get();
          expected = *printed;
          continue;
        }
        ++run.compared;
        if (printed == expected) continue;
        // The needs of both sites count, for their copies can refer to different things, and it is
        // enough if one of the two was told about one of them.
        auto needs = NeedsOf(*site, strategy);
        needs.merge(NeedsOf(*first, strategy));
        const auto isTold = [&](const std::string& name) {
          return !site->told[name].empty() || !first->told[name].empty();
        };
        if (std::ranges::any_of(needs, isTold)) {
          ++run.told;
          // Collected here and renewed after the loops: BeginAnew destroys a site, and both the
          // loop and first still point to some.
          others.insert(site.get());
        } else
          Differ(std::string(strategy) + " prints " + Digits(expected) + " at " + first->name + " and " +
                 Digits(*printed) + " at " + site->name);
      }
    }
    // What is settled need not be told any more.
    for (Site* const site : others)
      if (dice_.Is(50)) BeginAnew(*site);
    // Drops the messages from printing, or the next Tell would take them for its own.
    TQor_TakeMessages();
  }

  // Has to stand before the dice, which are initialised from it.
  const unsigned seed_;
  Dice dice_{seed_};
  std::map<std::string, char> makers_;  // who published it first
  // Has to stand before the sites. They hold references to it and are destroyed first in this
  // order.
  CloudRepository cloud_;
  std::vector<std::unique_ptr<Site>> sites_;
};

}  // namespace

TwinSites::Operations TwinSites::First(int count) {
  Operations operations(count);
  // The numbers are more than a count, for each one seeds the dice of its operation. A shortened
  // list such as 3, 17 still stands for the rolls that these two had in the full one.
  std::iota(operations.begin(), operations.end(), 0);
  return operations;
}

TwinSites::Run TwinSites::Do(unsigned seed, const Operations& operations) {
  World world(seed);
  for (const int operation : operations) {
    world.Do(operation);
    // Counted before the check, so a difference found by the seventh operation gives 7, and
    // Shorten keeps just these seven.
    ++world.run.operations;
    if (!world.run.difference.empty()) return world.run;
  }
  // A last meeting brings out differences that the operations have left behind without a
  // comparison.
  world.Meet();
  return world.run;
}

// Leaves out halves, then quarters and so on, as long as a difference stays.
TwinSites::Operations TwinSites::Shorten(unsigned seed, Operations operations) {
  // Cuts off what comes after the operation that showed the difference. If only the last meeting
  // found it, the count is that of all operations and nothing is cut.
  operations.resize(Do(seed, operations).operations);
  // Eight operations are tried in blocks of 4, 2 and 1. The max keeps the length at 1 for a single
  // operation or none, and the return at the end comes before 1 would be halved to 0.
  for (std::size_t length = std::max<std::size_t>(1, operations.size() / 2);; length /= 2) {
    for (std::size_t from = 0; from < operations.size();) {
      Operations fewer = operations;
      const auto first = fewer.begin() + from;
      // The last block can be shorter: of 7 operations in blocks of 3, the one from 6 on has a
      // single operation, and min keeps the erasure inside the list.
      fewer.erase(first, first + std::min(length, fewer.size() - from));
      // Each trial plays a whole new world. If no difference is left, the block was needed and the
      // search steps over it; otherwise the next block has moved up to the same place, and from
      // stays. Any difference counts, so the short run can end with another one than the long run
      // did.
      if (Do(seed, fewer).difference.empty())
        from += length;
      else
        operations = std::move(fewer);
    }
    if (length <= 1) return operations;
  }
}
