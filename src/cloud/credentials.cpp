#include "cloud/credentials.h"

#include <array>
#include <sstream>
#include <utility>

#include "library/tlibrary.h"
#include "platform/files/ciphers.h"
#include "platform/files/files.h"
#include "platform/files/locks.h"

namespace {

constexpr const char* kTokenArgument = "VanuCloud-Token";

}  // namespace

TVanuCloudCredentials::TVanuCloudCredentials(std::string domain, std::string token)
    : CloudDomain(std::move(domain)), ConnectionArguments{{kTokenArgument, std::move(token)}} {}

TVanuCloudCredentials::TVanuCloudCredentials(std::string domain, std::map<std::string, std::string> arguments)
    : CloudDomain(std::move(domain)), ConnectionArguments(std::move(arguments)) {}

std::string TVanuCloudCredentials::GetToken() const {
  const auto token = ConnectionArguments.find(kTokenArgument);
  return token == ConnectionArguments.end() ? std::string() : token->second;
}

void TVanuCloudCredentials::SetToken(std::string newToken) {
  ConnectionArguments = {{kTokenArgument, std::move(newToken)}};
}

TQorVanuCloudCredentials::TQorVanuCloudCredentials(const std::string& domain, const std::string& token)
    : credentials_(std::make_shared<TVanuCloudCredentials>(domain, token)) {}

bool TQorVanuCloudCredentials::HasToken() const { return !credentials_->GetToken().empty(); }

void TQorVanuCloudCredentials::SetToken(const std::string& token) const { credentials_->SetToken(token); }

const std::string& TQorVanuCloudCredentials::GetCloudDomain() const { return credentials_->CloudDomain; }

void TQorVanuCloudCredentials::SetCloudDomain(const std::string& domain) const {
  credentials_->CloudDomain = domain;
}

std::shared_ptr<TVanuCloudCredentials> TQorVanuCloudCredentials::Get() const {
  return std::make_shared<TVanuCloudCredentials>(credentials_->CloudDomain, credentials_->GetToken());
}

// ---- on disk ----

namespace {

// The file has seven lines. The others hold nothing.
enum Line { kToken = 1, kEnabled = 5, kDomain = 6, kLineCount };

constexpr std::string_view kNone = "-";

std::string FromLine(const std::string& line) { return line == kNone ? std::string() : line; }
std::string ToLine(const std::string& value) { return value.empty() ? std::string(kNone) : value; }

}  // namespace

fs::path TStoredCloudCredentialsManager::GetStoreFilePath() const {
  return library_->GetPath("vanucloud", "cloudCache", "bin", "w");
}

std::optional<TStoredCloudCredentials> TStoredCloudCredentialsManager::Read() const {
  const fs::path path = GetStoreFilePath();
  const auto bytes = ReadFile(path);
  if (bytes ? bytes->empty() : !IsExistingNonDirectory(path)) return TStoredCloudCredentials{};
  const auto key = GetFileKey();
  const auto text = bytes && key ? AES256Decrypt(*bytes, *key) : std::nullopt;
  if (!text) return std::nullopt;

  std::array<std::string, kLineCount> lines;
  std::istringstream in(*text);
  for (std::string& line : lines) std::getline(in, line);
  const std::string& enabled = lines[kEnabled];
  return TStoredCloudCredentials{FromLine(lines[kDomain]), FromLine(lines[kToken]),
                                 enabled.empty() || enabled == "1"};
}

std::shared_ptr<FileLock> TStoredCloudCredentialsManager::Lock() const {
  if (library_->MakeProduct("vanucloud", TLibrary::Areas::onlyWritable) != 0) return nullptr;
  return LockToWrite(library_->GetPath("vanucloud", "cloudCache", "lock", "w"));
}

bool TStoredCloudCredentialsManager::Write(const TStoredCloudCredentials& stored) const {
  std::array<std::string, kLineCount> lines;
  lines[kToken] = ToLine(stored.token);
  lines[kEnabled] = stored.enabled ? "1" : "0";
  lines[kDomain] = ToLine(stored.domain);
  std::string text;
  for (const std::string& line : lines) text += line + '\n';

  const auto key = GetFileKey();
  const auto bytes = key ? AES256Encrypt(text, *key) : std::nullopt;
  if (!bytes || !SaveFile(GetStoreFilePath(), *bytes, AtomicFile::Access::ownerOnly)) return false;
  library_->LoadStoredCloudCredentials();
  return true;
}

TVanuCloudCredentials TStoredCloudCredentialsManager::GetStoredCredentials() const {
  const TStoredCloudCredentials stored = Read().value_or(TStoredCloudCredentials{});
  return {stored.domain, stored.enabled ? stored.token : std::string()};
}

bool TStoredCloudCredentialsManager::SetStoredCredentials(const std::string& domain,
                                                          const std::string& token) const {
  if ((domain + token).find('\n') != std::string::npos) return false;
  const auto lock = Lock();
  return lock && Write({domain, token, true});
}

bool TStoredCloudCredentialsManager::GetStoredCredentialsEnabled() const {
  const auto stored = Read();
  return stored && stored->enabled;
}

bool TStoredCloudCredentialsManager::SetEnabled(bool enabled) const {
  const auto lock = Lock();
  auto stored = lock ? Read() : std::nullopt;
  if (!stored) return false;
  stored->enabled = enabled;
  return Write(*stored);
}

TVanuCloudCredentials GetCredentialsOfKind(const std::shared_ptr<TLibrary>& library,
                                           std::optional<TQor::VanuCloudCredentialsType> kind) {
  using enum TQor::VanuCloudCredentialsType;
  const auto current = library->GetCredentialsType();
  if (kind.value_or(current) == Stored) return TStoredCloudCredentialsManager(library).GetStoredCredentials();
  const auto session = current == Session ? library->GetSessionCredentials() : nullptr;
  return session ? *session : TVanuCloudCredentials("", "");
}
