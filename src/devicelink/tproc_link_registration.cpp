/*
 * Keeps the entries of device links in a registry file, and its state as last seen, so that links
 * are made anew just where an entry has changed. Read goes through the whole file and remembers
 * its entries in known_; Put and Remove edit it by way of Change. Change moves seen_ on when
 * nobody else has written, so that HasChanged tells of others alone. Topics in the file have
 * encoded names, whereas links and callers use the decoded ones.
 */
#include "devicelink/tproc_link_registration.h"

#include <array>

#include "devicelink/tproc_link.h"
#include "devicelink/tproc_link_entry.h"
#include "library/tlibrary.h"
#include "platform/resourcedb/cache_file.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"

using Form = TCacheFile::Form;

namespace {

// Names that differ in letter case alone are one, as their files are.
void RemoveOtherSpellings(TCacheFile& file, std::string_view name, std::string_view kept) {
  // Names are compared decoded, but `kept` is an encoded topic name. With "Link" kept, "LINK"
  // goes; with nothing kept, the exact spelling goes too.
  for (const RdbTopic* topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false))
    if (topic->name != kept && EqualsCi(TQor_DecodeIllegalCharacters(topic->name), name))
      file.RemoveTopic(std::string(topic->name), Form::stored);
}

}  // namespace

std::string_view TProcLinkRegAndBuild::GetResourceFileName(ProcLink::FileType type) {
  constexpr std::array<std::string_view, 4> kFiles{"", "zelqor_proc_link.res", "qor_device_link.res",
                                                   "qor_device_link_unified.res"};
  const auto number = static_cast<std::size_t>(type);
  return number < kFiles.size() ? kFiles[number] : "";
}

TProcLinkRegAndBuild::TProcLinkRegAndBuild(std::shared_ptr<TLibrary> library, const fs::path& file,
                                           std::string_view product, ProcLink::FileType type, bool readOnly)
    : TQorObj(std::move(library)), file_(file), product_(product), type_(type), readOnly_(readOnly) {}

std::vector<std::shared_ptr<TProcLink>> TProcLinkRegAndBuild::Read(const Listed& listed) {
  // Taken before the file is opened: what another program writes in between then shows as a change
  // and is read later. The other way round it would be missed.
  seen_ = GetFileState(file_);
  const auto before = std::exchange(known_, {});
  TCacheFile file(file_, false);
  // An empty list is how every product begins, so that new links may be written to it.
  if (seen_ && seen_->size == 0 &&
      !ListFiles(file_.parent_path(), TProcLink::GetFileExtension(type_)).empty())
    error_mess_fl("The list " + Ostrel::ToUTF8String(file_) +
                  " is empty. The device links beside it are not found any more.");
  std::vector<std::shared_ptr<TProcLink>> links;
  for (const RdbTopic* topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false)) {
    known_[topic->name] = *topic;
    const auto old = before.find(topic->name);
    const bool isUnchanged = old != before.end() && old->second == *topic;
    auto link = isUnchanged ? listed(TQor_DecodeIllegalCharacters(topic->name)) : nullptr;
    if (!link) {
      // Also tried again for an unchanged entry when `listed` has no link for it. The registration
      // needs a shared_ptr that owns this object, or shared_from_this throws.
      link = MakeLinkOfItems(*GetLibrary(), product_, type_, *topic);
      if (link) link->SetRegistration(shared_from_this());
    }
    if (link) links.push_back(std::move(link));
  }
  return links;
}

int TProcLinkRegAndBuild::Change(const std::function<void(TCacheFile&)>& change) {
  TCacheFile file(file_, false);
  // Asked before Save, which itself alters the state of the file.
  const bool isAsSeen = GetFileState(file_) == seen_;
  change(file);
  if (!file.Save()) return -1;
  // What another program has written since the last reading is still to be read.
  if (isAsSeen && !file.TookOutsideChanges()) seen_ = GetFileState(file_);
  return 0;
}

int TProcLinkRegAndBuild::Put(const TProcLink& link) {
  const RdbTopic entry{TQor_EncodeIllegalCharacters(link.GetName()), GetLinkItems(link)};
  const int result = Change([&](TCacheFile& file) {
    RemoveOtherSpellings(file, link.GetName(), entry.name);
    file.AddTopic(entry.name, Form::stored);
    for (const auto& [item, value] : entry.items)
      file.AddItem(entry.name, item, value, Form::stored, Form::stored);
  });
  // Lets the next Read find the entry unchanged and take the listed link again. After a failed
  // save the old entry has to stay.
  if (result == 0) known_[entry.name] = entry;
  return result;
}

int TProcLinkRegAndBuild::Remove(std::string_view name) {
  return Change([&](TCacheFile& file) { RemoveOtherSpellings(file, name, {}); });
}
