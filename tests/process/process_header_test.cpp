/*
 * Checks the header of a process in memory: which setters mark it as modified, how long texts are
 * cut, and how inks and types are read from it. TProcEmpty serves as the process, as no data is
 * needed. The tests share one library but build their processes anew, so none sees the changes of
 * another.
 */
#include <gtest/gtest.h>

#include "library/tlibrary.h"
#include "process/tprocempty.h"

namespace {

const auto library = std::make_shared<TLibrary>("", "");

ProcHeader Listed() {
  ProcHeader header;
  header.name = header.guiName = "Press";
  header.screen = "60 l/cm";
  header.eplname = "Epson";
  header.inks = {{"Cyan", "process"}, {"Magenta", "process"}, {"Yellow", "process"}};
  // Setters mark a process that is in the database; the loose one at the end of
  // SettersMarkWhatTheyChange stays unmarked.
  header.isInDatabase = true;
  return header;
}

const TQor::InkInfo kBlack("process", "Black");

}  // namespace

TEST(ProcessHeader, SettersMarkWhatTheyChange) {
  // Each case makes its change on a fresh process. The name for people and the screening are
  // compared without case, so PRESS for Press is no change, but EPSON for Epson in the eplname is
  // one.
  struct {
    const char* what;
    void (*set)(TProc&);
    bool marks;
  } cases[] = {
      {"nothing", [](TProc& p) { p.SetDate(""); }, false},
      {"the same name for people", [](TProc& p) { p.SetGuiName("PRESS"); }, false},
      {"the same screening", [](TProc& p) { p.SetScreen("60 L/CM"); }, false},
      {"a spelling", [](TProc& p) { p.SetEPLName("EPSON"); }, true},
      {"another screening", [](TProc& p) { p.SetScreen("80 l/cm"); }, true},
      {"too few names of inks",
       [](TProc& p) {
         // Two inks for a process of three are refused as a whole, so nothing is marked.
         EXPECT_EQ(p.SetInks(std::array{kBlack, kBlack}), -1);
       },
       false},
      {"other names of inks",
       [](TProc& p) {
         EXPECT_EQ(p.SetInks(std::array{kBlack, kBlack, kBlack}), 0);
       },
       true},
      {"references that were 0", [](TProc& p) { p.DecrExtRef(); }, true},
      {"where the file lies", [](TProc& p) { p.SetFileName("x"); }, false},
  };
  for (const auto& [what, set, marks] : cases) {
    TProcEmpty proc(library, Listed());
    set(proc);
    EXPECT_EQ(proc.IsModified(), marks) << what;
    // Taking away a reference at 0 marks the process, yet the count must not fall below 0.
    EXPECT_EQ(proc.GetHeader().extref, 0);
  }
  TProcEmpty loose(library);
  loose.SetDate("today");
  EXPECT_FALSE(loose.IsModified());
}

TEST(ProcessHeader, TextsAreCutBetweenCharacters) {
  TProcEmpty proc(library);
  // In UTF-8 the é takes two bytes, the 255th and 256th. It does not fit whole, so both go and 254
  // remain; half a character would be invalid text.
  proc.SetName(std::string(254, 'x') + "é");
  EXPECT_EQ(proc.GetName(), std::string(254, 'x'));
  proc.SetUserName(std::string(40, 'u'));
  EXPECT_EQ(proc.GetHeader().userName.size(), 32u);
}

TEST(ProcessHeader, InksFollowTheirNames) {
  TProcEmpty proc(library, Listed());
  // Asked before the change too, so that inks kept from this call would show up as stale below.
  EXPECT_EQ(proc.GetInkInfo().at(0), TQor::InkInfo("process", "Cyan"));
  proc.SetInks(std::array{kBlack, TQor::InkInfo(), kBlack});
  EXPECT_EQ(proc.GetInkInfo().at(0), kBlack);
  EXPECT_TRUE(proc.GetInkInfo().at(1).IsEmpty());
}

TEST(ProcessHeader, SelectsInks) {
  const TProcEmpty press(library, Listed());
  // Places count from 0 and the order asked for is kept: 2 and 0 give Yellow, then Cyan. The ids
  // tell where each came from.
  const ProcHeader part = SelectInks(press.GetHeader(), std::array{2, 0});
  std::vector<std::string> names;
  for (const auto& ink : part.inks) names.push_back(ink.name);
  EXPECT_EQ(names, (std::vector<std::string>{"Yellow", "Cyan"}));
  EXPECT_EQ(part.inkIds, (std::vector{2, 0}));
}

TEST(ProcessHeader, TypesMatchFromTheirBeginning) {
  // Neither case nor full length matters: pri is shorter and Printer longer than print, and both
  // count as printing.
  struct {
    const char* type;
    bool prints, scans;
  } cases[] = {{"print", true, false}, {"Printer", true, false}, {"pri", true, false},
               {"mon", false, false},  {"SCANRF", false, true},  {"sc", false, true}};
  for (const auto& [type, prints, scans] : cases) {
    ProcHeader header;
    header.type = type;
    const TProcEmpty proc(library, header);
    EXPECT_EQ(proc.IsPrintProc(), prints) << type;
    EXPECT_EQ(proc.IsScanProc(), scans) << type;
  }
}
