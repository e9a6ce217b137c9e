#include "platform/cloud/remote/http_client.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/cloud/remote/curl_library.h"
#include "platform/files/paths.h"
#include "platform/parallel/forks.h"

namespace Cloud::Http {
namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr long kSecondsToConnect = 5;
constexpr std::chrono::seconds kPatience(5);         // with what is lost
constexpr std::size_t kLargestAnswer = 900'000'000;  // as large as a stream can be

using Address = std::unique_ptr<CURLU, decltype(&curl_url_cleanup)>;
using Handle = std::unique_ptr<CURL, decltype(&curl_easy_cleanup)>;
using Connections = std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)>;

// ---- addresses ----

std::string PartOf(const Address& address, CURLUPart part) {
  char* text = nullptr;
  if (Curl().url_get(address.get(), part, &text, 0) != CURLUE_OK) return {};
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, Curl().free);
  return text;
}

bool IsThisMachine(const std::string& host) {
  in_addr number;
  const bool isNumber = inet_pton(AF_INET, host.c_str(), &number) == 1;
  return host == "localhost" || host == "[::1]" || (isNumber && host.starts_with("127."));
}

// Why nothing is sent to the address; empty for that of a repository.
std::string RefusalOf(const Address& address) {
  const std::string scheme = PartOf(address, CURLUPART_SCHEME), host = PartOf(address, CURLUPART_HOST);
  const bool hasMore = PartOf(address, CURLUPART_PATH) != "/" || !PartOf(address, CURLUPART_USER).empty() ||
                       !PartOf(address, CURLUPART_FRAGMENT).empty();
  if (host.empty() || hasMore || (scheme != "https" && scheme != "http"))
    return "The domain of a repository is a folder, or an address like https://colour.example.com";
  if (scheme == "http" && !IsThisMachine(host))
    return "Repositories on other machines are reached through https alone";
  return {};
}

// ---- connections ----

TQor::MutexOverForks sharing;  // guards what all calls share

// Open connections, for one request at a time. What was opened before a fork belongs to the other process.
class Pool {
 public:
  Connections Take() {
    const std::scoped_lock lock(sharing);
    auto& idle = idle_[getpid()];
    if (idle.empty()) return {Curl().multi_init(), Curl().multi_cleanup};
    Connections connections = std::move(idle.back());
    idle.pop_back();
    return connections;
  }
  void Keep(Connections connections) {
    const std::scoped_lock lock(sharing);
    idle_[getpid()].push_back(std::move(connections));
  }

 private:
  std::map<pid_t, std::vector<Connections>> idle_;
};
Pool& pool = *new Pool;  // uploads may outlast the program's static objects

bool IsServerFound(CURL* handle) {
  curl_off_t found = 0;
  Curl().easy_getinfo(handle, CURLINFO_NAMELOOKUP_TIME_T, &found);
  return found > 0;
}

// Does what the handle is set to. Whoever calls this holds off forks: OpenSSL, curl and the system's search
// for names lock what all threads use. Forks go ahead while it waits for the server, or long for its name.
CURLcode Carry(CURL* handle) {
  constexpr int kMostMilliseconds = 1000;  // until it is asked whether to stop
  const auto begin = steady_clock::now();
  Connections connections = pool.Take();
  Curl().multi_add_handle(connections.get(), handle);
  int running = 0, left = 0;
  while (Curl().multi_perform(connections.get(), &running) == CURLM_OK && running > 0) {
    std::optional<TQor::ForksMeanwhile> forks;
    if (IsServerFound(handle) || steady_clock::now() - begin > 1s) forks.emplace();
    Curl().multi_poll(connections.get(), nullptr, 0, kMostMilliseconds, nullptr);
  }
  const CURLMsg* const end = Curl().multi_info_read(connections.get(), &left);
  const CURLcode code = end ? end->data.result : CURLE_OUT_OF_MEMORY;
  Curl().multi_remove_handle(connections.get(), handle);
  pool.Keep(std::move(connections));
  return code;
}

// ---- one attempt ----

