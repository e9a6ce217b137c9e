#pragma once

#include <memory>
#include <string>
#include <vector>

#include "separation/black_separation.h"
#include "separation/cluster_inversion.h"
#include "separation/press_method.h"
#include "separation/txyz2devmcmethod.h"

// The method over some inks of a process, each given by its letter. In a group of four with an extra ink,
// that one has the part of black.
inline TXYZ2DevMcMethod::SubMethod GroupOf(const std::string& process, const std::string& letters) {
  constexpr int kGridLevels = 9;
  TXYZ2DevMcMethod::SubMethod group;
  std::string inks;
  for (const char letter : process) {
    const bool isUsed = letters.find(letter) != letters.npos;
    group.channels.push_back(isUsed ? static_cast<int>(inks.size()) : TXYZ2DevMcMethod::kUnused);
    if (isUsed) inks += letter;
  }
  const int count = static_cast<int>(inks.size());
  const auto setup = SetupOf(Press(inks), count - 1);
  if (count == 4) {
    group.method = std::make_unique<TXYZ2DevS2SMethod>(setup, kGridLevels);
  } else {
    group.method = std::make_unique<TXYZ2DevClgMethod>(setup, kGridLevels, count);
  }
  return group;
}
