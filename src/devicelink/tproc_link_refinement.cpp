/*
 * Corrects the ink amounts of colours by percentages, one for each pair of ink and colour region.
 * GetRegionsOfColor breaks a colour down into hues and black and gives each region a weight, by
 * which Apply sums the corrections. These lie ink by ink in the order of the ink set, so
 * OrderedFor has to rearrange them for a process before MakeRefinementLink builds a link on them.
 * Device values run against the ink: 1 is none, 0 is solid. The rest handles the text form, which
 * is read by the order of its lines, and the files in the library.
 */
#include "devicelink/tproc_link_refinement.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>
#include <sstream>

#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/tproc_link_fac.h"
#include "inkset/inksettable.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "process/gamut_surface.h"

namespace {

constexpr std::string_view kFolder = "devlinkref";
// That of four inks, which is looked for first, and that of ink sets.
constexpr std::array<std::string_view, 2> kExtensions{"devlinkref", "dlr"};
constexpr double kInkSetVersion = 2;

struct Region {
  std::string_view name;
  std::array<int, 3> rgb;
};
constexpr std::array<Region, TProcLinkRefinement::kRegions> kRegionTable{{
    {"Light", {255, 255, 255}},
    {"Blue", {0, 0, 255}},
    {"Violet", {185, 0, 255}},
    {"Magenta", {255, 0, 255}},
    {"Magenta-Red", {255, 0, 185}},
    {"Red", {255, 0, 0}},
    {"Orange", {255, 185, 0}},
    {"Yellow", {255, 255, 0}},
    {"Yellow-Green", {185, 255, 0}},
    {"Green", {0, 255, 0}},
    {"Cyan-Green", {0, 255, 185}},
    {"Cyan", {0, 255, 255}},
    {"Cyan-Blue", {0, 185, 255}},
    {"Dark", {0, 0, 0}},
}};
constexpr int kLight = 0, kDark = 13;

// The hues around the circle: each lies between those that mix it, and opposite the one that greys it. The
// region of each is followed by that between it and the next.
enum Hue { blue, magenta, red, yellow, green, cyan };
constexpr int kHues = 6;
constexpr std::array kMixed{red, green, blue};
constexpr int RegionOf(int hue) { return 1 + 2 * hue; }

// The inks of the hues in their order, then black.
constexpr std::array kInks{TQor::InkSetInk::Blue,   TQor::InkSetInk::Magenta, TQor::InkSetInk::Red,
                           TQor::InkSetInk::Yellow, TQor::InkSetInk::Green,   TQor::InkSetInk::Cyan,
                           TQor::InkSetInk::Black};
// Indexed like kInks, with the channels in the order cyan, magenta, yellow, black; -1 marks the
// mixed hues, which have no ink of their own here.
constexpr std::array kPlacesOfFourInks{-1, 1, -1, 2, -1, 0, 3};

// What a colour is made of.
struct Mixture {
  std::array<double, kHues> hues{};
  double black = 0;

