/*
 * Gives host programs plain functions for the ink database of a library. Most of them turn C
 * strings into views, run one operation on TInkDatabase through WithInks, and hand back a handle,
 * a list, a status or text in the host's buffer. Operations that change a book mostly go through
 * StatusOf, which reduces their outcome to 0 or -1. The conversion tables are asked of the process
 * factory instead, and the simple questions about ink sets need no library.
 */
#include "tqor/inkdatabase.h"

#include "api/exported_store.h"
#include "api/kept_texts.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "process/conversion_tables.h"
#include "process/missing_process.h"
#include "process/tprocfac.h"

using TQor::InkBookType;
using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;

namespace {

// Reaches the database by the given member function of TLibrary. A call passes the handle, a value
// of the result type to fall back on, and a body that receives the database by reference.
constexpr InStore<&TLibrary::GetInkDatabase> WithInks;

// The body's result is only tested for truth: true becomes 0 and false becomes -1. The fallback is
// -1 too, so the host cannot tell a missing library from a refused operation by the number.
template <class Body>
int StatusOf(const LibraryHandle& handle, Body&& body) {
  return WithInks(handle, -1, [&](TInkDatabase& inks) { return body(inks) ? 0 : -1; });
}

// The same where the host has a buffer for the reason of a failure.
template <class Body>
int StatusWithReason(const LibraryHandle& handle, char* error, Body&& body) {
  // Emptied before anything else runs, so that the host does not read the reason of an earlier
  // call if the body is never reached.
  WriteText(error, {});
  return StatusOf(handle, [&](TInkDatabase& inks) {
    std::string reason;
    const bool isDone = body(inks, reason);
    // Reached after success as well as after failure. The reason is still empty if the body wrote
    // nothing to it.
    Explain(error, reason);
    return isDone;
  });
}

// Serves both overloads of TIDB_GetInk. The names in the book are gathered only after the lookup
// has failed, so a successful call does not pay for the list that the message needs.
InkHandle FindInk(const LibraryHandle& library, const InkInfo& name) {
  return WithInks(library, InkHandle(), [&](TInkDatabase& inks) {
    InkHandle ink = inks.NewInkByInfo(name);
    if (ink) return ink;
    const std::string& book = name.GetBookName();
    // Without this test the book's inks would be requested from a book that is not there. For an
    // unknown book the empty handle goes back and no message is added here.
    if (!inks.HasBook(book)) return ink;
    std::vector<std::string> known;
    for (const InkInfo& other : NamesOf(inks.GetInks(book))) known.push_back(other.GetInkName());
    error_mess_fl(ThereIsNo("ink", name.GetInkName(), known, " in the book \"" + book + "\""));
    return ink;
  });
}

// The vector copies pointers and not characters, so the texts stay in the storage that KeepTexts
// provides. The host must not free them, and the input strings may go once this returns.
std::vector<const char*> Keep(const std::vector<std::string>& texts) {
  const char* const* const kept = KeepTexts(texts);
  return {kept, kept + texts.size()};
}

}  // namespace

// ---- inks ----

InkHandle TIDB_GetInk(LibraryHandle library, const char* book, const char* ink) {
  return FindInk(library, {std::string(View(book)), std::string(View(ink))});
}

InkHandle TIDB_GetInk(LibraryHandle library, const InkInfo& ink) { return FindInk(library, ink); }

InkHandle TIDB_SearchForInk(LibraryHandle library, const char* firstBook, const char* ink,
                            const char* const* books, int count, char* foundBook) {
  // Cleared first, so that the buffer does not show the book of an earlier search when this one
  // cannot run.
  WriteText(foundBook, {});
  return WithInks(library, InkHandle(), [&](TInkDatabase& inks) {
    std::vector<std::string> others;
    // A null array or a count of zero or less leaves the list empty, and the search then has only
    // the first book to go by.
    for (int i = 0; books && i < count; ++i) others.emplace_back(View(books[i]));
    const auto [found, book] = inks.SearchForInk(View(firstBook), View(ink), others);
    WriteText(foundBook, book);
    return found;
  });
}

