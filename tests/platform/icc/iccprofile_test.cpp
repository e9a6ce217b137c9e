/*
 * Reads profiles through TICCDeviceProf and checks what it tells of their inks, texts, header and
 * tags. Most are made in memory: NewProfile starts one, Little CMS writes tags into it, BytesOf
 * turns it into bytes, and FromBytes parses these, so the tests see finished profiles just as a
 * file would hold them. Profiles that cannot be read still give an object, which answers every
 * question here with an error or an empty result. The later tests write a private text into
 * installed profiles, and damage some at random to see that they are refused or remain usable.
 */
#include "platform/icc/iccprofile.h"

#include <gmock/gmock.h>

#include <functional>
#include <random>
#include <sstream>

#include "platform/icc/iccmethod.h"
#include "support/profiles.h"

namespace {

using testing::ElementsAre;

// Joins book and name as in "process/Cyan". A profile with an error has no inks and gives an empty
// list.
std::vector<std::string> InksWithBooks(const TICCDeviceProf& profile) {
  std::vector<std::string> names;
  for (int i = 0; i < profile.GetNrInks(); ++i) names.push_back(profile.GetGpN(i) + "/" + profile.GetInkN(i));
  return names;
}

// Without names of its own a profile gets them by position. The names count from 1 and the index
// of black from 0: the fifth of six inks is "Ink5", while black, the fourth, is 3, and -1 stands
// for no black at all.
TEST(IccProfile, NamesInksByItsDeviceSpace) {
  const struct {
    cmsProfileClassSignature deviceClass;
    cmsColorSpaceSignature space;
    std::vector<std::string> inks;
    int black;
    std::string type;
    std::pair<double, double> encoding;
  } cases[] = {
      {cmsSigOutputClass,
       cmsSigCmykData,
       {"process/Cyan", "process/Magenta", "process/Yellow", "process/Black"},
       3,
       "print",
       {0, 200}},
      {cmsSigOutputClass,
       cmsSigCmyData,
       {"process/Cyan", "process/Magenta", "process/Yellow"},
       -1,
       "print",
       {0, 200}},
      {cmsSigOutputClass, cmsSigGrayData, {"process/Black"}, 0, "print", {0, 200}},
      {cmsSigOutputClass,
       cmsSig6colorData,
       {"process/Cyan", "process/Magenta", "process/Yellow", "process/Black", "icc/Ink5", "icc/Ink6"},
       3,
       "print",
       {0, 200}},
      {cmsSigInputClass, cmsSigRgbData, {"rgb/R_ph", "rgb/G_ph", "rgb/B_ph"}, -1, "scanrf", {255, 0}},
      {cmsSigDisplayClass, cmsSigRgbData, {"rgb/R_ph", "rgb/G_ph", "rgb/B_ph"}, -1, "mon", {255, 0}},
      {cmsSigColorSpaceClass, cmsSigLabData, {"lab/L", "lab/a", "lab/b"}, -1, "mon", {255, 0}},
  };
  for (const auto& expected : cases) {
    const auto profile = TICCDeviceProf::FromBytes(BytesOf(NewProfile(expected.deviceClass, expected.space)));
    SCOPED_TRACE(testing::PrintToString(expected.inks));
    EXPECT_EQ(profile.GetError(), 0);
    EXPECT_EQ(InksWithBooks(profile), expected.inks);
    EXPECT_EQ(profile.GetKInk(), expected.black);
    EXPECT_EQ(profile.GetType(), expected.type);
    EXPECT_EQ(profile.GetQorEncoding(), expected.encoding);
    EXPECT_EQ(profile.IsLabProfile(), expected.space == cmsSigLabData);
    EXPECT_FALSE(profile.IsVanu());
  }
}

TEST(IccProfile, TakesTheNamesOfItsColorants) {
  const auto made = NewProfile(cmsSigOutputClass, cmsSig5colorData);
  // Room for five colorants, but only four are added, so that the last ink has no entry in the
  // table.
  cmsNAMEDCOLORLIST* const colorants = cmsAllocNamedColorList(nullptr, 5, 3, "", "");
  cmsUInt16Number lab[3] = {};
  for (const char* name : {"Black", "orange", " ", "Gr\xfcn"})
    cmsAppendNamedColor(colorants, name, lab, nullptr);
  cmsWriteTag(made.get(), cmsSigColorantTableTag, colorants);
  cmsFreeNamedColorList(colorants);

  const auto profile = TICCDeviceProf::FromBytes(BytesOf(made));
  // The blank third name and the missing fifth fall back on those of their positions, Yellow and
  // Ink5. The byte 0xfc is ü in Latin-1 and comes out as UTF-8. Black is found by its name, at
  // index 0 instead of the usual 3.
  EXPECT_THAT(InksWithBooks(profile),
              ElementsAre("process/Black", "ClassicColors/orange", "process/Yellow", "icc/Grün", "icc/Ink5"));
  EXPECT_EQ(profile.GetKInk(), 0);
}

// A fourth ink counts as black by position only as long as no name says otherwise. "Schwarz" is
// understood as black, but "Orange" leaves the profile without one.
TEST(IccProfile, HasNoBlackWhereTheFourthColorantIsAnotherOne) {
  for (const auto& [fourth, black] : {std::pair("Schwarz", 3), {"Orange", -1}}) {
    const auto made = NewProfile(cmsSigOutputClass, cmsSig4colorData);
    cmsNAMEDCOLORLIST* const colorants = cmsAllocNamedColorList(nullptr, 4, 3, "", "");
    cmsUInt16Number lab[3] = {};
    for (const char* name : {"Cyan", "Magenta", "Yellow", fourth})
      cmsAppendNamedColor(colorants, name, lab, nullptr);
    cmsWriteTag(made.get(), cmsSigColorantTableTag, colorants);
    cmsFreeNamedColorList(colorants);
    EXPECT_EQ(TICCDeviceProf::FromBytes(BytesOf(made)).GetKInk(), black) << fourth;
  }
}

TEST(IccProfile, RefusesWhatIsNoDevice) {
  const std::string device = BytesOf(NewProfile(cmsSigOutputClass, cmsSigCmykData));
  EXPECT_EQ(TICCDeviceProf::FromBytes(device).GetError(), 0);
  // The cases are made from a profile that has just been read without error, or from new ones of
  // another kind, so a refusal is due to the one thing that is wrong. Bytes 16 to 19, replaced in
  // one of them, hold the colour space.
  const std::pair<const char*, std::string> cases[] = {
      {"nothing", ""},
      {"40 bytes", device.substr(0, 40)},
      {"cut", device.substr(0, device.size() - 1)},
      {"text", std::string(1000, 'x')},
      {"a link", BytesOf(NewProfile(cmsSigLinkClass, cmsSigCmykData))},
      {"an abstract profile", BytesOf(NewProfile(cmsSigAbstractClass, cmsSigLabData))},
      {"a space without colorants", BytesOf(NewProfile(cmsSigColorSpaceClass, cmsSigXYZData))},
      {"an unknown space", std::string(device).replace(16, 4, "\x93\x51\xb2\xd9")},
      {"too large", device + std::string(kMaximumProfileSize, '\0')}};
  for (const auto& [name, bytes] : cases) {
    SCOPED_TRACE(name);
    auto profile = TICCDeviceProf::FromBytes(bytes);
    // After an error the object can still be used: it has no inks and no methods, has a name to
    // show, and refuses to be changed or saved.
    EXPECT_NE(profile.GetError(), 0);
    EXPECT_EQ(profile.GetNrInks(), 0);
    EXPECT_EQ(profile.GetMethod({TICCMethodContext::ToXYZ, -1}), nullptr);
    EXPECT_EQ(profile.CreateQVBDTag("text"), -1);
    EXPECT_EQ(profile.Save("/tmp/never-written.icc"), -1);
    EXPECT_EQ(profile.GetProfileName(), "Unnamed profile");
  }
  EXPECT_NE(TICCDeviceProf(fs::path("/no/such/profile.icc")).GetError(), 0);
}

TEST(IccProfile, TellsTheHeaderFromTheFirstBytes) {
  std::string bytes = BytesOf(NewProfile(cmsSigDisplayClass, cmsSigRgbData));
  // Writes the size into the first four bytes, the highest first: 20,000,000 becomes 01 31 2d 00.
  // Only the 128 bytes of the header are passed on, so the size is taken from the field and not
  // from the data at hand.
  const auto withSize = [&bytes](std::uint32_t size) {
    for (int i = 0; i < 4; ++i) bytes[i] = static_cast<char>(size >> (24 - 8 * i));
    return TICCHead(std::string_view(bytes).substr(0, 128));
  };
  EXPECT_EQ(withSize(20'000'000).ErrNo(), 0);
  EXPECT_EQ(withSize(20'000'000).GetProfileSize(), 20'000'000);
  EXPECT_TRUE(withSize(20'000'000).IsDisplayProfile());
  // The limit itself is still allowed, one byte more is not. At the lower end, 131 is one byte
  // short of the header and the 4 bytes that count the tags.
  EXPECT_NE(withSize(20'000'001).ErrNo(), 0);
  EXPECT_NE(withSize(131).ErrNo(), 0);
  EXPECT_NE(TICCHead("@BEGIN proc").ErrNo(), 0);
}

TEST(IccProfile, ReadsTextsOfEveryKind) {
  // Puts the texts that fill adds into the description tag, writes the profile in the given
  // version and reads it back.
  const auto describe = [](double version, const std::function<void(cmsMLU*)>& fill) {
    const auto made = NewProfile(cmsSigDisplayClass, cmsSigRgbData, version);
    cmsMLU* const text = cmsMLUalloc(nullptr, 2);
    fill(text);
    cmsWriteTag(made.get(), cmsSigProfileDescriptionTag, text);
    cmsMLUfree(text);
    return TICCDeviceProf::FromBytes(BytesOf(made));
  };
  const auto bytes = [](const char* text) {
    // The lambda keeps just the pointer. In the last check below it points into a temporary
    // string, which lives until the whole expression is done and thus long enough.
    return [text](cmsMLU* texts) { cmsMLUsetASCII(texts, cmsNoLanguage, cmsNoCountry, text); };
  };
  // The byte 0xe4 before an n is no UTF-8 and is taken as Latin-1. The next line has the same text
  // in UTF-8 already, which must not be converted a second time.
  EXPECT_EQ(describe(2.4, bytes("Offset, gl\xe4nzend")).GetProfileDescription(), "Offset, glänzend");
  EXPECT_EQ(describe(2.4, bytes("Offset, glänzend")).GetProfileDescription(), "Offset, glänzend");
  const auto languages = describe(4.2, [](cmsMLU* texts) {
    cmsMLUsetWide(texts, "de", "DE", L"Gestrichen");
    cmsMLUsetWide(texts, "en", "GB", L" Coated € ");
  });
  // English is chosen although German was added first. The description keeps its blanks, whereas
  // the name made from it is trimmed.
  EXPECT_EQ(languages.GetProfileDescription(), " Coated € ");
  EXPECT_EQ(languages.GetProfileName(), "Coated €");
  EXPECT_EQ(describe(2.4, bytes("")).GetProfileName(), "Unnamed profile");
  // A name ends after 255 characters, however long the description is.
  EXPECT_EQ(describe(2.4, bytes(std::string(300, 'x').c_str())).GetProfileName(), std::string(255, 'x'));
}

TEST_F(InstalledProfiles, AnswerFromTheirTags) {
  const TICCDeviceProf press(ProfilePath("ghostscript/default_cmyk.icc"));
  EXPECT_EQ(press.GetProfile(), ReadProfile("ghostscript/default_cmyk.icc"));
  EXPECT_EQ(press.GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1), 9);
  EXPECT_EQ(press.GetNrOfGridPointsMultidimLut(TICCTagTable::sB2A1), 33);
  EXPECT_EQ(press.GetProfileName(), "Artifex CMYK SWOP Profile");
  // The white is on a scale of 1, unlike the XYZ values of the methods, which have their white
  // near 100.
  const auto paper = press.GetMediaWhite();
  EXPECT_NEAR(paper[0], 0.7084, 1e-4);
  EXPECT_NEAR(paper[2], 0.5710, 1e-4);

