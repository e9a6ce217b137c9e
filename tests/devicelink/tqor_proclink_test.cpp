/*
 * Calls the exported functions for links as a host does, and checks their results, refusals and
 * answers to missing arguments. A link is made from two processes of an open library and then
 * converts bytes, words or doubles, which must agree with one another. Some functions take the
 * link itself, others look it up in the library by product and name. Without a library or link the
 * calls must not fail hard: actions mostly answer -1, and questions give a neutral value.
 */
#include <gmock/gmock.h>

#include "platform/text/messages.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

using testing::ElementsAre;
using TQor::BlackGeneration;
using TQor::RenderingIntent;

namespace {

constexpr const char *kScreen = "srgb.icc", *kCoated = "ISOCoated_v2_eci.icc",
                     *kUncoated = "Uncoated press.icc";

struct LinkExports : testing::Test {
  std::shared_ptr<TProcLink> Make(const TQor::ProcLinkPar& request = {}) const {
    return TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kScreen),
                            TQor_ProcDBNew(library, kCoated), request);
  }

  // The library is opened on this copy, so the copy has to be declared first and outlives it.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
};

}  // namespace

TEST_F(LinkExports, ConvertImages) {
  const auto link = Make({.useB2A = false});
  // White, and a green; the bytes of the host end with one that no ink has.
  const std::array<std::uint8_t, 8> pixels{0, 0, 0, 0, 255, 30, 200, 0};
  std::array<std::uint8_t, 8> printed;
  ASSERT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), 4, printed.data(), 4, 2), 0);
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 4), ElementsAre(0, 0, 0, 0));

  std::array<std::uint8_t, 8> other;
  // Planes start at the second pixel and step back by four bytes, so the second pixel is converted
  // first. Input and output run backwards alike, and the result has to equal the forward one.
  const std::array in{&pixels[4], &pixels[5], &pixels[6]};
  const std::array out{&other[4], &other[5], &other[6], &other[7]};
  // Only three input planes are given, one for each channel of the screen; the fourth byte of a
  // pixel is not needed.
  EXPECT_EQ(TQor_ProcLinkConvert(link, in.data(), -4, out.data(), -4, 2), 0);
  EXPECT_EQ(other, printed);
  std::array<std::uint32_t, 2> words, printedWords;
  // A word holds the four bytes of a pixel as they lie in memory, so the steps below count words
  // and are 1 instead of 4.
  std::memcpy(words.data(), pixels.data(), 8);
  EXPECT_EQ(TQor_ProcLinkConvertLong(link, words.data(), 1, printedWords.data(), 1, 2), 0);
  EXPECT_EQ(std::memcmp(printedWords.data(), printed.data(), 8), 0);
  // The source of this link is a screen, and the call that takes pixels as CMYK refuses it.
  EXPECT_EQ(TQor_ProcLinkMCConvertAsCMYK(link, pixels.data(), 4, other.data(), 4, 2), -1);

  // Doubles use the same scale from 0 to 255 as the bytes, but are packed by three here. Their
  // results are not rounded, so they may lie half a step from the bytes.
  const std::array<double, 6> values{0, 0, 0, 255, 30, 200};
  std::array<double, 8> inks;
  ASSERT_EQ(TQor_ProcLinkConvertAlignedDouble(link, values.data(), 3, inks.data(), 4, 2), 0);
  for (std::size_t i = 0; i < inks.size(); ++i) EXPECT_NEAR(inks[i], printed[i], 0.51);
  // With no pixels to convert, or a negative count, the call succeeds without needing any buffer.
  for (const int count : {0, -1}) {
    EXPECT_EQ(TQor_ProcLinkConvertAligned(link, nullptr, 4, nullptr, 4, count), 0);
    EXPECT_EQ(TQor_ProcLinkConvertAlignedDouble(link, nullptr, 4, nullptr, 4, count), 0);
  }

  EXPECT_EQ(TQor_ProcLinkMakeAcceleration(link, false), 0);
  EXPECT_EQ(TQor_ProcLinkUnloadAcceleration(link), 0);
}

TEST_F(LinkExports, TakeLabOverItsWholeRange) {
  const auto lab = TQor_ProcLabNew(library, 5000);
  const auto link = TQor_ProcLinkNew(library, "dorvu", lab, lab, {});
  // The same Lab process is source and destination, so values must come back unchanged. 127.5 lies
  // between two bytes and would be lost if the way led through bytes.
  const std::array<double, 3> middle{127.5, 127, 127};
  std::array<double, 3> same;
  ASSERT_EQ(TQor_ProcLinkConvertAlignedDouble(link, middle.data(), 3, same.data(), 3, 1), 0);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(same[i], middle[i], 1e-6);
}

