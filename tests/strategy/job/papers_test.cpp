#include <algorithm>
#include <cmath>
#include <random>

#include "platform/files/files.h"
#include "strategy/strategies.h"
#include "support/press_profile.h"

namespace {

using TQor::ColTransfType;
using TQor::RenderingIntent;
using Bytes = std::vector<std::uint8_t>;
using Inks = std::vector<InkHandle>;

constexpr const char *kNewsprint = "Newsprint.icc", *kBoard = "Brown board.icc";
constexpr int kSpots = 4, kProcess = 4;

// One to four spot inks over each other, and every other time on process inks, which come first.
Bytes MakeOverprints(int count) {
  std::mt19937 random(1);
  const auto amount = [&](bool isPrinted) {
    return static_cast<std::uint8_t>(isPrinted ? random() % 200 : 0);
  };
  Bytes pixels;
  for (int i = 0; i < count; ++i) {
    for (int ink = 0; ink < kProcess; ++ink) pixels.push_back(amount(i % 2 > 0));
    for (int ink = 0; ink < kSpots; ++ink) pixels.push_back(amount(ink <= i / 2 % kSpots));
  }
  return pixels;
}

class Papers : public testing::Test {
 protected:
  Papers() {
    library_.handle.reset();
    const auto add = [&](const char* name, const Press::Settings& settings) {
      EXPECT_TRUE(SaveFile(library_.copy.root / "w/icc" / name, ProfileOf(Press("cmyk", settings), name)));
    };
    add(kNewsprint, {.gain = 0.2, .paper = 0.65, .density = 0.75});
    add(kBoard, {.gain = 0.12, .paper = 0.8, .brown = 0.7});
    library_.handle = StrategyLibrary::Open(library_.copy);
  }

  // The Lab of each pixel beside that paper.
  std::vector<double> Print(TColTransf& strategy, const Bytes& pixels, bool makesTables) const {
    const auto press = library_.Get()->GetProcFac()->MakeProc(strategy.GetSrcDstProfileNames().destination);
    const int inks = press->GetNrInks(), count = static_cast<int>(pixels.size() / inks_.size());
    Bytes printed(count * inks);
    EXPECT_EQ(strategy.InitConvert(
                  {.inks = inks_, .inStep = std::ssize(inks_), .outStep = inks, .makesTables = makesTables}),
              0)
        << strategy.GetError().text;
    EXPECT_EQ(strategy.ConvertAligned(pixels.data(), printed.data(), count), 0);
    strategy.EndConvert();
    std::vector<double> device(printed.size()), labs(3 * count);
    press->BytesToDevice(printed, 0, 255, device);
    EXPECT_EQ(press->ToLab(device, labs, {}), 0);
    return labs;
  }

  StrategyLibrary library_;
  const Inks inks_{library_.Ink("process", "Cyan"),       library_.Ink("process", "Magenta"),
                   library_.Ink("process", "Yellow"),     library_.Ink("process", "Black"),
                   library_.Ink("ClassicColors", "Blue"), library_.Ink("pms1000c", "Sand"),
                   library_.Ink("goec", "Moss"),          library_.Ink("ClassicColors", "Orange")};
};

TEST_F(Papers, ShowInImagesTheColoursThatPixelsHaveByThemselves) {
  constexpr int kPixels = 80;
  const Bytes pixels = MakeOverprints(kPixels);
  for (const char* const paper : {kCoated, kNewsprint, kBoard})
    for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute})
      for (const auto kind :
           {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
        const auto strategy =
            TColTransf::New(library_.Get(), kind,
                            {.product = "dorvu", .source = kCoated, .destination = paper, .intent = intent});
        const auto images = Print(*strategy, pixels, true), single = Print(*strategy, pixels, false);
        double sum = 0, most = 0;
        for (int i = 0; i < 3 * kPixels; i += 3) {
          const double off =
              std::hypot(images[i] - single[i], images[i + 1] - single[i + 1], images[i + 2] - single[i + 2]);
          sum += off;
          most = std::max(most, off);
        }
        const auto where = testing::Message() << paper << ", intent " << static_cast<int>(intent) << ", kind "
                                              << static_cast<int>(kind);
        EXPECT_LT(sum / kPixels, 1) << where;
        EXPECT_LT(most, 3) << where;
      }
}

}  // namespace
