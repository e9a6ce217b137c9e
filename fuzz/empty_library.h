#pragma once

#include <boost/filesystem/operations.hpp>
#include <memory>

#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"

// A library that holds nothing. It lies in memory, as thousands of files are written in a second.
struct EmptyLibrary {
  EmptyLibrary() {
    for (const char* const place : {"r/cmn", "w/cmn", "w/idb"}) fs::create_directories(root / place);
    SaveFile(root / "r/cmn/zelqor_proc.res", "[proc_global]\nnrop = 0\n");
    TIlluminantFactory::WriteStandardIlluminants(root / "r/cmn");
    library = std::make_shared<TLibrary>(root, fs::path());
    library->Load();
  }

 private:
  const TemporaryFolder folder_{"/dev/shm"};

 public:
  const fs::path root = folder_.Path();
  std::shared_ptr<TLibrary> library;
};
