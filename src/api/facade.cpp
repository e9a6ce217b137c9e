/*
 * Passes the calls of a host on to the exported functions of the library so that they run one
 * after the other. There are two lines: ink limitations wait in Limits, everything else in Engine,
 * and neither holds up the other. InTurn waits for the mutex of its line, marks the thread with
 * Inside and runs the function; the mark makes a nested call in the same line throw instead of
 * hanging. The opened libraries stay in one KeptLibraries, which is touched only during an Engine
 * turn. Arguments that a host cannot choose get their fixed values here.
 */
#include "tqor/facade.h"

#include <functional>
#include <system_error>
#include <utility>

#include "api/exported.h"
#include "library/kept_libraries.h"
#include "platform/parallel/forks.h"
#include "tqor/ink.h"
#include "tqor/inklimit.h"
#include "tqor/refinement.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

using StrategyHandle = std::shared_ptr<TColTransf>;
using TQor::InitError;

namespace {

// The two lines in which calls wait.
struct Engine {};
// Used only as a template argument: each of the two tags gets its own mutex and its own thread
// mark. A thread that is inside an Engine call may therefore still start a Limits call.
struct Limits {};

// While one lives, its thread works for the call whose turn it is. Another call from there would wait for
// itself.
template <class Line>
class Inside {
 public:
  // Remembers the old mark while setting the new one, so that objects can nest on one thread.
  Inside() : before_(std::exchange(isHere, true)) {}
  // Puts back what was there rather than false. When a progress function ends on the thread that
  // made the call, the mark has to stay true until that call itself is over.
  ~Inside() { isHere = before_; }
  // A copy would reset the mark at the end of its own life, perhaps while the original is still at
  // work.
  Inside(const Inside&) = delete;

  // One mark for each thread and each line, false on a new thread. It answers what the mutex is
  // not asked here: whether this very thread already works for the call that holds the turn.
  static inline thread_local bool isHere = false;

 private:
  // False for the outermost object on a thread, true for one nested in it.
  const bool before_;
};

// Blocks until the line is free and returns the lock, so the turn lasts as long as the caller
// keeps the result. Throws resource_deadlock_would_occur when the thread is already inside this
// line.
template <class Line>
TQor::CallLock WaitForTurn() {
  // A static of a template function exists once for each Line, which is what separates the two
  // lines. It is created at the first call and never destroyed.
  static const auto& turn =
      *new TQor::OfEachProcess<TQor::CallMutex>;  // hosts may call while the program ends
  // Has to come before the locking. If a progress function of TQorMORVA_ColTransfInitConvert calls
  // TQorMORVA_ColTransfConvert, the turn it would wait for ends only after the progress function
  // has returned.
  if (Inside<Line>::isHere)
    throw std::system_error(std::make_error_code(std::errc::resource_deadlock_would_occur));
  return std::unique_lock(*turn);
}

// Runs `function` during a turn of Line. The result type is decltype(auto), so a function that
// returns a reference is passed on as a reference and not as a copy.
template <class Line, class Function, class... Arguments>
decltype(auto) InTurn(const Function& function, Arguments&&... arguments) {
  // The order of these two objects matters: the thread is marked only once it has the turn, and
  // the mark is taken back before the lock is released. Both also happen when the function throws.
  const auto turn = WaitForTurn<Line>();
  const Inside<Line> thisCall;
  // Forwarding keeps lvalues as references, so a function can write into a variable of its caller,
  // as Open does with `error`.
  return function(std::forward<Arguments>(arguments)...);
}

// The libraries opened so far. There is no lock in here: callers must be in an Engine turn, as
// Open and TQorMORVA_Finalize are.
KeptLibraries& Libraries() {
  // Never destroyed, like the mutexes, so a call during the end of the program still finds it.
  static KeptLibraries& libraries = *new KeptLibraries;
  return libraries;
}

// Runs during an Engine turn. The conversion of both paths is inside the guarded body too, so its
// failure is handled like one of the opening, with an empty handle as the answer.
LibraryHandle Open(const std::string& root, const std::string& curveRoot, InitError& error) {
  return Guarded(LibraryHandle(), [&] {
    return Libraries().Open(Ostrel::FromUTF8String(root), Ostrel::FromUTF8String(curveRoot), error);
  });
}

// What the Classic and Digital functions share; they differ in `type` alone. The last three
// arguments are not offered to their hosts.
StrategyHandle NewStrategy(LibraryHandle library, TQor::ColTransfType type, const char* product,
                           const char* source, const char* destination, TQor::Resolution resolution,
                           TQor::BlackGeneration blackGeneration, TQor::RenderingIntent intent) {
  return InTurn<Engine>([&] {
    return TQor_ColTransfNew(std::move(library), type, product, source, destination, resolution,
                             blackGeneration, intent, 0, nullptr, nullptr);
  });
}

// InTurn deduces the type of the function it gets, which an overloaded name does not allow. This
// pointer picks the signature with a library and two texts.
constexpr std::shared_ptr<TInk> (*kGetInk)(LibraryHandle, const char*, const char*) = TIDB_GetInk;

}  // namespace

