#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/black/classic_black.h"
#include "devicelink/black/inks_beside_black.h"
#include "devicelink/black/pure_black.h"
#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/black/tsmoothblack.h"
#include "devicelink/black/tsmoothblackgcr.h"
#include "devicelink/black/tspotcolortoblackconverter.h"
#include "devicelink/limits/color_cleaner.h"
#include "devicelink/link_pipeline.h"
#include "devicelink/tproc_link_refinement.h"
#include "devicelink/unified/udl_corrections.h"
#include "platform/parallel/made_once.h"
#include "process/tproc_iccdev.h"
#include "separation/limited_inks.h"

// What is prepared once and read by all threads. Stages that a link does without are null.
struct LinkPipeline::Stages {
  const TProcLinkPar& GetPar() const { return processes->GetPar(); }
  void RemoveBlack(std::span<double> source) const {
    for (std::size_t ink = 0; ink < source.size(); ++ink)
      if (mainChannels[ink] == sourceBlack) source[ink] = 1;
  }

  // Whether there is to be as much black as the inks of the source tell, or what becomes of that smoothly.
  bool KeepsAmountOfBlack() const;
  bool FollowsBlack() const;

  std::unique_ptr<const LinkProcesses> processes{};
  // Prints what these do within the tolerance; null where nobody prefers them.
  std::shared_ptr<const LinkPipeline> firstFour{};
  // The destination, when its own table finds the inks: it knows nothing of black, and nobody reads its
  // quality.
  TProcICCDev* profile = nullptr;
  TProc::FromXYZPar ofProfile{};
  int sourceBlack = -1, black = -1;    // channels
  std::vector<int> mainChannels{};     // for each of the source the one that stands for its ink
  std::vector<int> colours{};          // of cyan, magenta and yellow, as far as they may print
  std::map<int, double> opaqueInks{};  // of the source
  // The other inks of the source make no black.
  bool passesBlack = false;
  BlackAlone blackAlone = BlackAlone::asAny;
  // Black that is kept alone begins on the printed ground, whose inks fade out up to so much of it.
  double groundUnderBlack = 0;
  // Up to so much of the other inks, colours pass from black alone to their own.
  double tintBesideBlack = InksBesideBlack::kTint;

  std::unique_ptr<const TSmoothBlackGCR> inkSaver{};
  // What the destination prints already is only changed to save ink. Tables of more inks need colours
  // instead.
  bool isPrinted = false;
  // As Begin finds it, or the first colour, for all links that find the same inks.
  using SharedBlack = MadeOnce<std::unique_ptr<const ClassicBlack>>;
  std::shared_ptr<SharedBlack> classicBlack = std::make_shared<SharedBlack>();
  const ClassicBlack* GetClassicBlack() const;
  std::unique_ptr<const TSmoothBlack> smoothBlack{};
  std::optional<TBlackPointCompensation> compensation{};
  std::unique_ptr<const TSpotColorToBlackConverter> spotBlack{};
  std::unique_ptr<const PureBlack> pureBlack{};
  std::vector<double> towardsBlackAlone{};
  // By how much the colour changes on that way: of presses whose separation isn't told how much black it is
  // to use. Halfway there, black alone and the other inks would be too light together.
  std::vector<std::array<double, 3>> coloursTowardsBlackAlone{};
  // The Lab of bare paper, and the ink that a table puts there when it isn't exact. Found in
  // the same way.
  struct Paper {
    std::array<double, 3> lab{100, 0, 0};
    std::vector<double> ink{};
  };
  bool keepsPaper = false;
  mutable MadeOnce<std::optional<Paper>> paper{};
  std::shared_ptr<const TProcLinkRefinement> refinement{};
  std::optional<ColorCleaner> refinedBlack{};  // where black alone is kept
  std::optional<ColorCleaner> cleaner{};
  // Only marks come after it.
  std::optional<LimitedInks> limit{};
  // Of unified links, for single colours.
  mutable MadeOnce<std::optional<UDLSolidCorrection>> solids{};
  // For a look at a page: such colours become solids of all inks.
  enum class Marked { none, unprintable, printable } marked = Marked::none;
};

// One thread's way through the stages. The first ones are used already while the others are made.
class LinkPipeline::Conversion {
 public:
  explicit Conversion(const Stages& stages)
      : stages_(stages),
        separation_(*stages.processes),
        besideBlack_(*stages.GetPar().source),
        colour_(stages.GetPar().source->GetNrInks()),
        black_(stages.GetPar().destination->GetNrInks()),
        firstFour_(stages.firstFour ? std::make_unique<Conversion>(*stages.firstFour->stages_) : nullptr) {}

  // Colours that are converted next, in this order: what the source shows of them is found together.
  void Expect(std::span<const double> colours);
  bool Convert(std::span<const double> source, std::span<double> destination);
  bool ConvertWithBlack(std::span<const double> source, double leastBlack, std::span<double> destination);

  // Without clean colours and whatever the limit.
  bool Print(std::span<const double> source, std::span<double> destination);
  bool FindColour(std::span<const double> source, ColorOut lab);

  // The Lab on the paper that a colour of the source is to have.
  bool FindLab(std::span<const double> source, ColorOut lab) const;
  void CompensateBlackPoint(ColorOut lab, double sourceBlack) const;

