/*
 * Converts pixels of process and spot inks to the inks of the destination by interpolating in
 * tables. Convert takes chunks of pixels, decodes the caller's bytes, and has FindSets sort each
 * chunk by the spot inks in use, because each set of inks may need another way. ConvertSet then
 * either hands pixels without spot inks to the process table or calls FindAmounts, which
 * interpolates inks directly or goes through Lab. Each call works in a Block of its own, taken
 * from a pool, while the tables made on demand are shared between threads.
 */
#include "devicelink/unified/unified_tables.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <iterator>
#include <utility>

#include "devicelink/unified/least_black.h"
#include "devicelink/unified/pixels_by_inks.h"
#include "ink/tprocunified.h"
#include "platform/numeric/bytes.h"
#include "platform/numeric/lab_to_proc_table.h"

namespace {

// Pixels that are sorted by their inks together.
constexpr std::size_t kBlock = 4096;
using Set = PixelsByInks::Set;
// Before the spot inks of a pixel: whether it has others, too, and whether points of inks tell it.
constexpr Set kWithOthers = 1, kByPoints = 2;
// The bits of the spot inks start here. A pixel with process inks and the first and third spot ink
// has the set 1 + 4 + 16 = 21, and 21 >> 2 gives 5, the spots alone.
constexpr int kSpots = 2;

// Clamping comes first, because a value beyond a byte would wrap in the cast.
std::uint8_t ToByte(double value) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

}  // namespace

// Products are for links that go through Lab and have both process inks, up to the most that
// InkProducts takes, and at least one spot ink. The function given to printedInks_ calculates Labs
// from labs_ where there are such points, and otherwise from points_.
UnifiedTables::UnifiedTables(UnifiedGrid grid, PointColours colours, Settings settings)
    : grid_(std::move(grid)),
      settings_(std::move(settings)),
      points_(grid_, colours, settings_.mostMemory),
      labs_(settings_.byLabAndBlack ? std::make_unique<const GridPoints>(grid_, settings_.byLabAndBlack->labs,
                                                                         settings_.mostMemory)
                                    : nullptr),
      hasProducts_((settings_.labToProc || labs_) && grid_.inksAhead > 0 &&
                   grid_.inksAhead <= InkProducts::kMostProcessInks &&
                   grid_.inksAhead < grid_.channels.size()),
      printedInks_(static_cast<int>(grid_.inksAhead),
                   static_cast<int>(grid_.channels.size() - grid_.inksAhead),
                   [this](auto colours, auto labs, const auto& end) {
                     return (labs_ ? *labs_ : points_).Calculate(colours, labs, end);
                   }) {
  // Where no products are possible, one table for all inks may give the Labs instead. FindLabs
  // tells by the pointer whether there is one.
  if (labs_ && !hasProducts_) labsOfAll_ = LabsOfInks::Make(grid_, *labs_, settings_.mostMemory);
  if (labs_ && settings_.byLabAndBlack->findByPoints) {
    gridWithTraces_ = grid_.WithTraces();
    // The colours are moved only here, after points_ has been made from them.
    pointsApart_ =
        std::make_unique<const GridPoints>(gridWithTraces_, std::move(colours), settings_.mostMemory);
  }
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  for (int byte = 0; byte < 256; ++byte) {
    // Inside, 0 is no ink and 255 a solid. For a caller with 255 as no ink and 0 as solid, 55
    // becomes 200, and the table below turns 200 back into 55. Equal ends would divide by zero, so
    // every byte then counts as no ink.
    fromCaller_[byte] = inSolid == inNoInk ? 0 : ToByte(255.0 * (byte - inNoInk) / (inSolid - inNoInk));
    toCaller_[byte] = ToByte(byte / 255.0 * (outSolid - outNoInk) + outNoInk);
  }
}

// ---- pixels ----

