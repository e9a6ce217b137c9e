/*
 * Turns a seed into a print job from one press to another, and makes the presses that such jobs
 * name. A press travels as a text of three words, its kind, its ink letters and its paper: Name
 * writes it, and Make reads it back and builds a press from it. MakeRandomJob draws names,
 * settings, a mask and spot inks, but makes no press and changes no library. MakeBook has to run
 * before Make is asked for labinks, and before a job's spot inks from that book are looked up.
 */
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "measure.h"
#include "platform/files/files.h"
#include "random_presses.h"
#include "support/charts.h"
#include "support/press_profile.h"
#include "tqor/cgats.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

// Jobs from any press to any other one, by any strategy.

// A press of the library, whose name tells all about it: "chart cmykov brown".
namespace presses_of_jobs {

constexpr std::array kPapers{"white", "grey", "brown"};
constexpr const char* kBook = "House";  // inks that are known by one colour

// By a profile, by a chart that was measured in Lab or in spectra, or by its single inks. These are measured
// themselves, or the spot inks among them are known by their Lab alone.
enum Kind { profile, labChart, chart, inks, labInks };
// Make finds a kind by its place here, so the order must be that of the enum. MakeRandomJob also
// relies on the two kinds made of inks being last.
constexpr std::array kKinds{"profile", "labchart", "chart", "inks", "labinks"};

inline std::string Name(Kind kind, const std::string& letters, int paper) {
  return std::string(kKinds[kind]) + " " + letters + " " + kPapers[paper];
}

inline std::shared_ptr<TProc> MakeOfInks(const std::shared_ptr<TQorLibrary>& library,
                                         const std::string& letters, bool byLab) {
  const std::map<char, const char*> names{{'c', "Cyan"},  {'m', "Magenta"}, {'y', "Yellow"},
                                          {'k', "Black"}, {'r', "Red"},     {'o', "Orange"},
                                          {'g', "Green"}, {'b', "Blue"},    {'v', "Violet"}};
  std::vector<std::shared_ptr<TInk>> inks;
  for (const char letter : letters) {
    // The size is the number of inks so far, so the first four letters are looked up among the
    // process inks. In cmykov, o and v come from the book that byLab chooses.
    const char* const book = inks.size() < 4 ? "process" : byLab ? kBook : "ClassicColors";
    inks.push_back(TIDB_GetInk(library, book, names.at(letter)));
  }
  return TQor_ProcNew(library, inks, 3, "");
}

inline void Make(const std::shared_ptr<TQorLibrary>& library, const std::string& name) {
  // Splits at the first and the last space: in "chart cmykov brown" these are at 5 and 12, which
  // leaves six letters between them. So no word may contain a space itself.
  const auto first = name.find(' '), last = name.rfind(' ');
  const auto kind = Kind(std::ranges::find(kKinds, name.substr(0, first)) - kKinds.begin());
  const std::string letters = name.substr(first + 1, last - first - 1), paper = name.substr(last + 1);
  // Grey and brown paper share the value 0.6 and differ in brown alone. Presses made of single
  // inks don't use this press, so for them the paper is just a part of the name.
  const Press press(letters,
                    {.gain = 0.12, .paper = paper == "white" ? 1 : 0.6, .brown = paper == "brown" ? 0.6 : 0});
  const TemporaryFolder folder;
  const std::string file = (folder.Path() / "press").string();
  std::string error;
  bool isMade = false;
  if (kind == profile) {
    SaveFile(file, ProfileOf(press, name));
    isMade = TQor_ProcNewImportICC(library, file.c_str(), name.c_str()) != nullptr;
  } else if (kind == chart || kind == labChart) {
    const Patches patches = letters.size() == 4 ? StandardChart() : ExtendedChart(letters);
    // 36 wavelengths make a chart of spectra, and 0 makes one of Lab.
    SaveFile(file,
             WriteFile(Measure(press, patches, {.wavelengths = kind == chart ? 36 : 0}), {.inks = letters}));
    isMade = TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(file.c_str(), &error), false, name.c_str(), true,
                                     nullptr, &error, {}, TQor::InkSet::Unknown) != nullptr;
  } else {
    isMade = TQor_ProcSave(MakeOfInks(library, letters, kind == labInks), name.c_str()) == 0;
  }
  Require(isMade, (name + " cannot be made. " + error + TQor_TakeMessages()));
}

