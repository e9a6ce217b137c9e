/*
 * Converts pixels of many inks by sending each run of them to the cheapest tables that know all
 * its inks. Convert brings amounts into chunks, ConvertChunk splits a chunk by the inks that
 * print, and each part goes to the process table, to a table of one or two spot inks, or to
 * PrintMixed. PrintMixed sorts pixels by a share: those with share 0 keep what tables print, and
 * the others are blended towards what their colour or the overprint link gives. Tables of pairs
 * and the tables from colour are made when a pixel first needs them and are shared by all calls,
 * while Mix holds what belongs to one call. MakeProcessTable has to succeed before pixels with
 * process inks are converted.
 */
#include "devicelink/table/overprint_converter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <iterator>
#include <optional>
#include <ranges>
#include <utility>

#include "devicelink/table/table_resolution.h"
#include "platform/numeric/bytes.h"

// Room for up to kChunk pixels of each plane, in one block. The bytes have no defined value at
// first, so a plane must be filled before it is read. A count of 0 gives no planes.
struct OverprintConverter::Planes {
  explicit Planes(std::size_t count) : bytes(new std::uint8_t[count * kChunk]) {
    for (std::size_t i = 0; i < count; ++i) planes.push_back(&bytes[i * kChunk]);
  }
  // The pointers lead into this block and are valid as long as it lives.
  std::vector<const std::uint8_t*> Read() const { return {planes.begin(), planes.end()}; }
  // These pixels of other planes, one after the other.
  void Take(Inks all, std::span<const std::uint16_t> pixels, std::size_t firstPlane = 0) const {
    // Planes below firstPlane are left as they are, so the caller fills them. With firstPlane 2,
    // plane 2 takes from all[0] and plane 3 from all[1].
    for (std::size_t i = firstPlane; i < planes.size(); ++i)
      std::ranges::transform(pixels, planes[i],
                             [plane = all[i - firstPlane]](std::uint16_t pixel) { return plane[pixel]; });
  }
  std::unique_ptr<std::uint8_t[]> bytes;
  std::vector<std::uint8_t*> planes;
};

// What the pixels of a chunk consist of, where several inks print.
struct OverprintConverter::Mix {
  // Without a process table there is nothing to keep for process inks, so `process` gets no planes
  // then.
  Mix(const OverprintConverter& converter, std::stop_token end)
      : converter(converter),
        end(std::move(end)),
        inks(converter.inks_),
        process(converter.process_ ? converter.printedInks_ : 0),
        pairs(converter.pairs_.size()) {}

  // How much each pixel has of one ink more than a table knows: of a third one, or of another one beside
  // process inks. And which spot inks come first and last there.
  void Find(Inks all, std::span<const int> processInks, std::span<const int> spots, std::size_t count);
  // The numbers of pixels whose share lies from least to most, both included, in rising order.
  std::vector<std::uint16_t> List(std::size_t count, int least, int most) const;

  // Of two inks that meet, or of one. Null when it is missing.
  const md_tetrab* GetPair(int first, int second) {
    // Kept for the whole call, so that pixels after the first don't go through the shared table
    // again. A null stays null here and is asked for anew next time. As the callback says yes, the
    // table also has the pixels with both inks.
    const md_tetrab*& pair = pairs[first * converter.inks_ + second];
    if (!pair)
      pair = converter.GetPair(
          first, second, [] { return true; }, end);
    return pair;
  }

  const OverprintConverter& converter;
  const std::stop_token end;
  const Planes inks, process;  // copies, as pixels may be converted in place; and what process inks print
  std::vector<const md_tetrab*> pairs;
  using Bytes = std::array<std::uint8_t, kChunk>;
  // 0 where tables of one, two or the process inks know everything, kWhole where the colour alone
  // counts, and a blend of both between.
  Bytes shares;  // of what all inks print together, up to kWhole
  // The largest amount of any process ink, and of any spot ink, in each pixel.
  Bytes ofProcess, mostSpot;
  // Both are the same ink where a single spot ink prints, and the first of the part's spot inks
  // where none does.
  Bytes firstSpot, lastSpot;
  std::vector<std::uint16_t> together{}, apart{};  // what has a share, and what has something else, too
};

