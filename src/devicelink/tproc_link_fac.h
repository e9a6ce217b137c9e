#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/tproc_link.h"
#include "library/tlibrary.h"
#include "library/tqorobj.h"
#include "platform/parallel/forks.h"
#include "tqor/tqor_db.h"

struct HostCurves;
enum class IfExists : int;

// Holds the device links of a library, and makes new ones. A link is told by its product, the folder that it
// is stored in, and its name; both are compared in any letter case.
//
// Stored links stay as long as the library is loaded; others as long as somebody holds them. There is one
// living object for each product and name. Functions that answer an int answer 0 when done and -1 when not.
class TProcLinkFac : public TQorObjFac {
 public:
  // ---- finding: tproc_link_fac.cpp ----
  // Null for an unknown one.
  std::shared_ptr<TProcLink> FindProcLink(std::string_view product, std::string_view name) const;
  // The same over what the library has by now under the names that it tells. It takes the place in the list.
  std::shared_ptr<TProcLink> FindPresentLink(std::string_view product, std::string_view name);
  // Names match exactly; empty fields match everything.
  struct Filter {
    std::string product{}, source{}, destination{};
    TQor::BlackGeneration blackMap = TQor::BlackGeneration::None;
    TQor::RenderingIntent intent = TQor::RenderingIntent::None;
    const TIlluminant* illuminant = nullptr;
    bool onlyStored = false;
  };
  std::vector<std::shared_ptr<TProcLink>> ListProcLinks(const Filter& filter);

  // ---- making: tproc_link_fac.cpp ----
  // A link that does what is asked for: one that exists, unless the request wants a new one, else of the kind
  // that suits the processes. Empty, with a message, when there can be none.
  std::shared_ptr<TProcLink> MakeProcLink(std::string_view product, std::shared_ptr<TProc> source,
                                          std::shared_ptr<TProc> destination,
                                          const TQor::ProcLinkPar& request);
  // The same for the settings of another link, changed as they may be. The name does not count.
  enum class Existing { reuse, ignore };
  std::shared_ptr<TProcLink> MakeProcLink(TProcLinkPar wanted, Existing existing);
  // The link of that name, or one like it for those bytes. Empty, with a message, without a link of the name.
  std::shared_ptr<TProcLink> MakeProcLink(std::string_view product, std::string_view name,
                                          const LinkEncoding& encoding);
  // A link with the processes and bytes of another one, but the colours of a function of the host. Tables ask
  // it at once, on this thread; unified links whenever a new colour comes, by one thread at a time. Empty
  // when it fails.
  std::shared_ptr<TProcLink> MakeUserDefinedProcLink(const TProcLink& like, TQor::BlackGeneration blackMap,
                                                     const LinkSample& function, const HostCurves& curves);
  std::shared_ptr<TProcLink> MakeUnifiedUserDefinedProcLink(const TProcLink& like, LinkSample function);
  // The link of a stream, as TProcLink::FromBinaryStream makes it. One that replaces another takes its place
  // when it is saved.
  std::shared_ptr<TProcLink> MakeProcLinkFromBinaryStream(std::istream& in, const TProcLink::Names& names,
                                                          IfExists ifExists);
  // Others find the link as long as somebody holds it.
  void List(const std::shared_ptr<TProcLink>& link);
  // For a link that nobody has named: no other has it, and messages don't tell it.
  static constexpr std::string_view kUnnamed = "procl_";
  static std::string MakeUniqueName();
  // Whether stored links are left out when one is looked for that does what is asked for. Answers what it was
  // before.
  bool SetDisableDBSearch(bool disable) { return isSearchDisabled_.exchange(disable); }
  bool IsDBSearchDisabled() const { return isSearchDisabled_; }

  // ---- storing: tproc_link_fac_store.cpp ----
  // Makes the tables where they are missing, writes the file of the link and then lists it. The folder of the
  // product is made, too.
  int SaveProcLinkInDB(const std::shared_ptr<TProcLink>& link);
  // The same for what a host has made, which takes the place of no link that a strategy keeps for itself.
  int SaveLinkOfHost(const std::shared_ptr<TProcLink>& link);
  // Whether a strategy keeps the link of that name for itself, with a message for who wants to replace it.
  bool IsKeptByStrategy(std::string_view product, std::string_view name) const;
  // An empty product is that of the link. A file that is there already stays, and the answer is -1.
  int CopyProcessLink(std::string_view product, std::string_view name, std::string_view newName,
                      std::string_view newProduct = {});
  // With its file. Whoever holds the link goes on with it. -2 when a strategy uses it.
  int DeleteProcLink(std::string_view product, std::string_view name);
  // Into the entry of a link from an older program, so that later changes of its processes are noticed.
  void StoreSources(const TProcLink& link);
  // Whether there is a file of that name.
  bool IsProcLinkPresent(std::string_view product, std::string_view name) const;