// The working memory of one thread.
struct UnifiedTables::Block {
  explicit Block(const UnifiedTables& tables)
      : Block(tables.grid_.channels.size(), tables.settings_.outputs) {}
  // One array holds all byte planes, those of the inks first. With four inks the second printed
  // plane starts at (4 + 1) * 4096 = 20480. The pointers below stay valid only as long as the
  // array is not resized.
  Block(std::size_t inks, std::size_t printedInks)
      : chunks(inks, printedInks, kBlock),
        outputs(printedInks * kBlock),
        bytes((inks + printedInks) * kBlock) {
    for (std::size_t i = 0; i < inks; ++i) amounts.push_back(&bytes[i * kBlock]);
    for (std::size_t i = 0; i < printedInks; ++i) printed.push_back(&bytes[(inks + i) * kBlock]);
  }
  std::array<float*, 3> GetLabs() { return {labs[0].data(), labs[1].data(), labs[2].data()}; }

  ChunkOfPixels chunks;
  // Two sorters are needed: ConvertSets still walks the runs of the first while Interpolate sorts
  // the same pixels again with the second.
  PixelsByInks bySpots{}, byInks{};
  // Asked once for each call of Convert, so that all chunks of a call show the same kind of
  // values.
  bool keepsLab = false;
  std::stop_token end{};
  std::array<std::array<float, kBlock>, 3> labs;
  std::array<float, kBlock> blacks;
  std::vector<float> outputs;
  std::vector<std::uint8_t> bytes;
  std::vector<std::uint8_t*> amounts{}, printed{};  // of pixels with one set of inks
};

UnifiedTables::~UnifiedTables() = default;

// Null when the set has no products of its own, and also when making them was stopped, so the
// caller has to look at the stop token. Sets go without when they hold an opaque spot ink, only
// repeated inks, no spot ink at all, or at most three spot inks without process inks.
std::shared_ptr<const InkProducts> UnifiedTables::GetProducts(Set set, const std::stop_token& end) const {
  constexpr int kFew = 3;
  const auto spots = static_cast<std::uint32_t>(set >> kSpots);
  const bool areFewAlone = (set & kWithOthers) == 0 && std::popcount(spots) <= kFew;
  if (!hasProducts_ || (spots & grid_.opaqueInks) != 0 || areFewAlone || (spots & ~grid_.repeatedInks) == 0)
    return nullptr;
  constexpr std::size_t kMostSets = 256;  // of up to two megabytes
  // The lock guards the map alone. Products are made after it is released, so that threads with
  // other sets need not wait for the calculation.
  std::unique_lock lock(productsMutex_);
  // Each part of a page may have more of them in turns: most stay when any one goes.
  if (products_.size() == kMostSets && !products_.contains(spots))
    products_.erase(std::next(products_.begin(), static_cast<std::ptrdiff_t>(anySet_() % kMostSets)));
  auto& place = products_[spots];
  if (!place) place = std::make_shared<Products>();
  // A copy of the pointer, because another thread may erase the entry as soon as the lock is gone.
  const auto products = place;
  lock.unlock();
  const auto* const made = products->Get(end, [&] { return InkProducts::Make(printedInks_, spots, end); });
  // The result points to the products but shares ownership of the whole entry, so it outlives the
  // entry's removal from the map. If nothing was made it is null and tests as false.
  return {products, made ? made->get() : nullptr};
}

// Sorts at most kBlock pixels, the size of the arrays of marks. The order of the planes gives the
// bits of a set: others, marks, then the spot inks in the order of the grid's channels.
std::span<const PixelsByInks::Run> UnifiedTables::FindSets(Block& block, const Colours& colours) const {
  const auto channels = std::span(grid_.channels);
  std::array<std::uint8_t, kBlock> others{}, marks{};
  std::vector<const std::uint8_t*> process, planes{others.data(), marks.data()};
  for (const int ink : channels.first(hasProducts_ ? grid_.inksAhead : 0))
    process.push_back(colours.planes[ink]);
  MarkBytes(process, colours.count, others.data());
  if (pointsApart_)
    settings_.byLabAndBlack->findByPoints(colours.planes, std::span(marks).first(colours.count));
  for (const int ink : channels.subspan(grid_.inksAhead)) planes.push_back(colours.planes[ink]);
  // Sets that are converted alike are merged, which makes for fewer and longer runs. Without spot
  // inks the marks do not matter. Without products all pixels with spot inks share one set with
  // every spot bit on, and FindLabs relies on that to pass on all planes.
  return block.bySpots.Find(planes, colours.count, [this](Set set) -> Set {
    if (set >> kSpots == 0) return 0;
    if ((set & kByPoints) != 0) return kByPoints;
    return hasProducts_ ? set : ~kByPoints;
  });
}

