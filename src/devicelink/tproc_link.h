#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <forward_list>
#include <functional>
#include <iosfwd>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "devicelink/link_pipeline.h"
#include "devicelink/link_pixels.h"
#include "devicelink/tproc_link_par.h"
#include "library/tqorobj.h"
#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "tqor/kinds.h"

class TProcLinkRegAndBuild;
class md_tetrab;

// Converts images and colours from one process to another.
//
// Images go through tables, which are made when the first one comes, however small it is: what a pixel
// becomes depends neither on the pixels around it nor on what was converted before. Any number of threads
// convert at once, also while another one changes, recalculates or saves the link.
//
// This class alone converts colour by colour, images too. Each kind of table is a class of its own, over what
// stands under "what a kind brings". Objects are made by std::make_shared. Functions that answer an int
// answer 0 when done and -1 when not.
class TProcLink : public TQorObj, public std::enable_shared_from_this<TProcLink> {
 public:
  explicit TProcLink(TProcLinkPar par);
  ~TProcLink() override;

  const TProcLinkPar& GetProcLinkPar() const { return *par_; }
  const std::string& GetName() const { return GetProcLinkPar().name; }
  const std::string& GetProduct() const { return GetProcLinkPar().product; }
  bool IsUnified() const { return GetFileType() == ProcLink::FileType::Unified; }

  // ---- images ----
  int Convert(const LinkPixels& pixels);
  // All inks of a pixel side by side; steps are the bytes between pixels.
  int ConvertAligned(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
                     std::size_t count);
  // Pixels of four bytes, with steps in such pixels. Bytes without an ink become no ink. -1 for more than
  // four.
  int ConvertLong(const std::uint32_t* in, std::ptrdiff_t inStep, std::uint32_t* out, std::ptrdiff_t outStep,
                  std::size_t count);
  // Four inks side by side to those of the destination, as if the source had no others. 1 for links between
  // processes of up to four inks.
  int MCConvertAsCMYK(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out,
                      std::ptrdiff_t outStep, std::size_t count);
  // What the functions above convert with, or what gives images the bytes of single colours. Null when it
  // cannot be made.
  enum class Use { images, singleColours };
  std::shared_ptr<const LinkConverter> GetConverter(Use use = Use::images);

  // ---- single colours ----
  // They are not worth the making of tables, and take the exact way in full precision; unless only the tables
  // know what the link prints, or it is set to let them go there, too.
  int CalculateSamples(std::span<const double> source, std::span<double> destination);
  // Side by side, as a host has them between its numbers for no ink and solid; steps are in values. Ends with
  // the first colour that cannot be converted.
  int ConvertHostValues(const double* in, std::ptrdiff_t inStep, double* out, std::ptrdiff_t outStep,
                        std::size_t count);
  // The exact way. Null when a process cannot convert.
  std::shared_ptr<const LinkPipeline> GetPipeline();
  // As LinkPipeline::MakeForKnown makes it.
  std::shared_ptr<const LinkPipeline> GetPipelineForKnown();

  // ---- tables ----
  enum class Tables { storedOrNew, anew };
  // -2 when there is not enough memory.
  int MakeAcceleration(Tables tables = Tables::storedOrNew);
  void UnloadAcceleration();
  // Leaves what images have needed of tables that grow with them to the next program.
  void Keep() const;
  // The points on each ink of the source; -1 for links without a table.
  virtual int GetTableResolution() const { return -1; }
  // Makes the tables anew from the processes that have the names by now, and stores them where the link is
  // stored.
  int Recalculate();

  // Asked while tables are made, on the thread that wants them; anything but 0 stops the work.
  using Progress = std::function<int(TProcLink* link, int total, int done)>;
  // As long as it lives, the host hears of the tables that this thread makes for the link.
  class Listening {
   public:
    Listening(const TProcLink& link, Progress progress);
    ~Listening();
    Listening(const Listening&) = delete;

   private:
    friend TProcLink;
    const TProcLink& link_;
    const Progress progress_;
    const Listening* const before_;
  };

