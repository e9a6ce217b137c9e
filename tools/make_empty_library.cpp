// make_empty_library FOLDER: writes into a new folder what every library begins with: "library", which holds
// the lights of the CIE and empty lists of processes and device links, and the folder of its curves beside
// it. The engine makes all else when it is needed.

#include <boost/filesystem/operations.hpp>
#include <iostream>

#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"

int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "make_empty_library FOLDER\n";
    return 2;
  }
  const fs::path folder = fs::absolute(arguments[1]), root = folder / "library";
  for (const fs::path& part : {root / "r/cmn", root / "w/cmn", folder / "zel_data_dgc_v010"})
    fs::create_directories(part);
  bool isWritten = SaveFile(root / "r/cmn/zelqor_proc.res", "[proc_global]\nnrop = 0\n") &&
                   TIlluminantFactory::WriteStandardIlluminants(root / "r/cmn") == 0;
  for (const char* const product : {"dorvu", "coltrfrmpl", "orlend"}) {
    fs::create_directories(root / "w" / product);
    for (const char* const list :
         {"zelqor_proc_link.res", "qor_device_link.res", "qor_device_link_unified.res"})
      isWritten = isWritten && CreateFileIfMissing(root / "w" / product / list);
  }
  if (!isWritten) std::cerr << "Cannot write " << root << "\n";
  return isWritten ? 0 : 1;
}
