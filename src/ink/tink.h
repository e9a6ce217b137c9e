#pragma once

#include <array>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "colourdb/tcolorrep.h"
#include "ink/printed_colour.h"
#include "ink/trealink.h"
#include "library/tqorobj.h"
#include "platform/parallel/forks.h"
#include "process/tproc.h"
#include "tqor/inkinfo.h"
#include "tqor/rendering.h"

class TInk;
class TPit;

using InkHandle = std::shared_ptr<TInk>;

// What part an ink plays among the standards of a brand: the master of others, or made after one.
struct InkStandard {
  bool isMaster = false;
  TQor::InkInfo master{};  // empty unless the ink was made after one
  std::string cloudAccount{};
  std::map<std::string, std::string> printingParameters{};

  bool operator==(const InkStandard&) const = default;
};

// One ink: what it is called, and what it looks like. Either one colour is known of it, that of its solid on
// white, or it was measured in print. The colour may be given by amounts of the inks of a press. Then it is
// the one that the press printed with them when the ink was made, whatever becomes of the press.
//
// An ink never changes, so processes, books and hosts share it, on any number of threads; a changed ink is
// another object. Of a measured ink from a book only the solid is ready at first. The rest comes when it is
// needed, under the loading lock of the library: whoever uses inks in a parallel loop calls LoadAllData
// before it.
class TInk : public TQorObj {
 public:
  // The numbers stand in books and files.
  enum class Type : int { Unset = -1, BlackAndWhite = 1, Raster = 2, Color = 3, LwInk = 4, Glentor = 5 };
  static constexpr std::size_t kLongestName = 255;  // longer names are cut

  struct Description {
    std::string name{}, book{}, abbreviation{};
    TQor::InkInfo called{};  // by the host that made it for a job, where no book has it
    Type type = Type::Color;
    double opacity = 0;  // 0 for a measured ink: as measured
    std::string measurementCondition{};
    bool isModified = false, hasExtraMeasurements = false;
    InkStandard standard{};
    // Of its book, which names the dot gain of inks that show none themselves.
    std::string printingTechnique = "cromalin";
  };

  // Known by one colour. Of amounts, `printed` tells what they looked like; without it, what the press prints
  // counts when the ink is first looked at.
  TInk(std::shared_ptr<TLibrary> library, Description description, ColourHandle given,
       std::shared_ptr<const TPit> dotGain = {}, std::optional<PrintedColour> printed = {});
  // Measured. A dot gain of its own replaces the one that its tints show.
  TInk(std::shared_ptr<TLibrary> library, Description description, std::shared_ptr<const TRealInk> measured,
       std::shared_ptr<const TPit> dotGain = {});
  // Measured, with tints that are read on first use. The function may answer null, and is then asked again.
  using ReadTints = std::function<std::shared_ptr<const TRealInk>()>;
  TInk(std::shared_ptr<TLibrary> library, Description description, const Spectrum& solid, ReadTints read);

  // The same colours under another description.
  InkHandle WithDescription(Description description) const;

  // ---- what it is: tink.cpp, tink_stream.cpp ----
  const Description& GetDescription() const { return description_; }
  const std::string& GetName() const { return description_.name; }
  const std::string& GetBookName() const { return description_.book; }
  const std::string& GetShortName() const { return description_.abbreviation; }
  TQor::InkInfo GetInkInfo() const { return {GetBookName(), GetName()}; }
  Type GetInkType() const { return description_.type; }

  bool IsRealInk() const { return measured_ != nullptr; }
  bool IsSolidAndTintsInk() const { return IsRealInk() && description_.type == Type::LwInk; }
  bool IsSolidAndSubstrateInk() const;  // measured without tints between them
  bool IsSpectralInk() const;
  bool IsLabInk() const;                // known by a Lab
  bool IsRGBInk() const;                // known by a colour of a screen
  bool IsSingleMeasurementInk() const;  // known by one spectrum
  bool IsOfColourLibrary() const;       // whether its book comes from an outside service
  // Whether its colour follows the light, as spectra do, rather than being a number that stays.
  bool IsIlluminantIndependent() const;

  // Whether both are the same ink: equal colours, opacity, condition and standard, and for measured ones the
  // same tints and the same name in the same book.
  bool IsSameInk(const TInk& other) const;
  // The digest of its colours; names don't count. `failed` when there is none.
  std::string GetContentHash(bool& failed) const;

  // Names of the processes that print with it.
  std::vector<std::string> IsUsedByProcesses() const;

  // ---- what it was measured to be ----
  // 0, or -1 when its book has damaged tints. Afterwards everything below only reads.
  int LoadAllData() const;
  // Null for an ink known by one colour, and when its book has damaged tints.
  std::shared_ptr<const TRealInk> GetRealInk() const;
  // Its own dot gain, that of its tints, or for inks of books that of the printing technique. Null without
  // any.
  std::shared_ptr<const TPit> GetRealPit() const;
  double GetOpacity() const;
  // The solid, and the paper. The paper of an ink known by one colour is that of the colour's process. Null
  // when there is none.
  ColourHandle GetInkOnWhite() const;
  ColourHandle GetWhite() const;
  // The solid as it was given: by a colour, or by amounts. Null for what only a missing press could tell.
  const ColourHandle& GetGivenColour() const { return given_; }
  const PrintedColour* GetPrintedColour() const;  // of amounts; null for others

  // ---- colours: tink_colours.cpp ----
  // Null for the illuminant or observer means the library's default. Nothing without a paper for what is
  // relative to it.
  using Colour = std::optional<std::array<double, 3>>;
  enum class RelativeTo { light, paper };
  Colour GetXYZ(const TIlluminant* illuminant, const TObserver* observer, TQor::RenderingIntent intent) const;
  Colour GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer,
                     TQor::RenderingIntent intent) const;
  Colour GetLabValue(const TIlluminant* illuminant, const TObserver* observer, RelativeTo white,
                     TQor::RenderingIntent intent = TQor::RenderingIntent::Absolute) const;
  Colour GetWhiteLab(const TIlluminant* illuminant, const TObserver* observer) const;

  // What prints the colour on a process: device values, or the colour itself for "spec" and for the process
  // in which the ink is known. The amounts by which it was given, as long as they still print it there.
  // Nothing when the process is unknown or cannot convert.
  struct ProcessValues {
    std::vector<double> values;
    bool isInGamut;
  };
  std::optional<ProcessValues> GetValue(std::string_view process, const TProc::FromLabOptions& options) const;

  // ---- streams: tink_stream.cpp ----
  std::ostream& ToBinaryStream(std::ostream& out, ColourForm form) const;
  // Null, with the stream failed, for a block that is no ink or a damaged one.
  static InkHandle FromBinaryStream(std::istream& in, const std::shared_ptr<TLibrary>& library);

 private:
  // What is read on first use, and shared by all inks of the same colours.
  struct Measured;
  struct Printed;

  std::shared_ptr<const TPit> GetDefaultPit() const;
  Colour GetReferenceWhite(const TIlluminant* illuminant, const TObserver* observer, RelativeTo white,
                           TQor::RenderingIntent intent) const;

  Description description_;
  ColourHandle given_;
  std::shared_ptr<const TPit> dotGain_;  // its own
  std::shared_ptr<Measured> measured_;   // null for an ink known by one colour
  std::shared_ptr<Printed> printed_;     // null for an ink that is not given by amounts
  mutable TQor::MutexOverForks hashMutex_;
  mutable std::string contentHash_;
};

// What a list of inks is called; empty names for null.
std::vector<TQor::InkInfo> NamesOf(std::span<const InkHandle> inks);
