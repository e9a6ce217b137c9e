/*
 * Tests a list that shares objects between callers and keeps some of them alive itself. One test
 * follows two objects through adding, finding and removing on a single thread. The other lets
 * sixteen threads add objects of one name at the same time and demands that they all receive the
 * same one. Objects are matched by a predicate on their name, so an Add whose predicate matches
 * yields the object already listed.
 */
#include "platform/colour/tobj.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <barrier>
#include <string>
#include <thread>

namespace {

struct Named : TObj {
  explicit Named(std::string name) : name(std::move(name)) {}
  std::string name;
};
using List = TObjList<Named>;

auto HasName(const std::string& name) {
  return [name](const Named& object) { return object.name == name; };
}

TEST(ObjectList, KeepsWhatItShallAndForgetsTheRest) {
  List list;
  auto kept = list.Add(std::make_shared<Named>("kept"), List::Keep::always);
  auto held = list.Add(std::make_shared<Named>("held"), List::Keep::whileHeld);
  EXPECT_EQ(list.Objects(), (std::vector{kept, held}));
  EXPECT_TRUE(list.IsInUse(kept.get()));
  EXPECT_TRUE(list.IsInUse(held.get()));

  // The raw address stays known after the handles are gone, so the list can still be asked about
  // the object.
  const Named* address = kept.get();
  kept.reset();
  held.reset();
  EXPECT_FALSE(list.IsInUse(address));
  EXPECT_EQ(list.Find(HasName("held")), nullptr);
  kept = list.Find(HasName("kept"));
  ASSERT_EQ(kept.get(), address);

  EXPECT_EQ(list.Add(std::make_shared<Named>("kept"), List::Keep::always, HasName("kept")), kept);
  EXPECT_TRUE(list.Remove(address));
  EXPECT_FALSE(list.Remove(address));
  EXPECT_EQ(kept->name, "kept");
  EXPECT_TRUE(list.Objects().empty());
}

TEST(ObjectList, ThreadsThatLoadOneNameShareOneObject) {
  constexpr int kThreads = 16, kRounds = 300;
  // Static, because a local class cannot use the automatic variables of the function around it;
  // the list is passed in for the same reason.
  static std::atomic<int> living;
  struct Loaded : Named {
    Loaded(std::string name, TObjList<Loaded>& list) : Named(std::move(name)), list(list) { ++living; }
    ~Loaded() override {
      list.Find(
          [this](const Loaded& other) { return other.name == name; });  // a destructor may call the list
      --living;
    }
    TObjList<Loaded>& list;
  };
  TObjList<Loaded> list;
  using Keep = TObjList<Loaded>::Keep;
  // Each thread writes its own slot before the barrier and reads slot 0 only after it.
  std::array<const Loaded*, kThreads> loaded;
  std::barrier together(kThreads);

  const auto work = [&](int thread) {
    for (int round = 0; round < kRounds; ++round) {
      const std::string name = std::to_string(round);
      const auto same = [&name](const Loaded& object) { return object.name == name; };
      // Even rounds add with whileHeld, odd ones with always. Thread round % kThreads does the
      // removing, so round 17 falls to thread 1.
      auto mine =
          list.Add(std::make_shared<Loaded>(name, list), round % 2 ? Keep::always : Keep::whileHeld, same);
      loaded[thread] = mine.get();
      together.arrive_and_wait();
      EXPECT_EQ(loaded[thread], loaded[0]);
      if (thread == round % kThreads) {
        EXPECT_TRUE(list.IsInUse(mine.get()));
        EXPECT_TRUE(list.Remove(mine.get()));
      }
      // Handles go before the second barrier, so no object of this round lives on into the next.
      mine.reset();
      together.arrive_and_wait();
    }
  };
  {
    // The threads join at the end of this block, before the list and the counter are examined.
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
  }
  EXPECT_TRUE(list.Objects().empty());
  EXPECT_EQ(living, 0);
}

}  // namespace
