/*
 * Lists processes in a hash map that may hold several under one name, and settles which of them a
 * name means only when somebody asks. Add gives a listing its place, and FindListing takes the
 * lowest place among the living. Find and Objects both go by it, so they agree on what is hidden.
 * When the best one goes, the next comes forth by itself.
 */
#include "process/tprocfac_table.h"

#include <algorithm>

#include "process/tproc_registration.h"

std::uint64_t HashProcName(std::string_view name) {
  std::uint64_t hash = 0xcbf29ce484222325;
  // Folds because the map needs equal hashes for names that SameName takes as equal.
  for (const char c : name) hash = (hash ^ static_cast<unsigned char>(FoldCase(c))) * 0x100000001b3;
  return hash;
}

void TProcTable::Add(const std::shared_ptr<TProc>& proc, Keep keep) {
  if (keep == Keep::whileHeld)
    std::erase_if(listings_, [](const auto& entry) { return entry.second.known.expired(); });
  const auto& registration = proc->GetRegistration();
  const int rank = !registration ? 2 : registration->IsReadOnly() ? 1 : 0;
  // The rank decides before the number, so among equals the one that was listed first wins.
  listings_.emplace(proc->GetName(), Listing{.known = proc,
                                             .kept = keep == Keep::always ? proc : nullptr,
                                             .registration = registration,
                                             .place = {rank, count_++}});
}

void TProcTable::Remove(const std::shared_ptr<TProc>& proc) {
  // Compares owners instead of pointers from lock(), so it also matches a process that has already
  // expired.
  const auto isOfProc = [&](const auto& entry) {
    const auto& known = entry.second.known;
    return !known.owner_before(proc) && !proc.owner_before(known);
  };
  std::erase_if(listings_, isOfProc);
}

std::vector<std::shared_ptr<TProc>> TProcTable::RemoveAllOf(const TProcRegAndBuild& registration) {
  std::vector<std::shared_ptr<TProc>> removed;
  std::erase_if(listings_, [&](const auto& entry) {
    const Listing& listing = entry.second;
    const bool goes = listing.kept && listing.registration.get() == &registration;
    if (goes) removed.push_back(listing.kept);
    return goes;
  });
  return removed;
}

const TProcTable::Listing* TProcTable::FindListing(std::string_view name) const {
  const Listing* best = nullptr;
  for (auto [entry, end] = listings_.equal_range(name); entry != end; ++entry) {
    const Listing& listing = entry->second;
    if (!listing.known.expired() && (!best || listing.place < best->place)) best = &listing;
  }
  return best;
}

std::shared_ptr<TProc> TProcTable::Find(std::string_view name) const {
  const Listing* const listing = FindListing(name);
  return listing ? listing->known.lock() : nullptr;
}

std::vector<std::shared_ptr<TProc>> TProcTable::Objects() const {
  std::vector<const Listing*> found;
  for (const auto& [name, listing] : listings_)
    if (listing.kept && FindListing(name) == &listing) found.push_back(&listing);
  std::ranges::sort(found, {}, [](const Listing* listing) { return listing->place.second; });

  std::vector<std::shared_ptr<TProc>> procs;
  for (const Listing* const listing : found) procs.push_back(listing->kept);
  return procs;
}
