/*
 * Puts an object together below "Temp" and shows it in its folder only when it is whole. Publish
 * and PublishBook hand Assemble a function that fills the temporary node; Assemble adds that node,
 * calls the function, moves the result into place and deletes the node if a step failed. Requests
 * to the repository go through Run, whose 200 alone lets the next step begin, while Store sends
 * the bytes of a stream itself.
 */
#include "platform/cloud/publisher.h"

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

using Cloud::BulkMode;
using Cloud::Path;
using Cloud::Request;

namespace {

const Path kTemp = Cloud::CalibrationRoot() / "Temp";

}  // namespace

int Publisher::Run(const Request& request, const std::vector<Request>& counted) {
  int status = Send(request).status();
  while (status == 420) status = Send(request).status();
  // Asked even after a 200, so a 400 from here does not mean that the request had no effect.
  if (isCancelled()) return 400;
  // A bulk that continues after failures answers 200 itself, so the children that matter are
  // looked at one by one.
  for (const Request& child : counted)
    if (status == 200) status = child->GetResponse().status();
  return status;
}

int Publisher::Publish(const Path& folder, const std::string& name, const Streams& streams) {
  return Assemble(folder, name, Cloud::Node("Color:Profile"), [&](const Path& temporary) {
    for (const auto& [stream, bytes] : streams)
      if (const int status = Store(temporary, stream, bytes); status != 200) return status;
    return 200;
  });
}

int Publisher::PublishBook(const std::string& name, int inks) {
  constexpr int kStep = 3;
  const Cloud::Node book({{"inks", inks}}, "Color:InkBook"), ink({{"opacity", 0.5}}, "Color:Ink");
  return Assemble(Cloud::CalibrationRoot() / "InkBooks", name, book, [&](const Path& temporary) {
    // Ten inks go in steps that begin at 0, 3, 6 and 9, the last with a single ink.
    for (int first = 0; first < inks; first += kStep) {
      std::vector<std::pair<std::string, Cloud::Node>> step;
      for (int i = first; i < std::min(first + kStep, inks); ++i) step.emplace_back(std::to_string(i), ink);
      if (const int status = Run(repository_.AddNodes(temporary, step)); status != 200) return status;
    }
    return 200;
  });
}

int Publisher::Assemble(const Path& folder, const std::string& name, const Cloud::Node& node,
                        const std::function<int(const Path&)>& fill) {
  // The random part keeps publications of the same name apart while they are filled.
  const Path temporary = kTemp / (name + "_" + to_string(boost::uuids::random_generator()()));
  const Request add = repository_.AddNode(temporary, node);
  int status = Run(add);
  const Cloud::Response& added = add->GetResponse();
  // Looks at the answer, not at status: a node that was added just before a cancellation must
  // still be deleted below.
  if (added.status() != 200) return status;
  if (status == 200) status = fill(temporary);
  if (status == 200) status = MoveIntoPlace(temporary, name, folder);
  // By identifier, because the node may already have another name or folder. Run sends before it
  // asks isCancelled, so this goes out after a cancellation too.
  if (status != 200) Run(repository_.DeleteNodeById(added.result().at("id")));
  return status;
}

int Publisher::Store(const Path& path, const std::string& stream, const std::string& bytes) {
  const Request post = repository_.PostContent(path, stream);
  if (const int status = Run(post); status != 200) return status;
  const auto send = [&] { return Cloud::UploadContent(bytes, post->GetResponse().result()); };
  auto upload = send();
  while (upload.status == 420) upload = send();
  if (upload.status != 200) return upload.status;
  return Run(repository_.PostContentStatus(path, upload.text, upload.size));
}

int Publisher::MoveIntoPlace(const Path& temporary, const std::string& name, const Path& folder) {
  const Request rename = repository_.RenameNode(temporary, name);
  // Continue lets the rename happen when there is no leftover to delete, which is the usual case.
  const Request renameOverLeftover =
      repository_.Bulk(BulkMode::Continue, {repository_.DeleteNode(kTemp / name), rename});
  const Request move = repository_.MoveNode(kTemp / name, folder);
  const Request all = repository_.Bulk(BulkMode::AllOrNothing, {renameOverLeftover, move});
  // The deletion of the leftover is not among the counted, since its 404 is no failure.
  if (const int status = Run(all, {renameOverLeftover, rename, move}); status != 200) return status;
  if (const int status = Run(repository_.GetNode(folder / name)); status != 200) return status;
  // Both names are normally free by now; the bulk answers 200 all the same.
  return Run(repository_.Bulk(BulkMode::Continue,
                              {repository_.DeleteNode(temporary), repository_.DeleteNode(kTemp / name)}));
}
