#include "platform/cloud/bad_network.h"

#include <array>
#include <atomic>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <random>
#include <thread>

// GCC takes apart the two functions that give memory to a coroutine and take it back, and then warns of it.
#pragma GCC diagnostic ignored "-Wmismatched-new-delete"

namespace asio = boost::asio;
using asio::awaitable;
using asio::use_awaitable;
using asio::ip::tcp;

namespace {

struct Link {
  tcp::socket client, server;
  std::size_t left;  // bytes, both ways together
};

}  // namespace

class BadNetwork::Relay {
 public:
  explicit Relay(tcp::endpoint server) : server_(server) {
    asio::co_spawn(context_, Accept(), asio::detached);
    thread_ = std::jthread([this] { context_.run(); });
  }
  ~Relay() { context_.stop(); }

  unsigned short Port() const { return acceptor_.local_endpoint().port(); }
  int CountCuts() const { return cuts_; }

 private:
  awaitable<void> Accept() {
    // A handshake takes 2,000 bytes, a call as many.
    std::uniform_int_distribution<std::size_t> moment(0, 50'000);
    for (;;) {
      tcp::socket client = co_await acceptor_.async_accept(use_awaitable);
      const auto link = std::make_shared<Link>(std::move(client), tcp::socket(context_), moment(random_));
      asio::co_spawn(context_, Connect(link), asio::detached);
    }
  }

  awaitable<void> Connect(std::shared_ptr<Link> link) {
    co_await link->server.async_connect(server_, use_awaitable);
    for (tcp::socket* const end : {&link->client, &link->server}) end->set_option(tcp::no_delay(true));
    asio::co_spawn(context_, Carry(link, link->client, link->server), asio::detached);
    asio::co_spawn(context_, Carry(link, link->server, link->client), asio::detached);
  }

  awaitable<void> Carry(std::shared_ptr<Link> link, tcp::socket& from, tcp::socket& to) {
    std::array<char, 4096> bytes;
    try {
      while (link->left > 0) {
        const std::size_t most = std::min(bytes.size(), link->left);
        const std::size_t size = co_await from.async_read_some(asio::buffer(bytes, most), use_awaitable);
        link->left -= std::min(size, link->left);
        co_await asio::async_write(to, asio::buffer(bytes, size), use_awaitable);
      }
      ++cuts_;
    } catch (const boost::system::system_error&) {  // one side has gone
    }
    link->client.close();
    link->server.close();
  }

  asio::io_context context_;
  const tcp::endpoint server_;
  tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
  std::mt19937 random_{std::random_device{}()};
  std::atomic<int> cuts_ = 0;
  std::jthread thread_;
};

BadNetwork::BadNetwork(const std::string& domain)
    : relay_(std::make_unique<Relay>(
          tcp::endpoint(asio::ip::address_v4::loopback(),
                        static_cast<unsigned short>(std::stoi(domain.substr(domain.rfind(':') + 1)))))) {}
BadNetwork::~BadNetwork() = default;

std::string BadNetwork::Domain() const { return "https://127.0.0.1:" + std::to_string(relay_->Port()); }
int BadNetwork::CountCuts() const { return relay_->CountCuts(); }
