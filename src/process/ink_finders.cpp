/*
 * Makes and keeps the methods that find device values for XYZ colours, one for each condition of
 * light, observer, black ink, printing inks and grid levels. A method knows only the inks that
 * print, numbered without gaps; its values are spread over all inks of the press when they differ.
 * Make must have succeeded for a condition before Convert can serve it, since Convert only looks
 * it up. Finished entries stay where they are in a growing list, so they can be read while another
 * is added.
 */
#include "process/ink_finders.h"

#include <algorithm>
#include <utility>

#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/separation_setup.h"
#include "separation/light_colours.h"
#include "separation/txyz2dev4chan.h"
#include "separation/txyz2devmcmethod.h"

namespace {

// The position in this list is the channel number in the method: a mask of yes, no, yes, yes gives
// 0 2 3, so channel 1 is ink 2.
std::vector<int> PrintingInks(const InkFinders::Condition& condition) {
  std::vector<int> inks;
  for (int ink = 0; ink < std::ssize(condition.mayPrint); ++ink)
    if (condition.mayPrint[ink]) inks.push_back(ink);
  return inks;
}

// From the values of those inks alone to those of all.
void Spread(std::span<const double> values, const std::vector<bool>& mayPrint, std::span<double> device) {
  // `device` may hold many colours in a row, so the mask repeats after each. With yes, no, yes,
  // the values 0.2 0.5 become 0.2 1 0.5.
  const std::size_t all = mayPrint.size();
  for (std::size_t i = 0, next = 0; i < device.size(); ++i)
    device[i] = mayPrint[i % all] ? values[next++] : 1;
}

// Whether what is printed with these is printed with the others, too.
bool IsCovered(const KnownInks& inks, const KnownInks& others) {
  // The inks varied here must vary there, and whatever the others need solid must be solid here. A
  // solid here may also be a varied ink there, as one of its levels: 0 varied on solid 1 is
  // covered by 0 and 1 both varied. The lists must be sorted for `includes`; they are filled by
  // rising channel.
  return std::ranges::includes(others.printed, inks.printed) &&
         std::ranges::includes(inks.solid, others.solid) && std::ranges::all_of(inks.solid, [&](int ink) {
           return std::ranges::count(others.printed, ink) + std::ranges::count(others.solid, ink) > 0;
         });
}

// What was measured together of the inks that print. Nothing where that is all of them.
std::vector<KnownInks> FindKnownInks(TProc& proc, std::span<const int> printing) {
  constexpr int kSolid = -2, kAbsent = -1;
  std::vector<KnownInks> known;
  if (!proc.IsMCProc()) return known;
  for (const std::vector<int>& keys : proc.GetInkOrder()) {
    KnownInks inks;
    for (int channel = 0; channel < std::ssize(printing); ++channel)
      if (const int key = keys[printing[channel]]; key != kAbsent)
        (key == kSolid ? inks.solid : inks.printed).push_back(channel);
    // One combination in which all printing inks vary leaves nothing to restrict, so those
    // collected before are dropped, too.
    if (inks.printed.size() == printing.size()) return {};
    // A combination that needs a solid ink which may not print is of no use, nor is one in which
    // no ink varies.
    if (!inks.printed.empty() && std::ranges::count(keys, kSolid) == std::ssize(inks.solid))
      known.push_back(std::move(inks));
  }
  // Parts of other combinations print nothing new.
  for (std::size_t i = known.size(); i-- > 0;)
    for (std::size_t other = 0; other < known.size(); ++other)
      if (other != i && IsCovered(known[i], known[other])) {
        // Of two equal combinations the later one goes first, and the earlier then finds no twin,
        // so one stays. Going backwards, the erasing doesn't move those still to be checked.
        known.erase(known.begin() + i);
        break;
      }
  return known;
}

// Whether few inks of a press that has more are others than those of a page. Then several of them print the
// same greys, or none some hues: only the search among many keeps neighbouring colours together. Three
// without black leave no choice, and the simple search comes nearer to the darkest colours.
bool HaveOthers(const TXYZ2DevSetup& setup) {
  using enum TQor::InkSetInk;
  constexpr std::array kOfPage{Cyan, Magenta, Yellow, Black};
  // Also true for an empty list, so inks without known names don't count as others.
  const bool isOfPage = std::ranges::all_of(
      setup.inks, [&](TQor::InkSetInk ink) { return std::ranges::count(kOfPage, ink) > 0; });
  return !isOfPage && (setup.channels > 3 || setup.blackChannel >= 0);
}

std::shared_ptr<const TXYZ2DevMethod> MakeMethod(TProc& proc, const InkFinders::Condition& condition) {
  const TLibrary& library = *proc.GetLibrary();
  TXYZ2DevSetup setup = MakeSeparationSetup(proc, condition);
  if (setup.channels > 4 && proc.IsDatabaseProc()) {
    // Without a content hash `keep` stays unset. The hash is part of the key, so tables of changed
    // content are looked up under another one. The function holds the library by reference and
    // must not outlive it.
    bool failed = false;
    const std::string content = proc.GetContentHash(failed);
    if (!failed)
      setup.keep = [&library, press = proc.GetName(), content](std::string_view state) {
        return KeptTables::Find(library, press, content + std::string(state));
      };
  }
  if (setup.channels > 4 || !setup.known.empty() || HaveOthers(setup))
    return std::make_shared<TXYZ2DevMcMethod>(library, std::move(setup));
  return std::make_shared<TXYZ2Dev4Chan>(library, std::move(setup), condition.gridLevels);
}

}  // namespace