  // ---- its file ----
  virtual ProcLink::FileType GetFileType() const { return ProcLink::FileType::None; }
  bool CanBeSaved() const { return GetFileType() != ProcLink::FileType::None && !IsOfFormerDevice(); }
  // Stored tables of four inks for some devices are no longer supported.
  bool IsOfFormerDevice() const;
  // "pl", "mcdl" or "udl"; empty for None.
  static std::string_view GetFileExtension(ProcLink::FileType type);
  // Those of files that other programs keep beside it, and that nobody here reads. They go with it.
  static constexpr std::array<std::string_view, 3> kSideFiles{"plcor", "ilut", "ylut"};
  // Where the library lists it, under the name that it has then; null for a link that is not stored.
  std::shared_ptr<TProcLinkRegAndBuild> GetRegistration() const { return CopyOf(registration_); }
  void SetRegistration(std::shared_ptr<TProcLinkRegAndBuild> registration);
  bool IsPermanent() const { return GetRegistration() != nullptr; }
  // The name there, while a new one waits to be saved.
  std::string GetFileName() const { return CopyOf(fileName_); }
  // Into the registry, what a stored link was set to.
  int WriteEntry();
  // What its entry tells of the file with its tables. Older programs tell nothing, and have what is there
  // taken as it is.
  struct Digests {
    std::string file{};     // another program may have saved another link there meanwhile, which is not read
    std::string sources{};  // of what the tables were made from: they are made anew when that has changed
    std::string engine{};   // that made the tables

    bool operator==(const Digests&) const = default;
  };
  Digests GetStored() const { return CopyOf(stored_); }
  void SetStored(Digests digests);
  // Of the colours of a function, when the processes aren't what it was for any more.
  std::string TellChangedSources() const;
  fs::path GetFilePath() const;      // empty without a file
  std::int64_t GetFileTime() const;  // seconds since 1970; -1 without one
  // `list` tells the library of the file, with its digest. A failure leaves an old file as it was, and no new
  // one.
  int WriteFile(const fs::path& file, std::string_view tables, const std::function<int()>& list);
  // Reads its tables from the content of such a file, which the library need not have, until it is stored.
  // False for a damaged one, and for one of another link. Tables that were made from something else than the
  // link has are made anew.
  bool TakeFile(std::string file);
  bool HoldsFile() const { return CopyOf(heldFile_) != nullptr; }
  // With the same tables, and not stored. Null when they cannot be made.
  std::shared_ptr<TProcLink> Copy(std::string_view name);
  // Whether it prints what a new one would: tables of another engine may follow other rules.
  bool IsOfThisEngine() const;
  // For a link with other bytes: it reads the tables of this one, wherever they are.
  void ShareFile(const TProcLink& other);
  // Texts that a host keeps in the file, by name in any letter case. Only some kinds have them: others answer
  // -1 and null.
  virtual int AddPrivateTag(std::string_view, std::string_view) { return -1; }
  virtual const std::string* GetPrivateTag(std::string_view) { return nullptr; }