  // Wraps around the circle, so that callers can add to or subtract from a hue freely: -1 is cyan
  // and 6 is blue again. The remainder needs a hue of at least -6.
  double& operator[](int hue) { return hues[(hue + kHues) % kHues]; }
  double operator[](int hue) const { return hues[(hue + kHues) % kHues]; }
  double Largest() const { return std::max(black, *std::ranges::max_element(hues)); }
};

// Takes from each what all have.
double TakeCommon(std::initializer_list<double*> amounts) {
  // At least one amount ends at exactly 0, which later comparisons with 0 rely on. The pointers
  // have to differ, or one amount would be reduced twice.
  const double common = *std::ranges::min(amounts, {}, [](const double* amount) { return *amount; });
  for (double* const amount : amounts) *amount -= common;
  return common;
}

void AddUpTo1(double& to, double amount) { to = std::min(1.0, to + amount); }

double TakeNeighbours(Mixture& mixture, int hue) {
  return TakeCommon({&mixture[hue - 1], &mixture[hue + 1]});
}

void RemoveGreyComponents(Mixture& mixture) {
  AddUpTo1(mixture.black, TakeCommon({&mixture[cyan], &mixture[magenta], &mixture[yellow]}));
  // What red, green and blue share is dropped without a gain in black, unlike the other two kinds
  // of grey. It also leaves at most two of the three, as SplitLesserInk expects.
  TakeCommon({&mixture[red], &mixture[green], &mixture[blue]});
  // Opposite hues lie three steps apart: red 0.5 with cyan 0.2 leaves red 0.3 and adds 0.2 to
  // black.
  for (const int hue : kMixed) AddUpTo1(mixture.black, TakeCommon({&mixture[hue], &mixture[hue + 3]}));
}

// A solid with some of both neighbours, and nothing else.
bool IsPureSecondaryPair(const Mixture& mixture) {
  // The solid has to be exactly 1, and the three hues beyond its neighbours exactly 0. Black plays
  // no part.
  for (int hue = 0; hue < kHues; ++hue)
    if (mixture[hue] == 1 && mixture[hue - 1] > 0 && mixture[hue + 1] > 0 && mixture[hue + 2] == 0 &&
        mixture[hue + 3] == 0 && mixture[hue + 4] == 0)
      return true;
  return false;
}

// Of two mixed inks, the one with less becomes what it is mixed of.
void SplitLesserInk(Mixture& mixture) {
  const auto isPrinted = [&](int hue) { return mixture[hue] > 0; };
  if (std::ranges::count_if(kMixed, isPrinted) < 2 || IsPureSecondaryPair(mixture)) return;
  // With red 0.6 and green 0.3, red stays, as it has more, and green turns into yellow 0.3 and
  // cyan 0.3. When both are equal, the first in the order of kMixed is split.
  for (const int hue : kMixed)
    if (isPrinted(hue) && std::max(mixture[hue - 2], mixture[hue + 2]) >= mixture[hue]) {
      AddUpTo1(mixture[hue - 1], mixture[hue]);
      AddUpTo1(mixture[hue + 1], mixture[hue]);
      mixture[hue] = 0;
      break;
    }
  // The new amounts may face an opposite hue again. In the example above, cyan 0.3 meets red 0.6,
  // which leaves red 0.3, yellow 0.3 and 0.3 more black.
  RemoveGreyComponents(mixture);
}

void MixIntoPrintedInk(Mixture& mixture) {
  // Only the first mixed ink that is neither absent nor solid takes in what its neighbours share.
  // The sum may pass 1 here; GetRegionsOfColor caps it when it fills the regions.
  for (const int hue : kMixed)
    if (mixture[hue] > 0 && mixture[hue] < 1) {
      mixture[hue] += TakeNeighbours(mixture, hue);
      return;
    }
}

// Brings more than four inks to at most two neighbouring hues and black.
void Simplify(Mixture& mixture, const std::array<bool, kHues>& hasInk) {
  // Has to be read before grey is removed, which can use up the blue. The last loop goes by this
  // value for blue, and by the current amounts for the other hues.
  const bool hadBlue = mixture[blue] > 0;
  if (!IsPureSecondaryPair(mixture)) {
    RemoveGreyComponents(mixture);
    SplitLesserInk(mixture);
    MixIntoPrintedInk(mixture);
  }
  // Room for the hue between two others, which gets a third of what both have.
  for (double& amount : mixture.hues) amount *= 0.75;
  // A mixed hue without an ink is still 0 at this point, so the assignment loses nothing. It is
  // filled only when its opposite and both other mixed hues are absent: without a blue ink, cyan
  // 0.75 and magenta 0.375 become blue 0.375 and cyan 0.375.
  for (const int hue : kMixed)
    if (!hasInk[hue] && mixture[hue + 3] == 0 && mixture[hue - 2] == 0 && mixture[hue + 2] == 0)
      mixture[hue] = TakeNeighbours(mixture, hue);
  for (int hue = 0; hue < kHues; ++hue) {
    const bool isPrinted = hue == blue ? hadBlue : mixture[hue] > 0;
    if (!isPrinted || mixture[hue - 1] <= 0 || mixture[hue + 1] <= 0) continue;
    // The scaling above makes this end at 1 for a solid between two solids: 0.75 + 0.75 / 3. Only
    // the first hue that qualifies is treated, and at least one of its neighbours is 0 afterwards.
    mixture[hue] += TakeNeighbours(mixture, hue) / 3;
    return;
  }
}

// The number behind the key of the next line.
template <class T>
std::optional<T> NextNumber(std::istream& lines) {
  std::string line;
  std::getline(lines, line);
  std::string_view value(line);
  // The key itself is not compared, so the order of the lines alone decides what a number means.
  // Without an equals sign, find gives npos, which wraps to 0 when 1 is added, and the whole line
  // is taken as the number.
  value.remove_prefix(value.find('=') + 1);
  return ScanNumber<T>(value);
}

std::optional<int> NextCorrection(std::istream& lines) {
  const auto ofSolid = NextNumber<double>(lines);
  if (!ofSolid) return std::nullopt;
  // Files hold fractions of a solid, memory holds whole percents: 0.05 becomes 5, and 0.125
  // becomes 13, as halves round away from zero. The limit keeps large values within what an int
  // can hold.
  const float percent = static_cast<float>(*ofSolid) * 100;
  constexpr float kMost = 1e6;  // far beyond any meaning
  if (std::abs(percent) > kMost) return std::nullopt;
  return static_cast<int>(std::lround(percent));
}

}  // namespace

