/*
 * Checks that inks, processes, links and strategies go on working after the handle of their
 * library is reset, and that the library goes when they do. For each kind of question a new set of
 * resources is made and its handle reset. The answer must equal that of a set whose library stays
 * open.
 */
#include <gtest/gtest.h>

#include <functional>

#include "strategy/strategies.h"
#include "tqor/devicelink.h"
#include "tqor/ink.h"
#include "tqor/process.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// The first question comes when the library is gone.
TEST(ResourcesOfClosedLibraries, AnswerAsBeforeAndTakeTheLibraryWithThem) {
  struct Resources {
    // Comes first, because the members below are initialized from it in order of declaration.
    StrategyLibrary library;
    InkHandle ink = library.Ink("goec", "Moss"), cyan = library.Ink("process", "Cyan");
    std::shared_ptr<TProc> press = TQor_ProcDBNew(library.handle, kUncoated),
                           seven = TQor_ProcDBNew(library.handle, kSevenInks);
    std::shared_ptr<TProcLink> link = TQor_ProcLinkNew(library.handle, "dorvu", press, seven, {});
    std::shared_ptr<TColTransf> strategy = library.New();
    // Weak, so that watching the library does not keep it alive.
    std::weak_ptr<TLibrary> opened = library.Get();
  };
  using Answer = std::vector<double>;
  const auto print = [](const std::shared_ptr<TProc>& press, std::size_t inks) {
    const Answer device(inks, 0.5);
    Answer lab(3);
    EXPECT_EQ(TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1), 0);
    return lab;
  };
  const struct {
    const char* what;
    std::function<Answer(const Resources&)> ask;
  } cases[] = {
      {"an ink",
       [](const Resources& r) {
         Answer lab(3);
         EXPECT_EQ(TInk_GetLabValue(r.ink, false, lab.data(), nullptr), 0);
         return lab;
       }},
      {"a process", [&](const Resources& r) { return print(r.press, 4); }},
      {"a process of many inks", [&](const Resources& r) { return print(r.seven, 7); }},
      {"a device link",
       [](const Resources& r) {
         const Bytes in(std::size_t{4} * 200, 77);
         Bytes out(std::size_t{7} * 200);
         EXPECT_EQ(r.link->ConvertAligned(in.data(), 4, out.data(), 7, 200), 0);
         return Answer(out.begin(), out.end());
       }},
      {"a strategy",
       [](const Resources& r) {
         // Braces make this two bytes: one pixel with 100 of cyan and 200 of the ink, in the order
         // given to InitConvert.
         const Bytes in{100, 200};
         Bytes out(4);
         EXPECT_EQ(r.strategy->InitConvert({.inks = {r.cyan, r.ink}}), 0) << r.strategy->GetError().text;
         EXPECT_EQ(r.strategy->ConvertAligned(in.data(), out.data(), 1), 0);
         return Answer(out.begin(), out.end());
       }},
  };
  const Resources open;
  for (const auto& [what, ask] : cases) {
    SCOPED_TRACE(what);
    std::weak_ptr<TLibrary> opened, reopened;
    {
      // New for each case, so that no earlier question can have loaded what this one needs.
      Resources closed;
      closed.library.handle.reset();
      EXPECT_EQ(ask(closed), ask(open));
      opened = closed.opened;
      // Without a process factory reopened stays empty, which counts as expired and fails the next
      // check.
      if (const auto processes = closed.ink->GetLibrary()->GetProcFac()) reopened = processes->GetLibrary();
      EXPECT_FALSE(opened.expired() || reopened.expired());
    }
    // The resources are gone by now, so a library that is still alive is held by something else.
    EXPECT_TRUE(opened.expired() && reopened.expired());
  }
}

}  // namespace
