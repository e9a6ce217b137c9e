#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "library/tlibrary.h"
#include "library/tqorobj.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "strategy/job/referenced_inks.h"
#include "strategy/tcoltransf.h"
#include "tqor/inkset.h"
#include "tqor/strategy.h"

struct StrategyFile;
namespace TQor {
struct ColTransfImportInfo;
}  // namespace TQor

// The conversion tables of an ink book for one ink set, both lists in the same order.
struct ConversionTableNames {
  std::vector<std::string> names{}, guiNames{};
};

// The colour strategies of a library, by name in any letter case.
//
// A strategy asked for by name is shared with all who ask for it; a copy is its holder's own until it is
// saved. Questions are answered from the files, and nobody looks into what a host works with. Any thread may
// ask. Functions that answer an int answer 0 when done and -1 when not.
class TColTransfFac : public TQorObj {
 public:
  using Strategy = std::shared_ptr<TColTransf>;

  // Lists the files; each is read when somebody asks for what it holds.
  explicit TColTransfFac(std::shared_ptr<TLibrary> library);
  ~TColTransfFac() override;

  // ---- the stored strategies: tcoltransf_fac.cpp ----
  // Whether another program changed something, and taking that over. Whoever holds a strategy that was
  // changed goes on with it; who asks for the name gets the new one.
  bool HasChanged() const;
  void Synchronize();
  // The same for a single one whose inks have new names.
  void ReadAgain(const std::string& name);

  enum class Share { own, copy };
  // Null for an unknown one. A copy is as the file is, under a new name.
  Strategy GetColTransf(std::string_view name, Share share = Share::own,
                        ReportMissing report = ReportMissing::no);
  // As another kind; null, with a message, when that fails.
  Strategy NewConvertType(std::string_view name, TQor::ColTransfType type, std::string_view newName,
                          const TQor::ColTransfConversionParameters& parameters);
  bool Exists(std::string_view name) const;
  std::optional<std::string> FindName(std::string_view name) const;  // of a stored one, as it is listed

  // ---- saving and removing: tcoltransf_fac_store.cpp ----
  enum class Existing {
    keep,
    replace,
    update  // replaces it; what makes no difference to its content is no edit of a shared one
  };
  // Under its own name, unless another one is given: then the file is a copy. Whoever holds the strategy that
  // had the name goes on with it as it is; who asks for the name gets the new one. The strategy tells why it
  // was not saved.
  int SaveColTransf(const Strategy& strategy, std::string_view name, Existing existing,
                    std::string_view area = "w", const TProcLink::Progress& progress = {});
  // The file of a strategy as it came. False, with nothing changed, when it holds none of that type.
  bool StoreText(const std::string& name, TQor::ColTransfType type, const std::string& text);
  // With its file and its cached device link. -1 when somebody holds it.
  int DeleteColTransf(std::string_view name);
  bool IsWriteProtected(std::string_view name) const;

  // ---- asking: tcoltransf_fac_queries.cpp; names in alphabetical order ----
  // For an unknown strategy the value in brackets.
  TQor::ColTransfType GetType(std::string_view name) const;           // (Unknown)
  std::int64_t GetLastModificationDate(std::string_view name) const;  // (-1)
  int GetRequiredEngineVersion(std::string_view name) const;          // (-1)
  std::string GetContentHash(std::string_view name) const;            // (empty)
  // Whether an unchanged copy from a repository depends on other objects here than where it was published: by
  // what is recorded, or by the objects themselves. With a message for an unknown one.
  enum class LookAt { record, objects };
  bool StrategyHasIntegrityIssues(std::string_view name, LookAt what) const;  // (false)

