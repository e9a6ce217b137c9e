// 50 clients publish and fetch through one server, on this machine alone, while somebody else sends it the
// costliest calls that he can, each kind for itself. Under with_postgresql and with
// TQOR_TEST_REPOSITORY=postgresql the repository lies in PostgreSQL.
//
// Prints a line for each kind: its name, how often the clients publish and fetch in a second without it and
// beside it, and how many times as long they take. The last line is the memory that the server took at most.

#include <sys/resource.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <chrono>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "measure.h"
#include "memory.h"
#include "platform/cloud/content.h"
#include "support/cloud.h"

namespace {

using Cloud::CalibrationRoot;
using Cloud::Node;
using Cloud::Path;
using nlohmann::json;
namespace beast = boost::beast;
using boost::asio::ip::tcp;
using Clock = std::chrono::steady_clock;
using std::chrono::duration;

constexpr int kClients = 50, kConnections = 200, kTurns = 3;
constexpr std::size_t kProfile = 1'000'000;

json Done(const Cloud::Request& request) {
  const auto answer = (*request)();
  Require(answer.status() == 200, answer.message());
  return answer.result();
}

std::vector<std::pair<std::string, Node>> Inks(int count) {
  std::vector<std::pair<std::string, Node>> inks;
  for (int i = 0; i < count; ++i)
    inks.emplace_back("ink" + std::to_string(i),
                      Node({{"caseSensitiveName", "Ink " + std::to_string(i)},
                            {"solidValues", std::vector<double>(36, 0.123456789 + i)}},
                           "Color:Ink"));
  return inks;
}

// ---- clients ----

// Publishes a profile and a small book, and fetches both.
class Client {
 public:
  Client(const Cloud::Connection& connection, const Cloud::UbaInfo& account, std::string name)
      : connection_(connection),
        account_(account),
        repository_(connection.GetRepoAPI(account.repositoryId)),
        name_(std::move(name)) {}

  void Work() {
    const std::string name = name_ + "_" + std::to_string(++count_);
    const std::string bytes(kProfile, 'x');
    const Path folder = CalibrationRoot() / "Profiles", books = CalibrationRoot() / "InkBooks";
    const Path draft = CalibrationRoot() / "Temp" / name;
    Done(repository_.AddNode(draft, Node({{"caseSensitiveName", name}}, "Color:Profile")));
    const auto sent = Cloud::UploadContent(bytes, Done(repository_.PostContent(draft, "content")));
    Done(repository_.Bulk(Cloud::BulkMode::AllOrNothing,
                          {repository_.PostContentStatus(draft, sent.text, sent.size),
                           repository_.MoveNode(draft, folder), repository_.GetNode(folder / name)}));
    const std::string book = Done(repository_.AddNode(books / name, Node("Color:InkBook"))).at("id");
    Done(repository_.AddNodes(books / name, Inks(50)));

    const Cloud::Field type(Cloud::PropertyType::Attribute, "nodeType"),
        parent(Cloud::PropertyType::Attribute, "parentNodeId"),
        ownName(Cloud::PropertyType::Attribute, "name");
    const std::vector<Cloud::Field> fields{{Cloud::PropertyType::Text, "caseSensitiveName"},
                                           {Cloud::PropertyType::Json, "solidValues"}};
    Require(Find(type == "Color:Profile" && ownName == name, fields) == 1, "No profile.");
    const auto address = (*repository_.GetContent(folder / name, "content"))().message();
    Require(Cloud::DownloadContent(address).second == bytes, "Another profile.");
    Require(Find(type == "Color:Ink" && parent == book, fields) == 50, "No inks.");
  }

 private:
  int Find(const Cloud::Query& query, const std::vector<Cloud::Field>& fields) const {
    const auto found = connection_.GetSearchAPI().QueryAndSelect(account_.accountId, query, fields, 100);
    Require(found.status() == 200, found.message());
    return static_cast<int>(found.result().hits.size());
  }

  Cloud::Connection connection_;
  const Cloud::UbaInfo& account_;
  Cloud::RepoAPI repository_;
  std::string name_;
  int count_ = 0;
};

// How long one round takes each of them on average, in seconds.
double SecondsPerRound(std::vector<Client>& clients, duration<double> time) {
  std::atomic<int> rounds = 0;
  std::atomic<std::int64_t> microseconds = 0;
  const auto end = Clock::now() + time;
  std::vector<std::jthread> threads;
  for (Client& client : clients)
    threads.emplace_back([&] {
      while (Clock::now() < end) {
        const auto begin = Clock::now();
        client.Work();
        microseconds += std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - begin).count();
        ++rounds;
      }
    });
  threads.clear();
  return 1e-6 * static_cast<double>(microseconds) / rounds;
}

// ---- somebody who wants it all ----

