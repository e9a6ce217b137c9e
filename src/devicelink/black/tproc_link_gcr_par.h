#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <string_view>

#include "tqor/rendering.h"

// Treatments of black that go with every set.
struct GCRFlags {
  bool smoothBlack = false;
  bool singleColorBlack = false;
};

// How a device link makes black for a destination with four inks or more. Sets don't change, so that links,
// processes and lists share them.
//
// All values that mean an amount of ink are reversed, as device values are: 1 for no ink and 0 for solid.
class TProcLinkGCRPar {
 public:
  // The numbers stand in stored links.
  enum class Kind : std::int32_t { None = -1, Classic = 0, InkSaving = 1, Preset = 2 };

  // The set of links that make no black of their own.
  static std::shared_ptr<const TProcLinkGCRPar> NewDefault(GCRFlags flags = {});
  virtual ~TProcLinkGCRPar() = default;

  Kind GetKind() const { return kind_; }
  const std::string& GetName() const { return name_; }  // may be empty
  bool GetSingleColorBlack() const { return flags_.singleColorBlack; }
  bool GetUseSmoothBlack() const { return flags_.smoothBlack; }
  // Whether it leaves black as it is, the flags aside.
  virtual bool IsEmpty() const { return true; }
  // The most black that there may be.
  virtual double GetMaxK() const { return 0; }
  // Of all inks together, as an amount: 1 for one solid, and infinite where the set doesn't limit them.
  virtual double GetMostInk() const { return std::numeric_limits<double>::infinity(); }
  // Whether it tells how much black greys get, rather than leaving them as little as they can do with.
  virtual bool AsksForBlack() const { return false; }
  // As an amount, by that of all inks together which would print the grey.
  virtual double BlackOfGrey(double) const { return 0; }

  // Names in any letter case. Empty sets differ by their flags alone, unless they are of one kind.
  bool IsEqual(const TProcLinkGCRPar& other) const;
  bool IsSameSet(const TProcLinkGCRPar& other) const;  // the flags aside

  // The values of ink saving and of presets as one text, for what tells the kind beside it; empty for other
  // sets.
  virtual std::string GetValuesText() const { return {}; }
  // Null for other kinds, and for a text that lacks values.
  static std::shared_ptr<const TProcLinkGCRPar> FromValuesText(Kind kind, std::string_view values,
                                                               std::string name, GCRFlags flags);

  // Of the stored form: 1.0 to 3.0, and the first build of the engine that reads it.
  double GetVersion() const;
  int GetMinimumBuild() const;

 protected:
  TProcLinkGCRPar(Kind kind, std::string name, GCRFlags flags)
      : kind_(kind), name_(std::move(name)), flags_(flags) {}

  // The other set is of the same kind.
  virtual bool HasValuesOf(const TProcLinkGCRPar&) const { return true; }

 private:
  const Kind kind_;
  const std::string name_;
  const GCRFlags flags_;
};

// Replaces the grey of the other inks by black.
class TProcLinkGCRParClassic : public TProcLinkGCRPar {
 public:
  struct Values {
    double strength = 0;  // at least 0
    double start = 0, maxK = 0;
    double ucrSelection = 0;  // 0 to 10,000
    std::array<double, 4> keep{}, breaks{};
    std::array<double, 3> endCMY{};

    bool operator==(const Values&) const = default;
  };
  // Takes values beyond their range as the nearest within.
  TProcLinkGCRParClassic(std::string name, const Values& values, GCRFlags flags = {});

  const Values& GetValues() const { return values_; }
  double GetStrength() const { return values_.strength; }
  double GetStart() const { return values_.start; }
  double GetMaxK() const override { return values_.maxK; }
  // What its end of cyan, magenta and yellow leaves to the darkest colours.
  double GetMostInk() const override;
  bool AsksForBlack() const override { return !IsEmpty(); }
  double BlackOfGrey(double grey) const override;
  double GetUCRSelection() const { return values_.ucrSelection; }
  const std::array<double, 4>& GetKeep() const { return values_.keep; }
  const std::array<double, 4>& GetBreak() const { return values_.breaks; }
  const std::array<double, 3>& GetEndCMY() const { return values_.endCMY; }
  bool IsEmpty() const override { return values_ == Values{}; }

 protected:
  bool HasValuesOf(const TProcLinkGCRPar& other) const override;

 private:
  const Values values_;
};

// Saves ink. Black is always smoothed.
class TProcLinkGCRParInkSave : public TProcLinkGCRPar {
 public:
  struct Values {
    TQor::BlackGenMode mode = TQor::BlackGenMode::None;
    double start = 0, maxK = 0;
    double range = 0.5;
    double tac = 0;  // total area coverage: 0 means 400 %
  };
  // Takes values below 0 as 0 and above 1 as 1.
  TProcLinkGCRParInkSave(std::string name, const Values& values, bool singleColorBlack = false);

  const Values& GetValues() const { return values_; }
  TQor::BlackGenMode GetMode() const { return values_.mode; }
  double GetStart() const { return values_.start; }
  double GetMaxK() const override { return values_.maxK; }
  double GetMostInk() const override;
  double GetRange() const { return values_.range; }
  double GetTAC() const { return values_.tac; }
  // In any mode.
  bool IsEmpty() const override;
  std::string GetValuesText() const override;

 protected:
  bool HasValuesOf(const TProcLinkGCRPar& other) const override;

 private:
  const Values values_;
};

// What a preset told when the set was made. Black grows straight from its start to the most.
class TProcLinkGCRParPreset : public TProcLinkGCRPar {
 public:
  // Any numbers will do.
  struct Values {
    int totalInkCoverage = 400;
    int blackStart = 30, maxBlack = 100, blackCurve = 4, blackWidth = 50;
    bool fullBlackSeparation = false, useIntelligentBlack = true, keepSingleColorBlack = true;

    bool operator==(const Values&) const = default;
  };
  static constexpr Values kNoValues{0, 0, 0, 0, 0, false, false, false};

  TProcLinkGCRParPreset(std::string name, const Values& values, GCRFlags flags = {.smoothBlack = true})
      : TProcLinkGCRPar(Kind::Preset, std::move(name), flags), values_(values) {}

  const Values& GetValues() const { return values_; }
  bool IsEmpty() const override { return values_ == kNoValues; }
  double GetMaxK() const override;
  double GetMostInk() const override;
  bool AsksForBlack() const override;
  double BlackOfGrey(double grey) const override;
  std::string GetValuesText() const override;

 protected:
  bool HasValuesOf(const TProcLinkGCRPar& other) const override;

 private:
  const Values values_;
};