// Blocks are used again, so the stop token and the choice to keep Lab are set anew before any
// chunk is converted.
int UnifiedTables::Convert(const LinkPixels& pixels) const {
  const auto block = blocks_.Take([this] { return std::make_unique<Block>(*this); });
  block->end = pixels.GetEnd();
  block->keepsLab = settings_.labToProc && settings_.keepsLab && settings_.keepsLab();
  return block->chunks.ConvertAll(pixels, [&](const LinkPixels& chunk) {
    // With the default encoding the chunk is used as it is. Otherwise the inks are decoded into
    // separate bytes, as the caller's input is constant, while the results are encoded in place.
    if (settings_.encoding == LinkEncoding()) return ConvertSets(*block, chunk) ? 0 : -1;
    std::vector<std::uint8_t> bytes(chunk.in.size() * chunk.count);
    std::vector<const std::uint8_t*> amounts;
    for (std::size_t ink = 0; ink < chunk.in.size(); ++ink) {
      LookUpBytes(chunk.in[ink], 1, &bytes[ink * chunk.count], 1, chunk.count, fromCaller_);
      amounts.push_back(&bytes[ink * chunk.count]);
    }
    LinkPixels decoded = chunk;
    decoded.in = amounts;
    if (!ConvertSets(*block, decoded)) return -1;
    for (std::uint8_t* const plane : chunk.out) LookUpBytes(plane, 1, plane, 1, chunk.count, toCaller_);
    return 0;
  });
}

bool UnifiedTables::ConvertSets(Block& block, const LinkPixels& chunk) const {
  FindSets(block, {chunk.in, chunk.count});
  return block.bySpots.ForEach([&](Set set, std::span<const PixelsByInks::Run> runs) {
    // When one run covers the whole chunk, nothing has to be gathered or put back.
    if (runs[0].count == chunk.count) return ConvertSet(block, set, chunk);
    LinkPixels some = chunk;
    some.count = 0;
    // Runs of one set are packed together: with pixels 0 to 99 and 300 to 349, the latter move to
    // 100 to 149. The loop after the conversion walks the runs in the same order to put the
    // results back.
    for (const auto& [same, first, count] : runs) {
      for (std::size_t ink = 0; ink < chunk.in.size(); ++ink)
        std::copy_n(chunk.in[ink] + first, count, block.amounts[ink] + some.count);
      some.count += count;
    }
    // These pointers have to live until ConvertSet returns, as the pixels only refer to them.
    const std::vector<const std::uint8_t*> in(block.amounts.begin(), block.amounts.end());
    some.in = in;
    some.out = block.printed;
    if (!ConvertSet(block, set, some)) return false;
    std::size_t done = 0;
    for (const auto& [same, first, count] : runs) {
      for (std::size_t ink = 0; ink < chunk.out.size(); ++ink)
        std::copy_n(block.printed[ink] + done, count, chunk.out[ink] + first);
      done += count;
    }
    return true;
  });
}

bool UnifiedTables::ConvertSet(Block& block, Set set, const LinkPixels& pixels) const {
  // The process table gives inks, so it is passed over when Labs are to be shown.
  if (set == 0 && processTable_ && !block.keepsLab) return PrintProcess(pixels);
  const auto outputs = std::span(block.outputs).first(settings_.outputs * pixels.count);
  if (!FindAmounts(block, set, {pixels.in, pixels.count}, outputs)) return false;
  SeparateAmounts(outputs.data(), static_cast<int>(settings_.outputs), pixels.count, pixels.out.data());
  return true;
}

