/*
 * Creates a new ink book in memory and answers questions about an existing one: its inks in order
 * of place, a hash of its contents, the date of its files, and single inks with their tints.
 * Create checks the description, takes the lock and marks the book as read and changed, so that
 * the next Flush stores it. The lookups go through HandOut, which rereads the files when an ink
 * can no longer get its tints from them. The modification date is kept until the book is read or
 * written again.
 */
#include "ink/book/tinkbookrdb.h"

#include <algorithm>

#include "ink/book/conversion_tables.h"
#include "ink/book/position_file.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/words.h"

using JsonHelpers::ToLower;
using TQor::InkBookType;

namespace {

// The nullptr_t turns into the null shared_ptr that Create returns, so a refusal takes a single
// return statement.
std::nullptr_t Fail(std::string_view text, std::string_view book = {}) {
  error_mess_fl("TInkBookRdb::TInkBookRdb : " + std::string(text).append(book));
  return nullptr;
}

// Whether its name can be part of the names of all its files: of "cdb_NAMEspeccol_calibrator.res", too.
bool NamesFiles(std::string_view book) {
  // The name is measured after encoding, which can change its length. With 30 characters kept for
  // prefix and suffix, an encoded name of 225 passes and one of 226 is refused.
  constexpr std::size_t kLongestName = 255, kAround = 30;
  return !book.empty() && TQor_EncodeIllegalCharacters(book).size() + kAround <= kLongestName;
}

}  // namespace

TInkBookRdb::TInkBookRdb(std::shared_ptr<TLibrary> library, std::string_view name)
    : InkTableBook(std::move(library)), name_(name), groupName_(name) {}

TInkBookRdb::~TInkBookRdb() = default;

std::shared_ptr<TInkBookRdb> TInkBookRdb::Create(std::shared_ptr<TLibrary> library, const Description& book) {
  constexpr int kMost = 1'000'000;  // positions are numbered through
  const auto [pages, columns, rows] = book.dimensions;
  // Each dimension must lie between 1 and kMost: {0, 5, 5} fails by its minimum, {1, 1, 1000001}
  // by its maximum.
  const bool hasPlace = std::min({pages, columns, rows}) >= 1 && std::max({pages, columns, rows}) <= kMost;
  if (book.type < InkBookType::PositionFile || book.type > InkBookType::ColourLibrary)
    return Fail("Invalid ink book type specified.");
  if (!hasPlace || !NamesFiles(book.name)) return Fail("Unable to create new group ", book.name);

  const std::shared_ptr<TInkBookRdb> created(new TInkBookRdb(std::move(library), book.name));
  // The lock file lies in the write area of "idb", so this comes before flock_get.
  created->GetLibrary()->MakeProduct("idb", TLibrary::Areas::onlyWritable);
  created->lock_ = flock_get(created->GetLockFile());
  if (!created->lock_)
    return Fail("Unable to create new group " + book.name + ". ", WhyNotLocked(created->GetLockFile()));
  created->guiName_ = book.guiName;
  // ColourLibrary is the one type kept. Others stay Local, which is also what ReadLists makes of
  // them when the book is opened again.
  if (book.type == InkBookType::ColourLibrary) created->type_ = book.type;
  created->dimensions_ = book.dimensions;
  created->group_.printingTechnique = book.printingTechnique;
  created->group_.measurementCondition = book.measurementCondition;
  created->table_.Clear(book.dimensions);
  created->lastSeen_ = LookAgain({{GetPositionFile(*created->GetLibrary(), book.name, book.type), {}}});
  // Being read, the book isn't looked for in files that Flush has yet to write. Being changed, it
  // is stored even without a single ink.
  created->isRead_ = created->isChanged_ = true;
  return created;
}

// An ink without a position is left out, and so are its name and hash in whatever is built from
// this list.
std::vector<std::pair<TBookPosition, InkHandle>> TInkBookRdb::GetPlacedInks() const {
  std::vector<std::pair<TBookPosition, InkHandle>> inks;
  for (const InkHandle& ink : table_.GetInks())
    if (const TBookPosition position = table_.GetPosition(ToLower(ink->GetName())))
      inks.emplace_back(position, ink);
  // Page goes first, then column, then row: page 1, column 1, row 2 comes before page 1, column 2,
  // row 1.
  std::ranges::sort(inks, {}, [](const auto& placed) {
    const auto [page, column, row] = placed.first;
    return std::tuple(page, column, row);
  });
  return inks;
}

std::string TInkBookRdb::GetContentHash(bool& failed) {
  failed = !LoadInks();
  if (failed) return {};
  const auto inks = GetPlacedInks();
  const auto [pages, columns, rows] = dimensions_;
  const auto numbers = [](std::initializer_list<std::pair<const char*, int>> parts) {
    std::string text;
    for (const auto& [word, number] : parts) text += word + std::to_string(number);
    return text;
  };
  // The labels and their uneven spaces are part of the hashed text, so touching them changes the
  // hash of each book. The sorted inks make it independent of the order in the table.
  std::string text = numbers({{"Pages: ", pages},
                              {"Columns:", columns},
                              {"Rows: ", rows},
                              {"Nr of Inks: ", static_cast<int>(inks.size())},
                              {"Version: ", version_}});
  for (const auto& [position, ink] : inks) {
    const std::string hash = ink->GetContentHash(failed);
    // With failed set, the result is a message and not a hash, so callers must look at the flag
    // first.
    if (failed) return "Error '" + hash + "' for ink '" + ink->GetName() + "'";
    text += "Ink Name: " + ink->GetName() + "Ink Hash: " + hash;
    text += numbers({{" Page: ", position.page}, {" Row: ", position.row}, {" Column: ", position.column}});
  }
  return MD5String(text);
}

std::int64_t TInkBookRdb::GetLastModificationDate() {
  // Install, Flush and SetWriteProtected reset this value; any other code that writes the files
  // must do so too.
  if (lastModified_) return *lastModified_;
  const TLibrary& library = *GetLibrary();
  std::vector<std::string> files;
  const std::string positions = TQor_EncodeIllegalCharacters(name_) + "_pos";
  for (const auto& [prefix, type] : kPositionPrefixes) files.push_back(std::string(prefix) + positions);
  for (const TIdbGroup::File file : TIdbGroup::kFiles)
    files.push_back(TIdbGroup::GetFileName(groupName_, file));
  // This stays -1 when none of the files exists in either area.
  std::int64_t latest = -1;
  for (const std::string& file : files)
    for (const char* const area : {"r", "w"})
      if (const auto state = GetFileState(library.GetPath("idb", file, "res", area)))
        latest = std::max(latest, state->seconds);
  return lastModified_.emplace(latest);
}

InkHandle TInkBookRdb::HandOut(const std::function<InkHandle()>& find) {
  InkHandle ink = find();
  // An ink that isn't real has no tints to wait for. A real one without them no longer matches the
  // files, because LoadInkTints gives null when name or solid differ.
  if (!ink || !ink->IsRealInk() || ink->GetRealInk()) return ink;
  // Another program has stored another ink there.
  ReloadFromDisk();
  // The reload may have replaced the table, so the ink is looked up afresh. It is handed out even
  // if its tints still can't be had.
  ink = find();
  if (ink) ink->GetRealInk();
  return ink;
}

InkHandle TInkBookRdb::GetInk(std::string_view nameOrAbbreviation) {
  return HandOut([&] { return InkTableBook::GetInk(normstr(nameOrAbbreviation)); });  // as AddInk takes it
}

InkHandle TInkBookRdb::FindInk(TBookPosition position) {
  return HandOut([&] { return InkTableBook::FindInk(position); });
}