  // The black of `source` counts where the link keeps its amount. Empty: nothing is known but the Lab.
  bool PrintLab(ColorIn asked, std::span<const double> source, std::span<double> device);

  // Nothing when the destination fails.
  const std::optional<Stages::Paper>& GetPaper() const;
  std::array<double, 3> FindLabOfShown(ColorIn shown, double sourceBlack = 1) const;

  // With what FindBlackOfSource tells, unless nothing is known but the colour.
  bool ConvertShown(ColorIn shown, std::optional<double> black, std::span<double> destination);

  // What is to be known of the black of a source beside its colour, which cannot do with more than `least`.
  double FindBlackOfSource(std::span<const double> source, double least) const;
  std::optional<double> FindLeastBlack(ColorIn shown);

  // By how much the printed colour misses the one that is asked for.
  bool FindMissed(ColorIn asked, std::span<const double> device, double& difference) const;

  // Towards what the link makes of them.
  bool ChangeSolids(std::span<const double> source, std::span<double> destination) const;

  // Whatever has been found for the colour.
  bool MarkSource(std::span<const double> source, std::span<double> device);
  bool Mark(ColorIn lab, std::span<double> device);

  // ---- for the making of later stages ----
  // The lightness to ask for to get the darkest grey.
  std::optional<double> FindDarkest();

  // Where it looks like the paper, black alone is clean from light tints on. Where the press can't print the
  // ground, black alone shows another one, such as kraft: only its nearest neighbours go with it.
  bool FindGroundUnderBlack(double& ground, double& tintBeside);

  // For all levels of black alone, from none: from the inks of its colour to those that it becomes. The ways
  // of colours are added for a press that needs them.
  bool FindWaysToBlackAlone(std::vector<double>& ways, std::vector<std::array<double, 3>>& ofColours);

 private:
  static constexpr int kLevelsOfBlack = 100, kInksWithBlack = 4;

  // With the first four inks. False where these miss the colour by more than the tolerance.
  bool PrintWithFirstFour(ColorIn asked, std::span<const double> source, std::span<double> device);
  // The paper as any other colour.
  bool PrintAsAny(ColorIn asked, std::span<const double> source, std::span<double> device);
  std::optional<Stages::Paper> FindPaper();

  // The lightness of what is printed for a grey.
  std::optional<double> PrintGrey(double lightness);
  std::optional<double> FindPrintedLightness();
  bool Refine(std::span<const double> printed, std::span<double> destination);
  bool KeepLimit(std::span<double> destination) const;
  void AddBlack(double sourceBlack, std::span<double> destination) const;
  bool PrintSource(std::span<const double> source, std::span<double> destination);

  // Makes it a colour that the destination prints with steps in its shadows. The device values are memory to
  // work with.
  bool FitShadows(ColorOut lab, std::span<double> device) const;
  double BlackOfSet(ColorIn lab) const;
  bool FindInks(ColorIn lab, std::span<const double> source, std::span<double> device);
  bool FindInksByProfile(ColorIn lab, std::span<double> device) const;
  bool Clean(std::span<const double> source, std::span<double> device);
  bool CleanColour(std::span<double> device);
  bool PrintColour(std::span<const double> source, std::span<double> device);
  bool PrintUnderBlack(std::span<double> device);

  // Black depends on what can be seen of the inks.
  std::vector<double> GetVisible(std::span<const double> source) const;

  // What the inks tell, unless the colour alone decides.
  std::optional<double> AskForBlack(std::span<const double> source, double least) const;

  // The device value to ask the separation for; nothing where that decides.
  std::optional<double> BlackFor(ColorIn lab, std::span<const double> source) const;
  std::optional<double> BlackBesideOthers(ColorIn lab, std::span<const double> source) const;
  double ShareOfBlackAlone(std::span<const double> source) const;
  double MostBlackFor(std::span<const double> source) const;

  // Moves the inks as far as those of the same black alone have to move, unless there may be less black.
  bool MoveTowardsBlackAlone(std::span<const double> source, std::span<double> device) const;

  // To what the set asks for and allows. The colour stays, and so do the inks beyond the first four.
  bool ChangeBlack(ColorIn lab, std::span<const double> source, std::span<double> device) const;

  // Changes cyan, magenta and yellow until the press prints the colour, and black only where they don't
  // suffice.
  bool KeepColour(ColorIn lab, std::span<double> device, double mostBlack) const;
  double PureBlackOf(double sourceBlack, int ink) const;
  // How much of black alone is printed with as much cyan, magenta and yellow, where black may not print.
  double ShareOfGrey(double sourceBlack) const;
  double WithoutBlack(double sourceBlack, int ink) const;
  bool KeepGrey(double sourceBlack, const std::array<double, 3>& before);
  static void KeepPaper(const Stages::Paper& paper, ColorIn lab, std::span<double> device);

  const Stages& stages_;
  LinkSeparation separation_;
  const InksBesideBlack besideBlack_;
  std::vector<double> colour_, black_;
  std::vector<double> expected_{}, shown_{};
  std::size_t next_ = 0;  // of the expected colours
  struct UnderBlack {
    std::vector<double> colour{}, inks{};
  };
  std::vector<UnderBlack> underBlack_{};  // some of the last ones
  // Where the inks aren't known any more.
  std::optional<double> blackOfSource_{};
  double leastBlack_ = 1;  // while a colour is converted that is to have more
  const std::unique_ptr<Conversion> firstFour_;
};
