/*
 * Reads the names held in a strategy archive and tells for each profile, curve, ink book, device
 * link, refinement and preset whether the library has it. GetImportInfo checks the type before it
 * reads the names, then fills one ColTransfImportInfo section by section and leaves inks and their
 * books to TellInks. A list that the archive lacks counts as empty and adds no entries. On failure
 * the caller gets null, and the reason goes out through error_mess_fl.
 */
#include <map>

#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/curves/mavel.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_archive.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/strategy_archives.h"

// What an archive holds, and what of it a library has.

using TQor::ColTransfImportInfo;

namespace {

void TellInks(const TLibrary& library, const StrategyArchive& archive, ColTransfImportInfo& info) {
  const auto database = library.GetInkDatabase();
  // Ignores case, so a book that several inks name is listed once.
  std::map<std::string, int, LessCi> books;
  for (const TQor::InkInfo& ink : archive.inkNames.value_or(std::vector<TQor::InkInfo>())) {
    const auto known = database->ResolveBookName(ink.GetBookName());
    const std::string book = known.value_or(ink.GetBookName());
    books[book] = known.has_value();
    // Protection is asked only of books that the database resolves. An ink of an unknown book
    // counts as unprotected.
    const bool isProtected = known && database->BookIsWriteProtected(book);
    const bool isThere = database->NewInkByInfo(ink) != nullptr;
    // Such an ink needs no decision and gets no entry, but its book has been noted above and is
    // still listed.
    if (isThere && isProtected) continue;
    enum Status { isAdded, stays, cannotBeAdded };
    // A missing ink gives cannotBeAdded in a protected book and isAdded in another one. One that
    // is there gives stays.
    info.inks.emplace_back(book, ink.GetInkName(), isThere ? stays : isProtected ? cannotBeAdded : isAdded);
  }
  for (const auto& [name, isThere] : books) {
    const auto packed = std::ranges::find_if(
        archive.books, [&](const StrategyArchive::Book& book) { return EqualsCi(book.name, name); });
    info.inkBooks.emplace_back(name, packed == archive.books.end() ? "" : packed->guiName, isThere);
  }
}

// Texts that end in a dash are beginnings, which GetImportInfo completes with failure.text.
std::string_view ExplainFailure(ArchiveFailure::At at) {
  switch (at) {
    case ArchiveFailure::description:
      return "Archive is not Color Strategy";
    case ArchiveFailure::strategy:
      return "Error unpacking file - ";
    case ArchiveFailure::inkNames:
      return "Error reading reference ink and book names";
    default:
      return "FilePacker error - ";
  }
}

}  // namespace

TQor::ColTransfType TColTransfFac::GetImportType(const fs::path& archive) {
  return GetTypeOfArchive(archive);
}

std::shared_ptr<ColTransfImportInfo> TColTransfFac::GetImportInfo(const fs::path& file,
                                                                  TQor::ColTransfType expected) const {
  const TLibrary& library = *GetLibrary();
  // The nullptr converts to the empty shared_ptr of the caller, so each failure reports and
  // returns in one statement.
  const auto fail = [](const std::string& text) {
    error_mess_fl(text);
    return nullptr;
  };
  const auto type = GetTypeOfArchive(file);
  if (type == TQor::ColTransfType::Unknown) return fail("TColTransfFac::GetImportInfo : Unknown import type");
  // Unknown as the expected type accepts an archive of any known type.
  if (expected != TQor::ColTransfType::Unknown && type != expected)
    return fail("TColTransfFac::GetImportInfo : Import type doesn't match");
  ArchiveFailure failure;
  const auto archive = ReadStrategyArchive(file, ArchivePart::names, failure);
  if (!archive)
    return fail("TColTransf::GetImportInfo : " + std::string(ExplainFailure(failure.at)) +
                (failure.at == ArchiveFailure::inkNames ? "" : failure.text));

  auto info = std::make_shared<ColTransfImportInfo>();
  // A newer archive is still described in full. An equal version sets no flag.
  info->needsNewerEngine = archive->engineVersion > kEngineVersion;
  info->readOnly = archive->isReadOnly;
  for (const std::string& name : archive->profileNames.value_or(std::vector<std::string>()))
    info->profiles.emplace_back(name,
                                TProcFac::AddProcReference(library.GetProcFac()->FindProc(name)) != nullptr);
  for (const std::string& name : archive->curveNames.value_or(std::vector<std::string>()))
    info->curves.emplace_back(name, bool{MavelDGCGetCourse(library.GetCurveFiles(), name)});
  TellInks(library, *archive, *info);
  for (const auto& [product, name] : archive->linkNames.value_or(std::vector<StrategyArchive::Link>()))
    info->deviceLinks.emplace_back(name, product, library.GetProcLinkFac()->IsProcLinkPresent(product, name));
  if (const auto& refinement = archive->linkRefinement) {
    // Only the last extension goes: "a.b.json" is looked up as "a.b". Without a dot, rfind gives
    // npos and the whole name stays. The entry itself keeps the full name.
    const std::string name = refinement->name.substr(0, refinement->name.rfind('.'));
    info->deviceLinkRefinement = {refinement->name,
                                  !library.GetProcLinkRefinementFactory()->Find(name).empty()};
  }
  for (const auto& [name, kind] : archive->presetNames) {
    // Either place is enough, and files are searched only when the factory has no such preset.
    const bool isThere =
        library.GetGCRParFac()->IsStored(name) ||
        library.SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no).status == 0;
    info->blackGenerationPresets.emplace_back(name, kind, isThere);
  }
  return info;
}
