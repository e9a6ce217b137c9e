#include <cstdint>
#include <cstdlib>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"

// Whatever record a document gives comes back equal, and its texts may be taken for dates.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using TQor::TCloudColorObjectMetaData;
  const auto document = nlohmann::json::parse(data, data + size, nullptr, false);
  if (document.is_discarded()) return 0;
  const auto record = TCloudColorObjectMetaData::FromJson(document);
  const auto written = record.ToJson();
  if (TCloudColorObjectMetaData::FromJson(written).ToJson() != written) std::abort();
  const std::int64_t date = TQor::Cloud::ParseIsoDateTime(record.nodeId);
  if (TQor::Cloud::ParseIsoDateTime(TQor::Cloud::FormatIsoDateTime(date)) != date) std::abort();
  return 0;
}
