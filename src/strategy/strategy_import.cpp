#include <algorithm>
#include <array>
#include <sstream>

#include "curve/tcurvefactory.h"
#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/link_sources.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "ink/presses_of_inks.h"
#include "library/tlibrary.h"
#include "platform/curves/resource.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"
#include "refinement/tprocrefinement.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_transfer.h"
#include "strategy/tcoltransf.h"

using Policy = TQor::ColTransfDeviceLinkPolicy;
using IfOthers = TQor::ColTransfImportIfOthers;
using TQor::CurveType;

namespace {

// The cached link of the strategy, when a text comes back to it and a function of the host has made the link:
// nobody can make that anew. Else null.
std::shared_ptr<TProcLink> CopyLinkOfHost(const TColTransf& strategy, const TopicText& text) {
  const StrategySettings& settings = strategy.GetSettings();
  const auto links = strategy.GetLibrary()->GetProcLinkFac();
  std::string name;
  str_search_rdb(text, "Default Conversions", "CMYK Process Link", name);
  if (!links || settings.linkPolicy != Policy::Cached || name.empty() ||
      !EqualsCi(TQor_DecodeIllegalCharacters(name), settings.linkName))
    return nullptr;
  const auto link = links->FindProcLink(settings.linkProduct, settings.linkName);
  auto copy =
      link && link->GetProcLinkPar().isUserDefined ? link->Copy(TProcLinkFac::MakeUniqueName()) : nullptr;
  if (copy) links->List(copy);
  return copy;
}

}  // namespace

int ImportFromStream(TColTransf& strategy, std::string_view text) {
  const auto topics = TopicText::Parse(text);
  strategy.TakeText(topics, CopyLinkOfHost(strategy, topics));
  return 0;
}

namespace {

// Everything is looked at before anything is stored, so that a damaged archive changes nothing. What is then
// stored is whole in itself: a program that is killed leaves a library that opens.
class Importing {
 public:
  Importing(TColTransf& strategy, StrategyArchive archive, const TransferProgress& progress, IfOthers others)
      : others_(others),
        strategy_(strategy),
        library_(*strategy.GetLibrary()),
        text_(StrategyFile::Parse(archive.text)),
        archive_(std::move(archive)),
        progress_(progress) {}

  bool Import() {
    Report(10);
    const bool isSound = CheckText() && CheckPresets() && CheckBooks() && CheckProfiles() &&
                         CheckRefinements() && CheckLink() && CheckCurves() && CheckOthers();
    if (!isSound) return false;
    Report(15);
    return StorePresets() && StoreBooks() && StoreProfiles() && StoreRefinements() && StoreLink() &&
           StoreCurves() && TakeText();
  }

 private:
  bool Fail(const std::string& text) {
    strategy_.Fail("TColTransf::Import : " + text);
    return false;
  }
  void Report(float percent) {
    constexpr float kMost = 100;
    percent_ = std::min(percent, kMost);
    if (progress_) progress_(percent_);
  }
  void Advance() { Report(percent_ + 5); }

  // What the library has stays. With another one than at home the strategy would print otherwise.
  void Keep(const std::string& what, bool isTheSame) {
    if (!isTheSame) warnings_.push_back("The library has its own " + what + ", which is not the same.");
  }
  bool CheckOthers() {
    if (others_ == IfOthers::Serve || warnings_.empty()) return true;
    std::string all;
    for (const std::string& text : warnings_) all += " " + text;
    return Fail("Nothing was imported." + all);
  }

  // The strategy itself.
  bool CheckText() {
    if (archive_.type != strategy_.GetType() || text_.GetType() != archive_.type)
      return Fail("Archive is not a Color Strategy.");
    if (text_.isDamaged) return Fail("The strategy in the archive is damaged");
    if (std::max(archive_.engineVersion, text_.GetEngineVersion()) > kEngineVersion)
      return Fail("The strategy needs a newer version of the engine");
    std::string product;
    str_search_rdb(text_.text, "Default Conversions", "CMYK Product", product);
    const StrategySettings settings = ReadSettings(text_.text, archive_.type, library_);
    const std::string& light = settings.illuminant;
    // The strategy tells it by itself, once it has come.
    if (others_ == IfOthers::Refuse && !light.empty() && !library_.GetIlluminant(light))
      warnings_.push_back("The library lacks the light " + light + ".");
    if (const std::string other = TellOtherLight(library_, settings); !other.empty())
      warnings_.push_back(other);
    return product.empty() || CheckProduct(product);
  }
  bool TakeText() {
    strategy_.SetName("_tmp_");
    strategy_.TakeText(text_.text, std::move(cachedLink_));
    if (!strategy_.IsUsable()) return false;
    for (const std::string& text : warnings_) strategy_.Warn("TColTransf::Import : " + text);
    return true;
  }

