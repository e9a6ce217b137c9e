// share_colours LIBRARY REPOSITORY TOKEN: an agency makes a strategy for its jobs and shares it through a
// repository. A printer who has never seen its press, its profiles or its colours fetches the strategy alone,
// and prints the same. The repository is the address of its server or, on the same machine, its folder; the
// token is that of somebody who may publish.

#include <tqor/cloud_exchange.h>
#include <tqor/inkdatabase.h>
#include <tqor/messages.h>
#include <tqor/process.h>
#include <tqor/strategy.h>
#include <tqor/strategy_items.h>
#include <tqor/strategy_jobs.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

namespace {

namespace fs = std::filesystem;
using TQor::Cloud::ColorObjectType;
using Library = std::shared_ptr<TQorLibrary>;

// Both sites find things by these names: MakeStrategy saves under them, Publish sends them, and
// ListArrived and Print look them up again. The spot ink keeps the name that it has in its first
// book, so that one has to exist there.
constexpr const char *kPress = "Agency press", *kPaper = "Newspaper", *kBook = "House colours",
                     *kSpotInk = "Orange", *kStrategy = "Advertisements";

// Turns a failed step into an exception, which main catches and prints.
void Require(bool done, const std::string& what) {
  if (!done) throw std::runtime_error(what);
}

// Chosen when the first argument is a pair: its text is added after the caller's words, as in
// "House colours: " and the reason.
template <class Result>
void Require(const std::pair<Result, std::string>& answer, const char* what) {
  Require(answer.first == Result::Success, std::string(what) + ": " + answer.second);
}

// A new folder for the two sites, which goes with them.
class Sites {
 public:
  Sites() {
    // mkdtemp overwrites the six X in place and makes the folder, so the name has to be a string
    // that can be written to.
    std::string name = (fs::temp_directory_path() / "sites-XXXXXX").string();
    Require(mkdtemp(name.data()) != nullptr, "There is no place for the sites");
    folder_ = name;
  }
  // A copy would remove the folder while the other still needs it.
  Sites(const Sites&) = delete;
  Sites& operator=(const Sites&) = delete;
  ~Sites() {
    // With an error code remove_all reports a failure instead of throwing, which would end the
    // program inside a destructor.
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
  }

  fs::path At(const char* site) const { return folder_ / site; }

 private:
  fs::path folder_;
};

// A copy of the library for one site, signed in to the repository.
Library OpenSite(const fs::path& original, const fs::path& root, const std::string& domain,
                 const std::string& token) {
  // Without the recursive option the contents of folders within the library would stay behind.
  fs::copy(original, root, fs::copy_options::recursive);
  const Library library = TQor_Init(root.string());
  Require(library != nullptr, "This is no library");
  // The manager is gone at the end of this line; later calls to the repository are given the
  // library alone.
  TQorVanuCloudConnectionManager(library).SetSessionCredentials(domain, token);
  return library;
}

void MakeStrategy(const Library& library) {
  // The list takes its type from the first pair, which is why only that one is spelt out.
  for (const auto& [original, name] : {std::pair("Sample press", kPress), {"crom_offs", kPaper}})
    Require(TQor_ProcSave(TQor_ProcDBNew(library, original), name, false, nullptr, nullptr) == 0,
            "This is not the sample library");
  const auto orange = TIDB_GetInk(library, "ClassicColors", kSpotInk);
  // The order counts: the book is made, filled and only then saved, and the first answer other
  // than 0 stops the chain.
  Require(TIDB_CreateInkBook(library, kBook, kBook, 1, 1, 1, TQor::InkBookType::Local, true, "M1") == 0 &&
              TIDB_AddInk(library, kBook, 0, 0, 0, orange, kSpotInk, false) == 0 &&
              TIDB_SaveBook(library, kBook) == 0,
          "The ink book cannot be made");
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kPress, kPaper, {});
  // Added before the strategy is saved, so that the saved one refers to the ink book.
  TQor_ColTransfAdvItemAdd(strategy, -1, kSpotInk, kBook);
  Require(TQor_ColTransfSave(strategy, kStrategy) == 0, "The strategy cannot be saved");
}

