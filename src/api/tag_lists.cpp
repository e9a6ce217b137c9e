#include "tqor/tag_lists.h"

#include <cstring>

#include "api/exported.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/has_index.h"
#include "process/minimal_tag.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"

namespace {

using ProcHandle = std::shared_ptr<TProc>;

class TTagList : public TQorObj {
 public:
  using TQorObj::TQorObj;

  virtual int AddProc(const ProcHandle& proc) = 0;
  virtual int GetNrTags() const = 0;
  // Empty for an empty list.
  virtual std::string ToBinaryStream() = 0;
  virtual ProcHandle MakeProc(int index) = 0;
  virtual bool TagsAreEqual(const TTagList& other, int index, int otherIndex) const = 0;
  virtual void SetKeepProcs() {}

  std::string bytes;  // that the host got last
};

// A measurement file knows the own paper alone. On another one, inks that look like those of the press go
// instead. Null when there can be none.
ProcHandle MakeProcFromTags(const ProcHandle& proc) {
  if (!proc->IsXYZDevProc() || !proc->GetWFC()) return proc;
  const auto processes = proc->GetLibrary()->GetProcFac();
  return processes ? processes->MakeProc({.inks = proc->ToInks(),
                                          .kInk = proc->GetKInk(),
                                          .name = proc->GetName(),
                                          .alwaysNew = true})
                   : nullptr;
}

class TZelQorTagList : public TTagList {
 public:
  explicit TZelQorTagList(std::shared_ptr<TLibrary> library, MinimalTagList list = {})
      : TTagList(std::move(library)), list_(std::move(list)) {}

  int AddProc(const ProcHandle& proc) override {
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
  ~TICCTagList() override {
    const auto processes = GetLibrary()->GetProcFac();
    if (keepsProc_ && proc_ && processes) processes->KeepListed(proc_);
  }

  int AddProc(const ProcHandle& proc) override {
    if (proc_) return -1;
    proc_ = TProcFac::AddProcReference(proc);
    return 0;
  }
  int GetNrTags() const override { return proc_ ? 1 : 0; }
  std::string ToBinaryStream() override {
    const auto icc = std::dynamic_pointer_cast<TProcICCDev>(proc_);
    const TICCDeviceProf* const profile = icc ? icc->GetProfile() : nullptr;
    return profile ? profile->GetProfile() : std::string();
  }
  ProcHandle MakeProc(int index) override { return index == 0 ? TProcFac::AddProcReference(proc_) : nullptr; }
  bool TagsAreEqual(const TTagList& other, int, int) const override {
    const auto* const icc = dynamic_cast<const TICCTagList*>(&other);
    return icc && proc_ && icc->proc_ == proc_;
  }
  void SetKeepProcs() override { keepsProc_ = true; }

 private:
  ProcHandle proc_;
  bool keepsProc_ = false;
};

// Runs the body on the list behind the pointer of the host.
template <class Result, class Body>
Result WithList(void* list, Result otherwise, Body&& body) {
  if (!list) return otherwise;
  return Guarded(otherwise, [&]() -> Result { return body(*static_cast<TTagList*>(list)); });
}

// Hosts know a list by a pointer to its base.
void* Release(std::unique_ptr<TTagList> list) { return list.release(); }

}  // namespace

void* TQor_TagListNew(std::shared_ptr<TQorLibrary> library) {
  return Exported(library, static_cast<void*>(nullptr),
                  [](TLibrary& l) { return Release(std::make_unique<TZelQorTagList>(l.GetSharedPtr())); });
}

void* TQor_TagListNewICC(std::shared_ptr<TQorLibrary> library) {
  return Exported(library, static_cast<void*>(nullptr),
                  [](TLibrary& l) { return Release(std::make_unique<TICCTagList>(l.GetSharedPtr())); });
}

void* TQor_TagListFromBinaryStream(std::shared_ptr<TQorLibrary> library, const char* bytes, int size) {
  return Exported(library, static_cast<void*>(nullptr), [&](TLibrary& l) -> void* {
    if (!bytes || size <= 0) return nullptr;
    const std::string_view stream(bytes, size);
    if (auto list = QorIF_tag_list_set_dblock(stream))
      return Release(std::make_unique<TZelQorTagList>(l.GetSharedPtr(), std::move(*list)));
    const auto processes = l.GetProcFac();
    auto proc = processes ? processes->MakeProcFromBuffer(stream) : nullptr;
    return proc ? Release(std::make_unique<TICCTagList>(l.GetSharedPtr(), std::move(proc))) : nullptr;
  });
}

void* TQor_TagListKill(void* list) {
  WithList(list, 0, [](TTagList& tags) {
    delete &tags;
    return 0;
  });
  return nullptr;
}

int TQor_TagListAddProc(void* list, std::shared_ptr<TProc> proc) {
  return WithList(list, -1, [&](TTagList& tags) { return proc ? tags.AddProc(proc) : -1; });
}

int TQor_TagListGetNrTags(void* list) {
  return WithList(list, 0, [](TTagList& tags) { return tags.GetNrTags(); });
}

const char* TQor_TagListToBinaryStream(void* list, int* size) {
  if (!size) return nullptr;
  *size = 0;
  return WithList(list, static_cast<const char*>(nullptr), [&](TTagList& tags) -> const char* {
    tags.bytes = tags.ToBinaryStream();
    if (tags.bytes.empty()) return nullptr;
    *size = static_cast<int>(tags.bytes.size());
    return tags.bytes.data();
  });
}

std::shared_ptr<TProc> TQor_TagListMakeProc(void* list, int index) {
  return WithList(list, ProcHandle(), [&](TTagList& tags) { return tags.MakeProc(index); });
}

int TQor_TagListTagsAreEqual(void* list, void* other, int index, int otherIndex) {
  if (!other) return 0;
  return WithList(list, 0, [&](TTagList& tags) {
    return tags.TagsAreEqual(*static_cast<TTagList*>(other), index, otherIndex) ? 1 : 0;
  });
}

void TQor_TagListSetKeepProcs(void* list) {
  WithList(list, 0, [](TTagList& tags) {
    tags.SetKeepProcs();
    return 0;
  });
}
