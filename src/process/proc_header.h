#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"
#include "platform/files/paths.h"
#include "tqor/procinfo.h"

class TProcRegAndBuild;

inline constexpr std::size_t kLongestProcName = 255;

// What the library keeps of a process while its colours are not loaded.
struct ProcHeader {
  std::string name;          // at most kLongestProcName bytes, like the other texts of this group
  std::string fileName;      // without folder and extension; empty: the name
  std::string guiName;       // as people see it; empty: the name
  std::string proposedName;  // that it would get if it were free
  std::string type;          // "print", "mon", "spec", "xyz", "lab", "lab_wp", "scan" and others
  std::string subtype;       // the kind: "iccdevproc", "partproc", "xyzdevproc", "inkproc", "mc", "nandk"
  std::string proofer, inklimit, eplname, meascondition;

  std::string userName;  // at most 32 bytes
  std::string date, illum, substrate, screen, inktype, orlendid;
  double colourTemperature = 0;  // of the illuminant

  struct Ink {
    std::string name, group;  // the group is the ink's book

    bool operator==(const Ink&) const = default;
  };
  std::vector<Ink> inks;
  std::vector<int> inkIds;  // one for each ink
  std::vector<int> saturatedInks;
  int kInk = -1;  // which ink is the black one

  // What colour records hold for no ink and for a solid.
  double white = 0, full = 0;
  std::vector<double> spectrum;

  int extref = 0, ucpr = 0, version = 0;
  bool isProof = false, isComplete = false, isTable = false, supportsColourDatabase = false, isEdited = false,
       isSpectral = false;

  // Where it is listed, and the file it was listed from (for an ICC profile, the folder).
  std::shared_ptr<TProcRegAndBuild> registration;
  fs::path sourcePath;
  fs::path profile;  // the file of an ICC profile, however its name is spelled
  // The file with its colours as it was when the rest here was read; nothing when that is in doubt.
  std::optional<FileState> file;
  bool isInDatabase = false;
};

// Files that tell of more inks are damaged.
inline constexpr int kMostInks = 64;

// The header with those inks alone, in that order. They keep their ids.
ProcHeader SelectInks(ProcHeader whole, std::span<const int> inks);

// The header of a process of which nothing else is known.
ProcHeader MakeProcHeader(const TQor::ProcInfo& info);

// What older files leave to the type and subtype.
struct ValueRange {
  double white, full;
};
ValueRange GetValueRangeOfType(std::string_view type);
bool IsSpectralKind(std::string_view type, std::string_view subtype);
// The header of a process with colours, without a name and inks.
ProcHeader MakeHeaderOfKind(std::string_view type, std::string_view subtype = {});
