/*
 * Gives access to the file behind a curve. The name, together with whether this is a reference
 * curve, picks the file among the library's curve files. Corrections are asked of a handle that is
 * kept open, while hash, date and copying go by the path and turn to the disk at each call.
 */
#include "curve/tcurve.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <ostream>

#include "library/tlibrary.h"
#include "platform/curves/resource.h"
#include "platform/files/files.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"

namespace TQor {

TCurve::TCurve(std::shared_ptr<TLibrary> library, std::string name)
    : TQorObj(std::move(library)), name_(std::move(name)) {}

Mavel::ResourcePtr TCurve::GetResourceHandle() const {
  const auto& files = GetLibrary()->GetCurveFiles();
  return files ? files->KeepOpen({name_, IsReference()}) : nullptr;
}

Mavel::ResourcePtr TCurve::Look() const {
  return OpenFile(GetLibrary()->GetCurveFiles(), {name_, IsReference()});
}

int TCurve::GetCompensationTable(std::span<double> table, const Mavel::Question& question) {
  const int status = MavelResourceGetCompensationTable(GetResourceHandle(), question, table);
  // At least 1, so a table of one entry does not divide by zero. On failure a table of 5 becomes
  // 0, 0.25, 0.5, 0.75 and 1.
  const double last = std::max<double>(1, table.size() - 1.0);
  if (status < 0)
    for (std::size_t i = 0; i < table.size(); ++i) table[i] = static_cast<double>(i) / last;
  return status;
}

int TCurve::GetCompensationValue(double value, double& corrected, const Mavel::Question& question) {
  const int status = MavelResourceGetCompensationValue(GetResourceHandle(), question, value, &corrected);
  if (status < 0) corrected = value;
  return status;
}

fs::path TCurve::GetPathToCurveResource() const {
  if (const auto& files = GetLibrary()->GetCurveFiles()) return files->PathOf({name_, IsReference()});
  error_mess_fl("TCurve::GetPathToCurveResource : path to curve " + name_ + " not found.");
  return {};
}

std::string TCurve::GetContentHash(bool& failed) const {
  const auto content = ReadFile(GetPathToCurveResource());
  // Assigned on both outcomes, so the caller need not set it first.
  failed = !content;
  return content ? MD5String(*content) : std::string();
}

std::int64_t TCurve::GetModifiedDate() const {
  boost::system::error_code isMissing;  // then it is -1
  return fs::last_write_time(GetPathToCurveResource(), isMissing);
}

bool TCurve::WriteResourceContent(std::ostream& out) const {
  const auto content = ReadFile(GetPathToCurveResource());
  // False as well when the stream fails in writing, by which time part of the content may already
  // be out.
  return content && out.write(content->data(), static_cast<std::streamsize>(content->size()));
}

}  // namespace TQor
