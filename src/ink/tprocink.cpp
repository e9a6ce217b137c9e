/*
 * Computes the XYZ of prints from their inks alone, and finds inks for an XYZ. The inks are given
 * to the constructor, set by SetInks, or read by ReadInks from a library file or a stream.
 * InitToXYZ turns them into an Overprint on the paper and, where needed, one on another
 * background; the conversions only read these, so it has to succeed first. The way back goes
 * through inkFinders_, filled by InitFromXYZ. What is derived from the inks must be dropped when
 * they change, as FreeLoadedData and MakeSuccessor do.
 */
#include "ink/tprocink.h"

#include <algorithm>
#include <ranges>
#include <sstream>

#include "ink/database/tinkdatabase.h"
#include "ink/tprintingtechnique.h"
#include "inkset/inksettable.h"
#include "library/new_ink_names.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/files/files.h"
#include "platform/numeric/finite.h"
#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/gamut_surface.h"

namespace {

using TQor::OverprintModel;

bool IsSupported(OverprintModel model) { return std::ranges::count(TProcInk::kOverprintModels, model) != 0; }

// One ink without a spectrum is enough for false, and so is such a background ink. An empty list
// counts as spectral.
bool AreSpectral(const std::vector<InkHandle>& inks, const TWFC* background) {
  return std::ranges::all_of(inks, &TInk::IsSpectralInk, &InkHandle::operator*) &&
         (!background || background->background->GetInk()->IsSpectralInk());
}

ProcHeader MakeHeader(const TLibrary& library, const TProcInk::Inks& inks) {
  ProcHeader header = MakeHeaderOfKind("print", "inkproc");
  header.ucpr = 1;
  header.kInk = inks.kInk;
  for (const InkHandle& ink : inks.inks) header.inks.push_back({ink->GetName(), ink->GetBookName()});
  if (!AreSpectral(inks.inks, inks.background.get()))
    header.illum = (inks.illuminant ? inks.illuminant : library.GetDefaultIlluminant())->GetName();
  return header;
}

// Only measured inks tell on which paper they were printed, and of the others those with a spectrum. So it is
// the same in whatever order such inks and those known by a Lab are printed.
ColourHandle PaperOf(const std::vector<InkHandle>& inks) {
  // Each pass covers the whole list, so a measured ink wins over a spectral one printed before it:
  // of a Lab ink, a spectral one and a measured one, the third tells the paper. front() needs at
  // least one ink.
  for (const auto knowsPaper : {&TInk::IsRealInk, &TInk::IsSpectralInk}) {
    const auto found = std::ranges::find_if(inks, knowsPaper, &InkHandle::operator*);
    if (found != inks.end()) return (*found)->GetWhite();
  }
  return inks.front()->GetWhite();
}

// The XYZ of many colours, on one thread. Where some are no spectra, all hold in the library's light: an ink
// known by a Lab looks like that in no other one.
int Print(const Overprint* overprint, std::span<const double> device, std::size_t inks, std::span<double> xyz,
          const TProc::ToXYZPar& par) {
  if (!overprint) return -1;
  // The length of xyz sets the number of colours: with 4 inks and 6 values in xyz there are 2,
  // read from device at 0 and 4.
  Overprint::Printer printer(*overprint, par.illuminant, par.observer);
  for (std::size_t i = 0; i < xyz.size() / 3; ++i)
    printer.PrintXYZ(device.subspan(i * inks, inks), xyz.subspan(3 * i).first<3>());
  return AllFinite(xyz) ? 0 : -1;
}

}  // namespace

// The library is copied into the base, not moved, because MakeHeader dereferences it in the same
// argument list, whose order of evaluation is not fixed. The inks may be moved afterwards, as the
// base is initialised before the members.
TProcInk::TProcInk(std::shared_ptr<TLibrary> library, Inks inks)
    : TProc(library, MakeHeader(*library, inks)),
      inks_(std::move(inks.inks)),
      overprintModel_(inks.overprintModel) {
  background_ = std::move(inks.background);
  SetLoaded();
  if (IsSupported(overprintModel_)) return;
  error_mess_fl("TProcInk::TProcInk : Created TProcInk with unsupported overprint model!");
  SetError(1);
}