  // ---- products, the folders with registries of links: tproc_link_fac_store.cpp ----
  // Lists the stored links of all products. Called again it takes over what has changed. -1 without any
  // product.
  int LoadProcLinks();
  bool HasChangedCacheFiles() const;
  // Makes the folder and its registries where they are missing.
  int NewProduct(std::string_view product, TLibrary::Areas areas);
  int Clear() override;

  // ---- asking by name ----
  // Nothing for an unknown link.
  struct ProcNames {
    std::string source, destination;
  };
  std::optional<ProcNames> GetProcNames(std::string_view product, std::string_view name) const;
  // A setting of a link, or what stands for that of an unknown one.
  template <class T>
  T Get(std::string_view product, std::string_view name, T TProcLinkPar::*setting, T otherwise) const {
    const auto link = FindProcLink(product, name);
    return link ? link->GetProcLinkPar().*setting : otherwise;
  }
  TQor::RenderingIntent GetCMatch(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::intent, TQor::RenderingIntent::Relative);
  }
  TQor::BlackGeneration GetBlackMap(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::blackMap, TQor::BlackGeneration::Separation);
  }
  TQor::CmykPolicy GetCMYKPolicy(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::cmykPolicy, TQor::CmykPolicy::Off);
  }
  TQor::GamutMapping GetGamutMappingTechnique(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::gamutMapping, TQor::GamutMapping::Default);
  }
  bool GetBlackPointCompensation(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::blackPointCompensation, false);
  }
  bool GetUseB2A(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::useB2A, false);
  }
  std::shared_ptr<const TProcLinkGCRPar> GetGCRParam(std::string_view product, std::string_view name) const {
    return Get(product, name, &TProcLinkPar::gcr, {});
  }

  // Links of a process; temporary ones, whose names begin with "_tmp_", don't count.
  bool IsProcessReferenced(std::string_view process, TQor::ProcReferences* names = nullptr) const;
  bool IsGCRParReferenced(std::string_view set) const;
  // The names of stored links of a process, and of those that go by the preset of black generation, and by
  // the refinement.
  std::vector<std::string> ListForProcess(std::string_view process) const;
  std::vector<std::string> ListForPreset(std::string_view ofBlack) const;
  std::vector<std::string> ListForRefinement(std::string_view refinement) const;

  // Of all stored links, by product.
  void DumpProcLinks(std::ostream& out) const;

  // A link that others may look at meanwhile is changed in here. The body only assigns.
  void Change(const std::function<void()>& assign) const;
  // With the number of handles by which stored links hold the process that nobody else holds. Meanwhile
  // nobody gets such a link.
  void WhileUnusedRest(const TProc& process, const std::function<void(int handles)>& function) const;

 private:
  using Links = std::vector<std::shared_ptr<TProcLink>>;
  using Registration = std::shared_ptr<TProcLinkRegAndBuild>;

  enum class Among { all, stored, others };
  Links Select(Among among, const std::function<bool(const TProcLink&)>& fits) const;
  std::shared_ptr<TProcLink> FindFirst(Among among, const std::function<bool(const TProcLink&)>& fits) const;
  std::shared_ptr<TProcLink> FindStored(std::string_view product, std::string_view name) const;
  std::vector<std::string> ListStored(const std::function<bool(const TProcLinkPar&)>& fits) const;
  // Those that read its file for other bytes.
  Links FindVariants(const TProcLink& stored) const;
  // The same stored link over what the library has by now under the names that it tells; null while that is
  // what it has.
  static std::shared_ptr<TProcLink> MakeSuccessor(const TProcLink& stored);
  std::shared_ptr<TProcLink> FindMatchingProcLink(const TProcLinkPar& wanted) const;
  std::shared_ptr<TProcLink> BuildProcLink(TProcLinkPar par, Existing existing);
  bool IsStored(const std::shared_ptr<TProcLink>& link) const;
  // Whoever holds a stored link whose file goes, or a variant of it, goes on with the tables.
  void KeepTables(const std::shared_ptr<TProcLink>& stored);
  // One in place of the other; either may be null.
  void PutStored(const std::shared_ptr<TProcLink>& older, const std::shared_ptr<TProcLink>& link);

  std::vector<Registration> Registrations() const;
  // Those of all files that are there now, whether they are listed or not.
  std::vector<Registration> FindRegistries() const;
  // In the write area.
  Registration FindRegAndBuild(std::string_view product, ProcLink::FileType type) const;

  // Guards the lists, and what links are set to: nothing is made, loaded, saved or destroyed under it.
  // Whoever does that holds the lock of the library's loading, which comes first.
  mutable TQor::MutexOverForks mutex_;
  std::vector<Registration> registrations_;
  Links stored_;
  std::vector<std::weak_ptr<TProcLink>> others_;

  std::atomic<bool> isSearchDisabled_ = false;
};

// A link with these settings, of the kind that suits its processes. No factory knows it.
std::shared_ptr<TProcLink> MakeLinkOfKind(TProcLinkPar par);
