/*
 * Moves device links between a library and archives. On the way out, PackLink collects tables,
 * settings, side files and refinement in a PackedLink, and WritePackedLink puts them into an
 * archive. On the way in, ReadPackedLink sorts the files back by their extensions, and Unpack
 * makes a link of them and hands it to a function of its caller, which stores or lists it. A
 * refinement that has to be stored before that goes away again when the link fails. Reasons for a
 * failure travel as text in `error`.
 */
#include "devicelink/link_archive.h"

#include <algorithm>
#include <array>
#include <functional>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_sources.h"
#include "devicelink/tproc_link_entry.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "devicelink/tproc_link_registration.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/resourcedb/cache_file.h"
#include "platform/text/digests.h"
#include "platform/text/names.h"
#include "platform/text/reasons.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"

using ProcLink::FileType;

namespace {

constexpr std::array kTypes{FileType::Table, FileType::MultiChannel, FileType::Unified};
constexpr std::string_view kRefinementItem = "devicelink refinement file", kProduct = ": Product=";

constexpr std::string_view kDamaged = "The device link in the archive is damaged";

// What every function here answers when it fails.
struct Failure {
  // Turns into false or into an empty optional, so that `return Fail(...)` serves functions of
  // both kinds.
  operator bool() const { return false; }
  template <class T>
  operator std::optional<T>() const {
    return std::nullopt;
  }
};
Failure Fail(std::string& error, std::string text) {
  error = std::move(text);
  return {};
}
Failure Fail(std::string& error, const FilePacker& packer) {
  packer.GetError(&error);
  return {};
}

// Stores the refinement of a link, and takes it back unless the link is stored, too.
class NewRefinement {
 public:
  // Under that name, or under another one when the library has something else there.
  NewRefinement(std::shared_ptr<TProcLinkRefinementFactory> stored, const TProcLinkRefinement& refinement,
                const std::string& name)
      : stored_(std::move(stored)), name_(name) {
    // Tries "Soft", "Soft 2", "Soft 3" and so on until a name is free. An entry with the same text
    // is shared instead, and isNew_ stays false, so that the destructor leaves it alone. One that
    // can't be loaded counts as different.
    for (int number = 2; !stored_->Find(name_).empty(); ++number) {
      const auto known = stored_->Load(name_);
      if (known && known->ToText() == refinement.ToText()) return;
      name_ = name + " " + std::to_string(number);
    }
    isNew_ = stored_->Save(refinement, name_) == 0;
  }
  // Runs on whatever way Unpack is left, so a failure there needs no cleaning up of its own. Keep
  // must come before the end of a success.
  ~NewRefinement() {
    if (isNew_) stored_->Remove(name_);
  }
  NewRefinement(const NewRefinement&) = delete;

  const std::string& GetName() const { return name_; }
  void Keep() { isNew_ = false; }

 private:
  const std::shared_ptr<TProcLinkRefinementFactory> stored_;
  std::string name_;
  bool isNew_ = false;
};

}  // namespace

// ---- between a link and its packed form ----

bool IsForLinks(const TLibrary& library, std::string_view product) {
  // A folder belongs to others when it exists without one of the three registries of device links.
  // One that doesn't exist yet is free to become a product.
  const auto isForOthers = [&](std::string_view area) {
    const fs::path folder = library.GetPath(product, {}, {}, area);
    return IsDirectory(folder) && std::ranges::none_of(kTypes, [&](FileType type) {
             return IsExistingNonDirectory(folder /
                                           std::string(TProcLinkRegAndBuild::GetResourceFileName(type)));
           });
  };
  // The plain name comes first, as the product can stem from an archive and paths are made of it
  // right after.
  return IsPlainName(product) && !isForOthers("w") && !isForOthers("r");
}

