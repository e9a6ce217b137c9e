#include "platform/cloud/remote/curl_library.h"

#include <dlfcn.h>

#include <type_traits>

namespace Cloud::Http {
namespace {

CurlLibrary Load() {
  CurlLibrary curl;
  void* const library = dlopen("libcurl.so.4", RTLD_NOW | RTLD_LOCAL);
  const auto find = [&](const char* name, auto& function) {
    void* const found = library ? dlsym(library, name) : nullptr;
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(found);
    if (found || !curl.failure.empty()) return;
    const char* const reason = dlerror();
    curl.failure = std::string("No server can be reached: ") + (reason ? reason : name);
  };
  find("curl_free", curl.free);
  find("curl_slist_append", curl.slist_append);
  find("curl_easy_init", curl.easy_init);
  find("curl_easy_reset", curl.easy_reset);
  find("curl_easy_setopt", curl.easy_setopt);
  find("curl_easy_perform", curl.easy_perform);
  find("curl_easy_getinfo", curl.easy_getinfo);
  find("curl_easy_strerror", curl.easy_strerror);
  find("curl_easy_cleanup", curl.easy_cleanup);
  find("curl_url", curl.url);
  find("curl_url_set", curl.url_set);
  find("curl_url_get", curl.url_get);
  find("curl_url_dup", curl.url_dup);
  find("curl_url_cleanup", curl.url_cleanup);
  return curl;
}

}  // namespace

const CurlLibrary& Curl() {
  static const CurlLibrary& curl = *new CurlLibrary(Load());  // uploads may outlast the program's objects
  return curl;
}

}  // namespace Cloud::Http
