/*
 * Turns device values into colours, and back, for a press known by its measurement file or a
 * screen known by its primaries. Loading, SetMeasFile and FromBinaryStream all end in one of the
 * two Hold overloads, which fill press_ or screen_, and the later methods branch on which of the
 * two is set. The const conversions do not load anything and answer -1 before that was done. For a
 * press, InitFromXYZ has to make a finder for the same parameters first, while a screen is
 * inverted directly.
 */
#include "process/tproc_xyzdev.h"

#include <algorithm>

#include "colourdb/print_model.h"
#include "colourdb/sfm_mon.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/numeric/finite.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/gamut_surface.h"

namespace {

constexpr std::int32_t kLargestFile = 1'000'000;  // in streams

// Device values run from 0 to 1 here, but the monitor functions work with 0 to 255: 0.5 goes in as
// 127.5, and 127.5 comes back as 0.5.
constexpr double kFullLight = 255;

// A subtype that the caller gave is overwritten, while an illuminant is filled in only where there
// is none.
ProcHeader WithLight(ProcHeader header) {
  header.subtype = TProcXYZDev::kSubType;
  if (header.illum.empty()) header.illum = "CIE Illuminant D50";
  return header;
}

}  // namespace

TProcXYZDev::TProcXYZDev(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProc(std::move(library), WithLight(std::move(header))) {}

// The colours are shared, not duplicated, which works because both are held as const. The finders
// are left out, so a copied press needs an InitFromXYZ of its own.
TProcXYZDev::TProcXYZDev(const TProcXYZDev& source)
    : TProc(source), press_(source.press_), screen_(source.screen_) {
  if (source.IsLoaded()) SetLoaded();
}

std::shared_ptr<TProc> TProcXYZDev::Clone() {
  return Load() == 0 ? std::make_shared<TProcXYZDev>(*this) : nullptr;
}

void TProcXYZDev::Clear() {
  TProc::Clear();
  // Set after the base class has cleared, so that the object still tells its kind whatever
  // happened to the header.
  header_.subtype = kSubType;
}

bool TProcXYZDev::IsScreen() const { return EqualsCi(GetType(), "mon"); }

// ---- files and streams ----

std::optional<std::string_view> TProcXYZDev::GetFileExtension() const { return IsScreen() ? "mon" : "meas"; }

int TProcXYZDev::Save(std::string_view name, bool overwrite, const Progress& progress) {
  return IsScreen() && FindKnownMonitor(name) ? -1 : TProc::Save(name, overwrite, progress);
}

int TProcXYZDev::DoLoad() {
  if (IsScreen()) return Hold(sfm_mon_select(*GetLibrary(), GetName(), GetDefaultSubFolder())) ? 0 : -1;
  const FoundFile file = GetLibrary()->SearchFile(GetDefaultSubFolder(), GetName(), *GetFileExtension(),
                                                  FileName::encoded, ReportMissing::yes);
  auto bytes = file.status == 0 ? ReadFile(file.path) : std::nullopt;
  return bytes && Hold(PrintModel::FromBytes(*std::move(bytes))) ? 0 : -1;
}

// On refusal the member keeps what it held. A press with another number of inks would read device
// values of the wrong length.
bool TProcXYZDev::Hold(std::shared_ptr<const PrintModel> press) {
  if (!press || press->GetNrInks() != GetNrInks()) return false;
  press_ = std::move(press);
  return true;
}

bool TProcXYZDev::Hold(const std::optional<SFM_MON>& screen) {
  // Three inks are required because the conversions take exactly the first three device values
  // without asking again.
  if (!screen || GetNrInks() != 3) return false;
  screen_ = std::make_shared<const SFM_MON>(*screen);
  return true;
}

void TProcXYZDev::FreeLoadedData() {
  // The finders were made from the colours that go here, and would otherwise answer for the next
  // press with the grid of this one.
  inkFinders_.Clear();
  press_.reset();
  screen_.reset();
  TProc::FreeLoadedData();
}

bool TProcXYZDev::SetMeasFile(std::string bytes) {
  auto press = PrintModel::FromBytes(std::move(bytes));
  // The old colours go even when the new bytes turn out to be unusable, so after false neither a
  // press nor a screen is held.
  FreeLoadedData();
  if (!Hold(std::move(press))) return false;
  SetLoaded();
  return true;
}

// Needs a loaded object, since without a screen press_ is used unchecked. For a hash the name of a
// screen is not passed on, so renaming it leaves the hash as it was.
std::string TProcXYZDev::GetMeasFile(StreamFor purpose) const {
  if (screen_) return FormatMonitor(*screen_, purpose == StreamFor::Hash ? "" : GetName());
  return press_->GetBytes();
}

std::ostream& TProcXYZDev::WriteToStream(std::ostream& out) {
  return Load() == 0 ? out << GetMeasFile(StreamFor::Storage) : BadOutputOn(out);
}

std::ostream& TProcXYZDev::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  if (Load() != 0) return BadOutputOn(out);
  const std::string bytes = GetMeasFile(purpose);
  // The reader refuses anything longer, so such a stream could not be read back: 1,000,000 bytes
  // still pass, 1,000,001 do not. A hash has no such limit.
  if (purpose == StreamFor::Storage && std::ssize(bytes) > kLargestFile) return BadOutputOn(out);
  return WriteSection(out, purpose, kSection, [&](std::ostream& data) {
    WriteRaw(data, static_cast<std::int32_t>(bytes.size()));
    data << bytes;
  });
}

