#pragma once

#include <nlohmann/json.hpp>

#include "ink/book/tinkbookjsonfactory.h"

// Stores the book as one that was a copy of a shared one.
inline void MakeFormerCopy(TInkBookJsonFactory& books, std::string_view name) {
  const auto book = books.FindBook(name);
  nlohmann::json description = book->GetBookDocument();
  description["origin"] = static_cast<unsigned>(TQor::InkBookType::UsedToBeCloud);
  description["writeProtected"] = true;
  description["versionNumber"] = TInkBookJson::kFirstSharedVersion;
  if (book->Flush() && books.WriteBookDocument(description, 0)) book->SetBookDocument(std::move(description));
}
