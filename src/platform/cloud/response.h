#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

namespace Cloud {

// The answer to a request: a status in the manner of HTTP, and a result when that is 200.
//
//   200        done
//   303        GetContent only: the message is the stream's address
//   401        token missing, unknown, expired or revoked
//   403        the signed-in user lacks the right, or does not belong to the account
//   404        no such node, parent, property, stream, account, repository or principal
//   409        the name is taken, the target lies inside the node itself, or the property name belongs to the
//              repository
//   412        the identifier, state or size given is not the one found
//   413, 422   content above 900,000,000 bytes, or what costs too much; no UTF-8, a value of the wrong kind
//   424        not done, or undone, because another request of the same bulk failed
//   500        the repository's storage cannot be read or written
//   503        no repository at this domain, no network, or it stayed busy for 30 s
//
// Callers read 400 as "cancelled" and 420 as "try again"; repositories never answer either.
template <class T>
class TResponse {
 public:
  explicit TResponse(T result) : result_(std::move(result)) {}
  TResponse(int status, std::string message) : status_(status), message_(std::move(message)) {}

  int status() const { return status_; }
  const std::string& message() const { return message_; }
  const T& result() const {
    if (!result_)
      throw std::runtime_error(
          "Cannot get result from Response when status is not 200. "
          "Check on this first and call .message() for other statusses.");
    return *result_;
  }
  // For who alone has the response; it is left without one.
  T TakeResult() {
    result();
    return std::move(*result_);
  }

 private:
  int status_ = 200;
  std::string message_;
  std::optional<T> result_;
};

}  // namespace Cloud
