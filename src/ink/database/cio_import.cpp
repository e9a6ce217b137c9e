/*
 * Brings the colours of a colour file into an ink book. ReadColours makes a handle for each,
 * NameInks gives them names, and only then is the book opened and filled through AddedInks, which
 * can take its inks back. Colours and names are lists by the index in the file, and a null handle
 * marks a colour that is left out, so entries must not be removed from them. LeftOut gathers the
 * reasons on the way, for messages once the book is saved or for the refusal when nothing remains.
 */
#include "ink/database/cio_import.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "colourdb/colour_files.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/reflectance.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"

namespace {

using Colours = std::vector<ColourHandle>;  // for each of the file; null for one that is left out

// Colours that cannot come along, by the reason.
class LeftOut {
 public:
  void Add(const std::string& reason, const TColourFileColour& colour) {
    std::string& names = names_[reason];
    names.append(names.empty() ? "\"" : ", \"").append(colour.name).append("\"");
  }
  // In the order of the reasons as texts, not in that of the file.
  std::vector<std::string> Tell() const {
    std::vector<std::string> texts;
    for (const auto& [reason, names] : names_)
      texts.emplace_back(reason).append(" Left out: ").append(names).append(".");
    return texts;
  }

 private:
  std::map<std::string, std::string> names_;
};

constexpr const char* kNoColour = "The values tell no colour.";

bool IsOneOf(const TColourFileColour& colour, std::initializer_list<const char*> processes) {
  return std::ranges::any_of(processes, [&](const char* name) { return EqualsCi(colour.process, name); });
}

// One program has written all of them.
std::optional<double> FindWhite(const TColourFile& file) {
  // All spectra are judged together, as a dark one in percent can look like one from 0 to 1.
  std::vector<double> all;
  std::size_t spectra = 0;
  for (const TColourFileColour& colour : file.colours) {
    if (!IsOneOf(colour, {"spec"})) continue;
    all.insert(all.end(), colour.values.begin(), colour.values.end());
    ++spectra;
  }
  return FindReflectanceOfWhite(all, spectra);
}

// At its real wavelengths.
ColourHandle ReadSpectrum(const std::shared_ptr<TLibrary>& library, const TColourFileColour& colour,
                          double white) {
  const std::size_t count = colour.values.size();
  // A single value spans no range, and count - 1 would be a division by 0.
  if (count < 2) return nullptr;
  std::vector<double> wavelengths(count), reflectances = colour.values;
  for (std::size_t i = 0; i < count; ++i) {
    // 31 values from 400 to 700 are 10 apart, so that the second one is at 410.
    wavelengths[i] = std::lerp(colour.start, colour.end, static_cast<double>(i) / (count - 1));
    reflectances[i] /= white;
  }
  const TSpectrum spectrum(wavelengths, reflectances);
  return spectrum.GetError() == 0 ? cdbi_color_new(library, spectrum.GetUniformSpectrum(), "spec") : nullptr;
}

// The Labs of all colours in one process, in one go.
bool ConvertAmounts(TProc& process, const TColourFile& file, const std::vector<std::size_t>& which,
                    Colours& colours) {
  // Each colour must have a value for every ink, which ReadColours sees to; values beyond them are
  // not read.
  const std::size_t inks = process.GetNrInks();
  std::vector<double> device, labs(3 * which.size());
  // 100 percent becomes 0 and no ink becomes 1. The amounts of a colour lie together, in the order
  // of the list of indices, and its Lab comes back at three times its place there.
  for (const std::size_t i : which)
    for (const double percentage : std::span(file.colours[i].values).first(inks))
      device.push_back(1 - percentage / 100);
  if (process.ToLab(device, labs, {.intent = TQor::RenderingIntent::Absolute}) != 0) return false;
  for (std::size_t i = 0; i < which.size(); ++i)
    colours[which[i]] = cdbi_color_new(process.GetLibrary(), std::span(labs).subspan(3 * i, 3), "lab");
  return true;
}

Colours ReadColours(const std::shared_ptr<TLibrary>& library, const TColourFile& file, LeftOut& leftOut) {
  Colours colours(file.colours.size());
  std::map<std::string, std::vector<std::size_t>, LessCi> amounts;  // by process
  const auto white = FindWhite(file);
  for (std::size_t i = 0; i < colours.size(); ++i) {
    const TColourFileColour& colour = file.colours[i];
    const bool isSpectral = IsOneOf(colour, {"spec"});
    // Any other process means amounts of ink. They are only gathered here, so that each process is
    // looked up and run once for all its colours.
    if (!isSpectral && !IsOneOf(colour, {"lab", "calibrator"})) {
      amounts[colour.process].push_back(i);
    } else if (isSpectral && !white) {
      leftOut.Add("The spectra are neither from 0 to 1 nor in percent.", colour);
    } else if (IsOneOf(colour, {"lab"}) && (colour.values.empty() || !IsLightnessOfPrint(colour.values[0]))) {
      leftOut.Add(kNoColour, colour);
    } else {
      colours[i] = isSpectral ? ReadSpectrum(library, colour, *white)
                              : cdbi_color_new(library, colour.values, colour.process);
      if (!colours[i]) leftOut.Add(kNoColour, colour);
    }
  }
  const auto leaveOut = [&](const std::vector<std::size_t>& which, const std::string& reason) {
    for (const std::size_t i : which) leftOut.Add(reason, file.colours[i]);
  };
  for (auto& [name, which] : amounts) {
    const auto process = library->GetProcFac()->FindProc(name);
    const int count = process ? process->GetNrInks() : 0;
    if (count < 1) {
      leaveOut(which, "The library has no process \"" + name + "\" that prints colours.");
      continue;
    }
    // Short ones go first, as one of them would make the span in ConvertAmounts reach past its
    // values.
    std::erase_if(which, [&](std::size_t i) {
      const bool isShort = std::cmp_less(file.colours[i].values.size(), count);
      if (isShort) leftOut.Add(kNoColour, file.colours[i]);
      return isShort;
    });
    if (!which.empty() && !ConvertAmounts(*process, file, which, colours))
      leaveOut(which, "The process \"" + name + "\" cannot convert its colours.");
  }
  return colours;
}

// Names of inks in books, where an underscore is a blank. Of colours that would have one name the last stays.
std::vector<std::string> NameInks(const TColourFile& file, Colours& colours, LeftOut& leftOut) {
  std::vector<std::string> names(colours.size());
  std::map<std::string, std::size_t, LessCi> taken;
  for (std::size_t i = 0; i < colours.size(); ++i) {
    if (!colours[i]) continue;
    names[i] = MakeLegalInkName(file.colours[i].name);
    // The map holds the index of the last colour with a name, whatever its case. If colours 0 and
    // 2 share one, 0 is reported and set to null, and 2 takes its place in the map.
    const auto [former, isFree] = taken.try_emplace(names[i], i);
    if (isFree) continue;
    // Must come before the exchange, after which the entry points to the newer colour.
    leftOut.Add("\"" + file.colours[i].name + "\" has the same name in an ink book.",
                file.colours[former->second]);
    colours[std::exchange(former->second, i)] = nullptr;
  }
  return names;
}

// What an import has done to a book, so that it can be undone.
class AddedInks {
 public:
  explicit AddedInks(TInkBook& book) : book_(book) {}

