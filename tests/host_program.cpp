// host_program COMMAND ROOT [NAME...]: another program that works with a library while the tests do. It knows
// only what the installed headers tell, and answers 0 when all went well.

#include <sys/resource.h>
#include <tqor/cloud_exchange.h>
#include <tqor/curves.h>
#include <tqor/facade.h>
#include <tqor/inklimit.h>
#include <tqor/measured.h>
#include <tqor/process.h>
#include <tqor/strategy.h>
#include <tqor/strategy_archives.h>
#include <tqor/tqor_db.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <numeric>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "hosts/tint_on_papers.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Arguments = const char* const*;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

std::array<double, 3> Green(const std::shared_ptr<TProc>& press) {
  const std::array device{0.0, 1.0, 0.0, 1.0};
  std::array<double, 3> lab{};
  TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1);
  return lab;
}

int Register(const Library& library, const std::string& name) {
  return TQorDB_ProcAdd(library, name.c_str(), "print", 0, 200, 0, 0, nullptr, nullptr, nullptr, -1, 0, 0,
                        {});
}

int Copy(const Library& library, Arguments names) {
  return TQorDB_ProcCopy(library, names[0], names[1], true);
}

int Remove(const Library& library, Arguments names) { return TQorDB_ProcRem(library, names[0], false); }

// Until it is killed.
int SaveForEver(const Library& library, Arguments names) {
  for (int i = 0;; ++i) {
    TQorDB_ProcCopy(library, i % 2 ? kCoated : kUncoated, names[0], true);
    Register(library, std::to_string(getpid()) + " " + std::to_string(i));
    TQorDB_ProcFlush(library);
  }
}

// Whether a killed program left the process whole, and nothing locked.
int Examine(const Library& library, Arguments names) {
  const auto green = Green(TQor_ProcDBNew(library, names[0]));
  if (green != Green(TQor_ProcDBNew(library, kCoated)) && green != Green(TQor_ProcDBNew(library, kUncoated)))
    return 2;
  if (TQorDB_ProcCopy(library, kCoated, names[0], true) != 0) return 3;
  if (Register(library, "later") != 0 || TQorDB_ProcFlush(library) != 0) return 4;
  return TQorDB_ProcRem(library, "later", false) == 0 ? 0 : 5;
}

// The same until it is killed, with ink limitations of 240 and of 360 %.
int LimitInksForEver(const Library& library, Arguments names) {
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::SingleInks, {90, 95, 100, 95});
  for (;;)
    for (const double total : {240, 360}) {
      TQorIL_SetValuesFromVisual(limit, QorInkLimit::Step::TotalInk, {total});
      TQorIL_InkLimitSave(limit, names[0]);
    }
}

bool Works(const std::string& root) {
  const Library library = TQor_Init(root, "", nullptr, false, true);
  const double cyan[] = {0, 1, 1, 1};
  const auto colour = TQor_ProcToMeasurement(TQor_ProcDBNew(library, kCoated), cyan, false);
  return colour && TQorDB_ProcCopy(library, kCoated, "Late.icc", true) == 0;
}

// Goes when the program has ended, after whatever the engine made since its start.
struct Kept {
  Library library;
  std::shared_ptr<TProc> press;
  std::array<double, 3> green{};

  ~Kept() {
    if (press && (Green(press) != green || !Works(TQor_GetRoot(library)))) _exit(6);
  }
} kept;

// The names are the domain of a repository and a token.
int EndWithAllOpen(const Library& library, Arguments names) {
  kept.library = library;
  kept.press = TQor_ProcDBNew(library, kCoated);
  kept.green = Green(kept.press);
  // Other threads go on to the last moment.
  const auto ask = [domain = std::string(names[0]), token = std::string(names[1])] {
    const auto checked = TQorVanuCloudConnectionManager::CheckCredentials(domain, token);
    return checked == Cloud::CheckCredentialsResult::Valid;
  };
  if (!ask()) return 2;
  for (int i = 0; i < 3; ++i)
    std::thread([ask] {
      for (;;) ask();
    }).detach();
  std::promise<bool> working;
  auto works = working.get_future();
  std::thread([root = TQor_GetRoot(library), working = std::move(working)]() mutable {
    working.set_value(Works(root));
    for (;;) Works(root);
  }).detach();
  return works.get() ? 0 : 1;
}