struct Message {
  const char* method;
  const std::string* body;   // null without one
  const std::string* token;  // null: none is sent
  std::stop_token stop;
};

struct Answer {
  CURL* handle;
  std::string& body;
};

std::size_t Append(const char* bytes, std::size_t, std::size_t count, void* taker) try {
  const auto& [handle, body] = *static_cast<const Answer*>(taker);
  if (body.size() + count > kLargestAnswer) return 0;
  if (body.empty()) {
    // Memory costs nothing until it is written, but much when a long text moves as it grows.
    curl_off_t told = -1;
    Curl().easy_getinfo(handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &told);
    if (told > 0) body.reserve(std::min(static_cast<std::size_t>(told), kLargestAnswer));
  }
  body.append(bytes, count);
  return count;
} catch (const std::bad_alloc&) {
  return 0;
}

// Curl takes an answer that ends within its head for one without a body.
std::size_t NoteHead(const char* line, std::size_t, std::size_t size, void* isWhole) {
  const std::string_view text(line, size);
  auto& whole = *static_cast<bool*>(isWhole);
  whole = text == "\r\n" || text == "\n" || (whole && !text.starts_with("HTTP/"));
  return size;
}

// Asked at least once a second.
int IsStopped(void* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return static_cast<const std::stop_token*>(stop)->stop_requested();
}

// Servers aren't asked whether they want a large body: who doesn't know the question costs a second.
const curl_slist* GetHeaders() {
  static const curl_slist* const headers =
      Curl().slist_append(Curl().slist_append(nullptr, "Expect:"), "Content-Type: application/octet-stream");
  return headers;
}

void Prepare(CURL* handle, const Address& address, const Message& message) {
  Curl().easy_setopt(handle, CURLOPT_CURLU, address.get());
  Curl().easy_setopt(handle, CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  Curl().easy_setopt(handle, CURLOPT_CUSTOMREQUEST, message.method);
  Curl().easy_setopt(handle, CURLOPT_HTTPHEADER, GetHeaders());
  if (message.body) {
    Curl().easy_setopt(handle, CURLOPT_POSTFIELDS, message.body->data());
    Curl().easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(message.body->size()));
  }
  if (message.token) {
    Curl().easy_setopt(handle, CURLOPT_HTTPAUTH, CURLAUTH_BEARER);
    Curl().easy_setopt(handle, CURLOPT_XOAUTH2_BEARER, message.token->c_str());
  }
  if (IsThisMachine(PartOf(address, CURLUPART_HOST))) Curl().easy_setopt(handle, CURLOPT_NOPROXY, "*");
  const std::string certificates = lognam("SSL_CERT_FILE");
  if (!certificates.empty()) Curl().easy_setopt(handle, CURLOPT_CAINFO, certificates.c_str());
  Curl().easy_setopt(handle, CURLOPT_CONNECTTIMEOUT, kSecondsToConnect);
  Curl().easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, standstill.bytesPerSecond);
  Curl().easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, standstill.seconds);
  Curl().easy_setopt(handle, CURLOPT_BUFFERSIZE, 128L * 1024);
  Curl().easy_setopt(handle, CURLOPT_MAXFILESIZE_LARGE, static_cast<curl_off_t>(kLargestAnswer));
  Curl().easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, IsStopped);
  Curl().easy_setopt(handle, CURLOPT_XFERINFODATA, &message.stop);
  Curl().easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
  Curl().easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);  // signals are the host's
}

enum class End {
  Answered,
  Refused,   // by this side
  Lost,      // on the way
  Unreached  // no connection, or one on which nothing moves
};

