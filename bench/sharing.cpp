// Publishes the changes of a profile of 19 MB, against the transport of the same bytes and properties alone.
//
// Prints a line: the name, millions of bytes a second of both, their ratio; then how much memory a
// publication takes at most, as a multiple of the profile.

#include <lcms2.h>

#include <boost/filesystem/operations.hpp>
#include <string>

#include "cloud/credentials.h"
#include "exchange/shared_object.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "memory.h"
#include "platform/cloud/content.h"
#include "process/tprocfac.h"
#include "support/cloud.h"
#include "support/sample_library.h"
#include "tqor/cloud_objects.h"

namespace {

constexpr std::size_t kMegabyte = 1'000'000, kSize = 19 * kMegabyte;

// The sample press with a long note.
void WriteLargeProfile(const fs::path& file) {
  const cmsHPROFILE profile =
      cmsOpenProfileFromFile((SampleLibrary() / "r/icc/ISOCoated_v2_eci.icc").c_str(), "r");
  const std::string note = std::string("text\0\0\0\0", 8) + std::string(kSize - 9, 'x') + std::string(1, 0);
  Require(cmsWriteRawTag(profile, static_cast<cmsTagSignature>(0x6e6f7465), note.data(),
                         static_cast<cmsUInt32Number>(note.size())),
          "No note.");
  Require(cmsSaveProfileToFile(profile, file.c_str()), "No profile.");
  cmsCloseProfile(profile);
}

}  // namespace

int main(int argc, char** argv) {
  CloudRepository cloud;
  const auto& author = cloud.northPeople[Cloud::Role::Users];
  const SampleCopy sample;
  const auto opened = TQor_Init(sample.root.string());
  opened->Get()->SetSessionCredentials(TVanuCloudCredentials(cloud.Domain(), author.token));
  TProcFac& profiles = *opened->Get()->GetProcFac();

  const fs::path file = sample.root / "large.icc";
  WriteLargeProfile(file);
  Require(profiles.ImportICCProfile(file, "Large.icc") != nullptr, "The profile was not taken.");
  const auto find = [&] {
    return TQor::Cloud::GetSharedObject(*opened->Get(), TQor::Cloud::ColorObjectType::Profile, "Large.icc");
  };
  const auto [result, message] = find()->Publish(cloud.north, {});
  Require(result == TQor::Cloud::PublishResult::Success, message.c_str());
  const auto publish = [&] {
    profiles.FindProc("Large.icc")->GetCloudState().MarkChanged();
    const auto outcome = find()->PublishChanges({});
    Require(outcome.first == TQor::Cloud::PublishChangesResult::Success, outcome.second.c_str());
  };

  const auto repository = cloud.As(author).GetRepoAPI(cloud.north.repositoryId);
  const Cloud::Path path = Cloud::CalibrationRoot() / "Profiles" / "bare";
  Require((*repository.AddNode(path, Cloud::Node("Color:Profile")))().get().status() == 200, "No node.");
  const std::string bytes(kSize, 'x');
  const auto transport = [&] {
    const auto address = (*repository.PostContent(path, "content"))().get();
    const auto sent = Cloud::uploadContentStreamToS3Server(bytes, address.result());
    std::vector<Cloud::Request> requests{repository.PostContentStatus(path, sent.text, sent.size)};
    for (int i = 0; i < 13; ++i)
      requests.push_back(repository.SetProperty(path, {"p" + std::to_string(i), i}));
    Require((*repository.Bulk(Cloud::BulkMode::AllOrNothing, requests))().get().status() == 200, "Not sent.");
  };
  Comparison(argc, argv).Run("a profile of 19 MB, its transport", kSize, publish, transport);

  std::printf("memory\t%.2f\n", PeakOf(publish) * (1 << 20) / kSize);
}
