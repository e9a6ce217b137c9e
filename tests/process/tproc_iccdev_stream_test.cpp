/*
 * Writes ICC processes to streams and reads them back, whole, cut and with changed bytes.
 * ForBinaryStream puts a header in front of the profile, WriteToStream gives the bare profile, and
 * FromBinaryStream takes both forms. Reads sums up one attempt and checks that its result, the
 * error code and the presence of a profile agree. The tests for refusals start from a good stream
 * and change one thing in it.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "library/tlibrary.h"
#include "platform/icc/iccprofile.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"
#include "support/profiles.h"

namespace {

using testing::Contains;
using testing::Field;

const auto library = std::make_shared<TLibrary>("", "");

class IccStream : public InstalledProfiles {};

std::string StreamOf(TProcICCDev& proc) {
  std::ostringstream out;
  EXPECT_TRUE(proc.ForBinaryStream(out));
  return out.str();
}

// Whether the stream is a process; then it holds a profile.
bool Reads(std::string_view bytes) {
  TProcICCDev proc(library);
  std::istringstream in{std::string(bytes)};
  const bool isGood{proc.FromBinaryStream(in)};
  EXPECT_EQ(isGood, proc.GetErrorCode() == 0);
  EXPECT_EQ(isGood, proc.GetProfile() != nullptr);
  return isGood;
}

TEST_F(IccStream, ReadsBackWhole) {
  TProcICCDev proc(library, ReadProfile("ghostscript/default_cmyk.icc"));
  proc.SetName("Press; 1");
  proc.SetVersion(7);
  TProcICCDev copy(library);
  // The text behind the process must still be in the stream afterwards, so the reader may take no
  // byte too many.
  std::istringstream in(StreamOf(proc) + "more");
  std::vector<int> percent;
  ASSERT_TRUE(copy.FromBinaryStream(in, [&](int done) { percent.push_back(done); }));
  EXPECT_EQ(copy.GetProfile()->GetProfile(), proc.GetProfile()->GetProfile());
  EXPECT_EQ(copy.GetName(), "Press; 1");
  EXPECT_EQ(copy.GetHeader().version, 7);
  EXPECT_EQ(copy.GetNrInks(), 4);
  // A process with its profile reports up to 100, unlike a header alone, which stops at 96.
  EXPECT_EQ(percent.back(), 100);
  std::string rest;
  in >> rest;
  EXPECT_EQ(rest, "more");
}

TEST_F(IccStream, MayBeTheBareProfile) {
  const std::string profile = ReadProfile("ghostscript/default_cmyk.icc");
  TProcICCDev proc(library);
  std::istringstream in(profile + "more");
  ASSERT_TRUE(proc.FromBinaryStream(in));
  // There is no header to read, so name, kind and inks all have to come from the profile itself.
  EXPECT_EQ(proc.GetName(), TICCDeviceProf::FromBytes(profile).GetProfileName());
  EXPECT_EQ(proc.GetType(), "print");
  EXPECT_EQ(proc.GetSubType(), "iccdevproc");
  EXPECT_EQ(proc.GetHeader().illum, "CIE Illuminant D50");
  EXPECT_EQ(proc.GetHeader().inks[3].name, "Black");
  EXPECT_EQ(proc.GetKInk(), 3);
  std::ostringstream out;
  proc.WriteToStream(out);
  // Neither a header nor the "more" that stood behind the profile may appear here.
  EXPECT_EQ(out.str(), profile);
}

TEST_F(IccStream, IsRefusedWhenItIsCut) {
  const std::string profile = ReadProfile("sRGB.icc");
  TProcICCDev proc(library, profile);
  const std::string stream = StreamOf(proc);
  // The whole stream has to be good, or the refusals below would prove nothing.
  ASSERT_TRUE(Reads(stream));
  // Each length is tried up to 1000, where the header lies; from there on steps of 97 keep the
  // test short.
  for (std::size_t size = 0; size < stream.size(); size += size < 1000 ? 1 : 97)
    EXPECT_FALSE(Reads(stream.substr(0, size))) << size;
  for (std::size_t size = 0; size < profile.size(); size += 41)
    EXPECT_FALSE(Reads(profile.substr(0, size))) << size;
}

TEST_F(IccStream, IsRefusedWithAFalseBlock) {
  TProcICCDev proc(library, ReadProfile("sRGB.icc"));
  const std::string stream = StreamOf(proc);
  // The mark has 9 characters, so this is the first byte of the block's length, which is stored as
  // a raw number and not as text.
  const std::size_t place = stream.find("binblock ") + 9;
  // 20000000 is the largest length allowed: one more is a false format, while the limit itself
  // only fails because the stream ends too early. With 40 the block can be read, but 40 bytes are
  // no profile.
  const struct {
    int size;
    std::string message;
  } cases[] = {{0, "Invalid file format"},
               {-1, "Invalid file format"},
               {20'000'001, "Invalid file format"},
               {20'000'000, "Could not read 20000000 bytes from binary block"},
               {40, "Unable to create ICC profile from binary block"}};
  for (const auto& [size, message] : cases) {
    std::string changed = stream;
    StoreRaw(&changed[place], size);
    TakeMessages();
    EXPECT_FALSE(Reads(changed));
    EXPECT_THAT(TakeMessages(),
                Contains(Field(&LoggedMessage::text, "TProcICCDev::FromBinaryStream : " + message)));
  }
}

TEST_F(IccStream, IsRefusedForOtherInksOrAnotherKind) {
  TProcICCDev proc(library, ReadProfile("sRGB.icc"));
  const std::string stream = StreamOf(proc);
  // Each replacement is as long as what it replaces, hence the blanks behind inkproc, so the block
  // behind the header stays whole. Only the contradiction to the three colours of the profile, or
  // the other kind, can be the reason for the refusal.
  for (const auto& [from, to] : {std::pair("nrinks 3", "nrinks 4"), {"iccdevproc", "inkproc   "}}) {
    std::string changed = stream;
    changed.replace(changed.find(from), std::string_view(from).size(), to);
    EXPECT_FALSE(Reads(changed)) << to;
  }
}

TEST_F(IccStream, FailsWithoutAProfile) {
  TProcICCDev proc(library);
  proc.SetName("missing.icc");
  std::ostringstream section, file;
  // Both ways of writing must report the missing profile instead of leaving an empty result as if
  // it were good.
  EXPECT_FALSE(proc.ForBinaryStream(section));
  EXPECT_FALSE(proc.WriteToStream(file));
  EXPECT_EQ(TProcICCDev(library, "no profile").GetErrorCode(), 2);

  // The file has three inks, and callers would bring four values.
  ProcHeader header = MakeProcHeader(TICCDeviceProf(ProfilePath("ghostscript/default_cmyk.icc")));
  header.fileName = "sRGB.icc";
  header.sourcePath = ProfilePath("");
  EXPECT_EQ(TProcICCDev(library, header).Load(), -1);
}

TEST_F(IccStream, GivesAContentHashThatDatesAndNamesDoNotChange) {
  std::string profile = ReadProfile("sRGB.icc");
  // Makes a new process from the present bytes on each call, so no earlier hash can be kept and
  // returned.
  const auto hash = [&] {
    TProcICCDev proc(library, profile);
    // The name follows the changed byte, so it differs between the first two hashes and would show
    // if it counted.
    proc.SetName(std::to_string(profile[25]));
    // Starts as true, so the call has to clear it itself.
    bool failed = true;
    const std::string text = proc.GetContentHash(failed);
    EXPECT_FALSE(failed);
    return text;
  };
  const std::string first = hash();
  profile[25] ^= 1;  // in the date of creation
  EXPECT_EQ(hash(), first);
  // The date stays changed as well; as that made no difference before, the new hash is due to this
  // byte alone.
  profile[64] ^= 1;  // the rendering intent
  EXPECT_NE(hash(), first);
}

}  // namespace
