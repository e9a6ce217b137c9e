/*
 * Converts pixels by tables over one or two inks, and by the colour of the overprint where more
 * inks meet. Convert decodes a chunk of pixels into planes of ink amounts, and ConvertChunk
 * chooses the way by the number of inks found in it. With more than two, Add splits pixels into
 * parts for the tables of pairs, PrintPairs sums these up, and PrintTogether blends in what the
 * overprint's colour gives, with more weight the larger a pixel's third ink is. Tables are shared
 * between calls, while the planes belong to one call.
 */
#include "devicelink/table/tproc_link_spots.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <numeric>
#include <optional>
#include <utility>

#include "devicelink/table/ink_overprints.h"
#include "devicelink/table/many_ink_tables.h"
#include "devicelink/table/table_resolution.h"
#include "devicelink/table/way_over_lab.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/numeric/bytes.h"
#include "platform/parallel/made_once.h"
#include "process/tprocfac.h"

namespace {

using Pipeline = std::shared_ptr<const LinkPipeline>;
using Converter = std::unique_ptr<const ManyInkConverter>;

// One ink has a table as in a job without others, and so do two. What more of them print together comes from
// their colour.
// Tables are made when a pixel first needs them: most pages have few overprints.
class SpotConverter : public LinkConverter {
 public:
  struct Pipelines {
    Pipeline all;
    Pipeline firstFour;  // of a link that prefers these within a tolerance; else null
    Pipeline overBlack;  // with a black below all others
  };
  SpotConverter(const TProcLinkPar& par, Pipelines pipelines)
      : par_(par),
        pipelines_(std::move(pipelines)),
        inks_(par.source->GetNrInks()),
        printedInks_(par.destination->GetNrInks()),
        curves_(par.encoding),
        tables_(static_cast<std::size_t>(inks_) * inks_) {
    // Convert decodes the bytes with curves_ before a table sees them, so the converters made from
    // par_ must take plain amounts; else the encoding would count twice.
    par_.encoding = {};
  }

  int Convert(const LinkPixels& pixels) const override;

 private:
  // Pixel numbers within a chunk are kept in 16 bits, which bounds its size.
  static constexpr std::size_t kChunk = 2048;
  // From so much of a third ink on, the colour alone tells what is printed.
  static constexpr int kWhole = 32;

  // The planes share one block that starts uninitialised, so a pixel must be written before it is
  // read. Const protects the pointers but not the bytes: functions write their result through a
  // const Planes.
  struct Planes {
    explicit Planes(std::size_t count) : bytes(new std::uint8_t[count * kChunk]) {
      for (std::size_t i = 0; i < count; ++i) planes.push_back(&bytes[i * kChunk]);
    }
    std::vector<const std::uint8_t*> Read() const { return {planes.begin(), planes.end()}; }
    std::unique_ptr<std::uint8_t[]> bytes;
    std::vector<std::uint8_t*> planes;
  };
  struct Together {
    std::optional<InkOverprints> colours{};
    Converter converter{};
  };
  struct Mix;

  template <class Sample>
  Converter MakeConverter(const Sample& sample) const;
  // Null when a colour fails or the job ends. The second ink comes later than the first one, or is the same,
  // which then prints alone.
  const ManyInkConverter* GetTable(int first, int second, const std::stop_token& end) const;
  const Together* GetTogether(const std::stop_token& end) const;

  static std::array<std::uint8_t, kChunk> FindThirds(const Planes& inks, std::span<const int> printing,
                                                     std::size_t count);
  bool ConvertChunk(const Planes& inks, const Planes& printed, std::size_t count, Mix& mix) const;
  bool PrintByTable(int first, int second, const Planes& inks, const Planes& printed, std::size_t count,
                    const std::stop_token& end) const;
  bool PrintTwo(int first, int second, const Planes& inks, const Planes& printed, std::size_t count,
                const std::stop_token& end) const;
  void Add(Mix& mix, std::size_t pixel, std::span<const int> inks) const;
  bool PrintPairs(Mix& mix, const Planes& inks, std::size_t count) const;
  bool PrintTogether(const Mix& mix, const Planes& inks, const Planes& printed) const;

