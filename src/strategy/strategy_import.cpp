/*
 * Imports a color strategy, either from bare text into a strategy object or from an archive file
 * together with the presets, ink books, processes, refinements, device link and curves that it
 * prints with. An archive is read whole and then goes through a row of checks that compare its
 * parts with the library and sort them into lists of what to store. If the checks pass, the lists
 * are stored in an order where later parts find the earlier ones, and the strategy takes its text
 * last. Each replacement queues a function that puts the former state back, and these run when a
 * later step fails or throws.
 */
#include <algorithm>
#include <array>
#include <boost/algorithm/string/join.hpp>
#include <functional>
#include <ranges>
#include <set>
#include <sstream>

#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/link_sources.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "ink/presses_of_inks.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/curves/resource.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "platform/text/reasons.h"
#include "process/tprocfac.h"
#include "refinement/tprocrefinement.h"
#include "strategy/file/strategy_file.h"
#include "strategy/job/referenced_inks.h"
#include "strategy/strategy_transfer.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

using Policy = TQor::ColTransfDeviceLinkPolicy;
using IfOthers = TQor::ColTransfImportIfOthers;
using TQor::CurveType;

namespace {

// The cached link of the strategy, when a text comes back to it and a function of the host has made the link:
// nobody can make that anew. Else null.
std::shared_ptr<TProcLink> CopyLinkOfHost(const TColTransf& strategy, const TopicText& text) {
  // The settings are those the strategy has before it takes the new text. The link is copied if
  // they say Cached and the text names the same link, compared without regard to case after
  // decoding.
  const StrategySettings& settings = strategy.GetSettings();
  const auto links = strategy.GetLibrary()->GetProcLinkFac();
  std::string name;
  str_search_rdb(text, "Default Conversions", "CMYK Process Link", name);
  if (!links || settings.linkPolicy != Policy::Cached || name.empty() ||
      !EqualsCi(TQor_DecodeIllegalCharacters(name), settings.linkName))
    return nullptr;
  const auto link = links->FindProcLink(settings.linkProduct, settings.linkName);
  // The copy gets a name of its own, so it can be listed beside the link it was made from.
  auto copy =
      link && link->GetProcLinkPar().isUserDefined ? link->Copy(TProcLinkFac::MakeUniqueName()) : nullptr;
  if (copy) links->List(copy);
  return copy;
}

}  // namespace

int ImportFromStream(TColTransf& strategy, std::string_view text) {
  const StrategyFile read = StrategyFile::Parse(text);
  if (read.isDamaged)
    return strategy.Fail("TColTransf::ImportFromStream : The text is damaged, or is not that of a strategy");
  // The link is copied while the arguments are evaluated, so before TakeText replaces the settings
  // that CopyLinkOfHost reads.
  strategy.TakeText(read.text, CopyLinkOfHost(strategy, read.text));
  return 0;
}

namespace {

// Everything is looked at before anything is stored, so that a damaged archive changes nothing. What is then
// stored is whole in itself: a program that is killed leaves a library that opens.
class Importing {
 public:
  // Members are initialised in the order of their declaration, which matters here: text_ is parsed
  // from the archive before archive_ takes it by move, and settings_ needs text_, archive_ and
  // library_. The progress function is kept by reference and has to outlive the object.
  Importing(TColTransf& strategy, StrategyArchive archive, const TransferProgress& progress, IfOthers others)
      : others_(others),
        strategy_(strategy),
        library_(*strategy.GetLibrary()),
        text_(StrategyFile::Parse(archive.text)),
        archive_(std::move(archive)),
        settings_(ReadSettings(text_.text, archive_.type, library_)),
        progress_(progress) {}

  bool Import() {
    Report(10);
    // CheckBooks has to run before CheckProfiles, which leaves out the inks that were already
    // compared. CheckOthers comes last, because it judges the warnings that the other checks have
    // gathered.
    const bool isSound = CheckText() && CheckPresets() && CheckBooks() && CheckProfiles() &&
                         CheckRefinements() && CheckLink() && CheckCurves() && CheckOthers();
    if (!isSound) return false;
    Report(15);
    // Counted before the first store, so that TellReasons adds just the reasons that came up while
    // storing.
    told_ = CountReasons();
    try {
      // Books come before processes, because replaced processes are made of the inks that the
      // books then have. The link comes after both, and TakeText last, since it needs the cached
      // link and looks for inks in the stored books.
      if (StorePresets() && StoreBooks() && StoreProfiles() && StoreRefinements() && StoreLink() &&
          StoreCurves() && TakeText())
        return true;
    } catch (...) {
      TakeBack();  // a function of the host can throw, too
      throw;
    }
    TakeBack();
    return false;
  }

