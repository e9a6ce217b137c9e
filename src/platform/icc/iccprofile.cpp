/*
 * Reads ICC profiles, answers questions about them and adds the engine's private tag. The bytes of
 * the profile are what an object keeps: FromBytes accepts them only if ReadInks can name the inks,
 * and later questions are answered from those bytes, either at fixed places of the header and the
 * tag table or by opening them in Little CMS. Files come in whole, or by WithoutTables as a small
 * profile with just the tags that name things. Numbers in the format are big-endian, and reading
 * beyond the end gives 0, so short input fails the checks instead of being overrun.
 */
#include "platform/icc/iccprofile.h"

#include <algorithm>
#include <boost/locale/encoding_utf.hpp>
#include <fstream>
#include <istream>
#include <ostream>

#include "platform/files/files.h"
#include "platform/icc/iccmake.h"
#include "platform/icc/littlecms.h"
#include "platform/text/fold.h"
#include "platform/text/words.h"

namespace {

// Where the fields of the header lie, and the table of tags behind it.
constexpr std::size_t kVersion = 8, kClass = 12, kSpace = 16, kDate = 24, kMagic = 36, kId = 84,
                      kAfterId = 100, kTagCount = 128, kTags = 132;
// Signature, place and size of the data, four bytes each.
constexpr std::size_t kTagEntry = 12;

constexpr auto kPrivateTag = static_cast<cmsTagSignature>(0x51564244);  // "QVBD"
// The type "data", and that the data are binary.
constexpr std::string_view kPrivateTagStart("data\0\0\0\0\0\0\0\1", 12);

// Big-endian; 0 beyond the end.
std::uint32_t NumberAt(std::string_view bytes, std::size_t place, int size = 4) {
  if (place + size > bytes.size()) return 0;
  std::uint32_t number = 0;
  // The cast matters where char is signed: a byte of 0x80 or more would otherwise set all the
  // higher bits.
  for (const char byte : bytes.substr(place, size)) number = number << 8 | static_cast<std::uint8_t>(byte);
  return number;
}

// The reverse of NumberAt for four bytes: 300 becomes 00 00 01 2C.
std::string AsBytes(std::size_t number) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

// Empty without the tag, or when it reaches beyond the profile.
std::string_view FindTag(std::string_view profile, std::uint32_t signature) {
  // Counted in std::size_t, since a count from a damaged file could overflow 32 bits. The loop
  // also stops at the end of the bytes, however many tags are promised.
  const std::size_t end = kTags + kTagEntry * std::size_t{NumberAt(profile, kTagCount)};
  for (std::size_t entry = kTags; entry < std::min(end, profile.size()); entry += kTagEntry) {
    if (NumberAt(profile, entry) != signature) continue;
    const std::size_t place = NumberAt(profile, entry + 4), size = NumberAt(profile, entry + 8);
    // The first entry with the signature decides, even if its data do not fit.
    return place + size <= profile.size() ? profile.substr(place, size) : std::string_view{};
  }
  return {};
}

// The grid points of the first axis of a tag, 0 without a table.
int GridPoints(std::string_view tag) {
  switch (NumberAt(tag, 0)) {
    case cmsSigLut8Type:
    case cmsSigLut16Type:
      // One byte holds the number for all axes.
      return NumberAt(tag, 10, 1);
    case cmsSigLutAtoBType:
    case cmsSigLutBtoAType: {
      // These types give the place of their table within the tag, 0 for none, and the table begins
      // with one byte for each axis, of which the first is read.
      const std::uint32_t table = NumberAt(tag, 24);
      return table ? NumberAt(tag, table, 1) : 0;
    }
    default:
      return 0;
  }
}

std::string GetText(std::string_view profile, cmsInfoType which) {
  const auto handle = OpenProfile(profile);
  if (!handle) return {};
  // The first call, without a buffer, only tells the size in bytes; the second fills the text.
  std::wstring text(cmsGetProfileInfo(handle.get(), which, "en", "US", nullptr, 0) / sizeof(wchar_t), L'\0');
  cmsGetProfileInfo(handle.get(), which, "en", "US", text.data(), text.size() * sizeof(wchar_t));
  // Cuts at the first zero. Without one, find gives npos and the size stays.
  text.resize(std::min(text.find(L'\0'), text.size()));

  // A text of bytes comes with the sign of each byte extended.
  const auto isByte = [](wchar_t unit) { return unit < 0x80; };
  // The byte 0xE9 arrives as -23, which is below 0x80, and narrowing gives 0xE9 back for ToUtf8 to
  // interpret. A single unit of 0x80 or more shows that the text is really wide.
  if (std::ranges::all_of(text, isByte)) return ToUtf8(std::string(text.begin(), text.end()));
  return boost::locale::conv::utf_to_utf<char>(text);
}

// Device spaces whose channels have a meaning of their own.
struct NamedSpace {
  // As in the header, with spaces up to four bytes, so that ReadInks can compare directly.
  std::string_view space;
  std::string_view book;
  std::array<std::string_view, 4> inks;  // empty behind the last
};
constexpr std::array<NamedSpace, 5> kNamedSpaces{{{"CMYK", "process", {"Cyan", "Magenta", "Yellow", "Black"}},
                                                  {"CMY ", "process", {"Cyan", "Magenta", "Yellow"}},
                                                  {"GRAY", "process", {"Black"}},
                                                  {"RGB ", "rgb", {"R_ph", "G_ph", "B_ph"}},
                                                  {"Lab ", "lab", {"L", "a", "b"}}}};

// Of colorants that no book of every library has.
constexpr std::string_view kOtherColorants = "icc";

// Letter case does not count. The answer for unknown names also matters to FromBytes, which takes
// a fourth ink of that book for black.
std::string_view BookOfColorant(std::string_view ink) {
  constexpr std::string_view process[] = {"Cyan", "Magenta", "Yellow", "Black"};
  constexpr std::string_view classic[] = {"Red", "Orange", "Green", "Blue", "Violet"};
  const auto isInk = [ink](std::string_view name) { return EqualsCi(name, ink); };
  if (std::ranges::any_of(process, isInk)) return "process";
  if (std::ranges::any_of(classic, isInk)) return "ClassicColors";
  return kOtherColorants;
}

// The names in the profile's table of colorants, as far as it has them.
std::vector<std::string> ColorantNames(cmsHPROFILE profile, int count) {
  std::vector<std::string> names(count);
  // Null without the tag, and then the loop below does not run.
  const auto* table = static_cast<cmsNAMEDCOLORLIST*>(cmsReadTag(profile, cmsSigColorantTableTag));
  for (int i = 0; table && i < count; ++i) {
    // Starts empty, so that an ink beyond the end of the table stays without a name and gets one
    // below.
    char name[cmsMAX_PATH] = "";
    cmsNamedColorInfo(table, i, name, nullptr, nullptr, nullptr, nullptr);
    names[i] = ToUtf8(normstr(name));
  }
  // Each gap is filled by its position: six inks without a table become Cyan, Magenta, Yellow,
  // Black, Ink5 and Ink6.
  constexpr std::string_view usual[] = {"Cyan", "Magenta", "Yellow", "Black"};
  for (int i = 0; i < count; ++i)
    if (names[i].empty()) names[i] = i < 4 ? usual[i] : "Ink" + std::to_string(i + 1);
  return names;
}

}  // namespace