// Makes an ink from the values of a process. The process itself tells how many values are read, so
// the array must hold at least that many: if GetNrs gives 3, values[0] to values[2] are used.
// Without a name the new ink is returned as made; with one it is also added to a book through
// AddToNonsaveableBook.
InkHandle TIDB_GetColorInk(LibraryHandle library, const char* process, const double* values, double opacity,
                           const char* book, const char** error, const char* name) {
  const InkHandle ink = Exported(library, InkHandle(), [&](TLibrary& tree) -> InkHandle {
    const auto processes = tree.GetProcFac();
    const int count = processes && values ? processes->GetNrs(View(process)) : 0;
    if (processes && values && !processes->FindProc(View(process)))
      error_mess_fl(ExplainMissingProcess(*processes, View(process)));
    // Also stops the call when the processes or the values are missing, because count is 0 then.
    // The code below may therefore dereference processes and build the range from values.
    if (count <= 0) return nullptr;
    const auto made = processes->MakeInkFromProcessValues(process, {values, values + count}, opacity);
    if (!made || View(name).empty()) return made;
    // The description is edited as a local copy and handed to WithDescription, whose result goes
    // into the book. An empty book name is replaced by TLooseInks::kBook. The host receives the
    // handle that the database returns, not the one in made.
    TInk::Description description = made->GetDescription();
    description.called.Set(std::string(View(book).empty() ? TLooseInks::kBook : View(book)), name);
    return tree.GetInkDatabase()->AddToNonsaveableBook(*made->WithDescription(std::move(description)));
  });
  // The text follows from the process name alone, not from the check that failed: a null values
  // pointer with "lab" also yields the text about Lab. It is a string literal, so it stays valid
  // and the host must not free it.
  const char* const problem =
      EqualsCi(View(process), "spec")  ? "The spectrum is not one of reflectances from 0 to 1"
      : EqualsCi(View(process), "lab") ? "The Lab is no colour, which has a lightness from 0 to 100"
                                       : "The library has no such process, or it has no colours";
  // A success sets the host's pointer to null, so an old message does not remain there.
  Write(error, ink ? nullptr : problem);
  return ink;
}

// The database comes from the ink's own library, which is why the host passes no library.
InkHandle TIDB_GetInkCopy(InkHandle ink) {
  return Exported(ink, InkHandle(), [](const TInk& source) {
    return WithInks(*source.GetLibrary(), InkHandle(),
                    [&](TInkDatabase& inks) { return inks.NewInkCopy(source); });
  });
}

std::vector<std::pair<InkHandle, double>> TIDB_FindClosestInks(
    LibraryHandle library, const char* book, InkHandle ink, TQor::DifferenceFunction difference, int most,
    const std::function<bool(int, const std::string&)>& progress) {
  using Closest = std::vector<std::pair<InkHandle, double>>;
  // A missing ink is passed on as a missing library. The body dereferences ink without a test of
  // its own and relies on this to be skipped.
  return WithInks(ink ? library : nullptr, Closest(), [&](TInkDatabase& inks) {
    return inks.FindClosestInks(View(book), *ink, difference, most, FromHost(progress));
  });
}

std::string TIDB_InkGetContentHash(InkHandle ink, bool* failed) {
  // Starts as true so that the call counts as failed when there is no ink and GetContentHash never
  // gets to set it.
  bool hasNone = true;
  std::string hash = Exported(ink, std::string(), [&](TInk& i) { return i.GetContentHash(hasNone); });
  Write(failed, hasNone);
  return hash;
}

// ---- names ----

