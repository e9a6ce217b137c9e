#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/table/growing_table.h"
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
  };
  LinkTable(Content content, const LinkEncoding& encoding);
  // It grows with the images. What a file holds is made when somebody wants it.
  using MakeContent = std::function<std::shared_ptr<const Content>()>;
  LinkTable(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline, const TableLayout& layout,
            MakeContent make);

  // Null when it cannot be made.
  const Content* GetContent() const;

  bool Prepare() const override { return !growing_ || growing_->Begin(); }
  void GoOnWith(const KeptTables& kept) const override;
  void Keep() const override;
  int Convert(const LinkPixels& pixels) const override;

 private:
  void ConvertWithBlackApart(const LinkPixels& pixels) const;

  const MakeContent makeContent_{};
  mutable std::once_flag isContentMade_{};
  mutable std::shared_ptr<const Content> content_{};
  std::unique_ptr<const GrowingTable> growing_{};  // in place of the content's table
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
