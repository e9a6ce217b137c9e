#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "colourdb/patch_grid.h"
#include "platform/parallel/forks.h"
#include "process/tproc.h"
#include "process/tproc_registration.h"
#include "process/tprocfac_table.h"

namespace TQor {
struct ProcReferences;
}  // namespace TQor

// What reading a process or an ink book from outside does when its name is taken.
enum class IfExists : int { Refuse = 0, NewName = 1, UseExisting = 2, Replace = 3 };

// Holds every process of a library, and makes new ones. Names are compared in any letter case. There is one
// living object for each process, so others may compare pointers; an object that is still held when its
// process is removed or listed anew lives on.
class TProcFac : public TQorObjFac {
 public:
  // Begins the names of processes that nobody named.
  static constexpr std::string_view ProcTopicPrefix = "proc_";

  // ---- listing: tprocfac.cpp ----
  // With the library come the processes that every tree has: "spec", "xyz", "lab", "lab_wp" and "calibrator".
  int SetLibrary(std::shared_ptr<TLibrary> library) override;
  // Lists what the index file or folder of profiles holds, without reading a process. Called again for the
  // same place it takes over what changed there. 0, or -1 for what is missing in the read area or damaged; in
  // the write area, what is missing counts as empty.
  int RegisterProcessIndex(std::string_view file, const fs::path& folder, bool readOnly);
  int RegisterICCProfiles(const fs::path& folder, bool readOnly);
  bool HasOutsideChanges() const;
  int Clear() override;

  // ---- handing out: tprocfac.cpp ----
  // Empty, with a message, for an unknown name and a process in error.
  std::shared_ptr<TProc> MakeProc(std::string_view name);
  // The process on a background in place of its own paper, or on that for null. The library does not list the
  // one on a background, which has the same name; there is one living object for equal backgrounds. Lab and
  // XYZ have no paper and stay as they are. Empty for a process in error, and a background without a colour.
  std::shared_ptr<TProc> MakeProc(const std::shared_ptr<TProc>& proc, std::shared_ptr<const TWFC> background);
  // The same without a message.
  std::shared_ptr<TProc> FindProc(std::string_view name) const;
  // The process, if it and its base process are in order.
  static std::shared_ptr<TProc> AddProcReference(std::shared_ptr<TProc> proc);

  // Some inks of a process, by number. All inks in their own order are the process itself.
  std::shared_ptr<TProc> MakeProc(std::string_view name, std::span<const int> inks);
  // Of a process with a base process; the numbers are its own.
  std::shared_ptr<TProc> MakePart(const std::shared_ptr<TProc>& whole, std::span<const int> inks);
  // Colours themselves as device values, under the illuminant of that temperature; empty without one.
  std::shared_ptr<TProc> MakeXYZProc(double kelvin);
  std::shared_ptr<TProc> MakeLabProc(double kelvin);

  // ---- from inks: ink/tprocfac_inks.cpp ----
  struct Inks {
    std::vector<std::shared_ptr<TInk>> inks;
    int kInk = -1;
    std::string name{};
    const TIlluminant* illuminant = nullptr;  // null: the default
    std::shared_ptr<const TWFC> background{};
    TQor::OverprintModel overprintModel{};
    bool alwaysNew = false;
  };
  // A process that prints these inks. Unless it has to be new, it can be one made of equal inks before, or
  // that of the name, or a part of it. A new one has the name if no other has it. Empty, with a message,
  // without inks, and when they cannot be printed so.
  std::shared_ptr<TProc> MakeProc(const Inks& inks);
  struct Unified {
    std::vector<std::shared_ptr<TInk>> inks;
    std::shared_ptr<TProc> base;
    int kInk = -1;
    std::string name{};
    const TIlluminant* illuminant = nullptr;  // null: the default
    std::shared_ptr<const TWFC> background{};
    TQor::OverprintModel inkModel = TQor::OverprintModel::Generic;
    // For each ink the Labs of tints, by their amount from 0 to 1. They count where only the solid was
    // measured. May be empty.
    std::vector<std::map<double, std::array<double, 3>>> tintTargets{};
  };
  // A process that prints with the base process, and with those inks that it lacks. Always a new one, which
  // has the name if no other has it. Empty, with a message, without inks or base process, and when an ink has
  // no colour.
  std::shared_ptr<TProc> MakeUnifiedProc(const Unified& wanted);
  // Empty for a set without fixed inks.
  std::shared_ptr<TProc> MakeProcForInkSet(TQor::InkSet set);
  // Whether it always makes new processes of inks. Answers what it was before.
  bool DisableDBSearch(bool disable) { return isSearchDisabled_.exchange(disable); }
  bool IsDBSearchDisabled() const { return isSearchDisabled_; }
  // From now on a process whose inks are in another order is another one.
  void SetRespectInkOrder() { respectsInkOrder_ = true; }

