/*
 * Presents some inks of another process, the master, as a process of their own, while the master
 * does the printing calculations. Device values are spread over a full row of the master's inks by
 * header_.inkIds, and results are picked out by the same ids, so these must always be valid places
 * in master_. The way from XYZ has two routes: where FindsInks says so the ink finders take it,
 * otherwise the master with its other inks barred. A part read from a stream has no master until
 * its section is read and its inks are found there.
 */
#include "process/tproc_part.h"

#include <algorithm>
#include <istream>

#include "colourdb/tcolorrep.h"
#include "library/tlibrary.h"
#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocempty.h"
#include "process/tprocfac.h"

namespace {

ProcHeader MakeHeader(const TProc& process, std::span<const int> inks, std::string_view name) {
  const ProcHeader& whole = process.GetHeader();
  ProcHeader part;
  part.name = name;
  part.fileName = process.GetFileName();
  part.type = whole.type;
  part.illum = whole.illum;
  part.white = whole.white;
  part.full = whole.full;
  part.isSpectral = whole.isSpectral;
  part.isComplete = whole.isComplete;
  part.kInk = whole.kInk;
  part.inks = whole.inks;
  part.inkIds = whole.inkIds;
  // The ink lists and the place of black are copied whole above because the choice is made from
  // them here.
  return SelectInks(std::move(part), inks);
}

}  // namespace

// The master is the base process of the one given, so a part made from a part refers to the same
// master instead of forming a chain.
TProcPart::TProcPart(const std::shared_ptr<TProc>& process, std::span<const int> inks, std::string_view name)
    : TProc(process->GetLibrary(), MakeHeader(*process, inks, name)), master_(process->GetBaseProc()) {
  header_.subtype = kSection.subtype;
  background_ = process->GetWFC();
}

TProcPart::TProcPart(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProc(std::move(library), std::move(header)) {
  // ReadMaster recognises a part by this subtype.
  header_.subtype = kSection.subtype;
}

void TProcPart::Clear() {
  inkFinders_.Clear();
  master_.reset();
  TProc::Clear();
}

// ---- inks ----

template <class T>
std::vector<T> TProcPart::Select(const std::vector<T>& ofMaster) const {
  std::vector<T> selected;
  // An empty list from the master stays empty. Otherwise ids 3, 0 pick the fourth and the first
  // entry, in this order, and an id out of range throws.
  if (!ofMaster.empty())
    for (const int id : header_.inkIds) selected.push_back(ofMaster.at(id));
  return selected;
}

std::vector<TQor::InkInfo> TProcPart::GetInkInfo() const {
  // Only a master that is an ink process is asked; for others the answer of the base class holds.
  return master_ && master_->IsInkProc() ? Select(master_->GetInkInfo()) : TProc::GetInkInfo();
}

std::vector<std::vector<double>> TProcPart::DoGetGridCombinations() {
  return master_ ? Select(master_->DoGetGridCombinations()) : TProc::DoGetGridCombinations();
}

std::vector<std::shared_ptr<TInk>> TProcPart::GetInks() {
  return master_ ? Select(master_->GetInks()) : TProc::GetInks();
}

std::vector<std::shared_ptr<TInk>> TProcPart::DoToInks() {
  return master_ ? Select(master_->ToInks()) : std::vector<std::shared_ptr<TInk>>();
}

// ---- streams ----

std::ostream& TProcPart::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  if (!master_) return BadOutputOn(out);
  // The whole master goes into the section, so reading needs no other source for it.
  return WriteSection(out, purpose, kSection,
                      [&](std::ostream& data) { master_->ForBinaryStream(data, purpose); });
}

std::istream& TProcPart::FromBinaryStream(std::istream& in, const Progress& progress) {
  // Tested first, since ReadMaster uses the factory without asking.
  if (!GetLibrary()->GetProcFac()) {
    error_mess_fl("TProcPart::FromBinaryStream : No Process Factory");
    SetError(2);
    return in;
  }
  // A stream that fails before its data is reached must not leave the former master in place.
  master_.reset();
  return ReadSection(in, progress, kSection, [&](std::istream& data) {
    master_ = ReadMaster(data, progress);
    // The inks can be looked up only once there is a master, hence this order.
    if (master_ && FindInksInMaster()) return;
    error_mess_fl("TProcPart::FromBinaryStream : Failed to create master process out of stream");
    BadInputOn(data);
  });
}

std::shared_ptr<TProc> TProcPart::ReadMaster(std::istream& in, const Progress& progress) const {
  // A part is never a master. Read as one, a stream of parts in parts could exhaust the stack.
  const auto start = in.tellg();
  // Reads the stream once just to learn the subtype; the real reading starts over from the same
  // position.
  TProcEmpty firstLook(GetLibrary());
  firstLook.FromBinaryStream(in);
  if (EqualsCi(firstLook.GetSubType(), kSection.subtype)) return nullptr;
  // The first look may have left the stream in a failed state, in which seekg would not move.
  in.clear();
  in.seekg(start);
  return GetLibrary()->GetProcFac()->MakeProcFromBinaryStream(in, {}, IfExists::UseExisting,
                                                              [&](int percent) {
                                                                // The master's progress fills the second half of the
                                                                // range: its 40 percent is reported as 70.
                                                                if (progress) progress(50 + percent / 2);
                                                              });
}

