/*
 * Runs the repository program as a child process and learns its address from the first line that
 * it prints. Reading that line also makes Start wait until the server has spoken. Restart listens
 * at the same address again, so that clients can keep the one they have.
 */
#include "support/repository_server.h"

#include <cstdlib>
#include <stdexcept>

const char* const kRepositoryProgram = TQOR_REPOSITORY_PROGRAM;

namespace {

// For all servers of this process; the library trusts it from then on.
const Certificate& GetTrustedCertificate() {
  static const Certificate certificate;
  static const int trusted = setenv("SSL_CERT_FILE", certificate.File().c_str(), 1);
  if (trusted != 0) throw std::runtime_error("The certificate can't be trusted");
  return certificate;
}

}  // namespace

RepositoryServer::RepositoryServer(std::string store, const std::string& folder,
                                   const Certificate* certificate)
    : certificate_(certificate ? *certificate : GetTrustedCertificate()),
      store_(std::move(store)),
      log_(folder + "/server.log") {
  // Port 0 lets the system choose a free one.
  Start("127.0.0.1:0");
}

void RepositoryServer::Start(const std::string& address) {
  const std::vector<std::string> arguments{
      "serve",         "--store",           store_,  "--listen",        address,
      "--certificate", certificate_.File(), "--key", certificate_.Key()};
  process_ = std::make_unique<Process>(kRepositoryProgram, arguments, log_);
  domain_ = process_->ReadLine();
  if (domain_.empty()) throw std::runtime_error("No server of the repository; see " + log_);
}

void RepositoryServer::Restart() {
  // The old process must be gone before a new one can listen on its port.
  process_.reset();
  Start(domain_.substr(std::string("https://").size()));
}
