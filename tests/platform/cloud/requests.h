#pragma once

#include <string>

#include "platform/cloud/content.h"
#include "support/cloud.h"

inline Cloud::Response Send(const Cloud::Request& request) { return (*request)(); }

// Uploads a stream and makes it the node's; the status of the first step that failed, else 200.
inline int StoreStream(const Cloud::RepoAPI& repository, const Cloud::Path& path, const std::string& stream,
                       const std::string& bytes) {
  const auto post = Send(repository.PostContent(path, stream));
  if (post.status() != 200) return post.status();
  const auto upload = Cloud::UploadContent(bytes, post.result());
  if (upload.status != 200) return upload.status;
  return Send(repository.PostContentStatus(path, upload.text, upload.size)).status();
}

// The bytes of a stream; the error text when there is none.
inline std::string ReadStream(const Cloud::RepoAPI& repository, const Cloud::Path& path,
                              const std::string& stream) {
  const auto address = Send(repository.GetContent(path, stream));
  return address.status() == 303 ? Cloud::DownloadContent(address.message()).second : address.message();
}
