/*
 * Writes process headers as text and reads them back through TProcEmpty, with whole, reordered,
 * cut and false input. FullHeader supplies the values, StreamOf writes them and Read wraps loose
 * fields in the brackets a stream opens with. WriteHeader does not write the leading "[proc "
 * itself, so tests that read its output put that in front first. Failure shows in the state of the
 * stream or in GetErrorCode, and what was read before it stays in the process.
 */
#include <gtest/gtest.h>

#include <boost/filesystem/path.hpp>
#include <sstream>

#include "library/tlibrary.h"
#include "process/tprocempty.h"

namespace {

const auto library = std::make_shared<TLibrary>("", "");

// Every field filled, with characters that have a meaning in streams.
ProcHeader FullHeader() {
  ProcHeader header;
  header.name = "Press A; 3 = [täglich]";
  header.fileName = header.name;
  header.guiName = "Die Größe {90%} ~20";
  header.proposedName = " a_b ";
  header.type = "print";
  header.subtype = "a kind";
  header.proofer = "proofer: [x]";
  header.inklimit = "300 %";
  header.eplname = "@END eins";
  header.meascondition = "M1; \"dry\"";
  header.date = "2025-12-22 18:49:03";
  header.illum = "CIE Illuminant D50";
  header.substrate = "Paper ] @ENDPROCFIELD ]";
  header.screen = "60 l/cm\nround";
  header.inktype = "öl";
  header.orlendid = "id = 7";
  // The pair of empty texts and the one with only its second text show that a gap does not shift
  // the inks behind it.
  header.inks = {{"cyan", "process"}, {"", ""}, {"pms_1 [x]~5f ü", "My Book; 2"}, {"", "Only a book"}};
  header.inkIds = {0, 1, 2, 3};
  // Not in ascending order, so a reader that sorted the list would be noticed.
  header.saturatedInks = {2, 0};
  header.kInk = 3;
  header.full = 200;
  header.extref = 2;
  header.ucpr = -5;
  header.version = 26200;
  header.isProof = header.isComplete = header.isEdited = header.isSpectral = true;
  return header;
}

// std::tie keeps references, so the header must outlive the result. The inks are not among these
// fields and are compared one by one in the test.
auto AllTexts(const ProcHeader& h) {
  return std::tie(h.name, h.fileName, h.guiName, h.proposedName, h.type, h.subtype, h.proofer, h.inklimit,
                  h.eplname, h.meascondition, h.date, h.illum, h.substrate, h.screen, h.inktype, h.orlendid);
}

auto AllNumbers(const ProcHeader& h) {
  return std::tie(h.inkIds, h.saturatedInks, h.kInk, h.white, h.full, h.extref, h.ucpr, h.version, h.isProof,
                  h.isComplete, h.isEdited, h.isSpectral, h.supportsColourDatabase);
}

std::string StreamOf(TProc& proc) {
  std::ostringstream out;
  proc.WriteHeader(out);
  return out.str();
}

// The text behind the header's own bracket.
TProcEmpty Read(const std::string& fields) {
  TProcEmpty proc(library);
  // Only the opening brackets are added; the fields must bring the closing "]" themselves.
  std::istringstream in("[proc [" + fields);
  proc.FromBinaryStream(in);
  return proc;
}

}  // namespace

TEST(ProcessStream, GivesBackEveryFieldWithAnyCharacters) {
  TProcEmpty written(library, FullHeader()), read(library);
  std::istringstream in("[proc " + StreamOf(written) + "rest");
  std::vector<int> percents;
  read.FromBinaryStream(in, [&](int percent) { percents.push_back(percent); });

  const ProcHeader &before = written.GetHeader(), &after = read.GetHeader();
  EXPECT_EQ(AllTexts(after), AllTexts(before));
  EXPECT_EQ(AllNumbers(after), AllNumbers(before));
  for (std::size_t i = 0; i < before.inks.size(); ++i) {
    EXPECT_EQ(after.inks[i].name, before.inks[i].name);
    EXPECT_EQ(after.inks[i].group, before.inks[i].group);
  }
  EXPECT_EQ(read.GetErrorCode(), 0);
  // Reading must stop right behind the closing bracket, since a caller may have more data in the
  // same stream.
  EXPECT_EQ(in.get(), 'r');
  EXPECT_EQ(percents.front(), 0);
  EXPECT_EQ(percents.back(), 96);
}

