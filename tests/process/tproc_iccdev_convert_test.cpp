#include <cmath>
#include <random>
#include <thread>

#include "library/tlibrary.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "support/profiles.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using TQor::RenderingIntent;
using Colour = std::array<double, 3>;

constexpr int kColours = 10'000;

const std::string kPress = "ghostscript/default_cmyk.icc", kDisplay = "sRGB.icc";

std::shared_ptr<TLibrary> GetLibrary() {
  static const auto library = TQor_Init(SampleLibrary().string());
  return library->Get();
}

std::shared_ptr<TProcICCDev> Make(const std::string& profile) {
  return std::make_shared<TProcICCDev>(GetLibrary(), ReadProfile(profile));
}

std::vector<double> RandomDevice(int inks) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> device(kColours * inks);
  for (double& value : device) value = anyValue(random);
  return device;
}

double Difference(const double* a, const double* b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

class IccConversion : public InstalledProfiles {};

// Lab by Little CMS alone, asked with its own numbers.
std::vector<double> PeerLab(const std::string& name, int inks, std::vector<double> device, int intent) {
  const auto profile = Open(ReadProfile(name));
  const Profile lab(cmsCreateLab2Profile(nullptr));
  if (inks == 4)
    for (double& value : device) value = 100 * (1 - value);
  const cmsHTRANSFORM transform = cmsCreateTransform(profile.get(), inks == 4 ? TYPE_CMYK_DBL : TYPE_RGB_DBL,
                                                     lab.get(), TYPE_Lab_DBL, intent, 0);
  std::vector<double> result(device.size() / inks * 3);
  cmsDoTransform(transform, device.data(), result.data(), device.size() / inks);
  cmsDeleteTransform(transform);
  return result;
}

TEST_F(IccConversion, AgreesWithLittleCmsByEveryIntent) {
  for (const std::string& name : {kPress, kDisplay}) {
    const auto proc = Make(name);
    const auto device = RandomDevice(proc->GetNrInks());
    std::vector<double> lab(3 * kColours);
    for (int intent = 0; intent < 4; ++intent) {
      ASSERT_EQ(proc->ToLab(device, lab, {.intent = RenderingIntent{intent + 2}}), 0);
      const auto expected = PeerLab(name, proc->GetNrInks(), device, intent);
      double worst = 0;
      for (int i = 0; i < 3 * kColours; i += 3) worst = std::max(worst, Difference(&lab[i], &expected[i]));
      EXPECT_LT(worst, 0.1) << name << ", intent " << intent;
    }
  }
}

TEST_F(IccConversion, MayBeginOnManyThreadsAtOnce) {
  const fs::path file = ProfilePath(kPress);
  ProcHeader header = MakeProcHeader(TICCDeviceProf(file));
  header.name = header.fileName = file.filename().native();
  header.sourcePath = file.parent_path();
  const auto device = RandomDevice(4);
  const auto convert = [&](TProc& proc) {
    std::vector<double> lab(3 * kColours), back(4 * kColours), quality(kColours);
    EXPECT_EQ(proc.ToLab(device, lab, {.intent = RenderingIntent::Relative}), 0);
    EXPECT_EQ(proc.FromLab(lab, back, quality, RenderingIntent::Relative, {}), 0);
    for (const auto& more : {back, quality}) lab.insert(lab.end(), more.begin(), more.end());
    return lab;
  };
  const auto first = std::make_shared<TProcICCDev>(GetLibrary(), header);
  first->SetAdaptWhite(true);
  const auto expected = convert(*first);
  const auto fresh = std::make_shared<TProcICCDev>(GetLibrary(), header);
  fresh->SetAdaptWhite(true);
  std::array<std::vector<double>, 8> results;
  std::vector<std::thread> threads;
  for (auto& result : results) threads.emplace_back([&] { result = convert(*fresh); });
  for (auto& thread : threads) thread.join();
  for (const auto& result : results) EXPECT_EQ(result, expected);
}

TEST_F(IccConversion, FindsTheInksOfPrintedColours) {
  for (const char* const name : {"ISOCoated_v2_eci.icc", "srgb.icc"}) {
    const auto proc = GetLibrary()->GetProcFac()->MakeProc(name);
    const auto device = RandomDevice(proc->GetNrInks());
    std::vector<double> lab(3 * kColours), again(lab.size()), back(device.size()), quality(kColours);
    for (const auto intent : {RenderingIntent::Absolute, RenderingIntent::Relative}) {
      ASSERT_EQ(proc->ToLab(device, lab, {.intent = intent}), 0);
      ASSERT_EQ(proc->FromLab(lab, back, quality, intent, {}), 0);
      ASSERT_EQ(proc->ToLab(back, again, {.intent = intent}), 0);
      EXPECT_GT(std::ranges::count_if(quality, [](double value) { return value >= 0; }), 0.95 * kColours)
          << name;
      double sum = 0;
      for (int i = 0; i < 3 * kColours; i += 3) sum += Difference(&lab[i], &again[i]);
      EXPECT_LT(sum / kColours, 1) << name;
    }
  }
}

TEST_F(IccConversion, AdaptsAColouredWhiteWhenAsked) {
  const auto proc = Make(kPress);
  const std::vector<double> paper(4, 1.0), grey(4, 0.8);
  std::array<double, 3> own, white, expected, colour;
  ASSERT_EQ(proc->GetWhiteXYZ(nullptr, nullptr, own), 0);
  GetLibrary()->GetWhiteXYZ(nullptr, nullptr, white);
  ASSERT_GT(Difference(own.data(), white.data()), 5);

  proc->SetAdaptWhite(true);
  const auto copy = std::static_pointer_cast<TProcICCDev>(proc->Copy("copy"));
  for (const auto& adapted : {std::make_shared<TProcICCDev>(*proc), copy}) {
    ASSERT_EQ(adapted->ToXYZOneInit(paper, colour, {}), 0);
    EXPECT_LT(Difference(colour.data(), white.data()), 1e-9);
    ASSERT_EQ(adapted->GetWhiteXYZ(nullptr, nullptr, colour), 0);
    EXPECT_LT(Difference(colour.data(), white.data()), 1e-9) << "the white of relative Labs";
    ASSERT_EQ(adapted->DoToXYZVariant(paper, colour, {}), 0);
    EXPECT_LT(Difference(colour.data(), own.data()), 1e-9);

    std::vector<double> back(4);
    double quality = -1;
    ASSERT_EQ(adapted->ToXYZOneInit(grey, expected, {}), 0);
    ASSERT_EQ(adapted->FromXYZOneInit(expected, back, quality, {}), 0);
    ASSERT_EQ(adapted->ToXYZOneInit(back, colour, {}), 0);
    EXPECT_LT(Difference(colour.data(), expected.data()), 1);
  }
}

TEST_F(IccConversion, DoWithoutTheTablesThatAProfileLacks) {
  const auto without = [](std::initializer_list<cmsTagSignature> tags) {
    const auto profile = Open(ReadProfile(kPress));
    for (const auto tag : tags) cmsWriteTag(profile.get(), tag, nullptr);
    return std::make_shared<TProcICCDev>(GetLibrary(), BytesOf(profile));
  };
  std::vector<double> device(4, 0.5), lab(3);
  TakeMessages();
  EXPECT_EQ(without({cmsSigAToB1Tag})->ToLab(device, lab, {}), 0);
  EXPECT_EQ(
      TakeMessages().back().text,
      "TProcICCDev::CreateToXYZMethod : Cannot get absolute rendering intent method for dev->XYZ method");
  const auto oneWay = without({cmsSigBToA0Tag, cmsSigBToA1Tag, cmsSigBToA2Tag});
  EXPECT_EQ(oneWay->ToLab(device, lab, {}), 0);
  EXPECT_EQ(oneWay->FromLab(lab, device, {}, RenderingIntent::Absolute, {}), -1);
}

}  // namespace