std::istream& TProcXYZDev::FromBinaryStream(std::istream& in, const Progress& progress) {
  return ReadSection(in, progress, kSection, [this](std::istream& data) {
    std::int32_t size = 0;
    std::string bytes;
    ReadRaw(data, size);
    // Checked before the bytes are read, so a damaged length cannot ask for a huge block of
    // memory.
    if (size < 1 || size > kLargestFile)
      error_mess_fl("TProcXYZDev::FromBinaryStream : Invalid file format", "tproc_xyzdev");
    else if (ReadBytes(data, size, bytes) &&
             (IsScreen() ? Hold(ParseMonitor(bytes)) : Hold(PrintModel::FromBytes(std::move(bytes)))))
      return;
    // Reached by a bad size, by a stream that ends early, and by bytes that do not parse or do not
    // fit the inks of the header.
    BadInputOn(data);
  });
}

// ---- its levels ----

int TProcXYZDev::GetNrOfLevels() {
  constexpr int kOfScreens = 16;
  if (Load() != 0) return -1;
  return press_ ? press_->GetNrLevels() : kOfScreens;
}

int TProcXYZDev::GetNextSampleToMeasure() {
  if (Load() != 0) return -1;
  return press_ ? press_->GetNrSamples() : 0;
}

std::vector<std::vector<double>> TProcXYZDev::DoGetGridCombinations() {
  const int levels = GetNrOfLevels();
  // Also catches the -1 of a failed load, and a single level, which would divide by zero below.
  if (levels < 2) return {};
  std::vector<double> grid(levels);
  // Falls from solid to nothing in even steps: 5 levels give 1, 0.75, 0.5, 0.25 and 0. Each ink
  // gets the same series.
  for (int i = 0; i < levels; ++i) grid[i] = 1 - i / (levels - 1.0);
  return std::vector(GetNrInks(), grid);
}

std::optional<int> TProcXYZDev::GetGamutData(std::vector<double>* vertices, const TIlluminant*, bool flag,
                                             const std::vector<bool>& inkMask) {
  if (flag || IsScreen() || GetNrOfLevels() < 2) return std::nullopt;
  return MakeGamutSurface(*this, GetNrOfLevels(), DarkEnd::faces, inkMask).ToLab(*this, {}, vertices);
}

// ---- colours ----

int TProcXYZDev::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const {
  if (!IsLoaded()) return -1;
  if (press_) {
    press_->ToXYZ(device, xyz);
    return 0;
  }
  std::array<double, 3> light;
  std::ranges::transform(device.first<3>(), light.begin(), [](double value) { return kFullLight * value; });
  sfm_mon_XYZ_from_dev(*screen_, light, xyz);
  return 0;
}

int TProcXYZDev::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const int status = DoToXYZVariant(device, xyz, par);
  // Only after success, because on failure nothing was written to xyz.
  if (status == 0) CorrectForBackground(xyz);
  return status;
}

// For a press only, as press_ is used unchecked. Callers have to test screen_ or press_ first, and
// the order of their conditions matters for that.
InkFinders::Condition TProcXYZDev::GetGrid(const FromXYZPar& par) const {
  return {*this, nullptr, nullptr, press_->GetNrLevels(), par};
}

bool TProcXYZDev::IsFromXYZInitialised(const FromXYZPar& par) const {
  return IsLoaded() && (screen_ || inkFinders_.Find(GetGrid(par)));
}

int TProcXYZDev::InitFromXYZ(const FromXYZPar& par) {
  if (Load() != 0) return -1;
  return screen_ || inkFinders_.Make(*this, GetGrid(par)) ? 0 : -1;
}

int TProcXYZDev::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                           const FromXYZPar& par) const {
  if (!IsLoaded()) return -1;
  if (press_) return inkFinders_.Convert(*this, GetGrid(par), xyz, device, quality, par);
  if (!AllFinite(xyz)) return -1;
  const auto light = device.first<3>();
  // A colour that the screen cannot show is no failure: the device values are still scaled and 0
  // is returned, and only the quality tells. Values that are not finite do fail.
  quality = sfm_mon_dev_from_XYZ(*screen_, xyz, light) ? 0 : -1;
  for (double& value : light) value /= kFullLight;
  return 0;
}
