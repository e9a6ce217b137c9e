// Publishes the changes of a profile of 19 MB, against the transport of the same bytes and properties alone;
// how much memory that takes at most, as a multiple of the profile; then the way to another library and a
// list of 10,000 objects through a server, against a folder.
//
// Prints a line for each comparison: the name, millions of bytes or objects a second of both, their ratio.

#include <lcms2.h>

#include <boost/filesystem/operations.hpp>
#include <memory>
#include <string>
#include <utility>
#include <vector>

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

// Decimal megabytes, not 1 << 20 bytes.
constexpr std::size_t kMegabyte = 1'000'000, kSize = 19 * kMegabyte;

// The sample press with a long note.
void WriteLargeProfile(const fs::path& file) {
  const cmsHPROFILE profile =
      cmsOpenProfileFromFile((SampleLibrary() / "r/icc/ISOCoated_v2_eci.icc").c_str(), "r");
  // The length 8 is given because the zeros would otherwise end the text. With 8 bytes in front
  // and a closing zero, the tag has 8 + (kSize - 9) + 1 = kSize bytes.
  const std::string note = std::string("text\0\0\0\0", 8) + std::string(kSize - 9, 'x') + std::string(1, 0);
  Require(cmsWriteRawTag(profile, static_cast<cmsTagSignature>(0x6e6f7465), note.data(),
                         static_cast<cmsUInt32Number>(note.size())),
          "No note.");
  // Goes to a new file; the sample was opened for reading and stays as it is.
  Require(cmsSaveProfileToFile(profile, file.c_str()), "No profile.");
  cmsCloseProfile(profile);
}

using namespace TQor::Cloud;

constexpr const char* kName = "Large.icc";

// A library that works together with others.
class Site {
 public:
  Site() { Require(library_ != nullptr, "No library."); }

  // May be called again to send the same library to another domain, as main does between
  // comparisons.
  void SignIn(const std::string& domain, const std::string& token) const {
    library_->Get()->SetSessionCredentials(TVanuCloudCredentials(domain, token));
  }
  void Import() const {
    const fs::path file = tree_.root / "large.icc";
    WriteLargeProfile(file);
    Require(library_->Get()->GetProcFac()->ImportICCProfile(file, kName) != nullptr, "It was not taken.");
  }
  void Publish(const Cloud::UbaInfo& account) const {
    const auto [result, message] = Find()->Publish(account, {});
    Require(result == PublishResult::Success, message);
  }
  void PublishChanges() const {
    // Nothing else alters the profile between runs, so it is marked as changed before its changes
    // are published.
    library_->Get()->GetProcFac()->FindProc(kName)->GetCloudState().MarkChanged();
    const auto [result, message] = Find()->PublishChanges({});
    Require(result == PublishChangesResult::Success, message);
  }
  // Comes before FetchChanges: it brings the profile to a library that hasn't imported it.
  void Fetch(const Cloud::UbaInfo& account) const {
    const auto [result, message] = Find()->Download(account, {}, {});
    Require(result == DownloadResult::Success, message);
  }
  void FetchChanges() const {
    const auto [result, message] = Find()->DownloadChanges({}, {});
    Require(result == DownloadResult::Success, message);
  }
  void List(const Cloud::UbaInfo& account, std::size_t expected) const {
    const auto [objects, status] =
        TQor::TCloudAPI(*library_->Get()).ListAllColorObjects(account.accountId, ColorObjectType::Profile);
    // Asks for at least so many, since the repository holds more than the objects of Fill, such as
    // the bare node of main.
    Require(status == 200 && objects.size() >= expected, "They are not all there.");
  }

 private:
  std::shared_ptr<SharedObject> Find() const {
    return FindSharedObjectAsStored(*library_->Get(), ColorObjectType::Profile, kName);
  }

  // Stands before library_, which opens the folder of this copy. Each site has its own copy, so
  // two sites don't share files.
  const SampleCopy tree_;
  const std::shared_ptr<TQorLibrary> library_ = TQor_Init(tree_.root.string());
};

