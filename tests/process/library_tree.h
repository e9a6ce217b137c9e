#pragma once

#include <boost/filesystem/operations.hpp>

#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"
#include "process/tprocfac.h"
#include "tqor/library.h"

// A folder tree that opens as a library and holds nothing of its own. It goes with the object.
struct LibraryTree {
  LibraryTree() {
    for (const char* const folder : {"r/cmn", "r/icc", "w/cmn", "w/icc"})
      fs::create_directories(root / folder);
    SaveFile(root / "r/cmn/zelqor_proc.res", kEmptyProcessIndex);
    TIlluminantFactory::WriteStandardIlluminants(root / "r/cmn");
  }

  std::shared_ptr<TQorLibrary> Open() const { return TQor_Init(root.string(), "", nullptr); }

  const TemporaryFolder folder;
  const fs::path root = folder.Path() / "library";
};