TXYZ2DevSetup MakeSeparationSetup(TProc& proc, const InkFinders::Condition& condition) {
  const auto inks = PrintingInks(condition);
  // The position among the printing inks, not on the press: with inks 0 2 3, black ink 3 is
  // channel 2. Black that may not print, or is missing, becomes -1.
  const auto black = std::ranges::find(inks, condition.blackInk);
  const bool areAll = std::ssize(inks) == proc.GetNrInks();
  // By one of the process's own ways to convert, with the values of all inks.
  const auto print = [&proc, areAll, mayPrint = condition.mayPrint, light = condition.illuminant,
                      observer = *condition.observer](std::span<const double> values,
                                                      std::span<double> colours, auto convert) {
    // Points to the observer that the function has copied, so it doesn't depend on the condition's
    // pointer later. The process is held by reference and must outlive the setup.
    const TProc::ToXYZPar par{.illuminant = light, .observer = &observer};
    if (areAll) return (proc.*convert)(values, colours, par);
    // Three numbers for each colour: room for 6 means two colours, which take 10 device values on
    // a press with five inks.
    std::vector<double> device(colours.size() / 3 * mayPrint.size());
    Spread(values, mayPrint, device);
    return (proc.*convert)(device, colours, par);
  };
  std::vector<TQor::InkSetInk> standardInks;
  // Asked by the inks of the press, not by those that print: four inks left by a mask on a press
  // of seven still get their names.
  if (proc.GetNrInks() > 4)
    if (const auto known = GetInkSetInks(*proc.GetLibrary(), proc.GetInkInfo(), false); !known.empty())
      for (const int ink : inks) standardInks.push_back(known[ink]);
  return {.channels = static_cast<int>(inks.size()),
          .blackChannel = black == inks.end() ? -1 : static_cast<int>(black - inks.begin()),
          .toXYZ = [print](auto values, auto xyz) { return print(values, xyz, &TProc::DoToXYZArray); },
          .toLab = [print](auto values, auto labs) { return print(values, labs, &TProc::DoToLabArray); },
          .inks = std::move(standardInks),
          .known = FindKnownInks(proc, inks)};
}