 private:
  // What is new can stay, but not what others print with.
  void TakeBack() {
    // Backwards, so that each function meets the state its own step had left. If an ink and then a
    // process were replaced, the process goes back first and the ink after it.
    for (const auto& takeBack : takeBack_ | std::views::reverse) takeBack();
  }
  bool Fail(const std::string& text) {
    strategy_.Fail("TColTransf::Import : " + text);
    return false;
  }
  void Report(float percent) {
    constexpr float kMost = 100;
    percent_ = std::min(percent, kMost);
    if (progress_) progress_(percent_);
  }
  // A rough step, since the number of parts isn't weighed. After the checks stand at 15, two
  // presets bring it to 25 and the books to 75; five processes then reach 100, where Report holds
  // it.
  void Advance() { Report(percent_ + 5); }

  // The library has another one than the archive: with that the strategy would print otherwise. True when the
  // archive's is to take its place, also for the strategies that use it. What every library begins with goes
  // by itself as long as none does.
  enum class Own { canBeReplaced, canOnlyBeRead, isOfEveryLibrary };
  // Decides by the wish of the caller and by what the library's own is. With Replace, what can be
  // edited gives way and what can only be read gives a warning. With Refuse or Serve, just what
  // every library begins with gives way, and that only if listUsers names nobody. False means that
  // the library's own stays, and a warning has been noted.
  bool Replaces(const std::string& what, Own own,
                const std::function<std::vector<std::string>()>& listUsers) {
    const bool isWanted = others_ == IfOthers::Replace;
    const bool mayBeReplaced = own == Own::isOfEveryLibrary || (isWanted && own == Own::canBeReplaced);
    // Users are looked up just where a replacement is possible. An empty listUsers counts as no
    // users, and the message then names none.
    const auto users = mayBeReplaced && listUsers ? listUsers() : std::vector<std::string>();
    if (!mayBeReplaced || (!isWanted && !users.empty())) {
      warnings_.push_back("The library has its own " + what + ", which is not the same" +
                          (isWanted ? " and can only be read." : "."));
      hasOthers_ = true;
      // Takes the offer to replace out of the advice in CheckOthers, since one part that can't be
      // replaced would make that import fail again.
      hasReadOnly_ |= own == Own::canOnlyBeRead;
      return false;
    }
    replaced_.push_back("The " + what + " has taken the place of the library's own" +
                        (users.empty() ? "." : ", also for " + boost::algorithm::join(users, ", ") + "."));
    return true;
  }
  // A link that a strategy keeps for itself has its name, unless a host was faster.
  static std::vector<std::string> WithLinks(const std::vector<std::string>& strategies,
                                            const std::vector<std::string>& links) {
    // For strategies A and B with links a and C this gives A, B and "device link C", as names are
    // compared without regard to case.
    std::vector<std::string> users = strategies;
    for (const std::string& link : links)
      if (std::ranges::none_of(strategies, [&](const auto& name) { return EqualsCi(name, link); }))
        users.push_back("device link " + link);
    return users;
  }
  // With Serve the warnings don't stop the import; TakeText hands them to the strategy. With
  // Refuse and Replace a single warning ends it here, before any Store method has run, and all of
  // them go into one message.
  bool CheckOthers() {
    if (others_ == IfOthers::Serve || warnings_.empty()) return true;
    std::string all;
    for (const std::string& text : warnings_) all += " " + text;
    if (hasOthers_)
      all += std::string(" Import it again, and let ") +
             (hasReadOnly_ ? "" : "the archive's take their place or ") + "the library's own serve.";
    return Fail("Nothing was imported." + all);
  }

  // The strategy itself.
  bool CheckText() {
    // Three types have to agree: that of the strategy object, that of the archive and that of the
    // text within it.
    if (archive_.type != strategy_.GetType() || text_.GetType() != archive_.type)
      return Fail("Archive is not a Color Strategy.");
    if (text_.isDamaged) return Fail("The strategy in the archive is damaged");
    // The archive and its text each tell a version, and the higher one counts. An older archive
    // passes, and so does one of the same version.
    if (std::max(archive_.engineVersion, text_.GetEngineVersion()) > kEngineVersion)
      return Fail("The strategy needs a newer version of the engine");
    const std::string &product = settings_.linkProduct, &light = settings_.illuminant;
    // No archive brings lights. Otherwise they are told once the strategy has come.
    if (others_ == IfOthers::Refuse) {
      if (!light.empty() && !library_.GetIlluminant(light))
        warnings_.push_back("The library lacks the light " + light + ".");
      TellLight(settings_);
    }
    return product.empty() || CheckProduct(product);
  }
  // Called from CheckText with the settings of the archive's text when others are refused, where a
  // warning still stops the import, and from TakeText with those of the strategy, where it is
  // merely passed on.
  void TellLight(const StrategySettings& settings) {
    if (const std::string other = TellOtherLight(library_, settings); !other.empty())
      warnings_.push_back(other);
  }
  // The last step of storing. Warnings noted from here on come too late for CheckOthers and are
  // just told, followed by the list of what was replaced. False leads to TakeBack, like any failed
  // store.
  bool TakeText() {
    strategy_.SetName("_tmp_");
    strategy_.TakeText(text_.text, std::move(cachedLink_));
    if (!strategy_.IsUsable()) return false;
    TellLight(strategy_.GetSettings());
    TellMissingInks();
    for (const auto* const texts : {&warnings_, &replaced_})
      for (const std::string& text : *texts) strategy_.Warn("TColTransf::Import : " + text);
    return true;
  }

