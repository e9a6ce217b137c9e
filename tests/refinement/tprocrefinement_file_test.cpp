/*
 * Checks how a TProcRefinement is stored as text in w/procref of a library and read back from
 * there. StoredFile builds such a text, Put places it in the folder, and Load opens it through the
 * library. The same text is the input of Load and the measure for Save, so a change of the format
 * has to be made in StoredFile too.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <boost/filesystem/operations.hpp>

#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/files/files.h"
#include "platform/text/topic_text.h"
#include "refinement/pair_text.h"
#include "refinement/tprocrefinement.h"
#include "support/library_tree.h"

namespace {

// Gives five lines of twenty values, for 1 to 100 percent; there is no entry for 0. Values are cut
// to integers: with a factor of 0.5, 3 percent becomes 1 and 100 becomes 50.
std::string ItemsOfCurve(double factor) {
  std::string items;
  for (int first = 1; first < 101; first += 20) {
    items += "MappingForPercentages_" + std::to_string(first) + "-" + std::to_string(first + 19) + "=\t";
    for (int percent = first; percent < first + 20; ++percent)
      items += std::to_string(static_cast<int>(percent * factor)) + " ";
    items.back() = '\n';
  }
  return items;
}

// Of cyan, magenta, yellow and black with a single colour, as it is stored.
std::string StoredFile(double curves = 1) {
  // Aim and measurement differ by 1 in lightness only, which gives the report one known
  // difference.
  RefinementRound round{.device = {1, 0.5, 1, 1}, .aim = {70, 40, 0}, .action = RefinementAction::Refined};
  round.measured = LabColour{71, 40, 0};
  const TRefinementPair pair({0, 128, 0, 0}, {0, 120, 0, 0}, {70, 40, 0}, std::vector(3, round));
  TopicText pairs;
  WritePairs({pair}, pairs);
  std::string text =
      "[General]\nVersion=\t102\nRefinementVersion=\t10.1 EP\nStrategy=\tSheetfed\nChart=\tSmall\n"
      "Previous=\tMay\nGlobal=\t1\nNrInks=\t4\nInkSet=\t0\nNrPairs=\t1\nDifferenceFunction=\t2\n"
      "Iteration=\t3\nRelative=\t0\n" +
      pairs.Format("=\t");
  for (const char ink : {'c', 'm', 'y', 'k'})
    text += std::string("[LinearizationForInk_") + ink + "]\n" + ItemsOfCurve(curves);
  return text;
}

class StoredRefinements : public testing::Test {
 protected:
  void Put(const std::string& file, std::string_view content) const {
    fs::create_directories(folder_);
    ASSERT_TRUE(SaveFile(folder_ / file, content));
  }
  std::string Get(const std::string& file) const { return ReadFile(folder_ / file).value_or(""); }
  std::shared_ptr<TProcRefinement> Load(std::string_view name) const {
    return TProcRefinement::Load(opened_->Get(), name);
  }

  // Declared first, because opened_ and folder_ are made from it.
  const LibraryTree tree_;
  const std::shared_ptr<TQorLibrary> opened_ = tree_.Open();
  const fs::path folder_ = tree_.root / "w/procref";
};

TEST_F(StoredRefinements, KeepColoursCurvesAndTexts) {
  Put("May~2fJune.procref", StoredFile());
  const auto refinement = Load("May/June");
  ASSERT_TRUE(refinement);
  EXPECT_EQ(refinement->GetIteration(), 3);
  EXPECT_EQ(refinement->GetTones().curves.at(2).at(100), 100);
  const auto before = tree_.Content();
  // Dots and slashes become ~2e and ~2f, so this name is a file in the folder and not a path out
  // of it.
  EXPECT_EQ(refinement->Save("../July"), 0);
  EXPECT_EQ(tree_.Content().size(), before.size() + 1);
  EXPECT_EQ(Get("~2e~2e~2fJuly.procref"), StoredFile());
  EXPECT_EQ(TProcRefinement::Remove(*opened_->Get(), "../July"), 0);
  EXPECT_EQ(TProcRefinement::Remove(*opened_->Get(), "../July"), -1);
  EXPECT_EQ(tree_.Content(), before);
  for (const std::string& name : {std::string(), std::string(300, 'x')}) {
    EXPECT_EQ(refinement->Save(name), -1);
    EXPECT_FALSE(Load(name));
  }
}

TEST_F(StoredRefinements, AreRefusedWhenDamaged) {
  const std::string text = StoredFile();
  // Cuts at each line end but the last. The text ends with a newline, so the loop stops there
  // before find can return npos, which plus 1 would wrap to 0.
  for (std::size_t end = text.find('\n'); end + 1 < text.size(); end = text.find('\n', end + 1)) {
    Put("Cut.procref", text.substr(0, end));
    EXPECT_FALSE(Load("Cut")) << text.substr(0, end);
  }
  const std::pair<std::string, std::string> damages[] = {
      {"Version=\t102", "Version=\t103"}, {"NrInks=\t4", "NrInks=\t2000000000"},
      {"NrInks=\t4", "NrInks=\t-1"},      {"NrPairs=\t1", "NrPairs=\t2000000000"},
      {"NrPairs=\t1", "NrPairs=\t-1"},    {"InkSet=\t0", "InkSet=\tx"},
      {"1-20=\t1 ", "1-20=\tnan "},       {"[LinearizationForInk_m]", "[Other]"}};
  for (const auto& [good, bad] : damages) {
    std::string damaged = text;
    ASSERT_NE(damaged.find(good), std::string::npos) << good;
    Put("Damaged.procref", damaged.replace(damaged.find(good), good.size(), bad));
    EXPECT_FALSE(Load("Damaged")) << bad;
  }
}

// The ink set counts from version 101 on, and curves are stored from 102 on.
TEST_F(StoredRefinements, OfOlderProgramsAreRead) {
  const std::string text = "[General]\nNrInks=\t7\nInkSet=\t6\nNrPairs=\t0\n";
  // Both files say ink set 6, but without a version the number does not count and CMYK is read.
  Put("Old.procref", text);
  Put("Newer.procref", text + "Version=\t101\n");
  ASSERT_TRUE(Load("Old") && Load("Newer"));
  EXPECT_EQ(Load("Old")->GetInkSet(), TQor::InkSet::CMYK);
  EXPECT_EQ(Load("Newer")->GetInkSet(), TQor::InkSet{6});
  Put("Plain name.procref", text);
  EXPECT_TRUE(Load("Plain name"));
  EXPECT_EQ(TProcRefinement::Remove(*opened_->Get(), "Plain name"), 0);
  EXPECT_FALSE(Load("Plain name"));
}

TEST_F(StoredRefinements, StayWholeWhenProgramsAreKilled) {
  // The lightness of a single patch tells whose measurements they are.
  for (const auto& [name, lightness] : {std::pair("One", 100.0), {"Half", 50.0}}) {
    // The curves end at the lightness of the patch, 100 for One and 50 for Half, so files of two
    // different saves would show as 100 against 50.
    Put(std::string(name) + ".procref", StoredFile(lightness / 100));
    TCgats measured(TCgats::Lists{.device = {{0, 0, 0, 0}}, .lab = {{lightness, 0, 0}}});
    ASSERT_EQ(measured.SaveAs(folder_ / (std::string(name) + "_relin.txt")), 0);
  }
  const auto one = Load("One"), half = Load("Half");
  ASSERT_EQ(one->Save("Shared"), 0);
  // A failed ASSERT leaves only this lambda, so the programs below are still killed.
  const auto expectWhole = [&] {
    const auto read = Load("Shared");
    ASSERT_TRUE(read && read->GetTones().ramps);
    EXPECT_EQ(read->GetTones().curves[0][100], read->GetTones().ramps->GetLab(0)[0]);
  };
  for (int round = 0; round < 50; ++round) {
    std::vector<pid_t> programs;
    for (int i = 0; i < 2; ++i) {
      programs.push_back(fork());
      if (programs.back() == 0)
        for (;;) (rand() % 2 ? one : half)->Save("Shared");
    }
    // Between 0 and 9 reads pass before the kill, so that it meets Save at different points.
    for (int reads = 0; reads < round % 10; ++reads) expectWhole();
    for (const pid_t program : programs) {
      kill(program, SIGKILL);
      // Returns once the program has ended, so nothing writes any more during the check that
      // follows.
      waitpid(program, nullptr, 0);
    }
    expectWhole();
  }
}

TEST_F(StoredRefinements, ReportEachColourWithItsDifference) {
  Put("May.procref", StoredFile());
  const fs::path report = tree_.root / "report.txt";
  // Lightness 71 against 70 gives 0.77 and not 1, since CIEDE2000 divides by about 1.30 at this
  // lightness. Magenta is 50.0 as in the device value 0.5; 128 of 255 would be 50.2.
  ASSERT_EQ(Load("May")->SaveReport(report, "M1"), 0);
  EXPECT_EQ(ReadFile(report).value(),
            "               c        m        y        k       deltaE         L-in     a-in     b-in        "
            "L-out    a-out    b-out\n\n"
            "   1 -       0.0     50.0      0.0      0.0         0.77        70.00    40.00     0.00        "
            "71.00    40.00     0.00\n\n"
            "Average dE:   0.77\nMaximum dE:   0.77 (sample 1)\nMeasurement Mode: M1\n");
}

}  // namespace
