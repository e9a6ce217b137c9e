#pragma once

#include <memory>
#include <string>

// The way to a server of this machine through a network that cuts each connection at a random moment.
class BadNetwork {
 public:
  explicit BadNetwork(const std::string& domain);
  ~BadNetwork();

  std::string Domain() const;  // of the server, as clients see it from behind the network
  int CountCuts() const;

 private:
  class Relay;
  std::unique_ptr<Relay> relay_;
};
