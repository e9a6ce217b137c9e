#pragma once

#include <memory>
#include <string>
#include <utility>

#include "tqor/export.h"

class TQorLibrary;
namespace Mavel {
struct Exception;
}

namespace TQor {

// Hosts store these values.
enum class CurveType : int {
  DotGain = 0,
  Strategy = 1,
  CalibrationSet = 2,
  Reference = 3,
  Combiner = 4,
  None = 5,
};

// The status of a curve function that did not fail: 0 is done, anything above is a warning.
enum class CurveWarning : int { Done = 0 };

// What the curve functions throw. It has no base class: catch it by its own type.
struct TQOR_EXPORT CurveException {
  // Any other value below 0 is a status of the curve layer, passed on as it is.
  enum class ErrorCode : int {
    Failed = -1,
    NoLibrary = -13,
    CloudStateNotSaved = -20,  // the curve itself was saved
    NoCurve = -50,
  };

  CurveException(ErrorCode errorCode, std::string text) : message(std::move(text)), code(errorCode) {}
  explicit CurveException(const Mavel::Exception& failure);  // -1000 less the code of the failure

  std::string message;
  ErrorCode code;
};

// What a curve archive holds, asked before it is imported.
struct CurveInfo {
  bool readable = false;  // false: no curve archive, and all else is empty
  CurveType type = CurveType::None;
  std::string name;
  bool exists = false;  // the library has a curve of this name and kind
  std::string annotation;
  std::string referenceList;  // the archive's stream of the name below

  static constexpr const char* sReferenceListTagIdentifier = "ReferenceList";
};

// What is printed; a curve strategy may hold another curve for each.
enum class CurveGraphicDataType : int { LineArt = 1, Images = 2 };

enum class CurveLogMessageType : int { Warning = 1, Error = 2 };
using CurveLogFunction = void (*)(CurveLogMessageType, const char*);

// Numbers dressed as pointers: counted up, never reused, never dereferenced. A handle whose curve was closed
// finds nothing, and the call fails as for an absent curve.
using CurveResourceHandle = struct CurveResourceTag*;
using CurvePackHandle = struct CurvePackTag*;

// One node of a curve strategy. A curve is sought from the root: the conditions that hold, in order, each
// with all below it, then the node's own curve.
//
//   type  node                    value, value2           holds for
//   R     root
//   I     ink                     book, ink               this ink, in any letter case
//   S     dot shape               name                    this dot shape, in any letter case
//   L     ruling                  number                  this ruling, within 0.01
//   A     screen angle            number                  this angle, within 0.01
//   G     graphic data type       1 or 2                  this type
//   D     dot-gain curve          file or calibration name
//   C     calibration curve set   file
struct NodeProperties {
  std::string node;  // "0" is the root, "0.2" its third child
  char type = 0;
  std::string value, value2;
  int children = 0;
  int expanded = 0;  // as last set by a host
};

// Bytes a host's character buffer must have where a curve function writes a node or its values; no more is
// ever written.
inline constexpr int kCurveNodeTextSize = 64;

}  // namespace TQor

// Whether a name such as "Press <D50>" tells all of a calibration curve, which then needs no file.
TQOR_EXPORT bool TQor_CurveIsCalvoraCurveName(const std::string& name);
// Of the latest curve that was opened: 0, or why it could not be. NoLibrary also for a library without
// curves.
TQOR_EXPORT TQor::CurveException::ErrorCode TQor_CurveGetLastError(std::shared_ptr<TQorLibrary> library);
