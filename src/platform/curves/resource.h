#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "platform/curves/curvecontent.h"
#include "platform/curves/mavel.h"
#include "platform/files/files.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/host_calls.h"
#include "platform/text/fold.h"

namespace Mavel {

// Where a curve's file lies: reference curves have a folder of their own. Letter case does not matter.
struct CurveFile {
  std::string name;
  bool reference = false;
  bool operator==(const CurveFile& other) const { return !(*this < other) && !(other < *this); }
  bool operator<(const CurveFile& other) const {
    const int order = strcmp_ci(name, other.name);
    return order < 0 || (order == 0 && reference < other.reference);
  }
};

// A kind of curve that has files. The extension tells it in any letter case.
struct FileKind {
  int type;  // code
  std::string_view extension;
  bool reference;
  std::string_view archive;  // description of an archive of one such curve
};
// In the order of the alternatives of Content; reference curves, which share the first, are last.
inline constexpr std::array<FileKind, 4> kFileKinds{
    {{kDotGainType, ".dgc", false, "Dot Gain Curve v1.0"},
     {kStrategyType, ".icpro", false, "Curve Strategy v1.0"},
     {kSetType, ".calvset", false, "Calibration Curve Set v1.0"},
     {kReferenceType, ".dgc", true, "Reference Curve v1.0"}}};
int TypeOf(const Content& content, bool reference);

// As Parse of the bytes. The extension tells what they have to be; without one a file may be of any kind.
Status Parse(const CurveFile& file, std::string_view bytes, Content& content);

struct PackedCurve {
  CurveFile file;
  std::string bytes;
};

struct Pack {
  fs::path archive;
  std::vector<CurveFile> files;
  // What an opened archive holds; nothing for one to be written.
  std::optional<std::vector<PackedCurve>> curves;
};

// Who keeps the curves of a library, and more about each of them than its file says.
class Keeper {
 public:
  virtual ~Keeper() = default;
  virtual TQor::CallLock Lock() = 0;                   // for as long as files are exchanged
  virtual bool MayChange(const CurveFile& file) = 0;   // with a message when the user may not
  virtual bool NoteChange(const CurveFile& file) = 0;  // false when that could not be written
};

// Any thread may ask.
class Library : public std::enable_shared_from_this<Library> {
 public:
  explicit Library(fs::path root) : root_(std::move(root)) {}

  // ---- files ----
  // Empty when the name cannot be a file's.
  fs::path PathOf(const CurveFile& file) const;
  bool Has(const CurveFile& file) const;
  // The names of all files of a kind.
  std::vector<std::string> List(const FileKind& kind) const;
  // Puts sound curves in place, as the user's changes: none when he may not change one of them. NotWritten
  // leaves the old file. An open curve of a file gives way, unless it is the one that was saved.
  Status Put(std::span<const PackedCurve> curves, const Resource* saved = nullptr);
  // The same for what is no change of the user's, but comes from where the curve is shared.
  Status PutFetched(const PackedCurve& curve) { return Save(curve, nullptr); }
  void SetKeeper(std::shared_ptr<Keeper> keeper);

  // ---- names ----
  // The file of the curve of this type that a name means. Some need no extension: a calibration, and a file
  // that lacks it.
  CurveFile FileOf(const std::string& name, int type) const;
  // The same for a name that may mean a curve of any kind, a reference curve only when there is no other.
  enum class References { no, yes };
  CurveFile Find(const std::string& name, References references = References::yes) const;
  bool IsThere(const CurveFile& file) const { return FindOpen(file) || Has(file); }

  // ---- curves that a host has open: every reader gets these, with their unsaved changes ----
  ResourcePtr FindOpen(const CurveFile& file) const;
  // Opens the curve until it is closed.
  ResourcePtr KeepOpen(const CurveFile& file);
  // The same for one just made, in the place of another of its file. Answers by what it is found: a curve
  // without a name gets one here.
  CurveFile KeepOpen(const ResourcePtr& made);
  bool Close(const CurveFile& file);
  void CloseAll();
  std::vector<std::pair<CurveFile, ResourcePtr>> ListOpen() const;

  // The open curve, else what its file says now. Silent.
  ResourcePtr Open(const CurveFile& file, Status& status);
  ResourcePtr Read(const CurveFile& file, Status& status);
  // The bytes of its file, or those that it would get by a save.
  std::optional<std::string> BytesOf(const CurveFile& file) const;

