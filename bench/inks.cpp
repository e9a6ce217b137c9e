// Large ink books against their documents alone, the search for inks of a colour, the colours of inks printed
// over each other on all threads against one, and the inverse of a profile of seven inks against one of four,
// and against its own table.
//
// Prints a line for each case: its name, millions of inks or colours a second of the engine and of the peer,
// their ratio.

#include <cmath>
#include <iostream>
#include <nlohmann/json.hpp>
#include <random>
#include <string>

#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"
#include "support/sample_library.h"

namespace {

// Needs the book "Spots" to lie in the library's files already. The peer parses the same JSON
// without building inks from it, so the ratio shows what the engine adds to plain parsing.
void MeasureBooks(const Comparison& comparison, const std::shared_ptr<TLibrary>& library) {
  constexpr int kInks = 5'000;
  const auto parse = [&](const char* folder) {
    const fs::path file = library->GetPath("idb." + std::string(folder), "Spots", "json", "w");
    if (nlohmann::json::parse(*ReadFile(file)).empty()) std::abort();
  };
  const auto open = [&] {
    const auto books = TInkBookJsonFactory::Create(library);
    // The count has to equal the 5'000 that main passes to WriteBook, so change both together, or
    // the benchmark aborts.
    if (books->FindBook("Spots")->GetNumberOfInks() != kInks) std::abort();
  };
  comparison.Run("open a book", kInks, open, [&] { parse("inks"); });
  const auto readTints = [&] {
    // A new factory for each run puts the opening of the book into the time as well, which is why
    // the peer parses the inks and not just their tints.
    const auto books = TInkBookJsonFactory::Create(library);
    for (const InkHandle& ink : books->FindBook("Spots")->GetInks()) ink->LoadAllData();
  };
  const auto parseTints = [&] {
    parse("inks");
    parse("tintsandoverprints");
  };
  comparison.Run("read all tints", kInks, readTints, parseTints);
}

// Against looking at each ink.
void MeasureSearch(const Comparison& comparison, const std::shared_ptr<TLibrary>& library) {
  const auto database = library->GetInkDatabase();
  // Held until the function returns, hence through both sides of the comparison.
  const auto lock = database->Lock();
  const auto book = database->GetBook("Many spots");
  const auto wanted = database->NewColorInk("lab", std::array{55.0, 20.0, -12.0}, 0);
  const auto inks = book->GetInks();
  const auto search = [&] {
    TInkBook::Closest closest;
    // Ten inks have to come back, so a book with fewer would abort here.
    book->FindClosestInks(*wanted, TQor::DifferenceFunction::CIE2000, 10, closest);
    if (closest.size() != 10) std::abort();
  };
  // One Lab value for each ink, with no colour difference and no sorting: less work than a full
  // search ink by ink would take.
  const auto lookAtEach = [&] {
    for (const InkHandle& ink : inks)
      if (!ink->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light)) std::abort();
  };
  comparison.Run("closest inks", static_cast<double>(inks.size()), search, lookAtEach);
}

// Takes the same constructors and differs from its base in one answer alone, so both can be made
// from the same inks and have to give equal colours.
class OneThread : public TProcInk {
 public:
  using TProcInk::TProcInk;
  bool SupportsParallelConversion() const override { return false; }
};

void MeasureColours(const Comparison& comparison, const std::shared_ptr<TLibrary>& library) {
  // kInks sets how many device values make up a colour, so it has to match the number of inks in
  // "process".
  constexpr int kColours = 100'000, kInks = 4;
  const auto inks = library->GetInkDatabase()->GetInks("process");
  std::mt19937 random(1);
  std::vector<double> any(kColours * kInks), bytes;
  for (double& value : any) value = std::uniform_real_distribution<double>(0, 1)(random);
  // Rounds to steps of 1/255: 0.501 becomes 128 / 255, about 0.50196. An ink then has at most 256
  // different values, which recur often among 100'000 colours.
  for (const double value : any) bytes.push_back(std::round(value * 255) / 255);

  std::vector<double> onAll(3 * kColours), onOne(3 * kColours);
  const auto measureModel = [&](const std::string& name, TQor::OverprintModel model) {
    const TProcInk::Inks made{.inks = inks, .overprintModel = model};
    const auto proc = std::make_shared<TProcInk>(library, made);
    const auto slow = std::make_shared<OneThread>(library, made);
    const auto measure = [&](const char* values, const std::vector<double>& device) {
      comparison.Run((name + ", " + values).c_str(), kColours, [&] { proc->ToXYZ(device, onAll, {}); },
                     [&] { slow->ToXYZ(device, onOne, {}); });
      // Run has called both sides by now, so both buffers are filled. The comparison is exact, to
      // the last bit of each double, and a difference is printed without ending the program.
      if (onAll != onOne) std::cout << "The threads disagree.\n";
    };
    measure("any values", any);
    measure("bytes", bytes);
  };
  measureModel("by the inks", TQor::OverprintModel::Classic);
  measureModel("by technique", TQor::OverprintModel::Generic);
}

void MeasureInverse(const Comparison& comparison, const std::shared_ptr<TLibrary>& library) {
  constexpr int kColours = 10'000;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyL(10, 95), anyChroma(-60, 60);
  std::vector<double> labs;
  // Braces evaluate their elements from left to right, so the fixed seed yields the same colours
  // in each run.
  for (int i = 0; i < kColours; ++i)
    labs.insert(labs.end(), {anyL(random), anyChroma(random), anyChroma(random)});
  const auto open = [&](const char* name) {
    const TICCDeviceProf profile(SampleLibrary() / "r/icc" / name);
    return std::make_shared<TProcICCDev>(library, profile.GetProfile());
  };
  const auto findInks = [&](TProc& proc, int count, bool byTable) {
    // Room for all inks of each colour: seven inks and 10'000 colours take 70'000 values.
    std::vector<double> device(static_cast<std::size_t>(count) * proc.GetNrInks());
    const TProc::FromLabOptions options{.prefersProfileTable = byTable};
    if (proc.FromLab(std::span(labs).first(3 * count), device, {}, options) != 0) std::abort();
  };
  const char *const seven = "Seven inks.icc", *const four = "ISOCoated_v2_eci.icc";
  // The profile is opened inside the timed work, so its preparation counts. With an amount of 1
  // the speeds are tiny, 2e-06 for half a second; the ratio is what to read.
  comparison.Run(
      "inverses of seven inks", 1, [&] { findInks(*open(seven), 1, false); },
      [&] { findInks(*open(four), 1, false); });
  // Opened once for both sides. Run calls each of them once before timing, which keeps work done
  // only at first use out of the result.
  const auto profile = open(seven);
  comparison.Run(
      "colours by the inverse", kColours, [&] { findInks(*profile, kColours, false); },
      [&] { findInks(*profile, kColours, true); });
}

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  // Declared before the handle, so it is destroyed after the library is released. The books are
  // written before TQor_Init opens the folder.
  const SampleCopy sample;
  WriteBook(sample.root, "Spots", 5'000);
  WriteBook(sample.root, "Many spots", 20'000);
  const auto handle = TQor_Init(sample.root.string());
  const auto library = handle->Get();
  MeasureBooks(comparison, library);
  MeasureSearch(comparison, library);
  MeasureColours(comparison, library);
  MeasureInverse(comparison, library);
}
