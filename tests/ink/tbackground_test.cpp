#include "ink/tbackground.h"

#include <gtest/gtest.h>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "support/library_tree.h"

namespace {

InkHandle NewInk(const std::shared_ptr<TLibrary>& library, std::array<double, 3> lab, double opacity) {
  return std::make_shared<TInk>(library, TInk::Description{.opacity = opacity},
                                cdbi_color_new(library, lab, "lab"));
}

}  // namespace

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