std::optional<PackedLink> PackLink(TProcLink& link, std::string& error) {
  if (!link.CanBeSaved()) return Fail(error, "This type of device link can't be saved");
  const TLibrary& library = *link.GetLibrary();
  // With the inks that its press has by now, it may be of another kind than its file: then it gets a new one.
  auto tables = link.IsPermanent() || link.HoldsFile() ? link.GetTableBytes() : std::nullopt;
  const fs::path file = link.GetFilePath();
  // Tables are missing for two reasons, which get different messages: here the link has no file at
  // all; below there is one that gives no bytes.
  if (file.empty() && !link.HoldsFile())
    return Fail(error, "file " +
                           Ostrel::ToUTF8String(library.GetPath(
                               link.GetProduct(), link.GetName(),
                               TProcLink::GetFileExtension(link.GetFileType()), "w", FileName::encoded)) +
                           " not found");
  if (!tables) return Fail(error, "Cannot read file " + Ostrel::ToUTF8String(file));

  PackedLink packed{.product = link.GetProduct(), .type = link.GetFileType()};
  packed.settings = {TQor_EncodeIllegalCharacters(link.GetName()), GetLinkItems(link)};
  // Unpack compares this digest to tell damaged tables from whole ones that don't fit the inks of
  // the library. The digest of the sources serves TellOtherSources.
  packed.settings.Set("digest", MD5String(*tables));
  packed.settings.Set("sources", DigestOfSources(link.GetProcLinkPar()));
  packed.tables = *std::move(tables);
  // Side files are optional: one that can't be read is left out, and packing goes on.
  for (const std::string_view extension : TProcLink::kSideFiles)
    if (auto bytes = ReadFile(fs::path(file).replace_extension(std::string(extension))))
      packed.sideFiles.push_back({std::string(extension), *std::move(bytes)});
  const auto refinements = library.GetProcLinkRefinementFactory();
  if (const auto refinement = refinements->Load(link.GetProcLinkPar().refinement))
    packed.refinement = refinement->ToText();
  return packed;
}

namespace {

// Names what a link from elsewhere was made from, when the library has something else under one of the names.
// Older archives don't tell.
std::string TellOtherSources(const TProcLink& link, const PackedLink& packed) {
  // These are the processes as the library of the new link knows them, so the digest made of them
  // here differs from the one in the archive when their content does, even under equal names.
  const TProcLinkPar& par = link.GetProcLinkPar();
  const std::string* const sources = packed.settings.Find("sources");
  if (!sources || *sources == DigestOfSources(par)) return {};
  std::string names = par.source->GetName() + ", " + par.destination->GetName();
  for (const std::string& name : {std::string(par.gcr->GetName()), std::string(par.illuminant->GetName())})
    if (!name.empty()) names += ", " + name;
  return "The device link prints for what the library has, which differs in one of these: " + names;
}

// What is needed to make the link; `finish` then stores it or not, and a link that fails leaves nothing.
bool Unpack(const TLibrary& library, const PackedLink& packed, std::string_view name, std::string& error,
            const std::function<bool(const std::shared_ptr<TProcLink>&)>& finish) {
  const struct {
    const char *item, *isMissing, *isUnknown;
  } roles[] = {{"src_process", "Source process is not defined", "The source process "},
               {"dst_process", "Destination process is not defined", "The destination process "}};
  for (const auto& [item, isMissing, isUnknown] : roles) {
    // An item that is absent and one that is empty give the same message. Later steps rely on both
    // processes being named and known.
    const std::string* const encoded = packed.settings.Find(item);
    const std::string process = encoded ? TQor_DecodeIllegalCharacters(*encoded) : "";
    if (process.empty()) return Fail(error, isMissing);
    if (!library.GetProcFac()->FindProc(process))
      return Fail(error, isUnknown + process + " is not found in the database.");
  }
  if (!IsForLinks(library, packed.product))
    return Fail(error, "Product " + packed.product + " is not for device links");

  RdbTopic settings = packed.settings;
  settings.name = TQor_EncodeIllegalCharacters(name);
  KeepPreset(library, settings);
  const bool hasRefinement = !packed.refinement.empty();
  const std::string* const named = settings.Find(kRefinementItem);
  const std::string refinementName = named ? TQor_DecodeIllegalCharacters(*named) : "";
  // The first link is made without its refinement, so that tables and names are checked before the
  // library gets anything new.
  if (hasRefinement) settings.Remove(kRefinementItem);  // until the library has it
  const auto make = [&] { return MakeLinkOfItems(library, packed.product, packed.type, settings); };
  // Marks where the list of reasons ends now, so that the error tells just those that making the
  // link has added.
  const std::size_t told = CountReasons();
  auto link = make();
  if (!link) return Fail(error, ReasonsSince(told));
  const bool fits = link->TakeFile(packed.tables);
  const std::string* const digest = packed.settings.Find("digest");
  const bool isWhole = digest && *digest == MD5String(packed.tables);
  // Tables that don't fit, though their digest is right, were made for other inks. Without a
  // digest, or with another one, they count as damaged below. Both items can be read without a
  // test, since the loop above has found them.
  if (!fits && isWhole)
    return Fail(error, "The device link in the archive is for other inks than the library's " +
                           TQor_DecodeIllegalCharacters(*settings.Find("src_process")) + " and " +
                           TQor_DecodeIllegalCharacters(*settings.Find("dst_process")) + " have");
  const auto refinement = TProcLinkRefinement::FromText(packed.refinement);
  // A refinement must be readable and have a name in the settings, or there would be nothing to
  // store it under.
  if (!fits || name.empty() || (hasRefinement && (!refinement || refinementName.empty())))
    return Fail(error, std::string(kDamaged));
  // Declared after the link and thus destroyed before it. From here on each return before Keep
  // takes a newly stored refinement back.
  std::optional<NewRefinement> stored;
  if (hasRefinement) {
    stored.emplace(library.GetProcLinkRefinementFactory(), *refinement, refinementName);
    settings.Set(kRefinementItem, TQor_EncodeIllegalCharacters(stored->GetName()));
    // The settings name the refinement now, perhaps under another name than in the archive, so a
    // second link is made of them. It is a new object and has to take the tables again.
    link = make();
  }
  // An empty digest of the refinement means that the link has not got it, for instance because it
  // could not be saved under its name.
  const bool isComplete =
      link &&
      (!hasRefinement || (link->TakeFile(packed.tables) && !link->GetProcLinkPar().refinementDigest.empty()));
  if (!isComplete || !finish(link)) return Fail(error, "Cannot store the device link " + std::string(name));
  if (stored) stored->Keep();
  // Comes last, once `finish` has accepted the link, so that a failure before doesn't touch the
  // presets.
  if (const auto presets = library.GetBlackGenerationPresetFac())
    presets->KeepPresetOf(*link->GetProcLinkPar().gcr);
  return true;
}

}  // namespace

