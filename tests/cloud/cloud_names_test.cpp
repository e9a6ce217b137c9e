/*
 * Checks the translation between the program's values and the texts the cloud uses: node paths,
 * dates, kinds, illuminants and entrance profiles. Most tests go through a table of pairs or
 * single calls, in both directions where both exist.
 */
#include "cloud/cloud_names.h"

#include <gtest/gtest.h>

#include "platform/cloud/values.h"

using namespace TQor;
using namespace TQor::Cloud;

TEST(CloudNames, LeadToTheNodeOfAnObject) {
  using Segments = std::vector<std::string>;
  // Only the object's own name is put in lower case; the folders above it keep their letters.
  EXPECT_EQ(ColorObjectPath("My Book", ColorObjectType::InkBook).Segments(),
            (Segments{"UB:Resources", "Calibration", "Global", "InkBooks", "my book"}));
  // An empty name leads to the folder of that type, not to a nameless node in it.
  EXPECT_EQ(ColorObjectPath("", ColorObjectType::Profile).Segments().back(), "Profiles");
  EXPECT_EQ(ColorObjectTypeToNodeType(ColorObjectType::Screen), "Calibration:Screen");
}

TEST(CloudNames, WriteAndReadDates) {
  // The last case lies before 1970: -1 ms has to round down to second -1 with 999 ms left, where
  // plain integer division would give second 0 and a remainder of -1.
  struct {
    std::int64_t milliseconds;
    const char* text;
  } cases[] = {{0, "1970-01-01T00:00:00.000Z"},
               {1250, "1970-01-01T00:00:01.250Z"},
               {1709208000007, "2024-02-29T12:00:00.007Z"},
               {-1, "1969-12-31T23:59:59.999Z"}};
  for (const auto& [milliseconds, text] : cases) {
    EXPECT_EQ(FormatIsoDateTime(milliseconds), text);
    EXPECT_EQ(ParseIsoDateTime(text), milliseconds);
  }
  EXPECT_EQ(ParseIsoDateTime("1970-01-01T00:00:01Z"), 1000);
  // A point without digits after it counts as no fraction.
  EXPECT_EQ(ParseIsoDateTime("1970-01-01T00:00:01.Z"), 1000);
  // Unreadable text gives 0, which is also the value of the first moment of 1970, so a caller
  // cannot tell the two apart.
  for (const char* text : {"", "1970-01-01", "1970-13-01T00:00:01Z", "1970-01-01 00:00:01Z"})
    EXPECT_EQ(ParseIsoDateTime(text), 0) << text;
}

TEST(CloudNames, OfKindsGoBothWays) {
  EXPECT_EQ(ColTransfTypeToName(ColTransfType::Proof), "Proof");
  EXPECT_EQ(ColTransfTypeToName(static_cast<ColTransfType>(0)), "Unknown");
  EXPECT_EQ(ColTransfTypeFromName("Orlend"), ColTransfType::Orlend);
  EXPECT_EQ(ColTransfTypeFromName("Unknown"), ColTransfType::Unknown);
  EXPECT_EQ(MeasurementConditionFromName("M1"), MeasurementCondition::M1);
  // Letter case matters here, unlike for the illuminants below.
  EXPECT_EQ(MeasurementConditionFromName("m1"), MeasurementCondition::None);
  EXPECT_EQ(MeasurementConditionToName(MeasurementCondition::None), "Unknown");
}

TEST(CloudNames, OfIlluminantsAndEntranceProfilesTakeAnyLetterCase) {
  // The short forms "d65" and "CIE D50" are enough for the cloud name, but the canonical name is
  // given for the full form alone and is empty otherwise.
  struct {
    const char *name, *cloudName, *canonical;
  } illuminants[] = {{"cie illuminant d65", "CIE Illuminant D65", "CIE Illuminant D65"},
                     {"d65", "CIE Illuminant D65", ""},
                     {"CIE D50", "CIE Illuminant D50", ""},
                     {"D93", "Unknown", ""}};
  for (const auto& [name, cloudName, canonical] : illuminants) {
    EXPECT_EQ(IlluminantToCloudName(name), cloudName);
    EXPECT_EQ(CanonicalIlluminantName(name), canonical);
  }
  EXPECT_EQ(EmptyIfUnknown("UNKNOWN"), "");
  EXPECT_EQ(NameOrUnknown(""), "Unknown");

  using Split = std::pair<std::string, std::string>;
  EXPECT_EQ(SplitEntranceProfile("Lab"), Split("lab", ""));
  EXPECT_EQ(SplitEntranceProfile("Press.icc"), Split("profile", "Press.icc"));
  // With the kind "lab", in whatever case, the profile name is ignored.
  EXPECT_EQ(JoinEntranceProfile("LAB", "Press.icc"), "lab");
  EXPECT_EQ(JoinEntranceProfile("profile", "Press.icc"), "Press.icc");
}
