#pragma once

#include <memory>
#include <optional>
#include <span>

#include "devicelink/tproc_link_par.h"
#include "library/tmap.h"
#include "platform/colour/labspace.h"

// Both processes of a link as its stages see them: ready to convert on any thread, by the light, the observer
// and the settings of the link. Every Lab is on the paper of the destination, or on the ground that relative
// links print on.
class LinkProcesses {
 public:
  // Null when one of them cannot convert. Not for the body of a parallel loop.
  static std::unique_ptr<const LinkProcesses> Make(const TProcLinkPar& par);

  const TProcLinkPar& GetPar() const { return par_; }
  // Whether the same Lab on the paper gets the same inks, whatever shows it.
  bool FindsSameInksAs(const LinkProcesses& other) const;
  // Whether colours keep their appearance on the other paper, rather than their XYZ.
  bool IsRelative() const { return isRelative_; }
  // Whether the profile's own table still tells which colours are printed, though the link tells their black.
  bool UsesTableForColours() const { return usesTableForColours_; }
  // That of the link, and of all inks no more than the profile's own table prints anywhere.
  const MostInk& GetMostInk() const { return mostInk_; }
  bool HasManyInks() const { return hasManyInks_; }
  // Whether there is to be other black than the destination finds: with many inks it may not keep to it.
  bool ChangesBlack() const { return changesBlack_; }
  // What the destination is asked for, before any colour is known.
  const TMap& GetMap() const { return map_; }
  // The channel of the black that the destination can print in place of its other inks; -1 without one.
  int GetBlackInk() const;
  const TLabSpace& GetLabSpace() const { return onPaper_; }

  // False when the process fails.
  bool SourceToLab(std::span<const double> device, ColorOut lab) const;
  // Any number of colours as the source shows them, whatever prints them: relative ones on its paper or the
  // ground that it prints on, absolute ones in the light. So white ink on a dark ground stays below 100, too.
  bool ShowSource(std::span<const double> device, std::span<double> labs) const;
  // To the Lab that SourceToLab tells.
  void FromShown(ColorOut lab) const;
  bool PrintedToLab(std::span<const double> device, ColorOut lab) const;
  struct MostChange {
    double ofEach;              // as an amount
    bool isOfAnyBlack = false;  // also of one that follows the source
  };
  // Changes the inks that a colour has, until it is printed as far as they reach it: up to four by as much as
  // that takes, or all by no more than it is worth, and none by more than the most. Black that follows the
  // source stays.
  bool ChangeInks(ColorIn lab, std::span<double> device, std::optional<MostChange> most = {}) const;

 private:
  explicit LinkProcesses(const TProcLinkPar& par);

  // To which the Labs of a process refer.
  std::optional<TLabSpace> FindWhite(TProc& proc, TQor::RenderingIntent intent) const;
  double FindInkOfTable() const;

  const TProcLinkPar par_;
  const bool usesTableForColours_;
  const bool isRelative_;
  MostInk mostInk_;
  const bool hasManyInks_, changesBlack_;
  TMap map_;
  TLabSpace onPaper_;   // of the destination
  TLabSpace ofSource_;  // on what the colours of the source refer to
  TLabSpace inLight_;
};

// Finds the inks of the destination. Each thread has its own.
class LinkSeparation {
 public:
  // The processes outlive it.
  explicit LinkSeparation(const LinkProcesses& processes);
  LinkSeparation(const LinkSeparation&) = delete;

  // What is asked of the next colours, `blackValue` above all.
  TMap map;
  // Makes it the colour that the profile's own table prints for it. The device values are memory to work
  // with.
  bool FindColourOfTable(ColorOut lab, std::span<double> device) const;
  // The same where the table tells colours alone.
  bool FindPrintedColour(ColorOut lab, std::span<double> device) const {
    return !processes_.UsesTableForColours() || FindColourOfTable(lab, device);
  }
  // The distance is below 0 for a colour beyond the inks. False when the process fails.
  bool FindInks(ColorIn lab, std::span<double> device, double& distance) const;

 private:
  bool FindInks(ColorIn lab, std::span<double> device, double& distance,
                const TProc::FromXYZPar& options) const;

  const LinkProcesses& processes_;
  const TProc::FromXYZPar options_, ofTable_;
};