  // An ink of the colour that a process prints. Device values are limited to what can be printed; those of
  // "lab", "xyz" and "spec" are colours themselves. Null for an unknown process, and for too few values.
  std::shared_ptr<TInk> MakeInkFromProcessValues(std::string_view process, std::span<const double> values,
                                                 double opacity = 0);

  // ---- measured presses: measured/tprocfac_measured.cpp ----
  struct Measuring {
    std::string name;  // of a listed process with the inks of the chart
    // All inks over each other in one grid, or series of any inks.
    bool isNAndK = false;
    TProcDataStructure grid;
    std::vector<int> wavelengths{};
    TQor::ProcInfo info{};
    // Goes on with the measurements that the process has, from that entry on; behind all when negative.
    std::optional<int> goesOnAt{};
  };
  // A press whose chart is still to be measured. Everybody else sees the process of that name until this one
  // is saved in its place. Empty, with a message, for an unknown name, over a complete process of another
  // kind, and when it has no such chart to go on with.
  std::shared_ptr<TProc> MakeProc(Measuring measuring);
  // Measured tables become a saved press. `inkSet` counts where a table does not tell its inks. For several
  // tables it names the inks of the press, and `columns` tells for each table which of them its columns are.
  struct Charts {
    std::vector<const TCgats*> tables;
    TQor::InkSet inkSet = TQor::InkSet::Unknown;
    std::vector<std::vector<int>> columns{};
    std::string name{};
    bool isProof = false, replaces = false;
    TQor::ProcInfo info{};
  };
  // `sourceRows` gets the row of each patch, -1 for a computed one. Empty when that fails, and `error` tells
  // why; otherwise it tells the rows that were left out, and those that the press misses.
  std::shared_ptr<TProc> MakeProcFromCGATS(const Charts& charts, std::vector<int>* sourceRows,
                                           std::string* error);
  // The weighted mean of presses with the same chart, saved under a free name; 0 or -1.
  int ProcAverage(std::span<const std::shared_ptr<TProc>> procs, std::span<const double> weights,
                  std::string_view name);

  // ---- reading from outside: tprocfac_import.cpp ----
  // A process stream or a bare ICC profile, under the name or the one that it carries. Nothing in the library
  // changes before the result is saved. Empty for a stream that is cut or damaged.
  std::shared_ptr<TProc> MakeProcFromBinaryStream(std::istream& in, std::string_view name, IfExists ifExists,
                                                  const TProc::Progress& progress = {});
  std::shared_ptr<TProc> MakeProcFromBuffer(std::string_view bytes);
  // An export file, and what came with it when that is asked for.
  std::shared_ptr<TProc> MakeProcImport(const fs::path& file, IfExists ifExists, std::string_view name,
                                        TProc::ProcessList* streams);
  // Copies the profile into the write area; an existing one stays.
  std::shared_ptr<TProc> ImportICCProfile(const fs::path& file, std::string_view name);
  static bool IsICCProfileFile(const fs::path& file);
  static bool IsNativeProcessFile(const fs::path& file);  // by its extension

  // ---- storing: tprocfac_store.cpp ----
  // Registers a header in "cmn" of the write area; the next Flush writes it. -1 for a name that is empty,
  // known or longer than 255 bytes.
  int AddProc(ProcHeader header);
  // Lists a process whose file was just written, and removes what is left of the one that had its name.
  // Whoever holds that one goes on with it, and finds the new one by name. 0, or -1 for one that is not
  // sound.
  int KeepProc(const std::shared_ptr<TProc>& proc);
  // Lists it as it is stored by now, when its inks have new names.
  void ReadAgain(const std::shared_ptr<TProc>& proc);
  // Write the entries of changed processes, of one index or of all; 0 or -1.
  int FlushRegAndBuild(TProcRegAndBuild& registration);
  int Flush();
  // In the write area.
  std::shared_ptr<TProcRegAndBuild> FindRegAndBuild(TProcRegAndBuild::Kind kind,
                                                    std::string_view subFolder) const;

  int ProcCopy(std::string_view from, std::string_view to, bool overwrite);
  // With its files. -1 when it is unknown, read-only or cannot be removed, -2 when somebody holds it or a
  // strategy names it.
  enum class InUse { keep, removeToo };
  int RemoveProc(std::string_view name, InUse inUse = InUse::keep);
  // That no process and no process file has; the prefix is ProcTopicPrefix when empty.
  std::string MakeUniqueName(std::string_view prefix = {}, std::string_view extension = {}) const;