std::string Message(const std::string& line, const std::string& token, const std::string& body) {
  return line + " HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer " + token +
         "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Sends the same over many connections, as often as it is answered.
class Hog {
 public:
  Hog(const tcp::endpoint& server, const std::string& message) {
    for (int i = 0; i < kConnections; ++i)
      threads_.emplace_back([&] {
        while (!isOver_) Send(server, message);
      });
  }
  ~Hog() {
    isOver_ = true;
    const std::scoped_lock lock(mutex_);
    boost::system::error_code ignored;
    for (tcp::socket* const socket : sockets_) socket->shutdown(tcp::socket::shutdown_both, ignored);
  }
  Hog(const Hog&) = delete;

 private:
  void Send(const tcp::endpoint& server, const std::string& message) {
    boost::asio::io_context context;
    tcp::socket socket(context);
    boost::system::error_code failure;
    socket.connect(server, failure);
    {
      const std::scoped_lock lock(mutex_);
      sockets_.insert(&socket);
    }
    std::string bytes(65'536, '\0');
    while (!failure && !isOver_) {
      boost::asio::write(socket, boost::asio::buffer(message), failure);
      beast::http::response_parser<beast::http::empty_body> head;
      beast::flat_buffer buffer;
      if (!failure) beast::http::read_header(socket, buffer, head, failure);
      auto left =
          head.content_length().value_or(0) - std::min(head.content_length().value_or(0), buffer.size());
      while (!failure && left > 0) left -= socket.read_some(boost::asio::buffer(bytes, left), failure);
    }
    const std::scoped_lock lock(mutex_);
    sockets_.erase(&socket);
  }

  std::atomic<bool> isOver_ = false;
  std::mutex mutex_;
  std::set<tcp::socket*> sockets_;
  std::vector<std::jthread> threads_;
};

// Keeps all the connections that it can get, from ten addresses, by taking and sending a little now and then.
// Where it is refused it tries again.
class SlowHog {
 public:
  SlowHog(const tcp::endpoint& server, const std::string& message, const std::string& rest) {
    for (int address = 0; address < 10; ++address)
      threads_.emplace_back(
          [&, from = boost::asio::ip::make_address("127.0.0." + std::to_string(2 + address))] {
            boost::asio::io_context context;
            std::vector<tcp::socket> sockets;
            while (sockets.size() < 2 * kConnections / 3) sockets.emplace_back(context);
            while (!isOver_) {
              for (tcp::socket& socket : sockets)
                if (!GoesOn(socket, rest)) Begin(socket, from, server, message);
              std::this_thread::sleep_for(std::chrono::milliseconds(100));
            }
          });
  }
  ~SlowHog() { isOver_ = true; }
  SlowHog(const SlowHog&) = delete;

 private:
  using Failure = boost::system::error_code;

  static bool GoesOn(tcp::socket& socket, const std::string& rest) {
    std::string answer(100, '\0');
    Failure lost;
    answer.resize(socket.read_some(boost::asio::buffer(answer), lost));
    if (answer.starts_with("HTTP/1.1 4")) return false;
    if (!lost || lost == boost::asio::error::would_block) socket.write_some(boost::asio::buffer(rest), lost);
    return !lost || lost == boost::asio::error::would_block;
  }
  static void Begin(tcp::socket& socket, const boost::asio::ip::address& from, const tcp::endpoint& server,
                    const std::string& message) {
    Failure refused;
    socket.close(refused);
    socket.open(tcp::v4(), refused);
    socket.set_option(boost::asio::socket_base::receive_buffer_size(4096), refused);
    socket.bind({from, 0}, refused);
    socket.connect(server, refused);
    if (!refused) boost::asio::write(socket, boost::asio::buffer(message), refused);
    socket.non_blocking(true, refused);
  }

  std::atomic<bool> isOver_ = false;
  std::vector<std::jthread> threads_;
};

json Term(const std::string& field) {
  return {{"kind", 0}, {"field", {0, field}}, {"value", 1}, {"parts", json::array()}};
}

std::string Search(const json& query, const json& fields) {
  return json{
      {"Search", {{"accountId", ""}, {"query", query}, {"fields", fields}, {"limit", 10'000}, {"after", ""}}}}
      .dump();
}

std::string LongSearch() {
  json terms = json::array();
  for (int i = 0; i < 9'000; ++i) terms.push_back(Term("field" + std::to_string(i % 90)));
  return Search({{"kind", 3}, {"field", {0, ""}}, {"value", nullptr}, {"parts", terms}}, json::array());
}

std::string LongAnswer() {
  return Search(nullptr, {{0, "solidValues"}, {0, "caseSensitiveName"}, {0, "createdByEmail"}, {0, "name"}});
}

// Makes something large, and takes it away.
std::string LongChange(const std::string& repositoryId) {
  const Path parent = CalibrationRoot() / "Temp";
  json children = json::array();
  for (int node = 0; node < 100; ++node) {
    json properties = json::array();
    for (int i = 0; i < 1'500; ++i)
      properties.push_back({{"name", std::to_string(i)}, {"value", 1}, {"type", 0}});
    children.push_back({"hog" + std::to_string(node), {{"type", "x"}, {"properties", properties}}});
  }
  json requests{{"0", {{"AddNodes", {{"path", parent.Segments()}, {"children", children}}}}}};
  for (int node = 0; node < 100; ++node)
    requests["1" + std::to_string(node)] = {
        {"DeleteNode", {{"path", (parent / ("hog" + std::to_string(node))).Segments()}, {"id", ""}}}};
  return json{{"Run",
               {{"repositoryId", repositoryId},
                {"request", {{"Bulk", {{"mode", 0}, {"requests", requests}}}}},
                {"once", ""}}}}
      .dump();
}

std::string ManyValues() {
  std::string values = "{\"GetAccounts\":[";
  while (values.size() < 15'900'000) values += "[],";
  return values + "0]}";
}

// Of a stream that one may read.
std::string Download(const Cloud::RepoAPI& repository) {
  const Path path = CalibrationRoot() / "Profiles" / "large";
  Done(repository.AddNode(path, Node("Color:Profile")));
  const auto sent =
      Cloud::UploadContent(std::string(20 * kProfile, 'x'), Done(repository.PostContent(path, "content")));
  Done(repository.PostContentStatus(path, sent.text, sent.size));
  const std::string address = (*repository.GetContent(path, "content"))().message();
  return "GET /" + address.substr(address.rfind('?'));
}

std::string Upload(const Cloud::RepoAPI& repository) {
  const std::string address =
      Done(repository.PostContent(CalibrationRoot() / "Profiles" / "large", "content")).at("address");
  return "PUT /" + address.substr(address.rfind('?')) + " HTTP/1.1\r\nContent-Length: 900000000\r\n\r\n";
}

void AllowManyFiles() {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string_view> words(argv + 1, argv + argc);
  const duration<double> time(std::ranges::count(words, "--quick") ? 2 : 6);

  CloudRepository cloud;
  Process server(kRepositoryProgram, {"serve", "--store", cloud.Store(), "--listen", "127.0.0.1:0"},
                 "/dev/null");
  AllowManyFiles();  // to this program alone
  const std::string domain = server.ReadLine();
  const tcp::endpoint endpoint(boost::asio::ip::address_v4::loopback(),
                               static_cast<std::uint16_t>(std::stoi(domain.substr(domain.rfind(':') + 1))));
  const auto join = [&](const std::string& name) {
    const auto person = cloud.AddPerson(name, "Crowd");
    cloud.Administration().SetMembership(cloud.north.accountId, person.id, Cloud::Role::Users);
    return person;
  };
  std::vector<Client> clients;
  for (int i = 0; i < kClients; ++i) {
    const std::string name = "client" + std::to_string(i);
    clients.emplace_back(Cloud::Connection(domain, {{"VanuCloud-Token", join(name).token}}), cloud.north,
                         name);
  }
  const auto hog = join("hog");
  const auto repository =
      Cloud::Connection(domain, {{"VanuCloud-Token", hog.token}}).GetRepoAPI(cloud.north.repositoryId);
  for (int book = 0; book < 10; ++book) {
    const Path path = CalibrationRoot() / "InkBooks" / ("book" + std::to_string(book));
    Done(repository.AddNode(path, Node("Color:InkBook")));
    Done(repository.AddNodes(path, Inks(500)));
  }

  const std::string download = Message(Download(repository), hog.token, "");
  struct Case {
    const char* name;
    std::string message;
    std::optional<std::string> slowly{};  // goes on with that, and takes the answer slowly
  };
  const Case cases[] = {
      {"long searches", Message("POST /", hog.token, LongSearch())},
      {"long answers", Message("POST /", hog.token, LongAnswer())},
      {"long changes", Message("POST /", hog.token, LongChange(cloud.north.repositoryId))},
      {"many values", Message("POST /", hog.token, ManyValues())},
      {"many calls", Message("POST /", hog.token, "{\"GetAccounts\":{}}")},
      {"half a call",
       Message("POST /", hog.token, std::string().append(15'000'000, ' ')).substr(0, 7'000'000)},
      {"downloads", download},
      {"slow downloads", download, ""},
      {"slow uploads", Upload(repository), std::string(1000, 'x')}};
  for (const auto& [name, message, slowly] : cases) {
    if (argc > 1 && words.back() != "--quick" && words.back() != name) continue;
    double alone = 0, together = 0;
    for (int turn = 0; turn < kTurns; ++turn) {
      alone += SecondsPerRound(clients, time) / kTurns;
      std::optional<Hog> hog;
      std::optional<SlowHog> slowHog;
      slowly ? void(slowHog.emplace(endpoint, message, *slowly)) : void(hog.emplace(endpoint, message));
      std::this_thread::sleep_for(std::chrono::seconds(1));
      together += SecondsPerRound(clients, time) / kTurns;
    }
    std::printf("%s\t%.4g\t%.4g\t%.2f\n", name, kClients / alone, kClients / together, together / alone);
    std::fflush(stdout);
  }
  std::printf("memory\t%.0f\n", MemoryInUse("VmHWM:", std::to_string(server.Id())));
}