  // Whose books may not be copied.
  void TellMissingInks() {
    std::vector<std::string> missing;
    // Runs after StoreBooks, so inks that came with the archive's books are found and not
    // reported. An archive without a list of ink names reports nothing.
    for (const TQor::InkInfo& ink : archive_.inkNames.value_or(std::vector<TQor::InkInfo>()))
      if (!library_.GetInkDatabase()->NewInkByInfo(ink))
        missing.push_back(ink.GetInkName() + " of book " + ink.GetBookName());
    if (!missing.empty())
      warnings_.push_back("The library lacks the ink " + NameOf(missing) +
                          ", which no archive may bring. Jobs have to.");
  }

  // ---- black presets ----

  bool CheckPresets() {
    for (const PackedFile& file : archive_.presets) {
      const std::string name = WithoutExtension(file.name);
      auto preset = std::make_shared<TGcrBlackGenerationVeltraPreset>(strategy_.GetLibrary(), name);
      // Loading the preset is the check of its content, and the loaded object is what StorePresets
      // saves later.
      if (name.empty() || preset->LoadText(file.bytes) != 0) return FailAbout("black preset", name);
      if (library_.SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no).status == 0) {
        const auto own = library_.GetBlackGenerationPresetFac()->GetPreset(name);
        // The same values need no storing and no warning. An own preset that is there but can't be
        // got goes on to Replaces like a different one.
        if (own && own->GetValues() == preset->GetValues()) continue;
        if (!Replaces("black preset " + name, Own::canBeReplaced, [&] {
              return WithLinks(ListStrategiesForPreset(library_, name),
                               library_.GetProcLinkFac()->ListForPreset(name));
            }))
          continue;
      }
      presets_.push_back(std::move(preset));
    }
    return true;
  }
  bool StorePresets() {
    const auto presets = library_.GetBlackGenerationPresetFac();
    using Existing = TGcrBlackGenerationVeltraPresetFac::Existing;
    for (const auto& preset : presets_) {
      const std::string& name = preset->GetPresetName();
      // The former values are copied into a preset of their own before SavePreset runs. The
      // function is queued before the saving too, so a SavePreset that fails also has the former
      // one put back.
      if (presets->GetPresets().contains(name))
        if (const auto own = presets->GetPreset(name))
          takeBack_.push_back([=, former = std::make_shared<TGcrBlackGenerationVeltraPreset>(
                                      strategy_.GetLibrary(), own->GetValues())] {
            presets->SavePreset(former, name, Existing::replace);
          });
      if (presets->SavePreset(preset, {}, Existing::replace) != 0) return FailToStore("black preset", name);
      Advance();
    }
    return true;
  }

  // ---- ink books ----