// Opens the library below `root` or returns null, with the reason in `error`. An empty `curveRoot`
// is not refused here but handed on to Open.
LibraryHandle TQorMORVA_InitQorRootDirSpec(const std::string& root, const std::string& curveRoot,
                                           InitError* error) {
  // The status before anything was tried. NotLoaded stands unless Open replaces it, so an opening
  // that breaks off early still reports a failure.
  InitError status = root.empty() ? InitError::NoAreas : InitError::NotLoaded;
  // An empty root is answered without waiting for a turn. Otherwise `status` goes along as an
  // lvalue and Open changes it directly.
  const auto library = root.empty() ? nullptr : InTurn<Engine>(Open, root, curveRoot, status);
  // Written after the turn is over, for an empty root as well. When InTurn throws because of a
  // nested call, `error` keeps its old content.
  Write(error, status);
  return library;
}

// Waits for a running Engine call to end before it clears the kept libraries. Calls in the Limits
// line are not waited for.
void TQorMORVA_Finalize() {
  InTurn<Engine>([] { Libraries().Clear(); });
}

// ---- processes ----

TQor::RenderingIntent TQorMORVA_MatchName2MatchId(const char* name) {
  // Needs no library, yet takes its turn like the rest.
  return InTurn<Engine>(TQor_MatchName2MatchId, name);
}

int TQorDBMORVA_ProcGetNrs(LibraryHandle library, const char* name) {
  return InTurn<Engine>(TQorDB_ProcGetNrs, std::move(library), name);
}

std::vector<TQor::InkInfo> TQorDBMORVA_ProcInkInfo(LibraryHandle library, const char* name) {
  return InTurn<Engine>(TQorDB_ProcInkInfo, std::move(library), name);
}

std::shared_ptr<TProc> TQorMORVA_ProcDBNew(LibraryHandle library, const char* name) {
  return InTurn<Engine>(TQor_ProcDBNew, std::move(library), name);
}

int TQorMORVA_ProcGetNrInks(std::shared_ptr<const TProc> process) {
  return InTurn<Engine>(TQor_ProcGetNrInks, std::move(process));
}

// Hosts choose neither of the last two arguments, so they are constants here.
int TQorMORVA_ProcToLAB(std::shared_ptr<TProc> process, bool relative, const double* device, double* lab) {
  return InTurn<Engine>(TQor_ProcToLAB, std::move(process), relative, device, lab, nullptr, 1);
}

// Everything after `device` is fixed: the default resolution, an empty mask, CmykPolicy::Off and
// the default black generation among them.
int TQorMORVA_ProcFromLAB(std::shared_ptr<TProc> process, bool relative, const double* lab, double* device) {
  return InTurn<Engine>(TQor_ProcFromLAB, std::move(process), relative, lab, device, nullptr, nullptr,
                        TQor::Resolution(), std::vector<bool>(), 1, nullptr, TQor::CmykPolicy::Off, 0,
                        TQor::BlackGeneration(), false);
}

// ---- strategies ----

std::shared_ptr<TColTransf> TQorMORVA_ColtransfNewSrcDst_Classic(LibraryHandle library, const char* product,
                                                                 const char* source, const char* destination,
                                                                 TQor::Resolution resolution,
                                                                 TQor::BlackGeneration blackGeneration,
                                                                 TQor::RenderingIntent intent) {
  return NewStrategy(std::move(library), TQor::ColTransfType::Classic, product, source, destination,
                     resolution, blackGeneration, intent);
}

std::shared_ptr<TColTransf> TQorMORVA_ColtransfNewSrcDst_Digital(LibraryHandle library, const char* product,
                                                                 const char* source, const char* destination,
                                                                 TQor::Resolution resolution,
                                                                 TQor::BlackGeneration blackGeneration,
                                                                 TQor::RenderingIntent intent) {
  return NewStrategy(std::move(library), TQor::ColTransfType::Digital, product, source, destination,
                     resolution, blackGeneration, intent);
}

