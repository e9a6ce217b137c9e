#pragma once

#include <stdlib.h>

#include <clocale>
#include <filesystem>
#include <locale>
#include <string>

// While it lives, C functions write a half as "0,5", and streams, too. The locale is made by localedef in a
// temporary folder, as few machines have one.
class CommaLocale {
 public:
  CommaLocale() {
    std::locale::global(std::locale(std::locale::classic(), new Comma));
    std::string pattern = (std::filesystem::temp_directory_path() / "locale-XXXXXX").string();
    if (!mkdtemp(pattern.data())) return;
    folder_ = pattern;
    const std::string name = "de_DE.UTF-8";
    const std::string make = "localedef -i de_DE -f UTF-8 '" + (folder_ / name).string() + "' 2>&1";
    if (std::system(make.c_str()) != 0) return;
    setenv("LOCPATH", folder_.c_str(), 1);
    std::setlocale(LC_ALL, name.c_str());
  }
  ~CommaLocale() {
    std::locale::global(std::locale::classic());
    std::setlocale(LC_ALL, "C");
    unsetenv("LOCPATH");
    if (!folder_.empty()) std::filesystem::remove_all(folder_);
  }
  CommaLocale(const CommaLocale&) = delete;

  // False when this machine cannot make one.
  explicit operator bool() const { return *std::localeconv()->decimal_point == ','; }

 private:
  struct Comma : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };

  std::filesystem::path folder_;
};
