#pragma once

#include <stop_token>
#include <string>

// HTTP to repository servers. Certificates and host names are always checked, redirections never followed,
// and plain http goes to this machine alone. Connections are kept for the next call of any thread.
//
// Whatever is lost on the way is sent again for some seconds: callers see to it that this does no harm. A
// server that could not be reached, or said nothing, is not waited for again within a minute.
namespace Cloud::Http {

// A connection on which no more than this moves is given up. Repositories wait for others for half as long.
// Only tests change it, as they have less time.
struct Standstill {
  long bytesPerSecond = 1, seconds = 60;
};
inline Standstill standstill;

struct Reply {
  int status;        // 503 when no repository answers
  std::string body;  // of another status than 200: a text that tells why
};

// The token goes to the domain alone: "https://colour.example.com", or the name of a host.
Reply Post(const std::string& domain, const std::string& token, const std::string& body);
// Addresses of streams are the domain, "?" and an identifier.
Reply Put(const std::string& address, const std::string& content, const std::stop_token& stop);
Reply Get(const std::string& address);

}  // namespace Cloud::Http