// Fills the amounts pixel by pixel, with all outputs of a pixel side by side. False when a table
// could not be made or the work was stopped; the outputs are then not to be used.
bool UnifiedTables::FindAmounts(Block& block, Set set, const Colours& colours,
                                std::span<float> outputs) const {
  if (settings_.labToProc) {
    if (!FindLabs(block, set, colours)) return false;
    // Labs are no amounts of ink, so they leave before the cleaning, the solids and the reduction.
    if (block.keepsLab) {
      ShowLabs(block, outputs);
      return true;
    }
    const auto table = GetLabToProc(block.end);
    if (!table) return false;
    const auto labs = block.GetLabs();
    table->Interpolate({labs[0], labs[1], labs[2]}, outputs.data(), colours.count);
  } else if (!labs_ || set == 0 || set == kByPoints) {
    // Points of inks give the amounts directly. They serve every pixel if there are no points of
    // Lab, and otherwise those without spot inks and those that findByPoints has marked.
    if (!Interpolate(set == kByPoints ? *pointsApart_ : points_, block, colours, outputs.data()))
      return false;
  } else if (!FindLabs(block, set, colours) || !FindBlacks(block, colours) ||
             !settings_.byLabAndBlack->toInks->Interpolate(
                 {block.labs[0].data(), block.labs[1].data(), block.labs[2].data(), block.blacks.data()},
                 colours.count, outputs.data(), block.end)) {
    return false;
  }
  // The order counts: solids are applied to cleaned amounts, and the reduction comes last so that
  // it works on what the solids have left.
  if (cleaner_.HasCleanColours()) Clean(colours, outputs);
  solids_.Apply(colours, outputs);
  if (settings_.reduction) settings_.reduction->Apply(outputs);
  return true;
}

void UnifiedTables::ShowLabs(const Block& block, std::span<float> outputs) const {
  std::ranges::fill(outputs, 0.0F);
  for (std::size_t i = 0; i < outputs.size(); ++i)
    if (const std::size_t k = i % settings_.outputs; k < block.labs.size())
      outputs[i] = static_cast<std::uint8_t>(std::lround(block.labs[k][i / settings_.outputs]));
}

bool UnifiedTables::Interpolate(const GridPoints& points, Block& block, const Colours& colours,
                                float* values) const {
  return points.Interpolate(block.byInks, colours.planes, colours.count, values, block.end);
}

bool UnifiedTables::FindLabs(Block& block, Set set, const Colours& colours) const {
  const auto labs = block.GetLabs();
  const auto products = GetProducts(set, block.end);
  // No products can mean a set that has none or a stop. Only the first may go on to the other ways
  // below.
  if (block.end.stop_requested()) return false;
  if (products || labsOfAll_) {
    std::vector<const std::uint8_t*> planes;
    // Process inks are passed on in any case, spot inks only when their bit is set. With four
    // process inks, ink 6 has bit 2 + 6 - 4 = 4.
    for (std::size_t ink = 0; ink < grid_.channels.size(); ++ink)
      if (ink < grid_.inksAhead || (set >> (kSpots + ink - grid_.inksAhead) & 1) != 0)
        planes.push_back(colours.planes[grid_.channels[ink]]);
    if (!products) return labsOfAll_->Find(planes, colours.count, labs, block.end);
    products->Interpolate(planes.data(), colours.count, labs);
    return true;
  }
  std::vector<float> found(labs.size() * colours.count);
  if (!Interpolate(labs_ ? *labs_ : points_, block, colours, found.data())) return false;
  // The points give three values for each pixel in turn, the block keeps a plane for each: value 7
  // goes to plane 1, pixel 2.
  for (std::size_t i = 0; i < found.size(); ++i) labs[i % 3][i / 3] = found[i];
  return true;
}

// Needs the Labs of the same pixels in the block, so FindLabs has to come first. Without findBlack
// all blacks stay 0.
bool UnifiedTables::FindBlacks(Block& block, const Colours& colours) const {
  const InksOfLabAndBlack& printed = *settings_.byLabAndBlack;
  const auto labs = block.GetLabs();
  const auto blacks = std::span(block.blacks).first(colours.count);
  std::ranges::fill(blacks, 0.0F);
  if (!printed.findBlack) return true;
  // The least black is in place before findBlack is called, which gets the same values to work on.
  if (printed.leastBlack && !printed.leastBlack->Find({labs[0], labs[1], labs[2]}, blacks, block.end))
    return false;
  std::vector<float> amounts(colours.planes.size() * colours.count);
  std::vector<const float*> planes;
  for (std::size_t ink = 0; ink < colours.planes.size(); ++ink) {
    float* const some = &amounts[ink * colours.count];
    std::transform(colours.planes[ink], colours.planes[ink] + colours.count, some,
                   [](std::uint8_t amount) { return amount * (1 / 255.0F); });
    planes.push_back(some);
  }
  printed.findBlack(planes, blacks);
  // The table to inks is asked with the complement: 0.3 becomes 0.7.
  for (float& black : blacks) black = 1 - black;
  return true;
}

