#include "server/http_server.h"

#include <algorithm>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/signal_set.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/url/parse.hpp>
#include <exception>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <type_traits>
#include <vector>

#include "platform/cloud/local/rights.h"
#include "platform/cloud/local/streams.h"
#include "platform/text/words.h"
#include "server/answer.h"
#include "server/log_line.h"
#include "server/shares.h"

namespace Server {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using asio::awaitable;
using asio::use_awaitable;
using asio::ip::tcp;
using boost::system::error_code;
using Cloud::Local::Allowance;
using Cloud::Local::Database;
using Cloud::Local::kPart;
using Cloud::Local::Refused;
using Cloud::Local::Storage;
using Parser = http::request_parser<http::empty_body>;  // of heads; bodies are read as they are
using SecureStream = asio::ssl::stream<beast::tcp_stream>;

using Clock = std::chrono::steady_clock;

constexpr std::size_t kStep = 65'536;  // bytes that have a time limit together

// Bytes of calls above kStep that are at work at a time: each takes many times its size. The few that are
// huge have a room of their own, which one of them can fill for as long as a call may take.
constexpr std::size_t kRoomForCalls = 16'000'000, kHuge = 4'000'000;

// Bytes of memory that all uploads share. The more of a stream is stored at once, the less often the disk is
// waited for; but each upload may always hold one part.
constexpr std::size_t kRoomForUploads = 50'000'000;

template <class Work>
awaitable<std::invoke_result_t<Work&>> Carry(Work work) {
  co_return work();
}

// Work on the storage, which counts towards the share of whoever it is for. What it waits for others doesn't.
class Effort {
 public:
  explicit Effort(Share& share, Allowance allowance = {.time = std::chrono::hours(1), .memory = SIZE_MAX})
      : allowance(allowance), share_(share) {}
  ~Effort() { share_.AddWork(time_ - allowance.waited); }
  Effort(const Effort&) = delete;

  // On any thread.
  template <class Work>
  void Do(Work&& work) {
    struct Watch {
      ~Watch() { time += Clock::now() - begin; }
      Clock::duration& time;
      const Clock::time_point begin = Clock::now();
    };
    const Watch watch{time_};
    work();
  }

  Allowance allowance;

 private:
  Share& share_;
  Clock::duration time_{};
};

// Of somebody who hasn't shown yet that he belongs here. What is wrong with the storage is not for him.
struct RefusedStranger : Refused {};

// What all connections share. Its own thread alone uses it, but for the storage.
struct Site {
  Site(const Settings& settings, std::shared_ptr<Storage> storage)
      : limits(settings.limits),
        log(settings.log),
        storage(std::move(storage)),
        shares(settings.limits.requests) {}

  // The result of work on the storage, on a thread that may wait.
  template <class Work>
  auto Await(asio::thread_pool& threads, Work work) {
    // GCC 12 destroys some temporary objects of an expression with co_await twice.
    static_assert(std::is_trivially_destructible_v<Work>, "Work that is awaited refers to what it needs");
    return asio::co_spawn(threads, Carry(std::move(work)), use_awaitable);
  }
  // The same in a transaction, to find out who somebody is; throws RefusedStranger.
  template <class Work>
  auto Transact(Storage::Purpose purpose, Work work) {
    return Await(purpose == Storage::Purpose::Read ? readers : writers, [this, purpose, work]() mutable {
      std::invoke_result_t<Work&, Database&> result;
      const auto refused = storage->Transact(purpose, [&](Database& database) { result = work(database); });
      if (refused) throw RefusedStranger{*refused};
      return result;
    });
  }
  // For whoever changes this repository or stream.
  Room& TurnToWrite(const std::string& changed) {
    return turnsToWrite[storage->HasOneWriter() ? 0
                                                : std::hash<std::string>()(changed) % turnsToWrite.size()];
  }

