#pragma once

#include <list>
#include <memory>
#include <string>
#include <utility>

#include "devicelink/table/many_ink_tables.h"
#include "devicelink/tproc_link.h"

// Links between processes of which one has more than four inks. They are stored as ".mcdl", unless they
// prefer the first four inks within a tolerance.
class TProcLinkMc : public TProcLink {
 public:
  using TProcLink::TProcLink;
  // With a table by a function of the host. It is asked at once, on this thread, and never again. Null when
  // it fails.
  static std::shared_ptr<TProcLink> MakeUserDefined(TProcLinkPar par, const LinkSample& sample);

  int GetTableResolution() const override;
  ProcLink::FileType GetFileType() const override { return ProcLink::FileType::MultiChannel; }

  int AddPrivateTag(std::string_view name, std::string_view value) override;
  const std::string* GetPrivateTag(std::string_view name) override;

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;
  Section GetSection() const override { return {"mcdl", "@ENDPROCLINKPLFIELD"}; }
  bool WriteTables(std::ostream& out, const LinkConverter& tables, StreamFor purpose) override;
  std::shared_ptr<const LinkConverter> ReadTables(std::istream& in) override;
  bool CanKeepTables() override;
  bool GrowsWithImages() override;

 private:
  // Null when a colour fails or the callback stops the work.
  std::shared_ptr<const ManyInkTables> MakeTables(const TableColours& colours);

  const std::string* FindPrivateTag(std::string_view name) const;

  // Hosts point into it. Under the library's loading lock.
  std::list<std::pair<std::string, std::string>> privateTags_;
};
