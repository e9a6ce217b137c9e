#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/files/paths.h"

class TICCDeviceMethod;
struct TICCMethodContext;
struct TICCTables;

// Larger profiles are refused, so that whatever is held can be stored in a process and read again.
inline constexpr std::uint32_t kMaximumProfileSize = 20'000'000;

// The header at the start of a file, stream or block.
class TICCHead {
 public:
  explicit TICCHead(std::string_view firstBytes);  // 128 are enough

  int ErrNo() const { return error_; }  // 0 for the header of a profile of a permitted size
  std::uint32_t GetProfileSize() const { return size_; }
  bool IsDisplayProfile() const { return display_; }

 private:
  int error_;
  std::uint32_t size_;
  bool display_;
};

// Of the bytes that come next in the stream, where they stay.
TICCHead PeekICCHead(std::istream& in);

enum class TICCTagTable { sA2B1, sB2A1 };

// The profile of a device. It is its bytes, kept as they came, and answers everything from them. Const
// members may run on many threads at once; copies are independent.
class TICCDeviceProf {
 public:
  // Reads the file whole: it may vanish afterwards.
  explicit TICCDeviceProf(const fs::path& file);
  static TICCDeviceProf FromBytes(std::string bytes);
  // A small profile with the same type, inks and private text, for lists of many files: the tables of colours
  // are not read.
  static TICCDeviceProf WithoutTables(const fs::path& file);
  // A new profile, with the names of inks and books that the tables give.
  explicit TICCDeviceProf(const TICCTables& tables);

  // Not 0 when the bytes are no whole profile of a permitted size, or no input, display, output or colour
  // space profile for Lab or colorants. Such an object has no bytes and no inks.
  int GetError() const { return inks_.empty(); }

  const std::string& GetProfile() const { return bytes_; }
  int Save(const fs::path& file) const;  // 0 or -1
  // The hash form has zeros for the date and the profile ID, which differ between equal profiles.
  void ForBinaryStream(std::ostream& out, bool hashForm) const;

  std::string_view GetType() const;  // "print", "scanrf" for input, "mon" for display and colour space
  int GetNrInks() const { return static_cast<int>(inks_.size()); }
  int GetKInk() const { return blackInk_; }  // -1 without a black one
  // The ink and its book, never empty.
  const std::string& GetInkN(int ink) const { return inks_[ink].name; }
  const std::string& GetGpN(int ink) const { return inks_[ink].book; }
  // For this object only: the bytes stay.
  void SetInkN(int ink, std::string_view name) { inks_[ink].name = name; }
  void SetGpN(int ink, std::string_view book) { inks_[ink].book = book; }
  // The numbers that host programs show for no ink and full ink.
  std::pair<double, double> GetQorEncoding() const;
  bool IsLabProfile() const;  // device values are Lab
  bool IsVanu() const;        // made from TICCTables
  // Of the first device or Lab axis, in the table asked for, else in the perceptual one. Nothing without a
  // table.
  std::optional<int> GetNrOfGridPointsMultidimLut(TICCTagTable table) const;

  // The description, at most 255 bytes; "Unnamed profile" without one.
  std::string GetProfileName() const;
  // UTF-8, in English when there is a choice.
  std::string GetProfileDescription() const;
  std::string GetCopyRight() const;
  // XYZ with a Y near 1. D50 when the profile has none that is a white.
  std::array<double, 3> GetMediaWhite() const;
  // The version of the format and the date of creation.
  struct HeaderData {
    std::uint8_t major, minor, month, day, hour, minute;
    std::uint32_t year;
  };
  HeaderData GetHeaderData() const;

  // A text of the engine's own, of any bytes. It stays good as long as the profile is not changed.
  std::optional<std::string_view> GetVanuPrivateTag() const;
  // Sets or replaces it and leaves every other tag as it is; 0 or -1.
  int CreateQVBDTag(std::string_view bytes);

  // Takes 1 to 10 ms: keep it. Null when the profile cannot convert that way.
  std::shared_ptr<const TICCDeviceMethod> GetMethod(TICCMethodContext context) const;

 private:
  struct Ink {
    std::string name, book;
  };

  struct TablesInUse;
  static std::shared_ptr<TablesInUse> MakeTablesInUse();

  TICCDeviceProf() = default;
  static std::vector<Ink> ReadInks(std::string_view profile);

  std::string bytes_;
  std::vector<Ink> inks_;
  int blackInk_ = -1;
  std::shared_ptr<TablesInUse> tables_ = MakeTablesInUse();  // of all copies: their colours stay
};
