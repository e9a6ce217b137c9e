/*
 * Test support for exchanging shared library objects between users of one cloud repository. Site
 * opens a library on a directory tree, signs it in with one user's token, and turns a key into
 * calls on the stored shared object. TwoSites sets up two such libraries on separate trees against
 * one repository, so a test can publish from one and download into the other.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "cloud/credentials.h"
#include "curve/tcurvefactory.h"
#include "exchange/shared_object.h"
#include "inklimit/tinklimitfac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/cloud.h"
#include "support/sample_library.h"
#include "tqor/library.h"

// A library of one user of the repository. Several may be open on one tree, as several programs.
class Site {
 public:
  Site(const CloudRepository& cloud, const CloudRepository::Person& user, const fs::path& root)
      : root_(root), credentials_(cloud.Domain(), user.token) {
    Open();
  }
  // Also serves to reopen the tree in mid-test. The reset comes first so that this Site lets go of
  // its old library before TQor_Init runs on the same root. Credentials are set again after each
  // init. References obtained earlier from Library() or Profiles() last only while someone still
  // holds the old handle.
  void Open() {
    handle_.reset();
    handle_ = TQor_Init(root_.string(), {}, nullptr, false, true);
    Library().SetSessionCredentials(credentials_);
  }
  const std::shared_ptr<TQorLibrary>& Handle() const { return handle_; }
  TLibrary& Library() const { return *handle_->Get(); }
  TProcFac& Profiles() const { return *Library().GetProcFac(); }
  TCurveFactory& Curves() const { return *Library().GetCurveFactory(); }
  TInkLimitFac& InkLimits() const { return *Library().GetInkLimitFac(); }

  // ---- what is shared, by type and name ----
  using Key = TQor::Cloud::TColorObjectTypeNameAndUBA;
  using Progress = TQor::Cloud::Progress;
  // Looks the object up anew on each call, by type and name only; the key's accountInfo plays no
  // part here.
  auto Share(const Key& key) const {
    return TQor::Cloud::FindSharedObjectAsStored(Library(), key.type, key.name);
  }
  bool HasLocalChanges(const Key& key) const { return Share(key)->HasLocalChanges(); }
  bool IsUpToDate(const Key& key) const { return Share(key)->IsUpToDate(); }
  void SetEditRights(const Key& key) const { Share(key)->SetHasEditRights(true); }
  auto Publish(const Key& key, const Progress& progress = {}) const {
    return Share(key)->Publish(key.accountInfo, progress);
  }
  auto PublishChanges(const Key& key, const Progress& progress = {}) const {
    return Share(key)->PublishChanges(progress);
  }
  auto Download(const Key& key, const Progress& progress = {},
                const TQor::Cloud::TDownloadOptions& options = {}) const {
    return Share(key)->Download(key.accountInfo, options, progress);
  }
  auto DownloadChanges(const Key& key, const Progress& progress = {},
                       const TQor::Cloud::TDownloadOptions& options = {}) const {
    return Share(key)->DownloadChanges(options, progress);
  }
  // Goes by key and nodeId without a Share lookup first.
  auto Remove(const Key& key, const std::string& nodeId, TQor::Cloud::RemoveMode mode) const {
    return TQor::Cloud::SharedObject::Remove(Library(), key, nodeId, mode);
  }

 private:
  const fs::path root_;
  const TVanuCloudCredentials credentials_;
  std::shared_ptr<TQorLibrary> handle_;
};

// Two users of one repository, each with a sample library of his own.
class TwoSites : public testing::Test {
 protected:
  // Declared first, so it is built before the sites that read it and destroyed after them; the
  // trees likewise outlive their sites.
  CloudRepository cloud;
  // In memory, as much is saved.
  const SampleCopy hereTree{"/dev/shm"}, thereTree{"/dev/shm"};
  Site here{cloud, cloud.northPeople[Cloud::Role::Users], hereTree.root};
  Site there{cloud, cloud.traveller, thereTree.root};
};
