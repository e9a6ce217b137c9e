#include <algorithm>
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/has_index.h"
#include "platform/text/messages.h"
#include "strategy/tcoltransf.h"

// Which inks a strategy prints in place of those of a job, and what it changes of them.

namespace {

std::string FullName(const TQor::InkInfo& ink) { return ink.GetBookName() + " " + ink.GetInkName(); }

// The name that an ink has in the other book when that spells its beginning and its end in another way.
std::string RenameForBook(std::string name, const InkBookMapping& mapping) {
  if (name.starts_with(mapping.prefixFrom)) name.replace(0, mapping.prefixFrom.size(), mapping.prefixTo);
  if (name.ends_with(mapping.suffixFrom))
    name.replace(name.size() - mapping.suffixFrom.size(), std::string::npos, mapping.suffixTo);
  return name;
}

// The ink of the first other book that has it; null when none does.
InkHandle FindInOtherBook(const TInkDatabase& inks, const std::vector<InkBookMapping>& mappings,
                          const TQor::InkInfo& ink) {
  for (const InkBookMapping& mapping : mappings) {
    if (!EqualsCi(mapping.from, ink.GetBookName())) continue;
    if (auto same = inks.NewInkByName(mapping.to, ink.GetInkName())) return same;
    const std::string guiName = inks.GetGUINameOfInk(ink.GetBookName(), ink.GetInkName());
    if (auto renamed = inks.NewInkByName(mapping.to, RenameForBook(guiName, mapping))) return renamed;
  }
  return nullptr;
}

}  // namespace

// ---- mappings ----

int TColTransf::AddInkMapping(const InkMapping& mapping) {
  const std::pair<const std::string&, const char*> names[] = {
      {mapping.from.GetBookName(), "source ink book"},
      {mapping.from.GetInkName(), "source ink"},
      {mapping.to.GetBookName(), "destination ink book"},
      {mapping.to.GetInkName(), "destination ink"}};
  for (const auto& [name, what] : names)
    if (name.empty())
      return Refuse("TColTransf::AddInkMapping : Specified " + std::string(what) + " name is empty");
  settings_.inkMappings.push_back(mapping);
  Discard(kSimulations);
  return 0;
}

int TColTransf::RemoveInkMapping(int index) {
  if (!HasIndex(settings_.inkMappings, index)) return -1;
  settings_.inkMappings.erase(settings_.inkMappings.begin() + index);
  Discard(kSimulations);
  return 0;
}

int TColTransf::AddInkBookMapping(const InkBookMapping& mapping) {
  if (mapping.from.empty() || mapping.to.empty())
    return Refuse("TColTransf::AddInkBookMapping : Specified source ink book name is empty");
  settings_.inkBookMappings.push_back(mapping);
  Discard(kSimulations);
  return 0;
}

int TColTransf::RemoveInkBookMapping(int index) {
  if (!HasIndex(settings_.inkBookMappings, index)) return -1;
  settings_.inkBookMappings.erase(settings_.inkBookMappings.begin() + index);
  Discard(kSimulations);
  return 0;
}

void TColTransf::ClearInkMapping() { Empty(settings_.inkMappings, kSimulations); }
void TColTransf::ClearInkBookMapping() { Empty(settings_.inkBookMappings, kSimulations); }

bool TColTransf::InkBookMappingsUseBook(std::string_view book) const {
  return std::ranges::any_of(settings_.inkBookMappings, [&](const InkBookMapping& mapping) {
    return EqualsCi(mapping.from, book) || EqualsCi(mapping.to, book);
  });
}

InkHandle TColTransf::DoInkMap(const InkHandle& ink) {
  if (!ink || !HasInkMappings()) return ink;
  const auto inks = GetLibrary()->GetInkDatabase();
  const TQor::InkInfo info = ink->GetInkInfo();
  const auto mapping = std::ranges::find(settings_.inkMappings, info, &InkMapping::from);
  if (mapping == settings_.inkMappings.end()) {
    const auto other = inks ? FindInOtherBook(*inks, settings_.inkBookMappings, info) : nullptr;
    return other ? other : ink;
  }
  auto mapped = inks ? inks->NewInkByInfo(mapping->to) : nullptr;
  if (mapped)
    dbg("TColTransf::DoInkMap : The ink '" + FullName(info) + "' is mapped to '" + FullName(mapping->to) +
        "'");
  else
    Fail("TColTransf::DoInkMap : Unable to load the mapped output ink " + FullName(mapping->to));
  return mapped;
}

TQor::InkInfo TColTransf::MapInk(const TQor::InkInfo& ink) {
  const auto mapping = std::ranges::find(settings_.inkMappings, ink, &InkMapping::from);
  if (mapping != settings_.inkMappings.end()) return mapping->to;
  const auto inks = GetLibrary()->GetInkDatabase();
  const auto other = inks ? FindInOtherBook(*inks, settings_.inkBookMappings, ink) : nullptr;
  return other ? other->GetInkInfo() : ink;
}

// ---- modifications ----

int TColTransf::SetInkModification(const TInkModification& modification) {
  if (modification.ink.GetBookName().empty() || modification.ink.GetInkName().empty())
    return Refuse("TColTransf::SetInkModification : Bad ink or ink book name");
  if (modification.labOffsets.empty())
    return Refuse("TColTransf::SetInkModification : Bad percentage or modifications table");
  auto& all = settings_.inkModifications;
  const auto old = std::ranges::find(all, modification.ink, &TInkModification::ink);
  if (old == all.end())
    all.push_back(modification);
  else
    *old = modification;
  Discard(kSimulations);
  return 0;
}

int TColTransf::RemoveInkModification(const TQor::InkInfo& ink) {
  if (ink.GetBookName().empty() || ink.GetInkName().empty())
    return Refuse("TColTransf::RemoveInkModification : Bad ink or ink book name");
  if (std::erase_if(settings_.inkModifications, [&](const auto& old) { return old.ink == ink; }) > 0)
    Discard(kSimulations);
  return 0;
}

void TColTransf::ClearInkModification() { Empty(settings_.inkModifications, kSimulations); }

InkHandle TColTransf::ModifyInk(const InkHandle& ink) {
  if (!ink || settings_.inkModifications.empty()) return ink;
  const auto modification =
      std::ranges::find(settings_.inkModifications, ink->GetInkInfo(), &TInkModification::ink);
  if (modification == settings_.inkModifications.end()) return ink;
  const auto inks = GetLibrary()->GetInkDatabase();
  return inks ? inks->GetInk(*modification, ink) : nullptr;
}
