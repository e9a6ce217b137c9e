/*
 * Lays inks over a background and sends backgrounds through a stream, to check that each step
 * gives either the right background or none. Overprinted returns a new background and leaves the
 * first one alone, and two backgrounds are compared by value. Reading back replaces the ink by the
 * library's own one where book and name are known there, and else keeps the streamed colour as a
 * loose ink.
 */
#include "ink/tbackground.h"

#include <gtest/gtest.h>

#include <sstream>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "support/library_tree.h"

namespace {

InkHandle NewInk(const std::shared_ptr<TLibrary>& library, std::array<double, 3> lab, double opacity) {
  return std::make_shared<TInk>(library, TInk::Description{.opacity = opacity},
                                cdbi_color_new(library, lab, "lab"));
}

}  // namespace

// The last argument is the part left free. With 0 the opaque ink hides the foil, with 1 the result
// equals the foil. An ink without a colour gives null and a single message.
TEST(TBackground, IsAnotherOneUnderAnInk) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto library = opened->Get();
  const TBackground foil(NewInk(library, {40, 0, 0}, 0));
  const auto printed = foil.Overprinted(NewInk(library, {60, 30, 20}, 1), 0);
  ASSERT_TRUE(printed);
  const auto lab = printed->GetInk()->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  ASSERT_TRUE(lab);
  EXPECT_NEAR((*lab)[0], 60, 1e-6);
  EXPECT_NEAR((*lab)[1], 30, 1e-6);

  EXPECT_FALSE(*printed == foil);
  EXPECT_TRUE(*foil.Overprinted(NewInk(library, {60, 30, 20}, 1), 1) == foil);
  TakeMessages();
  EXPECT_EQ(foil.Overprinted(std::make_shared<TInk>(library, TInk::Description(), ColourHandle()), 0),
            nullptr);
  EXPECT_EQ(TakeMessages().size(), 1);
}

// Both book and name must be known to the library; one of them is not enough. The ink is grey, so
// in the first case the cyan of the library wins over the colour in the stream.
TEST(TBackground, ComesBackFromAStreamWithTheInkOfTheLibrary) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto library = opened->Get();
  const auto inks = library->GetInkDatabase();
  const ColourHandle grey = cdbi_color_new(library, std::array{40.0, 0.0, 0.0}, "lab");
  struct {
    const char *book, *name;
    bool isOfLibrary;
  } cases[] = {
      {"process", "Cyan", true}, {"process", "Nobody", false}, {"Gone", "Cyan", false}, {"", "", false}};
  for (const auto& [book, name, isOfLibrary] : cases) {
    const auto ink = std::make_shared<TInk>(library, TInk::Description{.name = name, .book = book}, grey);
    std::stringstream stream;
    // The word after the background must be readable afterwards: the reader has to stop exactly at
    // its end, as other data may follow in the same stream.
    TBackground(ink).ToBinaryStream(stream) << "rest";
    EXPECT_TRUE(stream.str().starts_with("[version 0 @ENDBGFIELD bgink ["));
    const auto read = TBackground::FromBinaryStream(stream, library);
    ASSERT_TRUE(read) << name;
    EXPECT_EQ(read->GetInk() == inks->NewInkByName("process", "Cyan"), isOfLibrary) << name;
    if (!isOfLibrary) {
      EXPECT_EQ(read->GetInk()->GetBookName(), TLooseInks::kBook) << name;
      EXPECT_TRUE(*read == TBackground(ink)) << name;
    }
    std::string rest;
    stream >> rest;
    EXPECT_EQ(rest, "rest");
  }
}

// The samples are an empty stream, one without an ink, one cut in half and one that lacks just its
// last character. Each must give null and also set the fail state, so that a caller who reads on
// notices it.
TEST(TBackground, ComesFromNoDamagedStream) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto library = opened->Get();
  std::ostringstream whole;
  TBackground(NewInk(library, {40, 0, 0}, 0)).ToBinaryStream(whole);
  const std::string text = whole.str();
  for (const std::string& damaged : {std::string(), std::string("[version 0 @ENDBGFIELD ]"),
                                     text.substr(0, text.size() / 2), text.substr(0, text.size() - 1)}) {
    std::istringstream stream(damaged);
    EXPECT_EQ(TBackground::FromBinaryStream(stream, library), nullptr) << damaged;
    EXPECT_TRUE(stream.fail()) << damaged;
  }
}