void Publish(const Library& library, const Cloud::UbaInfo& account) {
  // What a strategy depends on comes first.
  for (const auto& [name, type] : {std::pair(kPress, ColorObjectType::Profile),
                                   {kPaper, ColorObjectType::Profile},
                                   {kBook, ColorObjectType::InkBook},
                                   {kStrategy, ColorObjectType::Strategy}})
    Require(TQor_PublishColorObjectToCloud(library, {name, type, account}, {}), name);
}

using Pixel = std::array<unsigned char, 4>;
// A row is a pixel, named by the entry of kNames at the same index. The fifth byte belongs to the
// spot ink, as Print puts that last in its list, so a press of four inks is needed: 0, 0, 0, 0,
// 255 is solid orange alone.
constexpr std::array<std::array<unsigned char, 5>, 4> kPage{
    {{0, 0, 0, 0, 0}, {115, 36, 0, 0, 0}, {0, 0, 0, 0, 255}, {60, 40, 40, 200, 0}}};
constexpr const char* kNames[] = {"paper", "sky", "orange", "shadow"};

std::array<Pixel, 4> Print(const Library& library) {
  const auto strategy = TQor_ColTransfDBNew(library, kStrategy);
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kPress));
  inks.push_back(TIDB_GetInk(library, kBook, kSpotInk));
  std::array<Pixel, 4> printed{};
  // The inks are given in the order of the bytes in a pixel, and converting happens between this
  // call and TQor_ColTransfEndConvert.
  Require(TQor_ColTransfInitConvert(strategy, inks) == 0, "The strategy does not convert");
  // The pixels lie one after another, so the address of the first is enough: 4 pixels, 20 bytes in
  // and 16 out.
  TQor_ColTransfConvertAligned(strategy, kPage[0].data(), printed[0].data(), kPage.size());
  TQor_ColTransfEndConvert(strategy);
  return printed;
}

// An empty handle means that the site lacks the object; it is left out of the list, and that is no
// failure.
void ListArrived(const Library& library) {
  for (const char* const press : {kPress, kPaper})
    if (TQor_ProcDBNew(library, press)) std::printf("  the profile \"%s\"\n", press);
  if (TIDB_GetInk(library, kBook, kSpotInk)) std::printf("  the ink \"%s\" of \"%s\"\n", kSpotInk, kBook);
}

}  // namespace

int main(int count, char** arguments) try {
  Require(count == 4, "share_colours LIBRARY REPOSITORY TOKEN");
  // Declared before the libraries, so that the folders go after these handles to them.
  const Sites sites;
  // Both copies come from the original before the strategy is made, so what the studio adds later
  // can reach the printer only through the repository.
  const Library studio = OpenSite(arguments[1], sites.At("studio"), arguments[2], arguments[3]),
                printer = OpenSite(arguments[1], sites.At("printer"), arguments[2], arguments[3]);
  const auto accounts = TQor_ListVanuCloudAccounts(studio, Cloud::CloudAccountFilter::CanPublish);
  Require(!accounts.empty(), "The repository tells of no account where this token may publish");
  const Cloud::UbaInfo& agency = accounts.front();
  MakeStrategy(studio);
  Publish(studio, agency);
  Require(TQor_DownloadColorObjectFromCloud(printer, {kStrategy, ColorObjectType::Strategy, agency}, {}, {}),
          "The printer gets no strategy");

  std::printf("The printer has fetched the strategy, and with it came:\n");
  ListArrived(printer);
  const auto here = Print(studio), there = Print(printer);
  std::printf("\nWhat both print, inks from 0 to 255:\n             agency             printer\n");
  for (std::size_t i = 0; i < kPage.size(); ++i) {
    std::printf("  %-8s", kNames[i]);
    for (const Pixel& pixel : {here[i], there[i]})
      std::printf("   %4d%4d%4d%4d", pixel[0], pixel[1], pixel[2], pixel[3]);
    std::printf("\n");
  }
  // Every byte has to agree; a difference of 1 in one ink already gives exit code 1.
  return here == there ? 0 : 1;
} catch (const std::exception& failure) {
  // The libraries and their folders are already gone here, as the locals of the try block end
  // before its handler runs.
  std::fprintf(stderr, "%s\n%s", failure.what(), TQor_TakeMessages().c_str());
  return 1;
}