void OverprintConverter::Mix::Find(Inks all, std::span<const int> processInks, std::span<const int> spots,
                                   std::size_t count) {
  // By value, as compilers need it to take many pixels at once.
  const auto less = [](std::uint8_t a, std::uint8_t b) { return a < b ? a : b; };
  const auto more = [](std::uint8_t a, std::uint8_t b) { return a < b ? b : a; };
  Bytes seconds{}, thirds{};
  ofProcess.fill(0);
  mostSpot.fill(0);
  // Without process inks this list is empty and ofProcess stays 0, so that a share can come from a
  // third spot ink alone.
  for (const int ink : processInks) {
    const std::uint8_t* const plane = all[ink];
    for (std::size_t i = 0; i < count; ++i) ofProcess[i] = more(ofProcess[i], plane[i]);
  }
  for (const int ink : spots) {
    const std::uint8_t* const plane = all[ink];
    for (std::size_t i = 0; i < count; ++i) {
      // Keeps the three largest amounts without sorting. Both values must be taken from the old
      // maxima, before these change. Amounts 200, 10, 40 end as 200, 40, 10: the 40 is less than
      // 200, so it goes on to the seconds, and pushes the 10 there on to the thirds.
      const std::uint8_t amount = plane[i], notFirst = less(mostSpot[i], amount),
                         notSecond = less(seconds[i], notFirst);
      mostSpot[i] = more(mostSpot[i], amount);
      seconds[i] = more(seconds[i], notFirst);
      thirds[i] = more(thirds[i], notSecond);
    }
  }
  // What knows them all together leaves nothing to sums.
  const int factor = converter.pipelines_.overprints ? kWhole : 1;
  // Process inks at 100 with a spot ink at 5 give min(100, 5) = 5, thus a share of 5 out of 32.
  // With an overprint link the factor makes it 160, cut to 32, so a share is either 0 or kWhole
  // then.
  for (std::size_t i = 0; i < count; ++i)
    shares[i] = static_cast<std::uint8_t>(
        std::min(factor * more(less(ofProcess[i], mostSpot[i]), thirds[i]), kWhole));

  const auto findLast = [&](auto&& inOrder, Bytes& last) {
    // There must be a spot ink. Pixels with none get the first one, which prints paper at amount
    // 0, so that PrintByPairs has a valid table for them, too.
    last.fill(static_cast<std::uint8_t>(spots.front()));
    for (const int ink : inOrder) {
      const std::uint8_t* const plane = all[ink];
      const auto number = static_cast<std::uint8_t>(ink);
      // A later ink with any amount replaces an earlier one. Where spots are 4, 6, 7 and a pixel
      // has 4 and 7, going forward ends at 7 and going backward at 4.
      for (std::size_t i = 0; i < count; ++i) last[i] = plane[i] ? number : last[i];
    }
  };
  findLast(spots, lastSpot);
  findLast(spots | std::views::reverse, firstSpot);
}

std::vector<std::uint16_t> OverprintConverter::Mix::List(std::size_t count, int least, int most) const {
  std::vector<std::uint16_t> pixels(count + 1);
  std::size_t size = 0;
  for (std::size_t i = 0; i < count; ++i) {
    // Each number is written first and kept by moving on, which needs no branch. Shares 0, 5, 32
    // with limits 1 and 31 leave just pixel 1: 0 is overwritten, and 2 is cut off by the resize.
    pixels[size] = static_cast<std::uint16_t>(i);
    size += shares[i] >= least && shares[i] <= most;
  }
  pixels.resize(size);
  return pixels;
}

namespace {

// Asks the converter for every amount of one ink, or every combination of two, in runs of 256, so
// that later pixels need a single look-up.
std::unique_ptr<md_tetrab> LookUpAll(const LinkConverter& converter, int inks, int printedInks) {
  return md_tetrab_of_pairs(inks, printedInks,
                            [&](const auto* const* in, auto* const* out, std::ptrdiff_t outStep) {
                              converter.Convert({.in = {in, static_cast<std::size_t>(inks)},
                                                 .inStep = 1,
                                                 .out = {out, static_cast<std::size_t>(printedInks)},
                                                 .outStep = outStep,
                                                 .count = 256});
                            });
}

}  // namespace

