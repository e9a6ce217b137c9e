#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {

// Fields that every node has from the repository; no property may take such a name.
bool IsRepositoryField(std::string_view name);

// The nodes of these accounts that the user may read and that match. Refuses what has too many terms or
// fields.
Hits Search(Database& database, Pages& pages, const std::vector<View>& views, const Query& query,
            const std::vector<Field>& fields, int limit, const std::string& after);

}  // namespace Cloud::Local