// Needs just the 128 bytes of the header. The size is the one the profile claims, which must at
// least leave room for the count of tags; whether that many bytes are there is for the caller to
// compare.
TICCHead::TICCHead(std::string_view firstBytes)
    : size_(NumberAt(firstBytes, 0)), display_(NumberAt(firstBytes, kClass) == cmsSigDisplayClass) {
  error_ = firstBytes.size() < kTagCount || NumberAt(firstBytes, kMagic) != cmsMagicNumber || size_ < kTags ||
           size_ > kMaximumProfileSize;
}

TICCHead PeekICCHead(std::istream& in) {
  if (!in) return TICCHead({});
  std::array<char, kTagCount> bytes;
  const auto start = in.tellg();
  in.read(bytes.data(), bytes.size());
  const TICCHead head({bytes.data(), static_cast<std::size_t>(in.gcount())});
  // A short stream has set its failure flags, and seekg would do nothing until they are cleared.
  // The reader that follows then starts where this one did.
  in.clear();
  in.seekg(start);
  return head;
}

TICCDeviceProf::TICCDeviceProf(const fs::path& file) {
  // The size is asked first, so that a huge file is never read into memory.
  const auto state = GetFileState(file);
  if (!state || state->size > kMaximumProfileSize) return;
  if (auto bytes = ReadFile(file)) *this = FromBytes(std::move(*bytes));
}

