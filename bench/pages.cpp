// How far images are from single colours, on pages as a press gets them.
//
// Random jobs print the separation of a photograph, flat tints of one to three inks and their overprints, and
// vignettes between such tints: once as an image and once as single colours, which take no tables. A row for
// each kind of strategy and of source tells how many pixels differ by more than 1 and by more than 3 (CIE
// 1976, relative to the paper, as the press tells its colours), and by how much at most. Then come the jobs
// with the worst pixels, and how far both are from the colour on the source.
//
//   --jobs N     so many jobs (200)
//   --from N     from this seed on (1)
//   --only TEXT  of these the ones that have it in their description, such as Proof, limit or "cmykogv white
//   to"
//   --seed N     this job alone, with more of its pixels, and what becomes of them without each setting
//   --worst N    so many of the worst jobs (30)
//   --misses F   adds a line for each pixel that is more than 1 off to this file
//   --quick      a fifth of the colours of each job
//   --threads N  on so many cores (all that the program may use), after whatever else runs there

#include <sched.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <iomanip>
#include <iterator>
#include <optional>
#include <set>
#include <span>
#include <sstream>

#include "platform/parallel/parallel_for.h"
#include "random_jobs.h"
#include "separations.h"
#include "tqor/strategy_inks.h"

namespace {

using Lab = std::array<double, 3>;
using Bytes = std::vector<std::uint8_t>;

// Pixels have this size whatever the job, so they can be kept in a set and copied between programs
// as plain bytes. Inks that a job lacks stay 0.
constexpr int kMostInks = 9;  // of a source or a press, with spot inks
using Pixel = std::array<std::uint8_t, kMostInks>;

enum Part { photograph, tints, vignettes, kParts };
constexpr std::array<const char*, kParts> kPartNames{"photograph", "tints", "vignettes"};

// ---- pages ----

class Page {
 public:
  // `separation` has the pixels of a photograph, with a byte for each ink of the source.
  Page(const RandomJob& job, const Bytes& separation, int colours)
      : process_(RandomJob::CountInks(job.source)),
        inks_(process_ + static_cast<int>(std::ssize(job.spots))),
        dice_(job.seed) {
    // Half the colours come from the photograph, a sixth are tints and a third lie on vignettes:
    // of 3000 that is 1500, 500 and 50 vignettes of 20. Add drops repeated ones, so a page may
    // have fewer.
    for (int i = 0; i < colours / 2; ++i) Add(photograph, TakePixel(separation));
    for (int i = 0; i < colours / 6; ++i) Add(tints, dice_.Below(2) ? RollTint() : Overprint());
    constexpr int kOfVignette = 20;
    for (int i = 0; i < colours / 3; i += kOfVignette) {
      const Pixel from = RollTint(), to = dice_.Below(4) ? RollTint() : Pixel{};
      for (int step = 0; step < kOfVignette; ++step) {
        // One place for all inks keeps the colour on the straight line between both ends: from 200
        // to 0, a place of 0.25 gives 150.
        const double place = dice_.Between(0, 1);
        Pixel pixel{};
        for (int ink = 0; ink < inks_; ++ink)
          pixel[ink] = static_cast<std::uint8_t>(std::lround(std::lerp(from[ink], to[ink], place)));
        Add(vignettes, pixel);
      }
    }
  }

  std::vector<Pixel> pixels;
  std::vector<Part> parts;  // of each

 private:
  // What pages may have.
  static constexpr int kMostInk = 320;  // percent

  // Each colour once.
  void Add(Part part, const Pixel& pixel) {
    // A repeated colour adds to neither list, so parts and pixels keep the same indices. A tint
    // that the photograph has already counts as photograph, because that is filled in first.
    if (!seen_.insert(pixel).second) return;
    parts.push_back(part);
    pixels.push_back(pixel);
  }