int TIDB_ZelNameToGUINameOfBook(LibraryHandle library, const char* book, char* guiName) {
  // Two things happen in order: the lookup yields a string, empty if the library is missing, and
  // WriteText copies it to the buffer. The status is the one from WriteText, not from the lookup.
  // The other name conversions below work the same way.
  return Told(WriteText(guiName, WithInks(library, std::string(), [&](TInkDatabase& inks) {
                          return inks.GetBookGuiName(View(book));
                        })));
}

int TIDB_ZelNameToGUINameOfInk(LibraryHandle library, const char* book, const char* ink, char* guiName) {
  return Told(WriteText(guiName, WithInks(library, std::string(), [&](TInkDatabase& inks) {
                          return inks.GetGUINameOfInk(View(book), View(ink));
                        })));
}

int TIDB_SetGUINameOfInk(LibraryHandle library, const char* book, const char* ink, const char* guiName) {
  return StatusOf(
      library, [&](TInkDatabase& inks) { return inks.SetInkGuiName(View(book), View(ink), View(guiName)); });
}

int TIDB_GUINameToZelNameOfBook(LibraryHandle library, const char* guiName, char* book, InkBookType type) {
  return Told(WriteText(book, WithInks(library, std::string(), [&](TInkDatabase& inks) {
                          return inks.GUINameToInternalNameOfBook(View(guiName), type);
                        })));
}

int TIDB_GUINameToZelNameOfInk(LibraryHandle library, const char* book, const char* guiName, char* ink) {
  return Told(WriteText(ink, WithInks(library, std::string(), [&](TInkDatabase& inks) {
                          return inks.GUINameToInternalNameOfInk(View(book), View(guiName));
                        })));
}

int TIDB_PSNameToQVNameOfInk(LibraryHandle library, const char* separation, char* book, char* ink) {
  // One lookup fills both names, so the book and the ink in the two buffers belong together.
  const InkInfo found =
      WithInks(library, InkInfo(), [&](TInkDatabase& inks) { return inks.PSNameToInk(View(separation)); });
  const int status = WriteText(book, found.GetBookName());
  // Both buffers are written even if the first write fails. A failed ink write gives -1; otherwise
  // the status of the book write counts, so the host sees 0 only if both gave 0.
  return Told(WriteText(ink, found.GetInkName()) == 0 ? status : -1);
}

// ---- books ----

std::vector<std::string> TIDB_GetBooks(LibraryHandle library, InkBookType type) {
  return WithInks(library, std::vector<std::string>(),
                  [&](TInkDatabase& inks) { return inks.GetBooks(type); });
}

std::vector<InkInfo> TIDB_GetInksInBook(LibraryHandle library, const char* book) {
  return WithInks(library, std::vector<InkInfo>(), [&](TInkDatabase& inks) {
    // An unknown book gives an empty list, as a book without inks does. TIDB_BookExists can tell
    // the two apart.
    return inks.HasBook(View(book)) ? NamesOf(inks.GetInks(View(book))) : std::vector<InkInfo>();
  });
}

bool TIDB_BookExists(LibraryHandle library, const char* book) {
  // Asks whether the name can be resolved, which is a different call from the HasBook test in
  // FindInk and TIDB_GetInksInBook.
  return WithInks(library, false,
                  [&](TInkDatabase& inks) { return inks.ResolveBookName(View(book)).has_value(); });
}

bool TIDB_BookIsCloudBook(LibraryHandle library, const char* book) {
  return WithInks(library, false,
                  [&](TInkDatabase& inks) { return inks.GetTypeOfBook(View(book)) == InkBookType::Cloud; });
}

bool TIDB_BookIsLockedFromOutside(LibraryHandle library, const char* book) {
  return WithInks(library, false,
                  [&](TInkDatabase& inks) { return inks.BookIsLockedFromOutside(View(book)); });
}

bool TIDB_BookIsWriteProtected(LibraryHandle library, const char* book) {
  return WithInks(library, false, [&](TInkDatabase& inks) { return inks.BookIsWriteProtected(View(book)); });
}

