/*
 * Runs one scenario over a table of library resources, crossed with the ways another program can
 * alter them. A row of the table supplies functions that make the thing, hold it and run a print
 * job with it, and Check drives them through library handles opened on one folder: one makes and
 * alters the thing, another holds it meanwhile. Answers are reduced to text, so that states of
 * quite different things compare with a plain ==. The order in Check carries the meaning: holders
 * are taken before the change, a library opened after it gives the expected answer, and only then
 * does the holding library synchronise. The cases run one after another on the same folder, so
 * making a thing has to cope with what the case before left there.
 */
#include <gtest/gtest.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <functional>
#include <limits>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

#include "support/sample_library.h"
#include "tqor/black_presets.h"
#include "tqor/curves.h"
#include "tqor/illuminants.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// Whatever other programs do to the things of a library: what a host holds stays as it is, a job prints one
// state or the other, and after synchronising the library answers as one that was opened afresh.

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Strategy = std::shared_ptr<TColTransf>;
using Inks = std::vector<std::shared_ptr<TInk>>;

// Check saves the strategy of a row under kJob and has the other libraries load it by that name.
constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc", *kJob = "Job";

// ---- answers as texts ----

constexpr const char* kNone = "none";

// With max_digits10 digits, two different doubles give different texts, so comparing texts is as
// strict as comparing numbers. The unary plus turns a std::uint8_t into an int: 128 is written as
// "128 " and not as a character.
std::string Tell(const auto& values) {
  std::ostringstream text;
  text.precision(std::numeric_limits<double>::max_digits10);
  for (const auto value : values) text << +value << ' ';
  return text.str();
}

// An empty reason gives the bare "refused: ", which Check compares with to demand that a refused
// job says why.
std::string Refused(const std::string& why) { return "refused: " + why; }

// ---- jobs ----

// Runs until it goes.
class Job {
 public:
  // Begins the conversion at once, so what the job reads at its start is read here and not at the
  // first Print. strategy_ is declared first and therefore already filled when the body uses it.
  // Of the inks only their number is kept.
  Job(Strategy strategy, const Inks& inks) : strategy_(std::move(strategy)), inks_(inks.size()) {
    isBegun_ = TQor_ColTransfInitConvert(strategy_, inks, nullptr, 1, 0, 255, 1, 0, 255, false, 1, {}, {},
                                         nullptr, nullptr, nullptr, true) == 0;
    // Read after success as well, since Print appends the text to the colours: jobs that print the
    // same values with different messages count as different.
    message_ = TQor_ColTransfGetError(strategy_, nullptr);
  }
  // The destructor ends the conversion, so a copy would end it a second time. Begin shares a job
  // through a shared_ptr instead.
  Job(const Job&) = delete;
  Job& operator=(const Job&) = delete;
  ~Job() {
    // A conversion that was refused at the start is not ended.
    if (isBegun_) TQor_ColTransfEndConvert(strategy_, true);
  }

  // The colour of all inks half, or of the only one solid.
  std::string Print() const {
    if (!isBegun_) return Refused(message_);
    const std::uint8_t amount = inks_ == 1 ? 255 : 128;
    // A single pixel is converted, so the channels can point to one and the same byte. The array
    // has as many entries as inks were given to the constructor.
    const std::vector in(inks_, &amount);
    std::vector<std::uint8_t> printed(TQor_ColTransfGetNumberOfOutputInks(strategy_));
    std::vector<std::uint8_t*> out;
    // The pointers go into printed, which must not grow from here on, or they would dangle.
    for (std::uint8_t& ink : printed) out.push_back(&ink);
    EXPECT_EQ(TQor_ColTransfConvert(strategy_, in.data(), out.data(), 1, 0, 0), 0);
    return Tell(printed) + message_;
  }

 private:
  Strategy strategy_;
  std::size_t inks_;
  bool isBegun_;
  std::string message_;
};

// Gives a strategy only. Nothing is converted until a Job is built on it.
Strategy NewJob(const Library& library, const char* source, const char* destination) {
  return TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", source, destination, {}, {},
                           TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
}

// ---- what others do to files ----

// So that it stays a text of its kind.
bool Edit(const fs::path& file, const std::string& from, const std::string& to) {
  // An unreadable file counts as empty text, in which the wanted words are not found. The false
  // then stops the case in Check, instead of letting it go on with a file that nobody changed.
  // Only the first occurrence is replaced.
  std::string text = ReadFile(file).value_or("");
  const auto place = text.find(from);
  if (place == std::string::npos) return false;
  return SaveFile(file, text.replace(place, from.size(), to));
}