  // Tells the host of a failure, and gives it back. Without a fault it is told by its kind.
  Status Report(Status failure, const std::string& name, const std::string& fault = {}) const;
  void Tell(TQor::CurveLogMessageType type, const std::string& name, std::string_view what) const;

  std::atomic<int> lastError = 0;
  std::atomic<TQor::CurveLogFunction> log = nullptr;
  std::atomic<bool> opensCalibrationNames = true;
  // Curves whose handles a host has, and the packs that it has not closed.
  TQor::MutexOverForks handlesMutex;
  std::map<TQor::CurveResourceHandle, std::weak_ptr<Resource>> handles;
  std::map<TQor::CurvePackHandle, std::shared_ptr<const Pack>> packs;

 private:
  Status Save(const PackedCurve& curve, const Resource* saved);

  const fs::path root_;
  mutable TQor::MutexOverForks openMutex_;  // before that of the handles
  std::shared_ptr<Keeper> keeper_;
  std::map<CurveFile, ResourcePtr> open_;
};

class Resource {
 public:
  Resource(LibraryPtr owner, CurveFile origin, Content says)
      : library(std::move(owner)),
        file(std::move(origin)),
        content_(std::make_shared<const Content>(std::move(says))) {}
  ~Resource() {
    if (!handle) return;
    const std::scoped_lock lock(library->handlesMutex);
    library->handles.erase(handle);
  }
  Resource(const Resource&) = delete;

  // Jobs read a curve while its host edits it: whoever asks gets one state whole.
  std::shared_ptr<const Content> GetContent() const {
    const std::scoped_lock lock(mutex_);
    return content_;
  }
  void SetContent(Content content) {
    auto changed = std::make_shared<const Content>(std::move(content));
    const std::scoped_lock lock(mutex_);
    content_.swap(changed);
  }
  // The form last read or written; empty for a new curve.
  std::string GetStored() const {
    const std::scoped_lock lock(mutex_);
    return stored_;
  }
  void SetStored(std::string text) {
    const std::scoped_lock lock(mutex_);
    stored_ = std::move(text);
  }

  const LibraryPtr library;
  const CurveFile file;                        // may lack a name
  std::optional<FileState> seen;               // of the file that says what is stored
  TQor::CurveResourceHandle handle = nullptr;  // once a host asked for it

 private:
  mutable TQor::MutexOverForks mutex_;
  std::shared_ptr<const Content> content_;
  std::string stored_;
};

// Never null and never the same again.
std::uintptr_t NextHandleNumber();
template <class Handle>
Handle NextHandle() {
  return std::bit_cast<Handle>(NextHandleNumber());
}

// The answer of a function that lacks its curve: NoCurve or an empty value.
template <class Answer>
Answer WithoutCurve() {
  if constexpr (std::is_same_v<Answer, int>) return NoCurve;
  return Answer();
}

// What `work` answers to the content of a curve of this kind.
template <class Data, class Work>
auto With(const ResourcePtr& curve, const Work& work) {
  const auto content = curve ? curve->GetContent() : nullptr;
  const Data* data = content ? std::get_if<Data>(content.get()) : nullptr;
  return data ? work(*data) : WithoutCurve<std::invoke_result_t<Work, const Data&>>();
}

// Has `change` work on a copy, which is kept when it answers 0 or more.
template <class Data, class Change>
int Edit(const ResourcePtr& curve, const Change& change) {
  return With<Data>(curve, [&](Data data) -> int {
    const int status = change(data);
    if (status >= 0) curve->SetContent(std::move(data));
    return status;
  });
}

// As Library::Open, and the curve that a name means by Library::Find. With a message when there is none.
ResourcePtr OpenFile(const LibraryPtr& library, const CurveFile& file);
ResourcePtr OpenNamed(const LibraryPtr& library, const std::string& name,
                      Library::References references = Library::References::yes);

// Whether others changed the file of an open curve; false where there are unsaved changes. One at a time.
bool HasFileChanged(const ResourcePtr& curve);

// The course of a dot-gain curve, reference curve or combiner; empty for other kinds.
ToneCurve CourseOf(const ResourcePtr& curve);

// The curve that a strategy names for the question; empty when it names none.
std::string NameFor(const StrategyData& strategy, const Question& question);
// Every curve that a strategy names, each once, in tree order.
std::vector<std::string> CurvesNamedBy(const StrategyData& strategy);
// What has to go along with a curve: those that it corrects inks with, as far as they are there, and the
// reference curves that it aims at, there or not.
std::vector<CurveFile> CurvesNeededBy(Library& library, const Content& content);

}  // namespace Mavel
