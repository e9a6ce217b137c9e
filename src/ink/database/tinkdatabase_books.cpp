#include "ink/database/standardinks.h"
#include "ink/database/tinkdatabase.h"

TQor::InkBookType TInkDatabase::GetTypeOfBook(std::string_view book) const {
  return IsStandardInkBook(book) ? TQor::InkBookType::Local : TQor::InkBookType::None;
}
