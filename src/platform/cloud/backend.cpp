#include "platform/cloud/backend.h"

#include <algorithm>
#include <type_traits>

#include "platform/text/messages.h"

namespace Cloud {
namespace {

// With all inside of it.
template <class... Kinds>
bool IsAnyOf(const RepoAPIFunction& request) {
  return std::visit(
      [](const auto& what) {
        using What = std::decay_t<decltype(what)>;
        if constexpr (std::is_same_v<What, Requests::Bulk>)
          return std::ranges::all_of(what.requests,
                                     [](const auto& child) { return IsAnyOf<Kinds...>(*child.second); });
        else
          return (std::is_same_v<What, Kinds> || ...);
      },
      request.Data().what);
}

}  // namespace

bool OnlyReads(const RepoAPIFunction& request) {
  return IsAnyOf<Requests::GetNode, Requests::GetProperty, Requests::GetContent, Requests::GetUserRoles,
                 Requests::GetACL>(request);
}

bool OnlyRemoves(const RepoAPIFunction& request) {
  return IsAnyOf<Requests::DeleteNode, Requests::DeleteNodeById, Requests::DeleteProperty>(request);
}

Testing::Exchange Describe(const RepoAPIFunction& request) {
  return std::visit(
      [](const auto& what) {
        Testing::Exchange exchange{what.kName, {}};
        if constexpr (requires { what.path; })
          exchange.target = what.path.ToString();
        else if constexpr (requires { what.id; })
          exchange.target = what.id;
        return exchange;
      },
      request.Data().what);
}

void Backend::Tell(int status, const std::string& reason) const {
  constexpr int kNoAnswer = 503;
  error_mess_fl((status == kNoAnswer ? "No answer from the repository \"" : "The repository \"") + name +
                    "\": " + reason,
                "tqor_cloud");
}

}  // namespace Cloud
