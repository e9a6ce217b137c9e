/*
 * Keeps the kind of credentials and the current ones together under storesMutex_. Changing them
 * ends with closing all ink books, after the lock is released, because GetInkDatabase takes it as
 * well.
 */
#include "cloud/credentials.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"

using TQor::VanuCloudCredentialsType;

// With what a library asks the repository of shared colours.

VanuCloudCredentialsType TLibrary::GetCredentialsType() const {
  const std::scoped_lock lock(storesMutex_);
  return credentials_.type;
}

std::shared_ptr<const TVanuCloudCredentials> TLibrary::GetSessionCredentials() const {
  const std::scoped_lock lock(storesMutex_);
  // The object is const and gets replaced as a whole, so a caller's copy stays consistent while
  // others set new ones.
  return credentials_.current;
}

void TLibrary::SetSessionCredentials(const TVanuCloudCredentials& credentials) {
  auto current = std::make_shared<const TVanuCloudCredentials>(credentials);
  {
    const std::scoped_lock lock(storesMutex_);
    credentials_ = {VanuCloudCredentialsType::Session, std::move(current)};
  }
  if (const auto inks = GetInkDatabase()) inks->CloseAllBooks();
}

void TLibrary::UseStoredCredentials() {
  {
    const std::scoped_lock lock(storesMutex_);
    credentials_.type = VanuCloudCredentialsType::Stored;
  }
  LoadStoredCloudCredentials();
}

void TLibrary::LoadStoredCloudCredentials() {
  const TStoredCloudCredentialsManager store(shared_from_this());
  auto current = std::make_shared<const TVanuCloudCredentials>(store.GetStoredCredentials());
  {
    const std::scoped_lock lock(storesMutex_);
    // Load calls this in any case; credentials set for a session must survive it.
    if (credentials_.type == VanuCloudCredentialsType::Stored) credentials_.current = std::move(current);
  }
  // During the first load there is no ink database yet, hence the test.
  if (const auto inks = GetInkDatabase()) inks->CloseAllBooks();
}
