/*
 * Loads libcurl while the program runs, when Curl() is first called, and gives callers a table of
 * its functions, which stays the same from then on.
 */
#include "platform/cloud/remote/curl_library.h"

#include "platform/files/late_library.h"
#include "platform/parallel/forks.h"

namespace Cloud::Http {
namespace {

CurlLibrary Load() {
  CurlLibrary curl;
  LateLibrary library("libcurl.so.4");
  // The names are plain strings, so a misspelt one shows only at run time, not when this is
  // compiled.
  library.Find("curl_free", curl.free);
  library.Find("curl_slist_append", curl.slist_append);
  library.Find("curl_easy_init", curl.easy_init);
  library.Find("curl_easy_setopt", curl.easy_setopt);
  library.Find("curl_easy_getinfo", curl.easy_getinfo);
  library.Find("curl_easy_strerror", curl.easy_strerror);
  library.Find("curl_easy_cleanup", curl.easy_cleanup);
  library.Find("curl_multi_init", curl.multi_init);
  library.Find("curl_multi_add_handle", curl.multi_add_handle);
  library.Find("curl_multi_perform", curl.multi_perform);
  library.Find("curl_multi_poll", curl.multi_poll);
  library.Find("curl_multi_info_read", curl.multi_info_read);
  library.Find("curl_multi_remove_handle", curl.multi_remove_handle);
  library.Find("curl_multi_cleanup", curl.multi_cleanup);
  library.Find("curl_url", curl.url);
  library.Find("curl_url_set", curl.url_set);
  library.Find("curl_url_get", curl.url_get);
  library.Find("curl_url_dup", curl.url_dup);
  library.Find("curl_url_cleanup", curl.url_cleanup);
  // Asked after the last Find, so that a function that wasn't found can count as well as a library
  // that wasn't.
  if (!library.GetFailure().empty()) curl.failure = "No server can be reached: " + library.GetFailure();
  return curl;
}

}  // namespace

const CurlLibrary& Curl() {
  // Stands before the static, so forks are already held off when its initialisation begins, and
  // until it is over.
  const TQor::NoFork whole;  // a child would wait for ever for the thread that loads it
  static const CurlLibrary& curl = *new CurlLibrary(Load());  // uploads may outlast the program's objects
  return curl;
}

}  // namespace Cloud::Http