  const Limits limits;
  const std::function<void(const std::string&)> log;
  const std::shared_ptr<Storage> storage;
  std::size_t connections = 0;
  struct Idle {
    beast::tcp_stream* stream;
    const Share* share;
  };
  std::vector<Idle> idle;  // wait for a request, the longest first
  bool isStopping = false;
  Clock::time_point end = Clock::time_point::max();  // of all requests, when it is stopping
  Shares shares;
  Room largeCalls{kRoomForCalls / 2}, hugeCalls{kRoomForCalls};
  std::vector<Room> turnsToWrite = std::vector<Room>(256);
  asio::thread_pool readers{8}, writers{8};
};

// While it lives, the connection may be closed: nothing that was asked for is on its way.
class Waiting {
 public:
  Waiting(Site& site, beast::tcp_stream& stream, Share& share) : site_(site), stream_(stream), share_(share) {
    site_.idle.push_back({&stream_, &share_});
    ++share_.idle;
  }
  ~Waiting() {
    std::erase_if(site_.idle, [&](const Site::Idle& idle) { return idle.stream == &stream_; });
    --share_.idle;
  }
  Waiting(const Waiting&) = delete;

 private:
  Site& site_;
  beast::tcp_stream& stream_;
  Share& share_;
};

std::string Token(const Parser& request) {
  constexpr std::string_view scheme = "Bearer ";
  const std::string_view text = request.get()[http::field::authorization];
  return std::string(beast::iequals(text.substr(0, scheme.size()), scheme) ? text.substr(scheme.size())
                                                                           : std::string_view());
}

std::size_t BodySize(const Parser& request) {
  const auto size = request.content_length();
  if (!size) throw Refused{411, "The request doesn't tell the length of its body"};
  return *size;
}

// Of a stream.
std::string StreamAddress(const Parser& request) {
  const std::string_view target = request.get().target();
  if (!target.starts_with("/?")) throw Refused{404, "Nothing is here"};
  return std::string(target);
}

// One client. Whatever the network does wrong ends it by an exception.
template <class Stream>
class Connection {
 public:
  Connection(Site& site, Stream stream)
      : site_(site), stream_(std::move(stream)), share_(site.shares.Of(Network())) {
    ++site_.connections;
  }
  ~Connection() { --site_.connections; }
  Connection(const Connection&) = delete;

  awaitable<void> Serve() {
    co_await Greet();
    bool goesOn = true;
    while (goesOn && !site_.isStopping) {
      Parser request;
      co_await ReadHead(request);
      goesOn = co_await Answer(request);
    }
  }

 private:
  beast::tcp_stream& Lowest() { return beast::get_lowest_layer(stream_); }

  // For the next step on the network.
  void LimitStep(std::chrono::milliseconds time) {
    CheckEnd();
    Lowest().expires_at(std::min(Clock::now() + time, site_.end));
  }
  void CheckEnd() const {
    if (Clock::now() >= site_.end) throw boost::system::system_error(beast::error::timeout);
  }

  awaitable<void> Greet() {
    if constexpr (std::is_same_v<Stream, SecureStream>) {
      const Waiting waiting(site_, Lowest(), *share_);
      LimitStep(site_.limits.head);
      co_await stream_.async_handshake(asio::ssl::stream_base::server, use_awaitable);
    }
  }

  awaitable<void> ReadHead(Parser& request) {
    const Waiting waiting(site_, Lowest(), *share_);
    LimitStep(site_.limits.head);
    request.body_limit(boost::none);  // each method has its own
    co_await http::async_read_header(stream_, buffer_, request, use_awaitable);
    bodyLeft_ = request.content_length().value_or(request.is_done() ? 0 : 1);
  }

  // False when the connection is of no more use.
  awaitable<bool> Answer(Parser& request) {
    LogLine line;
    line.client = ClientOf(request);
    line.deeds = {{std::string(request.get().method_string()), {}, 0}};
    isAnswered_ = false;
    std::optional<Refused> refused;
    std::exception_ptr loss;
    try {
      co_await Do(request, line);
    } catch (const RefusedStranger& refusal) {
      refused = refusal;
      line.deeds.front().End(refusal.status, refusal.message);
      if (refusal.status >= 500) refused->message = "The repository is out of order";
    } catch (const Refused& refusal) {
      refused = refusal;
      line.deeds.front().End(refusal.status, refusal.message);
    } catch (const std::exception&) {
      loss = std::current_exception();
    }
    site_.log(ToText(line));
    if (loss) std::rethrow_exception(loss);
    if (refused && isAnswered_) co_return false;  // a stream was replaced while it was read
    if (refused && refused->status == kTooManyRequests) co_await Pause(std::chrono::seconds(1));
    if (refused) co_await Refuse(request, *refused);
    if (bodyLeft_ > 0) co_await Drain();
    co_return bodyLeft_ == 0 && request.keep_alive();
  }