TProcLinkRefinement::TProcLinkRefinement(double version, int inks, TQor::InkSet set,
                                         std::vector<int> corrections)
    : version_(version),
      inks_(inks),
      inkSet_(set),
      corrections_(std::move(corrections)),
      places_(kPlacesOfFourInks) {
  // Up to four inks, the places set above hold. For more, a mixed hue that the set lacks keeps its
  // -1 and counts as not printed.
  if (inks_ <= 4) return;
  // Orange is corrected as red, and violet as blue.
  const auto channels = GetInkSetInksInInkSet(StandardizeInkSetNumber(set));
  for (std::size_t ink = 0; ink < kInks.size(); ++ink)
    if (const auto found = std::ranges::find(channels, kInks[ink]); found != channels.end())
      places_[ink] = static_cast<int>(found - channels.begin());
}

std::optional<TProcLinkRefinement> TProcLinkRefinement::Make(TQor::InkSet set, std::vector<int> corrections) {
  const int inks = GetNrInksInInkSet(set);
  // No corrections at all are accepted and mean that nothing changes. Otherwise there must be one
  // for each ink and region, which makes 84 for six inks.
  if (inks < 4 || (!corrections.empty() && std::ssize(corrections) != inks * kRegions)) return std::nullopt;
  return TProcLinkRefinement(inks > 4 ? kInkSetVersion : 1, inks, set, std::move(corrections));
}

std::optional<TProcLinkRefinement> TProcLinkRefinement::OrderedFor(const TProc& process,
                                                                   std::string& others) const {
  const auto ofSet = GetInkSetInksInInkSet(StandardizeInkSetNumber(inkSet_)), inks = GetStandardInks(process);
  const bool tellsInks = std::ssize(ofSet) == inks_;  // older files may not
  // Where the set does not tell the inks, a matching number of them is enough. The caller has to
  // pass an empty text in others, since it is written only under this condition and tested right
  // after.
  if (tellsInks || process.GetNrInks() != inks_) others = TellOtherInks(process, inks_, inkSet_);
  if (!others.empty()) return std::nullopt;
  // Past this line both lists hold the same inks, so the searches below find each of them.
  if (!tellsInks || !std::ranges::is_permutation(inks, ofSet)) return *this;
  TProcLinkRefinement ordered = *this;
  for (int& place : ordered.places_)
    if (place >= 0) place = static_cast<int>(std::ranges::find(inks, ofSet[place]) - inks.begin());
  // Rows are copied from this object rather than within the copy, where an earlier step may have
  // overwritten them. If black moves from fourth to first place, its 14 values go from offset 42
  // to offset 0.
  for (std::size_t ink = 0; ink < inks.size() && !corrections_.empty(); ++ink) {
    const auto before = std::ranges::find(ofSet, inks[ink]) - ofSet.begin();
    std::copy_n(&corrections_[before * kRegions], kRegions, &ordered.corrections_[ink * kRegions]);
  }
  return ordered;
}

