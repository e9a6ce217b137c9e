#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "cloud/queries.h"
#include "cloud/tcloudapi.h"
#include "ink/book/events.h"
#include "ink/book/ink_nodes.h"
#include "ink/book/inkdefinition.h"
#include "ink/tink.h"
#include "tqor/inkinfo.h"

// Only source files include this: the documents of a book are JSON.
namespace TQor {

// An ink of a shared book.
struct CloudInkInfo {
  InkInfo ink;
  std::string cloudAccount;  // its identifier

  bool operator==(const CloudInkInfo&) const = default;
  bool operator<(const CloudInkInfo& other) const {
    return ink == other.ink ? cloudAccount < other.cloudAccount : ink < other.ink;
  }
};

inline constexpr const char* kBookDocuments = "documents";  // see TInkBookJson::GetDocuments

// A client for ink books, whose inks are nodes of their own. As TCloudAPI, it is made for one operation, and
// no lock is held around it.
class TInkBookCloudAPI {
 public:
  using Key = TCloudAPI::Key;
  using Record = std::shared_ptr<const TCloudColorObjectMetaData>;

  explicit TInkBookCloudAPI(const TLibrary& library) : client_(library) {}
  explicit TInkBookCloudAPI(TCloudAPI client) : client_(std::move(client)) {}

  // ---- whole books: tinkbookcloudapi.cpp ----
  // As TCloudAPI::DownloadColorObject, with the documents of the book as the property kBookDocuments.
  Cloud::TDownloaded DownloadInkBook(const Key& key, const Cloud::Progress& progress,
                                     const Record& local = {}) const;

  // ---- changes of a book: tinkbookcloudapi_events.cpp ----
  // Stores what is left to do when the program ends now: these events, and the record of the copy. Called
  // before the first request and after each step. False ends the publication.
  using KeepChanges = std::function<bool(std::vector<InkBook::TEvent> unpublished, const Record& metaData)>;
  // `local` is the record of the copy that was changed. An event that fails leaves the later ones of its ink
  // for another time, too.
  std::pair<Cloud::PublishChangesResult, std::string> PublishInkBookEvents(
      const Key& key, const std::vector<InkBook::TEvent>& events, const Record& local,
      const KeepChanges& keep, const Cloud::Progress& progress) const;

  // ---- single inks: tinkbookcloudapi_inks.cpp ----
  // By master, the inks that depend on one of these and are printed in that way; and the status. 400: nothing
  // was asked for.
  using DependentStandards = std::map<CloudInkInfo, std::vector<CloudInkInfo>>;
  std::pair<DependentStandards, int> GetDependentStandards(const std::string& accountId,
                                                           const std::vector<CloudInkInfo>& masters,
                                                           const Cloud::PrintingParameters& parameters) const;
  // In all accounts that the user may read.
  std::pair<DependentStandards, int> GetDependentStandardsPerOrganization(
      const std::vector<CloudInkInfo>& masters, const Cloud::PrintingParameters& parameters) const;

  struct InkColorData {
    int code = 0;  // 1: the search failed; 3: no such ink; 4: its definition is unknown
    std::string message{};
    std::string name{}, measurementCondition{};
    std::array<double, 3> solidLab{};
    std::optional<Spectrum> solidSpectrum{};
    InkDefinition definition = InkDefinition::None;  // tells on which grounds the tints were measured
    std::vector<TRealInk::Tint> tints{};
  };
  InkColorData GetInkColorData(const std::string& accountId, const std::string& bookId,
                               const std::string& inkId) const;

  struct InkOfBook {
    std::string name, guiName;
    std::vector<double> solidSRgb, solidLabD50;
    std::string colorKind;  // "lab", "spec" or "rgb"
    InkStandard standard;
    std::int64_t date;  // milliseconds since 1970
    std::string measurementCondition, inkDefinition;
  };
  struct InksOfBook {
    std::map<std::string, InkOfBook> inks{};  // by node; none after a failure
    std::string message{};
    int status = 200;
  };
  InksOfBook GetInksOfBook(const std::string& accountId, const std::string& bookId) const;

 private:
  class EventPublication;
  Cloud::TDownloaded ReadInks(const Key& key, Cloud::TColorObjectDownloadData& data,
                              const Cloud::Progress& progress) const;

  TCloudAPI client_;
};

}  // namespace TQor