// On success `error` can still hold a text, the notice about other sources. Callers have to go by
// the result and not by whether `error` is empty.
bool UnpackLink(const TLibrary& library, const PackedLink& packed, std::string_view name,
                std::string& error) {
  // Held until the function returns, so that it covers making the link, storing it and writing its
  // side files.
  const auto loading = library.LockLoading();
  std::shared_ptr<TProcLink> link;
  const bool isStored = Unpack(library, packed, name, error, [&](const auto& made) {
    link = made;
    return library.GetProcLinkFac()->SaveProcLinkInDB(made) == 0;
  });
  if (!isStored) return false;
  // Side files lie beside the file of the link, whose path is taken from the link after it is
  // stored.
  for (const auto& [extension, bytes] : packed.sideFiles) {
    const fs::path file = link->GetFilePath().replace_extension(extension);
    if (!SaveFile(file, bytes)) return Fail(error, "Cannot write to file " + Ostrel::ToUTF8String(file));
  }
  error = TellOtherSources(*link, packed);
  return true;
}

std::shared_ptr<TProcLink> UnpackLoosely(const TLibrary& library, const PackedLink& packed,
                                         std::string& error) {
  const auto loading = library.LockLoading();
  std::shared_ptr<TProcLink> link;
  // The result can be ignored: `link` is set in the last step that can fail, and stays null when
  // an earlier one does.
  Unpack(library, packed, TProcLinkFac::MakeUniqueName(), error, [&](const auto& made) {
    library.GetProcLinkFac()->List(link = made);
    return true;
  });
  return link;
}

// ---- its archive ----

// First the entry of the registry, then the files, named after the link. The last dot begins an extension.

bool WritePackedLink(FilePacker& packer, const PackedLink& packed, std::string& error) {
  // For product "Offset" and a link "A" the files are "Offset/" with the name of the registry,
  // then "Offset/A." with an extension for the tables and one for each side file. The refinement
  // has its own name and no folder.
  const std::string folder = packed.product + "/", name = folder + packed.settings.name + ".";
  const std::string_view registry = TProcLinkRegAndBuild::GetResourceFileName(packed.type);
  std::vector<PackedFile> files{
      {folder + std::string(registry), TCacheFile::TopicAsText(packed.settings)},
      {name + std::string(TProcLink::GetFileExtension(packed.type)), packed.tables}};
  for (const auto& [extension, bytes] : packed.sideFiles) files.push_back({name + extension, bytes});
  // The text is parsed for its extension alone and written as it is. The settings must name the
  // refinement whenever there is one.
  if (const auto refinement = TProcLinkRefinement::FromText(packed.refinement))
    files.push_back(
        {*packed.settings.Find(kRefinementItem) + "." + std::string(refinement->GetFileExtension()),
         packed.refinement});
  // Stops at the first file that the packer refuses, whose error is then reported.
  return std::ranges::all_of(files,
                             [&](const PackedFile& file) { return packer.AddFileAsBuffer(file) == 0; }) ||
         Fail(error, packer);
}