  awaitable<void> Do(Parser& request, LogLine& line) {
    switch (request.get().method()) {
      case http::verb::post:
        return Call(request, line);
      case http::verb::put:
        return Receive(request, line);
      case http::verb::get:
        return Deliver(request, line);
      default:
        throw Refused{405, "Requests are POST, PUT and GET"};
    }
  }

  awaitable<void> Call(Parser& request, LogLine& line) {
    const std::string token = Token(request);
    const std::size_t size = BodySize(request);
    if (request.get().target() != "/") throw Refused{404, "Nothing is here"};
    if (size > site_.limits.call) throw Refused{413, "The call is too large"};
    line.user = co_await site_.Transact(
        Storage::Purpose::Read, [&](Database& database) { return Cloud::Local::SignIn(database, token); });
    share_ = site_.shares.Of(line.user);
    const Share::Request begun(*share_);
    co_await Invite(request);
    line.bytes = size;
    Answered answered;
    Room::Part outgoing(share_->answers);
    co_await AnswerCall(token, size, answered, outgoing);
    line.deeds = std::move(answered.deeds);
    co_await Send(request, 200, "application/json", answered.text);
  }

  awaitable<void> AnswerCall(const std::string& token, std::size_t size, Answered& answered,
                             Room::Part& outgoing) {
    Room::Part incoming(share_->calls), turn(share_->turn),
        large(size > kHuge ? site_.hugeCalls : site_.largeCalls);
    co_await incoming.Take(size);
    std::string text = co_await ReadBody(size);
    co_await TakeTurn(turn);
    if (size > kStep) co_await large.Take(size);

    Effort effort(*share_, {.time = site_.limits.work, .memory = site_.limits.answer});
    Cloud::Local::LocalBackend repository({}, site_.storage, token, &effort.allowance);
    std::optional<Server::Call> call;
    const auto answer = [&] {
      answered = call->Answer(repository);
      call.reset();  // here: the network's thread has no time for large ones
    };
    const auto read = [&] {
      call.emplace(std::move(text));
      if (call->Changes().empty()) answer();
    };
    co_await site_.Await(site_.readers, [&] { effort.Do(read); });
    if (call) {
      Room::Part turnToWrite(site_.TurnToWrite(call->Changes()));
      co_await turnToWrite.Take(1);
      co_await site_.Await(site_.writers, [&] { effort.Do(answer); });
    }
    // Nobody else waits for a client who doesn't read his answers.
    large.GiveBack();
    co_await outgoing.Take(answered.text.size());
  }

  awaitable<void> TakeTurn(Room::Part& turn) {
    co_await turn.Take(1);
    CheckEnd();
    const auto rest = share_->Rest(site_.shares.CountActive());
    if (rest == Clock::duration::zero() || site_.isStopping) co_return;
    asio::steady_timer pause(stream_.get_executor(), rest);
    co_await pause.async_wait(use_awaitable);
  }

  awaitable<void> Receive(Parser& request, LogLine& line) {
    const std::string address = StreamAddress(request), id = Cloud::Local::IdentifierIn(address);
    const std::size_t size = BodySize(request);
    Cloud::Local::Upload upload(id, size);
    const Cloud::Local::Stream stream = co_await site_.Transact(
        Storage::Purpose::Read,
        [&](Database& database) { return Cloud::Local::FindUpload(database, address); });
    line.deeds.front().target = stream.node;
    share_ = site_.shares.Of(stream.user);
    const Share::Request begun(*share_);
    co_await Invite(request);
    do {
      const std::size_t room = std::clamp(kRoomForUploads / site_.connections, kPart, Share::kMemory / 4);
      const std::size_t next = std::min(size - line.bytes, room);
      Room::Part incoming(share_->uploads), turn(share_->turn), turnToWrite(site_.TurnToWrite(id));
      co_await incoming.Take(next);
      const std::string bytes = co_await ReadBody(next);
      co_await TakeTurn(turn);
      co_await turnToWrite.Take(1);
      co_await Transact(Storage::Purpose::Write,
                        [&](Database& database) { upload.Add(database, line.bytes, bytes); });
      line.bytes += next;
    } while (line.bytes < size);
    line.deeds.front().status = 200;
    co_await Send(request, 200, "text/plain", {});
  }