// ---- files ----

std::optional<TProcLinkRefinement> TProcLinkRefinement::Read(const fs::path& file, Form form) {
  // A file that cannot be read becomes an empty text, and so ends in the same message as one with
  // bad content.
  auto refinement = FromText(ReadFile(file).value_or(""), form);
  if (!refinement)
    error_mess_fl((form == Form::stored
                       ? "TProcLinkRefinement::LoadData : Error reading device link refinement file "
                       : "TProcLinkRefinement::ImportData : Error importing device link refinement file ") +
                  Ostrel::ToUTF8String(file));
  return refinement;
}

std::optional<TProcLinkRefinement> TProcLinkRefinement::FromText(const std::string& text, Form form) {
  std::istringstream lines(text);
  lines.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  // The title line is skipped unchecked. Imported text has no version line and counts as version
  // 1, so reading one here would shift all that follows.
  const auto version = form == Form::stored ? NextNumber<double>(lines) : 1;
  const auto inks = NextNumber<int>(lines);
  // A missing version compares as less than any number, so this is harmless before the check
  // below. Older versions have no such line and get set 0.
  const auto inkSet = version >= kInkSetVersion ? NextNumber<int>(lines) : 0;
  NextNumber<int>(lines);  // whether it is for a print process
  if (!version || *version > kInkSetVersion || !inks || *inks < 1 || !inkSet) return std::nullopt;
  if (form == Form::imported && *inks != 4) return std::nullopt;
  // A missing number differs from kRegions, too, and is rejected with the wrong ones.
  if (NextNumber<int>(lines) != kRegions) return std::nullopt;
  std::vector<int> corrections;
  // The product is taken in 64 bits, as a file can name a huge number of inks. Nothing is reserved
  // for it: the loop ends at the first line without a usable number.
  for (std::int64_t left = std::int64_t{*inks} * kRegions; left > 0; --left) {
    const auto correction = NextCorrection(lines);
    if (!correction) return std::nullopt;
    corrections.push_back(*correction);
  }
  return TProcLinkRefinement(*version, *inks, TQor::InkSet{*inkSet}, std::move(corrections));
}

std::string TProcLinkRefinement::ToText() const {
  std::ostringstream text;
  // The lines have to keep the order in which FromText reads the stored form, with the ink set
  // only from version 2 on.
  text << "[DeviceLinkRefinement14]\nversion=" << FormatFixed(version_, 5) << "\ninks=" << inks_ << '\n';
  if (version_ >= kInkSetVersion) text << "inkset=" << static_cast<int>(inkSet_) << '\n';
  text << "printprocess=1\nregions=" << kRegions << '\n';
  // Without corrections, zeros are written, because the reader insists on a value for each ink and
  // region.
  for (int i = 0; i < inks_ * kRegions; ++i)
    text << "matrixvalue=" << FormatFixed(corrections_.empty() ? 0 : corrections_[i] / 100.0, 6) << '\n';
  text << "end=DeviceLinkRefinement14\n";
  return std::move(text).str();
}

std::string_view TProcLinkRefinement::GetFileExtension() const {
  return kExtensions[version_ >= kInkSetVersion];
}

bool TProcLinkRefinement::IsFileExtension(std::string_view extension) {
  return std::ranges::count(kExtensions, extension) > 0;
}

int TProcLinkRefinement::GetMinimumVersion() const { return version_ >= kInkSetVersion ? 711 : 79; }

// ---- colours ----

std::string_view TProcLinkRefinement::GetNameOfRegion(int region) {
  return region >= 0 && region < kRegions ? kRegionTable[region].name : "";
}