  // Under some of them lies, or over them, a tint of a spot ink.
  Pixel TakePixel(const Bytes& separation) {
    Pixel pixel{};
    // Pixels lie packed in the separation, process_ bytes each, and it must hold at least one.
    // With four inks, number 7 begins at byte 28.
    const auto first =
        separation.begin() + process_ * dice_.Below(static_cast<int>(separation.size()) / process_);
    std::copy_n(first, process_, pixel.begin());
    if (inks_ > process_ && dice_.Below(4) == 0)
      pixel[process_ + dice_.Below(inks_ - process_)] = RollAmount();
    return pixel;
  }

  // Never 0: full tone when Below(3) gives 0, otherwise from 1 to 255.
  std::uint8_t RollAmount() { return static_cast<std::uint8_t>(dice_.Below(3) ? 1 + dice_.Below(255) : 255); }
  Pixel RollTint() {
    Pixel tint{};
    for (int i = dice_.Below(3); i >= 0; --i) tint[dice_.Below(inks_)] = RollAmount();
    return tint;
  }
  // Lays two tints over each other, where an ink that is in both keeps the larger amount instead
  // of the sum, and rolls again until the total is within the limit. 320 percent are 816 in bytes:
  // three solid inks with 765 pass, four with 1020 do not.
  Pixel Overprint() {
    for (;;) {
      Pixel both = RollTint();
      int sum = 0;
      for (int ink = 0; const std::uint8_t amount : RollTint())
        sum += both[ink] = std::max(both[ink], amount), ++ink;
      if (sum <= kMostInk * 255 / 100) return both;
    }
  }

  // process_ has to stand before inks_: members are initialised in the order of their declaration,
  // and inks_ is computed from process_.
  const int process_, inks_;
  // Starts from the seed of the job, so that the same job with as many colours gets the same page
  // again, as when --seed repeats it.
  Dice dice_;
  std::set<Pixel> seen_;
};

// ---- printing ----

class Printer {
 public:
  Printer(const std::shared_ptr<TQorLibrary>& library, const RandomJob& job)
      : library_(library), job_(job), press_(TQor_ProcDBNew(library, job.press.c_str())) {
    Require(press_ != nullptr, TQor_TakeMessages());
    const auto source = TQor_ProcDBNew(library, job.source.c_str());
    Require(source != nullptr, TQor_TakeMessages());
    // The order counts: first the inks of the source, then the spot inks as the job lists them,
    // just as Page lays out the bytes of a pixel.
    inks_ = TQor_ProcGetInks(source);
    strategy_ = TQor_ColTransfNew(library, TQor::ColTransfType(job.kind + 1), "dorvu", job.source.c_str(),
                                  job.press.c_str(), {});
    for (const auto& setting : job.settings) setting.set(strategy_);
    for (const auto& [book, name] : job.spots) inks_.push_back(TIDB_GetInk(library, book, name));
    source_ = job.spots.empty() ? source : TQor_ProcUnifiedNew(library, inks_, job.source.c_str(), 3, "");
  }

  // For each pixel the inks of the press; nothing when that fails.
  enum class By { tables, singleColours };
  // Sets the strategy up, converts all pixels in one call and ends the conversion, so that the
  // next call can choose the other way. The callers take an empty result as failure and then ask
  // WhyNot.
  std::vector<Pixel> Print(const std::vector<Pixel>& pixels, By way) const {
    Bytes page;
    for (const Pixel& pixel : pixels) page.insert(page.end(), pixel.begin(), pixel.begin() + inks_.size());
    if (TQor_ColTransfInitConvert(strategy_, inks_, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, job_.mask,
                                  nullptr, nullptr, nullptr, way == By::singleColours) != 0)
      return {};
    // The strategy sets the distance from one printed pixel to the next. Only the first
    // CountInks() bytes of each are kept, so there must be at least as many channels.
    const int channels = TQor_ColTransfGetNumberOfOutputInks(strategy_);
    Bytes printed(pixels.size() * channels);
    const int status =
        TQor_ColTransfConvertAligned(strategy_, page.data(), printed.data(), static_cast<int>(pixels.size()));
    std::vector<Pixel> result(status == 0 ? pixels.size() : 0);
    for (std::size_t i = 0; i < result.size(); ++i)
      std::copy_n(&printed[i * channels], CountInks(), result[i].begin());
    TQor_ColTransfEndConvert(strategy_);
    return result;
  }
  std::string WhyNot() const { return TQor_ColTransfGetError(strategy_); }

