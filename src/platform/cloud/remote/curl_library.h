#pragma once

#include <curl/curl.h>

#include "platform/files/late_library.h"
#include "platform/parallel/forks.h"

namespace Cloud::Http {

// The functions of libcurl that are in use, by their names without "curl_". It brings thirty libraries along,
// which took a third of the time in which programs load this one; most of these never ask a server. So it is
// loaded when somebody does.
struct CurlLibrary : LateLibrary {
  CurlLibrary() : LateLibrary("libcurl.so.4") {}

  decltype(&curl_free) free = Find("curl_free");
  decltype(&curl_slist_append) slist_append = Find("curl_slist_append");
  decltype(&curl_easy_init) easy_init = Find("curl_easy_init");
  decltype(&curl_easy_setopt) easy_setopt = Find("curl_easy_setopt");
  decltype(&curl_easy_getinfo) easy_getinfo = Find("curl_easy_getinfo");
  decltype(&curl_easy_strerror) easy_strerror = Find("curl_easy_strerror");
  decltype(&curl_easy_cleanup) easy_cleanup = Find("curl_easy_cleanup");
  decltype(&curl_multi_init) multi_init = Find("curl_multi_init");
  decltype(&curl_multi_add_handle) multi_add_handle = Find("curl_multi_add_handle");
  decltype(&curl_multi_perform) multi_perform = Find("curl_multi_perform");
  decltype(&curl_multi_poll) multi_poll = Find("curl_multi_poll");
  decltype(&curl_multi_info_read) multi_info_read = Find("curl_multi_info_read");
  decltype(&curl_multi_remove_handle) multi_remove_handle = Find("curl_multi_remove_handle");
  decltype(&curl_multi_cleanup) multi_cleanup = Find("curl_multi_cleanup");
  decltype(&curl_url) url = Find("curl_url");
  decltype(&curl_url_set) url_set = Find("curl_url_set");
  decltype(&curl_url_get) url_get = Find("curl_url_get");
  decltype(&curl_url_dup) url_dup = Find("curl_url_dup");
  decltype(&curl_url_cleanup) url_cleanup = Find("curl_url_cleanup");
};

inline const CurlLibrary& Curl() {
  const TQor::NoFork whole;  // a child would wait for ever for the thread that loads it
  static const CurlLibrary& curl = *new CurlLibrary;  // uploads may outlast the program's objects
  return curl;
}

}  // namespace Cloud::Http
