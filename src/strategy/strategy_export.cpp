/*
 * Packs a strategy and, as far as the request asks, the inks, profiles, refinements, device link
 * and curves it uses into one archive. ExportStrategy runs two stages: Packing first collects
 * everything in memory, and only then does WriteStrategyArchive touch the file, so a part that
 * can't be packed leaves the file as it was. Progress is reported between the steps, and the
 * caller may change the strategy while it is told; Packing then throws, and everything is packed
 * anew without progress.
 */
#include <algorithm>
#include <array>
#include <sstream>

#include "curve/tcorrectionpit.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/curves/resource.h"
#include "platform/files/files.h"
#include "platform/resourcedb/marked_text.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tproc.h"
#include "refinement/tprocrefinement.h"
#include "strategy/job/referenced_inks.h"
#include "strategy/strategy_record.h"
#include "strategy/strategy_transfer.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

using Policy = TQor::ColTransfDeviceLinkPolicy;
using TQor::InkBookType;
using TQor::InkInfo;

std::string ExportToStream(TColTransf& strategy) {
  return MarkedText::Format(strategy.WriteRdbOutput(strategy.GetSettings().linkName), "=\t");
}

namespace {

// Gathers all that an archive is to hold, before anything is written.
class Packing {
 public:
  // Keeps references to the strategy's own settings and to the request, so both must outlive the
  // object, and a change of the settings would show in the middle of packing. Report guards
  // against that.
  Packing(TColTransf& strategy, const StrategyExport& request)
      : strategy_(strategy),
        settings_(strategy.GetSettings()),
        library_(*strategy.GetLibrary()),
        request_(request) {}

  // Nothing, with the error in the strategy.
  std::optional<StrategyArchive> Pack() {
    if (IsCloudCache(strategy_)) return Fail("Cannot export cloud color strategies");
    archive_.type = strategy_.GetType();
    archive_.text = ExportToStream(strategy_);
    Report(10);
    archive_.engineVersion = strategy_.GetRequiredEngineVersion();
    archive_.isReadOnly = library_.GetColTransfFac()->IsWriteProtected(strategy_.GetName());
    Report(15);
    // Stops at the first step that fails. The order matters for the progress, too: PackRefinements
    // and PackCurves add 5 to what the steps before them reached.
    const bool isPacked = PackPresets() && (!Wants(StrategyExport::inks) || PackInks()) &&
                          (!Wants(StrategyExport::profiles) || PackProfiles()) &&
                          (!Wants(StrategyExport::refinements) || PackRefinements()) &&
                          (!Wants(StrategyExport::deviceLink) || PackLinkOfStrategy()) &&
                          (!Wants(StrategyExport::curves) || PackCurves());
    if (!isPacked) return std::nullopt;
    return std::move(archive_);
  }

 private:
  // What every function here answers when it fails.
  struct Failure {
    // One value for both kinds of function: it turns into false where a step answers bool, and
    // into nothing where Pack answers an archive.
    operator bool() const { return false; }
    operator std::optional<StrategyArchive>() const { return std::nullopt; }
  };
  Failure Fail(const std::string& text) {
    strategy_.Fail("TColTransf::Export : " + text);
    return {};
  }
  bool Wants(StrategyExport::Content content) const { return (request_.contents & content) != 0; }
  void Report(float percent) {
    percent_ = percent;
    // The callback may change the strategy, and what is gathered could then belong to two
    // different states. The number of changes before and after tells, and the exception leaves it
    // to ExportStrategy to start again.
    const int changes = strategy_.CountChanges();
    if (request_.progress) request_.progress(percent);
    if (strategy_.CountChanges() != changes) throw TColTransf::Changed();
  }

  bool PackPresets() {
    for (const auto& set : {settings_.process.gcr, settings_.special.gcr}) {
      const std::string& name = set->GetName();
      const bool isPreset = set->GetKind() == TProcLinkGCRPar::Kind::Preset;
      if (name.empty()) continue;
      // Named for each use but packed once: a preset used in both sets gives two names and one
      // file. Sets of another kind are names alone.
      archive_.presetNames.push_back({name, isPreset ? "veltra" : "classic"});
      const std::string file = name + ".json";
      if (!isPreset || std::ranges::count(archive_.presets, file, &PackedFile::name) > 0) continue;
      const auto found = library_.SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no);
      auto bytes = ReadFile(found.path);
      if (!bytes) return Fail(file + " not found");
      archive_.presets.push_back({file, *std::move(bytes)});
    }
    return true;
  }

