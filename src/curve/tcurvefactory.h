#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "curve/tcurve.h"
#include "library/tqorobj.h"
#include "tqor/cloud_objects.h"

// The kinds of curves as others name them. What is no curve there is None here.
// Type codes of mavel.h: 0 for None.
int CurveTypeToMavelType(TQor::CurveType type);
TQor::CurveType MavelTypeToCurveType(int code);
// What strategies and curves depend on: None for combiners.
TQor::ReferencedObjectType CurveTypeToReferencedObjectType(TQor::CurveType type);
TQor::CurveType ReferencedObjectTypeToCurveType(TQor::ReferencedObjectType type);
// Objects of a repository: dot-gain curves for those that it does not know.
TQor::Cloud::ColorObjectType CurveTypeToCloudColorObjectType(TQor::CurveType type);
TQor::CurveType CloudColorObjectTypeToCurveType(TQor::Cloud::ColorObjectType type);

// The curves of a library, by name and kind: neither letter case nor the extension matters. Those whose
// content a host asked for stay open. Any thread may ask.
class TCurveFactory : public TQorObj {
 public:
  using CurvePtr = std::shared_ptr<TQor::TCurve>;
  using NameAndType = std::pair<std::string, TQor::CurveType>;

  explicit TCurveFactory(std::shared_ptr<TLibrary> library);

  // Where new curves are made, with the functions of mavel.h. Null when the library has no curves.
  const Mavel::LibraryPtr& GetMavelLibrary() const { return files_; }

  // Null for an unknown one. The name of a calibration is a curve without a file, and without a name there is
  // a new identity each time.
  CurvePtr GetCurve(const std::string& name, TQor::CurveType type);
  bool DoesCurveExist(const std::string& name, TQor::CurveType type) const;
  // The curve of any kind that a strategy means; a reference curve only when there is no other.
  CurvePtr FindUsedCurve(const std::string& name);
  // The same among the reference curves, or among the others.
  CurvePtr FindByName(const std::string& name, bool isReference);
  // Whether a newer version has made it, so that it cannot be read.
  bool IsOfNewerVersion(const std::string& name, TQor::CurveType type) const;

  // Copies of shared curves may have integrity issues.
  enum class WithIssues { kept, leftOut };
  std::vector<std::string> ListResources(TQor::CurveType type, WithIssues curves = WithIssues::kept);
  std::vector<NameAndType> ListAllResources(WithIssues curves = WithIssues::kept);
  // Dot-gain curves, then calibration sets and strategies.
  std::vector<NameAndType> ListAllWithIntegrityIssues();

  // Keeps a curve just made open, in the place of one of the same name and kind. One without a name gets a
  // temporary one. Null without a curve.
  CurvePtr MakeCurve(const Mavel::ResourcePtr& made);
  // What GetCurve finds this open curve by; nothing for an unknown or closed one.
  std::optional<NameAndType> FindName(TQor::CurveResourceHandle curve) const;
  // Closes the curve, without its unsaved changes. False when it was not open.
  bool RemoveFromCache(const std::string& name, TQor::CurveType type);

  // Without a new name the curve itself is saved, else a copy of it. 0 or more when done; else a status of
  // mavel.h or a TQor::CurveException::ErrorCode, and but for CloudStateNotSaved the file is as it was.
  int ResourceSaveAs(const std::string& name, TQor::CurveType type, const std::string& newName = {});
  // Saves a dot-gain curve as a reference curve. The same answers.
  int SaveDGCAsDesiredCurve(const std::string& name, const std::string& desired);
  // Takes the bytes of a curve file over. False, with the old file unchanged, when they are none of that
  // kind, and when the user brings them and may not edit the curve.
  enum class Sender { user, repository };
  bool WriteCurveFromStream(const std::string& name, TQor::CurveType type, std::istream& in,
                            Sender sender = Sender::user);
  // With all that lies beside its file.
  bool RemoveCurve(const std::string& name, TQor::CurveType type);

  // Whether others changed curves that are open, and taking that over; curves with unsaved changes stay. -1
  // when a file cannot be read.
  bool HaveFilesChanged() const;
  int ReloadCurves();

  // The curves that need this one.
  std::set<NameAndType> FindReferencingCurves(const std::string& name, TQor::CurveType type);
  bool CurveReferences(const std::string& name, TQor::CurveType type, const std::string& object,
                       TQor::ReferencedObjectType objectType);

  // Only of copies without local changes.
  bool HasIntegrityIssues(const std::string& name, TQor::CurveType type, bool looksAnew);

  // Converts percentages with the dot-gain curve of that name, which may lack its ".dgc". 0, or 1 with a
  // message.
  int DGCConvert(std::string_view name, std::span<const double> input, std::span<double> output) const;

 private:
  CurvePtr Describe(const std::string& name, TQor::CurveType type) const;
  CurvePtr Describe(const Mavel::ResourcePtr& open) const;
  Mavel::CurveFile FileOf(const std::string& name, TQor::CurveType type) const;
  // With a message when the bytes are no curve file of that kind.
  bool CheckContent(const std::string& name, TQor::CurveType type, std::string_view bytes) const;

  const Mavel::LibraryPtr files_;
};