int TIDB_SetBookWriteProtected(LibraryHandle library, const char* book, bool isProtected) {
  return StatusOf(library,
                  [&](TInkDatabase& inks) { return inks.SetBookWriteProtected(View(book), isProtected); });
}

int TIDB_CreateInkBook(LibraryHandle library, const char* name, const char* guiName, int pages, int rows,
                       int columns, InkBookType type, bool json, const char* measurementCondition) {
  return StatusOf(library, [&](TInkDatabase& inks) {
    // The host passes rows before columns, but the struct has columns first, and designated
    // initializers must follow the order of declaration. Naming the fields keeps the two from
    // being swapped; 5 rows and 4 columns arrive as columns 4 and rows 5.
    return inks.CreateBook(View(name), {.pages = pages, .columns = columns, .rows = rows}, type,
                           View(measurementCondition), View(guiName),
                           json ? TInkDatabase::BookFormat::json : TInkDatabase::BookFormat::resourceFiles);
  });
}

int TIDB_SaveBook(LibraryHandle library, const char* book) {
  return StatusOf(library, [&](TInkDatabase& inks) { return inks.SaveBook(View(book)); });
}

int TIDB_CloseBook(LibraryHandle library, const char* book) {
  return StatusOf(library, [&](TInkDatabase& inks) { return inks.CloseBook(View(book)); });
}

int TIDB_RemoveBook(LibraryHandle library, const char* book, bool force) {
  const auto inUse = force ? TInkDatabase::InUse::removeToo : TInkDatabase::InUse::keep;
  // Does not use StatusOf, so the number from RemoveBook reaches the host without being reduced to
  // 0 or -1.
  return WithInks(library, -1, [&](TInkDatabase& inks) { return inks.RemoveBook(View(book), inUse); });
}

int TIDB_ExportInkBook(LibraryHandle library, const char* book, const char* archive, char* error) {
  return StatusWithReason(library, error, [&](TInkDatabase& inks, std::string& reason) {
    // The path is taken as UTF-8 and converted explicitly, so hosts must not pass it in a local
    // code page.
    return inks.ExportBook(View(book), Ostrel::FromUTF8String(View(archive)), reason);
  });
}

int TIDB_ImportInkBook(LibraryHandle library, const char* archive, const char* name, char* error) {
  return StatusWithReason(library, error, [&](TInkDatabase& inks, std::string& reason) {
    // Only whether a book came back matters here; the host gets a status and opens the book by
    // name.
    return inks.ImportBook(Ostrel::FromUTF8String(View(archive)), View(name), reason) != nullptr;
  });
}

int TIDB_MigrateBook(LibraryHandle library, const char* book, char* error) {
  return StatusWithReason(library, error, [&](TInkDatabase& inks, std::string& reason) {
    return inks.MigrateBook(View(book), reason);
  });
}

int TIDB_Reload(LibraryHandle library) {
  // Works on the library and not on a database obtained through WithInks, and passes on the status
  // of ReloadInkDatabase as it is.
  return Exported(library, -1, [](TLibrary& tree) { return tree.ReloadInkDatabase(); });
}

int TIDB_AddInk(LibraryHandle library, const char* book, int page, int row, int column, InkHandle ink,
                const char* name, bool replace) {
  const auto existing = replace ? TInkDatabase::Existing::replace : TInkDatabase::Existing::keep;
  return StatusOf(library, [&](TInkDatabase& inks) {
    if (!ink) error_mess_fl("There is no ink to add to the book \"" + std::string(View(book)) + "\".");
    // The test of ink comes first, so a null handle ends in -1 after the message above and is not
    // dereferenced.
    return ink && inks.AddInk(View(book), {.page = page, .column = column, .row = row}, *ink,
                              TInkDatabase::MakeInkName(View(name)), existing);
  });
}

