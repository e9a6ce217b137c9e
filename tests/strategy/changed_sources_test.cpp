/*
 * Checks that links and strategies stored in a library follow the processes, the preset and the
 * refinement that they were made of. One table says how to save a thing and how to get its link
 * back, another what can be replaced and which things that concerns. The things are saved once,
 * and the library is then copied for each way in which a program can learn of a change. After a
 * change a link must print differently exactly if it is concerned, and then like one that is made
 * anew. The changes of a way add up, so their order counts.
 */
#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <functional>
#include <map>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "strategy/strategies.h"
#include "tqor/tqor_db.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Library = std::shared_ptr<TQorLibrary>;
using TQor::ColTransfType;

// The stored things refer to these names and not to the sample processes, so that a change can put
// another process or preset under a name that is already in use.
constexpr const char *kSource = "Source.icc", *kDestination = "Destination.icc", *kOwn = "Own";

// ---- what can be stored ----

struct Thing {
  const char* name;
  // Into the library, and the link that it converts with.
  std::function<void(const Library&, const char* name)> save;
  // Gets the library as an argument and keeps none, since a restart replaces it between calls.
  std::function<std::shared_ptr<TProcLink>(const Library&, const char* name)> getLink;
};

// The request holds what is known before a library is open. A preset is an object from a library,
// so there is just a flag for it and save looks it up.
Thing LinkThing(const char* name, const char* destination, TQor::ProcLinkPar request,
                bool hasPreset = false) {
  const auto save = [=](const Library& library, const char* link) {
    const auto tree = library->Get();
    TQor::ProcLinkPar par = request;
    // The preset has to be in the library by now, which is why the test calls SavePreset before it
    // saves the things.
    if (hasPreset) par.gcr = tree->GetBlackGenerationPresetFac()->Find(kOwn);
    const auto processes = tree->GetProcFac();
    const auto made = tree->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc(kSource),
                                                           processes->MakeProc(destination), par);
    made->SetName(link);
    // A failed ASSERT leaves this function alone and not the test that calls it.
    ASSERT_EQ(tree->GetProcLinkFac()->SaveProcLinkInDB(made), 0);
  };
  const auto get = [](const Library& library, const char* link) {
    // Neither processes nor preset are given again: what they are has to come from the stored
    // link.
    return library->Get()->GetProcLinkFac()->MakeProcLink("dorvu", link, LinkEncoding());
  };
  return {name, save, get};
}

// As hosts find it who look for links between two processes.
Thing ListedLinkThing() {
  Thing thing = LinkThing("listed link", kDestination, {.blackMap = TQor::BlackGeneration::SameAmount});
  // The list is asked with None for black generation and intent, and must still contain this link,
  // which has SameAmount.
  thing.getLink = [](const Library& library, const char* name) {
    for (auto& link :
         TQorDB_ProcLinkList(library, "dorvu", kSource, kDestination, TQor::BlackGeneration::None,
                             TQor::RenderingIntent::None, true, nullptr))
      if (link->GetName() == name) return link;
    // After a change the test asserts the pointer, so a link that is missing from the list is
    // reported there.
    return std::shared_ptr<TProcLink>();
  };
  return thing;
}

// Of an ink that is given by amounts of the source. It keeps their colour.
Thing InkLinkThing() {
  Thing thing = LinkThing("link of an ink", kDestination, {});
  // Replaces save alone. The link is still found by its name, as LinkThing does it.
  thing.save = [](const Library& library, const char* name) {
    const auto processes = library->Get()->GetProcFac();
    const auto links = library->Get()->GetProcLinkFac();
    // The amounts become a colour by what Source.icc is at this moment. A later source leaves that
    // colour alone, so the test expects no other print from this thing when the source changes.
    const auto ink = processes->MakeInkFromProcessValues(kSource, std::array{0.2, 0.6, 1.0, 1.0});
    const auto ofInk = processes->MakeProc(TProcFac::Inks{.inks = {ink}, .alwaysNew = true});
    ASSERT_EQ(ofInk->Save("One ink", false), 0);
    const auto link = links->MakeProcLink("dorvu", ofInk, processes->MakeProc(kDestination), {});
    link->SetName(name);
    ASSERT_EQ(links->SaveProcLinkInDB(link), 0);
  };
  return thing;
}