  // ---- black presets ----

  bool CheckPresets() {
    for (const PackedFile& file : archive_.presets) {
      const std::string name = WithoutExtension(file.name);
      auto preset = std::make_shared<TGcrBlackGenerationVeltraPreset>(strategy_.GetLibrary(), name);
      if (name.empty() || preset->LoadText(file.bytes) != 0) return FailAbout("black preset", name);
      if (library_.SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no).status == 0) {
        const auto own = library_.GetBlackGenerationPresetFac()->GetPreset(name);
        Keep("black preset " + name, own && own->GetValues() == preset->GetValues());
        continue;
      }
      presets_.push_back(std::move(preset));
    }
    return true;
  }
  bool StorePresets() {
    const auto presets = library_.GetBlackGenerationPresetFac();
    for (const auto& preset : presets_) {
      if (presets->SavePreset(preset, {}, TGcrBlackGenerationVeltraPresetFac::Existing::keep) != 0)
        return FailToStore("black preset", preset->GetPresetName());
      Advance();
    }
    return true;
  }

  // ---- ink books ----

  bool CheckBooks() {
    const auto database = library_.GetInkDatabase();
    const auto lock = database->Lock();
    for (const auto& [name, guiName, content] : archive_.books) {
      auto book = database->GetJsonBookFactory()->Unpack(content, name, guiName);
      if (!book) return FailAbout("ink book", name);
      if (const auto known = database->ResolveBookName(name)) CompareInks(*book, *known);
      books_.push_back(std::move(book));
    }
    return true;
  }
  void CompareInks(TInkBook& arrived, const std::string& known) {
    const auto database = library_.GetInkDatabase();
    const auto book = database->GetJsonForm(known);
    std::vector<std::string> others, missing;
    for (const InkHandle& ink : arrived.GetInks()) {
      const InkHandle own = book ? book->GetInk(ink->GetName()) : nullptr;
      bool isUnknown = false;
      if (!own)
        missing.push_back(ink->GetName());
      else if (own->GetContentHash(isUnknown) != ink->GetContentHash(isUnknown))
        others.push_back(ink->GetName());
    }
    Keep("ink " + NameOf(others) + " in book " + known, others.empty());
    if (!missing.empty() && database->BookIsWriteProtected(known))
      warnings_.push_back("The protected book " + known + " lacks ink " + NameOf(missing) + ".");
  }
  // A book can have thousands.
  static std::string NameOf(const std::vector<std::string>& inks) {
    if (inks.size() < 2) return inks.empty() ? "" : inks.front();
    return inks.front() + " and " + std::to_string(inks.size() - 1) + " more";
  }
  bool StoreBooks() {
    for (const auto& book : books_) {
      if (!StoreBook(book)) return false;
      constexpr float kAllBooks = 50;
      Report(percent_ + kAllBooks / static_cast<float>(books_.size()));
    }
    return true;
  }
  bool StoreBook(const std::shared_ptr<TInkBookJson>& book) {
    const auto database = library_.GetInkDatabase();
    const std::string name = book->GetBookName();
    // Another program may have stored one of that name meanwhile.
    for (int attempt = 0; attempt < 2; ++attempt) {
      if (const auto known = database->ResolveBookName(name)) return AddMissingInks(*book, *known);
      {
        const auto lock = database->Lock();
        if (database->GetJsonBookFactory()->Store(book, TInkBook::Existing::keep)) return true;
      }
      database->Synchronize();
    }
    return FailToStore("ink book", name);
  }
  bool AddMissingInks(TInkBook& from, const std::string& target) {
    const auto database = library_.GetInkDatabase();
    const auto has = [&](const InkHandle& ink) {
      return database->NewInkByName(target, ink->GetName()) != nullptr;
    };
    if (database->BookIsWriteProtected(target) || std::ranges::all_of(from.GetInks(), has)) return true;
    const auto book = database->GetBook(target, TInkDatabase::OpenBook::toEdit);
    if (!book) return Fail("Could not flush inkbook " + target);
    const auto lock = database->Lock();
    std::vector<std::string> added;
    const auto takeBack = [&] {
      for (const std::string& ink : added) book->RemoveInk(ink);
    };
    for (const InkHandle& ink : from.GetInks()) {
      if (has(ink)) continue;  // perhaps since a moment ago
      if (!book->AddInk(*ink, {}, ink->GetName())) {
        takeBack();
        return Fail("Could not add ink " + ink->GetName() + " to book " + target);
      }
      added.push_back(ink->GetName());
    }
    if (book->Flush()) return true;
    takeBack();
    return Fail("Could not flush inkbook " + target);
  }

