/*
 * Builds a complete library on disk and hands out copies of it. WriteSampleLibrary starts from a
 * copy of the empty library, saves settings, profiles, curves and charts into it, and only then
 * calls WriteBooks, which opens the result with the engine. SampleLibrary gives the path of the
 * shared library, and SampleCopy duplicates it for a test that wants to write.
 */
#include "support/sample_library.h"

#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <stdexcept>
#include <string_view>

#include "platform/curves/curvecontent.h"
#include "support/library_tree.h"
#include "support/measurements.h"
#include "support/press_profile.h"

void WriteBooks(const fs::path& root);          // sample_books.cpp
void WriteLimitCharts(const fs::path& folder);  // sample_limit_charts.cpp
void AddMeasured(const fs::path& root);         // sample_presses.cpp

namespace {

constexpr std::string_view kIndexOfProcesses = R"([proc_global]
def_tag_print=crom_offs
def_tag_mon=calibrator
[proc_crom_offs]
type=print
subtype=xyzdevproc
nrinks=4
kink=3
inkn0=Cyan
grpn0=process
inkn1=Magenta
grpn1=process
inkn2=Yellow
grpn2=process
inkn3=Black
grpn3=process
illum=CIE Illuminant D50
)";

constexpr std::string_view kConfiguration =
    R"(Settings of this library. Lines without an equals sign are remarks.

[procunified]
Above 0 the tints of measured spot inks follow smooth curves through what was measured.
spectralspline=1
)";

constexpr std::string_view kVersionInfo =
    R"({"majorVersion":1,"minorVersion":0,"buildNumber":0,"creationTimestamp":1704067200000,"installTimestamp":1704067200000}
)";

void Require(bool done, const fs::path& what) {
  if (!done) throw std::runtime_error("Cannot write " + what.string());
}

void Save(const fs::path& file, std::string_view bytes) {
  fs::create_directories(file.parent_path());
  Require(SaveFile(file, bytes), file);
}

void SaveProfiles(const fs::path& folder) {
  const struct {
    const char* name;
    Press press;
  } presses[] = {{"ISOCoated_v2_eci.icc", Press("cmyk")},
                 {"Uncoated press.icc", Press("cmyk", {.gain = 0.15, .paper = 0.93, .density = 0.65})},
                 {"Seven inks.icc", Press("cmykogv")}};
  // The file name serves as the description in the profile, too.
  for (const auto& [name, press] : presses) Save(folder / name, ProfileOf(press, name));
  Save(folder / "srgb.icc", ScreenProfile());
}

void SaveCurves(const fs::path& root, const fs::path& curveRoot) {
  const std::string identity = Mavel::Format(DotGainData{});
  Save(root / "r/pit/cromalin.dgc", identity);
  Save(curveRoot / "identity.dgc", identity);
  // A single pair: 50 % becomes 65 %, a gain of 15.
  Save(curveRoot / "gain15.dgc", Mavel::Format(DotGainData{.pairs = {{50, 65}}}));
}

}  // namespace

void WriteSampleLibrary(const fs::path& root) {
  // The copy makes root itself, but needs its parent.
  fs::create_directories(root.parent_path());
  fs::copy(EmptyLibrary(), root, fs::copy_options::recursive);
  for (const char* const folder :
       {"w/icc", "r/gcr", "w/gcr", "w/devlinkref", "w/procref", "w/coltrfrm", "w/inklimit"})
    fs::create_directories(root / folder);
  Save(root / "qor_version_info.json", kVersionInfo);
  Save(root / "r/cmn/zelqor_proc.res", kIndexOfProcesses);
  Save(root / "w/cloudproc/zelqor_proc.res", "[proc_global]\n");
  Save(root / "w/cmn/qor.cfg", kConfiguration);
  Save(root / "r/cmn/crom_offs.meas", Measure(Press("cmyk"), ChartFor(Press("cmyk"))));
  SaveProfiles(root / "r/icc");
  // The curves lie beside the library, not in it, which is why SampleCopy copies the parent
  // folder.
  SaveCurves(root, root.parent_path() / "zel_data_dgc_v010");
  WriteLimitCharts(root / "r/inklimit/reference");
  // What the engine itself writes goes into the opened library.
  WriteBooks(root);
  AddMeasured(root);
}

const fs::path& SampleLibrary() {
  static const fs::path library = TQOR_SAMPLE_LIBRARY;
  return library;
}

// folder_ is declared before root, and so is ready when root takes its path.
SampleCopy::SampleCopy(const fs::path& parent)
    : folder_(parent), root(folder_.Path() / SampleLibrary().filename()) {
  const fs::path sample = SampleLibrary().parent_path();
  // A folder comes before its contents, so the target folder exists when its files are copied.
  for (fs::recursive_directory_iterator entry(sample), end; entry != end; ++entry) {
    const fs::path& from = entry->path();
    // With the sample in /a/lib, /a/lib/r/icc goes to lib/r/icc in the new folder.
    const fs::path to = folder_.Path() / from.lexically_relative(sample);
    if (!fs::is_directory(from))
      fs::copy_file(from, to);
    else if (from.filename() == "cache")
      entry.disable_recursion_pending();  // what other tests keep there comes and goes
    else
      fs::create_directory(to);
  }
}