  bool CheckBooks() {
    const auto database = library_.GetInkDatabase();
    const auto processes = library_.GetProcFac();
    std::vector<std::shared_ptr<TProc>> presses;  // with which the strategy will print
    for (const auto& profile : archive_.profiles)
      presses.push_back(processes->MakeProcFromBuffer(profile.bytes));
    // Without processes in the archive, the strategy prints with the library's processes that the
    // settings name as source and destination.
    if (presses.empty())
      presses = {processes->FindProc(settings_.source), processes->FindProc(settings_.destination)};
    const auto lock = database->Lock();
    for (const auto& [name, guiName, content] : archive_.books) {
      auto book = database->GetJsonBookFactory()->Unpack(content, name, guiName);
      if (!book) return FailAbout("ink book", name);
      // A book that the library doesn't know has nothing to be compared with. Known or not, it is
      // put on the list, and StoreBook decides whether to store it whole or to add single inks.
      if (const auto known = database->ResolveBookName(name)) CompareInks(*book, *known, presses);
      books_.push_back(std::move(book));
    }
    return true;
  }
  // Sorts the arrived inks into those the library's book lacks and those it has with other
  // content. Different content counts just where the strategy prints by the colour of the ink;
  // elsewhere the library's ink stays without a word.
  void CompareInks(TInkBook& arrived, const std::string& known,
                   const std::vector<std::shared_ptr<TProc>>& presses) {
    const auto database = library_.GetInkDatabase();
    const auto book = database->GetJsonForm(known);
    std::vector<std::string> others, missing;
    for (const InkHandle& ink : arrived.GetInks()) {
      const InkHandle own = book ? book->GetInk(ink->GetName()) : nullptr;
      bool isUnknown = false;
      if (!own)
        missing.push_back(ink->GetName());
      else if (PrintsByColourOf({known, ink->GetName()}, settings_, archive_.type, presses) &&
               own->GetContentHash(isUnknown) != ink->GetContentHash(isUnknown)) {
        others.push_back(ink->GetName());
        // Noted whether or not the ink will be replaced. CheckProfiles leaves these inks out, so
        // that the same difference isn't told once for the book and again for a process.
        comparedInks_.insert(own->GetInkInfo());
      }
    }
    // Standard inks are asked about first, so a book that has nothing else counts as one of every
    // library even if it is write protected.
    const bool isProtected = database->BookIsWriteProtected(known);
    const Own state = database->HasStandardInksOnly(known) ? Own::isOfEveryLibrary
                      : isProtected                        ? Own::canOnlyBeRead
                                                           : Own::canBeReplaced;
    const auto listUsers = [&] {
      return library_.GetColTransfFac()->ListForInkBook(known, WithProcessInks::whoseColourCounts);
    };
    // Inks in replacedInks_ are the ones AddInks may overwrite. If Replaces says no, the set stays
    // as it is and the library's inks are kept.
    if (!others.empty() && Replaces("ink " + NameOf(others) + " in book " + known, state, listUsers))
      for (const std::string& ink : others) replacedInks_.insert({known, ink});
    // An unprotected book simply gets the missing inks in AddInks. A protected one is left alone
    // there, so this has to be told now.
    if (!missing.empty() && isProtected)
      warnings_.push_back("The protected book " + known + " lacks ink " + NameOf(missing) + ".");
  }
  // A book can have thousands.
  static std::string NameOf(const std::vector<std::string>& inks) {
    // Cyan, Magenta and Black become "Cyan and 2 more".
    if (inks.size() < 2) return inks.empty() ? "" : inks.front();
    return inks.front() + " and " + std::to_string(inks.size() - 1) + " more";
  }
  bool StoreBooks() {
    for (const auto& book : books_) {
      if (!StoreBook(book)) return false;
      constexpr float kAllBooks = 50;
      // All books together make up 50 points, however many there are: four books advance by 12.5
      // each. With no books the loop doesn't run, so nothing is divided by zero.
      Report(percent_ + kAllBooks / static_cast<float>(books_.size()));
    }
    return true;
  }
  bool StoreBook(const std::shared_ptr<TInkBookJson>& book) {
    const auto database = library_.GetInkDatabase();
    const std::string name = book->GetBookName();
    // Another program may have stored one of that name meanwhile.
    for (int attempt = 0; attempt < 2; ++attempt) {
      // If another program stores the name between this look and Store, which keeps what exists,
      // Store fails. Synchronize then brings the library up to date, and the second round finds
      // the book and adds the inks to it. The lock is released before Synchronize by the inner
      // block.
      if (const auto known = database->ResolveBookName(name)) return AddInks(*book, *known);
      {
        const auto lock = database->Lock();
        if (database->GetJsonBookFactory()->Store(book, TInkBook::Existing::keep)) return true;
      }
      database->Synchronize();
    }
    return FailToStore("ink book", name);
  }
  // Those that the book lacks, and those that are to be replaced.
  bool AddInks(TInkBookJson& from, const std::string& target) {
    const auto database = library_.GetInkDatabase();
    const auto isOfTarget = [&](const TQor::InkInfo& ink) { return EqualsCi(ink.GetBookName(), target); };
    // One ink to be replaced is enough to replace the book of standard inks as a whole. Taking
    // that back destroys the stored book instead of restoring single inks.
    if (database->HasStandardInksOnly(target) && std::ranges::any_of(replacedInks_, isOfTarget)) {
      if (!database->ReplaceStandardInks(from)) return Fail("Could not flush inkbook " + target);
      takeBack_.push_back([=] { database->DestroyBook(target, TInkDatabase::InUse::removeToo); });
      return true;
    }
    // True for an ink that the target has already and that isn't marked for replacement. If this
    // holds for all, the book isn't even opened for editing.
    const auto stays = [&](const InkHandle& ink) {
      return database->NewInkByName(target, ink->GetName()) != nullptr &&
             !replacedInks_.contains({target, ink->GetName()});
    };
    if (database->BookIsWriteProtected(target) || std::ranges::all_of(from.GetInks(), stays)) return true;
    const auto book = database->GetBook(target, TInkDatabase::OpenBook::toEdit);
    if (!book) return Fail("Could not flush inkbook " + target);
    const auto lock = database->Lock();
    // A null handle stands for an ink that was added, so taking it back means removing it;
    // otherwise the former ink is written again.
    std::vector<std::pair<std::string, InkHandle>> changed;  // with what they were
    // The database and the book are captured by value, because a copy of this function goes into
    // takeBack_ and runs after AddInks has returned.
    const auto takeBack = [database, book](const auto& inks) {
      const auto again = database->Lock();
      for (const auto& [name, former] : inks)
        former ? book->ReplaceInk(name, *former) : book->RemoveInk(name);
    };
    for (const InkHandle& ink : from.GetInks()) {
      // The first look was made before the lock was taken, so each ink is looked at again under
      // it.
      if (stays(ink)) continue;  // perhaps since a moment ago
      const std::string& name = ink->GetName();
      const InkHandle former = book->GetInk(name);
      if (!(former ? book->ReplaceInk(name, *ink) : book->AddInk(*ink, {}, name))) {
        // Import can't undo this book yet, as nothing has been queued for it. Hence the inks
        // changed so far are put back here, the added ones too.
        takeBack(changed);
        return Fail(std::string("Could not add ink ").append(name).append(" to book ").append(target));
      }
      changed.emplace_back(name, former);
    }
    if (!book->Flush()) {
      takeBack(changed);
      return Fail("Could not flush inkbook " + target);
    }
    // Once flushed, added inks may stay, and only the replaced ones are kept for taking back. If
    // Red was replaced and Blue added, the list shrinks to Red, and a later failure leaves Blue in
    // the book.
    std::erase_if(changed, [](const auto& ink) { return !ink.second; });
    if (!changed.empty()) takeBack_.push_back([=] { takeBack(changed), book->Flush(); });
    return true;
  }

