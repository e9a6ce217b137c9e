/*
 * Parses JSON while another thread keeps switching the locale between decimal comma and point.
 */
#include "platform/text/json_text.h"

#include <gtest/gtest.h>

#include <atomic>
#include <clocale>
#include <nlohmann/json.hpp>
#include <thread>
#include <vector>

#include "platform/text/comma_locale.h"

TEST(JsonTexts, KeepTheirNumbersWhileAHostChangesItsLocale) {
  const CommaLocale comma;
  if (!comma) GTEST_SKIP() << "no localedef here";
  const std::string german = std::setlocale(LC_NUMERIC, nullptr);
  std::atomic<bool> isRead = false;
  std::jthread host([&] {
    for (int page = 0; !isRead; ++page) std::setlocale(LC_NUMERIC, page % 2 ? german.c_str() : "C");
  });
  const nlohmann::json numbers = std::vector<double>(10'000, 12.5);
  const std::string text = numbers.dump();
  bool isEqual = true;
  for (int i = 0; i < 100; ++i) isEqual = isEqual && JsonFromText(text) == numbers;
  // Ends the thread's loop. The jthread is joined on leaving, so a return before this line would
  // wait for ever.
  isRead = true;
  EXPECT_TRUE(isEqual);
}
