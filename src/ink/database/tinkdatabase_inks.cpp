#include "ink/database/standardinks.h"
#include "ink/database/tinkdatabase.h"

using TQor::InkSetInk;

InkHandle TInkDatabase::NewInkByName(std::string_view book, std::string_view ink) const {
  return NewInkByInfo({std::string(book), std::string(ink)});
}

InkHandle TInkDatabase::NewInkByInfo(const TQor::InkInfo& ink) const {
  const InkSetInk standard = FindStandardInk(ink);
  return standard == InkSetInk::None ? nullptr : standardInks_[static_cast<std::size_t>(standard)];
}
