#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "platform/curves/curvecontent.h"
#include "platform/curves/mavel.h"

namespace Mavel {

// Where a curve's file lies: reference curves have a folder of their own.
struct CurveFile {
  std::string name;
  bool reference = false;
  bool operator==(const CurveFile&) const = default;
};

// A kind of curve that has files. The extension tells it in any letter case.
struct FileKind {
  int type;  // code
  std::string_view extension;
  bool reference;
  std::string_view archive;  // description of an archive of one such curve
};
// In the order of the alternatives of Content; reference curves, which share the first, are last.
inline constexpr std::array<FileKind, 4> kFileKinds{{{2, ".dgc", false, "Dot Gain Curve v1.0"},
                                                     {8, ".icpro", false, "Curve Strategy v1.0"},
                                                     {64, ".calvset", false, "Calibration Curve Set v1.0"},
                                                     {16, ".dgc", true, "Reference Curve v1.0"}}};
inline constexpr int kCombinerType = 256;
int TypeOf(const Content& content, bool reference);

// As Parse of the bytes; a reference curve holds what a dot-gain curve does.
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

class Library {
 public:
  explicit Library(fs::path root) : root_(std::move(root)) {}

  // Empty when the name cannot be a file's.
  fs::path PathOf(const CurveFile& file) const;
  bool Has(const CurveFile& file) const;
  // The name's file in the curve root, else among the reference curves; nothing when there is neither.
  std::optional<CurveFile> Find(const std::string& name) const;
  // The names of all files of a kind.
  std::vector<std::string> List(const FileKind& kind) const;
  // NotWritten leaves the old file.
  Status Save(const CurveFile& file, std::string_view bytes) const;

  // Tells the host of a failure, and gives it back.
  Status Report(Status failure, const std::string& name) const;
  void Tell(TQor::CurveLogMessageType type, const std::string& name, std::string_view what) const;

  std::atomic<int> lastError = 0;
  std::atomic<TQor::CurveLogFunction> log = nullptr;
  std::atomic<bool> opensCalibrationNames = true;
  // Curves whose handles a host has. Any thread may let go of a curve.
  std::mutex handlesMutex;
  std::map<TQor::CurveResourceHandle, std::weak_ptr<Resource>> handles;
  // The packs that the host has not closed.
  std::map<TQor::CurvePackHandle, Pack> packs;

 private:
  fs::path root_;
};

class Resource {
 public:
  Resource(LibraryPtr owner, CurveFile origin, Content says)
      : library(std::move(owner)), file(std::move(origin)), content(std::move(says)) {}
  ~Resource() {
    if (!handle) return;
    const std::scoped_lock lock(library->handlesMutex);
    library->handles.erase(handle);
  }
  Resource(const Resource&) = delete;

  const LibraryPtr library;
  const CurveFile file;  // may lack a name
  Content content;
  std::string stored;                          // the form last read or written; empty for a new curve
  TQor::CurveResourceHandle handle = nullptr;  // once a host asked for it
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
  Data* data = curve ? std::get_if<Data>(&curve->content) : nullptr;
  return data ? work(*data) : WithoutCurve<std::invoke_result_t<Work, Data&>>();
}

// A name found by Library::Find, else a calibration name.
ResourcePtr OpenNamed(const LibraryPtr& library, const std::string& name);

// The course of a dot-gain curve, reference curve or combiner; empty for other kinds.
ToneCurve CourseOf(const ResourcePtr& curve);

// The correction to print with, in percent; empty when there is none for the question.
ToneCurve CorrectionFor(const ResourcePtr& curve, const Question& question);

// The curve that a strategy names for the question; empty when it names none.
std::string NameFor(const StrategyData& strategy, const Question& question);
// Every curve that a strategy names, each once, in tree order.
std::vector<std::string> CurvesNamedBy(const StrategyData& strategy);

}  // namespace Mavel
