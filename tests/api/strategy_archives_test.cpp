/*
 * Takes strategies through an archive file and through a text, and checks what arrives on the
 * other side. Each round trip makes a StrategyLibrary of its own, takes a sending and a receiving
 * strategy from it, and compares private tags in the first case and content hashes in the second.
 * The last test passes null strategies and expects an error answer instead of a crash.
 */
#include "tqor/strategy_archives.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "strategy/strategies.h"
#include "strategy/strategy_archive.h"

namespace {

using TQor::ColTransfType;

TEST(StrategyArchives, BringThePrivateTagsOfTheirProcesses) {
  const StrategyLibrary library;
  const std::string archive = (library.copy.root / "archive").string();
  const auto strategy = library.New();
  strategy->SetName("A");
  // A zero byte, a line feed and an empty value are included, so tags handled as C strings or as
  // lines would not compare equal later.
  const StrategyArchive::Tags source{{"one", {'a', 0, '\n'}}, {"two", {}}}, destination{{"three", {'b'}}};
  std::vector<float> progress;
  const auto report = [](void* all, float percent) {
    static_cast<std::vector<float>*>(all)->push_back(percent);
    return 0;
  };
  ASSERT_EQ(TQor_ColTransfExport(strategy, archive.c_str(), &progress, report, 31, source, destination), 0);
  // Percentages may repeat but must not fall, and the last one must be 100.
  EXPECT_TRUE(std::ranges::is_sorted(progress));
  EXPECT_EQ(progress.back(), 100);
  std::map<std::string, StrategyArchive::Tags> tags;
  ASSERT_EQ(TQor_ColTransfImport(library.New(), archive.c_str(), nullptr, nullptr, &tags), 0);
  EXPECT_EQ(tags,
            (std::map<std::string, StrategyArchive::Tags>{{kCoated, source}, {kUncoated, destination}}));
}

TEST(StrategyTexts, BringTheSettingsToAnotherStrategy) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, "coltrfrmpl", {});
  strategy->SetName("A");
  ASSERT_EQ(strategy->Save("A", "w"), 0);
  const std::string hash = TQor_ColTransfGetContentHash(strategy, nullptr);
  strategy->SetMaxCoverage(250);
  EXPECT_NE(TQor_ColTransfGetContentHash(strategy, nullptr), hash);

  char* text = nullptr;
  const int length = TQor_ColTransfExportToStream(strategy, &text);
  ASSERT_TRUE(text);
  EXPECT_EQ(length, static_cast<int>(std::strlen(text)));
  const auto other = library.New(kCoated, kSevenInks);
  other->SetName("B");
  other->SetMaxCoverage(200);
  const std::string whole = text;
  // Half a text, a bare word and an empty text must each fail before anything is applied: the
  // coverage of 200 set above has to remain.
  for (const std::string& damaged : {whole.substr(0, whole.size() / 2), std::string("Day"), std::string()}) {
    EXPECT_EQ(TQor_ColTransfImportFromStream(other, damaged.c_str()), -1);
    EXPECT_EQ(other->GetSettings().maxCoverage, 200);
  }
  EXPECT_EQ(TQor_ColTransfImportFromStream(other, text), 0);
  // The text belongs to the caller, who releases it with free, not delete.
  std::free(text);
  EXPECT_EQ(other->GetName(), "B");
  // The names still differ here, so the hash cannot depend on the name.
  EXPECT_EQ(other->GetContentHash(), strategy->GetContentHash());
  // The cached link is that of the other strategy, as it was before.
  EXPECT_EQ(other->GetSettings().linkName, "");
}

TEST(StrategyTexts, AnswerForNoStrategy) {
  char* text = nullptr;
  bool failed = false;
  EXPECT_EQ(TQor_ColTransfExport(nullptr, "a", nullptr, nullptr, 31, {}, {}), -1);
  EXPECT_EQ(TQor_ColTransfImport(nullptr, "a", nullptr, nullptr, nullptr), -1);
  EXPECT_EQ(TQor_ColTransfExportToStream(nullptr, &text), -1);
  EXPECT_EQ(TQor_ColTransfImportFromStream(nullptr, ""), -1);
  EXPECT_EQ(TQor_ColTransfGetContentHash(nullptr, &failed), "");
  EXPECT_TRUE(failed);
  EXPECT_EQ(TQor_ColTransfGetImportType(nullptr, "a"), ColTransfType::Unknown);
  EXPECT_FALSE(TQor_ColTransfGetImportInfo(nullptr, "a", ColTransfType::Unknown));
}

}  // namespace