std::array<int, 3> TProcLinkRefinement::GetRGBOfRegion(int region) {
  return kRegionTable[region >= 0 && region < kRegions ? region : kLight].rgb;
}

std::array<double, TProcLinkRefinement::kRegions> TProcLinkRefinement::GetRegionsOfColor(
    std::span<const double> device) const {
  // Turns a device value into an amount of ink. Places of -1 or beyond the given channels count as
  // no ink.
  const auto amountAt = [&](int place) {
    return place >= 0 && place < std::ssize(device) ? std::clamp(1 - device[place], 0.0, 1.0) : 0;
  };
  Mixture mixture;
  std::array<bool, kHues> hasInk;
  for (int hue = 0; hue < kHues; ++hue) {
    mixture[hue] = amountAt(places_[hue]);
    hasInk[hue] = places_[hue] >= 0;
  }
  mixture.black = amountAt(places_[kHues]);

  std::array<double, kRegions> regions;
  // Goes by the largest single ink as it is printed, so it has to come before the steps that move
  // amounts into black or other hues.
  regions[kLight] = 1 - mixture.Largest();
  double overlap = 1.5;  // how much of two neighbours counts as the hue between them
  if (inks_ > 4) {
    Simplify(mixture, hasInk);
  } else {
    overlap = 2;
    RemoveGreyComponents(mixture);
    // With grey removed, at most two of cyan, magenta and yellow are left, so only one mixed hue
    // can get an amount. What both share moves to it and leaves them.
    for (const int hue : kMixed) mixture[hue] = TakeNeighbours(mixture, hue);
  }
  regions[kDark] = mixture.black;
  for (int hue = 0; hue < kHues; ++hue) {
    regions[RegionOf(hue)] = std::min(1.0, mixture[hue]);
    // Four inks with cyan 0.8, magenta 0.6 and yellow 0.2 give Light 0.2, Dark 0.2, Blue 0.4 and
    // Cyan 0.2, and for Cyan-Blue twice the lesser of the last two, 0.4. The weights need not add
    // up to 1.
    regions[RegionOf(hue) + 1] = std::min(1.0, overlap * std::min(mixture[hue], mixture[hue + 1]));
  }
  return regions;
}

void TProcLinkRefinement::Apply(std::span<double> device) const {
  if (corrections_.empty()) return;
  const auto regions = GetRegionsOfColor(device);
  const int* correction = corrections_.data();
  // The weights come from the colour before any change, so the order of the inks has no influence.
  // The pointer moves on by one row per value, which is why device must not have more values than
  // the refinement has inks. A positive correction adds ink: 5 at full weight turns 0.40 into
  // 0.35.
  for (double& value : device) {
    for (const double weight : regions) value -= *correction++ / 100.0 * weight;
    value = std::clamp(value, 0.0, 1.0);
  }
}

std::string TellUnfitRefinement(const std::string& name, const std::string& others) {
  return "The device-link refinement " + name + " is for other inks: " + others +
         ". Colours are converted without";
}

std::string TellMissingRefinement(const std::string& name) {
  return "The library lacks the device-link refinement " + name + ". Colours are converted without.";
}

std::shared_ptr<TProcLink> MakeRefinementLink(const TProcLinkRefinement& refinement, std::string_view product,
                                              const std::shared_ptr<TProc>& process,
                                              const TQor::ProcLinkPar& settings) {
  std::string others;
  const auto ordered = refinement.OrderedFor(*process, others);
  if (!ordered) {
    error_mess_fl(TellUnfitRefinement(settings.refinement, others));
    return nullptr;
  }
  // The function owns a copy of the ordered refinement, and so does not depend on the caller's
  // object while the link uses it.
  const auto refine = [ordered = *ordered](std::span<const double> printed, std::span<double> refined,
                                           double*) {
    std::ranges::copy(printed, refined.begin());
    ordered.Apply(refined);
    return 0;
  };
  const auto links = process->GetLibrary()->GetProcLinkFac();
  // An ordinary link from the process to itself serves as the pattern for the settings; without it
  // there is no refinement link either.
  const auto like = links->MakeProcLink(product, process, process, settings);
  return like ? links->MakeUserDefinedProcLink(*like, TQor::BlackGeneration::Separation, refine, {})
              : nullptr;
}

