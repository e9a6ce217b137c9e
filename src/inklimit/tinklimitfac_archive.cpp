/*
 * Packs a stored ink limitation with blocks of the host into an archive, and unpacks one without
 * storing it. The description of the archive marks its kind, and the file comes before the blocks
 * in both directions, so the two methods have to change together.
 */
#include <sstream>

#include "inklimit/inklimit_file.h"
#include "inklimit/inklimit_log.h"
#include "inklimit/tinklimitfac.h"
#include "platform/text/names.h"

namespace {

// Export puts this in front of the description, as in "Inklimit v1.0: Matte.inklimit", and Import
// accepts what starts with it.
constexpr std::string_view kArchive = "Inklimit v1.0";

}  // namespace

bool TInkLimitFac::Export(std::string_view name, const fs::path& archive, const ExtraBlocks& blocks) const {
  const auto file = FindFile(name, ReportMissing::yes);
  if (!file) return false;
  FilePacker packer(archive, FilePacker::write,
                    std::string(kArchive) + ": " + std::string(name) + ".inklimit");
  if (packer.AddFile(file->path, TQor_EncodeIllegalCharacters(name) + ".inklimit") == FilePacker::done)
    WriteExtraBlocks(packer, blocks);
  // Errors of the blocks show up here, through the state of the packer. Success also needs Close
  // to succeed.
  if (packer.GetError() == FilePacker::done && packer.Close() == FilePacker::done) return true;
  ILLogError("API - Error in TQorIL_InkLimitExport: %s", packer.GetErrorText());
  return false;
}

TInkLimitFac::Imported TInkLimitFac::Import(const fs::path& archive) const {
  const auto fail = [](std::string_view why) {
    ILLogError("API - Error in TQorIL_InkLimitImport: %s", why);
    return Imported();
  };
  FilePacker packer(archive, FilePacker::read);
  if (packer.GetError() != FilePacker::done) return fail(packer.GetErrorText());
  if (!packer.GetDescription().starts_with(kArchive)) return fail("archive is not an ink limitation.");
  PackedFile file;
  if (packer.UnpackFileAsBuffer(file) != FilePacker::done) return fail(packer.GetErrorText());
  std::istringstream in(file.bytes);
  // Tested before parsing, so that an unsupported version can be told from a damaged file.
  if (!HasKnownInkLimitVersion(in)) {
    // Called for its log entry; the empty result it returns is dropped.
    fail("unsupported version");
    return {.isLaterVersion = true};
  }
  const auto content = ReadInkLimitFile(file.bytes);
  Imported imported{.inkLimit = content ? TInkLimit::Make(GetLibrary(), *content, file.name) : nullptr};
  if (!imported.inkLimit) return fail("error opening imported ink limitation");
  // Blocks that can't be read make the whole import fail, even though the ink limitation itself
  // was opened.
  if (!ReadExtraBlocks(packer, imported.blocks)) return fail(packer.GetErrorText());
  return imported;
}