// Gathers all that decides which method fits, so that equal requests lead to the same finder. The
// mask is settled before the grid levels, which depend on how many inks remain.
InkFinders::Condition::Condition(const TProc& proc, const TIlluminant* light, const TObserver* eye,
                                 int levels, const TProc::FromXYZPar& par)
    : illuminant(light ? light : proc.GetLibrary()->GetDefaultIlluminant()),
      observer(eye ? eye : proc.GetLibrary()->GetDefaultObserver()),
      blackInk(proc.GetKInk()),
      mayPrint(proc.GetNrInks()),
      gridLevels(levels) {
  for (std::size_t ink = 0; ink < mayPrint.size(); ++ink) mayPrint[ink] = par.limits.Allows(ink);
  // At a floor of 1 or more, black is taken out as if the limits had forbidden it.
  if (blackInk >= 0 && par.map && par.map->blackFloor >= 1) mayPrint[blackInk] = false;
  // Only the method for up to four channels takes grid levels. With more inks, 0 lets requests
  // that differ in nothing else share one finder.
  if (std::ranges::count(mayPrint, true) > 4) gridLevels = 0;
}

const InkFinders::Finder* InkFinders::FindFinder(const Condition& condition) const {
  return finders_.Find([&](const Finder& finder) {
    // The observer is compared by value with the finder's own copy, as the pointer in a stored
    // condition may no longer be valid. The illuminant is compared by address.
    return finder.condition.illuminant == condition.illuminant && finder.observer == *condition.observer &&
           finder.condition.blackInk == condition.blackInk &&
           finder.condition.gridLevels == condition.gridLevels &&
           finder.condition.mayPrint == condition.mayPrint;
  });
}

const TXYZ2DevMethod* InkFinders::Find(const Condition& condition) const {
  const Finder* const finder = FindFinder(condition);
  return finder ? finder->method.get() : nullptr;
}

const TXYZ2DevMethod* InkFinders::Make(TProc& proc, const Condition& condition) {
  // Repeated calls with an equal condition return the same method and build nothing.
  if (const auto* const known = Find(condition)) return known;
  if (const auto inks = std::ranges::count(condition.mayPrint, true); inks == 0 || inks > kMostInks) {
    const std::string left = inks == 0 ? "no ink" : "more than " + std::to_string(kMostInks) + " inks";
    error_mess_fl("The ink mask leaves " + left + " of the process \"" + proc.GetName() +
                  "\" to print colours with.");
    return nullptr;
  }
  if (proc.PrepareToXYZ({.illuminant = condition.illuminant, .observer = condition.observer}) != 0)
    return nullptr;
  auto method = MakeMethod(proc, condition);
  // Nothing is stored after a failure, so the next call tries again.
  if (!method->IsUsable()) return nullptr;
  // The map for conversions that bring none of their own.
  const TMap map = proc.MakeConversionMap(TQor::RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                          TQor::BlackGeneration::None);
  const auto isKnown = [](const Finder&) { return false; };  // one thread at a time makes them
  std::array<double, 3> light;
  proc.GetLibrary()->GetWhiteXYZ(condition.illuminant, condition.observer, light);
  // Made from the method itself, before the pointer to it is moved into the list; the move leaves
  // the method where it is in memory.
  auto colours = std::make_shared<const LightColours>(*method, light);
  return finders_.Add({condition, *condition.observer, std::move(method), std::move(colours), map}, isKnown)
      ->method.get();
}

int InkFinders::Convert(const TProc& proc, const Condition& condition, ColorIn xyz, std::span<double> device,
                        double& quality, const TProc::FromXYZPar& par) const {
  const Finder* const finder = FindFinder(condition);
  if (!finder) return -1;
  // A copy, since the limit on coverage may change it for this call alone.
  TMap map = par.map ? *par.map : finder->map;
  // From percent to a sum of inks: 300 becomes 3. A limit of 0 keeps what the map says.
  if (par.limits.maxCoverage > 0 && proc.IsPrintProc()) map.mostInk = par.limits.maxCoverage / 100.0;
  const int inks = finder->method->GetNrChannels();
  // When all inks print, the method writes straight into `device`. Otherwise it fills a shorter
  // row, which is spread only after success.
  if (inks == std::ssize(device)) return finder->colours->Convert(map, xyz, device, quality) ? 0 : -1;
  std::vector<double> values(inks);
  if (!finder->colours->Convert(map, xyz, values, quality)) return -1;
  Spread(values, condition.mayPrint, device);
  return 0;
}