// Without the test for existence, a wrong path would create a new file and pass as damage done.
bool Damage(const fs::path& file) { return fs::exists(file) && SaveFile(file, "damaged"); }

bool Rename(const fs::path& file, const char* name) {
  // This overload throws when it fails, so there is no false to return.
  fs::rename(file, file.parent_path() / name);
  return true;
}

// ---- the kinds of things ----

using Change = bool (*)(const Library& other, const fs::path& root);
using Answer = std::function<std::string()>;

// Plain function pointers let the table be constexpr, and lambdas without captures convert to
// them. A way of changing that is left null does not apply to the thing, and the test skips it.
// Rows use designated initialisers, which must follow the order of the members here.
struct Kind {
  const char* name;
  // Called again before each change of the row, on a folder where the thing may still lie changed,
  // renamed or damaged, so it must succeed in those states too.
  bool (*make)(const Library& library);
  Strategy (*newJob)(const Library& library);  // that prints with it
  Answer (*hold)(const Library& library);      // and tell it, now and later
  // A job with it, and tell what it prints.
  Answer (*begin)(const Library& library, const Strategy& strategy);
  // Whatever others can do to it. The last one is an accident with its file.
  Change change, rename = nullptr, remove, replace = nullptr, damage = nullptr;
  // Older programs write files in place: what looks damaged may be half written.
  bool keepsDamaged = false;
};

template <Inks (*getInks)(const Library& library)>
Answer Begin(const Library& library, const Strategy& strategy) {
  // The job is built while the closure is made, and the inks are fetched then too. Calling the
  // answer only prints again, so an answer taken before a change shows a job that was already
  // running. The shared_ptr is needed because std::function copies its callable. The conversion
  // ends with the last copy.
  return [job = std::make_shared<Job>(strategy, getInks(library))] { return job->Print(); };
}

// ---- inks and their books ----

constexpr const char *kBook = "Mine", *kShippedBook = "goec", *kInk = "Brand";

template <const char* const& into = kBook>
bool PutInk(const Library& library, const char* book, const char* ink, const char* name = kInk) {
  // The book is saved only if the ink went in. ChangeInk relies on this call to put another colour
  // under a name that is already taken.
  return TIDB_AddInk(library, into, -1, -1, -1, TIDB_GetInk(library, book, ink), name, true) == 0 &&
         TIDB_SaveBook(library, into) == 0;
}

template <bool isJson>
bool MakeBook(const Library& library) {
  // The result is ignored on purpose: in the first case there is no book to remove. The removal
  // also clears a book of the other format, since the rows with and without JSON use the same
  // name.
  TIDB_RemoveBook(library, kBook, true);
  return TIDB_CreateInkBook(library, kBook, "", 1, 9, 9, TQor::InkBookType::Local, isJson, "") == 0 &&
         PutInk(library, "pms1000c", "Sand");
}

std::string TellInk(const std::shared_ptr<TInk>& ink) {
  // This is how a renamed or removed ink shows: looked up by its old name, it tells "none".
  if (!ink) return kNone;
  std::array<double, 3> lab{};
  TInk_GetLabValue(ink, false, lab.data(), nullptr);
  bool failed = false;
  // The content hash tells apart inks that share a Lab colour but differ in other data.
  return Tell(lab) + TIDB_InkGetContentHash(ink, &failed);
}

template <const char* const& book = kBook>
Answer HoldInk(const Library& library) {
  // The ink is looked up once, here, and its values are read anew at each call. So the answer
  // shows whether the object in hand changes under its holder.
  return [ink = TIDB_GetInk(library, book, kInk)] { return TellInk(ink); };
}

Answer HoldBook(const Library& library) {
  Inks inks;
  for (const TQor::InkInfo& ink : TIDB_GetInksInBook(library, kBook))
    inks.push_back(TIDB_GetInk(library, ink));
  // Whether the book exists is noted together with the inks. A missing book tells "none", an empty
  // one tells an empty text.
  return [inks, isThere = TIDB_BookExists(library, kBook)] {
    std::string text = isThere ? "" : kNone;
    for (const auto& ink : inks) text += TellInk(ink) + ' ';
    return text;
  };
}