  TProcLinkPar par_;
  const Pipelines pipelines_;
  const int inks_, printedInks_;
  const EncodingCurves curves_;
  // Convert fills these as pixels need them, though it is const.
  mutable std::vector<MadeOnce<Converter>> tables_;
  mutable MadeOnce<Together> together_;
};

// What the pixels of a chunk consist of, where it has more than two inks.
struct SpotConverter::Mix {
  // One lookup in the table of a pair. Its result counts factor times, and an ink marked as not
  // there is looked up with amount 0.
  struct Part {
    std::uint16_t pixel;
    std::int16_t factor;
    bool hasFirst, hasSecond;
  };
  Mix(std::size_t inks, std::stop_token end) : end(std::move(end)), pairs(inks * inks) {}

  const std::stop_token end;
  // Indexed like tables_: the first ink times the number of inks, plus the second.
  std::vector<std::vector<Part>> pairs;
  // Pixels with some of a third ink, each at most once and in rising order.
  std::vector<std::uint16_t> together{};
  std::array<std::uint8_t, kChunk> shares{};  // of what all inks print together
  std::vector<int> sums{};                    // of the pairs, a plane for each printed ink
};

// Of each pixel's inks, how much it has of the third most one.
std::array<std::uint8_t, SpotConverter::kChunk> SpotConverter::FindThirds(const Planes& inks,
                                                                          std::span<const int> printing,
                                                                          std::size_t count) {
  std::array<std::uint8_t, kChunk> firsts{}, seconds{}, thirds{};
  for (const int ink : printing) {
    const std::uint8_t* const plane = inks.planes[ink];
    for (std::size_t i = 0; i < count; ++i) {
      // Keeps the three largest amounts so far by minimum and maximum. Amounts 10, 200, 50, 30
      // leave the third at 0, 0, 10 and then 30; a pixel with fewer than three inks ends with 0.
      const std::uint8_t amount = plane[i], first = firsts[i], second = seconds[i], third = thirds[i];
      const std::uint8_t notFirst = std::min(first, amount), notSecond = std::min(second, notFirst);
      firsts[i] = std::max(first, amount);
      seconds[i] = std::max(second, notFirst);
      thirds[i] = std::max(third, notSecond);
    }
  }
  return thirds;
}

template <class Sample>
Converter SpotConverter::MakeConverter(const Sample& sample) const {
  const auto make = [&](const Pipeline& pipeline, bool hasQuality) {
    ManyInkTables tables;
    if (auto table = sample(pipeline, hasQuality)) tables.all.push_back(std::move(*table));
    return tables;
  };
  ManyInkTables all = make(pipelines_.all, false);
  std::optional<ManyInkConverter::FirstFour> firstFour;
  if (pipelines_.firstFour) firstFour = {make(pipelines_.firstFour, true), par_.tolerance};
  if (all.all.empty() || (firstFour && firstFour->tables.all.empty())) return nullptr;
  auto converter = std::make_unique<const ManyInkConverter>(std::move(all), par_, std::move(firstFour));
  return converter->Prepare() ? std::move(converter) : nullptr;
}

const ManyInkConverter* SpotConverter::GetTable(int first, int second, const std::stop_token& end) const {
  // With six inks, the pair 1 and 4 has slot 1 * 6 + 4 = 10, and ink 1 alone has slot 7.
  const Converter* const table = tables_[first * inks_ + second].Get(end, [&] {
    std::vector<int> inputs(inks_, kHeldAtNoInk);
    // The order of these two lines matters: for a single ink the second one overwrites 1 with 0,
    // which leaves one input numbered 0.
    inputs[second] = 1;
    inputs[first] = 0;
    return MakeConverter([&](const Pipeline& pipeline, bool hasQuality) {
      TableProgress progress(end);
      const TableLayout layout{
          .points = GetTablePoints(par_, CountInputs(inputs)), .inputs = inputs, .hasQuality = hasQuality};
      return SampleTable(*par_.source, *par_.destination, layout, TableColours(pipeline), progress);
    });
  });
  return table ? table->get() : nullptr;
}

const SpotConverter::Together* SpotConverter::GetTogether(const std::stop_token& end) const {
  const Together* const together = together_.Get(end, [&] {
    Together made;
    TableProgress progress(end);
    // The colours of overprints come from the process with black below, but the way from colour to
    // printed inks comes from the link's own pipelines.
    made.colours = InkOverprints::Make(*pipelines_.overBlack->GetProcesses().GetPar().source,
                                       *pipelines_.overBlack, progress);
    if (!made.colours) return made;
    made.converter = MakeConverter([&](const Pipeline& pipeline, bool hasQuality) {
      return WayOverLab(par_, pipeline, 0).SamplePrinted(InkOverprints::ToLab, hasQuality, progress);
    });
    return made;
  });
  return together && together->converter ? together : nullptr;
}

int SpotConverter::Convert(const LinkPixels& pixels) const {
  const Planes inks(inks_), printed(printedInks_);
  Mix mix(inks_, pixels.GetEnd());
  for (std::size_t first = 0; first < pixels.count; first += kChunk) {
    const PartOfPixels part(pixels, first, std::min(first + kChunk, pixels.count));
    const auto& [in, inStep, out, outStep, count, end] = part.Get();
    // Decoding also closes the gaps between pixels, so the steps are 1 until the result is
    // written.
    for (int ink = 0; ink < inks_; ++ink)
      LookUpBytes(in[ink], inStep, inks.planes[ink], 1, count, curves_.in.data());
    if (!ConvertChunk(inks, printed, count, mix)) return -1;
    // A printed ink for which the caller gives no plane is computed but not written.
    for (int ink = 0; ink < printedInks_; ++ink)
      if (out[ink]) LookUpBytes(printed.planes[ink], 1, out[ink], outStep, count, curves_.out.data());
  }
  return 0;
}

bool SpotConverter::ConvertChunk(const Planes& inks, const Planes& printed, std::size_t count,
                                 Mix& mix) const {
  std::vector<int> printing;
  for (int ink = 0; ink < inks_; ++ink)
    if (std::any_of(inks.planes[ink], inks.planes[ink] + count, [](std::uint8_t amount) { return amount; }))
      printing.push_back(ink);
  // A chunk without ink still needs a result, which the table of ink 0 gives at amount 0.
  if (printing.empty()) printing.push_back(0);
  if (printing.size() == 1) return PrintByTable(printing[0], printing[0], inks, printed, count, mix.end);
  if (printing.size() == 2) return PrintTwo(printing[0], printing[1], inks, printed, count, mix.end);

  mix.sums.assign(count * printedInks_, 0);
  mix.together.clear();
  std::array<std::uint64_t, kChunk> sets{};  // of the inks that each pixel has, by their place in the list
  for (std::size_t i = 0; i < printing.size(); ++i) {
    const std::uint8_t* const plane = inks.planes[printing[i]];
    // A set has 64 bits, so no more than 64 inks may print in one chunk.
    for (std::size_t pixel = 0; pixel < count; ++pixel) sets[pixel] |= std::uint64_t{plane[pixel] != 0} << i;
  }
  const auto thirds = FindThirds(inks, printing, count);
  std::vector<int> ofPixel;
  for (std::size_t pixel = 0; pixel < count; ++pixel) {
    // A third amount of 0 goes by pairs alone, 1 to 31 by both ways, and 32 or more by the colour
    // alone; in the last case the sums stay 0 and get no weight in the blend.
    if (thirds[pixel] > 0) mix.together.push_back(static_cast<std::uint16_t>(pixel));
    mix.shares[pixel] = std::min<std::uint8_t>(thirds[pixel], kWhole);
    if (thirds[pixel] >= kWhole) continue;
    ofPixel.clear();
    // Taking the lowest bit first gives the inks in rising order, as Add needs for its pairs.
    for (std::uint64_t set = sets[pixel]; set != 0; set &= set - 1)
      ofPixel.push_back(printing[std::countr_zero(set)]);
    Add(mix, pixel, ofPixel);
  }
  if (!PrintPairs(mix, inks, count)) return false;
  // The sums mix positive and negative factors and can leave the range of a byte.
  for (int ink = 0; ink < printedInks_; ++ink)
    std::transform(&mix.sums[ink * count], &mix.sums[ink * count] + count, printed.planes[ink],
                   [](int sum) { return static_cast<std::uint8_t>(std::clamp(sum, 0, 255)); });
  return mix.together.empty() || PrintTogether(mix, inks, printed);
}

bool SpotConverter::PrintByTable(int first, int second, const Planes& inks, const Planes& printed,
                                 std::size_t count, const std::stop_token& end) const {
  const auto* const table = GetTable(first, second, end);
  const std::array<const std::uint8_t*, 2> in{inks.planes[first], inks.planes[second]};
  // For a single ink one plane is passed, to match a table with one input.
  return table && table->Convert({.in = std::span(in).first(first == second ? 1 : 2),
                                  .inStep = 1,
                                  .out = printed.planes,
                                  .outStep = 1,
                                  .count = count}) == 0;
}

bool SpotConverter::PrintTwo(int first, int second, const Planes& inks, const Planes& printed,
                             std::size_t count, const std::stop_token& end) const {
  const auto isBoth = [](std::uint8_t one, std::uint8_t other) { return one && other; };
  const bool printTogether = std::inner_product(inks.planes[first], inks.planes[first] + count,
                                                inks.planes[second], false, std::logical_or(), isBoth);
  // Unless some pixel has both inks, their common table is neither used nor made here.
  if (printTogether && !PrintByTable(first, second, inks, printed, count, end)) return false;
  const Planes alone(printedInks_);
  // Pixels where one ink is absent are overwritten from the other ink's own table, so they print
  // as in a chunk without the absent ink. If the table of the pair was skipped, the two rounds
  // still cover the whole chunk, as each pixel then lacks at least one ink. A pixel without both
  // keeps the result of the second round.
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
void SpotConverter::Add(Mix& mix, std::size_t pixel, std::span<const int> inks) const {
  const auto number = static_cast<std::uint16_t>(pixel);
  const auto add = [&](int first, int second, int factor, bool hasFirst = true, bool hasSecond = true) {
    mix.pairs[first * inks_ + second].push_back(
        {number, static_cast<std::int16_t>(factor), hasFirst, hasSecond});
  };
  // For n inks the sum is the pairs, plus 2 - n times each ink alone, plus (n - 1)(n - 2) / 2
  // times no ink. Three inks have the factors 1, -1 and 1, four have 1, -2 and 3. The factors of a
  // pixel add up to 1, as 3 - 3 + 1 or 6 - 8 + 3, so the result stays on the scale of one print.
  const int count = static_cast<int>(inks.size());
  if (count == 0) add(0, 0, 1, false);
  if (count == 1) add(inks[0], inks[0], 1);
  for (int i = 0; i < count; ++i)
    for (int k = 0; k < i; ++k) add(inks[k], inks[i], 1);
  if (count <= 2) return;
  for (int i = 0; i < count; ++i) {
    // An ink alone is looked up in its pair with the first ink, and the first in its pair with the
    // second, the partner being set to 0. Those tables are needed for the pairs anyway, so no
    // further one has to be made.
    const int other = inks[i == 0];
    add(std::min(inks[i], other), std::max(inks[i], other), 2 - count, i == 0, i != 0);
  }
  add(inks[0], inks[1], (count - 1) * (count - 2) / 2, false, false);
}

bool SpotConverter::PrintPairs(Mix& mix, const Planes& inks, std::size_t count) const {
  const Planes in(2), out(printedInks_);
  const auto planes = in.Read();
  for (int number = 0; number < inks_ * inks_; ++number) {
    auto& parts = mix.pairs[number];
    if (parts.empty()) continue;
    const int above = number % inks_, below = number / inks_;
    const auto* const converter = GetTable(below, above, mix.end);
    if (!converter) return false;
    // A pixel can have four parts for its first two inks: both, each of them alone, and none. The
    // list may thus be longer than a chunk, and than the planes.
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
    // The mix serves the next chunk too, which must not count these parts again.
    parts.clear();
  }
  return true;
}

bool SpotConverter::PrintTogether(const Mix& mix, const Planes& inks, const Planes& printed) const {
  const Together* const together = GetTogether(mix.end);
  if (!together) return false;
  // The amounts are decoded already, so they pass through the curve of a default encoding.
  static const ByteCurve same = EncodingCurves({}).in;
  // The extra plane comes first because MakePipelineOverBlack puts its black before the other
  // inks; it is filled with 0, as the job itself has no such black.
  const Planes in(1 + inks_), colours(InkOverprints::kPrimaries), out(printedInks_);
  const std::size_t count = mix.together.size();
  std::fill_n(in.planes.front(), count, 0);  // of black
  for (int ink = 0; ink < inks_; ++ink)
    std::ranges::transform(mix.together, in.planes[1 + ink],
                           [plane = inks.planes[ink]](std::uint16_t pixel) { return plane[pixel]; });
  together->colours->Print(in.Read(), same, colours.planes, count);
  if (together->converter->Convert(
          {.in = colours.Read(), .inStep = 1, .out = out.planes, .outStep = 1, .count = count}) != 0)
    return false;
  for (int ink = 0; ink < printedInks_; ++ink) {
    std::uint8_t* const plane = printed.planes[ink];
    const std::uint8_t* next = out.planes[ink];
    // The results lie in the order of the list, not of the chunk. With 100 from the pairs, 180
    // from the colour and a share of 8, a pixel gets (100 * 24 + 180 * 8 + 16) / 32 = 120.
    for (const std::uint16_t pixel : mix.together) {
      const int share = mix.shares[pixel];
      plane[pixel] = static_cast<std::uint8_t>(
          (plane[pixel] * (kWhole - share) + *next++ * share + kWhole / 2) / kWhole);
    }
  }
  return true;
}

// How much light from below an ink lets pass is seen over black. The same black for all jobs tells the same.
Pipeline MakePipelineOverBlack(const TProcLinkPar& par) {
  constexpr std::array kBlack{5.0, 0.0, 0.0};
  const auto& library = par.GetLibrary();
  const auto database = library->GetInkDatabase();
  auto inks = par.source->GetInks();
  const auto black = cdbi_color_new(library, kBlack, "lab");
  // Black goes to the front, below the others, and PrintTogether counts on that place. It runs
  // from the white of the first ink at 0 to Lab 5, 0, 0 at 100.
  inks.insert(inks.begin(), database->AddMeasuredInkLW(TLooseInks::kBook, std::array{0.0, 100.0},
                                                       std::array{inks.front()->GetWhite(), black}));
  TProcLinkPar overBlack = par;
  overBlack.source = library->GetProcFac()->MakeProc({.inks = std::move(inks),
                                                      .name = par.source->GetProposedName(),
                                                      .illuminant = par.illuminant,
                                                      .background = par.source->GetWFC(),
                                                      .overprintModel = par.source->GetOverprintModel()});
  return overBlack.source ? LinkPipeline::Make(overBlack) : nullptr;
}

}  // namespace

int TProcLinkSpots::GetTableResolution() const { return GetTablePoints(GetProcLinkPar(), 2); }

std::shared_ptr<const LinkConverter> TProcLinkSpots::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  SpotConverter::Pipelines pipelines{GetPipeline(), nullptr, MakePipelineOverBlack(par)};
  if (par.PrefersFirstFour()) pipelines.firstFour = GetPipelineOfFirstFour();
  // No table is sampled yet, but a lacking pipeline must fail here: GetTogether uses the one over
  // black without a test, and a null firstFour would pass for a link without that preference.
  if (!pipelines.all || !pipelines.overBlack || (par.PrefersFirstFour() && !pipelines.firstFour))
    return nullptr;
  return std::make_shared<SpotConverter>(par, std::move(pipelines));
}