  // ---- inks ----

  bool PackInks() {
    const auto& inks = strategy_.GetReferencedInks();
    if (inks.empty()) return Fail("GetReferencedInks failed for strategy " + strategy_.GetName());
    Report(20);
    Report(30);
    archive_.inkNames.emplace();
    std::map<std::string, std::vector<std::string>, LessCi> books;
    const auto count = static_cast<int>(inks.size());
    int added = 0;
    for (const InkInfo& ink : inks) {
      const auto place = FindPlace(ink);
      // FindPlace has left the error already. Inks found elsewhere are not even named; those of
      // protected books are named without coming along.
      if (place == Place::missing) return false;
      if (place == Place::elsewhere) continue;
      archive_.inkNames->push_back(ink);
      if (place == Place::isProtected) continue;
      books[ink.GetBookName()].push_back(ink.GetInkName());
      // The division is one of whole numbers: the second of three inks gives 20 * 2 / 3 = 13, so
      // 43 is reported.
      Report(static_cast<float>(30 + 20 * ++added / count));
    }
    Report(50);
    for (const auto& [book, names] : books) {
      if (!PackBook(book, names)) return false;
      Report(static_cast<float>(50 + 20 * archive_.books.size() / books.size()));
    }
    Report(70);
    return true;
  }

  // Where the ink is: in a book that comes along, in one that every library has as it is, or elsewhere: in a
  // process alone, as the colours of a screen, or in jobs.
  enum class Place { book, isProtected, elsewhere, missing };
  Place FindPlace(const InkInfo& ink) {
    const auto database = library_.GetInkDatabase();
    const std::string &book = ink.GetBookName(), &name = ink.GetInkName();
    if (database->NewInkByInfo(ink)) {
      // Some libraries have inks of their own in the place of those that most have.
      if (database->HasStandardInksOnly(book)) return Place::book;
      const InkBookType type = database->GetTypeOfBook(book);
      const bool isProtected = database->BookIsWriteProtected(book);
      if (isProtected && (type == InkBookType::Cloud || type == InkBookType::UsedToBeCloud))
        strategy_.Warn("TColTransf::Export : The ink " + name + " of the shared book " + book +
                       " doesn't come along: others may have another one.");
      if (isProtected) return Place::isProtected;
      // Only books without protection get here. One that is UsedToBeCloud is not in the list and
      // fails below.
      constexpr std::array kOwn{InkBookType::Local, InkBookType::PositionFile, InkBookType::Cloud};
      if (std::ranges::count(kOwn, type) > 0) return Place::book;
      Fail("The ink book " + book + " of ink " + name + " belongs to others, and must not be copied");
      return Place::missing;
    }
    const auto isIt = [&](const InkInfo& named) { return named == ink; };
    // An ink that only the processes name needs no book. Any other that isn't in the database
    // stops the export if its colour is needed, and otherwise gets a warning.
    if (!AnyReferencedInk(strategy_, WithProcessInks::no, isIt)) return Place::elsewhere;
    const std::string text = name + " in book " + book + " not found";
    if (NeedsColourOf(strategy_, ink)) {
      Fail(text);
      return Place::missing;
    }
    strategy_.Warn("TColTransf::Export : " + text);
    return Place::elsewhere;
  }

  bool PackBook(const std::string& name, const std::vector<std::string>& inks) {
    const auto database = library_.GetInkDatabase();
    auto content = database->PackInks(name, inks);
    if (!content) return Fail("Can not export ink book " + name);
    archive_.books.push_back({name, database->GetBookGuiName(name), *std::move(content)});
    return true;
  }

  // ---- what it converts between, and with ----

  bool PackProfiles() {
    const auto names = strategy_.GetSrcDstProfileNames().WithDefaults();
    archive_.profileNames = {names.source, names.destination};
    const auto source = strategy_.LoadSrcProc(), destination = strategy_.LoadDstProc();
    if (!PackProfile(names.source, source, request_.sourceTags)) return false;
    Report(75);
    // One process for both source and destination comes along once, with the tags of the source.
    if (destination != source && !PackProfile(names.destination, destination, request_.destinationTags))
      return false;
    Report(85);
    return true;
  }
  bool PackProfile(const std::string& name, const std::shared_ptr<TProc>& process,
                   const StrategyArchive::Tags& tags) {
    std::ostringstream stream;
    if (!process || process->Export(stream, {}) != 0) return Fail("Cannot export process " + name);
    archive_.profiles.push_back({name, std::move(stream).str()});
    if (!tags.empty()) archive_.privateTags[name] = tags;
    return true;
  }