  const TICCDeviceProf display(ProfilePath("sRGB.icc"));
  // No table is told apart from a number: the answer is empty and not 0.
  EXPECT_EQ(display.GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1), std::nullopt);
  EXPECT_EQ(display.GetCopyRight(), "no copyright, use freely");
  const auto header = display.GetHeaderData();
  EXPECT_EQ(header.major, 2);
  EXPECT_EQ(header.minor, 3);
  EXPECT_EQ(header.year, 2004u);
  EXPECT_EQ(header.month, 8);
  EXPECT_EQ(header.day, 13);
}

TEST(IccProfile, HashFormForgetsDateAndId) {
  const std::string bytes = BytesOf(NewProfile(cmsSigOutputClass, cmsSigCmykData));
  std::string later = bytes;
  // Byte 27 belongs to the date at 24 to 35 and byte 90 to the profile ID at 84 to 99, so neither
  // may change the hash form. Byte 64 further down is part of the rendering intent, which must
  // count.
  later[27] = 1;
  later[90] = 'x';
  const auto form = [](const std::string& profile, bool hashForm) {
    std::ostringstream out;
    TICCDeviceProf::FromBytes(profile).ForBinaryStream(out, hashForm);
    return out.str();
  };
  EXPECT_EQ(form(later, false), later);
  EXPECT_EQ(form(later, true), form(bytes, true));
  later[64] = 1;
  EXPECT_NE(form(later, true), form(bytes, true));
}

