#include "platform/cloud/backend.h"

#include <algorithm>
#include <type_traits>

#include "platform/text/messages.h"

namespace Cloud {
namespace {

template <class What, class... Kinds>
constexpr bool kIsAnyOf = (std::is_same_v<What, Kinds> || ...);

}  // namespace

bool OnlyReads(const RepoAPIFunction& request) {
  return std::visit(
      [](const auto& what) {
        using What = std::decay_t<decltype(what)>;
        if constexpr (std::is_same_v<What, Requests::Bulk>)
          return std::ranges::all_of(what.requests,
                                     [](const auto& child) { return OnlyReads(*child.second); });
        else
          return kIsAnyOf<What, Requests::GetNode, Requests::GetProperty, Requests::GetContent,
                          Requests::GetUserRoles, Requests::GetACL>;
      },
      request.Data().what);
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
