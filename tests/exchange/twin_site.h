/*
 * Holds what a run with several libraries is made of: the names of the things they share, dice
 * that can be rolled again, presses made from small files, and a site with its library, its rights
 * and its memory of what it was told. A Site opens a copy of the sample library in a folder of its
 * own and signs in to the common repository. Print turns a strategy into a few bytes, so that two
 * sites can be compared by what comes out and not by what is stored.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/files/files.h"
#include "support/charts.h"
#include "support/cloud.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/cloud_exchange.h"
#include "tqor/curves.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/measured.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_records.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// One library among those that share colours at random: what can be in it, and what it prints.
namespace Twins {

using Library = std::shared_ptr<TQorLibrary>;
using Strategy = std::shared_ptr<TColTransf>;
using Ink = std::shared_ptr<TInk>;
using Bytes = std::vector<std::uint8_t>;
using TQor::CurveType;
using TQor::Cloud::ColorObjectType;

// Two inks, so that the tables of links are small.
inline constexpr const char* kSource = "Page";
inline constexpr const char *kBook = "House", *kOlderBook = "Cellar", *kNorm = "Aim.dgc",
                            *kCurve = "Gain.dgc";
inline constexpr std::array kInks{"Ruby", "Leaf", "Slate"};
inline constexpr std::array kPresses{"Offset", "Flexo"};
inline constexpr std::array kStrategies{"Adverts", "Labels"};
inline constexpr const char *kLight = "Booth", *kBlack = "Sparing", *kPreset = "Dense", *kLink = "Direct",
                            *kRefinement = "Reds", *kProduct = "dorvu", *kLimits = "Coated";

// In the order in which one needs the other.
struct Thing {
  const char* name;
  ColorObjectType type;
};
// The names have to differ from each other, for told and came of a Site go by the name alone.
// Prepare in twin_sites.cpp finds an entry by its pointer, so callers pass these constants and not
// a copy of the text.
inline constexpr Thing kThings[] = {
    {kBook, ColorObjectType::InkBook},          {kNorm, ColorObjectType::ReferenceCurve},
    {kCurve, ColorObjectType::DotGainCurve},    {kLimits, ColorObjectType::InkLimitation},
    {kSource, ColorObjectType::Profile},        {kPresses[0], ColorObjectType::Profile},
    {kPresses[1], ColorObjectType::Profile},    {kStrategies[0], ColorObjectType::Strategy},
    {kStrategies[1], ColorObjectType::Strategy}};

// The Mersenne twister and a plain remainder give the same rolls for a seed with any standard
// library, which the distributions of <random> do not promise. A run can thus be repeated from its
// seed.
class Dice {
 public:
  explicit Dice(std::uint32_t seed) : random_(seed) {}
  // From 0 to count - 1. A count of 0 would divide by zero, so OneOf needs a list with something
  // in it. Is(30) holds for the rolls 0 to 29.
  int Below(int count) { return static_cast<int>(random_() % count); }
  bool Is(int percent) { return Below(100) < percent; }
  template <class List>
  auto OneOf(const List& list) {
    return list[Below(static_cast<int>(std::size(list)))];
  }

 private:
  std::mt19937 random_;
};

// Cuts off decimals: 50.9, -50 and 30 become "50 -50 30".
inline std::string Digits(const auto& numbers) {
  std::string text;
  for (const auto number : numbers)
    text += (text.empty() ? "" : " ") + std::to_string(static_cast<int>(number));
  return text;
}

// Who can't save a curve closes it, or jobs go on with what was edited.
inline int Edit(const Library& library, const char* curve, CurveType type,
                const std::function<void()>& edit) {
  // Turns the exceptions of the curve calls into a status of 0 or -1, which callers can pass on
  // like that of other calls. Exceptions of other types pass through.
  try {
    edit();
    return 0;
  } catch (const TQor::CurveException&) {
    if (TQor_CurveDoesExist(library, curve, type)) TQor_CurveRemoveFromCache(library, curve, type);
    return -1;
  }
}

// ---- presses that take no time ----

// Measured with few patches, and profiles with few points.
class SmallPresses {
 public:
  using Process = std::shared_ptr<TProc>;
  static constexpr int kCount = 4;

  static Process Measured(const Library& library, int number) {
    return Import(library, Files()[number].chart);
  }
  static Process Profile(const Library& library, int number) {
    // Clears away the draft of an earlier call by force. There may be none, so the status does not
    // matter.
    TQorDB_ProcRem(library, "Draft.icc", true);
    return TQor_ProcNewImportICC(library, Files()[number].profile.c_str(), "Draft.icc");
  }

 private:
  struct Press {
    std::string chart, profile;
  };

  static Process Import(const Library& library, const std::string& chart) {
    std::string error;
    return TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(chart.c_str(), &error), false, "Draft", true,
                                   nullptr, &error);
  }
  // Made at the first call and kept until the program ends, so that the files are made once for
  // all sites. The folder is declared first and is therefore destroyed after the list of its
  // files. Number i has a gain of 0.05 * i, which gives 0, 0.05, 0.1 and 0.15.
  static const std::vector<Press>& Files() {
    static const TemporaryFolder folder("/dev/shm");
    static const std::vector<Press> files = [] {
      const SampleCopy tree("/dev/shm");
      // A library of its own, so that this work leaves no drafts at a site.
      const Library library = TQor_Init(tree.root.string(), {}, nullptr, false, true);
      std::vector<Press> made;
      for (int i = 0; i < kCount; ++i) {
        const std::string name = (folder.Path() / std::to_string(i)).string();
        made.push_back({name + ".txt", name + ".icc"});
        // The colons are needed: inside this class, Press means the pair of files.
        const ::Press press("cmyk", {.gain = 0.05 * i});
        SaveFile(made[i].chart, WriteFile(Measure(press, FullGrid(4, {0, 50, 100})), {.inks = "cmyk"}));
        const auto profile =
            TQor_ProcMakeICCProfile(Import(library, made[i].chart), nullptr, nullptr, nullptr,
                                    TQor::GamutMapping::Default, TQor::Resolution{-1});
        int size = 0;
        // The stream belongs to the caller, who frees it. The size goes along because a profile
        // can hold zero bytes, which would end a plain C string.
        const std::unique_ptr<char, decltype(&std::free)> bytes(TQor_ProcICCToBinaryStream(profile, &size),
                                                                &std::free);
        SaveFile(made[i].profile, std::string_view(bytes.get(), size));
      }
      return made;
    }();
    return files;
  }
};

// ---- one library ----

class Site {
 public:
  // Keeps a reference to the repository, which therefore has to outlive the site. Whatever the
  // role, the person is one of the northern account.
  Site(char name, const CloudRepository& cloud, Cloud::Role role)
      : name(name), role(role), cloud_(cloud), user_(cloud.northPeople.at(role)) {
    Open();
  }
  void Open() {
    // Lets go of the library before the same folder is opened again, or two of them would be open
    // at once.
    library.reset();
    library = TQor_Init(tree_.root.string(), {}, nullptr, false, true);
    if (!library) throw std::runtime_error("A library cannot be opened: " + TQor_TakeMessages());
    TQorVanuCloudConnectionManager(library).SetSessionCredentials(cloud_.Domain(), user_.token);
    TakeRights();
  }
  // As the repository tells them. A program has to ask.
  void TakeRights() const {
    const bool mayEdit = role != Cloud::Role::ReadOnly;
    for (const Thing& thing : kThings)
      if (HasCopy(thing))
        TQor_CachedCloudColorObjectSetHasEditRights(library, thing.name, thing.type, mayEdit);
  }

  bool Has(const Thing& thing) const {
    switch (thing.type) {
      case ColorObjectType::InkBook:
        return TIDB_BookExists(library, thing.name);
      case ColorObjectType::Profile:
        return TQorDB_ProcGetNrs(library, thing.name) > 0;
      case ColorObjectType::Strategy: {
        const auto names = TQorDB_ColTransfListAll(library, TQor::ColTransfType::Unknown);
        return std::ranges::count(names, thing.name) != 0;
      }
      case ColorObjectType::InkLimitation:
        return std::ranges::count(TQorIL_ListAll(library), thing.name) != 0;
      default:
        return TQor_CurveDoesExist(library, thing.name, TypeOf(thing));
    }
  }
  // Taken before an import or a download and compared afterwards, it shows what has arrived along
  // with the thing that was asked for.
  std::set<std::string> ListThings() const {
    std::set<std::string> names;
    for (const Thing& thing : kThings)
      if (Has(thing)) names.insert(thing.name);
    return names;
  }
  // A thing counts as a copy when the library knows an account of the repository for it. Publish
  // and Fetch choose by this between a first transfer and one of changes.
  bool HasCopy(const Thing& thing) const {
    return !TQor_CachedCloudColorObjectGetVanuCloudAccountInfo(library, thing.name, thing.type)
                .accountId.empty();
  }
  // For curves alone: whatever is not a reference curve counts as dot gain.
  static CurveType TypeOf(const Thing& thing) {
    return thing.type == ColorObjectType::ReferenceCurve ? CurveType::Reference : CurveType::DotGain;
  }

  const char name;
  const Cloud::Role role;
  Library library;
  // What the last answer about each thing has named.
  std::map<std::string, std::set<std::string>> told;
  std::set<std::string> came;  // with a strategy or in an archive, and nobody changed it here

 private:
  const CloudRepository& cloud_;
  const CloudRepository::Person user_;
  const SampleCopy tree_{"/dev/shm"};
};

// What a host prints with the strategy: inks of its source, and those that it has items for. Nothing where
// the library lacks one of these, or the light: there are no such jobs.
inline std::optional<Bytes> Print(const Site& site, const Strategy& strategy) {
  // An empty page, not nullopt: Compare passes over a site without a job, but a strategy that is
  // missing or fails to convert has to show as a difference.
  if (!strategy) return Bytes();
  if (!TQor_GetIlluminant(site.library, TQor_ColTransfGetIlluminantName(strategy))) return std::nullopt;
  const char* source = nullptr;
  TQor_ColTransfGetSrcDstProfileNames(strategy, &source, nullptr, true);
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(site.library, source ? source : ""));
  const std::size_t channels = inks.size();
  for (int i = 0; i < TQor_ColTransfAdvItemGetCount(strategy); ++i) {
    char book[256], ink[256];
    TQor_ColTransfAdvItemGetBookName(strategy, i, book);
    TQor_ColTransfAdvItemGetInkName(strategy, i, ink);
    const Ink found = TIDB_GetInk(site.library, book, ink);
    if (!found) return std::nullopt;
    inks.push_back(found);
  }
  if (inks.empty() || TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, {},
                                                nullptr, nullptr, nullptr, true) != 0)
    return Bytes();
  constexpr int kPixels = 3;
  Bytes page;
  // Two source inks and one item give the rows 40 77 0, 77 114 200 and 0 0 200: the source alone,
  // both together, the item alone. The largest source value is 40 + 37 * 3 = 151 and fits into a
  // byte.
  for (int pixel = 0; pixel < kPixels; ++pixel)
    for (std::size_t ink = 0; ink < inks.size(); ++ink)
      page.push_back(ink < channels ? (pixel == 2 ? 0 : 40 + 37 * ((ink + pixel) % 4))
                     : pixel == 0   ? 0
                                    : 200);
  Bytes printed(kPixels * TQor_ColTransfGetNumberOfOutputInks(strategy));
  // The conversion is ended whatever this status is. After a failed start the function has
  // returned already, and there is none to end.
  const int status = TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), kPixels);
  TQor_ColTransfEndConvert(strategy);
  return status == 0 ? printed : Bytes();
}
inline std::optional<Bytes> Print(const Site& site, const char* strategy) {
  return Print(site, TQor_ColTransfDBNew(site.library, strategy));
}

}  // namespace Twins