  // ---- streams: link_stream.cpp ----
  // The link with its tables, or its settings alone when it has none. For a hash names and dates are left
  // out; and for the tables alone, whatever a host has added to them, too.
  enum class StreamFor { Storage, Hash, Tables };
  bool ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage);
  // The tables as its file holds them, with all that is still to be calculated. It comes before any lock,
  // since functions of hosts that are asked use the library themselves. Nothing when a colour fails.
  std::optional<std::string> GetTableBytes(StreamFor purpose = StreamFor::Storage);
  // Streams tell no product. Of the others, those that are not empty replace what the stream tells.
  struct Names {
    std::string product, name{}, source{}, destination{};
  };
  // Null, with a message, for a stream that is cut, damaged or has no tables, and when the library lacks a
  // process of it. Tables that were made from something else than the library has are made anew.
  static std::shared_ptr<TProcLink> FromBinaryStream(std::istream& in, const TLibrary& library,
                                                     const Names& names);
  // The digest of the content; `failed` when there is none, and the text tells why.
  std::string GetContentHash(bool& failed);

  // ---- changing it ----
  void SetName(std::string_view name);
  void SetUCPL(int ucpl);
  // By which its settings, present and former, hold the process.
  int CountHandlesOf(const TProc& process) const;
  // By others with the same content. False when they are not.
  bool ReplaceProcesses(std::shared_ptr<TProc> source, std::shared_ptr<TProc> destination);

 protected:
  // ---- what a kind brings ----
  // All of it runs under the library's loading lock. Null when it cannot be done, with a message.
  virtual std::shared_ptr<const LinkConverter> ComputeTables();
  virtual bool CanComputeTables() const { return !GetProcLinkPar().isUserDefined; }
  // The field of the stream that holds the tables, and the marker that ends the link's own fields.
  struct Section {
    std::string_view key, endMarker;
  };
  virtual Section GetSection() const { return {}; }
  // Both in the form of the file. The tables are those that this kind has made.
  virtual bool WriteTables(std::ostream&, const LinkConverter&, StreamFor) { return false; }
  virtual std::shared_ptr<const LinkConverter> ReadTables(std::istream&) { return nullptr; }
  // Whether images need nothing else, so that another program can go on with them.
  virtual bool CanKeepTables() { return false; }
  // Whether they are made bit by bit, as LinkConverter::GoOnWith tells.
  virtual bool GrowsWithImages() { return false; }

  // That of a table from a file over all inks, where it still prints the points there. Null for what older
  // programs have made, or a function: that stays as it is.
  std::shared_ptr<const LinkPipeline> FindPressOf(const md_tetrab& table);
  Progress GetProgress() const;
  // For tables that a function of the host has made.
  void SetTables(std::shared_ptr<const LinkConverter> tables);
  // When something has changed that streams hold.
  void ForgetContentHash();

 private:
  bool TakesExactWay(Use use) const;
  // For single colours on one thread. Empty when it cannot be made.
  LinkSample MakeSample();
  // The exact way for images.
  std::shared_ptr<const LinkConverter> MakeSampleConverter();
  std::shared_ptr<const LinkConverter> GetTables() const;
  std::shared_ptr<const LinkConverter> MakeTables(Tables tables);
  std::shared_ptr<const LinkConverter> TakeKeptTables();
  // All that tells what the link does, but for its processes and the content of what else it names.
  std::string GetSettingsText() const;
  std::shared_ptr<const LinkConverter> ReadFile();
  enum class Content { sound, damaged, ofOtherLink };
  std::pair<Content, std::shared_ptr<const LinkConverter>> ReadContent(std::string file);
  bool AreSourcesChanged();
  // Whether they can have been made of the processes as these are now.
  bool SuitProcesses(const LinkConverter& tables);
  // The tables where the link is stored.
  int Store();
  // The factory may be comparing it with what somebody wants.
  void Assign(const std::function<void()>& assign) const;
  // Another thread may be saving the link.
  template <class T>
  T CopyOf(const T& value) const {
    const std::scoped_lock lock(madeMutex_);
    return value;
  }
  template <class T>
  void Put(T TProcLinkPar::*setting, std::type_identity_t<T> value);
  void ForgetPipeline();
  bool IsListed() const;

  // The last one holds. Others stay, since somebody may be converting with them.
  std::forward_list<TProcLinkPar> pars_;
  std::atomic<const TProcLinkPar*> par_;
  // These four change under the library's loading lock and the mutex.
  std::string fileName_;
  Digests stored_;
  std::shared_ptr<TProcLinkRegAndBuild> registration_;
  std::shared_ptr<const std::string> heldFile_;  // of a link that is not stored yet

  // Made on first use, under the library's loading lock. The mutex guards the pointers alone, and what stands
  // above.
  mutable TQor::MutexOverForks madeMutex_;
  std::shared_ptr<const LinkConverter> tables_;
  std::shared_ptr<const LinkPipeline> pipeline_;
  std::string contentHash_;
};