  // ---- processes ----

  bool CheckProfiles() {
    // Sorts the processes in three ways: nothing to do, ready to be saved as they are, or to be
    // made anew in ReplaceProcess after the books have been stored.
    const auto processes = library_.GetProcFac();
    const auto loading = library_.LockLoading();  // others may import the same
    for (const StrategyArchive::Profile& profile : archive_.profiles) {
      const auto& [name, bytes] = profile;
      const auto own = processes->FindProc(name);
      std::istringstream in(bytes);
      // With an own process of that name the existing one may be given back, so the comparison of
      // process and own below tells whether the archive brings the same one.
      auto process =
          processes->MakeProcFromBinaryStream(in, name, own ? IfExists::UseExisting : IfExists::Refuse);
      const auto others = process ? FindOtherInks(*process, bytes) : std::vector<TQor::InkInfo>();
      std::vector<TQor::InkInfo> inks;  // of books that don't come along
      std::ranges::copy_if(others, std::back_inserter(inks),
                           [&](const TQor::InkInfo& ink) { return !comparedInks_.contains(ink); });
      // Another import may have read the same one, and not stored it yet.
      if (own && (own->IsDatabaseProc() || process != own)) {
        if (process == own && inks.empty()) continue;
        const bool isReadOnly =
            own->IsReadOnly(TProc::CloudRights::ignored) || !own->GetCloudState().MayEdit();
        if (!Replaces("process " + name, isReadOnly ? Own::canOnlyBeRead : Own::canBeReplaced,
                      [&] { return ListStrategiesForProfile(library_, name); }))
          continue;
        // Asked after Replaces, so a process that can't be made ends the import here only if it
        // was to take the place of the library's own.
        if (!process) return FailAbout("process", name);
        replacedProcesses_.push_back(&profile);
        continue;
      }
      if (!process || process->GetFilePath("w", name).empty()) return FailAbout("process", name);
      // Called for its warning, and the answer is ignored: there is no book in the archive to
      // replace these inks from. With Replace nothing is said yet, and ReplaceProcess fails if the
      // inks still differ when it runs.
      if (!inks.empty() && others_ != IfOthers::Replace)
        Replaces("ink " + TellInkNames(inks), Own::canBeReplaced, {});
      // Looks at all differing inks, also those of the archive's books, since the process made
      // here was made before StoreBooks changes any ink.
      if (!others.empty()) {
        replacedProcesses_.push_back(&profile);  // once the books have its inks
        continue;
      }
      processes_.push_back(std::move(process));
    }
    return true;
  }
  bool StoreProfiles() {
    for (const StrategyArchive::Profile* const profile : replacedProcesses_)
      if (!ReplaceProcess(*profile)) return false;
    for (auto& process : processes_) {
      const std::string name = process->GetName();
      if (process->Save(name, false) != 0) {
        // Another program may have stored it meanwhile.
        process.reset();
        library_.Synchronize();
        // A process of that name that turns up after synchronizing counts as stored, and the
        // import goes on with it. The own object is let go before that.
        if (!library_.GetProcFac()->FindProc(name)) return FailToStore("process", name);
      }
      Advance();
    }
    return true;
  }