Thing StrategyThing(const char* name, ColTransfType type) {
  const auto save = [=](const Library& library, const char* strategy) {
    const auto made = TColTransf::New(library->Get(), type,
                                      {.product = "dorvu", .source = kSource, .destination = kDestination});
    made->SetName(strategy);
    // With this policy the strategy has a stored link of its own, which would be out of date once
    // a process changes.
    made->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, {}, {});
    ASSERT_EQ(made->Save(strategy, "w"), 0) << made->GetError().text;
  };
  const auto get = [=](const Library& library, const char* strategy) {
    const auto stored = TColTransf::Load(library->Get(), type, strategy);
    // The link is loaded with its tables before GetProcLink is asked for it.
    EXPECT_EQ(stored->LoadCMYKProcLink({.makesTables = true}), 0);
    return stored->GetProcLink();
  };
  return {name, save, get};
}

// ---- what can change ----

void CopyProcess(const Library& library, const char* from, const char* to) {
  // The target may exist already: the test fills Source.icc and Destination.icc with this and
  // later puts other processes in their place.
  ASSERT_EQ(TQorDB_ProcCopy(library, from, to, true), 0);
}

// The name is written twice, first with the default values and later with kNoPreset, so the second
// has to replace the first.
void SavePreset(const Library& library, const TGcrBlackGenerationVeltraPreset::Values& values) {
  const auto preset = std::make_shared<TGcrBlackGenerationVeltraPreset>(library->Get(), values);
  ASSERT_EQ(library->Get()->GetBlackGenerationPresetFac()->SavePreset(
                preset, kOwn, TGcrBlackGenerationVeltraPresetFac::Existing::replace),
            0);
}

// One value for each of the four inks in each region, all alike. The test starts with 0 and later
// saves 10 under the same name.
void SaveRefinement(const Library& library, int percent) {
  const auto refinement = TProcLinkRefinement::Make(
      TQor::InkSet::CMYK, std::vector<int>(4 * TProcLinkRefinement::kRegions, percent));
  ASSERT_EQ(library->Get()->GetProcLinkRefinementFactory()->Save(*refinement, kOwn), 0);
}

// As if there were none.
constexpr TGcrBlackGenerationVeltraPreset::Values kNoPreset{0, 0, 0, 0, 0, false, false, false};

// ---- how a program learns of it ----

enum class Way { sameProgram, synchronizing, restart };

// Sends 200 pixels through the link, and the bytes that come out serve to compare links. The
// widths come from the link's own processes, since one thing prints to seven inks and another has
// a source of a single ink.
Bytes Print(TProcLink& link) {
  constexpr std::size_t kCount = 200;
  const TProcLinkPar& par = link.GetProcLinkPar();
  const std::size_t inks = par.source->GetNrInks(), outputs = par.destination->GetNrInks();
  Bytes pixels, printed(kCount * outputs);
  // The values climb in growing steps and wrap at 256, which spreads them over the range: byte 42
  // is 1764 / 7 = 252, byte 43 is 1849 / 7 = 264 and is stored as 8.
  for (std::size_t i = 0; i < kCount * inks; ++i) pixels.push_back(static_cast<std::uint8_t>(i * i / 7));
  EXPECT_EQ(link.ConvertAligned(pixels.data(), static_cast<std::ptrdiff_t>(inks), printed.data(),
                                static_cast<std::ptrdiff_t>(outputs), kCount),
            0);
  return printed;
}

