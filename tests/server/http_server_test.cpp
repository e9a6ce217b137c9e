#include "server/http_server.h"

#include <gmock/gmock.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <filesystem>
#include <iterator>
#include <thread>

#include "platform/cloud/content.h"
#include "platform/cloud/local/storage.h"
#include "platform/cloud/repo_api.h"
#include "support/cloud.h"
#include "support/full_disk.h"

namespace {

using namespace std::chrono_literals;
using Cloud::Node;
using Cloud::Request;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class TestServer {
 public:
  TestServer(const CloudRepository& cloud, const Server::Limits& limits)
      : server_({.address = "127.0.0.1:0",
                 .certificate = {},
                 .key = {},
                 .log = [this](const std::string& lines) { log += lines; },
                 .limits = limits},
                std::make_shared<Cloud::Local::Storage>(cloud.Domain())),
        thread_([this] { server_.Run(); }) {}
  ~TestServer() { Stop(); }
  TestServer(const TestServer&) = delete;

  std::string Address() const { return server_.Address(); }
  Cloud::Connection As(const CloudRepository::Person& person) const {
    return {Address(), {{"VanuCloud-Token", person.token}}};
  }
  void TellToStop() { server_.Stop(); }
  void Stop() {
    TellToStop();
    if (thread_.joinable()) thread_.join();
  }

  std::string log;  // to be read when it has stopped

 private:
  Server::HttpServer server_;
  std::thread thread_;
};

// Speaks to a server by the byte.
class Client {
 public:
  enum class Line { usual, narrow };  // a narrow one takes little that isn't read
  explicit Client(const TestServer& server, const char* from = "127.0.0.1", Line line = Line::usual) {
    using boost::asio::ip::make_address;
    const std::string address = server.Address();
    const int port = std::stoi(address.substr(address.rfind(':') + 1));
    stream_.socket().open(boost::asio::ip::tcp::v4());
    stream_.socket().bind({make_address(from), 0});
    if (line == Line::narrow) StandStill();
    boost::system::error_code refused;
    stream_.socket().connect({make_address("127.0.0.1"), static_cast<std::uint16_t>(port)}, refused);
    if (refused) stream_.setstate(std::ios::failbit);
  }

  // What it doesn't read doesn't lie on its way either.
  void StandStill() { stream_.socket().set_option(boost::asio::socket_base::receive_buffer_size(4096)); }
  bool Send(const std::string& text) { return static_cast<bool>(stream_ << text << std::flush); }
  void HangUp() {
    boost::system::error_code gone;
    stream_.socket().shutdown(boost::asio::socket_base::shutdown_both, gone);
  }
  std::string ReadLine() {
    std::string line;
    std::getline(stream_, line);
    return line;
  }
  std::string ReadToEnd() { return {std::istreambuf_iterator(stream_), {}}; }