  // Made of the inks that the books have by now.
  bool ReplaceProcess(const StrategyArchive::Profile& profile) {
    const auto loading = library_.LockLoading();
    const auto processes = library_.GetProcFac();
    std::istringstream in(profile.bytes);
    // The former process is looked up before the new one is made under the same name, and loaded
    // before the new one is saved, because taking back means saving the former object again.
    const auto former = processes->FindProc(profile.name),
               process = processes->MakeProcFromBinaryStream(in, profile.name, IfExists::Replace);
    if (!process || (former && former->Load() != 0)) return FailToStore("process", profile.name);
    // Of books that don't come along.
    const auto inks = FindOtherInks(*process, profile.bytes);
    // By now the books have their new inks, so what still differs can't be helped. Serve accepts
    // the library's inks; otherwise the import fails and what was replaced goes back.
    if (!inks.empty() && others_ != IfOthers::Serve)
      return Fail("The library has its own ink " + TellInkNames(inks) +
                  ", which is not the same and can't be replaced.");
    if (process->Save(profile.name, true) != 0) return FailToStore("process", profile.name);
    if (former) takeBack_.push_back([=] { former->Save(former->GetName(), true); });
    Advance();
    return true;
  }

  // ---- refinements ----

  bool CheckRefinements() {
    if (const auto& file = archive_.linkRefinement) {
      linkRefinement_ = TProcLinkRefinement::FromText(file->bytes);
      if (!linkRefinement_ || WithoutExtension(file->name).empty())
        return FailAbout("device link refinement", file->name);
    }
    for (const auto& [name, text, measurements] : archive_.refinements)
      if (name.empty() || !TProcRefinement::AreSound(strategy_.GetLibrary(), {name, text, measurements}))
        return FailAbout("refinement", name);
    // Compared after all have proved sound, so a damaged refinement is reported as such and not
    // hidden behind a difference.
    CompareRefinements();
    return true;
  }
  void CompareRefinements() {
    const auto linkRefinements = library_.GetProcLinkRefinementFactory();
    if (linkRefinement_) {
      const std::string name = WithoutExtension(archive_.linkRefinement->name);
      if (!linkRefinements->Find(name).empty()) {
        const auto own = linkRefinements->Load(name);
        const bool isTheSame = own && own->ToText() == linkRefinement_->ToText();
        // Resetting it is how StoreRefinements learns that there is nothing to store, be it that
        // both are the same or that the library's own stays. With the same text Replaces isn't
        // asked, so no warning arises.
        if (isTheSame || !Replaces("device link refinement " + name, Own::canBeReplaced, [&] {
              return WithLinks(ListStrategiesForRefinement(library_, name),
                               library_.GetProcLinkFac()->ListForRefinement(name));
            }))
          linkRefinement_.reset();
      }
    }
    for (const auto& [name, text, measurements] : archive_.refinements) {
      const TProcRefinement::StoredFiles files{name, text, measurements};
      const auto own = TProcRefinement::ReadFiles(library_, name);
      // An own refinement that is missing or unsound is no rival: the archive's is stored without
      // asking. Otherwise equal files are skipped, and different ones go through Replaces without
      // a list of users.
      if (own && TProcRefinement::AreSound(strategy_.GetLibrary(), *own) &&
          (*own == files || !Replaces("refinement " + name, Own::canBeReplaced, {})))
        continue;
      refinements_.push_back(files);
    }
  }
  bool StoreRefinements() {
    if (linkRefinement_) {
      const std::string name = WithoutExtension(archive_.linkRefinement->name);
      const auto refinements = library_.GetProcLinkRefinementFactory();
      // Read before Save overwrites it. If there was none, nothing is queued, and the new one may
      // stay after a failure.
      const auto former = refinements->Load(name);
      if (refinements->Save(*linkRefinement_, name) != 0) return FailToStore("device link refinement", name);
      if (former) takeBack_.push_back([=] { refinements->Save(*former, name); });
      Advance();
    }
    for (const auto& files : refinements_) {
      const auto former = TProcRefinement::ReadFiles(library_, files.name);
      if (TProcRefinement::Store(library_, files) != 0) return FailToStore("refinement", files.name);
      if (former) takeBack_.push_back([this, former] { TProcRefinement::Store(library_, *former); });
    }
    return true;
  }

  // ---- the device link ----