int TIDB_RenameInk(LibraryHandle library, const char* book, const char* ink, const char* newName) {
  return StatusOf(library, [&](TInkDatabase& inks) {
    // Only the new name goes through MakeInkName. The present one is passed as the host gave it,
    // since it has to match an ink that is already in the book.
    return inks.RenameInk(View(book), View(ink), TInkDatabase::MakeInkName(View(newName)));
  });
}

int TIDB_MoveInk(LibraryHandle library, const char* book, const char* ink, int page, int row, int column) {
  return StatusOf(library, [&](TInkDatabase& inks) {
    return inks.MoveInk(View(book), View(ink), {.page = page, .column = column, .row = row});
  });
}

int TIDB_RemoveInk(LibraryHandle library, const char* book, const char* ink) {
  return StatusOf(library, [&](TInkDatabase& inks) { return inks.RemoveInk(View(book), View(ink)); });
}

int TIDB_SetMeasurementConditionOfInk(LibraryHandle library, const char* book, const char* ink,
                                      const char* condition) {
  return StatusOf(library, [&](TInkDatabase& inks) {
    return inks.SetInkMeasurementCondition(View(book), View(ink), View(condition));
  });
}

std::vector<const char*> TQor_GetConversionTableProcesses(LibraryHandle library, int inks, const char* book,
                                                          InkSet inkSet, bool completeOnly) {
  return WithProcesses(library, std::vector<const char*>(), [&](TProcFac& processes) {
    // The list of names is a temporary, so its texts go through Keep before the pointers leave
    // this function.
    return Keep(GetConversionTableProcesses(processes, {inks, View(book), inkSet, completeOnly}));
  });
}

std::vector<const char*> TQor_GetConversionTableNames(LibraryHandle library, int inks, const char* book,
                                                      InkSet inkSet, bool completeOnly) {
  return WithProcesses(library, std::vector<const char*>(), [&](TProcFac& processes) {
    return Keep(GetConversionTableNames(processes, {inks, View(book), inkSet, completeOnly}));
  });
}

// ---- ink sets ----

int TIDB_GetNrInksInInkSet(InkSet set) { return GetNrInksInInkSet(set); }
// The functions in this group depend on their argument alone and so call the ink set code
// directly, without Exported or a fallback value.
std::vector<InkInfo> TIDB_GetInksInInkSet(InkSet set) { return GetInksInInkSet(set); }
std::vector<InkSetInk> TIDB_GetInkSetInksInInkSet(InkSet set) { return GetInkSetInksInInkSet(set); }
std::string TIDB_GetInkAbbreviationsInInkSet(InkSet set) { return GetInkAbbreviationsInInkSet(set); }
std::string TIDB_GetInkNameFromInkSetInk(InkSetInk ink) { return GetInkNameFromInkSetInk(ink); }
std::string TIDB_InkSetNumberToInkSetName(InkSet set) { return InkSetNumberToInkSetName(set); }
InkSet TIDB_StandardizeInkSetNumber(InkSet set) { return StandardizeInkSetNumber(set); }
InkSetInk TIDB_StandardizeInkSetInk(InkSetInk ink) { return StandardizeInkSetInk(ink); }

std::vector<InkSetInk> TIDB_GetInkSetInks(LibraryHandle library, const std::vector<InkHandle>& inks) {
  // The inks are compared by what NamesOf takes from the handles, and the library is needed to
  // interpret those names.
  return Exported(library, std::vector<InkSetInk>(),
                  [&](TLibrary& tree) { return GetInkSetInks(tree, NamesOf(inks), true); });
}

InkSet TIDB_GetInkSetNumber(LibraryHandle library, const std::vector<InkHandle>& inks, bool exact) {
  // InkSet::Unknown stands in when there is no library to ask.
  return Exported(library, InkSet::Unknown,
                  [&](TLibrary& tree) { return GetInkSetNumberOfInks(tree, NamesOf(inks), exact); });
}
