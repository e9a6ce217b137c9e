// The first page on boards from white to nearly black, by each kind of strategy: as programs do it that
// convert one photograph and end.
//
// Prints a line for each job: the kind of its strategy, the press, the lightness of the board; the
// milliseconds by the clock and those of processors, and the MB it takes at most. The same three follow for
// white paper whose inks look as weak as the board makes them: what they can't quite print takes longest to
// find, on any paper.
//
//   --keep FOLDER     what was printed stays there
//   --compare FOLDER  also how far the colours are from what is there: the mean, the most, and the shares
//                     that are more than 0.3, 1 and 3 off; then the same beside the board
//   --single          colours are converted one by one, which takes minutes: to compare images with them
//   --only WORD       jobs whose line has that word, before the lightness
//   --board L         that board alone, of any lightness

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <numeric>
#include <string>
#include <vector>

#include "one_page.h"

namespace {

constexpr double kLightnessOfPaper = 95;   // that a press has unless told otherwise
constexpr std::array kOff{0.3, 1.0, 3.0};  // Lab differences: how many colours have more is told

// Boards leave inks less contrast, since they shine like white paper. There inks of this density have as
// little.
double FindDensityAsOn(double board) {
  const auto contrastOf = [](const Press::Settings& settings) {
    const Press press("cmyk", settings);
    constexpr std::array kPaper{1.0, 1.0, 1.0, 1.0}, kGrey{0.0, 0.0, 0.0, 1.0};
    return press.XYZ(kPaper)[1] / press.XYZ(kGrey)[1];
  };
  const double wanted = contrastOf({.paper = board});
  double least = 0, most = 1;
  for (int i = 0; i < 20; ++i) {
    const double between = std::midpoint(least, most);
    (contrastOf({.density = between}) < wanted ? least : most) = between;
  }
  return most;
}

std::vector<double> LabsOf(const std::shared_ptr<TProc>& press, const std::string& page, bool isRelative) {
  constexpr int kEvery = 7;
  const int inks = TQor_ProcGetNrInks(press);
  std::vector<double> device;
  for (std::size_t i = 0; i + inks <= page.size(); i += kEvery * inks)
    for (int ink = 0; ink < inks; ++ink)
      device.push_back(1 - static_cast<unsigned char>(page[i + ink]) / 255.0);
  const int count = static_cast<int>(device.size()) / inks;
  std::vector<double> labs(3 * count);
  TQor_ProcToLAB(press, isRelative, device.data(), labs.data(), nullptr, count);
  return labs;
}

void Compare(const std::shared_ptr<TProc>& press, const std::string& before, const std::string& now) {
  Require(before.size() == now.size(), "The pages differ in size.");
  for (const bool isRelative : {false, true}) {
    const auto a = LabsOf(press, before, isRelative), b = LabsOf(press, now, isRelative);
    double sum = 0, most = 0;
    std::array<double, kOff.size()> off{};
    for (std::size_t i = 0; i < a.size(); i += 3) {
      const double apart = std::hypot(a[i] - b[i], a[i + 1] - b[i + 1], a[i + 2] - b[i + 2]);
      sum += apart;
      most = std::max(most, apart);
      for (std::size_t limit = 0; limit < off.size(); ++limit) off[limit] += apart > kOff[limit];
    }
    const double count = static_cast<double>(a.size()) / 3;
    std::printf("\t%.3f %.2f", sum / count, most);
    for (const double colours : off) std::printf(" %.2f%%", 100 * colours / count);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (OnePage::IsStarted(argc, argv)) return OnePage::Run(argv);
  const auto get = [&](std::string_view option) -> std::string {
    const auto found = std::find(argv + 1, argv + argc, option);
    return found != argv + argc && found + 1 != argv + argc ? found[1] : "";
  };
  const std::string keep = get("--keep"), compare = get("--compare"), only = get("--only"),
                    onBoard = get("--board");
  const std::vector<int> boards =
      onBoard.empty() ? std::vector{95, 75, 60, 45, 29, 20} : std::vector{std::stoi(onBoard)};
  const bool asSingleColours = std::find(argv + 1, argv + argc, std::string_view("--single")) != argv + argc;
  const SampleCopy sample;
  const Separations separations(sample.root);
  const OnePage page(separations);
  const struct {
    const char *name, *inks;
    TProcFileData::Layout layout;
    int mostInk;
  } presses[]{{"four inks", "cmyk", FourInks(), 0},
              {"six inks", "cmykog", SixInks(), 280},
              {"seven inks", "cmykogv", SevenInks(), 280}};
  constexpr std::array<std::pair<TQor::ColTransfType, const char*>, 4> kKinds{
      {{TQor::ColTransfType::Classic, "Classic"},
       {TQor::ColTransfType::Orlend, "Orlend"},
       {TQor::ColTransfType::Digital, "Digital"},
       {TQor::ColTransfType::Proof, "Proof"}}};
  for (const auto& [kind, kindName] : kKinds)
    for (const auto& [name, inks, layout, mostInk] : presses)
      for (const int board : boards) {
        const std::string job = std::string(kindName) + ", " + name, lightness = std::to_string(board);
        if (job.find(only) == job.npos) continue;
        std::printf("%s\t%d", job.c_str(), board);
        const auto print = [&](const std::string& press, const Press::Settings& settings) {
          SavePress(separations.library, press, layout, Press(inks, settings));
          const auto used = page.Start({kind, press, mostInk, asSingleColours});
          std::printf("\t%.0f\t%.0f\t%.0f", used.clock, used.processors, used.memory);
        };
        // Of its own: what another job has found for the press is kept.
        std::string press = job;
        press.append(" ").append(lightness);
        const double paper = std::pow((board + 16) / (kLightnessOfPaper + 16), 3);
        print(press, {.paper = paper});
        const std::string printed = page.ReadPrinted();
        print(press + " as on white", {.density = FindDensityAsOn(paper)});
        if (!compare.empty())
          Compare(TQor_ProcDBNew(separations.handle, press.c_str()),
                  ReadFile(fs::path(compare) / press).value(), printed);
        std::puts("");
        std::fflush(stdout);
        if (!keep.empty()) {
          fs::create_directories(keep);
          SaveFile(fs::path(keep) / press, printed);
        }
      }
}
