/*
 * Loads a dot-gain curve by name and builds a pit from it; a failed load is reported, and the
 * empty curve is passed on.
 */
#include "curve/tcorrectionpit.h"

#include "library/tlibrary.h"
#include "platform/curves/mavel.h"
#include "platform/text/messages.h"

namespace {

ToneCurve Load(const TLibrary& library, std::string_view name) {
  ToneCurve curve = MavelDGCGetCourse(library.GetCurveFiles(), std::string(name));
  if (!curve)
    error_mess_fl("TCorrectionPit::TCorrectionPit : dgc file " + std::string(name) + " could not be loaded");
  return curve;
}

}  // namespace

// TPit takes the names as curve, ink, book, the reverse of the parameters here.
TCorrectionPit::TCorrectionPit(const TLibrary& library, std::string_view book, std::string_view ink,
                               std::string_view curve)
    : TPit(Load(library, curve), {std::string(curve), std::string(ink), std::string(book)}) {}
