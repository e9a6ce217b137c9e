#include "devicelink/table/overprint_converter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <functional>
#include <numeric>
#include <utility>

#include "devicelink/table/table_resolution.h"
#include "devicelink/table/way_over_lab.h"
#include "platform/numeric/bytes.h"

struct OverprintConverter::Planes {
  explicit Planes(std::size_t count) : bytes(new std::uint8_t[count * kChunk]) {
    for (std::size_t i = 0; i < count; ++i) planes.push_back(&bytes[i * kChunk]);
  }
  std::vector<const std::uint8_t*> Read() const { return {planes.begin(), planes.end()}; }
  // These pixels of other planes, one after the other.
  void Take(const Planes& all, std::span<const std::uint16_t> pixels, std::size_t firstPlane = 0) const {
    for (std::size_t i = firstPlane; i < planes.size(); ++i)
      std::ranges::transform(pixels, planes[i], [plane = all.planes[i - firstPlane]](std::uint16_t pixel) {
        return plane[pixel];
      });
  }
  std::unique_ptr<std::uint8_t[]> bytes;
  std::vector<std::uint8_t*> planes;
};

// What the pixels of a chunk consist of, where several inks print.
struct OverprintConverter::Mix {
  struct Part {
    std::uint16_t pixel;
    std::int16_t factor;
    bool hasFirst, hasSecond;
  };
  // Some pixels of a chunk.
  class Pixels {
   public:
    template <class IsOne>
    void List(std::size_t count, const IsOne& isOne) {
      size_ = 0;
      for (std::size_t i = 0; i < count; ++i) {
        numbers_[size_] = static_cast<std::uint16_t>(i);
        size_ += isOne(i);
      }
    }
    std::span<const std::uint16_t> Get() const { return {numbers_.data(), size_}; }

   private:
    std::array<std::uint16_t, kChunk> numbers_;
    std::size_t size_ = 0;
  };
  Mix(std::size_t inks, std::stop_token end) : end(std::move(end)), pairs(inks * inks) {}

  // How much each pixel has of one ink more than a table knows: of a third one, or of another one beside
  // process inks.
  void FindShares(const Planes& inks, std::span<const int> process, std::span<const int> spots,
                  std::size_t count);

  const std::stop_token end;
  std::vector<std::vector<Part>> pairs;
  std::array<std::uint8_t, kChunk> shares{};  // of what all inks print together, up to kWhole
  Pixels together{}, apart{};                 // what has a share, and what has something else, too
  std::vector<int> sums{};                    // of the pairs, a plane for each printed ink
};

void OverprintConverter::Mix::FindShares(const Planes& inks, std::span<const int> process,
                                         std::span<const int> spots, std::size_t count) {
  // By value, as compilers need it to take many pixels at once.
  const auto less = [](std::uint8_t a, std::uint8_t b) { return a < b ? a : b; };
  const auto more = [](std::uint8_t a, std::uint8_t b) { return a < b ? b : a; };
  std::array<std::uint8_t, kChunk> ofProcess{}, firsts{}, seconds{}, thirds{};
  for (const int ink : process) {
    const std::uint8_t* const plane = inks.planes[ink];
    for (std::size_t i = 0; i < count; ++i) ofProcess[i] = more(ofProcess[i], plane[i]);
  }
  for (const int ink : spots) {
    const std::uint8_t* const plane = inks.planes[ink];
    for (std::size_t i = 0; i < count; ++i) {
      const std::uint8_t amount = plane[i], notFirst = less(firsts[i], amount),
                         notSecond = less(seconds[i], notFirst);
      firsts[i] = more(firsts[i], amount);
      seconds[i] = more(seconds[i], notFirst);
      thirds[i] = more(thirds[i], notSecond);
    }
  }
  for (std::size_t i = 0; i < count; ++i)
    shares[i] = less(more(less(ofProcess[i], firsts[i]), thirds[i]), kWhole);
  together.List(count, [&](std::size_t i) { return shares[i] > 0; });
  apart.List(count, [&](std::size_t i) { return shares[i] < kWhole; });
}

