/*
 * Maps processes, links, ink books, inks and strategies to the variants that records of referenced
 * objects know, and variants back to the types of the objects. Small tables of pairs, with the
 * variant first, drive both directions. Inks are the exception: their variant is found by putting
 * questions to the ink in a fixed order, and there is no way back.
 */
#include "exchange/referenced_object_sub_types.h"

#include "devicelink/tproc_link.h"
#include "ink/book/tinkbook.h"
#include "ink/tink.h"
#include "platform/text/fold.h"
#include "platform/text/pairs.h"
#include "process/tproc.h"

namespace TQor {

namespace {

using SubType = ReferencedObjectSubType;

// The words must be lower case, since SubTypeOf folds the type of a process before it searches:
// "Print" is looked up as "print".
constexpr std::pair<SubType, std::string_view> kProcesses[] = {{SubType::PressOrProofer, "print"},
                                                               {SubType::Monitor, "mon"}};

constexpr std::pair<SubType, ColTransfType> kStrategies[] = {
    {SubType::DigitalStrategy, ColTransfType::Digital},
    {SubType::OrlendStrategy, ColTransfType::Orlend},
    {SubType::ProofStrategy, ColTransfType::Proof}};

constexpr std::pair<SubType, ProcLink::FileType> kLinks[] = {
    {SubType::TableLink, ProcLink::FileType::Table},
    {SubType::MultiChannelLink, ProcLink::FileType::MultiChannel},
    {SubType::UnifiedLink, ProcLink::FileType::Unified}};

// Three types of book share OwnInkBook, so the variant alone does not tell whether a book was
// local or shared.
constexpr std::pair<SubType, InkBookType> kInkBooks[] = {
    {SubType::OwnInkBook, InkBookType::Local},
    {SubType::OwnInkBook, InkBookType::Cloud},
    {SubType::OwnInkBook, InkBookType::UsedToBeCloud},
    {SubType::ColourLibraryInkBook, InkBookType::ColourLibrary}};

// The first that an ink is.
constexpr std::pair<SubType, bool (TInk::*)() const> kInks[] = {
    {SubType::LabInk, &TInk::IsLabInk},
    {SubType::RGBInk, &TInk::IsRGBInk},
    {SubType::SolidInk, &TInk::IsSingleMeasurementInk},
    {SubType::SolidAndSubstrateInk, &TInk::IsSolidAndSubstrateInk},
    {SubType::SolidAndTintsInk, &TInk::IsSolidAndTintsInk},
    {SubType::SolidAndTintsInk, &TInk::IsOfColourLibrary},
    {SubType::SolidTintsAndOverprintsInk, &TInk::IsRealInk}};

}  // namespace

SubType SubTypeOf(const TProc& process) {
  return FirstOf(kProcesses, JsonHelpers::ToLower(process.GetType()));
}

SubType SubTypeOf(const TProcLink& link) { return FirstOf(kLinks, link.GetFileType()); }

SubType SubTypeOf(const TInkBook& book) { return FirstOf(kInkBooks, book.GetInkBookType()); }

SubType SubTypeOf(const TInk& ink) {
  // The order of the rows decides when several tests hold: an ink that passes both IsLabInk and
  // IsSingleMeasurementInk is a LabInk. IsRealInk comes last and takes just what no earlier test
  // has claimed.
  for (const auto& [subType, isOne] : kInks)
    if ((ink.*isOne)()) return subType;
  return SubType::None;
}

SubType SubTypeOf(ColTransfType strategy) { return FirstOf(kStrategies, strategy); }

std::string_view ProcessTypeOf(SubType subType) { return SecondOf(kProcesses, subType); }

ProcLink::FileType LinkFileTypeOf(SubType subType) { return SecondOf(kLinks, subType); }

InkBookType InkBookTypeOf(SubType subType) { return SecondOf(kInkBooks, subType, InkBookType::None); }

ColTransfType StrategyTypeOf(SubType subType) {
  return SecondOf(kStrategies, subType, ColTransfType::Unknown);
}

}  // namespace TQor
