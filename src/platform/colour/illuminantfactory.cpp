#include "platform/colour/illuminantfactory.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "platform/colour/illuminantfile.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"

namespace {

std::string_view ShortName(std::string_view name) {
  for (const std::string_view start : {"CIE Illuminant ", "CIE "})
    if (StartsWithCi(name, start)) return name.substr(start.size());
  return name;
}

auto FindByName(auto& illuminants, std::string_view name) {
  return std::ranges::find_if(
      illuminants, [name](const TIlluminant* illuminant) { return EqualsCi(illuminant->GetName(), name); });
}

// The process's one illuminant with these data.
const TIlluminant* GetShared(const IlluminantData& data) {
  static std::mutex mutex;
  static auto& all = *new std::vector<std::unique_ptr<const TIlluminant>>;  // outlives every user
  const std::scoped_lock lock(mutex);
  for (const auto& illuminant : all) {
    const IlluminantData& known = illuminant->GetData();
    if (known.name == data.name && known.power == data.power && known.kelvin == data.kelvin)
      return illuminant.get();
  }
  return all.emplace_back(std::make_unique<TIlluminant>(std::make_unique<IlluminantData>(data))).get();
}

}  // namespace

void TIlluminantFactory::AddDirectory(const fs::path& folder) {
  for (const fs::path& file : ListFiles(folder, "ill")) {
    const auto text = ReadFile(file);
    const auto data = text ? ParseIlluminant(*text) : std::nullopt;
    if (data)
      Add(*data);
    else
      error_mess_fl("Not an illuminant file: " + Ostrel::ToUTF8String(file));
  }
}

const TIlluminant* TIlluminantFactory::GetIlluminant(std::string_view name) const {
  const std::shared_lock lock(mutex_);
  auto found = FindByName(illuminants_, name);
  if (found == illuminants_.end())
    found = std::ranges::find_if(illuminants_, [name](const TIlluminant* illuminant) {
      return EqualsCi(ShortName(illuminant->GetName()), ShortName(name));
    });
  return found == illuminants_.end() ? nullptr : *found;
}

const TIlluminant* TIlluminantFactory::GetIlluminant(double kelvin) const {
  if (kelvin == 0) return GetIlluminant("CIE Illuminant D50");
  const auto distance = [kelvin](const TIlluminant* illuminant) {
    return std::abs(illuminant->GetColorTemperature() - kelvin);
  };
  const std::shared_lock lock(mutex_);
  const auto nearest = std::ranges::min_element(illuminants_, {}, distance);
  return nearest != illuminants_.end() && distance(*nearest) <= 50 ? *nearest : nullptr;
}

std::vector<const TIlluminant*> TIlluminantFactory::GetListOfIlluminants() const {
  const std::shared_lock lock(mutex_);
  return illuminants_;
}

const TIlluminant* TIlluminantFactory::AddIlluminant(const TSpectrum& power, std::string_view name) {
  const IlluminantData data(name, MakePower(power));
  return data.IsUsable() ? Add(data) : nullptr;
}

const TIlluminant* TIlluminantFactory::Add(const IlluminantData& data) {
  const TIlluminant* added = GetShared(data);
  const std::scoped_lock lock(mutex_);
  const auto before = FindByName(illuminants_, data.name);
  if (before == illuminants_.end())
    illuminants_.push_back(added);
  else
    *before = added;
  return added;
}

int TIlluminantFactory::SaveIlluminant(const TIlluminant& illuminant, const fs::path& file) {
  return SaveFile(file, FormatIlluminant(illuminant.GetData())) ? 0 : -1;
}

int TIlluminantFactory::WriteStandardIlluminants(const fs::path& folder) {
  for (const IlluminantData& illuminant : StandardIlluminants()) {
    const fs::path file = folder / (TQor_EncodeIllegalCharacters(illuminant.name) + ".ill");
    if (!SaveFile(file, FormatIlluminant(illuminant))) return -1;
  }
  return 0;
}
