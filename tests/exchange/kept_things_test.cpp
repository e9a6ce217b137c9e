/*
 * Runs each row through six tests, which store the thing in a copy of the sample library and then
 * move it, damage files, forbid writing or take away what it needs. ExpectKept and
 * ExpectSameOrReason are the judges: after a call that succeeded the bytes must be the same, also
 * in a library opened anew, and a call that failed must have told a cause. Messages are taken and
 * dropped just before a judged call, so that older ones cannot pass for its reasons. Ways that a
 * row leaves empty are passed over.
 */
#include "exchange/kept_things.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>

#include "exchange/site.h"
#include "platform/files/files.h"
#include "support/full_disk.h"
#include "support/library_tree.h"
#include "support/read_only.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"

using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishResult;

namespace {

using Library = KeptThing::Library;
using Bytes = KeptThing::Bytes;

constexpr const char* kCurves = "zel_data_dgc_v010/";  // as the files of others begin with "w/"

Library Open(const fs::path& root) { return TQor_Init(root.string(), {}, nullptr, false, true); }

// The same bytes, or a reason that names the thing, what it needs, or a file.
void ExpectSameOrReason(const KeptThing& thing, const Bytes& printed, const Bytes& expected,
                        const std::string& reasons) {
  // The same bytes need no reason. Otherwise the result must be empty: a wrong print fails even
  // when a reason is told.
  if (printed == expected) return;
  EXPECT_TRUE(printed.empty()) << "other bytes";
  const auto isTold = [&](const std::string& name) { return reasons.find(name) != reasons.npos; };
  EXPECT_TRUE(std::ranges::any_of(thing.names, isTold) || isTold("w/") || isTold(kCurves))
      << "reasons: " << reasons;
}

// After a call on a library, which may have failed.
void ExpectKept(const KeptThing& thing, int status, const Library& library, const fs::path& root,
                const Bytes& expected) {
  // Taken first, so that the reasons are those of the call and not of the prints below.
  const std::string reasons = TQor_TakeMessages();
  // A failed call counts as nothing printed, so with expected bytes at hand only a reason passes.
  if (status != 0) return ExpectSameOrReason(thing, {}, expected, reasons);
  EXPECT_EQ(thing.print(library), expected) << reasons << TQor_TakeMessages();
  EXPECT_EQ(thing.print(Open(root)), expected) << "opened anew, " << TQor_TakeMessages();
}

int Store(const KeptThing& thing, const Library& library) {
  return thing.storeNeeds(library) == 0 ? thing.store(library) : -1;
}

}  // namespace

Bytes PrintWithInk(const Library& library, const char* book, const char* ink) {
  constexpr const char *kSource = "ISOCoated_v2_eci.icc", *kDestination = "Uncoated press.icc";
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kSource));
  // The ink goes last, and a null one is dealt with before the conversion sees the list.
  inks.push_back(TIDB_GetInk(library, book, ink));
  if (!inks.back()) return {};
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Proof, "dorvu", kSource, kDestination, {});
  if (TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, {}, nullptr, nullptr,
                                nullptr, true) != 0)
    return {};
  // With the four inks of the source and the one added, 15 bytes are 3 pixels. The fifth byte of
  // each is the solid ink: 255, 100 and 200.
  const Bytes page{0, 0, 0, 0, 255, 0, 0, 0, 0, 100, 90, 0, 50, 0, 200};
  const int pixels = static_cast<int>(page.size() / inks.size());
  Bytes printed(pixels * TQor_ColTransfGetNumberOfOutputInks(strategy));
  const int status = TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), pixels);
  TQor_ColTransfEndConvert(strategy);
  return status == 0 ? printed : Bytes();
}

