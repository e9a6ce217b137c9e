#include "curve/tcorrectionpit.h"

#include "library/tlibrary.h"
#include "platform/text/messages.h"

namespace {

ToneCurve Load(const TLibrary& library, std::string_view name) {
  const auto report = [&](std::string_view failure) {
    error_mess_fl("TCorrectionPit::TCorrectionPit : dgc file " + std::string(name) + std::string(failure));
  };
  const fs::path file = library.GetCurvePath(name, "dgc");
  if (file.empty()) report(" could not be found");
  ToneCurve curve = dgcif_load(file);
  if (!curve) report(" could not be loaded");
  return curve;
}

}  // namespace

TCorrectionPit::TCorrectionPit(const TLibrary& library, std::string_view book, std::string_view ink,
                               std::string_view curve)
    : TPit(Load(library, curve), {std::string(curve), std::string(ink), std::string(book)}) {}
