#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/tproc_link.h"
#include "ink/tink.h"
#include "platform/curves/tonecurve.h"
#include "tqor/inkinfo.h"

class InkReduction;

// Inks that hide no more than this hide nothing.
inline constexpr double kTransparent = 0.02;

// What a host asks for when it begins a job.
struct ConversionRequest {
  std::vector<InkHandle> inks;      // one for each plane
  std::vector<double> opacities{};  // of each ink, 0 to 1; for spot inks the least
  LinkEncoding encoding{};
  std::ptrdiff_t inStep = 1, outStep = 1;  // bytes between neighbouring samples of a plane
  int fixedCount = 0;                      // of samples when a call gives none
  using Progress = std::function<int(TProcLink* link, int total, int done)>;
  Progress progress{};          // while tables are made
  std::vector<bool> inkMask{};  // of the destination; empty: as the strategy leaves free
  using Finish = std::function<void(const LinkPixels& output)>;
  Finish finish{};  // the host's own last step, in place
  // Without tables all samples of the job take the exact way.
  bool makesTables = true;
  std::string refinement{};  // of the process; none for an empty name and for "None"

  TProcLink::Use GetUse() const {
    return makesTables ? TProcLink::Use::images : TProcLink::Use::singleColours;
  }
};

// Lies under all inks of a job, whatever its place there.
inline const TQor::InkInfo& kWhiteInk = *new TQor::InkInfo("designer", "HPI-White");

// What becomes of an ink of a job. Jobs and all who ask about them go by it.
enum class InkRoad {
  none,          // it is not printed
  extraChannel,  // as it is, into a channel of its own behind the inks of the destination
  ownInk,        // as it is, into the same ink of the destination
  link,          // through a device link
  solid          // over all others, as tints of what its solid prints with; jobs choose it in place of a link
};

// The channels that a job prints: the inks of the destination, the extra inks, and the double strikes.
struct OutputSpace {
  std::vector<InkHandle> inputs{};  // after the mappings
  std::vector<InkRoad> roads{};     // of each; a link also where a job may choose a solid
  int destinationInks = 0;
  std::vector<TQor::InkInfo> extraInks{};
  // Whether colours can need inks beyond those that the strategy tells for them: where the host names the
  // free ones, or a refinement of the press.
  bool canNeedAllInks = false;
  // For each ink of the destination the channel that prints what is above 100 percent, or -1.
  std::vector<int> doubleStrikes{};

  int GetNrDoubleStrikes() const;
  int GetNrChannels() const {
    return destinationInks + static_cast<int>(extraInks.size()) + GetNrDoubleStrikes();
  }
  // Of the channels behind those of the destination.
  std::vector<TQor::InkInfo> GetFurtherInks(const std::vector<TQor::InkInfo>& destination) const;
};

// A job made ready. Every road that an ink can take was decided once, so that the run only walks arrays, on
// any number of threads. Inputs and channels are told by number; the inks of the destination are the first
// channels.
struct Conversion {
  // The host's codes for no ink and for solid, which only the ends of a job know: inside they are 0 and 255.
  LinkEncoding encoding;
  std::ptrdiff_t inStep, outStep;
  int inputs, destinationInks, channels;
  int fixedCount;

  // ---- pixels with layers ----
  // One link knows the light of all inks there. The others print as if the job didn't have these inks, and
  // traces of them pass from one to the other.
  std::vector<int> layers{};
  std::shared_ptr<const Conversion> withoutLayers{};  // null for a job that has none

  // ---- what happens to the inputs, in this order ----
  std::vector<ByteTable> inputCurves{};  // one for each, or none at all
  // Where the ink prints, the others are left out; more so the more opaque it is.
  struct KnockOut {
    int input;
    double strength;
    std::vector<int> targets;
  };
  std::vector<KnockOut> knockOuts{};

  // ---- roads into the inks of the destination, printed over each other ----
  // For each ink of a link the inputs that print it: none for a blank plane, several over each other.
  using LinkInputs = std::vector<std::vector<int>>;
  struct LinkRoad {
    std::shared_ptr<TProcLink> link;
    LinkInputs inputs;
    std::shared_ptr<const LinkConverter> refinement{};  // of what the link prints, unless it refines itself
    // Of the link when the job began, whatever becomes of it.
    std::shared_ptr<const LinkConverter> converter{};
  };
  std::optional<LinkRoad> process{};  // with a unified link, the spot inks too
  struct Direct {
    int input, channel;
  };
  std::vector<Direct> directInks{};
  struct SpotRoad {
    std::shared_ptr<TProcLink> link;
    LinkInputs inputs;
    bool printsPaper;  // something where no ink lies
    std::shared_ptr<const LinkConverter> converter{};
  };
  std::optional<SpotRoad> spots{};
  // Of all inks of the destination together.
  std::shared_ptr<const LinkConverter> outputRefinement{};

  // ---- inks printed over that, solid by solid ----
  struct OpaqueInk {
    int input;
    std::vector<double> solid;  // percent of ink in each channel
  };
  std::vector<OpaqueInk> opaqueInks{};

  // ---- extra output inks ----
  struct ExtraInk {
    int input;
    double opacity;  // of what it hides of the extra inks before it
    std::vector<int> channels;
  };
  std::vector<ExtraInk> extraInks{};

  // ---- at the end, in all channels ----
  std::vector<ByteTable> outputCurves{};  // one for each channel, or none at all
  // From the inks of the destination to those with which the press prints their colours.
  struct Press {
    std::shared_ptr<const LinkConverter> refinement;
    std::vector<int> barred{};  // inks that may not print; they stay as they are
  };
  std::optional<Press> press{};
  // The most ink, unless all of it comes from one link that keeps to it.
  struct Limit {
    std::shared_ptr<const InkReduction> reduction;
    int mostInk;           // of all inks of the destination together, 255 for one solid
    int black, mostBlack;  // its channel, and what it may print beside others
    // The process link tells how much black stands alone. That stays, as far as the inks that come over it
    // allow: for the bytes of these inputs together, the byte of the most black.
    std::vector<int> inksOverLink;
    ByteTable mostBlackUnder;
    std::vector<int> doubleStrikes;  // channels that count with them, and stay

    // Whether so many inks could be too much, whatever their amounts.
    static bool MayReduce(std::ptrdiff_t inks, int mostInk, bool limitsBlack) {
      return 255 * inks > mostInk || (limitsBlack && inks > 1);
    }
  };
  std::optional<Limit> limit{};
  ConversionRequest::Finish finish{};
};

// Converts samples; 0, or -1 when a link fails or the job ends meanwhile, with the output written in part.
// The host's last step is called once, on this thread.
int RunConversion(const Conversion& conversion, const LinkPixels& pixels, const std::stop_token& end = {});
