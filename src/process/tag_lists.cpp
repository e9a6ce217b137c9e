/*
 * Implements the two sorts of tag list behind TTagList. One holds finished tags and looks up or
 * makes a process each time it is asked; the other holds a single process with an ICC profile and
 * hands out that one. FromBinaryStream tries the bytes as a list of tags first and then as one
 * process, which decides the sort.
 */
#include "process/tag_lists.h"

#include <algorithm>

#include "library/tlibrary.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/fold.h"
#include "platform/text/has_index.h"
#include "process/minimal_tag.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"

namespace {

using ProcHandle = std::shared_ptr<TProc>;

// A measurement file knows the own paper alone. On another one, inks that look like those of the press go
// instead. Null when there can be none.
ProcHandle MakeProcFromTags(const ProcHandle& proc) {
  // Processes that this does not concern travel as they are.
  if (!proc->IsXYZDevProc() || !proc->GetWFC()) return proc;
  const auto processes = proc->GetLibrary()->GetProcFac();
  // The process made for travelling has the same name, inks and black ink, and the caller's own is
  // not changed.
  return processes ? processes->MakeProc({.inks = proc->ToInks(),
                                          .kInk = proc->GetKInk(),
                                          .name = proc->GetName(),
                                          .alwaysNew = true})
                   : nullptr;
}

// Empty for other processes.
std::string ProfileOf(const ProcHandle& proc) {
  // The cast gives null for a null pointer too, so an empty list for a profile yields empty bytes.
  const auto icc = std::dynamic_pointer_cast<TProcICCDev>(proc);
  const TICCDeviceProf* const profile = icc ? icc->GetProfile() : nullptr;
  return profile ? profile->GetProfile() : std::string();
}

// Keeps tags, not processes: what is added is turned into bytes at once, and later changes to the
// process do not reach the list.
class TZelQorTagList : public TTagList {
 public:
  explicit TZelQorTagList(std::shared_ptr<TLibrary> library, MinimalTagList list = {})
      : TTagList(std::move(library)), list_(std::move(list)) {}

  int AddProc(const ProcHandle& proc) override {
    // Tested before the tag is made, so a name that differs only in case counts as present and
    // costs no conversion.
    const auto hasName = [&](const MinimalTag& tag) { return EqualsCi(tag.name, proc->GetName()); };
    if (std::ranges::any_of(list_.tags, hasName)) return 0;
    const ProcHandle travels = MakeProcFromTags(proc);
    auto tag = travels ? zelqor_min_tag_make(*travels) : std::nullopt;
    if (!tag) return -1;
    list_.tags.push_back(std::move(*tag));
    return 0;
  }
  int GetNrTags() const override { return static_cast<int>(list_.tags.size()); }
  std::string ToBinaryStream() override {
    return list_.tags.empty() ? std::string() : QorIF_tag_list_get_dblock(list_);
  }
  ProcHandle MakeProc(int index) override {
    return HasIndex(list_.tags, index) ? zelqor_min_tag_make_proc(*GetLibrary(), list_.tags[index]) : nullptr;
  }
  bool TagsAreEqual(const TTagList& other, int index, int otherIndex) const override {
    // Null for a list of the other sort, which then counts as unequal. Between two lists of this
    // sort the names decide, not the data.
    const auto* const native = dynamic_cast<const TZelQorTagList*>(&other);
    return native && HasIndex(list_.tags, index) && HasIndex(native->list_.tags, otherIndex) &&
           EqualsCi(list_.tags[index].name, native->list_.tags[otherIndex].name);
  }

 private:
  MinimalTagList list_;
};

class TICCTagList : public TTagList {
 public:
  explicit TICCTagList(std::shared_ptr<TLibrary> library, ProcHandle proc = {})
      : TTagList(std::move(library)), proc_(std::move(proc)) {}
  // Runs while proc_ still holds the process, as members are destroyed after this body.
  ~TICCTagList() override {
    const auto processes = GetLibrary()->GetProcFac();
    if (keepsProc_ && proc_ && processes) processes->KeepListed(proc_);
  }

  int AddProc(const ProcHandle& proc) override {
    // The list has one place, so a second process is refused even if it is the same one.
    if (proc_ || ProfileOf(proc).empty()) return -1;
    proc_ = TProcFac::AddProcReference(proc);
    return 0;
  }
  int GetNrTags() const override { return proc_ ? 1 : 0; }
  std::string ToBinaryStream() override { return ProfileOf(proc_); }
  ProcHandle MakeProc(int index) override { return index == 0 ? TProcFac::AddProcReference(proc_) : nullptr; }
  bool TagsAreEqual(const TTagList& other, int, int) const override {
    const auto* const icc = dynamic_cast<const TICCTagList*>(&other);
    // Compares the pointers, not the profiles. Two empty lists are not equal.
    return icc && proc_ && icc->proc_ == proc_;
  }
  void SetKeepProcs() override { keepsProc_ = true; }

 private:
  ProcHandle proc_;
  bool keepsProc_ = false;
};

}  // namespace

std::unique_ptr<TTagList> TTagList::New(std::shared_ptr<TLibrary> library) {
  return std::make_unique<TZelQorTagList>(std::move(library));
}

std::unique_ptr<TTagList> TTagList::NewICC(std::shared_ptr<TLibrary> library) {
  return std::make_unique<TICCTagList>(std::move(library));
}

std::unique_ptr<TTagList> TTagList::FromBinaryStream(const std::shared_ptr<TLibrary>& library,
                                                     std::string_view bytes) {
  // For bytes of a profile this first attempt fails with a message, though the list may still be
  // made below.
  if (auto list = QorIF_tag_list_set_dblock(bytes))
    return std::make_unique<TZelQorTagList>(library, std::move(*list));
  const auto processes = library->GetProcFac();
  // Here the process is made at once, whereas a list of tags waits until MakeProc is called.
  auto proc = processes ? processes->MakeProcFromBuffer(bytes) : nullptr;
  return proc ? std::make_unique<TICCTagList>(library, std::move(proc)) : nullptr;
}