OverprintConverter::OverprintConverter(const TProcLinkPar& par, std::vector<int> processInks,
                                       Pipelines pipelines)
    : par_(par),
      processInks_(std::move(processInks)),
      pipelines_(std::move(pipelines)),
      inks_(par.source->GetNrInks()),
      printedInks_(par.destination->GetNrInks()),
      takesAmounts_(par.encoding == LinkEncoding()),
      curves_(par.encoding),
      reduction_(par),
      mostInk_(par.GetMostInk().GetBytes() > 0 ? par.GetMostInk().GetBytes() : INT_MAX),
      isLimited_(mostInk_ < INT_MAX || par.GetMostInk().black < 1),
      pairs_(static_cast<std::size_t>(inks_) * inks_) {
  // Tables work in plain amounts. The curves were taken from the caller's encoding above, and
  // Convert applies them outside the tables; left in place, the encoding would count twice.
  par_.encoding = {};
  // One bit for each ink, so ink numbers must stay below 64.
  for (const int ink : processInks_) processSet_ |= std::uint64_t{1} << ink;
  for (int ink = 0; ink < inks_; ++ink)
    if (std::ranges::count(processInks_, ink) == 0) spotInks_.push_back(ink);
}

std::size_t OverprintConverter::CountProcessColours() const {
  const int inks = static_cast<int>(processInks_.size());
  return CountVertices({.points = GetTablePoints(par_, inks)}, inks);
}

// Besides the table this finds paper_, by printing one pixel without ink. PrintProcess needs the
// first and PrintSums the second.
bool OverprintConverter::MakeProcessTable(TableProgress& progress) {
  process_ = MakeTable(processInks_, progress);
  if (!process_) return false;
  const Planes noInk(inks_), printed(printedInks_);
  for (std::uint8_t* const plane : noInk.planes) *plane = 0;
  if (!PrintProcess(noInk.Read(), printed.planes, 1)) return false;
  for (const std::uint8_t* const plane : printed.planes) paper_.push_back(*plane);
  return true;
}

// Null when a colour fails, the work is stopped or the converter can't be prepared. The table's
// inputs follow the order of `inks`, and so must the planes given to it.
OverprintConverter::Converter OverprintConverter::MakeTable(std::span<const int> inks,
                                                            TableProgress& progress) const {
  std::vector<int> inputs(inks_, kHeldAtNoInk);
  // Of six inks, the list 5, 2 makes ink 5 input 0 and ink 2 input 1, while the other four are
  // held at no ink.
  for (std::size_t i = 0; i < inks.size(); ++i) inputs[inks[i]] = static_cast<int>(i);
  const int points = GetTablePoints(par_, static_cast<int>(inks.size()));
  const auto make = [&](const Pipeline& pipeline, bool hasQuality) {
    ManyInkTables tables;
    const TableLayout layout{.points = points, .inputs = inputs, .hasQuality = hasQuality};
    const auto table = SampleTable(*par_.source, *par_.destination, layout, TableColours(pipeline), progress);
    if (table) tables.all.push_back(std::move(*table));
    return tables;
  };
  std::optional<ManyInkConverter::FirstFour> firstFour;
  if (pipelines_.firstFour) firstFour = {make(pipelines_.firstFour, true), par_.tolerance};
  if (firstFour && firstFour->tables.all.empty()) return nullptr;
  std::unique_ptr<const ManyInkConverter> converter;
  // Such a table is filled as colours are needed, so nothing is sampled here and progress is
  // merely asked whether to go on. Others are sampled in full at once.
  if (GrowingTable::Suits(static_cast<int>(inks.size()), printedInks_)) {
    if (!progress.Advance(0)) return nullptr;
    converter = std::make_unique<const ManyInkConverter>(
        ManyInkConverter::MakeTablesOnce(), par_, pipelines_.all,
        TableLayout{.points = points, .inputs = inputs}, std::move(firstFour));
  } else if (ManyInkTables all = make(pipelines_.all, false); !all.all.empty()) {
    converter = std::make_unique<const ManyInkConverter>(std::move(all), par_, std::move(firstFour));
  }
  return converter && converter->Prepare() ? std::move(converter) : nullptr;
}

// Works in two steps, as few pairs of inks ever meet: first a table that is right where one of
// them is missing, then the costly rest once doMeet says so. A single ink returns before doMeet is
// called, so MakePair may pass an empty one.
const md_tetrab* OverprintConverter::GetPair(int first, int second, const DoMeet& doMeet,
                                             const std::stop_token& end) const {
  Pair& pair = pairs_[first * inks_ + second];
  const auto* const table = pair.table.Get(end, [&] { return MakePair(first, second, end); });
  if (!table || !*table) return nullptr;
  if (first == second || (!pair.hasBoth.IsMade() && !doMeet())) return table->get();
  // Whoever reads the rest meanwhile doesn't see it.
  const bool* const hasBoth = pair.hasBoth.Get(end, [&] { return AddBoth(first, second, **table, end); });
  return hasBoth && *hasBoth ? table->get() : nullptr;
}

