#pragma once

#include <memory>
#include <tuple>
#include <vector>

#include "devicelink/tproc_link.h"

// Converts more inks than one table carries: groups of them have links of their own, whose results are
// printed over each other. What inks of several groups print together comes from the colours of all of them.
class TProcLinkDirty : public TProcLink {
 public:
  // Whether the source has too many inks for another kind.
  static bool IsNeededFor(const TProcLinkPar& par);
  // Null, with a message, when a group of inks cannot be printed alone.
  static std::shared_ptr<TProcLink> Make(TProcLinkPar par);

  // In the order in which they are printed.
  std::vector<std::shared_ptr<TProcLink>> GetSubLinks() override;
  std::vector<std::shared_ptr<const TFNgb>> GetUserProcs() override;
  int GetTableResolution() const override;

  struct Group {
    std::vector<int> inks;  // of the source
    std::shared_ptr<TProcLink> link;
    std::shared_ptr<const TFNgb> hiding;  // null for inks that hide nothing
  };

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;

 private:
  using TProcLink::TProcLink;
  // Unless those that there are still suit the settings.
  bool MakeGroups();

  // Under the library's loading lock.
  std::vector<Group> groups_;
  std::tuple<std::shared_ptr<TProc>, std::shared_ptr<TProc>, TQor::RenderingIntent> madeFor_;
};
