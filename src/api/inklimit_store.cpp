#include "api/exported_limit.h"
#include "inklimit/tinklimitfac.h"
#include "tqor/inklimit.h"

using LimitationHandle = std::shared_ptr<const TInkLimitation>;

namespace {

std::shared_ptr<TInkLimitFac> StoreOf(const LibraryHandle& library) {
  return Exported(library, std::shared_ptr<TInkLimitFac>(),
                  [](const TLibrary& tree) { return tree.GetInkLimitFac(); });
}

template <class Result, class Body, class... Values>
Result RunInStore(const Call& call, const LibraryHandle& library, Body&& body, const Values&... values) {
  return Run<Result>(call, StoreOf(library), std::forward<Body>(body), values...);
}

std::optional<bool> Done(bool done) { return done ? std::optional(true) : std::nullopt; }

std::optional<LimitHandle> Found(LimitHandle limit) {
  return limit ? std::optional(std::move(limit)) : std::nullopt;
}

}  // namespace

LimitHandle TQorIL_InkLimitDBNew(LibraryHandle library, const char* name) {
  return RunInStore<LimitHandle>(
      {__func__, 1, "API - Opening ink limitation %s"}, library,
      [&](const TInkLimitFac& store) { return Found(store.OpenInkLimit(View(name))); }, View(name));
}

int TQorIL_InkLimitSave(LimitHandle limit, const char* name) {
  const bool saved = Run<bool>(
      {__func__, 1, "API - saving ink limitation as %s"}, limit,
      [&](TInkLimit& l) {
        const auto store = l.GetLibrary()->GetInkLimitFac();
        return Done(store && store->SaveInkLimit(l, View(name)));
      },
      View(name));
  return saved ? 0 : -1;
}

int TQorIL_InkLimitRemove(LibraryHandle library, const char* name) {
  const bool removed = RunInStore<bool>(
      {__func__, 1, "API - Removing ink limitation %s"}, library,
      [&](TInkLimitFac& store) { return Done(store.RemoveInkLimitation(View(name))); }, View(name));
  return removed ? 0 : 1;
}

std::vector<std::string> TQorIL_ListAll(LibraryHandle library, bool includeUnsupported) {
  using enum TInkLimitFac::Versions;
  return RunInStore<std::vector<std::string>>(
      {__func__, 2, "API - Listing Ink Limitations"}, library,
      [&](const TInkLimitFac& store) { return store.ListAll(includeUnsupported ? all : known); });
}

bool TQorIL_InkLimitIsReadOnly(LibraryHandle library, const char* name) {
  return Exported(StoreOf(library), false, [&](TInkLimitFac& store) { return store.IsReadOnly(View(name)); });
}

bool TQorIL_InkLimitIsSupported(LibraryHandle library, const char* name) {
  return RunInStore<bool>(
      {__func__, 1, "API - checking version of ink limitation %s"}, library,
      [&](const TInkLimitFac& store) { return store.IsSupported(View(name)); }, View(name));
}

int TQorIL_InkLimitExport(LibraryHandle library, const char* name, const char* archive,
                          const ExtraBlocks& blocks) {
  const bool exported = RunInStore<bool>(
      {__func__, 1, "API - Exporting ink limitation %s"}, library,
      [&](const TInkLimitFac& store) {
        return Done(store.Export(View(name), Ostrel::FromUTF8String(View(archive)), blocks));
      },
      View(name));
  return exported ? 0 : 1;
}

LimitHandle TQorIL_InkLimitImport(LibraryHandle library, const char* archive, int* status,
                                  ExtraBlocks* blocks) {
  if (status) *status = 0;
  return RunInStore<LimitHandle>(
      {__func__, 1, "API - Importing ink limitation %s"}, library,
      [&](const TInkLimitFac& store) {
        auto imported = store.Import(Ostrel::FromUTF8String(View(archive)));
        if (status) *status = imported.isLaterVersion;
        if (blocks) *blocks = std::move(imported.blocks);
        return Found(std::move(imported.inkLimit));
      },
      View(archive));
}

// ---- as they are stored ----

LimitationHandle TQor_InkLimitationDBNew(LibraryHandle library, const char* name) {
  return Exported(StoreOf(library), LimitationHandle(),
                  [&](TInkLimitFac& store) { return store.GetInkLimitation(View(name)); });
}

std::vector<LimitationHandle> TQor_InkLimitationList(LibraryHandle library) {
  return Exported(StoreOf(library), std::vector<LimitationHandle>(),
                  [](TInkLimitFac& store) { return store.GetInkLimitations(); });
}

bool TQor_InkLimitationRemove(LibraryHandle library, const char* name) {
  return Exported(StoreOf(library), false,
                  [&](TInkLimitFac& store) { return store.RemoveInkLimitation(View(name)); });
}

bool TQor_InkLimitationIsCloudCache(LimitationHandle limitation) {
  return Exported(limitation, false, [](const TInkLimitation& l) { return l.IsCloudCache(); });
}

bool TQor_InkLimitationHasCloudEditRights(LimitationHandle limitation) {
  return Exported(limitation, false, [](const TInkLimitation& l) { return l.HasCloudEditRights(); });
}

bool TQor_InkLimitationUpdateCloudLocalModificationDate(LimitationHandle limitation) {
  return Exported(limitation, false,
                  [](const TInkLimitation& l) { return l.UpdateCloudLocalModificationDate(); });
}