OverprintConverter::OverprintConverter(const TProcLinkPar& par, std::vector<int> processInks,
                                       Pipelines pipelines)
    : par_(par),
      processInks_(std::move(processInks)),
      pipelines_(std::move(pipelines)),
      inks_(par.source->GetNrInks()),
      printedInks_(par.destination->GetNrInks()),
      curves_(par.encoding),
      reduction_(par),
      mostInk_(par.GetMostInk().GetBytes() > 0 ? par.GetMostInk().GetBytes() : INT_MAX),
      isLimited_(mostInk_ < INT_MAX || par.GetMostInk().black < 1),
      tables_(static_cast<std::size_t>(inks_) * inks_) {
  par_.encoding = {};
  for (int ink = 0; ink < inks_; ++ink)
    if (std::ranges::count(processInks_, ink) == 0) spotInks_.push_back(ink);
}

std::size_t OverprintConverter::CountProcessColours() const {
  const int inks = static_cast<int>(processInks_.size());
  return CountVertices({.points = GetTablePoints(par_, inks)}, inks);
}

bool OverprintConverter::MakeProcessTable(TableProgress& progress) {
  process_ = MakeTable(processInks_, progress);
  if (!process_) return false;
  const Planes noInk(inks_), printed(printedInks_);
  for (std::uint8_t* const plane : noInk.planes) *plane = 0;
  if (!PrintProcess(noInk, printed, 1)) return false;
  for (const std::uint8_t* const plane : printed.planes) paper_.push_back(*plane);
  return true;
}

OverprintConverter::Converter OverprintConverter::MakeTable(std::span<const int> inks,
                                                            TableProgress& progress) const {
  std::vector<int> inputs(inks_, kHeldAtNoInk);
  for (std::size_t i = 0; i < inks.size(); ++i) inputs[inks[i]] = static_cast<int>(i);
  const int points = GetTablePoints(par_, static_cast<int>(inks.size()));
  const auto make = [&](const Pipeline& pipeline, bool hasQuality) {
    ManyInkTables tables;
    const TableLayout layout{.points = points, .inputs = inputs, .hasQuality = hasQuality};
    const auto table = SampleTable(*par_.source, *par_.destination, layout, TableColours(pipeline), progress);
    auto fine = table ? FineCells::Find(*table, layout, *pipeline, progress) : std::nullopt;
    if (!fine) return tables;
    tables.all.push_back(std::move(*table));
    tables.fine = std::move(*fine);
    return tables;
  };
  ManyInkTables all = make(pipelines_.all, false);
  std::optional<ManyInkConverter::FirstFour> firstFour;
  if (pipelines_.firstFour) firstFour = {make(pipelines_.firstFour, true), par_.tolerance};
  if (all.all.empty() || (firstFour && firstFour->tables.all.empty())) return nullptr;
  auto converter = std::make_unique<const ManyInkConverter>(std::move(all), par_, std::move(firstFour));
  return converter->Prepare() ? std::move(converter) : nullptr;
}

const ManyInkConverter* OverprintConverter::GetTable(int first, int second,
                                                     const std::stop_token& end) const {
  const Converter* const table = tables_[first * inks_ + second].Get(end, [&] {
    TableProgress progress(end);
    const std::array both{first, second};
    return MakeTable(std::span(both).first(first == second ? 1 : 2), progress);
  });
  return table ? table->get() : nullptr;
}

const OverprintConverter::Together* OverprintConverter::GetTogether(const std::stop_token& end) const {
  const Together* const together = together_.Get(end, [&] { return MakeTogether(end); });
  return together && together->all ? together : nullptr;
}

OverprintConverter::Together OverprintConverter::MakeTogether(const std::stop_token& end) const {
  Together made;
  TableProgress progress(end);
  const TProc& source = *pipelines_.colours->GetProcesses().GetPar().source;
  std::vector<int> process = processInks_;
  for (int& ink : process) ink += source.GetNrInks() - inks_;
  made.colours = InkOverprints::Make(source, process, *pipelines_.colours, progress);
  if (!made.colours) return {};
  const auto sample = [&](const Pipeline& pipeline, bool hasQuality) {
    const WayOverLab way(par_, pipeline, 0);
    const auto toLab = [&, points = way.GetPointsOfLab()](std::span<const std::uint8_t> point, ColorOut lab) {
      made.colours->ToLab(point, points, lab);
    };
    return way.SamplePrinted(toLab, hasQuality, progress);
  };
  if (pipelines_.firstFour) {
    made.firstFour = sample(pipelines_.firstFour, true);
    if (!made.firstFour) return {};
  }
  made.all = sample(pipelines_.all, false);
  return made;
}