  // ---- processes ----

  bool CheckProfiles() {
    const auto processes = library_.GetProcFac();
    const auto loading = library_.LockLoading();  // others may import the same
    for (const auto& [name, bytes] : archive_.profiles) {
      const auto own = processes->FindProc(name);
      std::istringstream in(bytes);
      auto process =
          processes->MakeProcFromBinaryStream(in, name, own ? IfExists::UseExisting : IfExists::Refuse);
      const std::string inks = process ? TellOtherInks(*process, bytes) : "";
      // Another import may have read the same one, and not stored it yet.
      if (own && (own->IsDatabaseProc() || process != own)) {
        Keep("process " + name, process == own && inks.empty());
        continue;
      }
      Keep("ink " + inks, inks.empty());
      if (!process || process->GetFilePath("w", name).empty()) return FailAbout("process", name);
      processes_.push_back(std::move(process));
    }
    return true;
  }
  bool StoreProfiles() {
    for (auto& process : processes_) {
      const std::string name = process->GetName();
      if (process->Save(name, false) != 0) {
        // Another program may have stored it meanwhile.
        process.reset();
        library_.Synchronize();
        if (!library_.GetProcFac()->FindProc(name)) return FailToStore("process", name);
      }
      Advance();
    }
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
    CompareRefinements();
    return true;
  }
  void CompareRefinements() {
    const auto linkRefinements = library_.GetProcLinkRefinementFactory();
    if (linkRefinement_) {
      const std::string name = WithoutExtension(archive_.linkRefinement->name);
      if (!linkRefinements->Find(name).empty()) {
        const auto own = linkRefinements->Load(name);
        Keep("device link refinement " + name, own && own->ToText() == linkRefinement_->ToText());
        linkRefinement_.reset();
      }
    }
    for (const auto& [name, text, measurements] : archive_.refinements) {
      const TProcRefinement::StoredFiles files{name, text, measurements};
      if (TProcRefinement::Load(strategy_.GetLibrary(), name))
        Keep("refinement " + name, TProcRefinement::ReadFiles(library_, name) == files);
      else
        refinements_.push_back(files);
    }
  }
  bool StoreRefinements() {
    if (linkRefinement_) {
      const std::string name = WithoutExtension(archive_.linkRefinement->name);
      if (library_.GetProcLinkRefinementFactory()->Save(*linkRefinement_, name) != 0)
        return FailToStore("device link refinement", name);
      Advance();
    }
    for (const auto& files : refinements_)
      if (TProcRefinement::Store(library_, files) != 0) return FailToStore("refinement", files.name);
    return true;
  }

  // ---- the device link ----

