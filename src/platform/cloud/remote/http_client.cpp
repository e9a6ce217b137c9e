#include "platform/cloud/remote/http_client.h"

#include <curl/curl.h>

#include <memory>

namespace Cloud::Http {
namespace {

std::size_t Append(const char* bytes, std::size_t, std::size_t count, void* text) {
  static_cast<std::string*>(text)->append(bytes, count);
  return count;
}

Reply Send(const std::string& address, const char* method, const std::string& token,
           const std::string* body) {
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> handle(curl_easy_init(), curl_easy_cleanup);
  Reply reply{503, {}};
  curl_easy_setopt(handle.get(), CURLOPT_URL, address.c_str());
  curl_easy_setopt(handle.get(), CURLOPT_CUSTOMREQUEST, method);
  if (body) {
    curl_easy_setopt(handle.get(), CURLOPT_POSTFIELDS, body->data());
    curl_easy_setopt(handle.get(), CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body->size()));
  }
  if (!token.empty()) {
    curl_easy_setopt(handle.get(), CURLOPT_HTTPAUTH, CURLAUTH_BEARER);
    curl_easy_setopt(handle.get(), CURLOPT_XOAUTH2_BEARER, token.c_str());
  }
  curl_easy_setopt(handle.get(), CURLOPT_WRITEFUNCTION, Append);
  curl_easy_setopt(handle.get(), CURLOPT_WRITEDATA, &reply.body);
  curl_easy_setopt(handle.get(), CURLOPT_NOSIGNAL, 1L);
  const CURLcode code = curl_easy_perform(handle.get());
  if (code != CURLE_OK) return {503, curl_easy_strerror(code)};
  long status = 0;
  curl_easy_getinfo(handle.get(), CURLINFO_RESPONSE_CODE, &status);
  reply.status = static_cast<int>(status);
  return reply;
}

}  // namespace

Reply Post(const std::string& domain, const std::string& token, const std::string& body) {
  if (domain.empty()) return {503, "No repository at this domain"};
  return Send(domain, "POST", token, &body);
}

Reply Put(const std::string& address, const std::string& content) {
  return Send(address, "PUT", {}, &content);
}

Reply Get(const std::string& address) { return Send(address, "GET", {}, nullptr); }

}  // namespace Cloud::Http