std::unique_ptr<md_tetrab> OverprintConverter::MakePair(int first, int second,
                                                        const std::stop_token& end) const {
  // A single ink needs no other entry of pairs_. A pair asks for its two single inks, which lie in
  // other entries, so the calls end after one level and don't wait for the entry being made.
  if (first == second) {
    TableProgress progress(end);
    const auto converter = MakeTable(std::span(&first, 1), progress);
    return converter ? LookUpAll(*converter, 1, printedInks_) : nullptr;
  }
  const md_tetrab* const one = GetPair(first, first, {}, end);
  const md_tetrab* const other = one ? GetPair(second, second, {}, end) : nullptr;
  if (!other) return nullptr;
  // Pixels with both get what the second one prints, until they are there.
  return md_tetrab_of_pairs(2, printedInks_, [&](const auto* const* in, auto* const* out, auto outStep) {
    // The second amount is the same throughout a run of 256. At 0 the first ink's table prints the
    // run, otherwise the second's: amounts 100 and 30 get what the second ink prints at 30, until
    // AddBoth replaces it.
    const bool isFirst = *in[1] == 0;
    md_tetrab_interp(isFirst ? *one : *other, isFirst ? in : in + 1, 1, out, outStep, 256);
  });
}

bool OverprintConverter::AddBoth(int first, int second, md_tetrab& pair, const std::stop_token& end) const {
  TableProgress progress(end);
  const auto converter = MakeTable(std::array{first, second}, progress);
  if (!converter) return false;
  const auto both = LookUpAll(*converter, 2, printedInks_);
  // The first amount is i % 256 and the second one the multiple of 256 within a block. Entry 515
  // has amounts 3 and 2 and is taken over; 512 has no first ink and 100 no second one, so these
  // stay as the single tables print them.
  for (std::size_t i = 0; i < both->pairs.size(); ++i)
    if (i % 256 != 0 && i % pair.CountPairs() >= 256) pair.pairs[i] = both->pairs[i];
  return true;
}

// A failed MakeTogether leaves `all` null, which becomes null here.
const OverprintConverter::Together* OverprintConverter::GetTogether(const std::stop_token& end) const {
  const Together* const together = together_.Get(end, [&] { return MakeTogether(end); });
  return together && together->all ? together : nullptr;
}

OverprintConverter::Together OverprintConverter::MakeTogether(const std::stop_token& end) const {
  Together made;
  TableProgress progress(end);
  const TProc& source = *pipelines_.colours->GetProcesses().GetPar().source;
  std::vector<int> process = processInks_;
  // The pipeline's source may have further inks in front of these. With 6 inks there and 4 here,
  // ink 1 is its ink 3. PrintTogether leaves the same room below.
  for (int& ink : process) ink += source.GetNrInks() - inks_;
  auto colours = InkOverprints::Make(source, process, *pipelines_.colours, progress);
  if (!colours) return {};
  made.colours = std::make_shared<const InkOverprints>(std::move(*colours));
  // Holds its own reference to the colours, so that they live as long as the function does.
  const auto toLab = [colours = made.colours, points = PrintedColours::GetPoints(par_)](
                         std::span<const std::uint8_t> point, ColorOut lab) {
    colours->ToLab(point, points, lab);
  };
  if (pipelines_.firstFour)
    made.firstFour = std::make_unique<const PrintedColours>(par_, pipelines_.firstFour, toLab, true);
  made.all = std::make_unique<const PrintedColours>(par_, pipelines_.all, toLab, false);
  return made;
}