std::optional<PackedLink> ReadPackedLink(FilePacker& packer, std::string_view product, std::string& error) {
  PackedLink packed{.product = std::string(product)};
  PackedFile file;
  if (packer.UnpackFileAsBuffer(file) != 0) return Fail(error, packer);
  // The name of the registry tells the type of the link, and the type tells below which extension
  // its tables have. Therefore the registry must be the first file.
  const auto type = std::ranges::find_if(
      kTypes, [&](FileType t) { return file.name.ends_with(TProcLinkRegAndBuild::GetResourceFileName(t)); });
  const auto topics = TopicText::Parse(file.bytes);
  if (type == kTypes.end() || topics.Topics().empty()) return Fail(error, "Source process is not defined");
  packed.type = *type;
  packed.settings = topics.Topics().front();

  int status;
  // Files after the registry may come in any order. A second file of tables or refinement would
  // replace the first, while side files add up.
  while ((status = packer.UnpackFileAsBuffer(file)) == 0) {
    const std::size_t dot = file.name.rfind('.');
    if (dot == file.name.npos) return Fail(error, "Error in filepacker format for file " + file.name + "\n");
    const std::string extension = file.name.substr(dot + 1);
    if (extension == TProcLink::GetFileExtension(packed.type))
      packed.tables = std::move(file.bytes);
    else if (TProcLinkRefinement::IsFileExtension(extension))
      packed.refinement = std::move(file.bytes);
    else if (std::ranges::count(TProcLink::kSideFiles, extension) > 0)
      packed.sideFiles.push_back({extension, std::move(file.bytes)});
    else
      return Fail(error,
                  "Error in filepacker file. Unknown filetype ." + extension + " stored " + file.name + "\n");
  }
  // Two ends are normal: the archive has no more, or something other than a file follows. Any
  // other status is an error of the packer.
  if (status != FilePacker::noneLeft && status != FilePacker::otherItem) return Fail(error, packer);
  packed.settings.Remove("archive digest");  // of older programs
  return packed;
}

int ExportLink(TProcLink& link, const fs::path& archive, std::string_view kind, std::string& error) {
  constexpr std::size_t kLongestDescription = 199;
  error.clear();
  const auto packed = PackLink(link, error);
  if (!packed) return -1;
  // The description reads like "Link: Product=Offset". ImportLink takes the product from there,
  // since PackedLink settings don't hold it.
  FilePacker packer(
      archive, FilePacker::write,
      CutText(std::string(kind) + std::string(kProduct) + packed->product, kLongestDescription));
  // Closing can fail, too, and counts as a failure to write. It is asked only when all files went
  // in.
  const bool isWritten =
      WritePackedLink(packer, *packed, error) && (packer.Close() == 0 || Fail(error, packer));
  return isWritten ? 0 : -1;
}

int ImportLink(const TLibrary& library, const fs::path& archive, std::string_view name, std::string_view kind,
               std::string& error) {
  error.clear();
  FilePacker packer(archive, FilePacker::read);
  const auto import = [&]() -> bool {
    if (packer.GetError() != 0) return Fail(error, packer);
    std::string_view product = packer.GetDescription();
    const std::string beginning = std::string(kind) + std::string(kProduct);
    if (!product.starts_with(beginning)) return Fail(error, "Archive is not " + std::string(kind));
    // What is left after the kind and the word for the product is the name of the product.
    product.remove_prefix(beginning.size());
    const auto packed = ReadPackedLink(packer, product, error);
    const std::size_t told = CountReasons();
    // Asked before anything is unpacked, so that a link which may not be replaced stays untouched.
    // When reading has failed, its own error stays.
    if (packed && library.GetProcLinkFac()->IsKeptByStrategy(packed->product, name))
      return Fail(error, ReasonsSince(told));
    return packed && UnpackLink(library, *packed, name, error);
  };
  return import() ? 0 : -1;
}