// No file may become larger than that many bytes, as if the disk were full.
int SaveOnFullDisk(const Library& library, Arguments names) {
  std::signal(SIGXFSZ, SIG_IGN);
  const rlim_t size = std::strtoul(names[0], nullptr, 10);
  const rlimit full{size, size};
  if (setrlimit(RLIMIT_FSIZE, &full) != 0) return 1;
  if (TQorDB_ProcCopy(library, kUncoated, names[1], true) == 0) return 2;
  if (Register(library, "new") != 0) return 3;
  return TQorDB_ProcFlush(library) == 0 ? 4 : 0;
}

// Ten, each with the inks of the usual presses.
int FillBooks(const Library& library, Arguments names) {
  for (int i = 0; i < 10; ++i) {
    const std::string book = names[0] + std::to_string(i);
    if (TIDB_CreateInkBook(library, book.c_str(), "", 1, 1, 1, TQor::InkBookType::Local, true, "") != 0)
      return 2;
    for (const TQor::InkInfo& ink : TIDB_GetInksInBook(library, "process"))
      if (TIDB_AddInk(library, book.c_str(), -1, -1, -1, TIDB_GetInk(library, ink), ink.GetInkNamePtr(),
                      false) != 0)
        return 3;
    if (TIDB_SaveBook(library, book.c_str()) != 0) return 4;
  }
  return 0;
}

// Under ten names.
int StoreLinks(const Library& library, Arguments names) {
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, "srgb.icc"),
                                     TQor_ProcDBNew(library, kCoated), {.reuse = false});
  for (int i = 0; i < 10; ++i) {
    if (TQor_ProcLinkSetName(link, (names[0] + std::to_string(i)).c_str()) != 0) return 2;
    if (TQor_ProcLinkSaveInDB(link, 1) != 0) return 3;
  }
  return 0;
}

// Until it is killed.
int StoreLinksForEver(const Library& library, Arguments names) {
  while (StoreLinks(library, names) == 0) {
  }
  return 1;
}

// Measures the solids of the inks of a process and their overprints, as they look on the coated press.
std::shared_ptr<TProc> MeasureSolids(const Library& library, const char* name) {
  constexpr int kManyInks = 14, kLevels = 2, kOthers[] = {kLevels, kLevels};
  constexpr double kNoneAndSolid[] = {1, 0, 1, 0};
  const int inks = TQorDB_ProcGetNrs(library, name);
  std::vector<int> keys(inks);
  std::iota(keys.begin(), keys.end(), 0);
  const auto run = TQor_ProcDataNew(library, name, kManyInks, 1, keys.data(), &kLevels, kNoneAndSolid,
                                    kOthers, kNoneAndSolid, 0, nullptr, {}, false, 0);
  const auto coated = TQor_ProcDBNew(library, kCoated);
  while (run && TQor_ProcMeasAllSampsSet(run) == 0) {
    const int entry = TQor_ProcGetNextSampToMeas(run);
    std::vector<double> device(4, 1.0);
    // From all solids to none. The first ink changes last.
    for (int ink = 0; ink < inks && entry > 0; ++ink)
      device[ink] = (entry - 1) >> (ink + inks - 1) % inks & 1;
    const auto measured = TQor_ProcToMeasurement(coated, device.data(), true);
    if (TQor_ProcMeasSetSamp(run, entry, device.data(), measured.get()) != 0) return nullptr;
  }
  return run;
}

// A measured press and an imported one in the place of each other, and their profiles, until it is killed.
int SavePressesForEver(const Library& library, Arguments names) {
  const char* const name = names[0];
  const auto hasProfile = [&] { return !TQorDB_ProcGetCachedICCProcName(library, name).empty(); };
  const auto measured = MeasureSolids(library, names[1]);
  const auto table = TQor_ProcToCgats(library, MeasureSolids(library, names[2]), false);
  for (;;) {
    if (TQor_ProcMeasSave(measured, name, 1) != 0 || !hasProfile()) return 2;
    if (!TQor_ProcNewImportCGATS(library, table, false, name, true, nullptr, nullptr, {},
                                 TQor::InkSet::CMYK) ||
        !hasProfile())
      return 3;
  }
}