End EndOf(CURL* handle, CURLcode code) {
  constexpr CURLcode kFinal[] = {CURLE_PEER_FAILED_VERIFICATION,
                                 CURLE_SSL_CACERT_BADFILE,
                                 CURLE_UNSUPPORTED_PROTOCOL,  // it doesn't speak HTTP
                                 CURLE_WRITE_ERROR,           // it says too much, as it goes
                                 CURLE_FILESIZE_EXCEEDED,     // or from the start
                                 CURLE_ABORTED_BY_CALLBACK,
                                 CURLE_OUT_OF_MEMORY};
  if (std::ranges::count(kFinal, code)) return End::Refused;
  if (code == CURLE_OPERATION_TIMEDOUT) return End::Unreached;
  curl_off_t connected = 0;  // no time at all on a connection that was open
  long sent = 0;
  Curl().easy_getinfo(handle, CURLINFO_CONNECT_TIME_T, &connected);
  Curl().easy_getinfo(handle, CURLINFO_REQUEST_SIZE, &sent);
  return connected || sent ? End::Lost : End::Unreached;
}

// Repositories say in plain text why they refuse something. What stands in front of them sends pages.
End Explain(CURL* handle, Reply& reply) {
  const char* type = nullptr;
  Curl().easy_getinfo(handle, CURLINFO_CONTENT_TYPE, &type);
  if (reply.status == 200) return End::Answered;
  constexpr int kTooManyRequests = 429;  // of this user, at this moment
  if (reply.status == kTooManyRequests) return End::Lost;
  if (reply.status >= 400 && type && std::string_view(type).starts_with("text/plain")) return End::Answered;
  const int status = reply.status;
  const bool isRefusal = status >= 400 && status < 500 && status != 404;  // no object is gone for that
  const char* const reason = status == 413 ? ": a proxy in front of it refuses requests of that size" : "";
  reply = {isRefusal ? status : 503,
           "No repository answers, but HTTP status " + std::to_string(status) + reason};
  if (status == 504) return End::Unreached;  // from there: a proxy has waited in vain
  constexpr int kPassing[] = {408, 502, 503};
  return std::ranges::count(kPassing, status) ? End::Lost : End::Refused;
}

End Perform(CURL* handle, Reply& reply) {
  Curl().easy_setopt(handle, CURLOPT_WRITEFUNCTION, Append);
  const Answer answer{handle, reply.body};
  Curl().easy_setopt(handle, CURLOPT_WRITEDATA, &answer);
  bool hasWholeHead = false;
  Curl().easy_setopt(handle, CURLOPT_HEADERFUNCTION, NoteHead);
  Curl().easy_setopt(handle, CURLOPT_HEADERDATA, &hasWholeHead);
  std::array<char, CURL_ERROR_SIZE> reason{};
  Curl().easy_setopt(handle, CURLOPT_ERRORBUFFER, reason.data());
  const CURLcode code = Carry(handle);
  Curl().easy_setopt(handle, CURLOPT_ERRORBUFFER, nullptr);
  if (code == CURLE_WRITE_ERROR || code == CURLE_FILESIZE_EXCEEDED) {
    reply = {503, "The answer is too large"};
    return EndOf(handle, code);
  }
  if (code != CURLE_OK) {
    reply = {503, reason[0] ? reason.data() : Curl().easy_strerror(code)};
    return EndOf(handle, code);
  }
  if (!hasWholeHead) {
    reply = {503, "The connection ended within an answer"};
    return End::Lost;
  }
  long status = 0;
  Curl().easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
  reply.status = static_cast<int>(status);
  return Explain(handle, reply);
}

End Attempt(const Address& address, const Message& message, Reply& reply) {
  const TQor::NoFork whole;
  const Handle handle(Curl().easy_init(), Curl().easy_cleanup);
  Prepare(handle.get(), address, message);
  return Perform(handle.get(), reply);
}