  int CountInks() const { return TQor_ProcGetNrInks(press_); }
  Lab ColourOf(const Pixel& printed, bool isRelative = true) const {
    return Tell(press_, printed, isRelative);
  }
  // From the one that the pixel has on the source.
  double Miss(const Pixel& pixel, const Pixel& printed) const {
    // Both colours are told in the same way: relative to the paper, unless the strategy has the
    // absolute intent, where the colour of the paper counts as well.
    TQor::RenderingIntent intent{};
    TQor_ColTransfGetProfileInfo(strategy_, nullptr, nullptr, nullptr, &intent, nullptr, nullptr, nullptr);
    const bool isRelative = intent != TQor::RenderingIntent::Absolute;
    return Apart(Tell(source_, pixel, isRelative), ColourOf(printed, isRelative));
  }

  // The straight distance in Lab: 50 0 0 and 52 2 1 are 3 apart, the root of 4 + 4 + 1.
  static double Apart(const Lab& a, const Lab& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
  }

 private:
  static Lab Tell(const std::shared_ptr<TProc>& proc, const Pixel& pixel, bool isRelative) {
    std::array<double, kMostInks> device;
    // The process wants light instead of ink: no ink is 1, solid ink 0 and a byte of 51 is 0.8.
    // Bytes beyond the inks in use become 1.
    std::ranges::transform(pixel, device.begin(), [](int ink) { return 1 - ink / 255.0; });
    Lab lab;
    Require(TQor_ProcToLAB(proc, isRelative, device.data(), lab.data()) == 0, "A press tells no colours.");
    return lab;
  }

  const std::shared_ptr<TQorLibrary> library_;
  // Only refers to the job, which must outlive the printer.
  const RandomJob& job_;
  const std::shared_ptr<TProc> press_;
  std::shared_ptr<TProc> source_;
  std::vector<std::shared_ptr<TInk>> inks_;
  RandomJob::Strategy strategy_;
};

// ---- comparing ----

// Plain, to go from one program to another.
struct Case {
  Part part;
  // The first is in inks of the source, the other two in inks of the press; off is how far these
  // two are from each other.
  Pixel pixel, image, single;
  double off;
};
struct Result {
  struct Count {
    int pixels, over1, over3;
    double worst;
  };
  std::array<Count, kParts> counts;
  Case worst;
  bool failed;
  // An array, as a string would point to memory of the program that wrote it.
  char error[300];
  double seconds;  // of processor time
};

// Prints the same page both ways and pairs the results by index. If the image fails, single
// colours are not tried, so that WhyNot still tells of the image. The callers take no cases at all
// as failure.
std::vector<Case> Compare(const Printer& printer, const Page& page) {
  const auto image = printer.Print(page.pixels, Printer::By::tables);
  const auto single = image.empty() ? image : printer.Print(page.pixels, Printer::By::singleColours);
  std::vector<Case> cases;
  for (std::size_t i = 0; i < single.size(); ++i)
    cases.push_back({page.parts[i], page.pixels[i], image[i], single[i],
                     Printer::Apart(printer.ColourOf(image[i]), printer.ColourOf(single[i]))});
  return cases;
}

std::string Percents(std::span<const std::uint8_t> inks) {
  std::string text;
  for (const int ink : inks) text += (text.empty() ? "" : " ") + std::to_string(std::lround(ink / 2.55));
  return text;
}

void Show(const Printer& printer, const RandomJob& job, const Case& one) {
  const auto tell = [&](const char* how, const Pixel& printed) {
    const auto [L, a, b] = printer.ColourOf(printed);
    std::printf("    %s %s, Lab %.0f %.0f %.0f, misses by %.1f\n", how,
                Percents(std::span(printed).first(printer.CountInks())).c_str(), L, a, b,
                printer.Miss(one.pixel, printed));
  };
  const auto inks = RandomJob::CountInks(job.source) + job.spots.size();
  std::printf("  %.1f off, %s, %s (bytes", one.off, kPartNames[one.part],
              Percents(std::span(one.pixel).first(inks)).c_str());
  // The bytes too, because percents are rounded: 127 and 128 both read 50.
  for (std::size_t ink = 0; ink < inks; ++ink) std::printf(" %d", one.pixel[ink]);
  std::printf(")\n");
  tell("image ", one.image);
  tell("single", one.single);
}

std::string Describe(const Printer& printer, const RandomJob& job, const Case& one) {
  const auto inksOf = [&](const Pixel& printed) {
    return Percents(std::span(printed).first(printer.CountInks()));
  };
  std::ostringstream line;
  line << std::fixed << std::setprecision(1) << one.off << ", " << kPartNames[one.part] << ", image "
       << inksOf(one.image) << " misses by " << printer.Miss(one.pixel, one.image) << ", single "
       << inksOf(one.single) << " by " << printer.Miss(one.pixel, one.single) << ", " << job.Describe()
       << '\n';
  return line.str();
}

// ---- all jobs ----

int CountCores() {
  cpu_set_t cores;
  sched_getaffinity(0, sizeof cores, &cores);
  return CPU_COUNT(&cores);
}

struct Options {
  int jobs = 200, from = 1, seed = -1, threads = CountCores(), colours = 3000, shown = 30;
  std::string only{}, misses{};
};

// Does its work with the engine in forked programs and none of it in the parent: fork carries over
// only the thread that calls it, so any threads of the engine would be missing in the copies. The
// programs find the presses as files under copy_ and hand results back through shared memory, or
// just print.
class Jobs {
 public:
  Jobs(const Options& options, std::vector<RandomJob> jobs) : options_(options), jobs_(std::move(jobs)) {}