// The table is asked for at the first pixels that need it, not when the link is made. Null without
// a maker, after a stop, or when the maker itself gave null.
std::shared_ptr<const LabToProcTable> UnifiedTables::GetLabToProc(const std::stop_token& end) const {
  const auto* const made = settings_.labToProc ? labToProc_.Get(end, settings_.labToProc) : nullptr;
  return made ? *made : nullptr;
}

void UnifiedTables::Clean(const Colours& colours, std::span<float> outputs) const {
  std::vector<float> inks(colours.planes.size());
  for (std::size_t i = 0; i < colours.count; ++i) {
    for (std::size_t ink = 0; ink < inks.size(); ++ink) inks[ink] = colours.planes[ink][i];
    cleaner_.Apply(inks, outputs.subspan(i * settings_.outputs, settings_.outputs));
  }
}

// Converts colours whose inks lie side by side, in their own order, and gives amounts before they
// are separated into bytes. It uses a block of its own, which never stops and never keeps Lab, and
// passes by both the caller's encoding and the process table.
std::optional<std::vector<float>> UnifiedTables::ConvertAmounts(std::span<const std::uint8_t> colours) const {
  Block block(*this);
  const std::size_t inks = grid_.channels.size(), count = colours.size() / inks;
  std::vector<float> converted(count * settings_.outputs);
  std::vector<std::uint8_t> bytes(colours.size());
  std::vector<const std::uint8_t*> planes;
  // From pixels to planes: with four inks and 100 colours, value 6 is ink 2 of colour 1 and goes
  // to 2 * 100 + 1 = 201.
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i % inks * count + i / inks] = colours[i];
  for (std::size_t first = 0, size; first < count; first += size) {
    planes.clear();
    for (std::size_t ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * count + first]);
    size = std::min(count - first, kBlock);
    // Only the first run is converted in each round and the rest is sorted again, so results are
    // written straight to their place. The size shrinks to that run, and the loop goes on after
    // it.
    const auto& run = FindSets(block, {planes, size}).front();
    size = run.count;
    if (!FindAmounts(block, run.set, {planes, size},
                     std::span(converted).subspan(first * settings_.outputs, size * settings_.outputs)))
      return std::nullopt;
  }
  return converted;
}

// ---- pixels without spot inks ----

void UnifiedTables::UseProcessTable(std::unique_ptr<const GrowingTable> table) {
  const auto process = std::span(grid_.channels).first(grid_.inksAhead);
  // ConvertSet gives pixels to this table without the steps of FindAmounts, the solids among them.
  // If the solids change a process ink, the table is dropped and these pixels take the longer way.
  if (std::ranges::none_of(process, [&](int ink) { return solids_.Changes(ink); }))
    processTable_ = std::move(table);
}

// Having no process table counts as success.
bool UnifiedTables::Prepare() const { return !processTable_ || processTable_->Begin(); }

void UnifiedTables::GoOnWith(const KeptTables& kept) const {
  if (processTable_) processTable_->GoOnWith(kept);
}

void UnifiedTables::Keep() const {
  if (processTable_) processTable_->Keep();
}

// Call it only with a process table. The planes are picked in the order of the grid's channels,
// which need not be that of the caller, and the outputs are written straight to those of the
// pixels.
bool UnifiedTables::PrintProcess(const LinkPixels& pixels) const {
  std::vector<const std::uint8_t*> inks;
  for (std::size_t ink = 0; ink < grid_.inksAhead; ++ink) inks.push_back(pixels.in[grid_.channels[ink]]);
  LinkPixels process = pixels;
  process.in = inks;
  return processTable_->Convert(process);
}