int OverprintConverter::Convert(const LinkPixels& pixels) const {
  const Planes inks(inks_), printed(printedInks_);
  Mix mix(inks_, pixels.GetEnd());
  for (std::size_t first = 0; first < pixels.count; first += kChunk) {
    const PartOfPixels part(pixels, first, std::min(first + kChunk, pixels.count));
    const auto& [in, inStep, out, outStep, count, end] = part.Get();
    for (int ink = 0; ink < inks_; ++ink)
      LookUpBytes(in[ink], inStep, inks.planes[ink], 1, count, curves_.in.data());
    if (!ConvertChunk(inks, printed, count, mix)) return -1;
    for (int ink = 0; ink < printedInks_; ++ink)
      if (out[ink]) LookUpBytes(printed.planes[ink], 1, out[ink], outStep, count, curves_.out.data());
  }
  return 0;
}

bool OverprintConverter::ConvertChunk(const Planes& inks, const Planes& printed, std::size_t count,
                                      Mix& mix) const {
  const auto prints = [&](int ink) { return HasInk(inks.planes[ink], count); };
  std::vector<int> spots;
  std::ranges::copy_if(spotInks_, std::back_inserter(spots), prints);
  const bool hasProcess = std::ranges::any_of(processInks_, prints);
  if (spots.empty() && process_) return PrintProcess(inks, printed, count);
  if (spots.empty()) spots.push_back(spotInks_.front());
  if (!hasProcess && spots.size() == 1)
    return PrintByTable(spots[0], spots[0], inks, printed, count, mix.end);
  if (!hasProcess && spots.size() == 2) return PrintTwo(spots[0], spots[1], inks, printed, count, mix.end);

  mix.FindShares(inks, hasProcess ? processInks_ : std::vector<int>(), spots, count);
  if (!PrintApart(spots, hasProcess, inks, printed, mix) || !PrintTogether(mix, inks, printed)) return false;
  if (isLimited_) KeepLimit(mix, printed);
  return true;
}

// Tables print most pixels of pages, and traces of further inks add to that.
bool OverprintConverter::PrintApart(std::span<const int> spots, bool hasProcess, const Planes& inks,
                                    const Planes& printed, Mix& mix) const {
  const auto pixels = mix.apart.Get();
  if (pixels.empty()) return true;
  const Planes in(inks_), out(printedInks_);
  in.Take(inks, pixels);
  if (!PrintSpots(spots, in, out, pixels.size(), mix) || (hasProcess && !AddProcess(in, out, pixels.size())))
    return false;
  for (int ink = 0; ink < printedInks_; ++ink)
    for (std::size_t i = 0; i < pixels.size(); ++i) printed.planes[ink][pixels[i]] = out.planes[ink][i];
  return true;
}

bool OverprintConverter::PrintProcess(const Planes& inks, const Planes& printed, std::size_t count) const {
  std::vector<const std::uint8_t*> in;
  for (const int ink : processInks_) in.push_back(inks.planes[ink]);
  return process_->Convert({.in = in, .inStep = 1, .out = printed.planes, .outStep = 1, .count = count}) == 0;
}

// Beside a trace of the others, what process inks print is added to that.
bool OverprintConverter::AddProcess(const Planes& inks, const Planes& printed, std::size_t count) const {
  const Planes process(printedInks_);
  if (!PrintProcess(inks, process, count)) return false;
  for (int ink = 0; ink < printedInks_; ++ink) {
    const std::uint8_t* const added = process.planes[ink];
    std::uint8_t* const plane = printed.planes[ink];
    const int paper = paper_[ink];
    for (std::size_t i = 0; i < count; ++i)
      plane[i] = static_cast<std::uint8_t>(std::clamp(plane[i] + added[i] - paper, 0, 255));
  }
  return true;
}

// Each table keeps to the limit by itself; sums of them may exceed it.
void OverprintConverter::KeepLimit(const Mix& mix, const Planes& printed) const {
  std::vector<int> inks(printedInks_);
  for (const std::uint16_t pixel : mix.together.Get()) {
    for (int ink = 0; ink < printedInks_; ++ink) inks[ink] = printed.planes[ink][pixel];
    if (!reduction_.Apply(inks, mostInk_)) continue;
    for (int ink = 0; ink < printedInks_; ++ink)
      printed.planes[ink][pixel] = static_cast<std::uint8_t>(inks[ink]);
  }
}

