#pragma once

#include <optional>
#include <span>
#include <string>

#include "platform/files/paths.h"

// Files below one folder that change together: when a program is killed meanwhile, the next one meets all old
// or all new ones.
//
// Whoever changes them holds a lock of his own, and calls Finish when he has taken it. Whoever only reads
// them takes that lock, too, when IsUnfinished tells that they are just being exchanged.
class JointFiles {
 public:
  // The record is a file in which a killed program leaves what it was about to do.
  JointFiles(fs::path folder, fs::path record);

  struct Change {
    fs::path file;                       // its folder is made when missing
    std::optional<std::string> content;  // without one the file goes
    fs::path backup{};                   // in the same folder: takes the former content, if given
  };
  // False when one of them cannot be written: then none has changed.
  bool Replace(std::span<const Change> changes) const;

  bool IsUnfinished() const;
  // Finishes or drops what a killed program began.
  bool Finish() const;

 private:
  struct Plan;
  bool WriteDrafts(const Plan& plan, std::span<const Change> changes) const;
  void RemoveDrafts(const Plan& plan) const;
  bool PutInPlace(const Plan& plan) const;

  fs::path folder_, record_;
  fs::path drafted_;  // the record as long as nothing is decided
};
