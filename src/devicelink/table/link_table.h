#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/table/fine_table.h"
#include "devicelink/table/table_sampling.h"

// The table of a link between processes of up to four inks. Bytes of ink are 0 for none and 255 for solid
// throughout; the encoding of the caller stands before and behind.
class LinkTable : public LinkConverter {
 public:
  struct Content {
    md_tetrab table;
    // What the bytes of each ink are turned into before and behind the table; or nothing at all.
    std::vector<ByteCurve> sourceCurves{}, destinationCurves{};
    // Black that goes to black alone, past the table, through its curves. -1 when it is an ink as the others.
    int sourceBlack = -1, black = -1;
    FineCells fine{};

    bool IsTableAlone() const { return black < 0 && fine.cells.empty(); }
  };
  LinkTable(Content content, const LinkEncoding& encoding);

  const Content& GetContent() const { return content_; }
  int Convert(const LinkPixels& pixels) const override;

 private:
  void ConvertWithBlackApart(const LinkPixels& pixels) const;

  Content content_;
  std::optional<FineTable> fine_{};  // in place of a table that needs them
  ByteCurve blackCurve_{};
};

// ---- its file ----
struct LinkTableNames {
  std::string name{}, date{};
  // With their inks; null leaves them out.
  const TProc *source = nullptr, *destination = nullptr;
};
void WriteLinkTable(std::ostream& out, const LinkTable::Content& content, const LinkTableNames& names);
// Null for anything else than the whole file of a link between so many inks.
std::unique_ptr<LinkTable::Content> ReadLinkTable(std::string_view file, int sourceInks, int destinationInks);