TEST_P(KeptThings, PrintTheSameInOtherLibraries) {
  const KeptThing& thing = GetParam();
  const SampleCopy home("/dev/shm");
  const Library library = Open(home.root);
  ASSERT_EQ(Store(thing, library), 0) << TQor_TakeMessages();
  const Bytes expected = thing.print(library);
  ASSERT_FALSE(expected.empty()) << TQor_TakeMessages();

  const std::string archive = (home.root / "thing.zip").string();
  ASSERT_EQ(thing.exportTo ? thing.exportTo(library, archive) : 0, 0) << TQor_TakeMessages();
  const std::pair<const char*, std::function<int(const Library&)>> ways[] = {
      {"copied", [&](const Library& to) { return thing.copy ? thing.copy(library, to) : 0; }},
      {"in an archive",
       [&](const Library& to) { return thing.importFrom ? thing.importFrom(to, archive) : 0; }}};
  for (const bool areTaken : {false, true})
    for (const auto& [what, come] : ways) {
      // come refers into ways, so its address tells which of the two it is. A row without that way
      // skips the round, since the 0 from the lambda would look like an arrival.
      if (&come == &ways[0].second ? !thing.copy : !thing.importFrom) continue;
      SCOPED_TRACE(std::string(what) + (areTaken ? ", where others have the names" : ""));
      // A new copy each round, so that nothing from an earlier arrival can serve.
      const SampleCopy there("/dev/shm");
      const Library other = Open(there.root);
      if (areTaken && thing.takeNames) thing.takeNames(other);
      TQor_TakeMessages();
      // come runs before ExpectKept is entered, so the messages taken there include its own.
      ExpectKept(thing, come(other), other, there.root, expected);
    }
}

TEST_P(KeptThings, RefuseCutArchives) {
  const KeptThing& thing = GetParam();
  if (!thing.importFrom) return;
  const SampleCopy home("/dev/shm"), there("/dev/shm");
  const std::string archive = (home.root / "thing.zip").string();
  {
    const Library library = Open(home.root);
    ASSERT_EQ(Store(thing, library) | thing.exportTo(library, archive), 0) << TQor_TakeMessages();
  }
  const Library other = Open(there.root);
  // Read once the library is open, so that what opening writes is not held against the imports.
  const auto before = ContentOf(there.root.parent_path());
  const std::string whole = ReadFile(archive).value();
  // For 1000 bytes this gives 0, 500 and 997: nothing, half, and all but the end.
  for (const std::size_t size : {std::size_t{0}, whole.size() / 2, whole.size() - 3}) {
    SCOPED_TRACE(std::to_string(size) + " bytes");
    ASSERT_TRUE(SaveFile(archive, whole.substr(0, size)));
    TQor_TakeMessages();
    EXPECT_NE(thing.importFrom(other, archive), 0);
    EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr(archive));
    EXPECT_TRUE(ContentOf(there.root.parent_path()) == before);
  }
}

TEST_P(KeptThings, PrintTheSameFromARepository) {
  const KeptThing& thing = GetParam();
  if (thing.shared.empty()) return;
  CloudRepository cloud;
  const SampleCopy hereTree("/dev/shm");
  const Site here{cloud, cloud.northPeople[Cloud::Role::Users], hereTree.root};
  ASSERT_EQ(Store(thing, here.Handle()), 0) << TQor_TakeMessages();
  const Bytes expected = thing.print(here.Handle());
  // What is needed goes up before what needs it, and one refusal ends the test.
  for (const auto& [name, type] : thing.shared) {
    const auto [result, message] = here.Publish({name, type, cloud.north});
    ASSERT_EQ(result, PublishResult::Success) << name << ": " << message;
  }
  EXPECT_EQ(thing.print(here.Handle()), expected) << "where it was published";
  for (const bool areTaken : {false, true}) {
    SCOPED_TRACE(areTaken ? "where others have the names" : "");
    const SampleCopy thereTree("/dev/shm");
    const Site there{cloud, cloud.traveller, thereTree.root};
    if (areTaken && thing.takeNames) thing.takeNames(there.Handle());
    TQor_TakeMessages();
    const auto& [name, type] = thing.shared.back();
    TQor::Cloud::TDownloadOptions options;  // by themselves they let the library's own things serve
    options.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::Conflict;
    const auto [result, message] = there.Download({name, type, cloud.north}, {}, options);
    // A failed download gives its reason in the result; after a success ExpectKept takes the
    // messages instead.
    if (result != DownloadResult::Success)
      ExpectSameOrReason(thing, {}, expected, message);
    else
      ExpectKept(thing, 0, there.Handle(), thereTree.root, expected);
  }
}