  bool Add(const ColourHandle& colour, const std::string& name) {
    // An ink of that name gives its place to the new one and is kept for Undo.
    const InkHandle former = book_.GetInk(name);
    TBookPosition position = former ? book_.GetPositionOfInk(name) : book_.GetFreePositionAtEnd();
    // A page is added only when no place was found, which is the case, too, for a former ink
    // without one.
    if (!position && book_.AddPage()) position = book_.GetFreePositionAtEnd();
    const TInk ink(colour->GetLibrary(), {}, colour);
    if (!position || !book_.AddInk(ink, position, name, {.replace = true})) return false;
    added_.push_back({name, former, position});
    return true;
  }

  void Undo() {
    // From the last to the first, so that each step finds the book as its Add left it.
    for (; !added_.empty(); added_.pop_back()) {
      const auto& [name, former, position] = added_.back();
      if (former)
        book_.AddInk(*former, position, name, {.replace = true});
      else
        book_.RemoveInk(name);
    }
  }

 private:
  struct Added {
    std::string name;
    InkHandle former;
    TBookPosition position;
  };
  TInkBook& book_;
  std::vector<Added> added_;
};

}  // namespace

ChangeOutcome cdb_cio_to_cdb(TInkDatabase& inks, const TColourFile& file, std::string_view book) {
  const auto fail = [](const std::string& reason) {
    error_mess_fl("cdb_cio_to_cdb : " + reason);
    return ChangeOutcome::Refused(reason);
  };
  LeftOut leftOut;
  Colours colours = ReadColours(inks.GetLibrary(), file, leftOut);
  const std::vector<std::string> names = NameInks(file, colours, leftOut);
  const std::vector<std::string> problems = leftOut.Tell();
  // An empty file is not refused here: the book is still made if it is missing, and saved.
  if (!colours.empty() && std::ranges::count(colours, nullptr) == std::ssize(colours))
    return fail("No colour of the file can be an ink. " + problems.front());

  // Asked before the book is made, since it decides how a failure is taken back.
  const bool isNew = !inks.ResolveBookName(book);
  // Without a layout in the file the book starts with 10 * 7 * 3 = 210 places.
  const TBookDimensions dimensions{
      .pages = 10, .columns = file.columns > 0 ? file.columns : 7, .rows = file.rows > 0 ? file.rows : 3};
  if (isNew && !inks.CreateBook(book, dimensions, TQor::InkBookType::Local))
    return fail("Unable to add group");
  const auto open = inks.GetBook(book, TInkDatabase::OpenBook::toEdit);
  const auto lock = inks.Lock();
  if (!open) return fail("The ink book cannot be changed");

  AddedInks added(*open);
  ChangeOutcome outcome;
  for (std::size_t i = 0; i < colours.size() && outcome; ++i)
    if (colours[i] && !added.Add(colours[i], names[i]))
      outcome = fail("Unable to add colour " + file.colours[i].name + " to group");
  if (outcome) outcome = open->Flush();
  if (outcome) {
    for (const std::string& problem : problems) error_mess_fl("cdb_cio_to_cdb : " + problem);
    return outcome;
  }
  // A book made here is closed as a whole, while one that was there gets its former inks back.
  if (isNew)
    inks.CloseBook(open->GetBookName());
  else
    added.Undo();
  return outcome;
}
