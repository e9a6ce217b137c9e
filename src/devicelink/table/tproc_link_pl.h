#pragma once

#include <memory>
#include <optional>
#include <span>

#include "devicelink/table/link_table.h"
#include "devicelink/tproc_link.h"

// For links by a function of the host: 256 values for each ink, from solid to none, that stand in the place
// of its device values before and behind the table. Empty ones change nothing.
struct HostCurves {
  std::span<const double> source{}, destination{};
};

// Links between processes of up to four inks, which are stored as ".pl".
class TProcLinkPl : public TProcLink {
 public:
  using TProcLink::TProcLink;
  // With a table by a function of the host. It is asked at once, on this thread, and never again. Null when
  // it fails.
  static std::shared_ptr<TProcLink> MakeUserDefined(TProcLinkPar par, const LinkSample& sample,
                                                    const HostCurves& curves = {});

  int GetTableResolution() const override;
  ProcLink::FileType GetFileType() const override { return ProcLink::FileType::Table; }

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;
  Section GetSection() const override { return {"classicpl", "@ENDPROCLINKPLFIELD"}; }
  bool WriteTables(std::ostream& out, const LinkConverter& tables, StreamFor purpose) override;
  std::shared_ptr<const LinkConverter> ReadTables(std::istream& in) override;
  bool CanKeepTables() override { return true; }
  bool GrowsWithImages() override;

 private:
  bool MayPassBlack() const;
  // Whether it does. Nothing when a colour fails.
  std::optional<bool> PassesBlack(const TableColours& colours) const;
  // Null when a colour fails or the callback stops the work.
  std::unique_ptr<LinkTable::Content> MakeContent(const TableColours& colours);
  std::unique_ptr<LinkTable::Content> MakeContentWithBlackApart(const TableColours& colours);
  TableProgress MakeProgress(const TableLayout& layout);
  std::unique_ptr<md_tetrab> Sample(const TableLayout& layout, const TableColours& colours,
                                    TableProgress progress) const;
};