  bool CheckLink() {
    if (!archive_.link) return true;
    if (!CheckProduct(archive_.link->product)) return false;
    // Just a named link can meet one of the library. A cached one belongs to the strategy and
    // isn't compared.
    hasLink_ = settings_.linkPolicy == Policy::Named && KeepLink(archive_.link->product, settings_.linkName);
    return true;
  }
  bool CheckProduct(const std::string& product) {
    return IsForLinks(library_, product) ||
           Fail("Could not import device link - Product " + product + " is not for device links");
  }
  // A named link is unpacked into the library unless hasLink_ says that the library's own serves.
  // A cached one is kept in cachedLink_ until TakeText gives it to the strategy. With other
  // policies the archive's link is passed over.
  bool StoreLink() {
    if (!archive_.link) return true;
    const std::string& name = settings_.linkName;
    std::string error;
    // Captures error by reference, so it tells what the unpacking wrote there after this line.
    const auto fail = [&] {
      return Fail("Could not import device link " + name + " - " + error + TellReasons(error));
    };
    if (settings_.linkPolicy == Policy::Named) {
      const auto links = library_.GetProcLinkFac();
      const auto former = links->FindPresentLink(archive_.link->product, name);
      if (!hasLink_ && !UnpackLink(library_, *archive_.link, name, error)) return fail();
      if (!hasLink_ && former) takeBack_.push_back([=] { links->SaveProcLinkInDB(former); });
    } else if (settings_.linkPolicy == Policy::Cached) {
      auto link = UnpackLoosely(library_, *archive_.link, error);
      if (!link) return fail();
      TellOfOtherSources(*link);
      if (link->HoldsFile()) cachedLink_ = std::move(link);
    }
    Advance();
    return true;
  }
  // False when the library has none of that name, and when the archive's takes its place.
  bool KeepLink(const std::string& product, const std::string& name) {
    const auto links = library_.GetProcLinkFac();
    const auto own = links->FindPresentLink(product, name);
    // A link can be present without being found as an object. It then can't be packed for
    // comparison and counts as different.
    if (!own && !links->IsProcLinkPresent(product, name)) return false;
    std::string error;
    const auto packed = own ? PackLink(*own, error) : std::nullopt;
    // Both are packed alike, and the link is the same if tables and refinement are. Its name and
    // product were already the key of the search.
    if (packed && packed->tables == archive_.link->tables && packed->refinement == archive_.link->refinement)
      return true;
    return !Replaces("device link " + name, Own::canBeReplaced,
                     [&] { return ListStrategiesForLink(library_, product, name); });
  }
  // Tables of the engine are made anew for the processes that the library has.
  void TellOfOtherSources(const TProcLink& link) {
    const TProcLinkPar& par = link.GetProcLinkPar();
    // Concerns links made with a function of the host. If the digest of the sources stored with
    // the link equals that of the processes here, there is nothing to tell.
    if (!par.isUserDefined || link.GetStored().sources == DigestOfSources(par)) return;
    warnings_.push_back(
        "The device link has the colours of a function, and was made for other processes than the library "
        "has. Make it again.");
  }

  // ---- curves ----

  bool CheckCurves() {
    for (const PackedFile& file : archive_.curves) {
      const std::string name = WithoutExtension(file.name);
      const std::string curve = Mavel::FileNameOf(name, Mavel::kDotGainType);
      const auto& files = library_.GetCurveFiles();
      static constexpr std::array kTypes{CurveType::DotGain, CurveType::CalibrationSet, CurveType::Strategy};
      // Damaged means damaged as every one of the three types; a curve that can be read as one of
      // them is sound.
      const auto isDamaged = [](const std::string& bytes) {
        return std::ranges::all_of(kTypes, [&](CurveType type) {
          return MavelCheckContent(bytes, CurveTypeToMavelType(type)) == Mavel::Damaged;
        });
      };
      // Curves of all these types have one folder.
      if (const auto own = files ? files->BytesOf({curve}) : std::nullopt; own && !isDamaged(*own)) {
        if (*own == file.bytes) continue;
        const bool mayEdit = library_.GetCurveFactory()->FindUsedCurve(name)->GetCloudState().MayEdit();
        if (!Replaces("curve " + name, mayEdit ? Own::canBeReplaced : Own::canOnlyBeRead, [&] {
              // Besides strategies, other curves can refer to this one and would change with it,
              // so they are named too.
              auto users = ListStrategiesForCurve(library_, curve);
              for (const auto& [user, type] :
                   library_.GetCurveFactory()->FindReferencingCurves(name, CurveType::DotGain))
                users.push_back("curve " + user);
              return users;
            }))
          continue;
      }
      // The first type whose check succeeds is taken, so the order of kTypes decides if the
      // content fits several. This is done for curves that are to be stored, not for those skipped
      // above.
      const auto type = std::ranges::find_if(kTypes, [&](CurveType t) {
        return MavelCheckContent(file.bytes, CurveTypeToMavelType(t)) == Mavel::Done;
      });
      if (!files || !IsPlainName(name) || type == kTypes.end()) return FailAbout("curve", file.name);
      curves_.push_back({curve, *type, &file.bytes});
    }
    return true;
  }
  bool StoreCurves() {
    const auto curves = library_.GetCurveFactory();
    for (const auto& [name, type, bytes] : curves_) {
      // Holds copies of the factory and the name, because it is also used for taking back, after
      // this round of the loop has ended.
      const auto write = [=, name = name](CurveType as, const std::string& content) {
        std::istringstream in(content);
        return curves->WriteCurveFromStream(name, as, in);
      };
      // Bytes and type of the former curve are fetched before the new one is written. Both are
      // needed to take it back, as the new one may be of another type under the same name.
      const auto content = library_.GetCurveFiles()->BytesOf({name});
      const auto former = content ? curves->FindUsedCurve(name) : nullptr;
      if (!write(type, *bytes)) return FailToStore("curve", name);
      if (former) takeBack_.push_back([=, as = former->GetType()] { write(as, *content); });
      Advance();
    }
    return true;
  }

