/*
 * Converts images and single colours from the inks of one process to those of another, through a
 * pipeline colour by colour or through tables. Images go from Convert to GetConverter and on to
 * MakeTables, which takes the tables in memory, reads the file, goes on with kept tables or
 * computes new ones; single colours go through MakeSample. Settings, pipeline, tables and digests
 * change under madeMutex_, while the loading lock of the library, taken before it, keeps two
 * threads from making the same thing. Store and WriteFile bring tables and their digests to the
 * file and the list.
 */
#include "devicelink/tproc_link.h"

#include <algorithm>
#include <array>
#include <new>
#include <numeric>
#include <sstream>

#include "devicelink/host_values.h"
#include "devicelink/kept_tables.h"
#include "devicelink/link_sources.h"
#include "devicelink/table/table_resolution.h"
#include "devicelink/table/table_sampling.h"
#include "devicelink/table/tproc_link_part.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_registration.h"
#include "library/kept_tables.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

namespace {

std::uint8_t ToByte(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// False once a process has forgotten what it prepared, as when its colours change. Then another one is made.
bool IsReady(const LinkPipeline& pipeline) {
  // The source is asked for the intent of the link, the destination for the absolute one; both
  // have to be initialised still.
  const TProcLinkPar& par = pipeline.GetProcesses().GetPar();
  return par.source->IsToXYZInitialised(par.ToXYZ(par.intent)) &&
         par.destination->IsToXYZInitialised(par.ToXYZ(TQor::RenderingIntent::Absolute));
}

// Colour by colour.
class SampleConverter : public LinkConverter {
 public:
  // The limits are sorted, since no ink may be the higher byte: with 255 for no ink and 0 for
  // solid they are 0 and 255.
  SampleConverter(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline)
      : source_(par.source),
        destination_(par.destination),
        encoding_(par.encoding),
        lowest_(ToByte(std::min(encoding_.inNoInk, encoding_.inSolid))),
        highest_(ToByte(std::max(encoding_.inNoInk, encoding_.inSolid))),
        pipeline_(std::move(pipeline)) {}

  int Convert(const LinkPixels& pixels) const override {
    // Made for this call, so that calls at the same time do not share its state.
    const LinkSample sample = pipeline_->MakeSample(LinkPipeline::For::singleColours);
    std::vector<std::uint8_t> in(pixels.in.size()), before, out(pixels.out.size());
    std::vector<double> device(in.size()), printed(out.size());
    for (std::size_t i = 0; i < pixels.count; ++i) {
      const auto at = static_cast<std::ptrdiff_t>(i);
      for (std::size_t ink = 0; ink < in.size(); ++ink)
        in[ink] = std::clamp(pixels.in[ink][at * pixels.inStep], lowest_, highest_);
      // Runs of equal pixels are converted once. The list of the colour before starts empty, so
      // the first pixel always differs from it. A stop is noticed at the next new colour, when the
      // pixels before it are already written.
      if (in != before) {
        source_->BytesToDevice(in, encoding_.inNoInk, encoding_.inSolid, device);
        if (pixels.GetEnd().stop_requested() || sample(device, printed, nullptr) != 0) return -1;
        destination_->DeviceToBytes(printed, encoding_.outNoInk, encoding_.outSolid, out);
        before = in;
      }
      // A plane without an address is passed over.
      for (std::size_t ink = 0; ink < out.size(); ++ink)
        if (pixels.out[ink]) pixels.out[ink][at * pixels.outStep] = out[ink];
    }
    return 0;
  }

 private:
  const std::shared_ptr<TProc> source_, destination_;
  const LinkEncoding encoding_;
  const std::uint8_t lowest_, highest_;  // bytes beyond them are no ink or solid, too
  const std::shared_ptr<const LinkPipeline> pipeline_;
};

}  // namespace

TProcLink::TProcLink(TProcLinkPar par)
    : TQorObj(par.GetLibrary()), pars_{std::move(par)}, par_(&pars_.front()), fileName_(GetName()) {}

TProcLink::~TProcLink() = default;

// Runs the change with madeMutex_ held, and inside the Change of the factory if the library has
// one. The mutex is taken within Change, never around it.
void TProcLink::Assign(const std::function<void()>& assign) const {
  const auto links = GetLibrary()->GetProcLinkFac();
  const auto assignAlone = [&] {
    const std::scoped_lock lock(madeMutex_);
    assign();
  };
  links ? links->Change(assignAlone) : assignAlone();
}

// Adds a changed copy of the settings in front and leaves the former ones in the list. References
// and pointers to them stay good for whoever is still converting, and a new address tells Store
// that something has changed. An equal value adds nothing.
template <class T>
void TProcLink::Put(T TProcLinkPar::*setting, std::type_identity_t<T> value) {
  const std::scoped_lock lock(madeMutex_);
  if (GetProcLinkPar().*setting == value) return;
  TProcLinkPar changed = GetProcLinkPar();
  changed.*setting = std::move(value);
  par_ = &pars_.emplace_front(std::move(changed));
  contentHash_.clear();
}

// ---- images ----

int TProcLink::Convert(const LinkPixels& pixels) {
  if (!AreUsable(pixels)) return -1;
  const auto converter = GetConverter();
  const int result = converter ? ConvertPixels(*converter, pixels) : -1;
  // Only after success; a failed or stopped image leaves out this step.
  if (result == 0) converter->Keep();
  return result;
}

int TProcLink::ConvertAligned(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out,
                              std::ptrdiff_t outStep, std::size_t count) {
  return Convert({.in = PlanesOf(in, GetProcLinkPar().source->GetNrInks()),
                  .inStep = inStep,
                  .out = PlanesOf(out, GetProcLinkPar().destination->GetNrInks()),
                  .outStep = outStep,
                  .count = count});
}

// Steps count pixels of 32 bits here and bytes in ConvertAligned, hence the factor 4. More than
// four inks on either side do not fit and give -1.
int TProcLink::ConvertLong(const std::uint32_t* in, std::ptrdiff_t inStep, std::uint32_t* out,
                           std::ptrdiff_t outStep, std::size_t count) {
  constexpr int kBytes = sizeof(std::uint32_t);
  const int inks = GetProcLinkPar().destination->GetNrInks();
  if (GetProcLinkPar().source->GetNrInks() > kBytes || inks > kBytes) return -1;
  auto* const pixels = reinterpret_cast<std::uint8_t*>(out);
  const int result = ConvertAligned(reinterpret_cast<const std::uint8_t*>(in), kBytes * inStep, pixels,
                                    kBytes * outStep, count);
  if (result != 0) return result;
  // Bytes without an ink get the value for no ink. With three inks and a step of 1, pixel 2 has
  // its unused byte at 2 * 4 + 3 = 11.
  for (int unused = inks; unused < kBytes; ++unused)
    for (std::size_t i = 0; i < count; ++i)
      pixels[static_cast<std::ptrdiff_t>(i) * kBytes * outStep + unused] =
          static_cast<std::uint8_t>(GetProcLinkPar().encoding.outNoInk);
  return 0;
}

// Takes four planes for a source that may have more inks. Returns 1, not -1, for any failure.
int TProcLink::MCConvertAsCMYK(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out,
                               std::ptrdiff_t outStep, std::size_t count) {
  constexpr int kInks = 4;
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  // Four inks to four or fewer are turned down; 4 to 6 and 6 to 4 go on.
  if (inks < kInks || std::max(inks, printedInks) == kInks) return 1;
  auto whole = GetConverter();
  if (!whole) return 1;
  // For each ink of the source the plane it is read from, or -1 for none. If C, M, Y and K are
  // inks 2, 0, 1 and 3 of six, this becomes 1, 2, 0, 3, -1, -1.
  std::vector<int> places(inks, -1);
  const auto cmyk = par.source->GetCmykInks();
  for (int ink = 0; ink < kInks; ++ink) places[cmyk[ink]] = ink;
  const auto planes = PlanesOf(in, kInks);
  const auto printed = PlanesOf(out, printedInks);
  const LinkPixels pixels{.in = planes, .inStep = inStep, .out = printed, .outStep = outStep, .count = count};
  const PartConverter part(std::move(whole), std::move(places), par.encoding.inNoInk);
  return AreUsable(pixels) && ConvertPixels(part, pixels) == 0 ? 0 : 1;
}

// ---- single colours ----

std::shared_ptr<const LinkPipeline> TProcLink::GetPipeline() {
  // The pipeline counts only once it has begun; if that fails, the caller gets null.
  auto pipeline = GetPipelineForKnown();
  return pipeline && pipeline->Begin() ? std::move(pipeline) : nullptr;
}

std::shared_ptr<const LinkPipeline> TProcLink::GetPipelineForKnown() {
  // Takes a pipeline only while its processes are still prepared, else null, so that an outdated
  // one is replaced below.
  const auto get = [](const TProcLink& link) {
    auto pipeline = link.CopyOf(link.pipeline_);
    return pipeline && IsReady(*pipeline) ? std::move(pipeline) : nullptr;
  };
  if (auto made = get(*this)) return made;
  const auto loading = GetLibrary()->LockLoading();
  // Looks again, since another thread may have made it while this one waited for the lock.
  if (auto made = get(*this)) return made;
  // The base link may be gone by now, and its pipeline is handed on only if it is ready; nothing
  // is made for its sake.
  const auto base = GetProcLinkPar().baseLink.lock();
  auto made = LinkPipeline::MakeForKnown(GetProcLinkPar(), base ? get(*base) : nullptr);
  const std::scoped_lock lock(madeMutex_);
  return pipeline_ = std::move(made);
}

// Single colours go past the tables, unless the link has a ucpl or is user defined: then they have
// to come from the tables as images do.
bool TProcLink::TakesExactWay(Use use) const {
  return use == Use::singleColours && GetProcLinkPar().ucpl == 0 && !GetProcLinkPar().isUserDefined;
}

LinkSample TProcLink::MakeSample() {
  if (TakesExactWay(Use::singleColours)) {
    const auto pipeline = GetPipeline();
    if (!pipeline) return {};
    // Holds the pipeline as well as the sample, so that the pipeline lives as long as the function
    // returned.
    return [pipeline, sample = pipeline->MakeSample(LinkPipeline::For::singleColours)](auto... colour) {
      return sample(colour...);
    };
  }
  const auto tables = GetConverter();
  if (!tables) return {};
  // Goes through bytes as an image of one pixel, so results are as coarse as the encoding. The
  // settings are copied, and later changes to the link do not reach a sample already made.
  return [tables, par = GetProcLinkPar()](std::span<const double> source, std::span<double> destination,
                                          double*) {
    const auto& [inNoInk, inSolid, outNoInk, outSolid] = par.encoding;
    std::vector<std::uint8_t> in(source.size()), out(destination.size());
    par.source->DeviceToBytes(source, inNoInk, inSolid, in);
    const int result = tables->Convert({.in = PlanesOf<const std::uint8_t>(in.data(), std::ssize(in)),
                                        .inStep = 1,
                                        .out = PlanesOf(out.data(), std::ssize(out)),
                                        .outStep = 1,
                                        .count = 1});
    par.destination->BytesToDevice(out, outNoInk, outSolid, destination);
    return result;
  };
}

int TProcLink::CalculateSamples(std::span<const double> source, std::span<double> destination) {
  const LinkSample sample = MakeSample();
  return sample ? sample(source, destination, nullptr) : -1;
}

int TProcLink::ConvertHostValues(const double* in, std::ptrdiff_t inStep, double* out, std::ptrdiff_t outStep,
                                 std::size_t count) {
  const TProcLinkPar& par = GetProcLinkPar();
  // Checked before anything is written. A colour that fails later ends the call with its result,
  // and those before it stay written.
  if (!HasRoomForInks(par.source->GetNrInks(), inStep, count) ||
      !HasRoomForInks(par.destination->GetNrInks(), outStep, count))
    return -1;
  const LinkSample sample = MakeSample();
  if (!sample) return -1;
  const HostValues ofSource(*par.source, par.encoding.inNoInk, par.encoding.inSolid),
      ofDestination(*par.destination, par.encoding.outNoInk, par.encoding.outSolid);
  std::vector<double> device(par.source->GetNrInks()), printed(par.destination->GetNrInks());
  for (std::size_t i = 0; i < count; ++i) {
    const auto at = static_cast<std::ptrdiff_t>(i);
    ofSource.ToDevice({in + at * inStep, device.size()}, device);
    if (const int result = sample(device, printed, nullptr); result != 0) return result;
    ofDestination.FromDevice(printed, {out + at * outStep, printed.size()});
  }
  return 0;
}

// ---- tables ----

namespace {

// The innermost listener of this thread. Each one remembers the one before and puts it back at its
// end, so they have to end in the reverse order of their beginning.
thread_local const TProcLink::Listening* listening = nullptr;

}  // namespace

TProcLink::Listening::Listening(const TProcLink& link, Progress progress)
    : link_(link), progress_(std::move(progress)), before_(std::exchange(listening, this)) {}

TProcLink::Listening::~Listening() { listening = before_; }

TProcLink::Progress TProcLink::GetProgress() const {
  // Progress goes to the link that is listened to; another link that makes tables on the same
  // thread meanwhile gets none.
  return listening && &listening->link_ == this ? listening->progress_ : nullptr;
}

std::shared_ptr<const LinkConverter> TProcLink::GetTables() const {
  const std::scoped_lock lock(madeMutex_);
  return tables_;
}

std::shared_ptr<const LinkConverter> TProcLink::GetConverter(Use use) {
  if (TakesExactWay(use)) return MakeSampleConverter();
  auto tables = MakeTables(Tables::storedOrNew);
  // Tables that cannot be prepared count as none.
  return tables && tables->Prepare() ? tables : nullptr;
}

// The order is tables in memory, the file, then kept or computed ones. With Tables::anew the first
// two are passed over and the tables are computed, while the old ones stay in use until SetTables.
std::shared_ptr<const LinkConverter> TProcLink::MakeTables(Tables wanted) {
  const auto find = [&] { return wanted == Tables::storedOrNew ? GetTables() : nullptr; };
  if (auto tables = find()) return tables;
  const auto loading = GetLibrary()->LockLoading();
  // A second look under the lock, in case another thread has made them in the meantime. The same
  // thread can hold the lock already, as when Recalculate calls.
  auto tables = find();
  if (tables) return tables;
  if (IsPermanent() && IsOfFormerDevice()) {
    error_mess_fl("qorp_init_conv : Process Link Type no longer supported for Process Link " +
                  Ostrel::ToUTF8String(GetFilePath()));
    return nullptr;
  }
  // An outdated file is not read, so the tables fall to the computing below.
  const bool hasFile = wanted == Tables::storedOrNew && (IsPermanent() || HoldsFile()),
             isOutdated = hasFile && AreSourcesChanged();
  if (hasFile && !isOutdated) tables = ReadFile();
  const bool isOfFile = tables != nullptr;
  if (tables && GrowsWithImages())
    if (const auto kept = FindKeptTables(GetProcLinkPar(), GetSettingsText())) tables->GoOnWith(*kept);
  // Kept tables are asked for where there is no file, or where tables grow with images. For a link
  // with an outdated file and whole tables they are computed at once.
  if (!tables && CanComputeTables())
    tables =
        wanted == Tables::storedOrNew && (!hasFile || GrowsWithImages()) ? TakeKeptTables() : ComputeTables();
  if (!tables) return nullptr;
  // Tables from a file keep the engine told with it; new ones get the present engine.
  if (!isOfFile) Assign([this] { stored_.engine = KeptTables::GetEngine(); });
  SetTables(tables);
  // Whole tables to many inks take seconds, while other jobs wait to begin: those who save the link make
  // them. A file of another kind has to go at once.
  const bool canWait = GrowsWithImages() && IsListed() && registration_->GetFileType() == GetFileType();
  if (isOutdated && !canWait) Store();
  const auto links = GetLibrary()->GetProcLinkFac();
  // A listed link without digests of its sources gets them only after its tables have proved to
  // print like its processes. Otherwise a file made from other colours would pass for current.
  if (links && IsPermanent() && stored_.sources.empty() && SuitProcesses(*tables)) links->StoreSources(*this);
  return tables;
}

std::shared_ptr<const LinkConverter> TProcLink::TakeKeptTables() {
  const auto find = [this] {
    return CanKeepTables() ? FindKeptTables(GetProcLinkPar(), GetSettingsText()) : std::nullopt;
  };
  if (GrowsWithImages()) {
    // This loads the processes, which then tell their contents without being read once more.
    auto tables = ComputeTables();
    if (const auto kept = tables ? find() : std::nullopt) tables->GoOnWith(*kept);
    return tables;
  }
  // Whole tables: those kept are read if possible. If the bytes are missing or unreadable, the
  // tables are computed and saved in the same place.
  const auto kept = find();
  if (!kept) return ComputeTables();
  if (auto bytes = kept->Read()) {
    std::istringstream in(*std::move(bytes));
    if (auto tables = ReadTables(in)) {
      kept->Use();
      return tables;
    }
  }
  auto tables = ComputeTables();
  std::ostringstream bytes;
  if (tables && WriteTables(bytes, *tables, StreamFor::Tables)) kept->Save(std::move(bytes).str());
  return tables;
}

void TProcLink::Keep() const {
  if (const auto tables = GetTables()) tables->Keep();
}

// Tells whether tables fit the processes by printing 64 colours both ways and comparing the bytes.
// The mean difference has to stay below 0.03 * 255 = 7.65. Without a way to compute, or when
// either way fails, the answer is no.
bool TProcLink::SuitProcesses(const LinkConverter& tables) {
  constexpr int kColours = 64, kLevels = 5;
  constexpr double kAlike = 0.03 * 255;  // versions of the engine differ, functions of hosts much more
  const TProcLinkPar& par = GetProcLinkPar();
  const auto exact = CanComputeTables() ? MakeSampleConverter() : nullptr;
  if (!exact) return false;
  const int inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  std::vector<std::uint8_t> colours;
  for (int i = 0; i < kColours * inks; ++i) {
    // Spreads five levels over the inks without a random source, so that the answer is the same
    // every time. With four inks, i = 5 gives (8 + 1) % 5 = 4, which is solid; level 3 between 0
    // and 255 is byte 191.
    const int level = (i * i / 3 + i / inks) % kLevels;
    colours.push_back(
        ToByte(par.encoding.inNoInk + level * (par.encoding.inSolid - par.encoding.inNoInk) / (kLevels - 1)));
  }
  const auto print = [&](const LinkConverter& converter) {
    std::vector<std::uint8_t> printed(std::size_t{kColours} * printedInks);
    const auto in = PlanesOf(std::as_const(colours).data(), inks);
    const auto out = PlanesOf(printed.data(), printedInks);
    if (!converter.Prepare() ||
        converter.Convert(
            {.in = in, .inStep = inks, .out = out, .outStep = printedInks, .count = kColours}) != 0)
      printed.clear();
    return printed;
  };
  const auto ofTables = print(tables), ofProcesses = print(*exact);
  if (ofTables.empty() || ofProcesses.empty()) return false;
  const double difference = std::transform_reduce(ofTables.begin(), ofTables.end(), ofProcesses.begin(), 0.0,
                                                  std::plus(), [](int a, int b) { return std::abs(a - b); });
  return difference / static_cast<double>(ofTables.size()) < kAlike;
}

std::string TProcLink::TellChangedSources() const {
  return "The device link " + GetFileName() + " has the colours of a function. Its processes have " +
         (GetProcLinkPar().inksOfFunction.empty() ? "changed since" : "other inks by now") +
         ": make it again.";
}

bool TProcLink::AreSourcesChanged() {
  // Without digests nothing can be said, and the file counts as current.
  if (stored_.sources.empty() || stored_.sources == DigestOfSources(GetProcLinkPar())) return false;
  // Nothing could replace the tables, so the user is told and the file stays in use.
  if (!CanComputeTables()) {
    error_mess_fl(TellChangedSources());
    return false;
  }
  // One that reads the file for other bytes has it renewed first.
  const auto links = IsListed() ? nullptr : GetLibrary()->GetProcLinkFac();
  // The listed link of the same name makes its tables first, which may renew the file. If its
  // digests then differ from those here, they are taken over and compared once more; in the other
  // cases the file counts as changed.
  const auto listed = links ? links->FindProcLink(GetProduct(), GetFileName()) : nullptr;
  if (!listed || listed.get() == this || listed->MakeAcceleration() != 0 || listed->GetStored() == stored_)
    return true;
  Assign([this, stored = listed->GetStored()] { stored_ = stored; });
  return stored_.sources != DigestOfSources(GetProcLinkPar());
}

int TProcLink::Store() {
  auto loading = GetLibrary()->LockLoading();
  if (!IsListed()) return 0;
  // The address serves as a mark of the version: Put never changes settings in place and keeps the
  // former ones, so the same address means the same settings.
  const TProcLinkPar* const par = &GetProcLinkPar();
  // Making the bytes can take long, so other work may load meanwhile. That is why the list and the
  // settings are both checked again afterwards.
  loading.unlock();
  const auto tables = GetTableBytes();
  loading.lock();
  if (!IsListed()) return 0;
  if (&GetProcLinkPar() != par) {
    // Somebody has made it anew meanwhile, from other processes. Who makes their tables may need the lock.
    loading.unlock();
    return Store();
  }
  // A copy in the write area hides what is only read. With other inks it can be a link of another kind.
  if (registration_->IsReadOnly() || registration_->GetFileType() != GetFileType())
    return GetLibrary()->GetProcLinkFac()->SaveProcLinkInDB(shared_from_this());
  const fs::path file = GetFilePath();
  if (file.empty()) return 0;
  // The entry is written from within WriteFile, which sees to the order of file and list.
  return tables ? WriteFile(file, *tables, [this] { return registration_->Put(*this); }) : -1;
}

void TProcLink::SetTables(std::shared_ptr<const LinkConverter> tables) {
  // Whoever is converting holds the former tables by a pointer of their own and ends with them.
  const std::scoped_lock lock(madeMutex_);
  tables_ = std::move(tables);
}

std::shared_ptr<const LinkPipeline> TProcLink::FindPressOf(const md_tetrab& table) {
  if (stored_.sources.empty() || !GrowsWithImages()) return nullptr;
  const TableLayout layout = GetTableLayout(GetProcLinkPar());
  // The number of points is compared first, so that no processes are loaded for a table that
  // cannot match. Null means that the table cannot go on with this pipeline.
  auto pipeline = table.points == layout.points ? GetPipeline() : nullptr;
  return pipeline && AreSampled(table, layout, pipeline) ? pipeline : nullptr;
}

// The way of a link without tables of its own; kinds with tables override this.
std::shared_ptr<const LinkConverter> TProcLink::ComputeTables() { return MakeSampleConverter(); }

std::shared_ptr<const LinkConverter> TProcLink::MakeSampleConverter() {
  auto pipeline = GetPipeline();
  return pipeline ? std::make_shared<SampleConverter>(GetProcLinkPar(), std::move(pipeline)) : nullptr;
}

// 0 for success, -1 if there are no tables, -2 if memory ran out.
int TProcLink::MakeAcceleration(Tables tables) {
  try {
    return MakeTables(tables) ? 0 : -1;
  } catch (const std::bad_alloc&) {
    return -2;
  }
}

void TProcLink::UnloadAcceleration() {
  // Such tables have no file from which they could be read again, so they stay.
  if (GetProcLinkPar().isUserDefined && !IsPermanent() && !HoldsFile()) return;
  const std::scoped_lock lock(madeMutex_);
  tables_.reset();
  // They hold the processes, which hosts unload, too.
  pipeline_.reset();
}

int TProcLink::Recalculate() {
  if (GetProcLinkPar().isUserDefined) return -1;
  {
    const auto loading = GetLibrary()->LockLoading();
    const auto processes = GetLibrary()->GetProcFac();
    // Processes from the database are looked up again by name, as they may have been replaced
    // there; one that is no longer found stays as it is. The reference to the old one outlasts
    // Put, which keeps former settings.
    for (const auto proc : {&TProcLinkPar::source, &TProcLinkPar::destination})
      if (const auto& old = GetProcLinkPar().*proc; processes && old->IsDatabaseProc())
        if (auto now = processes->FindProc(old->GetName())) Put(proc, std::move(now));
    // The pipeline was made from the former processes and would still be taken if they are ready.
    ForgetPipeline();
    // Meanwhile others convert with the old tables.
    if (MakeAcceleration(Tables::anew) != 0) {
      // The old tables no longer belong to the processes, so none are left.
      SetTables(nullptr);
      return -1;
    }
  }
  // Whole tables to many inks take half a minute, in which other jobs begin.
  return Store();
}

void TProcLink::ForgetPipeline() {
  const std::scoped_lock lock(madeMutex_);
  pipeline_.reset();
  contentHash_.clear();
}

void TProcLink::ForgetContentHash() {
  const std::scoped_lock lock(madeMutex_);
  contentHash_.clear();
}

// ---- its file ----

std::string_view TProcLink::GetFileExtension(ProcLink::FileType type) {
  // The place in the list is the number of the file type, so both orders have to agree. Other
  // numbers give an empty text.
  constexpr std::array<std::string_view, 4> kExtensions{"", "pl", "mcdl", "udl"};
  const auto number = static_cast<std::size_t>(type);
  return number < kExtensions.size() ? kExtensions[number] : "";
}

bool TProcLink::IsOfFormerDevice() const {
  constexpr std::array<std::string_view, 3> kProducts{"zel7100", "zel7120", "zel7150"};
  const TProcLinkPar& par = GetProcLinkPar();
  return GetFileType() == ProcLink::FileType::Table && par.source->GetNrInks() >= 4 &&
         std::ranges::any_of(kProducts, [&](std::string_view name) { return EqualsCi(name, par.product); });
}

void TProcLink::SetStored(Digests digests) {
  const std::scoped_lock lock(madeMutex_);
  stored_ = std::move(digests);
}

void TProcLink::SetRegistration(std::shared_ptr<TProcLinkRegAndBuild> registration) {
  Assign([&] {
    // The swap leaves the former registration in the parameter, which is destroyed after the locks
    // are released.
    registration_.swap(registration);
    fileName_ = GetProcLinkPar().name;
    // Once registered, the link has its file on disk and needs no copy in memory.
    if (registration_) heldFile_.reset();
  });
}

// Under another name there is another link.
bool TProcLink::IsListed() const { return IsPermanent() && EqualsCi(GetFileName(), GetProcLinkPar().name); }

int TProcLink::WriteEntry() {
  const auto loading = GetLibrary()->LockLoading();
  return IsListed() ? registration_->Put(*this) : 0;
}

// Searches by the name of the file, not by the name in the settings, so a renamed link still finds
// the file it came from. Empty if it is not registered or nothing is found.
fs::path TProcLink::GetFilePath() const {
  if (!IsPermanent()) return {};
  const FoundFile found =
      GetLibrary()->SearchFile(GetProcLinkPar().product, GetFileName(), GetFileExtension(GetFileType()),
                               FileName::encoded, ReportMissing::no);
  return found.status == 0 ? found.path : fs::path();
}

std::int64_t TProcLink::GetFileTime() const {
  const auto state = GetFileState(GetFilePath());
  return state ? state->seconds : -1;
}

int TProcLink::WriteFile(const fs::path& path, std::string_view tables, const std::function<int()>& list) {
  const auto loading = GetLibrary()->LockLoading();
  // The digest covers the tables alone. It is written behind them after a mark, and ReadContent
  // takes it off before it compares.
  Digests digests{MD5String(tables), DigestOfSources(GetProcLinkPar()), stored_.engine};
  AtomicFile file(path);
  file.Stream() << tables << kDigestMark << digests.file;
  if (!file.Flush()) return -1;
  // A swap undoes itself: the first call puts in the new digests, so that the entry is written
  // with them, and a second one after a failure brings back the former.
  const auto exchangeDigests = [&] { std::swap(stored_, digests); };
  Assign(exchangeDigests);
  // Even when the program is killed in between, what is listed has a file.
  const bool isNew = !GetFileState(path);
  // A new file is put in place before it is listed, while for an existing one the entry comes
  // first. If listing a new file fails, the file is removed again.
  if (isNew ? file.Commit() && list() == 0 : list() == 0 && file.Commit()) return 0;
  if (isNew) TLibrary::RemoveFile(path);
  Assign(exchangeDigests);
  return -1;
}

std::shared_ptr<const LinkConverter> TProcLink::ReadFile() {
  // A file held in memory goes before one on disk, and damage to it is not reported.
  if (HoldsFile()) return ReadContent(*heldFile_).second;
  const fs::path file = GetFilePath();
  auto bytes = file.empty() ? std::nullopt : ::ReadFile(file);
  if (!bytes) return nullptr;
  auto [content, tables] = ReadContent(*std::move(bytes));
  if (content == Content::damaged)
    error_mess_fl("The device link file " + Ostrel::ToUTF8String(file) + " is damaged");
  return std::move(tables);
}

std::pair<TProcLink::Content, std::shared_ptr<const LinkConverter>> TProcLink::ReadContent(std::string file) {
  // Files of older programs end without it.
  const auto told = TakeDigest(file);
  // Has to come after TakeDigest, which cuts the digest off the end.
  const std::string digest = MD5String(file);
  if (told && *told != digest) return {Content::damaged, nullptr};
  const bool isForInks = GetProcLinkPar().inksOfFunction.empty();
  // A sound file whose digest is not the stored one belongs to another link, and so does any file
  // if the link has the inks of a function. Neither is reported as damaged.
  if (!isForInks || (!stored_.file.empty() && digest != stored_.file)) return {Content::ofOtherLink, nullptr};
  std::istringstream in(std::move(file));
  auto tables = ReadTables(in);
  return {tables ? Content::sound : Content::damaged, std::move(tables)};
}

// False means that the content cannot be read. True does not promise that it was taken.
bool TProcLink::TakeFile(std::string file) {
  const auto loading = GetLibrary()->LockLoading();
  auto tables = ReadContent(file).second;
  if (!tables) return false;
  const bool isPresent =
      stored_.sources.empty() ? SuitProcesses(*tables) : stored_.sources == DigestOfSources(GetProcLinkPar());
  // Tables that do not fit the present processes are dropped if new ones can be computed. If not,
  // they are the best there is and are taken.
  if (!isPresent && CanComputeTables()) return true;
  SetTables(std::move(tables));
  // Kept in memory, so that the tables can be unloaded and read again without a file on disk.
  Assign([&] { heldFile_ = std::make_shared<const std::string>(std::move(file)); });
  return true;
}

std::shared_ptr<TProcLink> TProcLink::Copy(std::string_view name) {
  auto tables = GetTableBytes();
  TProcLinkPar par = GetProcLinkPar();
  par.name = name;
  auto copy = MakeLinkOfKind(std::move(par));
  // Set before TakeFile, which then finds the sources unchanged. The digest of the file stays
  // empty, so that ReadContent does not compare it.
  copy->SetStored({.sources = DigestOfSources(GetProcLinkPar()), .engine = GetStored().engine});
  return tables && copy->TakeFile(*std::move(tables)) ? copy : nullptr;
}

bool TProcLink::IsOfThisEngine() const {
  const std::scoped_lock lock(madeMutex_);
  // A link that has no tables, registration or file yet counts as current, since its tables will
  // come from this engine.
  const bool hasTables = tables_ || registration_ || heldFile_;
  return !hasTables || stored_.engine == KeptTables::GetEngine();
}

void TProcLink::ShareFile(const TProcLink& other) {
  // The registration goes first, because setting it can drop the held file, which is then taken
  // from the other link.
  SetRegistration(other.GetRegistration());
  SetStored(other.GetStored());
  Assign([this, held = other.CopyOf(other.heldFile_)] { heldFile_ = held; });
}

// ---- changing it ----

void TProcLink::SetName(std::string_view name) { Put(&TProcLinkPar::name, std::string(name)); }

void TProcLink::SetUCPL(int ucpl) { Put(&TProcLinkPar::ucpl, ucpl); }

int TProcLink::CountHandlesOf(const TProc& process) const {
  const std::scoped_lock lock(madeMutex_);
  int handles = 0;
  // Former settings count too, as they still hold their processes. One process as both source and
  // destination counts twice.
  for (const TProcLinkPar& par : pars_)
    handles += (par.source.get() == &process) + (par.destination.get() == &process);
  return handles;
}

bool TProcLink::ReplaceProcesses(std::shared_ptr<TProc> source, std::shared_ptr<TProc> destination) {
  const auto areEqual = [](TProc& a, TProc& b) {
    bool failed = false, otherFailed = false;
    // Both flags are set by the calls on the left before they are read; a content that cannot be
    // hashed equals nothing.
    return EqualsCi(a.GetContentHash(failed), b.GetContentHash(otherFailed)) && !failed && !otherFailed;
  };
  if (!source || !destination || !areEqual(*source, *GetProcLinkPar().source) ||
      !areEqual(*destination, *GetProcLinkPar().destination))
    return false;
  // With equal contents the colours stay the same, so the tables remain valid and only the objects
  // are exchanged.
  Put(&TProcLinkPar::source, std::move(source));
  Put(&TProcLinkPar::destination, std::move(destination));
  return true;
}