// Signature and content of every tag, in order.
std::vector<std::pair<cmsTagSignature, std::string>> TagsOf(const std::string& bytes) {
  const auto profile = Open(bytes);
  std::vector<std::pair<cmsTagSignature, std::string>> tags;
  for (int i = 0; i < cmsGetTagCount(profile.get()); ++i) {
    const auto signature = cmsGetTagSignature(profile.get(), i);
    // A first call without a buffer only tells the size; the second one fills the string.
    std::string content(cmsReadRawTag(profile.get(), signature, nullptr, 0), '\0');
    cmsReadRawTag(profile.get(), signature, content.data(), content.size());
    tags.emplace_back(signature, content);
  }
  return tags;
}

TEST_F(InstalledProfiles, TakeAPrivateTextAndKeepEverythingElse) {
  for (const char* name : {"ghostscript/default_cmyk.icc", "sRGB.icc"}) {
    SCOPED_TRACE(name);
    const std::string before = ReadProfile(name);
    auto profile = TICCDeviceProf::FromBytes(before);
    EXPECT_EQ(profile.GetVanuPrivateTag(), std::nullopt);
    // The second text is shorter than the first and has zero bytes, one of them at its end. It
    // must replace the first completely and keep its length of 4.
    for (const std::string& text : {std::string("first, and longer"), std::string("a\0b\0", 4)}) {
      ASSERT_EQ(profile.CreateQVBDTag(text), 0);
      // The profile is read again from its new bytes, so the text is found in what was written and
      // not in what the object remembers.
      profile = TICCDeviceProf::FromBytes(profile.GetProfile());
      EXPECT_EQ(profile.GetVanuPrivateTag(), text);
    }
    const std::string& after = profile.GetProfile();
    // Of the header only the size in the first four bytes may change, and the ID at 84 to 99,
    // which no longer fits the content and is set to zero.
    EXPECT_EQ(after.substr(4, 80), before.substr(4, 80));
    EXPECT_EQ(after.substr(84, 16), std::string(16, '\0'));
    EXPECT_EQ(after.substr(100, 28), before.substr(100, 28));
    EXPECT_FALSE(profile.IsVanu());
    auto tags = TagsOf(after);
    // The private tag stands last. Taking one tag away must restore the old list, which also shows
    // that the second text did not add another.
    tags.pop_back();
    EXPECT_EQ(tags, TagsOf(before));
  }
}

