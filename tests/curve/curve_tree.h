#pragma once

#include <string>
#include <string_view>

#include "curve/tcurvefactory.h"
#include "library/tlibrary.h"
#include "support/library_tree.h"

// A library with an empty folder for its curves, opened by two programs.
struct CurveTree : LibraryTree {
  void Write(const std::string& name, std::string_view text) const { SaveFile(folderOfCurves / name, text); }
  std::string Read(const std::string& name) const {
    return ReadFile(folderOfCurves / name).value_or("no file");
  }

 private:
  fs::path MakeFolder() const {
    const fs::path made = folder.Path() / "zel_data_dgc_v010";
    fs::create_directories(made / "refdgc");
    return made;
  }
  std::shared_ptr<TQorLibrary> OpenNew() const { return TQor_Init(root.string(), {}, nullptr, false, true); }

 public:
  const fs::path folderOfCurves = MakeFolder();
  const std::shared_ptr<TQorLibrary> opened = OpenNew(), openedByOther = OpenNew();
  const std::shared_ptr<TLibrary> library = opened->Get();
  TCurveFactory& curves = *library->GetCurveFactory();
  TCurveFactory& others = *openedByOther->Get()->GetCurveFactory();
};

// 15 percent gain in the middle.
inline constexpr std::string_view kGain = R"({"type":"dgc","pairs":[[50,65]]})";
inline constexpr std::string_view kIdentity = R"({"type":"dgc"})";
