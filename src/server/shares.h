#pragma once

#include <boost/asio/awaitable.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <cstddef>
#include <deque>
#include <map>
#include <memory>
#include <string>

// How people who don't know each other share a server: whoever asks for much waits for himself. All of it
// belongs to one thread.
namespace Server {

// Something that several may have parts of, in the order in which they ask.
class Room {
 public:
  explicit Room(std::size_t size = 1) : size_(size) {}
  Room(const Room&) = delete;

  // Given back with the object, at the latest. One that is larger than the room takes all of it.
  class Part {
   public:
    explicit Part(Room& room) : room_(room) {}
    ~Part() { GiveBack(); }
    Part(const Part&) = delete;

    boost::asio::awaitable<void> Take(std::size_t size);
    bool TryTake();  // a part of 1, without waiting
    void GiveBack();

   private:
    friend class Room;
    Room& room_;
    std::size_t size_ = 0;
    bool isTaken_ = false;
    boost::asio::steady_timer* bell_ = nullptr;  // of one who waits
  };

 private:
  void Admit();

  const std::size_t size_;
  std::size_t taken_ = 0;
  std::deque<Part*> waiting_;
};

inline constexpr int kTooManyRequests = 429;

// What one user has of the server. Of his calls one is at work at a time; the others wait for it, however
// many connections he opens.
class Share {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr std::size_t kMemory = 32'000'000;

  explicit Share(std::size_t mostRequests) : mostRequests_(mostRequests) {}

  // One that he has begun. Throws Refused when there are too many.
  class Request {
   public:
    explicit Request(Share& share);
    ~Request() { --share_.requests_; }
    Request(const Request&) = delete;

   private:
    Share& share_;
  };

  // For how long his next call lets others go first, when so many users are there. Who is alone never waits,
  // nor does who works less than others can.
  Clock::duration Rest(std::size_t users);
  void AddWork(Clock::duration time);
  bool IsActive() const { return requests_ > 0 || Clock::now() - worked_ < std::chrono::seconds(1); }
  bool IsForgotten() const { return requests_ == 0 && Clock::now() - worked_ > std::chrono::minutes(1); }

  std::size_t idle = 0;  // connections on which nothing has been asked for
  Room turn, drain;
  // On their way, in bytes. Streams that come in slowly keep no calls waiting.
  Room calls{kMemory}, uploads{kMemory}, answers{kMemory};

 private:
  const std::size_t mostRequests_;
  std::size_t requests_ = 0;
  Clock::duration debt_{};  // work beyond his part, at the time below
  Clock::time_point reckoned_{}, worked_{};
};

class Shares {
 public:
  // How many requests each may have begun at a time.
  explicit Shares(std::size_t mostRequests) : mostRequests_(mostRequests) {}

  // Of a user, or of the network of those who haven't signed in.
  std::shared_ptr<Share> Of(const std::string& user);
  std::size_t CountActive();

 private:
  const std::size_t mostRequests_;
  std::map<std::string, std::shared_ptr<Share>> shares_;
  Share::Clock::time_point counted_{};
  std::size_t active_ = 0;
};

}  // namespace Server