  awaitable<void> Deliver(Parser& request, LogLine& line) {
    const std::string address = StreamAddress(request), id = Cloud::Local::IdentifierIn(address);
    const Cloud::Local::Stream stream = co_await site_.Transact(
        Storage::Purpose::Read,
        [&](Database& database) { return Cloud::Local::FindStream(database, address); });
    line.deeds.front().target = stream.node;
    share_ = site_.shares.Of(stream.user);
    const Share::Request begun(*share_);
    const auto size = static_cast<std::size_t>(stream.size);
    co_await SendHead(request, 200, "application/octet-stream", size);
    while (line.bytes < size) {
      Room::Part outgoing(share_->answers), turn(share_->turn);
      co_await TakeTurn(turn);
      co_await outgoing.Take(std::min(size - line.bytes, kPart));
      std::string part;
      co_await Transact(Storage::Purpose::Read, [&](Database& database) {
        part.clear();
        Cloud::Local::ReadPart(database, id, static_cast<std::int64_t>(line.bytes), part);
      });
      turn.GiveBack();
      co_await SendBytes(part);
      line.bytes += part.size();
    }
    line.deeds.front().status = 200;
  }

  // In a transaction, for this client.
  template <class Work>
  awaitable<void> Transact(Storage::Purpose purpose, Work work) {
    Effort effort(*share_);
    std::optional<Refused> refused;
    const auto transact = [&] { refused = site_.storage->Transact(purpose, work, &effort.allowance); };
    co_await site_.Await(purpose == Storage::Purpose::Read ? site_.readers : site_.writers,
                         [&] { effort.Do(transact); });
    if (refused) throw *refused;
  }

  // Clients with much to send ask first whether it is wanted.
  awaitable<void> Invite(const Parser& request) {
    if (beast::iequals(request.get()[http::field::expect], "100-continue"))
      co_await SendBytes("HTTP/1.1 100 Continue\r\n\r\n");
  }

  // The next bytes of a body that has so many.
  awaitable<std::string> ReadBody(std::size_t size) {
    std::string bytes;
    bytes.reserve(size);
    bytes.resize(std::min(size, buffer_.size()));  // came with the head
    buffer_.consume(asio::buffer_copy(asio::buffer(bytes), buffer_.data()));
    while (bytes.size() < size) {
      const std::size_t begin = bytes.size();
      bytes.resize(std::min(size, begin + kStep));
      LimitStep(site_.limits.step);
      co_await asio::async_read(stream_, asio::buffer(bytes.data() + begin, bytes.size() - begin),
                                use_awaitable);
    }
    bodyLeft_ -= size;
    co_return bytes;
  }

  awaitable<void> Send(const Parser& request, int status, const char* type, std::string_view text) {
    co_await SendHead(request, status, type, text.size());
    co_await SendBytes(text);
  }

  // Nothing has begun any more: whoever doesn't read why, signed in or not, takes no room from others. The
  // text may repeat what a call says.
  awaitable<void> Refuse(const Parser& request, const Refused& refused) {
    constexpr std::size_t kLongest = 3000;
    const std::string text(CutText(refused.message, kLongest));
    const Waiting waiting(site_, Lowest(), *share_);
    co_await Send(request, refused.status, "text/plain; charset=utf-8", text);
  }

  awaitable<void> SendHead(const Parser& request, int status, const char* type, std::size_t size) {
    isAnswered_ = true;
    http::response<http::empty_body> head;
    head.result(static_cast<unsigned>(status));
    head.set(http::field::content_type, type);
    head.content_length(size);
    head.keep_alive(bodyLeft_ == 0 && request.keep_alive() && !site_.isStopping);
    http::response_serializer<http::empty_body> serializer(head);
    LimitStep(site_.limits.step);
    co_await http::async_write_header(stream_, serializer, use_awaitable);
  }