// Takes an Engine turn for the whole creation, as NewStrategy does.
std::shared_ptr<TColTransf> TQorMORVA_ColTransfDBNewCopy(LibraryHandle library, const char* name) {
  return InTurn<Engine>(TQor_ColTransfDBNewCopy, std::move(library), name);
}

int TQorMORVA_ColTransfAdvItemAdd(StrategyHandle strategy, int position, const char* ink, const char* book,
                                  TQor::ColTransfInkOption option, int count, const double* values,
                                  const double* measuredLab) {
  return InTurn<Engine>(TQor_ColTransfAdvItemAdd, std::move(strategy), position, ink, book, option, count,
                        values, measuredLab, nullptr);
}

// The text is returned by value, so the host can keep it after the turn has ended.
std::string TQorMORVA_ColTransfGetError(std::shared_ptr<const TColTransf> strategy, bool* isWarning) {
  return InTurn<Engine>(TQor_ColTransfGetError, std::move(strategy), isWarning);
}

int TQorMORVA_ColTransfGetSrcDstProfileNames(StrategyHandle strategy, const char** source,
                                             const char** destination) {
  return InTurn<Engine>(TQor_ColTransfGetSrcDstProfileNames, std::move(strategy), source, destination, false);
}

int TQorMORVA_ColTransfGetNumberOfOutputInks(StrategyHandle strategy) {
  return InTurn<Engine>(TQor_ColTransfGetNumberOfOutputInks, std::move(strategy));
}

std::vector<TQor::InkInfo> TQorMORVA_ColTransfGetNamesOfOutputInks(StrategyHandle strategy) {
  return InTurn<Engine>(TQor_ColTransfGetNamesOfOutputInks, std::move(strategy), false, false);
}

// Depends on InTurn returning the reference unchanged. Were it to return by value, this function
// would hand out a reference to a temporary that is gone at once.
const std::vector<TQor::InkInfo>& TQorMORVA_ColTransfGetNamesOfDstProcInks(StrategyHandle strategy) {
  return InTurn<Engine>(TQor_ColTransfGetNamesOfDstProcInks, std::move(strategy));
}

int TQorMORVA_ColTransfGetNumberOfExtraOutputInks(StrategyHandle strategy) {
  return InTurn<Engine>(TQor_ColTransfGetNumberOfExtraOutputInks, std::move(strategy));
}

int TQorMORVA_ColTransfGetExtraOutputInk(StrategyHandle strategy, int index, char* book, char* ink) {
  return InTurn<Engine>(TQor_ColTransfGetExtraOutputInk, std::move(strategy), index, book, ink);
}

// ---- jobs ----

TQor::ColTransfNeedsConvert TQorMORVA_ColTransfNeedsConvert(StrategyHandle strategy,
                                                            const std::vector<std::shared_ptr<TInk>>& inks,
                                                            const std::vector<bool>& inkMask) {
  return InTurn<Engine>(TQor_ColTransfNeedsConvert, std::move(strategy), inks, inkMask);
}

int TQorMORVA_ColTransfSampleNeedsConvert(StrategyHandle strategy, const int* sample) {
  return InTurn<Engine>(TQor_ColTransfSampleNeedsConvert, std::move(strategy), sample);
}

// The turn ends with each call. Between this one, TQorMORVA_ColTransfInitConvert and the
// conversion itself, calls of other threads may run.
int TQorMORVA_ColTransfInitOutputSpace(StrategyHandle strategy,
                                       const std::vector<std::shared_ptr<TInk>>& inks) {
  return InTurn<Engine>(TQor_ColTransfInitOutputSpace, std::move(strategy), inks);
}

// Wraps the progress function of the host before it passes it on, because that function may run on
// a thread that did not make the call.
int TQorMORVA_ColTransfInitConvert(StrategyHandle strategy, const std::vector<std::shared_ptr<TInk>>& inks,
                                   const double* opacities, int inStep, int inNoInk, int inSolid, int outStep,
                                   int outNoInk, int outSolid, int isInterleaved, int count,
                                   TQorProgress progress, const std::vector<bool>& inkMask) {
  // Stays empty without a progress function, so the callee can still tell that there is none.
  std::function<int(void*, int, int)> inTurn;
  if (progress)
    inTurn = [progress](void* link, int total, int done) {
      // Marks whichever thread runs the progress function. On a worker thread the mark would be
      // false, and an Engine call from there would wait for the turn that this conversion holds;
      // with it, such a call throws. Afterwards the old value returns: false on a worker, true on
      // the calling thread.
      const Inside<Engine> sameCall;
      return progress(link, total, done);
    };
  // The wrapper is moved along and holds a copy of the function pointer, so it does not depend on
  // the variables of this function.
  return InTurn<Engine>(TQor_ColTransfInitConvert, std::move(strategy), inks, opacities, inStep, inNoInk,
                        inSolid, outStep, outNoInk, outSolid, isInterleaved, count, std::move(inTurn),
                        inkMask, nullptr, nullptr, nullptr, false);
}