// Returns -1 when a table can't be had; chunks before that one are already written then.
int OverprintConverter::Convert(const LinkPixels& pixels) const {
  Mix mix(*this, pixels.GetEnd());
  // Then the caller's planes are used as they are. Otherwise amounts pass through own planes and
  // the curves, which also gives tables a place to print inks whose output is null.
  const bool isDirect = takesAmounts_ && pixels.inStep == 1 && pixels.outStep == 1 &&
                        std::ranges::count(pixels.out, nullptr) == 0;
  const Planes inks(isDirect ? 0 : inks_), printed(isDirect ? 0 : printedInks_);
  const auto amounts = inks.Read();
  for (std::size_t first = 0; first < pixels.count; first += kChunk) {
    const PartOfPixels part(pixels, first, std::min(first + kChunk, pixels.count));
    const auto& [in, inStep, out, outStep, count, end] = part.Get();
    if (isDirect) {
      if (!ConvertChunk(in, out, count, mix)) return -1;
      continue;
    }
    for (int ink = 0; ink < inks_; ++ink)
      LookUpBytes(in[ink], inStep, inks.planes[ink], 1, count, curves_.in.data());
    if (!ConvertChunk(amounts, printed.planes, count, mix)) return -1;
    for (int ink = 0; ink < printedInks_; ++ink)
      if (out[ink]) LookUpBytes(printed.planes[ink], 1, out[ink], outStep, count, curves_.out.data());
  }
  return 0;
}

// Pointers are moved to the start of each part, so the methods below count pixels from 0.
bool OverprintConverter::ConvertChunk(Inks inks, Printed printed, std::size_t count, Mix& mix) const {
  std::vector<const std::uint8_t*> in(inks.size());
  std::vector<std::uint8_t*> out(printed.size());
  for (const PartWithInks& part : FindParts(inks, count, processSet_)) {
    const std::size_t size = part.end - part.first;
    std::ranges::transform(inks, in.begin(), [&](auto* plane) { return plane + part.first; });
    std::ranges::transform(printed, out.begin(), [&](auto* plane) { return plane + part.first; });
    // Also true where nothing prints, as long as there is a process table: that one prints the
    // paper then.
    const bool hasOnlyProcess = process_ && (part.inks & ~processSet_) == 0;
    if (!part.IsSimple(processSet_)) {
      if (!PrintMixed(in, part.inks, out, size, mix)) return false;
    } else if (hasOnlyProcess) {
      if (!PrintProcess(in, out, size)) return false;
    } else {
      const PairOfInks pair(*this, inks, part, mix.end);
      if (!pair.table) return false;
      md_tetrab_interp(*pair.table, pair.planes.data(), 1, out.data(), 1, size);
    }
  }
  return true;
}

// The planes go in the order of processInks_, the same that MakeTable numbered its inputs by.
bool OverprintConverter::PrintProcess(Inks inks, Printed printed, std::size_t count) const {
  std::vector<const std::uint8_t*> in;
  for (const int ink : processInks_) in.push_back(inks[ink]);
  return process_->Convert({.in = in, .inStep = 1, .out = printed, .outStep = 1, .count = count}) == 0;
}

// Most pixels have few of the inks. Tables print these, and what has no more than traces of others.
bool OverprintConverter::PrintMixed(Inks inks, std::uint64_t printing, Printed printed, std::size_t count,
                                    Mix& mix) const {
  // Inks that don't print here read zeros, so planes can still be found by ink number without
  // copying those.
  static constexpr Mix::Bytes kNone{};
  std::vector<const std::uint8_t*> in(inks_, kNone.data());
  // Takes the lowest set bit and clears it: 1010 gives ink 1, then ink 3. The copies matter as
  // PrintByPairs writes its output before the later steps read the inks again.
  for (std::uint64_t rest = printing; rest != 0; rest &= rest - 1) {
    const int ink = std::countr_zero(rest);
    std::copy_n(inks[ink], count, mix.inks.planes[ink]);
    in[ink] = mix.inks.planes[ink];
  }
  std::vector<int> spots;
  std::ranges::copy_if(spotInks_, std::back_inserter(spots), [&](int ink) { return printing >> ink & 1; });
  const bool hasProcess = (printing & processSet_) != 0;
  mix.Find(in, hasProcess ? processInks_ : std::vector<int>(), spots, count);

  if (!PrintByPairs(in, printed, count, mix)) return false;
  if (hasProcess) {
    if (!PrintProcess(in, mix.process.planes, count)) return false;
    // Pixels without spot ink are right only from the process table; the pairs printed them as
    // paper.
    for (int ink = 0; ink < printedInks_; ++ink)
      for (std::size_t i = 0; i < count; ++i)
        printed[ink][i] = mix.mostSpot[i] ? printed[ink][i] : mix.process.planes[ink][i];
  }
  // Sums are needed below kWhole alone, as a full share leaves nothing of them. With an overprint
  // link this list is empty.
  mix.apart = mix.List(count, 1, kWhole - 1);
  mix.together = mix.List(count, 1, kWhole);
  // The order counts: sums replace what pairs left in these pixels, the colours are blended over
  // the sums, and the limit is applied to the result.
  if (!PrintSums(in, spots, printed, mix) || !PrintTogether(mix, in, printed)) return false;
  if (isLimited_) KeepLimit(mix, printed);
  return true;
}