TEST_F(LinkExports, RefuseRequestsWithoutIntentOrBlack) {
  const struct {
    TQor::ProcLinkPar request;
    const char* message;
  } cases[] = {{{.intent = RenderingIntent::None}, "TQor_ProcLinkNew : Illegal rendering intent"},
               {{.blackMap = BlackGeneration::None}, "TQor_ProcLinkNew : Illegal blackmapping parameter"}};
  for (const auto& [request, message] : cases) {
    // Throws away messages of earlier calls, so that the last one below belongs to this request.
    TakeMessages();
    EXPECT_FALSE(Make(request));
    EXPECT_EQ(TakeMessages().back().text, message);
  }
  // The number 1 is taken as an intent and comes back as Absolute. The link can be asked for by
  // its name although the test has not saved it.
  const auto oldAbsolute = Make({.intent = RenderingIntent{1}});
  EXPECT_EQ(TQorDB_ProcLinkGetCMatch(library, "dorvu", TQor_ProcLinkGetName(oldAbsolute)),
            RenderingIntent::Absolute);
  // A link for black generation gets a single process, which is then both its source and its
  // destination.
  const auto black = TQor_ProcLinkGCRNew(library, "gcr", TQor_ProcDBNew(library, kCoated), {});
  EXPECT_STREQ(TQor_ProcLinkGetSrcName(black), kCoated);
  EXPECT_STREQ(TQor_ProcLinkGetDstName(black), kCoated);
}

TEST(LinkExportsWithout, LibraryOrLinkAnswerSo) {
  EXPECT_FALSE(TQor_ProcLinkNew(nullptr, "dorvu", nullptr, nullptr, {}));
  EXPECT_FALSE(TQor_ProcLinkGCRNew(nullptr, "dorvu", nullptr, {}));
  EXPECT_FALSE(TQor_ProcLinkDBNew(nullptr, "dorvu", "Press", 0, 255, 0, 255));
  EXPECT_FALSE(TQor_ProcLinkFacDisableDBSearch(nullptr, true));
  EXPECT_FALSE(TQor_DisableDBSearch(nullptr, true));
  EXPECT_EQ(TQor_ProcLinkDBNewProduct(nullptr, "shop"), -1);
  EXPECT_EQ(TQor_DumpProcLinks(nullptr), 0);

  EXPECT_EQ(TQor_ProcLinkConvert(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkConvertAligned(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkConvertLong(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkMCConvertAsCMYK(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkConvertAlignedDouble(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkMakeAcceleration(nullptr, true), -1);
  EXPECT_EQ(TQor_ProcLinkUnloadAcceleration(nullptr), -1);
  EXPECT_EQ(TQor_ProcLinkSetName(nullptr, "Press"), -1);
  EXPECT_EQ(TQor_ProcLinkSaveInDB(nullptr, 1), -1);
  EXPECT_EQ(TQor_ProcLinkAddPrivateTag(nullptr, "a", "b"), -1);
  const char* value = nullptr;
  EXPECT_EQ(TQor_ProcLinkGetPrivateTag(nullptr, "a", &value), -1);
  // These four have the same signature and can be called through one pointer; they give a null
  // pointer and not an empty text.
  for (const auto text :
       {TQor_ProcLinkGetName, TQor_ProcLinkGetProd, TQor_ProcLinkGetSrcName, TQor_ProcLinkGetDstName})
    EXPECT_EQ(text(nullptr), nullptr);

  // Calls a question about a stored link without a library. The answers below are the values a
  // host gets when nothing can be looked up, such as Relative for the intent.
  const auto ask = [](auto get) { return get(nullptr, "dorvu", "Press"); };
  EXPECT_EQ(ask(TQorDB_ProcLinkGetIlluminant), "");
  EXPECT_EQ(ask(TQorDB_ProcLinkGetCMatch), RenderingIntent::Relative);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetBlackMap), BlackGeneration::Separation);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetCMYKPolicy), TQor::CmykPolicy::Off);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetGamutMappingTechnique), TQor::GamutMapping::Default);
  EXPECT_FALSE(ask(TQorDB_ProcLinkGetGCRParam));
  EXPECT_FALSE(ask(TQorDB_ProcLinkGetBlackPointCompensation));
  EXPECT_FALSE(ask(TQorDB_ProcLinkGetUseB2A));
  EXPECT_FALSE(ask(TQorDB_ProcLinkRecalculate));
  EXPECT_EQ(ask(TQorDB_ProcLinkGetUCPL), 0);
  EXPECT_EQ(ask(TQorDB_ProcLinkRemove), -1);
  EXPECT_EQ(TQorDB_ProcLinkSetUCPL(nullptr, "dorvu", "Press", 1), 1);
  EXPECT_EQ(TQorDB_ProcLinkCopy(nullptr, "dorvu", "Press", "Other", ""), -1);
  EXPECT_FALSE(TQorDB_ProcLinkReplaceProcesses(nullptr, "dorvu", "Press", nullptr, nullptr));
  // Filled beforehand to show that the call empties the text even though it answers -1. The second
  // name is not wanted and may be null.
  std::string name = "before";
  EXPECT_EQ(TQorDB_ProcLinkGetProcNames(nullptr, "dorvu", "Press", &name, nullptr), -1);
  EXPECT_EQ(name, "");
  EXPECT_TRUE(
      TQorDB_ProcLinkList(nullptr, "", "", "", BlackGeneration::None, RenderingIntent::None, false, nullptr)
          .empty());
  // The list of references may be null too when the host only wants the answer.
  EXPECT_FALSE(TQorDB_ProcIsReferenced(nullptr, kScreen, nullptr));
  EXPECT_EQ(TQorDB_ProcLinkGCRParIsReferenced(nullptr, "My black"), 0);
}