  awaitable<void> SendBytes(std::string_view bytes) {
    for (; !bytes.empty(); bytes.remove_prefix(std::min(kStep, bytes.size()))) {
      LimitStep(site_.limits.step);
      co_await asio::async_write(stream_, asio::buffer(bytes.data(), std::min(kStep, bytes.size())),
                                 use_awaitable);
    }
  }

  // A connection that is closed while bytes come in loses the answer that explains why. Each user has one at
  // a time that isn't, and it costs little.
  awaitable<void> Drain() {
    Room::Part drain(share_->drain);
    if (!drain.TryTake()) co_return;
    Lowest().socket().shutdown(tcp::socket::shutdown_send);
    std::string bytes(kStep, '\0');
    const auto end = Clock::now() + std::chrono::seconds(2);
    while (Clock::now() < end) {
      Lowest().expires_at(end);
      co_await Lowest().async_read_some(asio::buffer(bytes), use_awaitable);
      co_await Pause(std::chrono::milliseconds(1));
    }
  }

  // Whoever needs the connection more may have it meanwhile.
  awaitable<void> Pause(std::chrono::milliseconds time) {
    const Waiting waiting(site_, Lowest(), *share_);
    asio::steady_timer pause(stream_.get_executor(), time);
    co_await pause.async_wait(use_awaitable);
  }

  asio::ip::address Address() {
    error_code unknown;
    return Lowest().socket().remote_endpoint(unknown).address();
  }

  // Only a proxy on this machine is believed whom it has forwarded. Each adds one at the end.
  std::string ClientOf(const Parser& request) {
    const asio::ip::address address = Address();
    const auto [first, last] = request.get().equal_range("X-Forwarded-For");
    if (!address.is_loopback() || first == last) return address.to_string();
    const std::string_view all = std::prev(last)->value();
    const std::string_view told = all.substr(all.find_last_of(", ") + 1);
    error_code isNone;
    const auto client = asio::ip::make_address(told, isNone);
    return isNone ? address.to_string() : client.to_string();
  }

  // What one site has of the internet: whole networks of IPv6 go to a single one.
  std::string Network() {
    const asio::ip::address address = Address();
    if (!address.is_v6() || address.to_v6().is_v4_mapped()) return address.to_string();
    auto bytes = address.to_v6().to_bytes();
    std::fill(bytes.begin() + 8, bytes.end(), 0);
    return asio::ip::address_v6(bytes).to_string();
  }

  Site& site_;
  Stream stream_;
  beast::flat_buffer buffer_;  // what has come, but isn't read
  std::uint64_t bodyLeft_ = 0;
  bool isAnswered_ = false;
  std::shared_ptr<Share> share_;  // of whoever has asked for something last; at first of the client's network
};

template <class Stream>
awaitable<void> Serve(Site& site, Stream stream) {
  Connection<Stream> connection(site, std::move(stream));
  co_await connection.Serve();
}

tcp::endpoint ToEndpoint(const std::string& address) {
  const auto authority = boost::urls::parse_authority(address);
  error_code failure;
  if (authority && authority->has_port() && !authority->has_userinfo()) {
    const auto host = asio::ip::make_address(std::string(authority->host_address()), failure);
    if (!failure) return {host, authority->port_number()};
  }
  throw std::runtime_error("Not an address with a port, such as 0.0.0.0:443 or [::1]:8443: " + address);
}

void Check(const error_code& failure, const std::string& what) {
  if (failure) throw std::runtime_error(what + ": " + failure.message());
}

std::unique_ptr<asio::ssl::context> ReadCertificate(const Settings& settings) {
  if (settings.certificate.empty() && settings.key.empty()) return nullptr;
  auto context = std::make_unique<asio::ssl::context>(asio::ssl::context::tls_server);
  context->set_options(asio::ssl::context::no_tlsv1 | asio::ssl::context::no_tlsv1_1);
  error_code failure;
  context->use_certificate_chain_file(settings.certificate, failure);
  Check(failure, "The certificate can't be read from \"" + settings.certificate + "\"");
  context->use_private_key_file(settings.key, asio::ssl::context::pem, failure);
  Check(failure, "The certificate's key can't be read from \"" + settings.key + "\"");
  return context;
}

}  // namespace

