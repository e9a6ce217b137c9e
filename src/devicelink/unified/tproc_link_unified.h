#pragma once

#include <memory>
#include <optional>
#include <span>

#include "devicelink/tproc_link.h"
#include "platform/numeric/link_tables.h"
#include "tqor/colour.h"

class LabToProcTable;
class UnifiedTables;
struct TWFC;
struct UnifiedGrid;

// A device link for sources that print spot inks over a process. It has a table for each combination of inks
// that images hold: of the destination's inks, or of Lab, which a second table turns into these inks.
class TProcLinkUnified : public TProcLink {
 public:
  // Of the source.
  static constexpr int kMostInks = SharedBuffer::kMostInks;

  explicit TProcLinkUnified(TProcLinkPar par) : TProcLink(std::move(par)) {}
  // Over a function of the host, which is called whenever a new colour comes, by one thread at a time. Any
  // answer but 0 is a failure of what the colour is for.
  TProcLinkUnified(TProcLinkPar par, LinkSample function);

  // The inks that the link prints a Lab of its intent with, on the background where there is one. -1 for
  // links without Lab.
  int GetInkInfo(ColorIn lab, std::span<double> device, const TWFC* background = nullptr);

  // What the tables of a file hold; nothing for one that doesn't tell.
  static std::optional<TQor::UnifiedMode> ReadMode(const fs::path& file);

  ProcLink::FileType GetFileType() const override { return ProcLink::FileType::Unified; }

 protected:
  bool CanComputeTables() const override { return function_ || TProcLink::CanComputeTables(); }
  std::shared_ptr<const LinkConverter> ComputeTables() override;
  Section GetSection() const override { return {"unified", "@ENDPROCLINKUNIFIEDFIELD"}; }
  // tproc_link_unified_file.cpp
  bool WriteTables(std::ostream& out, const LinkConverter& converter, StreamFor purpose) override;
  std::shared_ptr<const LinkConverter> ReadTables(std::istream& in) override;
  bool CanKeepTables() override;
  bool GrowsWithImages() override;

 private:
  // Whether points hold Lab. They hold inks for colours of which a Lab doesn't tell enough, too.
  bool HasLab() const;
  UnifiedGrid MakeGrid() const;
  // Without any point yet. Null, with a message, when a process cannot convert.
  std::shared_ptr<UnifiedTables> MakeTables(UnifiedGrid grid, std::shared_ptr<LabToProcTable> ofFile);

  // The last steps, for tables of images. False when a process cannot convert.
  bool AddCorrections(UnifiedTables& tables);
  bool AddGrowingTable(UnifiedTables& tables);  // to those that have one
  bool HasGrowingTable(const UnifiedGrid& grid) const;

  using LabToProcSource = std::function<std::shared_ptr<const LabToProcTable>()>;
  // Nothing when a process cannot convert or the callback stops the work.
  LabToProcSource FindLabToProcTable(const UnifiedGrid& grid);
  // That of the base link, when it is the same; else nothing.
  LabToProcSource TakeLabToProcTable() const;

  const LinkSample function_;
};
