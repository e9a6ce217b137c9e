#include "platform/cloud/remote/curl_library.h"

#include "platform/files/late_library.h"

namespace Cloud::Http {
namespace {

CurlLibrary Load() {
  CurlLibrary curl;
  LateLibrary library("libcurl.so.4");
  library.Find("curl_free", curl.free);
  library.Find("curl_slist_append", curl.slist_append);
  library.Find("curl_easy_init", curl.easy_init);
  library.Find("curl_easy_reset", curl.easy_reset);
  library.Find("curl_easy_setopt", curl.easy_setopt);
  library.Find("curl_easy_perform", curl.easy_perform);
  library.Find("curl_easy_getinfo", curl.easy_getinfo);
  library.Find("curl_easy_strerror", curl.easy_strerror);
  library.Find("curl_easy_cleanup", curl.easy_cleanup);
  library.Find("curl_url", curl.url);
  library.Find("curl_url_set", curl.url_set);
  library.Find("curl_url_get", curl.url_get);
  library.Find("curl_url_dup", curl.url_dup);
  library.Find("curl_url_cleanup", curl.url_cleanup);
  if (!library.GetFailure().empty()) curl.failure = "No server can be reached: " + library.GetFailure();
  return curl;
}

}  // namespace

const CurlLibrary& Curl() {
  static const CurlLibrary& curl = *new CurlLibrary(Load());  // uploads may outlast the program's objects
  return curl;
}

}  // namespace Cloud::Http
