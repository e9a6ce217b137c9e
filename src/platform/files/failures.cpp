#include "platform/files/failures.h"

#include <string>

#include "platform/text/reasons.h"

void KeepFailure(std::string_view kind, const fs::path& path, std::string_view done, int cause) {
  std::string text = "The ";
  text.append(kind).append(" ").append(path.native()).append(" could not be ").append(done);
  KeepReason(text + ": " + std::generic_category().message(cause) + ".");
}