TEST(StoredThings, PrintForWhatTheirSourcesAreByNow) {
  // The changes below recognize things by their address in this array, so the order matters: index
  // 1 has the refinement, 2 the preset, 3 another destination and 5 the ink.
  const Thing things[] = {
      LinkThing("link", kDestination, {}),
      LinkThing("refined link", kDestination, {.refinement = kOwn}),
      LinkThing("link with a preset", kDestination, {}, /*hasPreset=*/true),
      LinkThing("link to many inks", kSevenInks, {}),
      ListedLinkThing(),
      InkLinkThing(),
      StrategyThing("Classic", ColTransfType::Classic),
      StrategyThing("Orlend", ColTransfType::Orlend),
      StrategyThing("Digital", ColTransfType::Digital),
      StrategyThing("Proof", ColTransfType::Proof),
  };
  const struct {
    const char* what;
    std::function<void(const Library&)> change;
    std::function<bool(const Thing&)> concerns;
  } changes[] = {
      {"source", [](const Library& l) { CopyProcess(l, kUncoated, kSource); },
       [&](const Thing& thing) { return &thing != &things[5]; }},
      {"destination", [](const Library& l) { CopyProcess(l, kCoated, kDestination); },
       [&](const Thing& thing) { return &thing != &things[3]; }},
      {"preset", [](const Library& l) { SavePreset(l, kNoPreset); },
       [&](const Thing& thing) { return &thing == &things[2]; }},
      {"refinement", [](const Library& l) { SaveRefinement(l, 10); },
       [&](const Thing& thing) { return &thing == &things[1]; }},
  };
  const SampleCopy sample;
  const auto open = [](const fs::path& root) { return TQor_Init(root.string(), "", nullptr, false, true); };
  std::vector<Bytes> asSaved;
  {
    // The block closes this library before its folder is copied.
    const Library library = open(sample.root);
    // The source starts as the coated process and the destination as the uncoated one. The changes
    // swap them one at a time, with both uncoated in between.
    CopyProcess(library, kCoated, kSource);
    CopyProcess(library, kUncoated, kDestination);
    SavePreset(library, {});
    SaveRefinement(library, 0);
    for (const Thing& thing : things) {
      thing.save(library, thing.name);
      asSaved.push_back(Print(*thing.getLink(library, thing.name)));
    }
  }
  // By change and thing: the same in all ways.
  std::map<std::pair<std::string, std::string>, Bytes> expected;
  for (const Way way : {Way::sameProgram, Way::synchronizing, Way::restart}) {
    const TemporaryFolder folder;
    const fs::path root = folder.Path() / "library";
    // Each way starts from the library as it was first saved, so asSaved is right as the state
    // before its first change.
    fs::copy(sample.root, root, fs::copy_options::recursive);
    // Both are open on the same folder. In two of the ways other is the second program, the one
    // that makes the change.
    Library library = open(root), other = open(root);
    // Moves along with the changes: prints after the new destination are compared with those that
    // already had the new source.
    std::vector<Bytes> before = asSaved;
    for (const auto& [what, change, concerns] : changes) {
      // Lets other catch up with what happened through library, so that it does not build on an
      // older state.
      TQor_Synchronize(other);
      // Closed before the change, so that the library opened after it cannot remember anything
      // older.
      if (way == Way::restart) library.reset();
      change(way == Way::sameProgram ? library : other);
      if (way == Way::restart) library = open(root);
      // Here library stayed open while other wrote, and this call is what tells it of that.
      if (way == Way::synchronizing) TQor_Synchronize(library);
      for (std::size_t i = 0; i < std::size(things); ++i) {
        SCOPED_TRACE(std::string(things[i].name) + " after another " + what + ", way " +
                     std::to_string(static_cast<int>(way)));
        const auto link = things[i].getLink(library, things[i].name);
        ASSERT_TRUE(link);
        const Bytes printed = Print(*link);
        // Works in both directions: a stale link fails, and so does one that changed without being
        // concerned.
        EXPECT_EQ(printed != before[i], concerns(things[i]));
        before[i] = printed;
        if (!concerns(things[i])) continue;
        // Filled by the first way and then kept, so that later ways are held against the same
        // bytes. Empty means not made yet, as Print returns 200 bytes or more.
        Bytes& anew = expected[{what, things[i].name}];
        // Stored links are ignored here, or the link might be compared with itself.
        if (anew.empty())
          anew = Print(*library->Get()->GetProcLinkFac()->MakeProcLink(link->GetProcLinkPar(),
                                                                       TProcLinkFac::Existing::ignore));
        EXPECT_TRUE(anew == printed);
      }
    }
  }
}

}  // namespace