template <const char* const& book = kBook>
Inks GetBookInk(const Library& library) {
  // A single ink, so Job::Print drives it at 255. If the lookup gives null, the list still has one
  // entry.
  return {TIDB_GetInk(library, book, kInk)};
}

template <const char* const& book = kBook>
bool ChangeInk(const Library& other, const fs::path&) {
  // Make put "Sand" under this name. Now "Petrol" takes its place, so the name stays and the
  // colour differs.
  return PutInk<book>(other, "pms1000c", "Petrol");
}
template <const char* const& book = kBook>
bool RenameInk(const Library& other, const fs::path&) {
  return TIDB_RenameInk(other, book, kInk, "New brand") == 0 && TIDB_SaveBook(other, book) == 0;
}
template <const char* const& book = kBook>
bool RemoveInk(const Library& other, const fs::path&) {
  return TIDB_RemoveInk(other, book, kInk) == 0 && TIDB_SaveBook(other, book) == 0;
}
// By one that is measured in print.
bool ReplaceInk(const Library& other, const fs::path& root) {
  return RemoveInk(other, root) && PutInk(other, "process", "Cyan");
}

bool ChangeBook(const Library& other, const fs::path&) {
  // One ink is added and one recoloured, so both the list of inks and the colour of a known ink
  // differ afterwards.
  return PutInk(other, "process", "Cyan", "Another") && PutInk(other, "pms1000c", "Petrol");
}
bool RemoveBook(const Library& other, const fs::path&) { return TIDB_RemoveBook(other, kBook, true) == 0; }
bool ReplaceBook(const Library& other, const fs::path& root) {
  // A new book in the other format would hold "Sand" again and tell the same as before. The change
  // of ink afterwards makes the difference that Check asks for.
  return MakeBook<false>(other) && ChangeInk(other, root);
}
bool MigrateBook(const Library& other, const fs::path& root) {
  // Moving the book to another format need not alter any colour, so here too the ink is changed
  // afterwards to make the outcome visible.
  return TIDB_MigrateBook(other, kBook, nullptr) == 0 && ChangeInk(other, root);
}

// ---- presses, profiles and screens ----

constexpr const char *kPress = "Press", *kProfile = "Press.icc", *kScreen = "Screen",
                     *kMeasured = "Sample press", *kCalibrator = "calibrator", *kRgb = "srgb.icc";

// The target comes first and the source second, the reverse of the call below. It serves both to
// make things and to replace them, and the folder is not used.
template <const char* const& name, const char* const& from>
bool Copy(const Library& library, const fs::path&) {
  return TQorDB_ProcCopy(library, from, name, true) == 0;
}
template <const char* const& name>
bool RemovePress(const Library& library, const fs::path&) {
  return TQorDB_ProcRem(library, name, true) == 0;
}

// The inks stay the same, and only the overprint model differs between making and changing. Two
// inks are needed for it to matter, as it concerns colours printed over each other.
bool SaveInkPress(const Library& library, TQor::OverprintModel model) {
  const Inks inks{TIDB_GetInk(library, "process", "Cyan"), TIDB_GetInk(library, "process", "Yellow")};
  return TQor_ProcSave(TQor_ProcNew(library, inks, -1, "", nullptr, 0, nullptr, model), kPress, true, nullptr,
                       nullptr) == 0;
}

template <const char* const& name>
Answer HoldPress(const Library& library) {
  return [press = TQor_ProcDBNew(library, name)]() -> std::string {
    if (!press) return kNone;
    // One value per ink of the press in hand, 0.3 for each. With two inks both are present at
    // once, so a different overprint model shows in the Lab colour.
    const std::vector<double> solids(TQor_ProcGetNrInks(press), 0.3);
    std::array<double, 3> lab{};
    if (TQor_ProcToLAB(press, false, solids.data(), lab.data(), nullptr, 1) != 0) return Refused("");
    return Tell(lab);
  };
}

template <const char* const& name>
Inks GetInksOf(const Library& library) {
  // The press is needed only for the lookup. The inks live on through the returned pointers.
  return TQor_ProcGetInks(TQor_ProcDBNew(library, name));
}

// A colour of the screen as a spot ink.
Inks GetScreenInk(const Library& library) {
  // Values between 0 and 1 are needed for a change of gamma to show, since a power leaves 0 and 1
  // as they are. With a plain power curve, 0.4 gives about 0.13 at gamma 2.2 and about 0.33 at
  // 1.2.
  const std::array colour{0.8, 0.4, 0.1};
  return {TIDB_GetColorInk(library, kScreen, colour.data(), 0, "", nullptr, "Logo")};
}

