#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "library/tqorobj.h"
#include "platform/curves/mavel.h"
#include "tqor/curve.h"
#include "tqor/referenced_objects.h"

namespace Cloud {
struct Property;
}

namespace TQor {

class CloudState;
class TReferencedObjectsVersionInfo;

// A curve of a library, and what the library keeps beside its file. The file is read on first use. Any thread
// may ask; one at a time edits a curve.
class TCurve : public TQorObj {
 public:
  TCurve(std::shared_ptr<TLibrary> library, std::string name);

  virtual CurveType GetType() const = 0;
  // With its extension, as it was asked for.
  const std::string& GetName() const { return name_; }

  // What the curve says, for the functions of mavel.h: from now on it is open. Null when there is no such
  // file, or a damaged one.
  Mavel::ResourcePtr GetResourceHandle() const;
  // The same for a look at it: a closed curve stays closed.
  Mavel::ResourcePtr Look() const;

  // What the curve makes of fractions from 0 to 1, where entry i of n belongs to i / (n - 1): the correction
  // to print with. Strategies and sets hold one for each ink, and ask for it. 0; or below it a status of
  // mavel.h, and the fractions stay as they are.
  int GetCompensationTable(std::span<double> table, const Mavel::Question& question = {});
  int GetCompensationValue(double value, double& corrected, const Mavel::Question& question = {});

  // ---- its file ----
  // Empty, with a message, when the library has no curves.
  fs::path GetPathToCurveResource() const;
  std::string GetContentHash(bool& failed) const;
  std::int64_t GetModifiedDate() const;  // seconds since 1970; -1 without a file
  bool WriteResourceContent(std::ostream& out) const;

  // ---- what it needs of the library ----
  using References = std::set<std::pair<std::string, ReferencedObjectType>>;
  // With what the curves among it need in turn.
  virtual References GetReferencedResourcesList() const;
  virtual Mavel::Inks GetUsedInks() { return {}; }

  // ---- what that was when the curve was published or fetched: tcurve_record.cpp ----
  // Null without a record, and for reference curves. It is read each time.
  using ObjectsVersionInfo = std::shared_ptr<TReferencedObjectsVersionInfo>;
  ObjectsVersionInfo GetObjectsVersionInfo() const;
  bool HasObjectsVersionInfo() const { return GetObjectsVersionInfo() != nullptr; }
  // Enters what the curve needs now, in place of what it needed. Names what is missing.
  std::string FillVersionRecord(TReferencedObjectsVersionInfo& record);
  bool CreateObjectsVersionInfo();  // anew; false when something is missing
  bool RemoveObjectsVersionInfo() const;
  bool UpdateObjectsVersionInfo();  // after a save; true without a record
  // By what is recorded, or by what the library holds now.
  bool HasIntegrityIssues(bool looksAnew) const;
  std::vector<::Cloud::Property> GetCloudProperties();

  // ---- copies of shared colour objects: tcurve_cloud.cpp ----
  CloudState& GetCloudState() const;
  std::string GetCloudCreatorEmail() const;
  // A copy that was cut off from the repository.
  bool IsUsedToBeCloud() const;
  bool SetUsedToBeCloud(bool used);

 protected:
  // The curves that it corrects inks with, and the reference curves that it aims at, there or not.
  std::vector<std::shared_ptr<TCurve>> GetNeededCurves() const;

 private:
  bool IsReference() const { return GetType() == CurveType::Reference; }
  // What a repository tells of this kind alone.
  virtual std::vector<::Cloud::Property> GetTypeSpecificCloudProperties();
  fs::path GetUsedToBeCloudMarkerPath() const;

  const std::string name_;
};

// Corrects one ink, or was measured on a press that is to print as a reference curve.
class TDotGainCurve : public TCurve {
 public:
  using TCurve::TCurve;
  CurveType GetType() const override { return CurveType::DotGain; }
  std::string GetDesiredCurveName();  // with its extension; empty without one

 private:
  std::vector<::Cloud::Property> GetTypeSpecificCloudProperties() override;
};

// Names a curve for each ink, screen and kind of image.
class TCurveStrategy : public TCurve {
 public:
  using TCurve::TCurve;
  CurveType GetType() const override { return CurveType::Strategy; }
  References GetReferencedResourcesList() const override;
  Mavel::Inks GetUsedInks() override;

 private:
  std::vector<::Cloud::Property> GetTypeSpecificCloudProperties() override;
};

class TCalvoraCurveSet : public TCurve {
 public:
  using TCurve::TCurve;
  CurveType GetType() const override { return CurveType::CalibrationSet; }
  References GetReferencedResourcesList() const override;
  Mavel::Inks GetUsedInks() override;

 private:
  std::vector<::Cloud::Property> GetTypeSpecificCloudProperties() override;
};

class TReferenceCurve : public TCurve {
 public:
  using TCurve::TCurve;
  CurveType GetType() const override { return CurveType::Reference; }
};

// Several curves, one after the other. It has no file.
class TCurvesCombiner : public TCurve {
 public:
  using TCurve::TCurve;
  CurveType GetType() const override { return CurveType::Combiner; }
};

}  // namespace TQor