TEST(ProcessStream, IsReadInAnyOrderWithUnknownFields) {
  // One inkn stands before nrinks and one behind it, and the unknown field has brackets of its
  // own, which must not end the header.
  const TProcEmpty proc = Read(
      "type SPEC @ENDPROCFIELD inkn a_b  @ENDPROCFIELD other [9 ] @ENDPROCFIELD nrinks 2  @ENDPROCFIELD "
      "cdbsupp 1  @ENDPROCFIELD inkn a_b c~5fd  @ENDPROCFIELD name X~20y  @ENDPROCFIELD ]");
  // An underscore stands for a blank and ~ with two hex digits for that character: X~20y gives "X
  // y", a_b gives "a b" and c~5fd gives "c_d".
  EXPECT_EQ(proc.GetName(), "X y");
  ASSERT_EQ(proc.GetNrInks(), 2);
  EXPECT_EQ(proc.GetHeader().inks[0].name, "a b");
  EXPECT_EQ(proc.GetHeader().inks[1].name, "c_d");
  EXPECT_TRUE(proc.IsSpectral());
  EXPECT_FALSE(proc.GetHeader().supportsColourDatabase);
}

TEST(ProcessStream, CutAnywhereFailsAndKeepsWhatCameBefore) {
  TProcEmpty written(library, FullHeader());
  const std::string whole = "[proc " + StreamOf(written);
  for (std::size_t size = 0; size < whole.size(); ++size) {
    TProcEmpty read(library);
    std::istringstream in(whole.substr(0, size));
    read.FromBinaryStream(in);
    EXPECT_TRUE(!in || read.GetErrorCode() != 0) << size;
    // The name counts as soon as one character of the first end mark has arrived: if that mark
    // begins at 30, a cut to 31 characters already holds the name.
    if (size > whole.find("@END")) {
      EXPECT_EQ(read.GetName(), written.GetName()) << size;
    }
  }
}

TEST(ProcessStream, TakesNoFalseCounts) {
  // 65 is refused like the huge and negative counts, so the limit for inks lies below it. A
  // refused count leaves its list empty.
  for (const char* fields : {"nrinks 2000000000 ", "nrinks -1 ", "nrinks 65 ", "saturated_inks 2000000000 ",
                             "name 1 @ENDPROCFIELD saturated_inks -1 "}) {
    const TProcEmpty proc = Read(std::string(fields) + " @ENDPROCFIELD ]");
    EXPECT_EQ(proc.GetNrInks(), 0) << fields;
    EXPECT_TRUE(proc.GetHeader().saturatedInks.empty()) << fields;
  }
}

TEST(ProcessStream, FirstLookTellsTheKind) {
  std::string profile(128, '\0');
  profile.replace(36, 4, "acsp");
  // The first four bytes of an ICC profile are its size, highest byte first, so this says 256
  // although only 132 bytes follow in the stream. The kind is told from the head alone.
  profile[2] = 1;
  // A section with another name, even one differing only in a capital, is no error and leaves the
  // subtype empty. A missing bracket or an empty stream gives 2. Blanks and line ends in front are
  // skipped.
  struct {
    std::string bytes;
    const char* subtype;
    int error;
  } cases[] = {{profile + "more", "iccdevproc", 0},
               {" \n [proc [subtype mc  @ENDPROCFIELD ]", "mc", 0},
               {"[procx [subtype mc  @ENDPROCFIELD ]", "", 0},
               {"[Proc [subtype mc  @ENDPROCFIELD ]", "", 0},
               {"proc [subtype mc  @ENDPROCFIELD ]", "", 2},
               {"[proc subtype mc  @ENDPROCFIELD ]", "", 2},
               {"", "", 2}};
  for (const auto& [bytes, subtype, error] : cases) {
    TProcEmpty proc(library);
    std::istringstream in(bytes);
    proc.FromBinaryStream(in);
    EXPECT_EQ(proc.GetSubType(), subtype) << bytes;
    EXPECT_EQ(proc.GetErrorCode(), error) << bytes;
  }
}
