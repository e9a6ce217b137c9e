#pragma once

#include <memory>
#include <set>
#include <string>

#include "tqor/export.h"
#include "tqor/library.h"
#include "tqor/referenced_objects.h"

// What stored colour strategies depend on, and how it compares with a repository of shared colours. That is
// recorded once a strategy is published or downloaded, or when a host asks for it; saving the strategy brings
// the record up to date.
//
// An empty strategy gives false or an empty set, and so does one without a record.

class TColTransf;

// Whether it is a local copy of a strategy that a repository has.
TQOR_EXPORT bool TQor_ColTransfIsCloudCache(std::shared_ptr<TColTransf> strategy);

// False when it has a record already, and when something that it needs is missing.
TQOR_EXPORT bool TQor_ColTransfCreateObjectsVersionInfo(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT void TQor_ColTransfDeleteObjectsVersionInfo(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT bool TQor_ColTransfHasObjectsVersionInfo(std::shared_ptr<TColTransf> strategy);

// Everything that is not as it was published or downloaded last, the strategy itself included.
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_ColTransfGetReferencedObjectsWithChanges(
    std::shared_ptr<TColTransf> strategy);
// Copies of shared objects with changes that the repository lacks. An ink counts for its book.
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_ColTransfGetCloudReferencedObjectsWithLocalChanges(
    std::shared_ptr<TColTransf> strategy);
// What no repository has: it keeps the strategy from being published. With the flag also what was cut off.
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_ColTransfGetNonCloudReferencedObjects(
    std::shared_ptr<TColTransf> strategy, bool includeUsedToBeCloud);
// Copies that were cut off from a repository, and those of them with changes.
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_ColTransfGetUsedToBeCloudReferencedObjects(
    std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_ColTransfGetChangedUsedToBeCloudReferencedObjects(
    std::shared_ptr<TColTransf> strategy);

// Whether the local copy of a shared strategy prints with other objects than where it was published: by what
// is recorded, or with the flag by looking at them. False for strategies with changes of their own.
TQOR_EXPORT bool TQor_ColTransfHasIntegrityIssues(std::shared_ptr<TQorLibrary> library,
                                                  const std::string& strategy, bool looksAtObjects);