bool OverprintConverter::PrintSpots(std::span<const int> printing, const Planes& inks, const Planes& printed,
                                    std::size_t count, Mix& mix) const {
  if (printing.size() == 1) return PrintByTable(printing[0], printing[0], inks, printed, count, mix.end);
  if (printing.size() == 2) return PrintTwo(printing[0], printing[1], inks, printed, count, mix.end);
  mix.sums.assign(count * printedInks_, 0);
  std::array<std::uint64_t, kChunk> sets{};  // of the inks that each pixel has, by their place in the list
  for (std::size_t i = 0; i < printing.size(); ++i) {
    const std::uint8_t* const plane = inks.planes[printing[i]];
    for (std::size_t pixel = 0; pixel < count; ++pixel) sets[pixel] |= std::uint64_t{plane[pixel] != 0} << i;
  }
  std::vector<int> ofPixel;
  for (std::size_t pixel = 0; pixel < count; ++pixel) {
    ofPixel.clear();
    for (std::uint64_t set = sets[pixel]; set != 0; set &= set - 1)
      ofPixel.push_back(printing[std::countr_zero(set)]);
    Add(mix, pixel, ofPixel);
  }
  if (!PrintPairs(mix, inks, count)) return false;
  for (int ink = 0; ink < printedInks_; ++ink)
    std::transform(&mix.sums[ink * count], &mix.sums[ink * count] + count, printed.planes[ink],
                   [](int sum) { return static_cast<std::uint8_t>(std::clamp(sum, 0, 255)); });
  return true;
}

bool OverprintConverter::PrintByTable(int first, int second, const Planes& inks, const Planes& printed,
                                      std::size_t count, const std::stop_token& end) const {
  const auto* const table = GetTable(first, second, end);
  const std::array<const std::uint8_t*, 2> in{inks.planes[first], inks.planes[second]};
  return table && table->Convert({.in = std::span(in).first(first == second ? 1 : 2),
                                  .inStep = 1,
                                  .out = printed.planes,
                                  .outStep = 1,
                                  .count = count}) == 0;
}

bool OverprintConverter::PrintTwo(int first, int second, const Planes& inks, const Planes& printed,
                                  std::size_t count, const std::stop_token& end) const {
  const auto isBoth = [](std::uint8_t one, std::uint8_t other) { return one && other; };
  const bool printTogether = std::inner_product(inks.planes[first], inks.planes[first] + count,
                                                inks.planes[second], false, std::logical_or(), isBoth);
  if (printTogether && !PrintByTable(first, second, inks, printed, count, end)) return false;
  const Planes alone(printedInks_);
  for (const auto& [ink, absent] : {std::pair(first, second), std::pair(second, first)}) {
    const std::uint8_t* const other = inks.planes[absent];
    if (std::find(other, other + count, 0) == other + count) continue;
    if (!PrintByTable(ink, ink, inks, alone, count, end)) return false;
    for (int channel = 0; channel < printedInks_; ++channel)
      for (std::size_t i = 0; i < count; ++i)
        printed.planes[channel][i] = other[i] ? printed.planes[channel][i] : alone.planes[channel][i];
  }
  return true;
}

// With a trace of further inks, each pair adds what it prints otherwise than its inks alone.
void OverprintConverter::Add(Mix& mix, std::size_t pixel, std::span<const int> inks) const {
  const auto number = static_cast<std::uint16_t>(pixel);
  const auto add = [&](int first, int second, int factor, bool hasFirst = true, bool hasSecond = true) {
    mix.pairs[first * inks_ + second].push_back(
        {number, static_cast<std::int16_t>(factor), hasFirst, hasSecond});
  };
  const int count = static_cast<int>(inks.size());
  if (count == 0) add(spotInks_[0], spotInks_[0], 1, false);
  if (count == 1) add(inks[0], inks[0], 1);
  for (int i = 0; i < count; ++i)
    for (int k = 0; k < i; ++k) add(inks[k], inks[i], 1);
  if (count <= 2) return;
  for (int i = 0; i < count; ++i) {
    const int other = inks[i == 0];
    add(std::min(inks[i], other), std::max(inks[i], other), 2 - count, i == 0, i != 0);
  }
  add(inks[0], inks[1], (count - 1) * (count - 2) / 2, false, false);
}