bool OverprintConverter::PrintByPairs(Inks inks, Printed printed, std::size_t count, Mix& mix) const {
  std::array<const md_tetrab*, kChunk> tables;
  Mix::Bytes first, second;
  // Pixels with a share are printed over later, so one ink's table does for them. That spares
  // making a pair of inks that may not meet by themselves anywhere.
  const int any = mix.firstSpot[0];
  for (std::size_t i = 0; i < count; ++i) {
    // Something else prints the others.
    const int one = mix.shares[i] ? any : mix.firstSpot[i], other = mix.shares[i] ? any : mix.lastSpot[i];
    tables[i] = mix.GetPair(one, other);
    if (!tables[i]) return false;
    first[i] = inks[one][i];
    // A table of one ink has 256 entries, so the second amount must be 0 there.
    second[i] = one == other ? 0 : inks[other][i];
  }
  md_tetrab_interp(tables.data(), first.data(), second.data(), printed.data(), count);
  return true;
}

// With a trace of further inks, each pair adds what it prints otherwise than its inks alone, and process inks
// what they print otherwise than paper.
bool OverprintConverter::PrintSums(Inks inks, std::span<const int> spots, Printed printed, Mix& mix) const {
  // For n spot inks this adds up all pairs, takes away each single ink n - 2 times and adds paper
  // (n - 1)(n - 2) / 2 times. With three inks on paper 0, singles 10, 20, 30 and pairs 28, 38, 47
  // give 113 - 60 = 53. With one or two inks just the ink or the pair itself is left.
  std::vector<int> ofPixel, sums(printedInks_);
  for (const std::uint16_t pixel : mix.apart) {
    ofPixel.clear();
    std::ranges::copy_if(spots, std::back_inserter(ofPixel), [&](int ink) { return inks[ink][pixel] != 0; });
    std::ranges::fill(sums, 0);
    // The second amount is 0 for an ink alone.
    const auto add = [&](int one, int other, int amount, int amountOfOther, int factor) {
      // Four printed inks share an entry of 32 bits: ink 5 is in the second block, in bits 8 to
      // 15.
      const md_tetrab* const pair = mix.GetPair(one, other);
      for (int ink = 0; pair && ink < printedInks_; ++ink)
        sums[ink] += factor * (pair->GetPairs(ink / 4)[amount + 256 * amountOfOther] >> 8 * (ink % 4) & 255);
      return pair != nullptr;
    };
    const int count = static_cast<int>(ofPixel.size());
    // A pixel with a share has at least one spot ink, so ofPixel isn't empty.
    bool isThere = add(ofPixel[0], ofPixel[0], 0, 0, (count - 1) * (count - 2) / 2);
    for (int i = 0; i < count; ++i) {
      const int ink = ofPixel[i], amount = inks[ink][pixel];
      isThere = isThere && add(ink, ink, amount, 0, 2 - count);
      // The earlier ink comes first, as in PrintByPairs, so that both use the same table of a pair
      // rather than making one for each order.
      for (int k = 0; k < i; ++k)
        isThere = isThere && add(ofPixel[k], ink, inks[ofPixel[k]][pixel], amount, 1);
    }
    if (!isThere) return false;
    const bool hasProcess = mix.ofProcess[pixel] != 0;
    for (int ink = 0; ink < printedInks_; ++ink) {
      const int ofSpots = std::clamp(sums[ink], 0, 255);
      // Paper is already in the sum of the spots, so it is taken off here. The difference may be
      // negative.
      const int added = hasProcess ? mix.process.planes[ink][pixel] - paper_[ink] : 0;
      printed[ink][pixel] = static_cast<std::uint8_t>(std::clamp(ofSpots + added, 0, 255));
    }
  }
  return true;
}