// Makes a small but complete profile out of the header and two tags, so that inks and private data
// are known without reading the large tables.
TICCDeviceProf TICCDeviceProf::WithoutTables(const fs::path& file) {
  std::ifstream in(file.native(), std::ios::binary);
  // Empty when not all bytes could be read. The stream then stays failed, and later reads are
  // empty as well.
  const auto read = [&in](std::size_t place, std::size_t size) {
    std::string bytes(size, '\0');
    in.seekg(static_cast<std::streamoff>(place));
    return in.read(bytes.data(), static_cast<std::streamsize>(size)) ? bytes : std::string();
  };
  const std::string head = read(0, kTags);
  const TICCHead known(head);
  const auto state = GetFileState(file);
  const std::size_t count = NumberAt(head, kTagCount);
  // The count of tags is checked against the size of the file before memory for the table is
  // taken.
  if (known.ErrNo() != 0 || !state || state->size < known.GetProfileSize() || count * kTagEntry > state->size)
    return {};

  std::vector<std::pair<std::string, std::string>> tags;  // signature and data
  const std::string table = read(kTags, count * kTagEntry);
  for (std::size_t entry = 0; entry < table.size(); entry += kTagEntry) {
    const std::uint32_t signature = NumberAt(table, entry), place = NumberAt(table, entry + 4),
                        size = NumberAt(table, entry + 8);
    // ReadInks needs the names of colorants, GetVanuPrivateTag the other one.
    if (signature != cmsSigColorantTableTag && signature != kPrivateTag) continue;
    if (std::size_t{place} + size <= known.GetProfileSize())
      tags.emplace_back(table.substr(entry, 4), read(place, size));
  }

  std::string small = head.substr(0, kTagCount) + AsBytes(tags.size()), data;
  for (const auto& [signature, bytes] : tags) {
    // Data begin behind the new table. With two tags that is 132 + 24 = 156; if the first has 50
    // bytes, the second lies at 156 + 52 = 208.
    small += signature + AsBytes(kTags + tags.size() * kTagEntry + data.size()) + AsBytes(bytes.size());
    data += bytes;
    // Tags start at multiples of four. The table keeps the size without the filling.
    data.resize((data.size() + 3) / 4 * 4);
  }
  small += data;
  // The header still claims the size of the whole file, and ReadInks would refuse fewer bytes than
  // that.
  small.replace(0, 4, AsBytes(small.size()));
  return FromBytes(std::move(small));
}

// Without inks the result stays without bytes too. The inks are read before the bytes are moved
// away.
TICCDeviceProf TICCDeviceProf::FromBytes(std::string bytes) {
  TICCDeviceProf profile;
  profile.inks_ = ReadInks(bytes);
  if (profile.inks_.empty()) return profile;

  profile.bytes_ = std::move(bytes);
  // The name decides first, at any position. Otherwise the fourth ink is taken if its name is in
  // no known book: "Noir" counts as black there, but "Orange" does not. A single ink is black
  // whatever it is called.
  const auto isBlack = [](const Ink& ink) { return EqualsCi(ink.name, "Black"); };
  const auto black = std::ranges::find_if(profile.inks_, isBlack);
  if (black != profile.inks_.end())
    profile.blackInk_ = static_cast<int>(black - profile.inks_.begin());
  else if (profile.inks_.size() >= 4 && profile.inks_[3].book == kOtherColorants)
    profile.blackInk_ = 3;  // in whatever language
  else if (profile.inks_.size() == 1)
    profile.blackInk_ = 0;
  return profile;
}

std::vector<TICCDeviceProf::Ink> TICCDeviceProf::ReadInks(std::string_view profile) {
  const TICCHead head(profile);
  // Bytes behind the claimed size do no harm, but missing ones do.
  if (head.ErrNo() != 0 || profile.size() < head.GetProfileSize() || profile.size() > kMaximumProfileSize)
    return {};
  constexpr std::string_view devices[] = {"scnr", "mntr", "prtr", "spac"};
  const auto handle = OpenProfile(profile);
  // Other classes, such as device links and named colours, do not describe a device by itself.
  if (!handle || std::ranges::count(devices, profile.substr(kClass, 4)) == 0) return {};

  std::vector<Ink> inks;
  const std::string_view space = profile.substr(kSpace, 4);
  const auto named = std::ranges::find(kNamedSpaces, space, &NamedSpace::space);
  if (named != kNamedSpaces.end()) {
    for (const auto ink : named->inks)
      if (!ink.empty()) inks.push_back({std::string(ink), std::string(named->book)});
    return inks;
  }
  // "1CLR" to "FCLR" have as many colorants as their digit says.
  const std::size_t colorants = std::string_view("0123456789ABCDEF").find(space[0]);
  if (!space.ends_with("CLR") || colorants == 0 || colorants == std::string_view::npos) return {};
  for (const auto& name : ColorantNames(handle.get(), static_cast<int>(colorants)))
    inks.push_back({name, std::string(BookOfColorant(name))});
  return inks;
}

int TICCDeviceProf::Save(const fs::path& file) const {
  return GetError() == 0 && SaveFile(file, bytes_) ? 0 : -1;
}

