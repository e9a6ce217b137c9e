#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <string>

namespace Cloud::Local {
class Storage;
}

namespace Server {

struct Limits {
  std::size_t connections = 900;    // below the files that a process may open, which are 1024 on most systems
  std::size_t requests = 100;       // that one user has begun
  std::size_t call = 16'000'000;    // bytes
  std::size_t answer = 48'000'000;  // bytes of memory
  std::chrono::milliseconds work{10'000};  // for one call, while nobody else is waited for
  std::chrono::milliseconds head{60'000};  // from the end of an answer to the end of the next request's head
  std::chrono::milliseconds step{30'000};  // for each 64 KB of a body, on their way in or out
  std::chrono::milliseconds end{30'000};   // for what has begun when the server is told to stop
};

struct Settings {
  std::string address;  // "0.0.0.0:443", "[::1]:0"; port 0 is a free one
  std::string certificate,
      key;  // PEM files; without them connections are plain, and come from this machine alone
  std::function<void(const std::string&)> log;  // takes whole lines, with their ends
  Limits limits = {};
};

// A repository for clients elsewhere, over HTTP. "POST /" takes a call as JSON, see wire.h, and the token of
// its user; "PUT /?ID" and "GET /?ID" carry streams. What goes wrong on the way to an answer is a status of
// HTTP, and a text.
//
// One thread serves all connections, so that slow ones cost none; work on the storage has threads of its own.
// Users have equal shares of both, see shares.h, and a call that takes more than its limits is refused (413).
class HttpServer {
 public:
  // Listens. Throws std::runtime_error for settings that can't be used.
  HttpServer(const Settings& settings, std::shared_ptr<Cloud::Local::Storage> storage);
  ~HttpServer();

  std::string Address() const;  // "https://127.0.0.1:8443"
  // Until Stop, SIGTERM or SIGINT; then requests that have begun are answered first, as far as their clients
  // and their turns allow it in time. SIGHUP reads the certificate again, for new connections.
  void Run();
  void Stop();  // from any thread

 private:
  class Listener;
  std::unique_ptr<Listener> listener_;
};

}  // namespace Server