TProcInk::TProcInk(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProc(std::move(library), std::move(header)) {
  header_.subtype = kSection.subtype;
  header_.ucpr = 1;
  header_.isComplete = true;
}

// The ready flag, the ink finders and the overprint on the background start afresh, so a copy must
// run InitToXYZ itself. That can reuse technique_ and onPaper_, which are shared with the source.
TProcInk::TProcInk(const TProcInk& source)
    : TProc(source),
      inks_(source.inks_),
      overprintModel_(source.overprintModel_),
      technique_(source.technique_),
      onPaper_(source.onPaper_) {
  if (source.IsLoaded()) SetLoaded();
}

std::shared_ptr<TProc> TProcInk::Clone() {
  // The copy constructor takes over only what is loaded. If loading fails, the clone is not loaded
  // either.
  Load();
  return std::make_shared<TProcInk>(*this);
}

std::shared_ptr<TProc> TProcInk::MakeSuccessor() {
  const auto database = GetLibrary()->GetInkDatabase();
  const int changeNumber = GetLibrary()->GetChangeNumber();
  // The change number is exchanged last, so a process that is not loaded, or has no database, does
  // not count as compared. Later calls at the same change number return null at once.
  if (!IsLoaded() || !database || std::exchange(changeNumber_, changeNumber) == changeNumber) return nullptr;
  auto inks = inks_;
  for (InkHandle& ink : inks) {
    const InkHandle present = database->NewInkByInfo(ink->GetInkInfo());
    if (present && present != ink && !present->IsSameInk(*ink)) ink = present;
  }
  if (inks == inks_) return nullptr;
  const auto successor = std::make_shared<TProcInk>(*this);
  successor->inks_ = std::move(inks);
  // The copy brought these along, but they were made from the old inks, and InitToXYZ keeps what
  // is not null.
  successor->technique_.reset();
  successor->onPaper_.reset();
  if (IsModified()) successor->SetModified(true);
  return successor;
}

// ---- loading ----

int TProcInk::DoLoad() {
  const FoundFile file = GetLibrary()->SearchFile(GetDefaultSubFolder(), GetName(), *GetFileExtension(),
                                                  FileName::encoded, ReportMissing::no);
  if (file.status != 0) {
    error_mess_fl("TProcInk::Load : Error finding file for process " + GetName());
    return -1;
  }
  const auto content = ReadFile(file.path);
  if (!content) {
    error_mess_fl("TProcInk::Load : Unable to open file " + Ostrel::ToUTF8String(file.path));
    return -1;
  }
  std::istringstream in(*content);
  // New names are looked up by file path, so only inks loaded from the library are renamed;
  // FromBinaryStream passes none.
  const auto renamed = FindNewInkNames(*GetLibrary(), file.path);
  return ReadSection(in, {}, kSection, [&](std::istream& data) { ReadInks(data, {}, renamed); }) ? 0 : -1;
}

// SetInks relies on this too. Clearing isReady_ and the overprints makes the next preparation
// build them from the new inks. The overprint model is reset as well, so a caller that wants to
// keep it must save it.
void TProcInk::FreeLoadedData() {
  inks_.clear();
  overprintModel_ = {};
  inkFinders_.Clear();
  isReady_ = false;
  technique_.reset();
  onPaper_.reset();
  onBackground_.reset();
  TProc::FreeLoadedData();
}

// ---- streams ----

std::ostream& TProcInk::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  if (Load() != 0) return BadOutputOn(out);
  return WriteSection(out, purpose, kSection, [&](std::ostream& data) { WriteInks(data, purpose); });
}

void TProcInk::WriteInks(std::ostream& out, StreamFor purpose) const {
  for (const InkHandle& ink : inks_)
    ink->ToBinaryStream(out, purpose == StreamFor::Hash ? ColourForm::hash : ColourForm::stored);
  // Readers that know the classic model alone skip what stands behind the inks.
  if (overprintModel_ != OverprintModel::Classic) WriteInt(out, static_cast<int>(overprintModel_));
}

std::istream& TProcInk::FromBinaryStream(std::istream& in, const Progress& progress) {
  if (ReadSection(in, progress, kSection, [&](std::istream& data) { ReadInks(data, progress); }) &&
      IsIlluminantIndependent())
    SetIlluminant({});
  return in;
}

