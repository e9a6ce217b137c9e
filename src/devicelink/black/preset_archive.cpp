/*
 * Writes a black generation preset to an archive and reads it back, with extra blocks after the
 * preset file. Export begins the archive's description with a fixed text, by which import
 * recognises it. Failures are logged and reach the caller as false or as a null preset.
 */
#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"

namespace {

// Import compares this prefix, so after a change it would refuse archives exported before.
constexpr std::string_view kArchive = "Blackgenerationpreset v1.0";

}  // namespace

bool TGcrBlackGenerationVeltraPresetFac::Export(std::string_view name, const fs::path& archive,
                                                const ExtraBlocks& blocks) const {
  const auto fail = [](const std::string& why) {
    dbg("API - Error in TQor_BlackGenerationPresetExport: " + why);
    return false;
  };
  const FoundFile file = GetLibrary()->SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no);
  if (file.status != 0) return fail("error in TQorIL_TQor_SearchFile()");
  FilePacker packer(archive, FilePacker::write, std::string(kArchive) + ": " + std::string(name) + ".json");
  if (packer.AddFile(file.path, TQor_EncodeIllegalCharacters(name) + ".json") == FilePacker::done)
    WriteExtraBlocks(packer, blocks);
  // Close runs only when no error came before, and its own failure makes the export fail too.
  const bool isWritten = packer.GetError() == FilePacker::done && packer.Close() == FilePacker::done;
  return isWritten || fail(packer.GetErrorText());
}

TGcrBlackGenerationVeltraPresetFac::Preset TGcrBlackGenerationVeltraPresetFac::Import(
    const fs::path& archive, ExtraBlocks& blocks) const {
  const auto fail = [](const std::string& why) {
    dbg("API - Error in TQor_BlackGenerationPresetImport: " + why);
    return nullptr;
  };
  FilePacker packer(archive, FilePacker::read);
  if (packer.GetError() != FilePacker::done) return fail(packer.GetErrorText());
  if (!packer.GetDescription().starts_with(kArchive))
    return fail("archive is not an black generation preset.");
  PackedFile file;
  if (packer.UnpackFileAsBuffer(file) != FilePacker::done) return fail(packer.GetErrorText());
  auto preset = std::make_shared<TGcrBlackGenerationVeltraPreset>(GetLibrary());
  if (preset->LoadText(file.bytes) != 0) return fail("error opening imported black generation preset");
  // The blocks come after the preset file, in the order of Export. When they can't be read, the
  // preset already loaded is dropped.
  if (!ReadExtraBlocks(packer, blocks)) return fail(packer.GetErrorText());
  return preset;
}