 private:
  boost::asio::ip::tcp::iostream stream_;
};

std::string Repeated(const std::string& text, int count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

std::string Head(const std::string& line, const std::string& token, std::size_t size) {
  return line + " HTTP/1.1\r\nHost: x\r\nConnection: close\r\nAuthorization: Bearer " + token +
         "\r\nContent-Length: " + std::to_string(size) + "\r\n\r\n";
}

std::string Call(const std::string& token, const std::string& call) {
  return Head("POST /", token, call.size()) + call;
}

Cloud::Response Answer(const Request& request) { return (*request)(); }

// Makes nodes with streams and reads them until told to stop; tells how often, or 0 after a failure.
int WorkUntil(const std::atomic<bool>& isDone, const Cloud::RepoAPI& repository) {
  const std::string content(5'000'000, 'x');  // of more than one part
  for (int count = 0;;) {
    const auto path = Cloud::CalibrationRoot() / "Profiles" / std::to_string(count);
    if (Answer(repository.AddNode(path, Node("Color:Profile"))).status() != 200) return 0;
    const auto upload = Answer(repository.PostContent(path, "content"));
    const auto sent = Cloud::UploadContent(content, upload.result());
    if (Answer(repository.PostContentStatus(path, sent.text, sent.size)).status() != 200) return 0;
    const auto address = Answer(repository.GetContent(path, "content")).message();
    if (Cloud::DownloadContent(address) != std::pair(200, content)) return 0;
    ++count;
    if (isDone) return count;
  }
}

TEST(HttpServer, RefusesHostileClientsWhileOthersWork) {
  const CloudRepository cloud;
  TestServer server(cloud, {.connections = 6, .call = 1'000'000});
  const auto& user = cloud.northPeople.at(Cloud::Role::Users);
  std::atomic<bool> isDone = false;
  int done = 0;
  std::thread worker([&] { done = WorkUntil(isDone, server.As(user).GetRepoAPI(cloud.north.repositoryId)); });

  const std::string deepest = R"({"Run":{"repositoryId":")" + cloud.north.repositoryId +
                              R"(","once":"","request":)" +
                              Repeated(R"({"Bulk":{"mode":2,"requests":{"a":)", 240) +
                              R"({"DeleteNodeById":{"id":"x"}})" + Repeated("}}}", 240) + "}}";
  const std::string query = R"({"Search":{"accountId":"","fields":[],"limit":1,"after":"","query":)" +
                            Repeated(R"({"kind":2,"field":[0,""],"value":0,"parts":[)", 490) +
                            Repeated("]}", 490) + "}}";
  const struct {
    std::string request, answer;
  } cases[] = {
      {"\x16\x03\x01 what is this?\r\n\r\n", ""},
      {"GET /" + std::string(100'000, 'x'), ""},
      {Call("", R"({"GetAccounts":{}})"), "HTTP/1.1 401"},
      {Call("0123", R"({"GetAccounts":{}})"), "HTTP/1.1 401"},
      {Head("POST /", "0123", 900'000), "HTTP/1.1 401"},
      {Head("POST /", user.token, 1'000'001), "HTTP/1.1 413"},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n5\r\n", "HTTP/1.1 411"},
      {Call(user.token, ""), "HTTP/1.1 422"},
      {Call(user.token, R"({"GetAccounts":{})"), "HTTP/1.1 422"},
      {Call(user.token, R"({"GetMembers":{"accountId":7}})"), "HTTP/1.1 422"},
      {Call(user.token, R"({"Search":{"accountId":"","fields":[],"limit":1e44,"after":"","query":null}})"),
       "HTTP/1.1 422"},
      {Call(user.token, "{\"GetAccounts\":\"\xff\"}"), "HTTP/1.1 422"},
      {Call(user.token, Repeated(R"({"Bulk":)", 100'000)), "HTTP/1.1 422"},
      {Call(user.token, deepest), "HTTP/1.1 200"},
      {Call(user.token, query), "HTTP/1.1 200"},
      {Head("POST /else", user.token, 0), "HTTP/1.1 404"},
      {Head("DELETE /", user.token, 0), "HTTP/1.1 405"},
      {Head("GET /?unknown", "", 0), "HTTP/1.1 404"},
      {Head("PUT /?unknown", "", 9'000'000), "HTTP/1.1 404"},
      {Head("PUT /?unknown", "", 900'000'001), "HTTP/1.1 413"},
  };
  for (const auto& [request, answer] : cases) {
    Client client(server);
    client.Send(request);
    const std::string heard = client.ReadToEnd();
    EXPECT_TRUE(answer.empty() ? heard.empty() : heard.starts_with(answer)) << request.substr(0, 300) << "\n"
                                                                            << heard.substr(0, 300);
  }
  isDone = true;
  worker.join();
  EXPECT_GT(done, 0);
}

std::string SearchFor(const std::vector<std::string>& names, int terms) {
  auto parts = nlohmann::json::array(), fields = parts;
  for (const std::string& name : names) fields.push_back({0, name});
  for (int i = 0; i < terms; ++i)
    parts.push_back({{"kind", 0},
                     {"field", fields[i % fields.size()]},
                     {"value", 1},
                     {"parts", nlohmann::json::array()}});
  const nlohmann::json query{{"kind", 3}, {"field", {0, ""}}, {"value", nullptr}, {"parts", parts}},
      search{{"accountId", ""}, {"query", query}, {"fields", fields}, {"limit", 9}, {"after", ""}};
  return nlohmann::json{{"Search", search}}.dump();
}

TEST(HttpServer, RefusesWhatCostsTooMuch) {
  const CloudRepository cloud;
  const std::string token = cloud.traveller.token;
  std::vector<std::string> fields;
  for (int i = 0; i < 101; ++i) fields.push_back("field" + std::to_string(i));
  const std::string search =
      R"({"Search":{"accountId":"","query":null,"fields":[[0,"opacity"]],"limit":9,"after":""}})";
  std::string requests;
  for (int i = 0; i < 10'001; ++i) requests += "\"" + std::to_string(i) + R"(":{"GetNode":{"path":[]}},)";
  requests.pop_back();
  const struct {
    Server::Limits limits;
    std::string call, reason;
  } cases[] = {
      {{}, search, "\"status\":200"},
      {{}, SearchFor({"a"}, 10'000), "at most 10000 terms"},
      {{}, SearchFor(fields, 1), "at most 100 fields"},
      {{}, R"({"GetAccounts":[)" + Repeated("[],", 1'000'000) + "0]}", "too many values"},
      {{},
       R"({"Run":{"repositoryId":"","once":"","request":{"Bulk":{"mode":0,"requests":{)" + requests + "}}}}}",
       "at most 10000 requests"},
      {{.answer = 10}, search, "The answer is too large"},
      {{.work = -1ms}, search, "This takes too long"},
  };
  for (const auto& [limits, call, reason] : cases) {
    const TestServer server(cloud, limits);
    Client client(server);
    client.Send(Call(token, call));
    EXPECT_THAT(client.ReadToEnd(), HasSubstr(reason));
  }
}

TEST(HttpServer, FindsThingsAmongThoseWithMuchAboutThem) {
  const CloudRepository cloud;
  const TestServer server(cloud, {.answer = 1'000'000});
  const auto repository = server.As(cloud.traveller).GetRepoAPI(cloud.north.repositoryId);
  std::vector<std::pair<std::string, std::string>> list(100, {std::string(500, 'x'), std::string(500, 'x')});
  list[0] = {"Role:Calibration Users", "allow-read"};
  const auto pathOf = [](int i) { return Cloud::CalibrationRoot() / "Profiles" / std::to_string(i); };
  for (int i = 0; i < 20; ++i) {
    const Node node({{"note", std::string(300'000, static_cast<char>('a' + i))}}, "Color:Profile");
    ASSERT_EQ(Answer(repository.AddNode(pathOf(i), node)).status(), 200);
    ASSERT_EQ(Answer(repository.SetACL(pathOf(i), list)).status(), 200);
  }
  list.emplace_back();
  EXPECT_THAT(Answer(repository.SetACL(pathOf(0), list)).message(), HasSubstr("at most 100 entries"));

  const Cloud::Field note(Cloud::PropertyType::Text, "note");
  const auto found = server.As(cloud.northPeople.at(Cloud::Role::Users))
                         .GetSearchAPI()
                         .QueryAndSelect(cloud.north.accountId, note == std::string(300'000, 'c'), {note});
  ASSERT_EQ(found.status(), 200) << found.message();
  EXPECT_EQ(found.result().hits, std::vector<nlohmann::json>({{{"note", std::string(300'000, 'c')}}}));
}

TEST(HttpServer, TakesManyChangesAtOnce) {
  const CloudRepository cloud;
  const TestServer server(cloud, {.answer = 1'000'000});
  const auto repository = server.As(cloud.traveller).GetRepoAPI(cloud.north.repositoryId);
  const auto path = Cloud::CalibrationRoot() / "InkBooks" / "book";
  std::vector<Request> requests{repository.AddNode(path, Node("Color:InkBook"))};
  for (int i = 0; i < 1000; ++i) requests.push_back(repository.SetProperty(path, {"note", i}));
  const auto answer = Answer(repository.Bulk(Cloud::BulkMode::AllOrNothing, requests));
  EXPECT_EQ(answer.status(), 200) << answer.message();
}

std::string BehindDomain(const std::string& address) { return "/" + address.substr(address.rfind('?')); }

TEST(HttpServer, LetsOthersInWhateverOneUserHasBegunFromManyAddresses) {
  const CloudRepository cloud;
  const std::string& token = cloud.traveller.token;
  const auto repository = cloud.As(cloud.traveller).GetRepoAPI(cloud.north.repositoryId);
  const auto path = Cloud::CalibrationRoot() / "Profiles" / "large";
  Answer(repository.AddNode(path, Node("Color:Profile")));
  const auto sent = Cloud::UploadContent(std::string(20'000'000, 'x'),
                                         Answer(repository.PostContent(path, "content")).result());
  ASSERT_EQ(Answer(repository.PostContentStatus(path, sent.text, sent.size)).status(), 200);
  const std::string download = BehindDomain(Answer(repository.GetContent(path, "content")).message()),
                    upload =
                        BehindDomain(Answer(repository.PostContent(path, "content")).result().at("address"));

  for (const std::string& begun :
       {Head("POST /", token, 1000), Head("PUT " + upload, "", 1000), Head("GET " + download, "", 0)}) {
    const TestServer server(cloud, {.connections = 20, .requests = 3});
    std::vector<std::unique_ptr<Client>> clients;
    for (int i = 0; i < 60; ++i) {
      clients.push_back(std::make_unique<Client>(server, ("127.0.0." + std::to_string(2 + i % 20)).c_str()));
      clients.back()->StandStill();
      clients.back()->Send(begun);
    }
    const auto other = server.As(cloud.northPeople.at(Cloud::Role::Users));
    EXPECT_EQ(other.GetVanuCloudUserAPI().CheckCredentials(), Cloud::CheckCredentialsResult::Valid) << begun;
  }
}

TEST(HttpServer, HasRoomForWhoSpeaksAmongTheSilent) {
  const CloudRepository cloud;
  const TestServer server(cloud, {.connections = 6});
  std::vector<std::unique_ptr<Client>> silent;
  for (int i = 0; i < 50; ++i) silent.push_back(std::make_unique<Client>(server));
  Client client(server);
  client.Send(Call(cloud.traveller.token, R"({"GetAccounts":{}})"));
  EXPECT_THAT(client.ReadToEnd(), StartsWith("HTTP/1.1 200"));
}

TEST(HttpServer, HasRoomAmongStrangersWhoDoNotReadWhyTheyAreRefused) {
  const CloudRepository cloud;
  const TestServer server(cloud, {.connections = 6});
  const std::string requests = Repeated("GET / HTTP/1.1\r\n\r\n", 1'000'000);  // never taken as a whole
  std::vector<std::unique_ptr<Client>> strangers;
  std::vector<std::jthread> senders;
  for (int i = 0; i < 6; ++i) {
    Client& stranger =
        *strangers.emplace_back(std::make_unique<Client>(server, "127.0.0.1", Client::Line::narrow));
    senders.emplace_back([&] { stranger.Send(requests); });
  }
  std::this_thread::sleep_for(1s);
  Client client(server);
  client.Send(Call(cloud.traveller.token, R"({"GetAccounts":{}})"));
  EXPECT_THAT(client.ReadToEnd(), StartsWith("HTTP/1.1 200"));
  for (const auto& stranger : strangers) stranger->HangUp();
}

TEST(HttpServer, WaitsForNobodyWhoSendsAByteNowAndThen) {
  const CloudRepository cloud;
  const TestServer server(cloud, {.head = 200ms, .step = 200ms});
  const std::string token = cloud.traveller.token;
  for (const std::string& begin : {std::string("GET "), Head("POST /", token, 1000)}) {
    Client client(server);
    client.Send(begin);
    const auto start = std::chrono::steady_clock::now();
    while (client.Send("x") && std::chrono::steady_clock::now() < start + 20s)
      std::this_thread::sleep_for(20ms);
    EXPECT_LT(std::chrono::steady_clock::now(), start + 20s) << begin;
  }
}

std::string CallTo(const Cloud::UbaInfo& account, const std::string& once, const std::string& request) {
  return R"({"Run":{"repositoryId":")" + account.repositoryId + R"(","once":")" + once + R"(","request":)" +
         request + "}}";
}

TEST(HttpServer, LetsNobodyWaitForClientsThatStandStill) {
  CloudRepository cloud;
  const auto& user = cloud.northPeople.at(Cloud::Role::Users);
  const auto repository = cloud.As(user).GetRepoAPI(cloud.north.repositoryId);
  const auto path = Cloud::CalibrationRoot() / "Profiles" / "large";
  Answer(repository.AddNode(path, Node({{"text", std::string(15'000'000, 'x')}}, "Color:Profile")));
  const auto openUpload = [&] {
    const std::string address = Answer(repository.PostContent(path, "content")).result().at("address");
    return address.substr(address.rfind('?'));
  };
  const TestServer server(cloud, {});

  std::vector<std::unique_ptr<Client>> still;
  still.push_back(std::make_unique<Client>(server));
  still.back()->Send(Head("PUT /" + openUpload(), "", 900'000'000) + "x");

  // Somebody who may only read doesn't take his answers; the last one is to a call that would change
  // something.
  const std::string where = R"({"path":["UB:Resources","Calibration","Global","Profiles","large"],)",
                    read = R"({"GetProperty":)" + where + R"("name":"text"}})",
                    change = R"({"DeleteNode":)" + where + R"("id":""}})";
  const std::string& reader = cloud.northPeople.at(Cloud::Role::ReadOnly).token;
  for (const std::string& request :
       {read, read, R"({"Bulk":{"mode":0,"requests":{"a":)" + read + R"(,"b":)" + change + "}}}"}) {
    still.push_back(std::make_unique<Client>(server));
    still.back()->StandStill();
    still.back()->Send(Call(reader, CallTo(cloud.north, std::to_string(still.size()), request)));
    if (request == read) {
      EXPECT_THAT(still.back()->ReadLine(), StartsWith("HTTP/1.1 200"));
    }
  }

  const auto start = std::chrono::steady_clock::now();
  const auto others = server.As(user).GetRepoAPI(cloud.north.repositoryId);
  for (int i = 0; i < 20; ++i) {
    const auto mine = Cloud::CalibrationRoot() / "Profiles" / std::to_string(i);
    ASSERT_EQ(Answer(others.AddNode(mine, Node("Color:Profile"))).status(), 200);
    std::this_thread::sleep_for(50ms);
  }
  Client sender(server);
  sender.Send(Head("PUT /" + openUpload(), "", 5) + "12345");
  EXPECT_THAT(sender.ReadLine(), StartsWith("HTTP/1.1 200"));

  EXPECT_LT(std::chrono::steady_clock::now(), start + 20s);

  std::int64_t kept = 0;
  cloud.Transact([&](Cloud::Local::Database& database) {
    Cloud::Local::Rows row(database, "SELECT count(*) FROM answered WHERE principal = ?",
                           cloud.northPeople.at(Cloud::Role::ReadOnly).id);
    row.Next();
    kept = row.Number(0);
  });
  EXPECT_EQ(kept, 0) << "who may only read fills the disk";
}

TEST(HttpServer, EndsWhenWhatHasBegunIsDone) {
  const CloudRepository cloud;
  TestServer server(cloud, {});
  const std::string call = R"({"GetAccounts":{}})", token = cloud.traveller.token;
  Client silent(server), client(server);
  client.Send("POST / HTTP/1.1\r\nExpect: 100-continue\r\nAuthorization: Bearer " + token +
              "\r\nContent-Length: " + std::to_string(call.size()) + "\r\n\r\n");
  EXPECT_EQ(client.ReadLine(), "HTTP/1.1 100 Continue\r");
  server.TellToStop();
  EXPECT_EQ(silent.ReadToEnd(), "");
  client.Send(call);
  EXPECT_THAT(client.ReadToEnd(), HasSubstr("\"North\""));
  server.Stop();
  EXPECT_FALSE(Client(server).Send("GET /")) << "still listens";
}

TEST(HttpServer, EndsHoweverSlowlyAClientSends) {
  const CloudRepository cloud;
  TestServer server(cloud, {.step = 500ms, .end = 1s});
  Client client(server);
  client.Send(Head("POST /", cloud.traveller.token, 10'000'000) + std::string(100'000, ' '));
  std::atomic<bool> isOver = false;
  std::thread sender([&] {
    while (!isOver && client.Send(std::string(10'000, ' '))) std::this_thread::sleep_for(20ms);
  });
  std::this_thread::sleep_for(200ms);
  const auto start = std::chrono::steady_clock::now();
  server.Stop();
  EXPECT_LT(std::chrono::steady_clock::now(), start + 5s);
  isOver = true;
  sender.join();
}

TEST(HttpServer, LogsWhoDidWhatButNoKeys) {
  const CloudRepository cloud;
  TestServer server(cloud, {});
  const auto& user = cloud.northPeople.at(Cloud::Role::Users);
  const auto repository = server.As(user).GetRepoAPI(cloud.north.repositoryId);
  const auto path = Cloud::CalibrationRoot() / "Temp" / "x\" 200\n2026-01-01";
  Answer(repository.Bulk(Cloud::BulkMode::AllOrNothing,
                         {repository.AddNode(path, Node("a")), repository.GetNode(path)}));
  const auto upload = Answer(repository.PostContent(path, "content")).result();
  Cloud::UploadContent("12345", upload);
  {
    Client forwarded(server);
    std::string call = Call(user.token, "{}");
    call.insert(call.find("Host:"), "X-Forwarded-For: 6.6.6.6, 203.0.113.7\r\n");
    forwarded.Send(call);
    forwarded.ReadToEnd();
  }
  server.Stop();

  EXPECT_THAT(server.log, HasSubstr(" 203.0.113.7 " + user.id + " 2 POST "));
  const std::string who = " 127.0.0.1 " + user.id + " ";
  const std::string where = R"( "UB:Resources/Calibration/Global/Temp/x\" 200\n2026-01-01" 200)";
  EXPECT_THAT(server.log, HasSubstr(who));
  EXPECT_THAT(server.log, HasSubstr(" AddNode" + where + "\n"));
  EXPECT_THAT(server.log, HasSubstr(" PostContent" + where + "\n"));
  EXPECT_THAT(server.log, HasSubstr(" 127.0.0.1 - 5 PUT "));
  EXPECT_EQ(std::ranges::count(server.log, '\n'), 5);
  const std::string address = upload.at("address");
  EXPECT_THAT(server.log, Not(HasSubstr(address.substr(address.rfind('?') + 1))));
  EXPECT_THAT(server.log, Not(HasSubstr(user.token)));
}

TEST(HttpServer, LogsWhyAPublicationFailsOnAFullDisk) {
  const CloudRepository cloud;
  TestServer server(cloud, {});
  const auto repository =
      server.As(cloud.northPeople.at(Cloud::Role::Users)).GetRepoAPI(cloud.north.repositoryId);
  const auto path = Cloud::CalibrationRoot() / "Temp" / "Press";
  Answer(repository.AddNode(path, Node("a")));
  const auto upload = Answer(repository.PostContent(path, "content")).result();
  {
    const FullDisk full;
    EXPECT_EQ(Answer(repository.SetProperty(path, {"note", std::string(100'000, 'x')})).status(), 500);
    EXPECT_EQ(Cloud::UploadContent("12345", upload).status, 500);
  }
  server.Stop();
  for (const char* const operation : {" SetProperty ", " PUT "})
    EXPECT_THAT(server.log,
                testing::ContainsRegex(std::string(operation) + "\"[^\n]*: Repository: [^\n]*\" 500\n"));
}

TEST(HttpServer, TellsStrangersNothingOfItsStorage) {
  const CloudRepository cloud;
  TestServer server(cloud, {});
  std::filesystem::remove(cloud.Folder() + "/repository.sqlite");
  for (const std::string& request :
       {Call("0123", R"({"GetAccounts":{}})"), Head("GET /?unknown", "", 0), Head("PUT /?unknown", "", 5)}) {
    Client client(server);
    client.Send(request);
    const std::string heard = client.ReadToEnd();
    EXPECT_THAT(heard, StartsWith("HTTP/1.1 503"));
    EXPECT_THAT(heard, Not(HasSubstr(cloud.Folder())));
  }
  server.Stop();
  EXPECT_THAT(server.log, HasSubstr("No repository in " + cloud.Folder())) << "its owner learns why";
}

}  // namespace