TEST_P(KeptThings, PrintTheSameWhateverBecomesOfWhatTheyNeed) {
  const KeptThing& thing = GetParam();
  for (const auto& [what, make, mayStop] : thing.changes) {
    SCOPED_TRACE(what);
    const SampleCopy home("/dev/shm");
    const Library library = Open(home.root);
    ASSERT_EQ(Store(thing, library), 0) << TQor_TakeMessages();
    const Bytes expected = thing.print(library);
    TQor_TakeMessages();
    const int status = make(library);
    // A refused call must name its cause and also leave the thing printing as before, so both
    // checks run, even with mayStop.
    if (status != 0) ExpectSameOrReason(thing, {}, expected, TQor_TakeMessages());
    if (status != 0 || !mayStop) {
      ExpectKept(thing, 0, library, home.root, expected);
      continue;
    }
    // Once a change that may stop jobs is done, both the open library and a new one may print
    // nothing, but not other bytes.
    for (const Library& user : {library, Open(home.root)}) {
      const Bytes printed = thing.print(user);
      ExpectSameOrReason(thing, printed, expected, TQor_TakeMessages());
    }
  }
}

TEST_P(KeptThings, PrintTheSameOrNothingWhenAFileIsCut) {
  const KeptThing& thing = GetParam();
  const SampleCopy home("/dev/shm");
  const fs::path all = home.root.parent_path();  // curves lie beside the library
  const auto shipped = ContentOf(all);
  Bytes expected;
  for (int i = 0; i < 2; ++i) {  // the second time there are backups
    const Library library = Open(home.root);
    ASSERT_EQ(Store(thing, library), 0) << TQor_TakeMessages();
    expected = thing.print(library);
  }
  for (const auto& [file, whole] : ContentOf(all)) {
    const auto before = shipped.find(file);
    // Leaves the files that storing wrote or changed; empty ones cannot be cut.
    if (whole.empty() || (before != shipped.end() && before->second == whole)) continue;
    // The min keeps the unsigned difference from wrapping: a file of 2 bytes gives 0, 1 and 0.
    for (const std::size_t size :
         {std::size_t{0}, whole.size() / 2, whole.size() - std::min<std::size_t>(3, whole.size())}) {
      SCOPED_TRACE(file.string() + " of " + std::to_string(size) + " bytes");
      ASSERT_TRUE(SaveFile(file, whole.substr(0, size)));
      TQor_TakeMessages();
      const Bytes printed = thing.print(Open(home.root));
      ExpectSameOrReason(thing, printed, expected, TQor_TakeMessages());
    }
    // Made whole again before the next, so that one file is damaged at a time.
    ASSERT_TRUE(SaveFile(file, whole));
  }
}

TEST_P(KeptThings, TellWhyTheyCannotBeStored) {
  const KeptThing& thing = GetParam();
  for (const bool isFull : {false, true})
    for (const bool isStored : {false, true}) {
      SCOPED_TRACE(std::string(isFull ? "full disk" : "read-only") + (isStored ? ", again" : ", first"));
      const SampleCopy home("/dev/shm");
      Bytes expected;
      {
        // The needs are stored while writing still works, so that the failure below belongs to the
        // thing itself. The block lets go of this library before the folder changes.
        const Library library = Open(home.root);
        ASSERT_EQ(thing.storeNeeds(library), 0) << TQor_TakeMessages();
        ASSERT_EQ(isStored ? thing.store(library) : 0, 0) << TQor_TakeMessages();
        if (isStored) expected = thing.print(library);
      }
      const auto tryToStore = [&] {
        const Library library = Open(home.root);
        TQor_TakeMessages();
        EXPECT_NE(thing.store(library), 0);
        const std::string reasons = TQor_TakeMessages();
        EXPECT_THAT(reasons, testing::AnyOf(testing::HasSubstr("w/"), testing::HasSubstr(kCurves)));
        // The first letter is left out so that Permission and permission both match.
        EXPECT_THAT(reasons, testing::HasSubstr(isFull ? "too large" : "ermission"));
      };
      if (isFull) {
        // The object matters for its lifetime, which ends with this block and so before the final
        // print.
        const FullDisk disk;
        tryToStore();
      } else {
        const ReadOnlyFolder reading(home.root.parent_path());
        tryToStore();
      }
      if (isStored) {
        // The failed second storing must not have harmed the first.
        EXPECT_EQ(thing.print(Open(home.root)), expected);
      }
    }
}
