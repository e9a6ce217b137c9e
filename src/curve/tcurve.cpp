#include "curve/tcurve.h"

#include <algorithm>
#include <ostream>

#include "library/time_stamp.h"
#include "library/tlibrary.h"
#include "platform/curves/resource.h"
#include "platform/files/files.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"

namespace TQor {

bool IsCalibrationName(std::string_view name) {
  std::string calibration;
  return ParseCalibrationName(name, calibration) != kNoCalibrationName;
}

TCurve::TCurve(std::shared_ptr<TLibrary> library, Mavel::LibraryPtr files, std::string name,
               Mavel::ResourcePtr open)
    : TQorObj(std::move(library)),
      files_(std::move(files)),
      name_(std::move(name)),
      resource_(std::move(open)) {}

Mavel::ResourcePtr TCurve::GetResourceHandle() {
  const auto lock = GetLibrary()->LockLoading();
  if (!resource_) {
    if (files_) seen_ = GetFileState(GetPathToCurveResource());
    resource_ = MavelResourceOpen(files_, name_, IsReference());
  }
  return resource_;
}

bool TCurve::Holds(const Mavel::ResourcePtr& open) const {
  const auto lock = GetLibrary()->LockLoading();
  return resource_ == open;
}

void TCurve::CloseResource() {
  const auto lock = GetLibrary()->LockLoading();
  if (!name_.empty()) resource_.reset();
}

bool TCurve::HasFileChanged() {
  const auto lock = GetLibrary()->LockLoading();
  if (!resource_ || name_.empty() || MavelResourceIsChanged(resource_)) return false;
  const fs::path path = GetPathToCurveResource();
  const auto state = GetFileState(path);
  // Nobody may have seen the file of a curve that was made here. Calibration names need none.
  const bool isMissed = !state && !IsCalibrationName(name_);
  if (state == seen_ && !isMissed) return false;
  // It may have been saved here.
  const auto bytes = ReadFile(path);
  Mavel::Content content;
  const bool saysTheSame = bytes && Parse({name_, IsReference()}, *bytes, content) == Mavel::Done &&
                           Format(content) == resource_->stored;
  if (saysTheSame) seen_ = state;
  return !saysTheSame;
}

int TCurve::ReloadResource() {
  const auto lock = GetLibrary()->LockLoading();
  if (name_.empty() || MavelResourceIsChanged(resource_)) return 0;
  const auto read = MavelResourceOpen(files_, name_, IsReference());
  // Whoever holds an unchanged curve keeps it.
  if (!read || !resource_ || read->stored != resource_->stored) resource_ = read;
  return read ? 0 : -1;
}

std::optional<ByteTable> TCurve::GetByteTable(const Mavel::Question& question, int noInk, int solid) {
  const ToneCurve correction = Mavel::CorrectionFor(GetResourceHandle(), question);
  return correction ? std::optional(MakeByteTable(correction, noInk, solid)) : std::nullopt;
}

int TCurve::GetCompensationTable(std::span<double> table, const Mavel::Question& question) {
  const int status = MavelResourceGetCompensationTable(GetResourceHandle(), question, table);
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
  if (files_) return files_->PathOf({name_, IsReference()});
  error_mess_fl("TCurve::GetPathToCurveResource : path to curve " + name_ + " not found.");
  return {};
}

std::string TCurve::GetContentHash(bool& failed) const {
  const auto content = ReadFile(GetPathToCurveResource());
  failed = !content;
  return content ? MD5String(*content) : std::string();
}

std::int64_t TCurve::GetModifiedDate() const {
  std::int64_t time = -1;
  GetFileModificationTime(time, GetPathToCurveResource());
  return time;
}

bool TCurve::WriteResourceContent(std::ostream& out) const {
  const auto content = ReadFile(GetPathToCurveResource());
  return content && out.write(content->data(), static_cast<std::streamsize>(content->size()));
}

}  // namespace TQor
