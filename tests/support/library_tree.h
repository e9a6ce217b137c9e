#pragma once

#include <boost/filesystem/operations.hpp>
#include <map>
#include <memory>
#include <string>

#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"
#include "tqor/library.h"

// Makes the folders of device links, with registries that list none.
inline void AddProducts(const fs::path& root) {
  for (const char* const product : {"dorvu", "coltrfrmpl", "orlend", "hidden1554"}) {
    fs::create_directories(root / "w" / product);
    for (const char* const registry :
         {"zelqor_proc_link.res", "qor_device_link.res", "qor_device_link_unified.res"})
      CreateFileIfMissing(root / "w" / product / registry);
  }
}

// Every file with its content, and every folder.
inline std::map<fs::path, std::string> ContentOf(const fs::path& root) {
  std::map<fs::path, std::string> content;
  for (const auto& entry : fs::recursive_directory_iterator(root))
    content[entry.path()] = ReadFile(entry.path()).value_or("");
  return content;
}

// A folder tree that opens as a library and holds nothing of its own. It goes with the object.
struct LibraryTree {
  LibraryTree() {
    for (const char* const cmn : {"r/cmn", "w/cmn"}) fs::create_directories(root / cmn);
    SaveFile(root / "r/cmn/zelqor_proc.res", "[proc_global]\nnrop = 0\n");
    AddProducts(root);
    fs::copy(Illuminants(), root / "r/cmn", fs::copy_options::recursive);
  }

  std::shared_ptr<TQorLibrary> Open() const { return TQor_Init(root.string()); }

  std::map<fs::path, std::string> Content() const { return ContentOf(folder.Path()); }

  const TemporaryFolder folder;
  const fs::path root = folder.Path() / "library";

 private:
  // Written once: that waits for the disk.
  static fs::path Illuminants() {
    static const TemporaryFolder illuminants;
    static const int written = TIlluminantFactory::WriteStandardIlluminants(illuminants.Path());
    return written == 0 ? illuminants.Path() : fs::path();
  }
};