// ---- curves, lights and black ----

constexpr const char *kCurve = "Press.dgc", *kLight = "Shop", *kPreset = "Dark";

fs::path CurveFile(const Library& library) { return fs::path(TQor_GetCurveRoot(library)) / kCurve; }

bool SaveCurve(const Library& library, double gain) {
  // The one measured point lies at 50 and is set to 50 + gain: 60 when made with 10, 70 when
  // changed with 20. Adding a value reports success by a result of zero or more, saving by
  // CurveWarning::Done.
  return TQor_CurveDGCNew(library, kCurve) &&
         TQor_CurveDGCAddMeasuredValue(library, kCurve, TQor::CurveType::DotGain, 50, 50 + gain, 0) >= 0 &&
         TQor_CurveResourceSaveAs(library, kCurve, TQor::CurveType::DotGain, "") == TQor::CurveWarning::Done;
}

// Hosts hold names of curves alone: what they have read.
Answer ReadCurve(const Library& library) {
  constexpr std::array half{50.0};
  std::array printed{0.0};
  const bool isDone = TQor_DGCConvert(library, kCurve, half.data(), printed.data(), 1) == 0;
  // The text is worked out before the closure is made, so this answer cannot change later. A new
  // call reads the curve again and gives "none" if the conversion fails, as for a curve that is
  // gone.
  return [text = isDone ? Tell(printed) : kNone] { return text; };
}

// A light between two colours.
bool SaveLight(const Library& library, double red) {
  // Two samples at the ends of the range from 380 to 780. Made with 3, the light rises towards the
  // red end. Changed to 0.3, it falls, which shifts its XYZ.
  const std::array power{1.0, red};
  return TQor_IllumSave(library, kLight, 380, 780, power.data(), power.size(), 0) == 0;
}

Answer HoldLight(const Library& library) {
  return [light = TQor_GetIlluminant(library, kLight)]() -> std::string {
    if (!light) return kNone;
    std::array<double, 3> xyz{};
    TQor_IllumGetXYZ(light, xyz.data());
    return Tell(xyz);
  };
}

bool SavePreset(const Library& library, int mostBlack) {
  // Only mostBlack varies, 90 when made and 40 when changed. HoldPreset reads it back together
  // with the 300.
  const auto preset = TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", 300, 10,
                                                    mostBlack, 0, 0, false, false, false);
  return TQor_BlackGenerationVeltraPresetSave(preset, kPreset, nullptr, true, false) == 0;
}

Answer HoldPreset(const Library& library) {
  return [preset = TQor_BlackGenerationPresetDBNew(library, kPreset)]() -> std::string {
    if (!preset) return kNone;
    // The values of no interest go into the same two variables over and over. Only mostInk and
    // mostBlack are told, so a preset with 300 and 90 reads "300 90 ".
    int mostInk = 0, mostBlack = 0, other;
    bool flag;
    TQor_BlackGenerationVeltraPresetGetValues(preset, &mostInk, &other, &mostBlack, &other, &other, &flag,
                                              &flag, &flag);
    return Tell(std::array{mostInk, mostBlack});
  };
}

// ---- ink limitations ----

constexpr const char* kLimit = "Press";

bool SaveLimit(const Library& library, double percent) {
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  // The parentheses give a vector of four equal values, such as 80 80 80 80, one for each ink of
  // CMYK.
  return TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::SingleInks, std::vector(4, percent)) == 0 &&
         TQorIL_InkLimitSave(limit, kLimit) == 0;
}

// Sends four solids of 100 through the limitation and tells what is left of them. The table uses
// this function for the job as well, so told and printed are the same text for this kind.
Answer HoldLimit(const Library& library) {
  return [limit = TQorIL_InkLimitDBNew(library, kLimit)]() -> std::string {
    if (!limit) return kNone;
    constexpr std::array solids{100.0, 100.0, 100.0, 100.0};
    std::array<double, 4> printed{};
    EXPECT_EQ(TQorIL_InkLimitConvertSample(limit, solids.data(), printed.data(), 0, 100, 0, 100, -1), 0);
    return Tell(printed);
  };
}

// ---- the table ----

