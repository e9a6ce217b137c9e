/*
 * Checks when strategies print with stored tables that differ from those they would make
 * themselves. StoreLink imitates such tables with a link that puts some cyan everywhere, and edits
 * the registries so that it looks like an ordinary one. A test stores it under the name of a saved
 * strategy, opens the library again and prints. Cyan on bare paper then tells which tables were
 * used: with absolute intent those of a link chosen by name, with relative intent also those of
 * the strategy's own link.
 */
#include <algorithm>

#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/tproc_link_fac.h"
#include "platform/files/files.h"
#include "strategies.h"
#include "strategy/tcoltransf_fac.h"

// Device links whose tables an earlier engine has made, by other rules than those of today.

namespace {

using Bytes = std::vector<std::uint8_t>;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using Strategy = std::shared_ptr<TColTransf>;

constexpr const char *kOwn = "Own", *kNamed = "Named", *kCopy = "Copy";
// As a process value this is 1 - 51 / 255 = 0.8, which is printed as 51 again.
constexpr std::uint8_t kVeil = 51;  // of cyan, under everything

// Continues behind the inserted text, so that a replacement is not itself searched. The text to
// find must not be empty, or the loop would not end.
void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
    text.replace(at, from.size(), to);
}

// Bare paper, some cyan, and a brand colour.
Bytes Print(const Strategy& strategy) {
  const auto inks = strategy->GetLibrary()->GetInkDatabase();
  std::vector<InkHandle> planes = strategy->LoadSrcProc()->GetInks();
  planes.push_back(inks->NewInkByName("goec", "Brick"));
  const int count = static_cast<int>(planes.size()), printedInks = strategy->LoadDstProc()->GetNrInks();
  // With four source inks and Brick there are five planes, so these 15 bytes are three pixels. A
  // destination of four inks gives 15 / 5 * 4 = 12 bytes.
  const Bytes pixels{0, 0, 0, 0, 0, 120, 0, 0, 0, 0, 0, 0, 0, 0, 255};
  Bytes printed(pixels.size() / count * printedInks);
  EXPECT_EQ(strategy->InitConvert({.inks = planes, .inStep = count, .outStep = printedInks}), 0)
      << strategy->GetError().text;
  EXPECT_EQ(strategy->ConvertAligned(pixels.data(), printed.data(), static_cast<int>(pixels.size() / count)),
            0);
  strategy->EndConvert();
  return printed;
}

class EarlierLinks : public testing::Test {
 protected:
  Strategy New() const {
    return TColTransf::New(library_.Get(), TQor::ColTransfType::Classic,
                           {.product = "dorvu",
                            .source = kCoated,
                            .destination = kUncoated,
                            .intent = TQor::RenderingIntent::Absolute});
  }
  Strategy Find(const char* name) const { return Strategies().GetColTransf(name); }
  void Save(const Strategy& strategy, const char* name) const {
    ASSERT_EQ(Strategies().SaveColTransf(strategy, name, TColTransfFac::Existing::replace), 0)
        << strategy->GetError().text;
  }
  // In the place of what the library has under the name. Nothing tells that the tables are no longer those
  // that would be made of the processes.
  void StoreLink(const TProcLink& like, const char* name) {
    const auto links = library_.Get()->GetProcLinkFac();
    // Passes the values on, leaves further outputs at 1, which is no ink, and limits the first to
    // 0.8: 1 becomes 0.8 while 0.5 stays.
    const auto print = [](std::span<const double> in, std::span<double> out, double*) {
      std::ranges::fill(out, 1);
      std::ranges::copy(in, out.begin());
      out[0] = std::min(out[0], 1 - kVeil / 255.0);
      return 0;
    };
    const auto link = links->MakeUserDefinedProcLink(like, like.GetProcLinkPar().blackMap, print, {});
    link->SetName(name);
    link->SetUCPL(0);
    ASSERT_EQ(links->SaveProcLinkInDB(link), 0);
    // The link was saved as user defined, and both registries have to stop saying so. The open
    // library is not told of these edits, so the tests call OpenAgain before they look for the
    // link.
    for (const char* const registry : {"zelqor_proc_link.res", "qor_device_link.res"}) {
      const fs::path file = library_.copy.root / "w/dorvu" / registry;
      std::string entries = ReadFile(file).value();
      ReplaceAll(entries, "user defined=1", "user defined=0");
      ReplaceAll(entries, "resolution=2", "resolution=1");  // as strategies have it
      ASSERT_TRUE(SaveFile(file, entries));
    }
  }
  // Opens the same files as a new library. Strategies found earlier belong to the old one, so the
  // tests look them up again.
  void OpenAgain() { library_.handle = StrategyLibrary::Open(library_.copy); }

 private:
  TColTransfFac& Strategies() const { return *library_.Get()->GetColTransfFac(); }

  StrategyLibrary library_;
};

TEST_F(EarlierLinks, PrintTheirPaperUnderTheirNameAlone) {
  const auto strategy = New();
  const Bytes today = Print(strategy);
  const auto like = strategy->GetProcLink();
  // If the present tables gave this value too, it could not tell the two apart.
  ASSERT_NE(today[0], kVeil);
  strategy->SetDeviceLinkPolicy(Policy::Cached, {}, {});
  Save(strategy, kOwn);
  // Has to follow Save, as it takes the place of the link under the strategy's name.
  StoreLink(*like, kOwn);
  StoreLink(*like, kNamed);
  OpenAgain();
  EXPECT_EQ(Print(New()), today) << "a new job";
  EXPECT_EQ(Print(Find(kOwn)), today) << "a strategy that keeps its link for itself";
  const auto named = New();
  named->SetDeviceLinkPolicy(Policy::Named, "dorvu", kNamed);
  const Bytes printed = Print(named);
  EXPECT_EQ(printed[0], kVeil);
  constexpr int kInks = 4;
  // Counted from the end these are bytes 11 down to 8, the four inks of the third pixel, which is
  // full Brick.
  for (int ink = 1; ink <= kInks; ++ink)
    EXPECT_NEAR(printed.end()[-ink], today.end()[-ink], 1) << "a solid brand colour has its own paper";
}

TEST_F(EarlierLinks, GoWithCopiesOfTheirStrategy) {
  const auto strategy = New();
  // Replaces the absolute intent from New, with which a strategy does not print its own stored
  // link, as the test above shows.
  strategy->SetRenderingIntent(TQor::RenderingIntent::Relative);
  ASSERT_EQ(strategy->SetInksForMC({{"process", "Black"}}, {}, {}), 0);
  strategy->SetDeviceLinkPolicy(Policy::Cached, {}, {});
  Save(strategy, kOwn);
  StoreLink(*strategy->GetProcLink(), kOwn);
  OpenAgain();
  const Bytes printed = Print(Find(kOwn));
  EXPECT_EQ(printed[0], kVeil);
  Save(Find(kOwn), kCopy);
  OpenAgain();
  // Tables made anew for the copy would lack the veil, so equal bytes show that the stored ones
  // went along.
  EXPECT_EQ(Print(Find(kCopy)), printed);
}

}  // namespace