  bool FailAbout(const std::string& what, const std::string& name) {
    return Fail("The " + what + " " + name + " in the archive cannot be read");
  }
  bool FailToStore(const std::string& what, const std::string& name) {
    return Fail("The " + what + " " + name + " cannot be stored" + TellReasons());
  }
  // Leaves the reasons out if the known text contains them already, so that an error which quotes
  // them isn't followed by the same words again.
  std::string TellReasons(const std::string& known = {}) const {
    const std::string reasons = ReasonsSince(told_);
    return known.find(reasons) != known.npos ? "" : "\n" + reasons;
  }
  // Cuts at the last dot: "a.b.json" gives "a.b". Without a dot the whole name stays, and ".json"
  // gives an empty name, which the checks of presets and link refinements refuse.
  static std::string WithoutExtension(const std::string& file) { return file.substr(0, file.rfind('.')); }

  const IfOthers others_;
  TColTransf& strategy_;
  TLibrary& library_;
  const StrategyFile text_;
  const StrategyArchive archive_;
  const StrategySettings settings_;  // of the text
  const TransferProgress& progress_;
  // The mark from which ReasonsSince reads; Import sets it between checking and storing.
  std::size_t told_ = 0;  // before anything is stored
  float percent_ = 0;
  std::vector<std::string> warnings_;

  bool hasOthers_ = false, hasReadOnly_ = false;  // that the strategy would print with
  std::vector<std::string> replaced_;
  // Filled in the order of storing and run in reverse by TakeBack. What was merely added has no
  // entry.
  std::vector<std::function<void()>> takeBack_;  // what was replaced

  // What the library lacks, or has otherwise.
  std::set<TQor::InkInfo> comparedInks_, replacedInks_;  // with those of the archive's books
  // These point into archive_, which is const and lives as long as this object, so they stay valid
  // until StoreProfiles uses them.
  std::vector<const StrategyArchive::Profile*> replacedProcesses_;
  std::vector<std::shared_ptr<TGcrBlackGenerationVeltraPreset>> presets_;
  std::vector<std::shared_ptr<TInkBookJson>> books_;
  std::vector<std::shared_ptr<TProc>> processes_;
  std::optional<TProcLinkRefinement> linkRefinement_;
  std::vector<TProcRefinement::StoredFiles> refinements_;
  // Set by CheckLink and read by StoreLink, which then neither unpacks the archive's link nor
  // queues a former one.
  bool hasLink_ = false;  // the library, of that name
  std::shared_ptr<TProcLink> cachedLink_;
  struct Curve {
    std::string name;
    CurveType type;
    // Points to the bytes in archive_ and doesn't own them.
    const std::string* bytes;
  };
  std::vector<Curve> curves_;
};

// Words of its own for a file that is no archive and for one without a usable description; any
// other failure brings its text along.
std::string ExplainFailure(const ArchiveFailure& failure, const fs::path& file) {
  if (failure.at == ArchiveFailure::description) return "Archive is not a Color Strategy.";
  if (failure.at == ArchiveFailure::opening && failure.status == FilePacker::noArchive)
    return "The file is not a valid archive, or the archive is not a Color Strategy - " +
           Ostrel::ToUTF8String(file);
  return failure.text;
}

}  // namespace

// Gives 0 on success. The private tags are cleared at once and filled at the end, so a caller
// finds them empty after any failure.
int ImportStrategy(TColTransf& strategy, const fs::path& file, const TransferProgress& progress,
                   std::map<std::string, StrategyArchive::Tags>& privateTags, IfOthers others) {
  privateTags.clear();
  // Taken before IsLoaded is asked and held to the end, so that the library can't be closed
  // between the question and the import.
  const auto loaded = strategy.GetLibrary()->StayLoaded();
  if (!strategy.GetLibrary()->IsLoaded()) return strategy.Fail("TColTransf::Import : The library is closed.");
  ArchiveFailure failure;
  auto archive = ReadStrategyArchive(file, ArchivePart::all, failure);
  if (!archive) return strategy.Fail("TColTransf::Import : " + ExplainFailure(failure, file));
  // The tags are moved out first, because the next line gives the archive away.
  auto tags = std::move(archive->privateTags);
  // The reason has already been set on the strategy, so just the number is returned.
  if (!Importing(strategy, *std::move(archive), progress, others).Import()) return -1;
  privateTags = std::move(tags);
  // The steps needn't add up to 100, for example with an archive that brings few parts, so the end
  // is reported explicitly.
  if (progress) progress(100);
  return 0;
}