// Spot inks that jobs have, and those of presses.
inline void MakeBook(const std::shared_ptr<TQorLibrary>& library) {
  const struct {
    const char* name;
    std::array<double, 3> lab;
    double opacity;
  } inks[] = {{"Red", {48, 68, 45}, 0},     {"Orange", {64, 50, 60}, 0},  {"Green", {55, -65, 30}, 0},
              {"Blue", {28, 20, -58}, 0},   {"Violet", {30, 45, -50}, 0}, {"Navy", {18, 8, -30}, 0},
              {"Olive", {48, -12, 30}, 0},  {"Wine", {35, 40, 8}, 0},     {"Pastel", {90, 6, -4}, 0},
              {"White", {94, 0, -1}, 0.95}, {"Silver", {70, 0, 2}, 0.9},  {"Copper", {52, 25, 32}, 0.6}};
  TIDB_CreateInkBook(library, kBook, kBook, 1, 4, 4);
  // Each ink is made from its one Lab colour and its opacity. The book is saved once, after all of
  // them are in it.
  for (const auto& [name, lab, opacity] : inks)
    TIDB_AddInk(library, kBook, -1, 0, 0, TIDB_GetColorInk(library, "lab", lab.data(), opacity), name);
  Require(TIDB_SaveBook(library, kBook) == 0, "The spot inks cannot be saved.");
}

}  // namespace presses_of_jobs

// Its seed tells everything about it.
struct RandomJob {
  using Strategy = std::shared_ptr<TColTransf>;
  // A setting takes effect when its function is called with a strategy; until then it is just
  // kept, with a name for Describe.
  struct Setting {
    std::string name;
    std::function<void(const Strategy&)> set;
  };
  // MakeRandomJob fills these with texts that last as long as the program, so nothing has to be
  // freed when a job is copied or dropped.
  struct SpotInk {
    const char *book, *name;
  };
  static constexpr std::array kKinds{"Classic", "Orlend", "Digital", "Proof"};  // of strategies, from 1

  int seed, kind;
  std::string source, press;
  std::vector<Setting> settings{};
  std::vector<bool> mask{};      // of the inks that may print; empty for all
  std::vector<SpotInk> spots{};  // behind the inks of the source

  // The letters stand between the two spaces: "chart cmykov brown" gives 12 - 5 - 1 = 6.
  static int CountInks(const std::string& press) {
    return static_cast<int>(press.rfind(' ') - press.find(' ') - 1);
  }
  std::string Describe() const {
    std::string text = std::to_string(seed) + " " + kKinds[kind] + ", " + source + " to " + press;
    for (const Setting& setting : settings) text += ", " + setting.name;
    for (const SpotInk& spot : spots) text += ", with " + std::string(spot.name);
    if (!mask.empty()) text += ", inks ";
    // One sign for each ink of the press: ++-++ keeps the third from printing.
    for (const bool mayPrint : mask) text += mayPrint ? '+' : '-';
    return text;
  }
};