// Whether a server that has said nothing to plain HTTP begins to speak TLS. Whoever it is, nothing is sent to
// it.
bool WantsHttps(const Address& address) {
  if (PartOf(address, CURLUPART_SCHEME) != "http") return false;
  const TQor::NoFork whole;
  const Address secure(Curl().url_dup(address.get()), Curl().url_cleanup);
  if (PartOf(address, CURLUPART_PORT).empty()) Curl().url_set(secure.get(), CURLUPART_PORT, "80", 0);
  Curl().url_set(secure.get(), CURLUPART_SCHEME, "https", 0);
  const Handle handle(Curl().easy_init(), Curl().easy_cleanup);
  Curl().easy_setopt(handle.get(), CURLOPT_CURLU, secure.get());
  Curl().easy_setopt(handle.get(), CURLOPT_CONNECT_ONLY, 1L);
  Curl().easy_setopt(handle.get(), CURLOPT_NOPROXY, "*");  // plain HTTP goes to this machine alone
  Curl().easy_setopt(handle.get(), CURLOPT_TIMEOUT, 1L);
  Curl().easy_setopt(handle.get(), CURLOPT_NOSIGNAL, 1L);
  Curl().easy_setopt(handle.get(), CURLOPT_SSL_VERIFYPEER, 0L);
  Curl().easy_setopt(handle.get(), CURLOPT_SSL_VERIFYHOST, 0L);
  return Carry(handle.get()) == CURLE_OK;
}

// ---- until there is an answer ----

// How the last attempt to reach a server went.
struct Contact {
  steady_clock::time_point heard{};  // not at all: out of reach
  steady_clock::time_point next{};   // no other attempt before
  std::string failure{};
};

class Contacts {
 public:
  Contact Find(const std::string& server) {
    const std::scoped_lock lock(sharing);
    return last_[server];
  }
  void Set(const std::string& server, Contact contact) {
    const std::scoped_lock lock(sharing);
    last_[server] = std::move(contact);
  }

 private:
  std::map<std::string, Contact> last_;
};
Contacts& contacts = *new Contacts;

// A server that was there a moment ago is waited for: it may be starting anew. One that was out of reach is
// tried once, which finds it as soon as it is back; where a try takes long, there is one a minute.
Reply SendUntilAnswered(const Address& address, const std::string& server, const Message& message) {
  const auto [heard, next, failure] = contacts.Find(server);
  if (steady_clock::now() < next) return {503, failure};
  bool reached = heard != steady_clock::time_point{};
  std::optional<steady_clock::time_point> lost;
  for (auto pause = 50ms;; pause = std::min(2 * pause, 1000ms)) {
    const auto begin = steady_clock::now();
    Reply reply;
    const End end = Attempt(address, message, reply);
    const auto now = steady_clock::now();
    const bool tookLong = now - begin > 1s;
    reached |= end != End::Unreached;
    const bool isNew = heard == steady_clock::time_point{} && !lost;
    if (end == End::Lost && isNew && WantsHttps(address))
      return {503, "It speaks https: its address begins with https://, not http://"};
    if (!lost) lost = now;
    const bool mayComeBack = end == End::Lost || (end == End::Unreached && reached && !tookLong);
    if (mayComeBack && now - *lost < kPatience) {
      std::this_thread::sleep_for(pause);
      continue;
    }
    if (end != End::Unreached)
      contacts.Set(server, {now});
    else if (contacts.Find(server).heard < begin)  // it has answered nobody else since
      contacts.Set(server, {{}, tookLong ? now + 1min : now, reply.body});
    return reply;
  }
}

Reply Send(const std::string& text, const Message& message) {
  if (const std::string& failure = Curl().GetFailure(); !failure.empty())
    return {503, "No server can be reached: " + failure};
  const Address address(Curl().url(), Curl().url_cleanup);
  Curl().url_set(address.get(), CURLUPART_URL, text.c_str(), CURLU_DEFAULT_SCHEME);  // https
  const std::string refusal = RefusalOf(address);
  if (!refusal.empty()) return {503, refusal};
  return SendUntilAnswered(address, text.substr(0, text.find('?')), message);
}

}  // namespace

Reply Post(const std::string& domain, const std::string& token, const std::string& body) {
  return Send(domain, {"POST", &body, &token, {}});
}

Reply Put(const std::string& address, const std::string& content, const std::stop_token& stop) {
  return Send(address, {"PUT", &content, nullptr, stop});
}

Reply Get(const std::string& address) { return Send(address, {"GET", nullptr, nullptr, {}}); }

}  // namespace Cloud::Http
