#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/tqorobj.h"
#include "tqor/inkinfo.h"

// Answers what begins with the name of a book or an ink. In any library the books "process" (Cyan, Magenta,
// Yellow, Black) and "ClassicColors" (Red, Orange, Green, Blue, Violet) are there.
class TInkDatabase : public TQorObj {
 public:
  static std::shared_ptr<TInkDatabase> Create(std::shared_ptr<TLibrary> library);

  // The name under which the book holds the ink; the given name when it holds none.
  std::string GetCompleteInkName(std::string_view book, std::string_view ink) const;
  // Under the library's defaults; nothing for an unknown ink.
  std::optional<std::array<double, 3>> GetLab(const TQor::InkInfo& ink) const;

  // From four inks on the darkest comes last, the others by rising hue; fewer are all by hue. The hues are in
  // that order, without that of a black. Unknown inks count as white.
  struct TInkOrder {
    std::vector<int> order;
    std::vector<double> hue;
  };
  TInkOrder SortInksByLHC(std::span<const TQor::InkInfo> inks) const;

 private:
  explicit TInkDatabase(std::shared_ptr<TLibrary> library) : TQorObj(std::move(library)) {}
};