inline RandomJob MakeRandomJob(int seed) {
  using namespace presses_of_jobs;
  using Strategy = RandomJob::Strategy;
  // The choices come from this one generator in the order of the code. Adding, removing or moving
  // a draw changes the jobs of known seeds, and a setting that is left out also leaves out the
  // draws inside it.
  Dice dice(seed);
  // Something that is listed twice is twice as likely: cmyk is meant for half of the sources and a
  // third of the presses.
  const auto oneOf = [&](const auto& list) { return list[dice.Below(static_cast<int>(std::size(list)))]; };
  const auto isTrue = [&](double share) { return dice.Between(0, 1) < share; };
  // The colours of single inks are those on white.
  const auto press = [&](const std::string& letters, double onWhite) {
    // With four letters, labInks would make the same press as inks, since MakeOfInks takes spot
    // inks from the fifth letter on.
    const Kind kind = letters.size() == 4 ? oneOf(std::array{profile, labChart, chart, inks})
                                          : oneOf(std::array{profile, labChart, chart, inks, labInks});
    // White is drawn for first, even for presses of single inks, which stay on white whatever
    // comes out.
    const int paper = isTrue(onWhite) || kind >= inks ? 0 : 1 + dice.Below(2);
    return Name(kind, letters, paper);
  };

  RandomJob job{.seed = seed, .kind = dice.Below(4), .source = {}, .press = {}};
  job.source = press(oneOf(std::array{"cmyk", "cmyk", "cmykog", "cmykogv"}), 0.8);
  job.press = press(oneOf(std::array{"cmyk", "cmyk", "cmyko", "cmykov", "cmykogv", "cmykrgb"}), 0.5);

  constexpr std::pair<const char*, TQor::RenderingIntent> kIntents[] = {
      {"absolute", TQor::RenderingIntent::Absolute},
      {"perceptual", TQor::RenderingIntent::Perceptual},
      {"saturation", TQor::RenderingIntent::Saturation}};
  if (isTrue(0.4)) {
    // The function below keeps copies of what was drawn, because it is called after these
    // variables are gone.
    const auto [name, intent] = oneOf(kIntents);
    job.settings.push_back({name, [=](const Strategy& s) { TQor_ColTransfSetRenderingIntent(s, intent); }});
  }
  constexpr std::pair<const char*, TQor::BlackGeneration> kBlacks[] = {
      {"black by separation", TQor::BlackGeneration::Separation},
      {"black from black", TQor::BlackGeneration::Black},
      {"same black", TQor::BlackGeneration::SameAmount},
      {"same pure black", TQor::BlackGeneration::SamePure},
      {"most black", TQor::BlackGeneration::Maximum}};
  if (isTrue(0.4)) {
    const auto [name, black] = oneOf(kBlacks);
    job.settings.push_back({name, [=](const Strategy& s) { TQor_ColTransfSetBlackGeneration(s, black); }});
  }
  if (isTrue(0.3)) {
    const char* const set = oneOf(std::array{"GCR light", "GCR medium", "GCR strong"});
    job.settings.push_back({set, [=](const Strategy& s) { TQor_ColTransfSetProcessGCRByName(s, set); }});
  }
  if (isTrue(0.3)) {
    // Gives 200 to 340 % in steps of 20.
    const int limit = 200 + 20 * dice.Below(8);
    job.settings.push_back({"limit " + std::to_string(limit),
                            [=](const Strategy& s) { TQor_ColTransfSetMaxCoverage(s, limit); }});
  }
  if (isTrue(0.2))
    job.settings.push_back({"black-point compensation",
                            [](const Strategy& s) { TQor_ColTransfSetBlackPointCompensation(s, true); }});
  if (isTrue(0.15))
    job.settings.push_back({"dot gain", [](const Strategy& s) { TQor_ColTransfSetDefaultDGC(s, "gain15"); }});
  if (isTrue(0.2)) {
    job.mask.assign(RandomJob::CountInks(job.press), true);
    // Closes one or two inks. The same one may be drawn twice, and then just one is closed.
    for (int i = dice.Below(2); i >= 0; --i) job.mask[dice.Below(static_cast<int>(job.mask.size()))] = false;
  }
  if (isTrue(0.4)) {
    std::vector<RandomJob::SpotInk> inks{
        {"ClassicColors", "Red"}, {"ClassicColors", "Blue"}, {"goec", "Moss"}, {"goec", "Plum"},
        {kBook, "Navy"},          {kBook, "Olive"},          {kBook, "Wine"},  {kBook, "Pastel"},
        {kBook, "White"},         {kBook, "Silver"},         {kBook, "Copper"}};
    // Taking the front of a shuffled list gives one or two spot inks that are never the same.
    dice.Shuffle(inks);
    job.spots.assign(inks.begin(), inks.begin() + 1 + dice.Below(2));
  }
  return job;
}