// ---- the refinements of a library ----

namespace {

// Links ask for it before the library has loaded its store of refinements.
fs::path FindFile(const TLibrary& library, std::string_view name) {
  // The order of the extensions decides when a name has files of both kinds; Save relies on this,
  // too.
  for (const std::string_view extension : kExtensions) {
    const FoundFile found =
        library.SearchFileInDirectory(kFolder, name, extension, "w", FileName::encoded, ReportMissing::no);
    if (found.status == 0) return found.path;
  }
  return {};
}

}  // namespace

std::string DigestOfRefinement(const TLibrary& library, std::string_view name) {
  // The digest covers the bytes of the file, so a change in its layout alone gives another one. An
  // empty name gives an empty digest.
  const auto content = name.empty() ? std::nullopt : ReadFile(FindFile(library, name));
  return content ? MD5String(*content) : std::string();
}

fs::path TProcLinkRefinementFactory::Find(std::string_view name) const {
  return FindFile(*GetLibrary(), name);
}

std::shared_ptr<const TProcLinkRefinement> TProcLinkRefinementFactory::Load(std::string_view name) const {
  const fs::path file = Find(name);
  // A missing file gives null without the message of Read, which is left for files that are there
  // but cannot be used.
  auto refinement =
      file.empty() ? std::nullopt : TProcLinkRefinement::Read(file, TProcLinkRefinement::Form::stored);
  return refinement ? std::make_shared<const TProcLinkRefinement>(std::move(*refinement)) : nullptr;
}

std::vector<std::string> TProcLinkRefinementFactory::ListForInkSet(TQor::InkSet set) const {
  std::vector<std::string> names;
  for (const std::string_view extension : kExtensions)
    for (const fs::path& file : ListFiles(GetLibrary()->GetPath(kFolder, {}, {}, "w"), extension)) {
      // The ink set is known only from the content, so each file is parsed. Those that fail are
      // reported by Read and left out.
      const auto refinement = TProcLinkRefinement::Read(file, TProcLinkRefinement::Form::stored);
      if (refinement && (set == TQor::InkSet::Unknown || refinement->GetInkSet() == set))
        names.push_back(TQor_DecodeIllegalCharacters(Ostrel::ToUTF8String(file.stem())));
    }
  return names;
}

int TProcLinkRefinementFactory::Save(const TProcLinkRefinement& refinement, std::string_view name) const {
  const auto& library = *GetLibrary();
  if (library.MakeProduct(kFolder, TLibrary::Areas::onlyWritable) != 0) return -1;
  const auto pathOf = [&](std::string_view extension) {
    return library.GetPath(kFolder, name, extension, "w", FileName::encoded);
  };
  const std::string_view extension = refinement.GetFileExtension();
  // The new file is written before the other kind is removed, so that a failure here does not cost
  // the old one.
  if (!SaveFile(pathOf(extension), refinement.ToText())) return -1;
  // What the name stood for may lie beside it, and would be found first.
  const fs::path other = pathOf(kExtensions[extension == kExtensions[0]]);
  // If the other file stays, the result is -1 although the new one has been written.
  return !IsExistingNonDirectory(other) || TLibrary::RemoveFile(other) ? 0 : -1;
}

int TProcLinkRefinementFactory::Remove(std::string_view name) const {
  // Held until the method returns, and so across both the check for users and the removal.
  const auto loading = GetLibrary()->LockLoading();
  const auto links = GetLibrary()->GetProcLinkFac();
  if (IsInUse("device-link refinement \"" + std::string(name) + "\"",
              ListStrategiesForRefinement(*GetLibrary(), name),
              links ? links->ListForRefinement(name) : std::vector<std::string>()))
    return -1;
  const fs::path file = Find(name);
  return !file.empty() && TLibrary::RemoveFile(file) ? 0 : -1;
}