  bool PackRefinements() {
    const auto refinements = library_.GetProcLinkRefinementFactory();
    if (const auto refinement = refinements->Load(settings_.linkRefinement))
      archive_.linkRefinement = {settings_.linkRefinement + "." + std::string(refinement->GetFileExtension()),
                                 refinement->ToText()};
    for (const std::string& name : strategy_.ListPressRefinements())
      if (auto files = TProcRefinement::ReadFiles(library_, name))
        archive_.refinements.push_back({name, std::move(files->refinement), std::move(files->measurements)});
    // Relative, since the steps before may not have run: 20 after the presets alone, 90 after the
    // profiles.
    Report(percent_ + 5);
    return true;
  }

  bool PackLinkOfStrategy() {
    const std::string &product = settings_.linkProduct, &name = settings_.linkName;
    // Set even when no link follows, so that the archive can tell a count of 0.
    archive_.linkNames.emplace();
    if (settings_.linkPolicy != Policy::FromSettings && !name.empty()) {
      const auto links = library_.GetProcLinkFac();
      const auto link = links->FindPresentLink(product, name);
      if (!link) {
        error_mess_fl("TColTransf::Export : Error finding device link " + name);
        return false;
      }
      std::string error;
      archive_.link = PackLink(*link, error);
      // Comes before the check, so that the acceleration is unloaded whether packing succeeded or
      // not.
      link->UnloadAcceleration();
      if (!archive_.link) return Fail(error);
      archive_.linkNames->push_back({product, name});
    }
    Report(95);
    return true;
  }

  bool PackCurves() {
    archive_.curveNames.emplace();
    // An empty default is skipped here and gets no name. The uses below all go through PackCurve,
    // which lists a name for each, empty or not.
    if (!settings_.defaultDgc.empty() && !PackCurve(settings_.defaultDgc)) return false;
    for (const auto* const uses : {&settings_.inkBasedDgcs, &settings_.tuningCurves})
      for (const InkCurve& use : *uses)
        if (!PackCurve(use.curve)) return false;
    Report(percent_ + 5);
    return true;
  }
  bool PackCurve(const std::string& curve) {
    const std::string file = Mavel::FileNameOf(curve, Mavel::kDotGainType);
    const std::string name = file.substr(0, file.rfind('.'));
    // Listed before the test for repeats: uses of A, none and A give the names A, empty and A, but
    // one file.
    archive_.curveNames->push_back(name);
    if (name.empty() || std::ranges::count(archive_.curves, file, &PackedFile::name) > 0) return true;
    const auto& files = library_.GetCurveFiles();
    auto bytes = files ? files->BytesOf({file}) : std::nullopt;
    if (!bytes) return Fail("dgc file " + name + " could not be found");
    archive_.curves.push_back({file, *std::move(bytes)});
    return true;
  }

  TColTransf& strategy_;
  const StrategySettings& settings_;
  const TLibrary& library_;
  const StrategyExport& request_;
  StrategyArchive archive_;
  float percent_ = 0;
};

}  // namespace

int ExportStrategy(TColTransf& strategy, const fs::path& archive, const StrategyExport& request) {
  // Held until the function returns, so over both attempts at packing and the writing.
  const auto loaded = strategy.GetLibrary()->StayLoaded();
  const auto pack = [&](const StrategyExport& wanted) {
    // Clears the error of an earlier attempt, so that only what the last one reports is left. Each
    // attempt has a Packing of its own and starts with an empty archive.
    strategy.SetError({}, false);
    return Packing(strategy, wanted).Pack();
  };
  std::optional<StrategyArchive> packed;
  try {
    packed = pack(request);
  } catch (const TColTransf::Changed&) {
    // Who is not asked again changes nothing more.
    StrategyExport withoutProgress = request;
    withoutProgress.progress = nullptr;
    packed = pack(withoutProgress);
  }
  if (!packed) return -1;
  // Packing has access to the strategy for its errors, but writing hasn't, so its text is handed
  // over here.
  if (ArchiveFailure failure; !WriteStrategyArchive(archive, *packed, failure))
    return strategy.Fail("TColTransf::Export : " + failure.text);
  // Tells the original request even after a second attempt without progress. The file is written
  // by now, so a change of the strategy no longer matters to it.
  if (request.progress) request.progress(100);
  return 0;
}
