#include "tqor/conversion_log.h"

#include <algorithm>
#include <locale>
#include <string_view>

#include "platform/files/files.h"
#include "platform/text/numbers.h"

// A log is the number of inks, their values, their books and names, each on a line of its own, and then for
// each call the number of pixels, a line end, all samples pixel by pixel, and a line end.

void ColTransfLogger::StartLogging(const std::filesystem::path& file) {
  StopLogging();
  file_ = file;
  inks_ = 0;
  std::error_code failure;
  std::filesystem::create_directories(file.parent_path(), failure);
  stream_ = std::ofstream(file, std::ios::binary | std::ios::app);
  stream_.imbue(std::locale::classic());
}

void ColTransfLogger::StopLogging() { stream_ = {}; }

void ColTransfLogger::LogInitConvert(const std::vector<TQor::InkInfo>& inks, const double* values,
                                     int count) {
  inks_ = std::max(count, 0);
  stream_ << count << '\n';
  for (int ink = 0; ink < inks_; ++ink) stream_ << values[ink] << '\n';
  for (int ink = 0; ink < inks_; ++ink)
    stream_ << inks[ink].GetBookName() << '\n' << inks[ink].GetInkName() << '\n';
}

void ColTransfLogger::LogConvert(const std::uint8_t* const* planes, int pixels, int step) {
  if (!stream_.is_open()) return;
  stream_ << pixels << '\n';
  constexpr int kPixelsAtOnce = 4096;
  std::string samples;
  for (int first = 0; first < pixels; first += kPixelsAtOnce) {
    const int count = std::min(kPixelsAtOnce, pixels - first);
    samples.resize(static_cast<std::size_t>(count) * inks_);
    for (int ink = 0; ink < inks_; ++ink) {
      const std::uint8_t* sample = planes[ink] + static_cast<std::ptrdiff_t>(first) * step;
      for (int pixel = 0; pixel < count; ++pixel, sample += step)
        samples[static_cast<std::size_t>(pixel) * inks_ + ink] = static_cast<char>(*sample);
    }
    stream_ << samples;
  }
  stream_ << '\n';
}

namespace {

void Skip(std::string_view& text, std::size_t bytes) { text.remove_prefix(std::min(bytes, text.size())); }

std::string TakeLine(std::string_view& text) {
  const std::string line(text.substr(0, text.find('\n')));
  Skip(text, line.size() + 1);
  return line;
}

// A count that so many bytes can be meant by; nothing where the text is damaged.
std::optional<std::size_t> TakeCount(std::string_view& text, std::size_t bytesEach) {
  // A file that was cut lacks no more than these.
  constexpr std::size_t kMostLacking = std::size_t{1} << 20;
  const auto count = ScanNumber<int>(text);
  if (!count || *count < 0 || *count * bytesEach > text.size() + kMostLacking) return {};
  return *count;
}

}  // namespace

ColTransfLog ColTransfLogger::ReadLog(const std::string& file) {
  ColTransfLog log;
  const std::string content = ReadFile(file).value_or("");
  std::string_view rest = content;
  constexpr std::size_t kShortestInk = std::string_view("0\n\n\n").size();
  const auto inks = TakeCount(rest, kShortestInk);
  if (!inks) return log;

  log.inkCount = static_cast<int>(*inks);
  log.values.resize(*inks);
  for (double& value : log.values) value = ScanNumber<double>(rest).value_or(0);
  Skip(rest, 1);
  for (std::size_t ink = 0; ink < *inks; ++ink) {
    const std::string book = TakeLine(rest);
    log.inks.emplace_back(book, TakeLine(rest));
  }
  while (!rest.empty()) {
    const auto pixels = TakeCount(rest, *inks);
    if (!pixels) break;
    Skip(rest, 1);
    const std::string_view samples = rest.substr(0, *pixels * *inks);
    log.records.emplace_back(samples.begin(), samples.end()).resize(*pixels * *inks);
    Skip(rest, samples.size() + 1);
  }
  return log;
}