// Each table keeps to the limit by itself; sums of them may exceed it.
void OverprintConverter::KeepLimit(const Mix& mix, Printed printed) const {
  std::vector<int> inks(printedInks_);
  for (const std::uint16_t pixel : mix.together) {
    for (int ink = 0; ink < printedInks_; ++ink) inks[ink] = printed[ink][pixel];
    // Written back just where the reduction reports a change.
    if (!reduction_.Apply(inks, mostInk_)) continue;
    for (int ink = 0; ink < printedInks_; ++ink) printed[ink][pixel] = static_cast<std::uint8_t>(inks[ink]);
  }
}

bool OverprintConverter::PrintTogether(const Mix& mix, Inks inks, Printed printed) const {
  const auto& pixels = mix.together;
  // Returning here keeps the tables from colour unmade until a pixel needs them.
  if (pixels.empty()) return true;
  if (pipelines_.overprints) {
    const Planes in(inks_), out(printedInks_);
    // The pixels are packed one after the other, so the link converts no others. AddTogether puts
    // them back in the same order.
    in.Take(inks, pixels);
    const auto source = in.Read();
    if (pipelines_.overprints->Convert({.in = source,
                                        .inStep = 1,
                                        .out = out.planes,
                                        .outStep = 1,
                                        .count = pixels.size(),
                                        .end = &mix.end}) != 0)
      return false;
    AddTogether(mix, out, printed);
    return true;
  }
  const Together* const together = GetTogether(mix.end);
  if (!together) return false;
  const int below = together->colours->inks - inks_;
  const Planes in(below + inks_), out(printedInks_);
  const std::size_t count = pixels.size();
  // Nothing prints with the inks below, but the colours expect a plane for each of them.
  for (int ink = 0; ink < below; ++ink) std::fill_n(in.planes[ink], count, 0);
  in.Take(inks, pixels, below);

  // One plane for each primary, and a last one for the place of black, which is filled when the
  // link follows black.
  std::array<std::array<std::uint16_t, kChunk>, InkOverprints::kPrimaries + 1> places;
  std::array<std::uint16_t*, places.size()> colours;
  std::ranges::transform(places, colours.begin(), [](auto& plane) { return plane.data(); });
  together->colours->Print(in.Read(), PrintedColours::GetPoints(par_),
                           std::span(colours).first<InkOverprints::kPrimaries>(), count);
  if (par_.FollowsBlack())
    std::transform(in.planes[below + par_.source->GetKInk()],
                   in.planes[below + par_.source->GetKInk()] + count, colours.back(),
                   [&](std::uint8_t black) { return together->all->PlaceOf(black); });
  if (!PrintColours(*together, std::vector<const std::uint16_t*>(colours.begin(), colours.end()), out, count,
                    mix.end))
    return false;
  AddTogether(mix, out, printed);
  return true;
}

void OverprintConverter::AddTogether(const Mix& mix, const Planes& together, Printed printed) const {
  for (int ink = 0; ink < printedInks_; ++ink) {
    std::uint8_t* const plane = printed[ink];
    const std::uint8_t* next = together.planes[ink];
    for (const std::uint16_t pixel : mix.together) {
      // At a share of 8, 100 printed and 200 from colour give (100 * 24 + 200 * 8 + 16) / 32 =
      // 125. At 32 nothing is left of what was printed. `next` moves on for listed pixels alone,
      // as `together` is packed.
      const unsigned share = mix.shares[pixel];
      plane[pixel] = static_cast<std::uint8_t>(
          (plane[pixel] * (kWhole - share) + *next++ * share + kWhole / 2) / kWhole);
    }
  }
}

bool OverprintConverter::PrintColours(const Together& together, std::span<const std::uint16_t* const> colours,
                                      const Planes& printed, std::size_t count,
                                      const std::stop_token& end) const {
  // All inks print first, then pixels that the first four reach within the tolerance are replaced
  // whole. The one plane more tells by how much these miss.
  if (!together.all->Interpolate(colours, printed.planes.data(), count, end)) return false;
  if (!together.firstFour) return true;
  const Planes withFirstFour(printedInks_ + 1);
  if (!together.firstFour->Interpolate(colours, withFirstFour.planes.data(), count, end)) return false;
  const std::uint8_t* const missed = withFirstFour.planes.back();
  for (int ink = 0; ink < printedInks_; ++ink)
    for (std::size_t i = 0; i < count; ++i)
      if (missed[i] <= kBytesOfDifference * par_.tolerance)
        printed.planes[ink][i] = withFirstFour.planes[ink][i];
  return true;
}
