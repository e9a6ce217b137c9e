/*
 * Builds one row for the KeptThings suite, a device link made with a refinement, a black preset
 * and a profile. StoreNeeds saves these three under the names that StoreLink then uses, and Print
 * looks the link up by product and name in the library it is given. The row has no copy, archive
 * or repository, so the suite tries it only in the library where it was stored.
 */
#include "exchange/kept_things.h"
#include "tqor/black_presets.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/inkset.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// Device links under a name, which hosts and strategies go by.

namespace {

using Library = KeptThing::Library;

constexpr const char *kSource = "ISOCoated_v2_eci.icc", *kProfile = "House.icc", *kProduct = "dorvu",
                     *kLink = "House link", *kRefinement = "House red", *kBlack = "House black";

int StoreNeeds(const Library& library) {
  const std::vector<int> corrections(4 * 14, 20);
  const auto refinement = TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMYK, corrections.data());
  const auto preset = TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", 300, 10,
                                                    60, 0, 0, false, false, false);
  // The profile is copied only where it is absent, as the suite may store twice in one library;
  // the refinement and the preset are saved each time. One failure makes the whole result nonzero.
  const bool hasProfile = TQorDB_ProcGetNrs(library, kProfile) > 0;
  return (hasProfile ? 0 : TQorDB_ProcCopy(library, "Uncoated press.icc", kProfile, false)) |
         TQor_ProcLinkRefinementSave(library, refinement, kRefinement) |
         TQor_BlackGenerationVeltraPresetSave(preset, kBlack, nullptr, true, false);
}

int StoreLink(const Library& library) {
  const auto source = TQor_ProcDBNew(library, kSource), press = TQor_ProcDBNew(library, kProfile);
  // This strategy is never saved; it turns the name of the preset into the parameter that the link
  // takes.
  const auto black =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, kProduct, kSource, kProfile, {});
  if (!source || !press || TQor_ColTransfSetProcessGCRByName(black, kBlack) != 0) return -1;
  const auto link = TQor_ProcLinkNew(
      library, kProduct, source, press,
      {.gcr = TQor_ColTransfGetProcessGCRParam(black), .reuse = false, .refinement = kRefinement});
  // The name is set before the save, as Print finds the link by it.
  return link && TQor_ProcLinkSetName(link, kLink) == 0 ? TQor_ProcLinkSaveInDB(link, 0) : -1;
}

KeptThing::Bytes Print(const Library& library) {
  const auto link = TQor_ProcLinkDBNew(library, kProduct, kLink);
  // Sixteen bytes at 4 a pixel are 4 pixels, the first without ink.
  const KeptThing::Bytes page{0, 0, 0, 0, 255, 0, 0, 0, 200, 30, 10, 0, 90, 90, 90, 200};
  KeptThing::Bytes printed(page.size());
  const int pixels = static_cast<int>(page.size() / 4);
  return link && TQor_ProcLinkConvertAligned(link, page.data(), 4, printed.data(), 4, pixels) == 0
             ? printed
             : KeptThing::Bytes();
}

KeptThing RowOfLinks() {
  KeptThing row;
  row.kind = "Refined";
  row.names = {kLink, kRefinement, kBlack, kProfile};
  row.storeNeeds = StoreNeeds;
  row.store = StoreLink;
  row.print = Print;
  // Only the forced removal may leave the link without a job.
  row.changes = {{"the refinement removed",
                  [](const Library& l) { return TQor_ProcLinkRefinementRemove(l, kRefinement); }},
                 {"the preset removed",
                  [](const Library& l) { return TQor_BlackGenerationVeltraPresetRemove(l, kBlack); }},
                 {"the profile removed", [](const Library& l) { return TQorDB_ProcRem(l, kProfile); }},
                 {.what = "the profile removed all the same",
                  .make = [](const Library& l) { return TQorDB_ProcRem(l, kProfile, true); },
                  .mayStop = true}};
  return row;
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(Links, KeptThings, testing::Values(RowOfLinks()), KeptThing::NameOf);