// Takes one turn for each call, however many pixels `count` stands for, so a long run keeps other
// Engine calls waiting.
int TQorMORVA_ColTransfConvert(StrategyHandle strategy, const std::uint8_t* const* in,
                               std::uint8_t* const* out, int count) {
  return InTurn<Engine>(TQor_ColTransfConvert, std::move(strategy), in, out, count, 0, 0);
}

int TQorMORVA_ColTransfEndConvert(StrategyHandle strategy) {
  return InTurn<Engine>(TQor_ColTransfEndConvert, std::move(strategy), false);
}

// ---- refinements ----

std::shared_ptr<TProcRefinement> TQorMORVA_ProcRefinementDBNew(LibraryHandle library, const char* name) {
  return InTurn<Engine>(TQor_ProcRefinementDBNew, std::move(library), name);
}

TQor::InkSet TQorMORVA_ProcRefinementGetInkSet(std::shared_ptr<TProcRefinement> refinement) {
  return InTurn<Engine>(TQor_ProcRefinementGetInkSet, std::move(refinement));
}

int TQorMORVA_ProcRefinementInitConvert(std::shared_ptr<TProcRefinement> refinement, int zeroValue,
                                        int fullValue, int pixels) {
  return InTurn<Engine>(TQor_ProcRefinementInitConvert, std::move(refinement), zeroValue, fullValue, pixels);
}

int TQorMORVA_ProcRefinementConvert(std::shared_ptr<TProcRefinement> refinement,
                                    const std::uint8_t* const* in, int inStep, std::uint8_t* const* out,
                                    int outStep, int pixels) {
  return InTurn<Engine>(TQor_ProcRefinementConvert, std::move(refinement), in, inStep, out, outStep, pixels);
}

// ---- inks ----

std::shared_ptr<TInk> TIDBMORVA_GetInk(LibraryHandle library, const char* book, const char* ink) {
  // Goes through kGetInk because the plain name would not do as an argument of InTurn.
  return InTurn<Engine>(kGetInk, std::move(library), book, ink);
}

std::shared_ptr<TInk> TIDBMORVATIDB_SearchForInk(LibraryHandle library, const char* firstBook,
                                                 const char* ink, const char* const* books, int count,
                                                 char* foundBook) {
  return InTurn<Engine>(TIDB_SearchForInk, std::move(library), firstBook, ink, books, count, foundBook);
}

std::shared_ptr<TInk> TIDBMORVA_GetColorInk(LibraryHandle library, const char* process, const double* values,
                                            double opacity, const char* book, const char** error) {
  return InTurn<Engine>(TIDB_GetColorInk, std::move(library), process, values, opacity, book, error, "");
}

// Asks TInk_GetValue with its neutral settings: no illuminant, the default mapping and resolution,
// CmykPolicy::Off, tolerance 0, an empty mask and coverage limit 0. The handle is moved into the
// parameter of that function, so if it is the last one, the ink is released while the turn still
// lasts.
int TInkMORVA_GetValue(std::shared_ptr<const TInk> ink, const char* process, double* values, int* inGamut,
                       TQor::RenderingIntent intent) {
  return InTurn<Engine>(TInk_GetValue, std::move(ink), process, values, inGamut, intent, nullptr,
                        TQor::GamutMapping::Default, TQor::Resolution(), TQor::CmykPolicy::Off, 0,
                        std::vector<bool>(), 0);
}

int TIDBMORVA_GetNrInksInInkSet(TQor::InkSet set) { return InTurn<Engine>(TIDB_GetNrInksInInkSet, set); }

std::vector<TQor::InkInfo> TIDBMORVA_GetInksInInkSet(TQor::InkSet set) {
  return InTurn<Engine>(TIDB_GetInksInInkSet, set);
}

std::string TIDBMORVA_GetInkAbbreviationsInInkSet(TQor::InkSet set) {
  return InTurn<Engine>(TIDB_GetInkAbbreviationsInInkSet, set);
}

// ---- ink books ----