// Ten from the coated press to another one, in the place of what has their names.
int StoreStrategies(const Library& library, Arguments names) {
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, names[1],
                                          {}, TQor::BlackGeneration::Separation,
                                          TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
  for (int i = 0; i < 10; ++i)
    if (TQor_ColTransfSave(strategy, (names[0] + std::to_string(i)).c_str(), nullptr, true, false) != 0)
      return 2;
  return 0;
}

// From an archive, under another name.
int ImportStrategy(const Library& library, Arguments names) {
  const auto strategy = TQor_ColTransfNew(library, TQor_ColTransfGetImportType(library, names[0]));
  if (TQor_ColTransfImport(strategy, names[0], nullptr, nullptr, nullptr) != 0) return 2;
  return TQor_ColTransfSave(strategy, names[1], nullptr, true, false) == 0 ? 0 : 3;
}

// Whether the ink of a book prints the colours that another program got.
int CompareTint(const Library& library, Arguments names) {
  const auto colours = PrintTintOnPapers(library, TIDB_GetInk(library, names[0], names[1]));
  if (colours.empty()) return 2;
  for (std::size_t i = 0; i < colours.size(); ++i)
    if (colours[i] != std::strtod(names[2 + i], nullptr)) return 3;
  return 0;
}

int OpenTwice(const Library& library, Arguments names) {
  const auto open = [&] { return TQorMORVA_InitQorRootDirSpec(TQor_GetRoot(library), "", nullptr); };
  return (open() == open()) == (names[0] == std::string_view("kept")) ? 0 : 1;
}

constexpr const char *kCurve = "Press.dgc", *kPrinted = "printed";

// What the curve makes of 256 levels.
std::vector<char> PrintedByCurve(const Library& library) {
  std::array<double, 256> printed{};
  TQor_CurveDGCGetDotGainTable(library, kCurve, TQor::CurveType::DotGain, 256, printed.data());
  const char* const bytes = reinterpret_cast<const char*>(printed.data());
  return {bytes, bytes + sizeof printed};
}

// Makes a curve, and an archive of it.
int SendCurve(const Library& library, Arguments names) {
  constexpr auto kType = TQor::CurveType::DotGain;
  TQor_CurveDGCNew(library, kCurve);
  for (const double input : {20, 40, 60, 80})
    TQor_CurveDGCAddMeasuredValue(library, kCurve, kType, input, input + 13.37, 0);
  TQor_CurveDGCSetOptimize(library, kCurve, kType, 1);
  TQor_CurveResourceSaveAs(library, kCurve, kType, "");
  TQor_CurveResourceExport(library, kCurve, names[0], {{kPrinted, PrintedByCurve(library)}});
  return 0;
}

// Brings the archive to another library, whose root comes second.
int TakeCurve(const Library&, Arguments names) {
  const Library receiver = TQor_Init(names[1]);
  TQorCurveStreams streams;
  TQor_CurveResourceImport(receiver, names[0], nullptr, &streams);
  if (PrintedByCurve(receiver) != streams[kPrinted]) return 2;
  try {
    TQor_CurveResourceExport(receiver, "gone.dgc", names[0], {});
  } catch (const TQor::CurveException& failure) {
    return failure.message == "ExportCurve error" ? 0 : 3;
  }
  return 4;
}

constexpr struct {
  std::string_view name;
  int (*run)(const Library&, Arguments names);
} kCommands[] = {{"copy", Copy},
                 {"remove", Remove},
                 {"save", SaveForEver},
                 {"examine", Examine},
                 {"end", EndWithAllOpen},
                 {"full", SaveOnFullDisk},
                 {"books", FillBooks},
                 {"tint", CompareTint},
                 {"links", StoreLinks},
                 {"link", StoreLinksForEver},
                 {"presses", SavePressesForEver},
                 {"limits", LimitInksForEver},
                 {"open twice", OpenTwice},
                 {"send curve", SendCurve},
                 {"take curve", TakeCurve},
                 {"strategies", StoreStrategies},
                 {"import", ImportStrategy}};

}  // namespace

int main(int count, char** arguments) {
  if (count < 3) return 100;
  TQor::InitError error{};
  const Library library = TQor_Init(arguments[2], "", &error);
  if (!library) return 100 - static_cast<int>(error);
  for (const auto& [name, run] : kCommands)
    if (name == arguments[1]) return run(library, arguments + 3);
  return 100;
}