  // ---- asking by name: tprocfac_queries.cpp, tprocfac_store.cpp ----
  // For an unknown one the value in brackets.
  std::string GetType(std::string_view name) const;  // ("")
  int GetNrs(std::string_view name) const;           // the number of inks (0)
  int GetKInk(std::string_view name) const;          // (-1)
  bool GetBPres(std::string_view name) const;        // whether black is the fourth ink (false)
  bool GetCDBSupp(std::string_view name) const;      // (false)
  bool IsICCProc(std::string_view name) const;       // (false)
  // What colour records hold for no ink and a solid, as whole numbers. -1 when they are equal (-1).
  int GetValueRange(std::string_view name, double& white, double& full) const;
  TQor::InkSet GetInkSetNumber(std::string_view name) const;            // (Unknown)
  std::vector<TQor::InkInfo> GetProcInfo(std::string_view name) const;  // (none)

  // Whether strategies or device links use it. Their names are added, unless that is null (false).
  bool IsProcReferenced(std::string_view name, TQor::ProcReferences* names = nullptr) const;

  // Names in order of listing. Empty fields match everything; all inks must occur, in any order.
  struct Filter {
    std::string type{}, book{};
    std::vector<TQor::InkInfo> inks{};
  };
  std::vector<std::string> ScanProcesses(const Filter& filter) const;
  std::vector<std::string> ScanProcesses() const { return ScanProcesses(Filter{}); }
  std::vector<std::shared_ptr<TProc>> ScanProcObjects() const;
  // Without temporary ones, whose names begin with "_tmp_".
  std::vector<std::string> GetProcFromInk(std::string_view book, std::string_view completeInkName) const;

  // A process that nobody listed for good stays on the list though its last holder lets go.
  void KeepListed(const std::shared_ptr<TProc>& proc);

  // For a listed process that nobody uses but the caller, with one handle. Whoever asks for it meanwhile
  // gets it afterwards. The body frees memory, and no more.
  void ChangeUnused(const TProc& proc, const std::function<void()>& change) const;

  // Count the device links that use a process. 0, or -1 for an unknown name.
  int AddLinkReference(std::string_view name);
  int RemoveLinkReference(std::string_view name);

 private:
  using Registration = std::shared_ptr<TProcRegAndBuild>;

  int Register(const fs::path& place, bool readOnly, decltype(TProcRegAndBuild::OpenIndex)& open);
  // Takes processes off the list and puts others on it. Those that go learn of it: somebody may hold them.
  using Procs = std::vector<std::shared_ptr<TProc>>;
  void ChangeList(const std::function<Procs(TProcTable& list)>& takeOff, Procs putOn);
  // What is listed under the name, made anew when it was made of inks that are others by now.
  std::shared_ptr<TProc> FindPresentProc(std::string_view name);
  std::vector<Registration> Registrations() const;
  int CountLink(std::string_view name, void (TProc::*count)());
  // Null for a stream of an unknown kind, and for one that is cut or damaged.
  std::shared_ptr<TProc> ReadProc(std::istream& in, const TProc::Progress& progress) const;
  std::shared_ptr<TProc> FindOnPaper(const std::shared_ptr<TProc>& proc);
  std::shared_ptr<TProc> PutOn(const std::shared_ptr<TProc>& proc,
                               const std::shared_ptr<const TWFC>& background);
  // One made of equal inks before; the process of the name if it prints the inks, or the part of it that
  // does.
  std::shared_ptr<TProc> FindProcOfInks(TProc& wanted);
  std::shared_ptr<TProc> FindProcWithInks(TProc& wanted, std::string_view name);
  template <class Kind>
  std::shared_ptr<TProc> MakePseudoProc(std::string_view prefix, double kelvin);

  // Guards the lists alone: nothing is made, loaded, saved or destroyed under it. Whoever does that holds the
  // lock of the library's loading, which comes first.
  mutable TQor::MutexOverForks mutex_;
  std::vector<Registration> registrations_;
  TProcTable procs_;
  // By the process and the numbers of the inks.
  std::map<std::pair<const TProc*, std::vector<int>>, std::weak_ptr<TProc>> parts_;
  struct OnBackground {
    std::weak_ptr<TProc> onPaper, proc;
  };
  std::vector<OnBackground> onBackgrounds_;
  std::vector<std::weak_ptr<TProc>> inkProcs_;

  std::atomic<bool> isSearchDisabled_ = false, respectsInkOrder_ = false;
};

// An object for the header, of the kind that its type and subtype tell. It is the header alone for kinds
// without colours, and for a process that is not complete, unless it is being measured.
std::shared_ptr<TProc> MakeProcOfKind(std::shared_ptr<TLibrary> library, ProcHeader header);