// Inks are collected in local lists and taken over at the end, so a failed read leaves the members
// for inks and model as they were. Error 5 means an ink that could not be read or no ink database,
// 2 an empty list or an unsupported model.
void TProcInk::ReadInks(std::istream& in, const Progress& progress, const std::vector<RenamedInks>& renamed) {
  const auto database = GetLibrary()->GetInkDatabase();
  const auto fail = [&](int error) {
    SetError(error);
    BadInputOn(in);
  };
  std::vector<InkHandle> inks;
  std::vector<TQor::InkInfo> others;
  for (int i = 0; i < GetNrInks(); ++i) {
    const InkHandle read = TInk::FromBinaryStream(in, GetLibrary());
    if (!read || !database) return fail(5);
    const std::string& book = read->GetBookName();
    const TQor::InkInfo name(book, TakeNewName(renamed, book, read->GetName()));
    const bool isInBook = !name.GetInkName().empty() && !name.GetBookName().empty() &&
                          !EqualsCi(name.GetBookName(), TLooseInks::kBook);
    // An ink whose book the library lacks goes on under its name, and follows that book once it comes.
    const InkHandle present = isInBook ? database->NewInkByInfo(name) : nullptr;
    // Three cases: the database's ink where it knows the name, the ink as read where it does not,
    // and an entry in the nonsaveable book for an ink that lacks a name or a book of its own.
    inks.push_back(present ? present : isInBook ? read : database->AddToNonsaveableBook(*read));
    if (present && !present->IsSameInk(*read)) others.push_back(present->GetInkInfo());
    // Moves through the upper half of the scale: 50, 62, 75, 87 for four inks.
    if (progress) progress(50 + 50 * i / GetNrInks());
  }
  int model = 0;
  // The number is optional, as WriteInks leaves it out for the classic model. Without a digit
  // here, model stays 0.
  if (std::isdigit((in >> std::ws).peek())) ReadInt(in, model);
  if (inks.empty() || !IsSupported(OverprintModel{model})) return fail(2);

  inks_ = std::move(inks);
  otherInks_ = std::move(others);
  overprintModel_ = OverprintModel{model};
  ForgetInkNames();
}

// ---- inks ----

std::vector<TQor::InkInfo> TProcInk::GetInkInfo() const {
  if (IsLoaded()) return NamesOf(inks_);
  auto names = TProc::GetInkInfo();
  for (TQor::InkInfo& name : names)
    if (EqualsCi(name.GetBookName(), TLooseInks::kBook)) name = {};
  return names;
}

std::vector<InkHandle> TProcInk::GetInks() { return Load() == 0 ? inks_ : std::vector<InkHandle>(); }

OverprintModel TProcInk::GetOverprintModel() {
  Load();
  return overprintModel_;
}

bool TProcInk::IsIlluminantIndependent() { return Load() == 0 && AreSpectral(inks_, background_.get()); }

int TProcInk::SetInks(std::span<const TQor::InkInfo> names) {
  const auto database = GetLibrary()->GetInkDatabase();
  // Names beyond the number of inks are ignored, too few are an error. All are looked up before
  // anything changes.
  if (!database || std::ssize(names) < GetNrInks()) return -1;
  std::vector<InkHandle> inks;
  for (const TQor::InkInfo& name : names.first(GetNrInks())) {
    inks.push_back(database->NewInkByInfo(name));
    if (!inks.back()) return -1;
  }
  // Must be read before FreeLoadedData resets it.
  const OverprintModel model = GetOverprintModel();
  FreeLoadedData();
  inks_ = std::move(inks);
  overprintModel_ = model;
  SetLoaded();
  return TProc::SetInks(names);
}

std::vector<std::vector<double>> TProcInk::DoGetGridCombinations() {
  std::vector<std::vector<double>> levels;
  for (const InkHandle& ink : GetInks()) {
    auto& ofInk = levels.emplace_back();
    if (const auto measured = ink->GetRealInk())
      for (const auto& tint : std::views::reverse(measured->GetTints())) ofInk.push_back(tint.fraction);
  }
  return levels;
}

std::optional<int> TProcInk::GetGamutData(std::vector<double>* vertices, const TIlluminant* illuminant,
                                          bool flag, const std::vector<bool>& inkMask) {
  constexpr int kLevels = 7;
  const int inks = GetNrInks();
  const bool hasSurface = inks == 3 || (inks <= 7 && HasCmykBlack());
  if (flag || !hasSurface || Load() != 0) return std::nullopt;
  return MakeGamutSurface(*this, kLevels, DarkEnd::fans, inkMask)
      .ToLab(*this, {.illuminant = illuminant}, vertices);
}