  std::vector<Result> Run() {
    // One program with all cores makes the presses. It has ended when this returns, so the next
    // ones find the files complete.
    InPrograms(1, options_.threads, [&] { MakePresses(); });
    // Mapped before the fork and shared, so that parent and children see the same bytes. In a
    // plain vector each child would write to a copy of its own.
    void* const memory = mmap(nullptr, sizeof(std::atomic<int>) + jobs_.size() * sizeof(Result),
                              PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Require(memory != MAP_FAILED, "There is no memory for the results.");
    auto& next = *new (memory) std::atomic<int>(0);
    const std::span results(reinterpret_cast<Result*>(&next + 2), jobs_.size());
    InPrograms(options_.threads, 1, [&] {
      const auto library = TQor_Init(copy_.root.string());
      // Each program takes the next number until none is left, so no job is done twice and no two
      // programs write to the same result. Each draws one number too many: with 200 jobs and 8
      // programs the counter ends at 208.
      for (std::size_t number; (number = next++) < jobs_.size();)
        results[number] = Examine(library, jobs_[number]);
    });
    return {results.begin(), results.end()};
  }

  void ShowWorst(const std::vector<Result>& results) {
    std::vector<int> order;
    for (std::size_t i = 0; i < results.size(); ++i)
      if (!results[i].failed && results[i].worst.off > 1) order.push_back(static_cast<int>(i));
    std::ranges::sort(order, std::greater(), [&](int number) { return results[number].worst.off; });
    order.resize(std::min<std::size_t>(order.size(), options_.shown));
    InPrograms(1, 1, [&] {
      const auto library = TQor_Init(copy_.root.string());
      for (const int number : order) {
        int pixels = 0, over1 = 0;
        // The share is over all parts together: 60 of 2400 pixels print as 2.5 %. A job in this
        // list has at least its worst pixel, so the divisor is not 0.
        for (const auto& count : results[number].counts) pixels += count.pixels, over1 += count.over1;
        std::printf("%s: %.1f %% more than 1 off\n", jobs_[number].Describe().c_str(),
                    100.0 * over1 / pixels);
        Show(Printer(library, jobs_[number]), jobs_[number], results[number].worst);
      }
    });
  }

  // The only job.
  void ShowJob() {
    InPrograms(1, options_.threads, [&] {
      MakePresses();
      const auto library = TQor_Init(copy_.root.string());
      const RandomJob& job = jobs_[0];
      std::printf("%s\n", job.Describe().c_str());
      const Page page(job, ReadPhotograph(job), options_.colours);
      const Printer printer(library, job);
      auto cases = Compare(printer, page);
      if (cases.empty()) return void(std::printf("%s\n", printer.WhyNot().c_str()));
      std::ranges::sort(cases, std::greater(), &Case::off);
      constexpr int kShown = 12, kTriedAgain = 200;
      for (const Case& one : std::span(cases).first(kShown)) Show(printer, job, one);
      cases.resize(std::min<std::size_t>(cases.size(), kTriedAgain));
      ShowWithoutSettings(library, job, cases);
    });
  }

 private:
  // Each on so many cores, as the command "nice" starts it.
  template <class Work>
  static void InPrograms(int programs, int cores, const Work& work) {
    // Text still in the buffer would be copied by each fork and come out once per program.
    std::fflush(stdout);
    std::vector<pid_t> running;
    for (int i = 0; i < programs; ++i) {
      running.push_back(fork());
      // The parent goes on with the next program. A failed fork gives -1 and gets here too; the
      // check below catches it.
      if (running.back() != 0) continue;
      if (nice(10) == -1) std::perror("nice");
      HaveThreads(cores);
      work();
      // _exit neither flushes stdout nor runs destructors. The first is done here by hand; the
      // second keeps a child from destroying its copies of the parent's objects, copy_ among them.
      std::fflush(stdout);
      _exit(0);
    }
    for (const pid_t program : running) {
      int status = -1;
      Require(program > 0 && waitpid(program, &status, 0) == program && status == 0, "A program failed.");
    }
  }
  // The engine counts the cores at its first loop. Later the system may move the program to others.
  static void HaveThreads(int count) {
    cpu_set_t all, some;
    CPU_ZERO(&some);
    sched_getaffinity(0, sizeof all, &all);
    // Picks the first allowed cores, or all of them if there are fewer than count: from 2, 3, 6
    // and 7 a count of 2 takes 2 and 3.
    for (int core = 0; core < CPU_SETSIZE && CPU_COUNT(&some) < count; ++core)
      if (CPU_ISSET(core, &all)) CPU_SET(core, &some);
    sched_setaffinity(0, sizeof some, &some);
    // Does nothing but be that first loop. It must run between the two changes of affinity, while
    // only the chosen cores are visible.
    TQor::ParallelFor([](int, int) { return 0; }, count + 1, 1);
    sched_setaffinity(0, sizeof all, &all);
  }

  fs::path PathOfPhotograph(const std::string& source) const { return copy_.root / (source + " photograph"); }
  // The file has no header, just a byte for each ink and then the next pixel, as MakePresses saved
  // them; that has to run first.
  Bytes ReadPhotograph(const RandomJob& job) const {
    std::ifstream file(PathOfPhotograph(job.source).string(), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // And some pixels of the photograph on each source.
  void MakePresses() const {
    constexpr int kPixels = 50'000;
    std::set<std::string> presses, sources;
    // Sets, so that a press that many jobs share is made once. Sources are presses too, since
    // Printer opens them in the same way.
    for (const RandomJob& job : jobs_) presses.insert({job.source, job.press}), sources.insert(job.source);
    {
      const auto library = TQor_Init(copy_.root.string());
      TQor_ProcFacDisableDBSearch(library, true);  // each is to be new
      presses_of_jobs::MakeBook(library);
      for (const std::string& press : presses) presses_of_jobs::Make(library, press);
    }
    const Separations separations(copy_.root);
    for (const std::string& source : sources) {
      const auto planes = separations.MakePhotograph(source.c_str());
      Dice dice(1);
      std::string pixels;
      for (int i = 0; i < kPixels; ++i) {
        const int pixel = dice.Below(static_cast<int>(planes[0].size()));
        // From one plane for each ink to packed pixels, the order that TakePixel reads. With four
        // inks 50,000 pixels make 200,000 bytes.
        for (const auto& plane : planes) pixels += static_cast<char>(plane[pixel]);
      }
      SaveFile(PathOfPhotograph(source), pixels);
    }
  }

  Result Examine(const std::shared_ptr<TQorLibrary>& library, const RandomJob& job) const {
    Result result{};
    // Processor time of this program alone, so waiting for a core does not count. It covers the
    // printer, the page and both ways of printing.
    const auto begin = std::clock();
    const Printer printer(library, job);
    const auto cases = Compare(printer, Page(job, ReadPhotograph(job), options_.colours));
    result.seconds = static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC;
    result.failed = cases.empty();
    if (result.failed) std::snprintf(result.error, sizeof result.error, "%s", printer.WhyNot().c_str());
    std::string misses;
    for (const Case& one : cases) {
      if (one.off > 1 && !options_.misses.empty()) misses += Describe(printer, job, one);
      auto& count = result.counts[one.part];
      ++count.pixels;
      count.over1 += one.off > 1;
      count.over3 += one.off > 3;
      count.worst = std::max(count.worst, one.off);
      if (one.off > result.worst.off) result.worst = one;
    }
    // Opened to append, because many programs and jobs add to the same file; what earlier runs
    // left there stays.
    if (!options_.misses.empty()) std::ofstream(options_.misses, std::ios::app) << misses;
    return result;
  }

  void ShowWithoutSettings(const std::shared_ptr<TQorLibrary>& library, const RandomJob& job,
                           const std::vector<Case>& cases) const {
    // Prints the given pixels with a changed job and tells how many differ then. `spot` is the
    // number of the spot ink that the job no longer has, or -1.
    const auto show = [&](const std::string& name, const RandomJob& changed, int spot = -1) {
      std::vector<Pixel> pixels;
      // Where the lost spot ink was. Later bytes move down by one, so that they match the inks
      // that remain: with four process inks and spot 1 gone, bytes 6 to 8 go to 5 to 7. The last
      // byte stays, but Print no longer reads it.
      const int plane = RandomJob::CountInks(job.source) + spot;
      for (const Case& one : cases) {
        pixels.push_back(one.pixel);
        if (spot >= 0)
          std::copy(one.pixel.begin() + plane + 1, one.pixel.end(), pixels.back().begin() + plane);
      }
      const Printer printer(library, changed);
      const auto image = printer.Print(pixels, Printer::By::tables),
                 single = printer.Print(pixels, Printer::By::singleColours);
      if (image.empty() || single.empty())
        return void(std::printf("  %-32s %s\n", name.c_str(), printer.WhyNot().c_str()));
      int over1 = 0;
      double worst = 0;
      for (std::size_t i = 0; i < image.size(); ++i) {
        const double off = Printer::Apart(printer.ColourOf(image[i]), printer.ColourOf(single[i]));
        over1 += off > 1;
        worst = std::max(worst, off);
      }
      std::printf("  %-32s %3d more than 1 off, at most %.1f\n", name.c_str(), over1, worst);
      std::fflush(stdout);
    };
    std::printf("the worst %zu pixels\n", cases.size());
    // The row to compare the others with, as they all print the same pixels.
    show("as they are", job);
    for (std::size_t i = 0; i < job.settings.size(); ++i) {
      RandomJob changed = job;
      changed.settings.erase(changed.settings.begin() + i);
      show("without " + job.settings[i].name, changed);
    }
    for (std::size_t i = 0; i < job.spots.size(); ++i) {
      RandomJob changed = job;
      changed.spots.erase(changed.spots.begin() + i);
      show(std::string("without ") + job.spots[i].name, changed, static_cast<int>(i));
    }
    if (job.mask.empty()) return;
    RandomJob changed = job;
    changed.mask.clear();
    show("with all inks", changed);
  }

  const Options options_;
  const std::vector<RandomJob> jobs_;
  const SampleCopy copy_;
};

constexpr std::array kSources{"CMYK by profile", "CMYK, measured", "six inks", "seven inks"};
const char* SourceOf(const RandomJob& job) {
  const int inks = RandomJob::CountInks(job.source);
  // Up to four inks the test gives 0 for a profile and 1 otherwise; six inks give 2 and seven 3.
  // Sources have to be of these sizes.
  return kSources[inks > 4 ? inks - 4 : !job.source.starts_with("profile")];
}

void ShowTable(const std::vector<RandomJob>& jobs, const std::vector<Result>& results) {
  std::printf("%-28s%6s%9s", "", "jobs", "seconds");
  for (const char* const part : kPartNames) std::printf("%12s    >1 %%   >3 %%  worst", part);
  std::printf("\n");
  // Sums the jobs for which isIn holds into one row. Failed ones are left out, and a row without
  // jobs is not printed.
  const auto show = [&](const std::string& name, const auto& isIn) {
    Result sum{};
    int count = 0;
    for (std::size_t i = 0; i < jobs.size(); ++i) {
      if (results[i].failed || !isIn(jobs[i])) continue;
      ++count;
      sum.seconds += results[i].seconds;
      for (int part = 0; part < kParts; ++part) {
        const auto& [pixels, over1, over3, worst] = results[i].counts[part];
        auto& all = sum.counts[part];
        all = {all.pixels + pixels, all.over1 + over1, all.over3 + over3, std::max(all.worst, worst)};
      }
    }
    if (count == 0) return;
    std::printf("%-28s%6d%9.1f", name.c_str(), count, sum.seconds / count);
    for (const auto& [pixels, over1, over3, worst] : sum.counts)
      std::printf("%12d%8.2f%7.2f%7.1f", pixels, 100.0 * over1 / pixels, 100.0 * over3 / pixels, worst);
    std::printf("\n");
  };
  for (std::size_t kind = 0; kind < RandomJob::kKinds.size(); ++kind)
    for (const char* const source : kSources) {
      const std::string row = RandomJob::kKinds[kind] + (", " + std::string(source));
      // Compares pointers, which works because SourceOf returns those of kSources itself.
      show(row, [&](const RandomJob& job) { return job.kind == int(kind) && SourceOf(job) == source; });
    }
  show("all", [](const RandomJob&) { return true; });
  for (std::size_t i = 0; i < jobs.size(); ++i)
    if (results[i].failed) std::printf("%s: %s\n", jobs[i].Describe().c_str(), results[i].error);
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  for (int i = 1; i < argc; ++i) {
    // Has no value after it, so it is looked at before the loop stops at the last argument.
    if (std::strcmp(argv[i], "--quick") == 0) options.colours /= 5;
    if (i + 1 == argc) break;
    const int number = std::atoi(argv[i + 1]);
    if (std::strcmp(argv[i], "--jobs") == 0) options.jobs = number;
    if (std::strcmp(argv[i], "--from") == 0) options.from = number;
    if (std::strcmp(argv[i], "--seed") == 0) options.seed = number;
    if (std::strcmp(argv[i], "--worst") == 0) options.shown = number;
    if (std::strcmp(argv[i], "--threads") == 0) options.threads = std::max(number, 1);
    if (std::strcmp(argv[i], "--only") == 0) options.only = argv[i + 1];
    if (std::strcmp(argv[i], "--misses") == 0) options.misses = argv[i + 1];
  }
  if (options.seed >= 0) return Jobs(options, {MakeRandomJob(options.seed)}).ShowJob(), 0;
  std::vector<RandomJob> jobs;
  // --only picks from these seeds and rolls no further ones, so fewer jobs than --jobs may remain.
  for (int seed = options.from; seed < options.from + options.jobs; ++seed)
    if (auto job = MakeRandomJob(seed); job.Describe().find(options.only) != std::string::npos)
      jobs.push_back(std::move(job));
  Require(!jobs.empty(), "There is no such job.");
  Jobs all(options, jobs);
  const auto results = all.Run();
  ShowTable(jobs, results);
  // Needs the same object after Run, because the presses lie in its copy_.
  all.ShowWorst(results);
}
