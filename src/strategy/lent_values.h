#pragma once

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tqor/inkinfo.h"

// What hosts were handed pointers to, each value once. All of it stays until its owner goes.
class LentValues {
 public:
  const char* Lend(std::string text) { return texts_.insert(std::move(text)).first->c_str(); }
  const char* const* Lend(std::vector<std::string> texts) {
    std::vector<const char*> list;
    for (std::string& text : texts) list.push_back(Lend(std::move(text)));
    return lists_.insert(std::move(list)).first->data();
  }
  const std::vector<TQor::InkInfo>& Lend(std::vector<TQor::InkInfo> inks) {
    return *inks_.insert(std::move(inks)).first;
  }

 private:
  std::set<std::string> texts_;
  std::set<std::vector<const char*>> lists_;
  std::set<std::vector<TQor::InkInfo>> inks_;
};