  bool CheckLink() {
    if (!archive_.link) return true;
    if (!CheckProduct(archive_.link->product)) return false;
    const StrategySettings settings = ReadSettings(text_.text, archive_.type, library_);
    hasLink_ = settings.linkPolicy == Policy::Named && KeepLink(archive_.link->product, settings.linkName);
    return true;
  }
  bool CheckProduct(const std::string& product) {
    return IsForLinks(library_, product) ||
           Fail("Could not import device link - Product " + product + " is not for device links");
  }
  bool StoreLink() {
    if (!archive_.link) return true;
    const StrategySettings settings = ReadSettings(text_.text, archive_.type, library_);
    const std::string& name = settings.linkName;
    std::string error;
    const auto fail = [&] { return Fail("Could not import device link " + name + " - " + error); };
    if (settings.linkPolicy == Policy::Named) {
      if (!hasLink_ && !UnpackLink(library_, *archive_.link, name, error)) return fail();
    } else if (settings.linkPolicy == Policy::Cached) {
      auto link = UnpackLoosely(library_, *archive_.link, error);
      if (!link) return fail();
      TellOfOtherSources(*link);
      if (link->HoldsFile()) cachedLink_ = std::move(link);
    }
    Advance();
    return true;
  }
  // False when the library has none of that name.
  bool KeepLink(const std::string& product, const std::string& name) {
    const auto links = library_.GetProcLinkFac();
    const auto own = links->FindPresentLink(product, name);
    if (!own && !links->IsProcLinkPresent(product, name)) return false;
    std::string error;
    const auto packed = own ? PackLink(*own, error) : std::nullopt;
    Keep("device link " + name, packed && packed->tables == archive_.link->tables &&
                                    packed->refinement == archive_.link->refinement);
    return true;
  }
  // Tables of the engine are made anew for the processes that the library has.
  void TellOfOtherSources(const TProcLink& link) {
    const TProcLinkPar& par = link.GetProcLinkPar();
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
      const auto isDamaged = [](const std::string& bytes) {
        return std::ranges::all_of(kTypes, [&](CurveType type) {
          return MavelCheckContent(bytes, CurveTypeToMavelType(type)) == Mavel::Damaged;
        });
      };
      // Curves of all these types have one folder.
      if (const auto own = files ? files->BytesOf({curve}) : std::nullopt; own && !isDamaged(*own)) {
        Keep("curve " + name, *own == file.bytes);
        continue;
      }
      const auto type = std::ranges::find_if(kTypes, [&](CurveType t) {
        return MavelCheckContent(file.bytes, CurveTypeToMavelType(t)) == Mavel::Done;
      });
      if (!files || !IsPlainName(name) || type == kTypes.end()) return FailAbout("curve", file.name);
      curves_.push_back({curve, *type, &file.bytes});
    }
    return true;
  }
  bool StoreCurves() {
    for (const auto& [name, type, bytes] : curves_) {
      std::istringstream in(*bytes);
      if (!library_.GetCurveFactory()->WriteCurveFromStream(name, type, in))
        return FailToStore("curve", name);
      Advance();
    }
    return true;
  }

  bool FailAbout(const std::string& what, const std::string& name) {
    return Fail("The " + what + " " + name + " in the archive cannot be read");
  }
  bool FailToStore(const std::string& what, const std::string& name) {
    return Fail("The " + what + " " + name + " cannot be stored");
  }
  static std::string WithoutExtension(const std::string& file) { return file.substr(0, file.rfind('.')); }

  const IfOthers others_;
  TColTransf& strategy_;
  TLibrary& library_;
  const StrategyFile text_;
  const StrategyArchive archive_;
  const TransferProgress& progress_;
  float percent_ = 0;
  std::vector<std::string> warnings_;

  // What the library lacks.
  std::vector<std::shared_ptr<TGcrBlackGenerationVeltraPreset>> presets_;
  std::vector<std::shared_ptr<TInkBookJson>> books_;
  std::vector<std::shared_ptr<TProc>> processes_;
  std::optional<TProcLinkRefinement> linkRefinement_;
  std::vector<TProcRefinement::StoredFiles> refinements_;
  bool hasLink_ = false;  // the library, of that name
  std::shared_ptr<TProcLink> cachedLink_;
  struct Curve {
    std::string name;
    CurveType type;
    const std::string* bytes;
  };
  std::vector<Curve> curves_;
};

std::string ExplainFailure(const ArchiveFailure& failure, const fs::path& file) {
  if (failure.at == ArchiveFailure::description) return "Archive is not a Color Strategy.";
  if (failure.at == ArchiveFailure::opening && failure.status == FilePacker::noArchive)
    return "The file is not a valid archive, or the archive is not a Color Strategy - " +
           Ostrel::ToUTF8String(file);
  return failure.text;
}

}  // namespace

int ImportStrategy(TColTransf& strategy, const fs::path& file, const TransferProgress& progress,
                   std::map<std::string, StrategyArchive::Tags>& privateTags, IfOthers others) {
  privateTags.clear();
  const auto loaded = strategy.GetLibrary()->StayLoaded();
  if (!strategy.GetLibrary()->IsLoaded()) return strategy.Fail("TColTransf::Import : The library is closed.");
  ArchiveFailure failure;
  auto archive = ReadStrategyArchive(file, ArchivePart::all, failure);
  if (!archive) return strategy.Fail("TColTransf::Import : " + ExplainFailure(failure, file));
  auto tags = std::move(archive->privateTags);
  if (!Importing(strategy, *std::move(archive), progress, others).Import()) return -1;
  privateTags = std::move(tags);
  if (progress) progress(100);
  return 0;
}
