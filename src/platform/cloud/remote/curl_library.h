#pragma once

#include <curl/curl.h>

#include <string>

namespace Cloud::Http {

// The functions of libcurl that are in use, by their names without "curl_". It brings thirty libraries along,
// which took a third of the time in which programs load this one; most of these never ask a server. So it is
// loaded when somebody does.
struct CurlLibrary {
  std::string failure{};  // why it can't be used; then there are no functions

  decltype(&curl_free) free{};
  decltype(&curl_slist_append) slist_append{};
  decltype(&curl_easy_init) easy_init{};
  decltype(&curl_easy_setopt) easy_setopt{};
  decltype(&curl_easy_getinfo) easy_getinfo{};
  decltype(&curl_easy_strerror) easy_strerror{};
  decltype(&curl_easy_cleanup) easy_cleanup{};
  decltype(&curl_multi_init) multi_init{};
  decltype(&curl_multi_add_handle) multi_add_handle{};
  decltype(&curl_multi_perform) multi_perform{};
  decltype(&curl_multi_poll) multi_poll{};
  decltype(&curl_multi_info_read) multi_info_read{};
  decltype(&curl_multi_remove_handle) multi_remove_handle{};
  decltype(&curl_multi_cleanup) multi_cleanup{};
  decltype(&curl_url) url{};
  decltype(&curl_url_set) url_set{};
  decltype(&curl_url_get) url_get{};
  decltype(&curl_url_dup) url_dup{};
  decltype(&curl_url_cleanup) url_cleanup{};
};
const CurlLibrary& Curl();

}  // namespace Cloud::Http