// Whatever there is to print with.
Strategy JobOnPaper(const Library& library) { return NewJob(library, kCoated, kUncoated); }
template <const char* const& press>
Strategy JobFrom(const Library& library) {
  // The thing under test is itself the source of the strategy here, while with JobOnPaper it comes
  // in through the inks or a setting.
  return NewJob(library, press, kUncoated);
}

// The paths in the rows are relative to the sample folder and must match where the make function
// of the row puts its file. If they do not, the change fails and Check stops the case. Where a row
// gives both remove and rename, the two should look alike to somebody asking for the old name.
constexpr Kind kKinds[] = {
    {.name = "an ink",
     .make = MakeBook<true>,
     .newJob = JobOnPaper,
     .hold = HoldInk<>,
     .begin = Begin<GetBookInk<>>,
     .change = ChangeInk<>,
     .rename = RenameInk<>,
     .remove = RemoveInk<>,
     .replace = ReplaceInk},
    {.name = "an ink of an older book",
     .make = MakeBook<false>,
     .newJob = JobOnPaper,
     .hold = HoldInk<>,
     .begin = Begin<GetBookInk<>>,
     .change = ChangeInk<>,
     .rename = RenameInk<>,
     .remove = RemoveInk<>,
     .replace = ReplaceInk},
    {.name = "an ink of a book that came with the library",
     .make = [](const Library& l) { return PutInk<kShippedBook>(l, "pms1000c", "Sand"); },
     .newJob = JobOnPaper,
     .hold = HoldInk<kShippedBook>,
     .begin = Begin<GetBookInk<kShippedBook>>,
     .change = ChangeInk<kShippedBook>,
     .rename = RenameInk<kShippedBook>,
     .remove = RemoveInk<kShippedBook>},
    {.name = "an ink book",
     .make = MakeBook<true>,
     .newJob = JobOnPaper,
     .hold = HoldBook,
     .begin = Begin<GetBookInk<>>,
     .change = ChangeBook,
     .remove = RemoveBook,
     .replace = ReplaceBook,
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/idb/inks/Mine.json"); }},
    {.name = "an older ink book",
     .make = MakeBook<false>,
     .newJob = JobOnPaper,
     .hold = HoldBook,
     .begin = Begin<GetBookInk<>>,
     .change = ChangeBook,
     .remove = RemoveBook,
     .replace = MigrateBook,
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/idb/cb_Mine_pos.res"); },
     .keepsDamaged = true},
    {.name = "a press",
     .make = [](const Library& l) { return SaveInkPress(l, TQor::OverprintModel::Classic); },
     .newJob = JobFrom<kPress>,
     .hold = HoldPress<kPress>,
     .begin = Begin<GetInksOf<kPress>>,
     .change = [](const Library& l,
                  const fs::path&) { return SaveInkPress(l, TQor::OverprintModel::Generic); },
     .remove = RemovePress<kPress>,
     .replace = Copy<kPress, kMeasured>,
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/cmn/Press.inkproc"); }},
    {.name = "a profile",
     .make = [](const Library& l) { return Copy<kProfile, kCoated>(l, {}); },
     .newJob = JobFrom<kProfile>,
     .hold = HoldPress<kProfile>,
     .begin = Begin<GetInksOf<kProfile>>,
     .change =
         [](const Library&, const fs::path& root) {
           // Writes the bytes of another profile over this one without going through the library,
           // so the name stays and the content differs. An unreadable source throws at value().
           return SaveFile(root / "w/icc/Press.icc", ReadFile(root / "r/icc/Uncoated press.icc").value());
         },
     .rename = [](const Library&,
                  const fs::path& root) { return Rename(root / "w/icc/Press.icc", "New.icc"); },
     .remove = RemovePress<kProfile>,
     .replace = Copy<kProfile, kUncoated>,
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/icc/Press.icc"); }},
    {.name = "a screen",
     .make = [](const Library& l) { return Copy<kScreen, kCalibrator>(l, {}); },
     .newJob = JobOnPaper,
     .hold = HoldPress<kScreen>,
     .begin = Begin<GetScreenInk>,
     .change = [](const Library&,
                  const fs::path& root) { return Edit(root / "w/cmn/Screen.mon", "gamma=2.2", "gamma=1.2"); },
     .remove = RemovePress<kScreen>,
     .replace = Copy<kScreen, kRgb>,
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/cmn/Screen.mon"); }},
    {.name = "a curve",
     .make = [](const Library& l) { return SaveCurve(l, 10); },
     .newJob =
         [](const Library& l) {
           const auto strategy = JobOnPaper(l);
           // The curve enters by name through the strategy, not through the inks, which are those
           // of kCoated. So a job meets whatever the library knows under that name when it begins.
           TQor_ColTransfSetDefaultDGC(strategy, kCurve);
           return strategy;
         },
     .hold = ReadCurve,
     .begin = Begin<GetInksOf<kCoated>>,
     .change = [](const Library& l, const fs::path&) { return SaveCurve(l, 20); },
     .rename = [](const Library& l, const fs::path&) { return Rename(CurveFile(l), "New.dgc"); },
     .remove =
         [](const Library& l, const fs::path&) {
           return TQor_RemoveCurve(l, kCurve, TQor::CurveType::DotGain) == TQor::CurveWarning::Done;
         },
     .replace = [](const Library& l, const fs::path&) { return SaveFile(CurveFile(l), R"({"type":"dgc"})"); },
     .damage = [](const Library& l, const fs::path&) { return Damage(CurveFile(l)); }},
    {.name = "a light",
     .make = [](const Library& l) { return SaveLight(l, 3); },
     .newJob =
         [](const Library& l) {
           // Source and inks come from kMeasured and not from kCoated, because an ICC profile
           // holds colours already worked out for a fixed light, on which another illuminant would
           // have little to act.
           const auto strategy = NewJob(l, kMeasured, "CMYKOGV_ClassicColors");
           TQor_ColTransfSetIlluminantName(strategy, kLight);
           return strategy;
         },
     .hold = HoldLight,
     .begin = Begin<GetInksOf<kMeasured>>,
     .change = [](const Library& l, const fs::path&) { return SaveLight(l, 0.3); },
     .rename = [](const Library&,
                  const fs::path& root) { return Edit(root / "w/cmn/Shop.ill", "Shop", "Shed"); },
     .remove = [](const Library&, const fs::path& root) { return fs::remove(root / "w/cmn/Shop.ill"); },
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/cmn/Shop.ill"); }},
    {.name = "a black-generation preset",
     .make = [](const Library& l) { return SavePreset(l, 90); },
     .newJob =
         [](const Library& l) {
           const auto strategy = JobOnPaper(l);
           // As with the curve, the strategy names the preset, and the inks of kCoated have no
           // part in it.
           TQor_ColTransfSetProcessGCRByName(strategy, kPreset);
           return strategy;
         },
     .hold = HoldPreset,
     .begin = Begin<GetInksOf<kCoated>>,
     .change = [](const Library& l, const fs::path&) { return SavePreset(l, 40); },
     .rename = [](const Library&,
                  const fs::path& root) { return Rename(root / "w/gcr/Dark.json", "New.json"); },
     .remove = [](const Library&, const fs::path& root) { return fs::remove(root / "w/gcr/Dark.json"); },
     .damage = [](const Library&, const fs::path& root) { return Damage(root / "w/gcr/Dark.json"); }},
    {.name = "an ink limitation",
     .make = [](const Library& l) { return SaveLimit(l, 80); },
     .newJob = JobOnPaper,  // limitations print by themselves
     .hold = HoldLimit,
     .begin = [](const Library& l, const Strategy&) { return HoldLimit(l); },
     .change = [](const Library& l, const fs::path&) { return SaveLimit(l, 60); },
     .rename =
         [](const Library&, const fs::path& root) {
           return Rename(root / "w/inklimit/Press.inklimit", "New.inklimit");
         },
     .remove = [](const Library& l, const fs::path&) { return TQorIL_InkLimitRemove(l, kLimit) == 0; },
     .damage = [](const Library&,
                  const fs::path& root) { return Damage(root / "w/inklimit/Press.inklimit"); }},
};

// ---- the checks ----

Library OpenAnew(const fs::path& root) { return TQor_Init(root.string(), "", nullptr, false, true); }

// What a holder reads from the thing itself, and what a job with it prints. They are kept apart
// because Check allows the two different things before synchronising.
struct State {
  std::string told, printed;

  bool operator==(const State&) const = default;
};

// GoogleTest finds this by the namespace of State, so it has to stay beside the type. It makes a
// failed comparison readable.
void PrintTo(const State& state, std::ostream* out) { *out << state.told << "\n  prints " << state.printed; }

// As somebody sees it who asks now.
State Ask(const Kind& kind, const Library& library) {
  // Both answers are temporary: the thing is let go and the job is ended once they have been told.
  // Nothing from one call of Ask is kept by this function for the next.
  return {kind.hold(library)(), kind.begin(library, TQor_ColTransfDBNew(library, kJob))()};
}

void Check(const Kind& kind, Change change, const fs::path& root) {
  // This handle makes the thing and later alters it. It saves both thing and strategy before the
  // library under test is opened, so that one finds them complete from the start.
  const Library other = OpenAnew(root);
  ASSERT_TRUE(kind.make(other));
  ASSERT_EQ(TQor_ColTransfSave(kind.newJob(other), kJob, nullptr, true, false), 0);
  const Library library = OpenAnew(root);
  const State before = Ask(kind, library);
  // Fetched before the change but not begun until the last check, in contrast to the job that is
  // already running.
  const Strategy strategy = TQor_ColTransfDBNew(library, kJob);
  // The running job stays open until Check returns, while Ask begins and ends others beside it. It
  // takes its strategy from TQor_ColTransfDBNewCopy, where the others use TQor_ColTransfDBNew.
  const Answer held = kind.hold(library),
               running = kind.begin(library, TQor_ColTransfDBNewCopy(library, kJob));
  const auto holders = [&] { return State{held(), running()}; };
  // The holders must start out equal to a fresh answer, or the comparisons after the change would
  // mean nothing.
  ASSERT_EQ(holders(), before);

  ASSERT_TRUE(change(other, root));
  // The expected outcome is not written down anywhere. It is whatever a library opened after the
  // change answers.
  const State after = Ask(kind, OpenAnew(root));
  // If the change made no difference, old and new answers would be equal, and the checks below
  // could not tell a stale one from a fresh one.
  EXPECT_NE(after.told, before.told);
  EXPECT_NE(after.printed, before.printed);
  EXPECT_NE(after.printed, Refused("")) << "without a reason";
  // Not yet synchronised, the library may print by the old state or by the new one, but a mixture
  // of both matches neither text.
  const auto isWhole = [&](const std::string& printed) {
    return printed == before.printed || printed == after.printed;
  };
  EXPECT_EQ(holders(), before);
  // Only the print is judged here. What the library tells about the thing before synchronising is
  // left open.
  EXPECT_PRED1(isWhole, Ask(kind, library).printed);

  EXPECT_NE(TQor_Synchronize(library), TQor::SynchronizationResult::Failed);
  // Must come after synchronising: the change has been taken in, and nothing may be left to do.
  EXPECT_FALSE(TQor_NeedsSynchronize(library));
  EXPECT_EQ(holders(), before);
  // The pointer tells which change is being run. For a row with keepsDamaged, a damaged file must
  // leave the library with the state from before, although a newly opened one answers differently.
  EXPECT_EQ(Ask(kind, library), kind.keepsDamaged && change == kind.damage ? before : after);
  // An older strategy now meets things fetched after synchronising. Either state will do, as long
  // as they are not mixed.
  EXPECT_PRED1(isWhole, kind.begin(library, strategy)());
}

TEST(ChangedElsewhere, ThingsStayWithTheirHoldersAndAreNewForOthers) {
  // On Linux /dev/shm lies in memory, which suits the many files written here. The copy must
  // outlive the loop, as its root is used by each case.
  const SampleCopy sample("/dev/shm");
  // Many cases fail to load something by design, so the messages of ink limitations go to a
  // function that drops them.
  TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  for (const Kind& kind : kKinds)
    for (const auto& [what, change] : {std::pair<const char*, Change>("changed", kind.change),
                                       {"renamed", kind.rename},
                                       {"removed", kind.remove},
                                       {"replaced", kind.replace},
                                       {"damaged", kind.damage}}) {
      if (!change) continue;
      // Names the case in failure messages, for example "a curve, renamed", since Check itself
      // knows nothing of the word.
      SCOPED_TRACE(std::string(kind.name) + ", " + what);
      // A failed ASSERT leaves Check alone, so the loop goes on with the next case and the
      // callbacks are still put back afterwards.
      Check(kind, change, sample.root);
    }
  // The callbacks are set without naming a library, so they are reset for whatever runs later in
  // the same process.
  TQorIL_SetLogCallBacks(nullptr, nullptr);
}

}  // namespace