class HttpServer::Listener {
 public:
  Listener(const Settings& settings, std::shared_ptr<Storage> storage)
      : settings_(settings), site_(settings, std::move(storage)), secure_(ReadCertificate(settings)) {
    const tcp::endpoint endpoint = ToEndpoint(settings.address);
    if (!secure_ && !endpoint.address().is_loopback())
      throw std::runtime_error("Without a certificate only this machine is served, at 127.0.0.1 or [::1]");
    Listen(endpoint);
    asio::co_spawn(network_, Accept(), asio::detached);
    AwaitHangup();
    signals_.async_wait([this](error_code failure, int) {
      if (!failure) End();
    });
  }

  const std::string& Address() const { return address_; }
  void Run() { network_.run(); }
  void Stop() {
    asio::post(network_, [this] { End(); });
  }

 private:
  void Listen(const tcp::endpoint& endpoint) {
    const std::string text = "Nobody can be served at this address";
    error_code failure;
    acceptor_.open(endpoint.protocol(), failure);
    Check(failure, text);
    acceptor_.set_option(tcp::acceptor::reuse_address(true));
    acceptor_.bind(endpoint, failure);
    Check(failure, text);
    acceptor_.listen(asio::socket_base::max_listen_connections, failure);
    Check(failure, text);
    std::ostringstream address;
    address << (secure_ ? "https://" : "http://") << acceptor_.local_endpoint();
    address_ = address.str();
  }

  void AwaitHangup() {
    hangups_.async_wait([this](error_code failure, int) {
      if (failure) return;
      if (secure_) RenewCertificate();
      AwaitHangup();
    });
  }

  // Connections that are there keep the one they have.
  void RenewCertificate() {
    Deed deed{"ReadCertificate", settings_.certificate, 200};
    try {
      secure_ = ReadCertificate(settings_);
    } catch (const std::runtime_error& failure) {
      deed = {deed.operation, failure.what(), 500};
    }
    site_.log(ToText({.client = "-", .user = {}, .deeds = {deed}}));
  }

  void End() {
    site_.isStopping = true;
    site_.end = Clock::now() + site_.limits.end;
    signals_.cancel();
    hangups_.cancel();
    acceptor_.close();
    for (const Site::Idle& idle : site_.idle) idle.stream->close();
  }

  awaitable<void> Accept() {
    while (acceptor_.is_open()) {
      error_code failure;
      tcp::socket socket = co_await acceptor_.async_accept(asio::redirect_error(use_awaitable, failure));
      if (!failure) {
        Admit(std::move(socket));
      } else if (acceptor_.is_open()) {  // the system has no more files or memory at this moment
        asio::steady_timer pause(network_, std::chrono::milliseconds(100));
        co_await pause.async_wait(use_awaitable);
      }
    }
  }

  // Among too many, whoever has most of the silent ones makes room, by the one that is silent for longest.
  bool MakeRoom() {
    const auto closed =
        std::ranges::max_element(site_.idle, {}, [](const Site::Idle& idle) { return idle.share->idle; });
    if (closed == site_.idle.end()) return false;
    closed->stream->close();
    site_.idle.erase(closed);
    return true;
  }

  void Admit(tcp::socket socket) {
    if (site_.connections >= site_.limits.connections && !MakeRoom()) return;
    error_code ignored;
    socket.set_option(tcp::no_delay(true), ignored);
    beast::tcp_stream stream(std::move(socket));
    if (secure_)
      asio::co_spawn(network_, Serve(site_, SecureStream(std::move(stream), *secure_)), asio::detached);
    else
      asio::co_spawn(network_, Serve(site_, std::move(stream)), asio::detached);
  }

  const Settings settings_;
  Site site_;
  std::unique_ptr<asio::ssl::context> secure_;
  asio::io_context network_{1};
  tcp::acceptor acceptor_{network_};
  std::string address_;
  asio::signal_set signals_{network_, SIGTERM, SIGINT}, hangups_{network_, SIGHUP};
};

HttpServer::HttpServer(const Settings& settings, std::shared_ptr<Storage> storage)
    : listener_(std::make_unique<Listener>(settings, std::move(storage))) {}
HttpServer::~HttpServer() = default;

std::string HttpServer::Address() const { return listener_->Address(); }
void HttpServer::Run() { listener_->Run(); }
void HttpServer::Stop() { listener_->Stop(); }

}  // namespace Server
