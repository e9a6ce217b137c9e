#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tqor/cloud_objects.h"
#include "tqor/library.h"

// Whatever a host stores prints the same bytes afterwards, wherever it goes and whatever becomes of the
// things that it needs, or the call that would change it fails and names the cause. Each kind of thing is a
// row, and kept_things_test.cpp tries all ways on all rows:
//
//   INSTANTIATE_TEST_SUITE_P(InkBooks, KeptThings, testing::ValuesIn(Rows()), KeptThing::NameOf);
struct KeptThing {
  using Library = std::shared_ptr<TQorLibrary>;
  using Bytes = std::vector<std::uint8_t>;

  std::string kind{};  // letters and digits

  // Into a copy of the sample library, first all that it needs. 0 when done; also where it is stored already.
  std::function<int(const Library&)> storeNeeds = [](const Library&) { return 0; }, store{};
  // What a job prints with it; nothing when there is no such job.
  std::function<Bytes(const Library&)> print{};
  // Its own name and those of what it needs. Whatever fails tells at least one of them, or a file.
  std::vector<std::string> names{};

  // What may become of the things that it needs, and of its names: 0 when done. Those that are forced may be
  // refused as well as the others.
  struct Change {
    const char* what;
    std::function<int(const Library&)> make;
    bool mayStop = false;  // jobs may fail from then on, and tell why
  };
  std::vector<Change> changes{};

  // Gives the names of what it needs to other things, in a library to which it comes.
  std::function<void(const Library&)> takeNames{};
  // How it comes there: 0 when done. Empty where there is no such way.
  std::function<int(const Library& from, const Library& to)> copy{};
  std::function<int(const Library&, const std::string&archive)> exportTo{}, importFrom{};
  // What is published, in that order. The last one is fetched, and brings the others.
  std::vector<std::pair<std::string, TQor::Cloud::ColorObjectType>> shared{};

  static std::string NameOf(const testing::TestParamInfo<KeptThing>& row) { return row.param.kind; }
  friend void PrintTo(const KeptThing& thing, std::ostream* out) { *out << thing.kind; }
};

class KeptThings : public testing::TestWithParam<KeptThing> {};

// A job between two profiles prints the solid ink beside the inks of the first.
KeptThing::Bytes PrintWithInk(const KeptThing::Library& library, const char* book, const char* ink);
