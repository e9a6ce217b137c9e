#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "library/time_stamp.h"
#include "library/tqorobj.h"
#include "strategy/tcoltransf.h"
#include "tqor/inkset.h"

// The conversion tables of an ink book for one ink set, both lists in the same order.
struct ConversionTableNames {
  std::vector<std::string> names{}, guiNames{};
};

// The colour strategies of a library, by name in any letter case.
//
// A strategy asked for by name is shared with all who ask for it; a copy is the caller's own until it is
// saved. Functions that answer an int answer 0 when done and -1 when not.
class TColTransfFac : public TQorObj {
 public:
  using Strategy = std::shared_ptr<TColTransf>;

  explicit TColTransfFac(std::shared_ptr<TLibrary> library);
  ~TColTransfFac() override;

  // ---- the stored strategies: tcoltransf_fac.cpp ----
  int Load();
  // Whether another program changed something, and taking that over.
  bool HasChanged() const;
  // In between the library reads its other stores again.
  void PrepareSynchronize();
  void Synchronize();

  enum class Share { own, copy };
  Strategy GetColTransf(std::string_view name, Share share = Share::own);  // null for an unknown one
  bool Exists(std::string_view name) const { return Find(name) != nullptr; }

  // ---- saving and removing: tcoltransf_fac_store.cpp ----
  enum class Existing { keep, replace };
  // Under its own name, unless another one is given: then the file is a copy. The strategy tells why it was
  // not saved.
  int SaveColTransf(const Strategy& strategy, std::string_view name, Existing existing,
                    std::string_view area = "w", const TProcLink::Progress& progress = {});
  // With its file and its cached device link. -1 when somebody holds it.
  int DeleteColTransf(std::string_view name);
  bool IsWriteProtected(std::string_view name) const;

  // ---- asking: tcoltransf_fac_queries.cpp; names in the order of listing ----
  // For an unknown strategy the value in brackets.
  TQor::ColTransfType GetType(std::string_view name) const;           // (Unknown)
  std::int64_t GetLastModificationDate(std::string_view name) const;  // (-1)
  int GetRequiredEngineVersion(std::string_view name) const;          // (-1)

  // Empty fields match everything.
  struct Criteria {
    int inks = 0;               // of the destination
    bool countsMcInks = false;  // with those that converted colours leave free
    std::string source{}, destination{};
    int engineVersion = 0;
    TQor::ColTransfType type{};  // 0: any
    TQor::InkSet inkSet = TQor::InkSet::Unknown;
  };
  std::vector<std::string> List(const Criteria& criteria) const;
  // The name of the next one that matches; nothing after the last.
  std::optional<std::string> Scan(bool restart, const Criteria& criteria);
  std::vector<std::string> ListAll(TQor::ColTransfType type = {}) const;

  // Those that use a resource.
  std::vector<std::string> ListForProfile(std::string_view process) const;
  std::vector<std::string> ListForDstProcess(std::string_view process) const;
  std::vector<std::string> ListForPL(std::string_view product, std::string_view link) const;
  std::vector<std::string> ListForGCRPar(std::string_view set) const;
  std::vector<std::string> ListForDGC(std::string_view curve) const;  // with its ".dgc"
  std::vector<std::string> ListForProcLinkRefinementFile(std::string_view refinement) const;
  // With the inks of its processes, or without them.
  enum class ProcessInks { counted, ignored };
  std::vector<std::string> ListForInk(const TQor::InkInfo& ink, ProcessInks inks) const;
  std::vector<std::string> ListForInkBook(std::string_view book, ProcessInks inks) const;

  // Of a special ink book; whoever holds them keeps them.
  std::shared_ptr<const ConversionTableNames> CollectConversionTableNames(std::string_view book,
                                                                          TQor::InkSet inkSet);

 private:
  struct Element {
    std::string name;
    Strategy strategy;
    bool isWriteProtected = false;
    mutable int requiredVersion = -1;  // -1: not asked yet
  };
  const Element* Find(std::string_view name) const;
  Element* Find(std::string_view name);
  void ScanFolder(std::string_view area);
  // Strategies that could be read.
  std::vector<std::string> Select(const std::function<bool(TColTransf&)>& fits) const;

  std::vector<Element> elements_;
  std::size_t scanned_ = 0;
  std::optional<TTimeStamp> changes_;  // a file that every change of the folder touches
  std::map<std::pair<std::string, TQor::InkSet>, std::shared_ptr<const ConversionTableNames>> tables_;
};
