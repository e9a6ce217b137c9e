// Colours through ICC profiles, one by one and through a whole process, against Little CMS asked directly and
// on all threads against one; then ink amounts for Lab colours.
//
// Prints a line for each case: its name, millions of colours a second of the engine and of the peer, their
// ratio.

#include <lcms2.h>

#include <iostream>
#include <random>
#include <string>

#include "clusters.h"
#include "measure.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "platform/parallel/parallel_for.h"
#include "process/tproc_iccdev.h"
#include "support/library_tree.h"
#include "tqor/process.h"

namespace {

constexpr int kColours = 1'000'000;

using Values = std::vector<double>;
using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
using Transform = std::unique_ptr<void, decltype(&cmsDeleteTransform)>;

TICCDeviceProf ReadProfile(const std::string& path, const char* package) {
  const TICCDeviceProf profile{fs::path(path)};
  if (profile.GetError() != 0) {
    std::cerr << "The profile " << path << " is missing. It comes with the Debian package " << package
              << ".\n";
    std::exit(1);
  }
  return profile;
}

// Converts colours first to end of an array, one by one as a process does.
class Engine {
 public:
  Engine(const TICCDeviceProf& profile, TICCMethodContext::Direction direction)
      : method_(profile.GetMethod({direction, INTENT_ABSOLUTE_COLORIMETRIC})),
        inputs_(direction == TICCMethodContext::ToXYZ ? profile.GetNrInks() : 3),
        outputs_(direction == TICCMethodContext::ToXYZ ? 3 : profile.GetNrInks()) {}

  void Convert(const Values& in, Values& out, int first, int end) const {
    for (int i = first; i < end; ++i)
      method_->Convert(std::span(in).subspan(i * inputs_, inputs_),
                       std::span(out).subspan(i * outputs_, outputs_));
  }

 private:
  std::shared_ptr<const TICCDeviceMethod> method_;
  int inputs_, outputs_;
};

// The same conversions by Little CMS, from and to its own numbers.
class Peer {
 public:
  enum class Colour { XYZ, Lab };

  Peer(const TICCDeviceProf& profile, TICCMethodContext::Direction direction, Colour colour = Colour::XYZ)
      : inks_(profile.GetNrInks()), toXYZ_(direction == TICCMethodContext::ToXYZ) {
    const std::string& bytes = profile.GetProfile();
    const Profile device(cmsOpenProfileFromMem(bytes.data(), bytes.size()), cmsCloseProfile);
    const Profile space(colour == Colour::XYZ ? cmsCreateXYZProfile() : cmsCreateLab2Profile(nullptr),
                        cmsCloseProfile);
    const cmsUInt32Number format = inks_ == 3 ? TYPE_RGB_DBL : TYPE_CMYK_DBL,
                          colourFormat = colour == Colour::XYZ ? TYPE_XYZ_DBL : TYPE_Lab_DBL;
    transform_.reset(toXYZ_ ? cmsCreateTransform(device.get(), format, space.get(), colourFormat,
                                                 INTENT_ABSOLUTE_COLORIMETRIC, 0)
                            : cmsCreateTransform(space.get(), colourFormat, device.get(), format,
                                                 INTENT_ABSOLUTE_COLORIMETRIC, 0));
  }

  void Convert(const Values& in, Values& out) const {
    const int inputs = toXYZ_ ? inks_ : 3, outputs = toXYZ_ ? 3 : inks_;
    for (int i = 0; i < kColours; ++i)
      cmsDoTransform(transform_.get(), &in[i * inputs], &out[i * outputs], 1);
  }

 private:
  int inks_;
  bool toXYZ_;
  Transform transform_{nullptr, cmsDeleteTransform};
};

Values RandomDevice(int inks) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  Values device(kColours * inks);
  for (double& value : device) value = anyValue(random);
  return device;
}

Values AsPeerHasThem(Values device, int inks) {
  if (inks == 4)
    for (double& value : device) value = 100 * (1 - value);
  return device;
}

void Measure(const Comparison& comparison, const std::string& name, const TICCDeviceProf& profile) {
  const Values device = RandomDevice(profile.GetNrInks());
  Values xyz(kColours * 3);
  Engine(profile, TICCMethodContext::ToXYZ).Convert(device, xyz, 0, kColours);

  for (const auto direction : {TICCMethodContext::ToXYZ, TICCMethodContext::FromXYZ}) {
    const bool toXYZ = direction == TICCMethodContext::ToXYZ;
    const Engine engine(profile, direction);
    const Peer peer(profile, direction);
    const Values& in = toXYZ ? device : xyz;
    Values peerIn = toXYZ ? AsPeerHasThem(in, profile.GetNrInks()) : in;
    Values out((toXYZ ? xyz : device).size()), peerOut = out;
    if (!toXYZ)
      for (double& value : peerIn) value /= 100;

    const std::string direct = toXYZ ? name + " to XYZ" : "XYZ to " + name;
    const auto onOneThread = [&] { engine.Convert(in, out, 0, kColours); };
    comparison.Run((direct + ", one thread").c_str(), kColours, onOneThread,
                   [&] { peer.Convert(peerIn, peerOut); });
    const auto part = [&](std::int32_t first, std::int32_t end) {
      engine.Convert(in, out, first, end);
      return 0;
    };
    comparison.Run((direct + ", all threads, against one").c_str(), kColours,
                   [&] { TQor::ParallelFor(part, kColours, 1000); }, onOneThread);
  }
}

struct OneThreadProcess : TProcICCDev {
  using TProcICCDev::TProcICCDev;
  bool SupportsParallelConversion() const override { return false; }
};

// Lab of a whole process, as hosts ask for it.
void MeasureProcess(const Comparison& comparison, const std::string& name, const TICCDeviceProf& profile) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto process = std::make_shared<TProcICCDev>(library->Get(), profile.GetProfile());
  const auto oneThread = std::make_shared<OneThreadProcess>(library->Get(), profile.GetProfile());
  const Peer peer(profile, TICCMethodContext::ToXYZ, Peer::Colour::Lab);

  const Values device = RandomDevice(profile.GetNrInks()),
               peerIn = AsPeerHasThem(device, profile.GetNrInks());
  Values lab(kColours * 3), labOnOneThread = lab, peerLab = lab;
  const auto onOneThread = [&] { oneThread->ToLab(device, labOnOneThread, {}); };
  comparison.Run((name + " process to Lab, one thread").c_str(), kColours, onOneThread,
                 [&] { peer.Convert(peerIn, peerLab); });
  comparison.Run((name + " process to Lab, all threads, against one").c_str(), kColours,
                 [&] { process->ToLab(device, lab, {}); }, onOneThread);
  comparison.Run((name + " process to Lab, all threads, by a host, against one").c_str(), kColours,
                 [&] { TQor_ProcToLAB(process, false, device.data(), lab.data(), nullptr, kColours); },
                 onOneThread);
  if (lab != labOnOneThread) {
    std::cerr << "Other colours on all threads than on one.\n";
    std::exit(1);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  const auto cmyk = ReadProfile("/usr/share/color/icc/ghostscript/default_cmyk.icc", "libgs-common");
  Measure(comparison, "CMYK", cmyk);
  MeasureProcess(comparison, "CMYK", cmyk);
  Measure(comparison, "sRGB", ReadProfile("/usr/share/color/icc/sRGB.icc", "icc-profiles-free"));
  CompareClusters(comparison);
}
