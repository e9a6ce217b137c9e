/*
 * Fills link tables and checks their bytes: a pipeline against a single sample made from it, one
 * vertex against its own computation, inks that are held, and a callback that ends the work.
 * Sample() wraps the callback in a TableProgress, which has to know the number of vertices
 * beforehand. The last test covers the curves between the bytes of callers and those in tables.
 */
#include "devicelink/table/table_sampling.h"

#include <gmock/gmock.h>

#include <thread>

#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using testing::ElementsAre;

struct TableSampling : testing::Test {
  std::unique_ptr<md_tetrab> Sample(const TableLayout& layout, const TableColours& colours,
                                    const TProcLink::Progress& ask = {}) const {
    TableProgress progress(*link, ask, CountVertices(layout, source->GetNrInks()));
    return SampleTable(*source, *destination, layout, colours, progress);
  }

  // Each member is made from those above it, so their order matters.
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<TProc> source = library->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc"),
                               destination = library->GetProcFac()->MakeProc("Uncoated press.icc");
  const std::shared_ptr<TProcLink> link =
      library->GetProcLinkFac()->MakeProcLink("dorvu", source, destination, {});
  const std::shared_ptr<const LinkPipeline> pipeline = link->GetPipeline();
};

TEST_F(TableSampling, GivesTheSameBytesOnAllCoresAsInOrderOfVertices) {
  const auto all = Sample({.points = 6}, TableColours(pipeline));
  const auto inOrder = Sample({.points = 6}, TableColours(pipeline->MakeSample()));
  ASSERT_TRUE(all && inOrder);
  EXPECT_EQ(all->vertices, inOrder->vertices);

  // With 6 points, index i stands for the device value 1 - i / 5, where 1 is no ink: 1, 2, 3 and 0
  // give 0.8, 0.6, 0.4 and 1.0 below.
  const std::int32_t index[]{1, 2, 3, 0};
  std::vector<double> printed(4);
  pipeline->MakeSample()(std::array{0.8, 0.6, 0.4, 1.0}, printed, nullptr);
  std::vector<std::uint8_t> expected(4);
  destination->DeviceToBytes(printed, 0, 255, expected);
  EXPECT_EQ(std::vector(md_tetrab_vertex_get(*all, index), md_tetrab_vertex_get(*all, index) + 4), expected);
}

TEST_F(TableSampling, HoldsInksThatAreNoInput) {
  const TableLayout layout{.points = 2, .inputs = {1, kHeldAtNoInk, 0, kHeldAtNoInk}};
  const LinkSample sample = [](std::span<const double> in, std::span<double> out, double*) {
    EXPECT_THAT(std::vector(in.begin() + 1, in.end()), ElementsAre(1, testing::AnyOf(0, 1), 1));
    out[0] = in[0] == 0 ? -0.5 : 1.01;  // beyond solid and below no ink
    out[1] = in[2];
    return 0;
  };
  // Ink 0 follows the second input, which varies fastest, so the first byte is 255 at the second
  // and fourth vertex. Ink 2 follows the first input and sets the second byte of the last two. The
  // outputs that the sample leaves alone stay without ink.
  const auto table = Sample(layout, TableColours(sample));
  ASSERT_TRUE(table);
  EXPECT_THAT(md_tetrab_dataptr(*table), ElementsAre(0, 0, 0, 0, 255, 0, 0, 0, 0, 255, 0, 0, 255, 255, 0, 0));
}

TEST_F(TableSampling, StopsWhenItsCallbackSaysSo) {
  const auto caller = std::this_thread::get_id();
  std::vector<int> asked;
  int stopAt = 0;
  const auto ask = [&](TProcLink* of, int total, int done) {
    EXPECT_EQ(of, link.get());
    // Eight points on each of four inks are 8 * 8 * 8 * 8 = 4096 vertices.
    EXPECT_EQ(total, 4096);
    EXPECT_EQ(std::this_thread::get_id(), caller);
    asked.push_back(done);
    return static_cast<int>(asked.size()) == stopAt;
  };
  EXPECT_TRUE(Sample({.points = 8}, TableColours(pipeline), ask));
  EXPECT_THAT(asked, ElementsAre(2048, 4096));
  stopAt = 1;
  asked.clear();
  EXPECT_FALSE(Sample({.points = 8}, TableColours(pipeline), ask));
  EXPECT_EQ(asked.size(), 1u);
}

TEST(TableEncoding, IsThatOfTheCaller) {
  // A byte is stretched from the caller's range to 0 to 255 and held within it, then brought to
  // the range of the output. Between 0 and 200, 100 is half: 127.5 becomes 128 in the table, and
  // 100 - 100 * 128 / 255 gives 50. A range without width, 9 to 9, counts as no ink.
  const struct {
    LinkEncoding encoding;
    int byte, out, inTable;
  } cases[]{{{}, 77, 77, 77},
            {{255, 0, 255, 0}, 77, 77, 178},
            {{10, 255, 0, 100}, 5, 0, 0},
            {{0, 127, 0, 255}, 200, 255, 255},
            {{0, 200, 100, 0}, 100, 50, 128},
            {{9, 9, 0, 255}, 77, 0, 0}};
  for (const auto& [encoding, byte, out, inTable] : cases) {
    const EncodingCurves curves(encoding);
    EXPECT_EQ(curves.in[byte], inTable) << encoding.inNoInk << " " << encoding.inSolid;
    EXPECT_EQ(curves.out[curves.in[byte]], out) << encoding.outNoInk << " " << encoding.outSolid;
  }
}

}  // namespace