// As many objects as a large repository has.
constexpr std::size_t kObjects = 10'000;

// Adds the nodes in one call. The numbers in their names keep them distinct.
void Fill(const Cloud::RepoAPI& repository) {
  std::vector<std::pair<std::string, Cloud::Node>> nodes;
  for (std::size_t i = 0; i < kObjects; ++i) {
    const std::string name = "press " + std::to_string(i);
    nodes.emplace_back(name,
                       Cloud::Node({{"ownedBy", "User"},
                                    {"caseSensitiveName", name},
                                    {"descriptiveName", name},
                                    {"contentCreationInfo.lastModifiedDate", "2024-03-01T12:00:00.000Z"},
                                    {"versionNumber", 26100}},
                                   "Color:Profile"));
  }
  const auto add = repository.AddNodes(Cloud::CalibrationRoot() / "Profiles", nodes);
  Require((*add)().status() == 200, "No objects.");
}

}  // namespace

// The order matters: a site signs in, imports and publishes before another can fetch, and changes
// can be exchanged only after that. The large list is filled last, so the earlier comparisons run
// without its objects.
int main(int argc, char** argv) {
  CloudRepository cloud;
  const auto& author = cloud.northPeople[Cloud::Role::Users];
  const Comparison comparison(argc, argv);
  const Site here, there;
  for (const Site* const site : {&here, &there}) site->SignIn(cloud.Domain(), author.token);
  here.Import();
  here.Publish(cloud.north);
  there.Fetch(cloud.north);

  const auto repository = cloud.As(author).GetRepoAPI(cloud.north.repositoryId);
  const Cloud::Path path = Cloud::CalibrationRoot() / "Profiles" / "bare";
  // Content is posted to an existing node, so this one is made once, outside the timed work.
  Require((*repository.AddNode(path, Cloud::Node("Color:Profile")))().status() == 200, "No node.");
  const std::string bytes(kSize, 'x');
  // Sends as many bytes as the profile has, without the library: it gets an address, uploads
  // there, then reports the content and sets 13 properties in one bulk of 14 requests that succeed
  // or fail together.
  const auto transport = [&] {
    const auto address = (*repository.PostContent(path, "content"))();
    const auto sent = Cloud::UploadContent(bytes, address.result());
    std::vector<Cloud::Request> requests{repository.PostContentStatus(path, sent.text, sent.size)};
    for (int i = 0; i < 13; ++i)
      requests.push_back(repository.SetProperty(path, {"p" + std::to_string(i), i}));
    Require((*repository.Bulk(Cloud::BulkMode::AllOrNothing, requests))().status() == 200, "Not sent.");
  };
  const auto publish = [&] { here.PublishChanges(); };
  comparison.Run("a profile of 19 MB, its transport", kSize, publish, transport);
  // The factor turns mebibytes into bytes: a peak of 38 gives 38 * 1048576 / 19000000, printed as
  // 2.10.
  std::printf("memory\t%.2f\n", PeakOf(publish) * (1 << 20) / kSize);

  // Serves the folder that the other side of the comparison uses directly, so both reach the same
  // objects.
  const RepositoryServer server(cloud.Folder(), cloud.Folder());
  const auto through = [&](const std::string& domain, auto work) {
    // `domain` and `work` are copied because they are parameters, gone by the time the returned
    // function runs; the sites and the author outlive it. Signing in is repeated in each run, as
    // both ways use the same two sites, and thus counts on both sides.
    return [&, domain, work] {
      for (const Site* const site : {&here, &there}) site->SignIn(domain, author.token);
      work();
    };
  };
  const auto exchange = [&] {
    // Publishes first, so that the other site has a change to fetch.
    here.PublishChanges();
    there.FetchChanges();
  };
  comparison.Run("there and back through a server, a folder", kSize, through(server.Domain(), exchange),
                 through(cloud.Folder(), exchange));
  Fill(repository);
  const auto list = [&] { here.List(cloud.north, kObjects); };
  comparison.Run("a list of 10,000 through a server, a folder", kObjects, through(server.Domain(), list),
                 through(cloud.Folder(), list));
}
