#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {

// Fields that every node has from the repository; no property may take such a name.
bool IsRepositoryField(std::string_view name);

// Bytes of memory that the properties of one node take at most. Servers answer more than that at once, so
// nothing is taken in that nobody can read.
inline constexpr std::size_t kLargestNode = 24'000'000;

// The nodes of these accounts that the user may read and that match. Refuses what has too many terms or
// fields.
Hits Search(Database& database, Pages& pages, const std::vector<View>& views, const Query& query,
            const std::vector<Field>& fields, int limit, const std::string& after);

}  // namespace Cloud::Local