bool OverprintConverter::PrintPairs(Mix& mix, const Planes& inks, std::size_t count) const {
  const Planes in(2), out(printedInks_);
  const auto planes = in.Read();
  for (int number = 0; number < inks_ * inks_; ++number) {
    auto& parts = mix.pairs[number];
    if (parts.empty()) continue;
    const int above = number % inks_, below = number / inks_;
    const auto* const converter = GetTable(below, above, mix.end);
    if (!converter) return false;
    for (std::size_t first = 0; first < parts.size(); first += kChunk) {
      const auto some = std::span(parts).subspan(first, std::min(kChunk, parts.size() - first));
      for (std::size_t i = 0; i < some.size(); ++i) {
        in.planes[0][i] = some[i].hasFirst ? inks.planes[below][some[i].pixel] : 0;
        in.planes[1][i] = some[i].hasSecond ? inks.planes[above][some[i].pixel] : 0;
      }
      if (converter->Convert({.in = std::span(planes).first(below == above ? 1 : 2),
                              .inStep = 1,
                              .out = out.planes,
                              .outStep = 1,
                              .count = some.size()}) != 0)
        return false;
      for (int ink = 0; ink < printedInks_; ++ink) {
        int* const sums = &mix.sums[ink * count];
        const std::uint8_t* next = out.planes[ink];
        for (const Mix::Part& part : some) sums[part.pixel] += part.factor * *next++;
      }
    }
    parts.clear();
  }
  return true;
}

bool OverprintConverter::PrintTogether(const Mix& mix, const Planes& inks, const Planes& printed) const {
  const auto pixels = mix.together.Get();
  if (pixels.empty()) return true;
  const Together* const together = GetTogether(mix.end);
  if (!together) return false;
  const int below = together->colours->inks - inks_, points = together->all->points;
  const Planes in(below + inks_), out(printedInks_);
  const std::size_t count = pixels.size();
  for (int ink = 0; ink < below; ++ink) std::fill_n(in.planes[ink], count, 0);
  in.Take(inks, pixels, below);

  std::array<std::array<std::uint16_t, kChunk>, InkOverprints::kPrimaries + 1> places;
  std::array<std::uint16_t*, places.size()> colours;
  std::ranges::transform(places, colours.begin(), [](auto& plane) { return plane.data(); });
  together->colours->Print(in.Read(), points, std::span(colours).first<InkOverprints::kPrimaries>(), count);
  if (par_.FollowsBlack())
    std::transform(in.planes[below + par_.source->GetKInk()],
                   in.planes[below + par_.source->GetKInk()] + count, colours.back(),
                   [&](std::uint8_t black) { return together->all->positions.back()[black]; });
  PrintColours(*together, std::vector<const std::uint16_t*>(colours.begin(), colours.end()), out, count);

  for (int ink = 0; ink < printedInks_; ++ink) {
    std::uint8_t* const plane = printed.planes[ink];
    const std::uint8_t* next = out.planes[ink];
    for (const std::uint16_t pixel : pixels) {
      const unsigned share = mix.shares[pixel];
      plane[pixel] = static_cast<std::uint8_t>(
          (plane[pixel] * (kWhole - share) + *next++ * share + kWhole / 2) / kWhole);
    }
  }
  return true;
}

void OverprintConverter::PrintColours(const Together& together, std::span<const std::uint16_t* const> colours,
                                      const Planes& printed, std::size_t count) const {
  md_tetrab_interp(*together.all, colours.data(), printed.planes.data(), count);
  if (!together.firstFour) return;
  const Planes withFirstFour(printedInks_ + 1);
  md_tetrab_interp(*together.firstFour, colours.data(), withFirstFour.planes.data(), count);
  const std::uint8_t* const missed = withFirstFour.planes.back();
  for (int ink = 0; ink < printedInks_; ++ink)
    for (std::size_t i = 0; i < count; ++i)
      if (missed[i] <= par_.tolerance) printed.planes[ink][i] = withFirstFour.planes[ink][i];
}