  // Empty fields match everything.
  struct Criteria {
    int inks = 0;               // of the destination
    bool countsMcInks = false;  // with those that converted colours leave free
    std::string source{}, destination{};
    int engineVersion = 0;
    TQor::ColTransfType type{};  // 0: any
    TQor::InkSet inkSet = TQor::InkSet::Unknown;
  };
  enum class IntegrityIssues { ignored, excluded };
  std::vector<std::string> List(const Criteria& criteria,
                                IntegrityIssues issues = IntegrityIssues::ignored) const;
  // The next one that matches; null after the last. The name lasts as long as the store.
  const std::string* Scan(bool restart, const Criteria& criteria);
  // Also those with errors.
  std::vector<std::string> ListAll(TQor::ColTransfType type = {},
                                   IntegrityIssues issues = IntegrityIssues::ignored) const;
  std::vector<std::string> ListAllWithIntegrityIssues(TQor::ColTransfType type = {}) const;

  // What an archive of a strategy holds, and what of it the library has: strategy_import_info.cpp
  // Unknown, or null with a message, for what is none, or not of the kind expected; Unknown expects any.
  static TQor::ColTransfType GetImportType(const fs::path& archive);
  std::shared_ptr<TQor::ColTransfImportInfo> GetImportInfo(const fs::path& archive,
                                                           TQor::ColTransfType expected) const;

  // Those that use a resource.
  std::vector<std::string> ListForProfile(std::string_view process) const;
  std::vector<std::string> ListForDstProcess(std::string_view process) const;
  std::vector<std::string> ListForPL(std::string_view product, std::string_view link) const;
  std::vector<std::string> ListWithOwnPL(std::string_view product, std::string_view link) const;
  std::vector<std::string> ListForGCRPar(std::string_view set) const;
  std::vector<std::string> ListForPreset(std::string_view ofBlack) const;  // and no other set of that name
  std::vector<std::string> ListForDGC(std::string_view curve) const;       // with its ".dgc"
  std::vector<std::string> ListForProcLinkRefinementFile(std::string_view refinement) const;
  std::vector<std::string> ListForInk(const TQor::InkInfo& ink, WithProcessInks processInks) const;
  std::vector<std::string> ListForInkBook(std::string_view book, WithProcessInks processInks) const;
  // By the name of this one ink, in whatever setting.
  std::vector<std::string> ListNamingInk(const TQor::InkInfo& ink) const;

  // Of a special ink book; whoever holds them keeps them.
  std::shared_ptr<const ConversionTableNames> CollectConversionTableNames(std::string_view book,
                                                                          TQor::InkSet inkSet) const;

 private:
  // Left over from a copy that was cut off: no strategy has that name.
  static constexpr std::string_view kTemporary = "_tmp_";

  struct File {
    fs::path path;
    std::optional<FileState> state;
    bool isWriteProtected;

    bool operator==(const File&) const = default;
  };
  using Files = std::map<std::string, File, LessCi>;
  // What a file holds, for questions alone.
  struct Stored {
    Strategy strategy;  // null when the engine cannot read it
    int requiredVersion;
  };

  // Other programs watch this file, which every change of the folders renews.
  fs::path GetMarker() const;
  void RenewMarker();
  Files FindFiles() const;
  std::optional<File> FindFile(std::string_view name) const;
  // After a change of the file of that name.
  void Relist(const std::string& name);
  std::vector<std::string> Without(IntegrityIssues issues, std::vector<std::string> names) const;

  // Null for a file that is missing or of a later engine.
  Strategy Make(const std::string& name, const std::optional<StrategyFile>& file) const;
  void Read(const std::vector<std::string>& names) const;
  const Stored* FindStored(std::string_view name) const;  // null for an unknown one
  Strategy FindCopy(std::string_view name) const;
  std::vector<Strategy> GetStored() const;
  std::vector<std::string> Select(const std::function<bool(TColTransf&)>& fits) const;

  // All under the lock of loading.
  Files files_;
  mutable std::map<std::string, Stored, LessCi> stored_;  // those that were read
  std::map<std::string, Strategy, LessCi> shared_;        // those in the hands of hosts
  std::map<std::string, std::weak_ptr<TColTransf>, LessCi> copies_;
  std::optional<FileState> marker_;  // as it was when the files were listed
  InkNameRecords inkNames_;          // the same
  std::size_t scanned_ = 0;
  std::set<std::string> scannedNames_;
};
