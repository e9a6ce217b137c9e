#include "ink/database/cio_import.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "colourdb/colour_files.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"

namespace {

using Colours = std::vector<ColourHandle>;  // for each of the file; null for one that is left out

bool IsOneOf(const TColourFileColour& colour, std::initializer_list<const char*> processes) {
  return std::ranges::any_of(processes, [&](const char* name) { return EqualsCi(colour.process, name); });
}

// At its real wavelengths.
ColourHandle ReadSpectrum(const std::shared_ptr<TLibrary>& library, const TColourFileColour& colour) {
  const std::size_t count = colour.values.size();
  if (count < 2) return nullptr;
  std::vector<double> wavelengths(count);
  for (std::size_t i = 0; i < count; ++i)
    wavelengths[i] = std::lerp(colour.start, colour.end, static_cast<double>(i) / (count - 1));
  const TSpectrum spectrum(wavelengths, colour.values);
  return spectrum.GetError() == 0 ? cdbi_color_new(library, spectrum.GetUniformSpectrum(), "spec") : nullptr;
}

// The Labs of all colours in one process, in one go.
void ConvertAmounts(TProc& process, const TColourFile& file, const std::vector<std::size_t>& which,
                    Colours& colours) {
  const std::size_t inks = process.GetNrInks();
  std::vector<double> device, labs(3 * which.size());
  for (const std::size_t i : which)
    for (const double percentage : std::span(file.colours[i].values).first(inks))
      device.push_back(1 - percentage / 100);
  if (process.ToLab(device, labs, {.intent = TQor::RenderingIntent::Absolute}) != 0) return;
  for (std::size_t i = 0; i < which.size(); ++i)
    colours[which[i]] = cdbi_color_new(process.GetLibrary(), std::span(labs).subspan(3 * i, 3), "lab");
}

Colours ReadColours(const std::shared_ptr<TLibrary>& library, const TColourFile& file) {
  Colours colours(file.colours.size());
  std::map<std::string, std::vector<std::size_t>, LessCi> amounts;  // by process
  for (std::size_t i = 0; i < colours.size(); ++i) {
    const TColourFileColour& colour = file.colours[i];
    if (IsOneOf(colour, {"spec"}))
      colours[i] = ReadSpectrum(library, colour);
    else if (IsOneOf(colour, {"lab", "calibrator"}))
      colours[i] = cdbi_color_new(library, colour.values, colour.process);
    else
      amounts[colour.process].push_back(i);
    if (!colours[i] && IsOneOf(colour, {"spec", "lab", "calibrator"}))
      error_mess_fl("cdb_cio_to_cdb : The values of " + colour.name + " tell no colour");
  }
  for (auto& [name, which] : amounts) {
    const auto process = library->GetProcFac()->FindProc(name);
    if (!process || process->GetNrInks() < 1) continue;
    std::erase_if(which, [&, inks = static_cast<std::size_t>(process->GetNrInks())](std::size_t i) {
      if (file.colours[i].values.size() >= inks) return false;
      error_mess_fl("cdb_cio_to_cdb : The values of " + file.colours[i].name + " tell no colour");
      return true;
    });
    if (!which.empty()) ConvertAmounts(*process, file, which, colours);
  }
  return colours;
}

// What an import has done to a book, so that it can be undone.
class AddedInks {
 public:
  explicit AddedInks(TInkBook& book) : book_(book) {}

  bool Add(const ColourHandle& colour, const std::string& name) {
    const InkHandle former = book_.GetInk(name);
    TBookPosition position = former ? book_.GetPositionOfInk(name) : book_.GetFreePositionAtEnd();
    if (!position && book_.AddPage()) position = book_.GetFreePositionAtEnd();
    const TInk ink(colour->GetLibrary(), {}, colour);
    if (!position || !book_.AddInk(ink, position, name, {.replace = true})) return false;
    added_.push_back({name, former, position});
    return true;
  }

  void Undo() {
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

bool cdb_cio_to_cdb(TInkDatabase& inks, const TColourFile& file, std::string_view book) {
  const Colours colours = ReadColours(inks.GetLibrary(), file);
  const bool isNew = !inks.ResolveBookName(book);
  const TBookDimensions dimensions{
      .pages = 10, .columns = file.columns > 0 ? file.columns : 7, .rows = file.rows > 0 ? file.rows : 3};
  if (isNew && !inks.CreateBook(book, dimensions, TQor::InkBookType::Local)) {
    error_mess_fl("cdb_cio_to_cdb : Unable to add group");
    return false;
  }
  const auto open = inks.GetBook(book, TInkDatabase::OpenBook::toEdit);
  const auto lock = inks.Lock();
  if (!open) return false;

  AddedInks added(*open);
  bool isDone = true;
  for (std::size_t i = 0; i < colours.size() && isDone; ++i) {
    if (!colours[i]) continue;
    isDone = added.Add(colours[i], MakeLegalInkName(file.colours[i].name));
    if (!isDone) error_mess_fl("cdb_cio_to_cdb : Unable to add colour " + file.colours[i].name + " to group");
  }
  if (isDone && open->Flush()) return true;
  if (isNew)
    inks.CloseBook(open->GetBookName());
  else
    added.Undo();
  return false;
}
