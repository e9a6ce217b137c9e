#include <algorithm>

#include "platform/text/messages.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

AdvOptItem TColTransf::MakeStoredItem(AdvOptItem item) {
  using Option = TQor::ColTransfInkOption;
  const std::string& book = item.ink.GetBookName();
  bool isOffered = OffersInkOption(type_, item.option);
  if (!item.table.empty() && FindSpecialBook(book)) {
    const auto tables = GetConversionTables(book);
    isOffered = std::ranges::find(tables->names, item.table) != tables->names.end();
    item.option = Option::ConversionTable;
  }
  if (!isOffered) {
    error_mess_fl("AdvOptItem::AdvOptItem : Conversion setting for ink " + item.ink.GetInkName() +
                      " (inkbook: " + book +
                      ") could not be loaded(not yet supported ? ) - using Default settings",
                  "tcoltransfadvoptitem");
    item.option = item.values.empty() ? GetInkOptions(type_).front() : Option::CustomValues;
  }
  if (!item.IsConversionTable()) item.table.clear();
  if (item.option != Option::RefinedOnThePress) item.adjustedTargetLab.reset();
  return item;
}