// The form for hashing has zeros for the date, bytes 24 to 35, and for the profile ID, bytes 84 to
// 99, so that profiles which differ only there give the same hash. Empty bytes leave early,
// because the substrings would start beyond their end.
void TICCDeviceProf::ForBinaryStream(std::ostream& out, bool hashForm) const {
  if (!hashForm || bytes_.empty()) {
    out << bytes_;
    return;
  }
  std::string header = bytes_.substr(0, kAfterId);
  std::fill(header.begin() + kDate, header.begin() + kMagic, '\0');
  std::fill(header.begin() + kId, header.end(), '\0');
  out << header << std::string_view(bytes_).substr(kAfterId);
}

std::string_view TICCDeviceProf::GetType() const {
  switch (NumberAt(bytes_, kClass)) {
    case cmsSigOutputClass:
      return "print";
    case cmsSigInputClass:
      return "scanrf";
    default:
      // Colour spaces as well as displays, and a profile without bytes.
      return "mon";
  }
}

std::pair<double, double> TICCDeviceProf::GetQorEncoding() const {
  return GetType() == "print" ? std::pair(0., 200.) : std::pair(255., 0.);
}

bool TICCDeviceProf::IsLabProfile() const { return NumberAt(bytes_, kSpace) == cmsSigLabData; }

bool TICCDeviceProf::IsVanu() const {
  // The error is asked first, as compare throws for a place beyond the end.
  return GetError() == 0 && bytes_.compare(kCreatorPlace, kOwnCreator.size(), kOwnCreator) == 0;
}

std::optional<int> TICCDeviceProf::GetNrOfGridPointsMultidimLut(TICCTagTable table) const {
  // The colorimetric table is preferred, and the perceptual one stands in when it is missing or
  // has no grid. Any value but sA2B1 means the way from Lab.
  const bool toLab = table == TICCTagTable::sA2B1;
  for (const std::uint32_t tag :
       {toLab ? cmsSigAToB1Tag : cmsSigBToA1Tag, toLab ? cmsSigAToB0Tag : cmsSigBToA0Tag})
    if (const int points = GridPoints(FindTag(bytes_, tag))) return points;
  return std::nullopt;
}

std::string TICCDeviceProf::GetProfileName() const {
  const std::string description = normstr(GetProfileDescription());
  return description.empty() ? "Unnamed profile" : std::string(CutText(description, 255));
}

std::string TICCDeviceProf::GetProfileDescription() const { return GetText(bytes_, cmsInfoDescription); }

std::string TICCDeviceProf::GetCopyRight() const { return GetText(bytes_, cmsInfoCopyright); }

std::array<double, 3> TICCDeviceProf::GetMediaWhite() const {
  const auto handle = OpenProfile(bytes_);
  // The colons are needed: the member of the same name hides the free function.
  return handle ? ::GetMediaWhite(handle.get()) : WhiteOfFormat();
}

TICCDeviceProf::HeaderData TICCDeviceProf::GetHeaderData() const {
  // Six numbers of two bytes, from the year to the second, counted by field.
  const auto date = [this](int field) { return NumberAt(bytes_, kDate + 2 * field, 2); };
  const auto byte = [](std::uint32_t number) { return static_cast<std::uint8_t>(number); };
  return {.major = byte(NumberAt(bytes_, kVersion, 1)),
          .minor = byte(NumberAt(bytes_, kVersion + 1, 1) >> 4),
          .month = byte(date(1)),
          .day = byte(date(2)),
          .hour = byte(date(3)),
          .minute = byte(date(4)),
          .year = date(0)};
}

// Nothing when the tag is missing or of another type. The view points into the object's own bytes,
// so it ends with the object and with the next CreateQVBDTag.
std::optional<std::string_view> TICCDeviceProf::GetVanuPrivateTag() const {
  const std::string_view tag = FindTag(bytes_, kPrivateTag);
  if (!tag.starts_with(kPrivateTagStart)) return std::nullopt;
  return tag.substr(kPrivateTagStart.size());
}

// Takes the content without its type, which GetVanuPrivateTag strips again. The bytes are replaced
// only at the end, so after -1 the profile is what it was.
int TICCDeviceProf::CreateQVBDTag(std::string_view bytes) {
  const auto handle = OpenProfile(bytes_);
  const std::string tag = std::string(kPrivateTagStart).append(bytes);
  if (!handle || !cmsWriteRawTag(handle.get(), kPrivateTag, tag.data(), tag.size())) return -1;
  std::string changed = SaveProfile(handle.get());
  if (changed.empty()) return -1;

  // Little CMS writes a header of its own. All of the old one still holds but the size and the profile ID.
  std::copy(bytes_.begin() + 4, bytes_.begin() + kId, changed.begin() + 4);
  // The ID is a checksum of the contents, which have changed; zeros mean that there is none.
  std::fill(changed.begin() + kId, changed.begin() + kAfterId, '\0');
  std::copy(bytes_.begin() + kAfterId, bytes_.begin() + kTagCount, changed.begin() + kAfterId);
  bytes_ = std::move(changed);
  return 0;
}