bool TProcPart::FindInksInMaster() {
  const auto& inks = master_->GetHeader().inks;
  std::vector<int> ids;
  for (const auto& [name, group] : header_.inks) {
    int id = 0;
    // Places already taken are passed over, so two inks of equal name and group get different ids.
    // Part inks K, C in a master C, M, Y, K give 3, 0.
    while (id < std::ssize(inks) && (std::ranges::count(ids, id) || !EqualsCi(inks[id].name, name) ||
                                     !EqualsCi(inks[id].group, group)))
      ++id;
    // One missing ink fails the whole search; the header is still unchanged at this point.
    if (id == std::ssize(inks)) return false;
    ids.push_back(id);
  }
  const auto black = std::ranges::find(ids, master_->GetKInk());
  // The place counts within the part: with ids 3, 0 and the master's black at 3 it is 0. It is -1
  // when the part has no black. This must precede the move of ids, on which the iterators depend.
  header_.kInk = black == ids.end() ? -1 : static_cast<int>(black - ids.begin());
  header_.inkIds = std::move(ids);
  return true;
}

// ---- conversion ----

TProc::FromXYZPar TProcPart::ForMaster(const FromXYZPar& callers) const {
  FromXYZPar par = callers;
  // Whatever the master printed with other inks would be missing.
  par.limits.mask.assign(master_->GetNrInks(), false);
  // Ids 3, 0 in a master of four inks, both allowed by the caller, give the mask 1,0,0,1.
  for (std::size_t i = 0; i < header_.inkIds.size(); ++i)
    par.limits.mask[header_.inkIds[i]] = callers.limits.Allows(i);
  return par;
}

std::vector<double> TProcPart::MakeMasterValues(std::span<const double> device, std::size_t count) const {
  const std::size_t inks = GetNrInks(), masterInks = master_->GetNrInks();
  // 1.0 means no ink, which is what the master's other inks must print. Ids 3, 0 with the values
  // 0.2, 0.5 become 0.5, 1, 1, 0.2.
  std::vector<double> values(count * masterInks, 1.0);
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t ink = 0; ink < inks; ++ink)
      values[i * masterInks + header_.inkIds[ink]] = device[i * inks + ink];
  return values;
}

bool TProcPart::IsToXYZInitialised(const ToXYZPar& par) const {
  return master_ && master_->IsToXYZInitialised(par);
}

int TProcPart::InitToXYZ(const ToXYZPar& par) { return master_ ? master_->InitToXYZ(par) : -1; }

int TProcPart::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  // Relies on a master being there; InitToXYZ returns -1 without one, so it has to succeed first.
  return master_->DoToXYZ(MakeMasterValues(device, 1), xyz, par);
}

int TProcPart::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  return master_->DoToXYZVariant(MakeMasterValues(device, 1), xyz, par);
}

int TProcPart::DoToXYZArray(std::span<const double> device, std::span<double> xyz,
                            const ToXYZPar& par) const {
  // The number of colours follows from the room for the results, three values for each.
  return master_->DoToXYZArray(MakeMasterValues(device, xyz.size() / 3), xyz, par);
}

bool TProcPart::IsFromXYZInitialised(const FromXYZPar& par) const {
  // The finders are kept by grid size, so a part prepared for one grid is not ready for another.
  if (FindsInks()) return inkFinders_.Find(GetGrid(par)) != nullptr;
  return master_ && master_->IsFromXYZInitialised(ForMaster(par));
}

int TProcPart::InitFromXYZ(const FromXYZPar& par) {
  if (FindsInks()) return inkFinders_.Make(*this, GetGrid(par)) ? 0 : -1;
  return master_ ? master_->InitFromXYZ(ForMaster(par)) : -1;
}

int TProcPart::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                         const FromXYZPar& par) const {
  if (FindsInks()) return inkFinders_.Convert(*this, GetGrid(par), xyz, device, quality, par);
  std::vector<double> values(master_->GetNrInks());
  const int result = master_->DoFromXYZ(xyz, values, quality, ForMaster(par));
  // On failure the caller's device values stay untouched.
  if (result != 0) return result;
  for (std::size_t ink = 0; ink < device.size(); ++ink) device[ink] = values[header_.inkIds[ink]];
  return 0;
}

std::unique_ptr<TOneMeasurement> TProcPart::ToMeasurement(std::span<const double> device, bool spectral) {
  const auto whole = master_ ? master_->ToMeasurement(MakeMasterValues(device, 1), spectral) : nullptr;
  // The master measured a row of all its inks; the colour is carried over to a measurement with
  // the part's own, shorter device values.
  return whole ? cdb_color_to_measurement(cdb_color_new_from_measurement(GetLibrary(), *whole), device)
               : nullptr;
}

int TProcPart::PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) {
  // Paper without ink is the same for the part and its master.
  return master_ ? master_->PaperWhiteToXYZ(illuminant, observer, xyz) : -1;
}
