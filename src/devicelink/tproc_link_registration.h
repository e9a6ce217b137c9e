#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "library/tqorobj.h"
#include "platform/files/files.h"
#include "platform/files/paths.h"
#include "platform/text/topic_text.h"
#include "tqor/kinds.h"

class TCacheFile;
class TProcLink;

// The registry file of the links that a product has in one area, of one kind of link file. Whoever uses it
// has locked the loading of the library.
class TProcLinkRegAndBuild : public TQorObj, public std::enable_shared_from_this<TProcLinkRegAndBuild> {
 public:
  // "zelqor_proc_link.res", "qor_device_link.res" or "qor_device_link_unified.res"; empty for None.
  static std::string_view GetResourceFileName(ProcLink::FileType type);

  TProcLinkRegAndBuild(std::shared_ptr<TLibrary> library, const fs::path& file, std::string_view product,
                       ProcLink::FileType type, bool readOnly);

  const fs::path& GetPath() const { return file_; }
  const std::string& GetProduct() const { return product_; }
  ProcLink::FileType GetFileType() const { return type_; }
  bool IsReadOnly() const { return readOnly_; }  // lies in the read area

  // Whether others changed it since it was read. Own changes do not count.
  bool HasChanged() const { return GetFileState(file_) != seen_; }

  // All its links, without their tables. `listed` gives the link that so far stands for a name, or null; it
  // is taken again where nothing has changed. Entries whose processes are gone give none.
  using Listed = std::function<std::shared_ptr<TProcLink>(const std::string& name)>;
  std::vector<std::shared_ptr<TProcLink>> Read(const Listed& listed);

  // The entry of a link, new or in place of an older one. What other programs have written meanwhile stays.
  // 0, or -1 with nothing changed.
  int Put(const TProcLink& link);
  int Remove(std::string_view name);

 private:
  int Change(const std::function<void(TCacheFile&)>& change);

  const fs::path file_;
  const std::string product_;
  const ProcLink::FileType type_;
  const bool readOnly_;

  std::optional<FileState> seen_;          // of the file as it was last read or changed here
  std::map<std::string, RdbTopic> known_;  // the entries then, by their names
};