// Asks all that a process asks. Only the sanitizers see what goes wrong here.
void AskEverything(const std::string& bytes) {
  auto profile = TICCDeviceProf::FromBytes(bytes);
  if (profile.GetError() != 0) return;
  profile.GetProfileName();
  profile.GetCopyRight();
  profile.GetMediaWhite();
  profile.GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1);
  for (const auto direction : {TICCMethodContext::ToXYZ, TICCMethodContext::FromXYZ}) {
    const auto method = profile.GetMethod({direction, 1});
    // One array serves as input and output in both directions, so it needs room for three values
    // of XYZ as well as for all inks.
    std::vector<double> values(std::max(3, profile.GetNrInks()), 0.4);
    double extra;
    // The result is ignored, since a damaged table may well make the conversion fail; it only has
    // to fail in an orderly way.
    if (method) method->Convert(values, values, &extra);
  }
  // The tag may be refused, but once it is accepted it must be readable at once.
  if (profile.CreateQVBDTag("text") == 0) {
    EXPECT_EQ(profile.GetVanuPrivateTag(), "text");
  }
}

TEST_F(InstalledProfiles, AreErrorsOrUsableWhenDamaged) {
  std::mt19937 random(1);
  for (const char* name : {"ghostscript/default_cmyk.icc", "sRGB.icc", "ghostscript/lab.icc"}) {
    const std::string sound = ReadProfile(name);
    for (int i = 0; i < 200; ++i) {
      // Most of what can break stands near the beginning.
      std::string damaged = sound;
      // Each round turns one bit: twice within the first 400 bytes, which hold the header and the
      // list of tags, and twice anywhere.
      for (int flip = 0; flip < 4; ++flip)
        damaged[random() % (flip < 2 ? 400 : damaged.size())] ^= 1 << random() % 8;
      AskEverything(damaged);
    }
    // Cut, though the header claims otherwise.
    std::string cut = sound.substr(0, sound.size() / 2);
    // The size field gets the length that is left, so the profile is not refused for that alone,
    // while its tags can still point past the end.
    for (int i = 0; i < 4; ++i) cut[i] = static_cast<char>(cut.size() >> (24 - 8 * i));
    AskEverything(cut);
  }
}

}  // namespace