std::vector<std::vector<int>> TProcInk::GetInkOrder() {
  const std::size_t count = GetNrInks();
  const auto database = GetLibrary()->GetInkDatabase();
  if (count < 4 || !database || Load() != 0) return TProc::GetInkOrder();
  const TQor::InkSet set = GetInkSet(false);
  const auto channels = GetInksInInkSet(set);
  if (channels.size() != count) return {};

  // Inks that have the same rank correspond, whatever they are called. Black is the last.
  const auto own = GetInksByLightness(), ofSet = database->SortInksByLHC(channels).order;
  std::vector<std::vector<int>> orders;
  for (const auto& places : GetExtraInkChannelSubstitutions2(set, LastGroup::allChannels)) {
    auto& order = orders.emplace_back(count);
    // Places become numbers from 1, black gets 0, and a negative place is kept. With own and ofSet
    // both {2, 1, 0, 3} and places {0, 1, 2, 3}, the order is {1, 2, 3, 0}.
    for (std::size_t rank = 0; rank < count; ++rank) {
      const int place = places[ofSet[rank]];
      order[own[rank]] = place < 0 ? place : rank + 1 == count ? 0 : place + 1;
    }
  }
  return orders;
}

// ---- colours ----

int TProcInk::InitToXYZ(const ToXYZPar&) {
  if (Load() != 0 || inks_.empty()) return -1;
  if (overprintModel_ != OverprintModel::Classic && !technique_) technique_ = TPrintingTechnique::Make(inks_);
  // An overprint that came with a copy is reused. The one on another background is made anew on
  // each call, and stays null when the background is paper, since onPaper_ then serves for both.
  if (!onPaper_) onPaper_ = Overprint::Make(PaperOf(inks_), inks_, technique_, Overprint::Ground::paper);
  const bool isOnOther = background_ && !background_->isPaper;
  if (isOnOther) onBackground_ = Overprint::Make(background_->background->GetColour(), inks_, technique_);
  if (!onPaper_ || (isOnOther && !onBackground_)) return -1;
  isReady_ = true;
  return 0;
}

int TProcInk::DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const {
  const auto& overprint = onBackground_ ? onBackground_ : onPaper_;
  if (Print(overprint.get(), device, GetNrInks(), xyz, par) != 0) return -1;
  for (std::size_t i = 0; i < xyz.size(); i += 3) CorrectForBackground(xyz.subspan(i).first<3>());
  return 0;
}

int TProcInk::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  return DoToXYZArray(device, xyz, par);
}

int TProcInk::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  // Prints on the paper whatever the background, and without the correction that DoToXYZArray
  // adds.
  return Print(onPaper_.get(), device, GetNrInks(), xyz, par);
}

// The key of inkFinders_. Looking up, making and converting must all build it here, or a
// conversion would not find what InitFromXYZ made.
InkFinders::Condition TProcInk::GetGrid(const FromXYZPar& par) const {
  return {*this, par.illuminant, par.observer, GetGridSizeForResolution(par.resolution), par};
}

bool TProcInk::IsFromXYZInitialised(const FromXYZPar& par) const {
  return inkFinders_.Find(GetGrid(par)) != nullptr;
}

int TProcInk::InitFromXYZ(const FromXYZPar& par) { return inkFinders_.Make(*this, GetGrid(par)) ? 0 : -1; }

int TProcInk::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const {
  return inkFinders_.Convert(*this, GetGrid(par), xyz, device, quality, par);
}

std::unique_ptr<TOneMeasurement> TProcInk::ToMeasurement(std::span<const double> device, bool spectral) {
  if (!IsIlluminantIndependent()) return TProc::ToMeasurement(device, spectral);
  // onPaper_ exists only after this. Where all inks are spectral, the result is made from the
  // overprint's colour even if `spectral` is false.
  if (PrepareToXYZ({}) != 0) return nullptr;
  return cdb_color_to_measurement(onPaper_->Print(device), device);
}

std::shared_ptr<TCOLOR> TProcInk::GetBackgroundColour() {
  if (Load() != 0) return nullptr;
  return background_ ? TProc::GetBackgroundColour() : PaperOf(inks_);
}