bool TIDBMORVA_BookExists(LibraryHandle library, const char* book) {
  return InTurn<Engine>(TIDB_BookExists, std::move(library), book);
}

bool TIDBMORVA_BookIsLockedFromOutside(LibraryHandle library, const char* book) {
  return InTurn<Engine>(TIDB_BookIsLockedFromOutside, std::move(library), book);
}

// The two arguments after `type` are fixed here.
int TIDBMORVA_CreateInkBook(LibraryHandle library, const char* name, const char* guiName, int pages, int rows,
                            int columns, TQor::InkBookType type) {
  return InTurn<Engine>(TIDB_CreateInkBook, std::move(library), name, guiName, pages, rows, columns, type,
                        false, nullptr);
}

// Both handles are moved on; they are different objects, so the order in which the arguments are
// evaluated does not matter.
int TIDBMORVA_AddInk(LibraryHandle library, const char* book, int page, int row, int column,
                     std::shared_ptr<TInk> ink, const char* name, bool replace) {
  return InTurn<Engine>(TIDB_AddInk, std::move(library), book, page, row, column, std::move(ink), name,
                        replace);
}

int TIDBMORVA_CloseBook(LibraryHandle library, const char* book) {
  return InTurn<Engine>(TIDB_CloseBook, std::move(library), book);
}

int TIDBMORVA_ZelNameToGUINameOfBook(LibraryHandle library, const char* book, char* guiName) {
  return InTurn<Engine>(TIDB_ZelNameToGUINameOfBook, std::move(library), book, guiName);
}

int TIDBMORVA_ZelNameToGUINameOfInk(LibraryHandle library, const char* book, const char* ink, char* guiName) {
  return InTurn<Engine>(TIDB_ZelNameToGUINameOfInk, std::move(library), book, ink, guiName);
}

// Hosts give no type of book, so the value-initialized InkBookType is passed.
int TIDBMORVA_GUINameToZelNameOfBook(LibraryHandle library, const char* guiName, char* book) {
  return InTurn<Engine>(TIDB_GUINameToZelNameOfBook, std::move(library), guiName, book, TQor::InkBookType());
}

int TIDBMORVA_GUINameToZelNameOfInk(LibraryHandle library, const char* book, const char* guiName, char* ink) {
  return InTurn<Engine>(TIDB_GUINameToZelNameOfInk, std::move(library), book, guiName, ink);
}

int TIDBMORVA_PSNameToQVNameOfInk(LibraryHandle library, const char* separation, char* book, char* ink) {
  return InTurn<Engine>(TIDB_PSNameToQVNameOfInk, std::move(library), separation, book, ink);
}

// ---- ink limitations ----

std::shared_ptr<TInkLimit> TQorILMORVA_InkLimitDBNew(LibraryHandle library, const char* name) {
  // The first of the functions in the Limits line. They can run while an Engine call, such as a
  // long conversion, is still busy on another thread.
  return InTurn<Limits>(TQorIL_InkLimitDBNew, std::move(library), name);
}

TQor::InkSet TQorILMORVA_InkLimitGetInkSetNumber(std::shared_ptr<const TInkLimit> limit) {
  return InTurn<Limits>(TQorIL_InkLimitGetInkSetNumber, std::move(limit), false);
}

int TQorILMORVA_GetValueForWhite(std::shared_ptr<const TInkLimit> limit, double* percent) {
  return InTurn<Limits>(TQorIL_GetValueForWhite, std::move(limit), percent);
}

// Takes `channelOrder` before `count`, while the function it calls wants them the other way round.
int TQorILMORVA_InkLimitInitConvertExt(std::shared_ptr<TInkLimit> limit, std::uint8_t noInkIn,
                                       std::uint8_t fullInkIn, std::uint8_t noInkOut, std::uint8_t fullInkOut,
                                       const int* channelOrder, int count, int whitePlane) {
  return InTurn<Limits>(TQorIL_InkLimitInitConvert, std::move(limit), noInkIn, fullInkIn, noInkOut,
                        fullInkOut, count, channelOrder, whitePlane);
}

// Shares its line with TQorILMORVA_InkLimitInitConvertExt, so no conversion overlaps with a
// preparation made through these functions.
int TQorILMORVA_InkLimitConvertExt(std::shared_ptr<const TInkLimit> limit, const std::uint8_t* const* in,
                                   int inStep, std::uint8_t* const* out, int outStep, int count, int planes) {
  return InTurn<Limits>(TQorIL_InkLimitConvertExt, std::move(limit), in, inStep, out, outStep, count, planes);
}
