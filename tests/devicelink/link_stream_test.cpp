/*
 * Writes links to binary streams and reads them back, into the same library or into a copy of it,
 * to see what survives the journey. Settings, printed bytes and content hash are compared between
 * the link that was written and the one that was read. Other tests rename or remove fields, cut or
 * damage the stream, and try names that are already taken. MakeLink, Write, Read and Hash carry
 * most of this, and the factory of the library decides what a name leads to.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <sstream>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

constexpr const char* kCoated = "ISOCoated_v2_eci.icc";
constexpr const char* kUncoated = "Uncoated press.icc";

struct LinkStreams : testing::Test {
  // With the resolution of stored links.
  std::shared_ptr<TProcLink> MakeLink(TQor::ProcLinkPar request = {}, const char* source = kCoated) const {
    return MakeLink(std::move(request), library->GetProcFac()->MakeProc(source));
  }
  std::shared_ptr<TProcLink> MakeLink(TQor::ProcLinkPar request, std::shared_ptr<TProc> source) const {
    // Whatever the caller asked for is overwritten, so a test of another resolution has to go to
    // the factory itself.
    request.resolution = TQor::Resolution{2};
    return library->GetProcLinkFac()->MakeProcLink("dorvu", std::move(source),
                                                   library->GetProcFac()->MakeProc(kUncoated), request);
  }
  static std::string Write(TProcLink& link) {
    std::ostringstream out;
    EXPECT_TRUE(link.ForBinaryStream(out));
    return out.str();
  }
  std::shared_ptr<TProcLink> Read(const std::string& stream,
                                  const TProcLink::Names& names = {"dorvu"}) const {
    // Processes are looked up in the library of this fixture, by the names in the stream unless
    // others are given.
    std::istringstream in(stream);
    return TProcLink::FromBinaryStream(in, *library, names);
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

// Of two inks.
std::vector<std::uint8_t> ConvertTints(TProcLink& link) {
  std::vector<std::uint8_t> tints(2 * 256), printed(4 * 256);
  // The cast keeps the remainder of 256, so pixel 19 gets 266 and 273 as 10 and 17. This spreads
  // the pairs over light and dark tints of both inks.
  for (std::size_t i = 0; i < tints.size(); ++i) tints[i] = static_cast<std::uint8_t>(7 * i);
  EXPECT_EQ(link.ConvertAligned(tints.data(), 2, printed.data(), 4, 256), 0);
  return printed;
}

std::string Hash(TProcLink& link) {
  // Starts as true, so a call that does not report success counts as failed.
  bool failed = true;
  std::string hash = link.GetContentHash(failed);
  EXPECT_FALSE(failed);
  return hash;
}

TEST_F(LinkStreams, HaveOneHashHoweverALibrarySpellsItsProcesses) {
  const auto link = MakeLink();
  const SampleCopy sample;
  // Only the case of the letters changes; the profile is the same.
  fs::rename(sample.root / "r/icc" / kUncoated, sample.root / "r/icc/UNCOATED Press.icc");
  const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  const auto other = open();
  const auto links = other->Get()->GetProcLinkFac();
  std::istringstream in(Write(*link));
  const auto arrived =
      links->MakeProcLinkFromBinaryStream(in, {.product = "dorvu", .name = "A"}, IfExists::Replace);
  ASSERT_TRUE(arrived && links->SaveProcLinkInDB(arrived) == 0);
  EXPECT_EQ(Hash(*arrived), Hash(*link));
  // The same folder is opened once more, so that the link is found by its name there and not taken
  // from the object at hand.
  const auto later = open();
  EXPECT_EQ(Hash(*later->Get()->GetProcLinkFac()->FindProcLink("dorvu", "A")), Hash(*link));
}

// Whoever sends it may have had another one when the tables were made.
TEST_F(LinkStreams, PrintForThePressThatTheLibraryHas) {
  const auto link = MakeLink();
  const SampleCopy sample;
  // The name of the destination now leads to the profile of the source, while the stream was
  // written for the press that had this name before.
  fs::copy_file(sample.root / "r/icc" / kCoated, sample.root / "r/icc" / kUncoated,
                fs::copy_options::overwrite_existing);
  const auto other = TQor_Init(sample.root.string(), "", nullptr, false, true);
  const auto processes = other->Get()->GetProcFac();
  std::istringstream in(Write(*link));
  const auto arrived = TProcLink::FromBinaryStream(in, *other->Get(), {"dorvu"});
  ASSERT_TRUE(arrived);
  // The measure is a link made in this library from what it has under both names. Equal hashes
  // mean that the stream did not bring the old press along.
  const auto made = other->Get()->GetProcLinkFac()->MakeProcLink(
      "dorvu", processes->MakeProc(kCoated), processes->MakeProc(kUncoated),
      TQor::ProcLinkPar{.resolution = TQor::Resolution{2}});
  EXPECT_EQ(Hash(*arrived), Hash(*made));
}

TEST_F(LinkStreams, KeepSettingsAndTables) {
  using Classic = TProcLinkGCRParClassic;
  using InkSave = TProcLinkGCRParInkSave;
  // Every member gets a value of its own here, and 1.0 / 3 has no finite decimal or binary form,
  // which makes it a hard case for writing and reading back.
  const Classic::Values black{.strength = 0.12345,
                              .start = 0.9,
                              .maxK = 0.1,
                              .ucrSelection = 5000,
                              .keep = {0.1, 0.2, 0.3, 0.4},
                              .breaks = {1, 0, 1, 0},
                              .endCMY = {0.5, 0.25, 1.0 / 3}};
  // The first request leaves everything at its default; the others set groups of settings that
  // must come back from the stream. A new setting that changes the print belongs here, too.
  const TQor::ProcLinkPar requests[] = {
      {},
      {.intent = TQor::RenderingIntent::Absolute, .blackMap = TQor::BlackGeneration::Black, .useB2A = false},
      {.gcr = std::make_shared<Classic>("My black/2", black, GCRFlags{.singleColorBlack = true})},
      {.gcr = std::make_shared<InkSave>(
           "", InkSave::Values{.mode = TQor::BlackGenMode{1}, .start = 0.8, .tac = 0.8}, true)},
      {.gcr = TProcLinkGCRPar::NewDefault({.smoothBlack = true, .singleColorBlack = true})},
      {.inkMask = {true, false, true, true}, .refinement = "Shop 1.ref", .blackPointCompensation = true},
      {.cleanColors = std::make_shared<TCleanColorsSettings>(4), .maxCoverage = 300},
      {.unified = true},
      {.unified = true, .unifiedMode = TQor::UnifiedMode::DeviceValues, .solids = {{0.9, 0.2, 1, 1}, {}}},
  };
  // The tables of two inks are made at once.
  const auto database = library->GetInkDatabase();
  // kInk is the position of black in the list above it. The slash in the name, like the one in "My
  // black/2", has to get through the stream unchanged.
  const auto source = library->GetProcFac()->MakeProc(
      {.inks = {database->NewInkByInfo({"process", "Magenta"}), database->NewInkByInfo({"process", "Black"})},
       .kInk = 1,
       .name = "two/inks"});
  for (const auto& request : requests) {
    const auto link = MakeLink(request, source);
    ASSERT_TRUE(link);
    const auto read = Read(Write(*link));
    ASSERT_TRUE(read);
    // The difference of the pointers is the index of the request, which tells the failing one.
    EXPECT_TRUE(read->GetProcLinkPar().DoesTheSameAs(link->GetProcLinkPar())) << &request - requests;
    EXPECT_EQ(read->GetName(), link->GetName());
    // Equal settings alone would not show that the tables came through, so both links print the
    // same 256 pixels.
    EXPECT_EQ(ConvertTints(*read), ConvertTints(*link));
    EXPECT_EQ(Hash(*read), Hash(*link));
  }
}

// Single colours depend on it, while older records know links without it.
TEST_F(LinkStreams, KeepTheResolutionBesideTheHash) {
  const auto processes = library->GetProcFac();
  // Goes past MakeLink, which would put its own resolution in place of the default.
  const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc(kCoated),
                                                            processes->MakeProc(kUncoated), {});
  const auto read = Read(Write(*link));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->GetProcLinkPar().resolution, link->GetProcLinkPar().resolution);
  EXPECT_EQ(Hash(*read), Hash(*link));
  // The hash has to be the same as that of a link made with the resolution that MakeLink sets, so
  // the resolution must stay out of it.
  EXPECT_EQ(Hash(*link), Hash(*MakeLink()));
}

TEST_F(LinkStreams, AreReadUnderOtherNames) {
  const std::string stream = Write(*MakeLink());
  // Names given here win over those in the stream. The source is looked up in the library, which
  // is why an unknown one gives no link at all.
  const auto read = Read(stream, {.product = "orlend", .name = "New name", .source = kUncoated});
  ASSERT_TRUE(read);
  EXPECT_EQ(read->GetProduct(), "orlend");
  EXPECT_EQ(read->GetName(), "New name");
  EXPECT_EQ(read->GetProcLinkPar().source->GetName(), kUncoated);
  EXPECT_FALSE(Read(stream, {.product = "orlend", .source = "unknown"}));
}

TEST_F(LinkStreams, MayHaveFieldsLessAndMore) {
  std::string stream = Write(*MakeLink({.gcr = TProcLinkGCRPar::NewDefault({.smoothBlack = true})}));
  // Changes the first occurrence only, and the new name may have another length. The assertion
  // leaves this lambda, not the test.
  const auto replace = [&](std::string_view old, std::string_view now) {
    ASSERT_NE(stream.find(old), stream.npos) << old;
    stream.replace(stream.find(old), old.size(), now);
  };
  // The value stays behind a name that the reader does not know, so it has to step over the field
  // and do without gcr_type. Smooth black must be kept all the same.
  replace("gcr_type ", "later_field ");
  // Field names are told apart by case: the capital makes the illuminant missing, and the default
  // of the library takes its place.
  replace("illuminant ", "Illuminant ");
  // The digest is hidden as well, since the stream is no longer the one it was made of.
  replace("digest ", "later_field ");
  const auto read = Read(stream);
  ASSERT_TRUE(read);
  EXPECT_TRUE(read->GetProcLinkPar().gcr->GetUseSmoothBlack());
  EXPECT_EQ(read->GetProcLinkPar().illuminant, library->GetDefaultIlluminant());
}

TEST_F(LinkStreams, GiveNoLinkWhenDamaged) {
  const std::string stream = Write(*MakeLink());
  // The whole stream has to be readable first, or the refusals below would prove nothing.
  ASSERT_TRUE(Read(stream));
  const std::size_t tables = stream.find("classicpl");
  // The cuts fall before the first byte, after it, within the settings, where the tables begin, in
  // the middle and one byte before the end.
  for (const std::size_t end :
       {std::size_t{0}, std::size_t{1}, tables / 2, tables, stream.size() / 2, stream.size() - 1})
    EXPECT_FALSE(Read(stream.substr(0, end))) << end;
  std::string damaged = stream;
  // Flips a single bit and keeps the length, so nothing but the content gives the damage away.
  damaged[stream.size() / 2] ^= 1;
  EXPECT_FALSE(Read(damaged));
}

// Whatever the digest says: it comes last.
TEST_F(LinkStreams, GiveNoLinkForAGridOfMoreInksThanTheSourceHas) {
  std::string stream =
      Write(*MakeLink({.unified = true, .unifiedMode = TQor::UnifiedMode::DeviceValues}, "srgb.icc"));
  const std::size_t grid = stream.find("ink_gradations"), end = stream.find("nr_output_inks");
  const std::string gradations = stream.substr(grid, end - grid);
  // Each copy goes in front of the section it equals, so the position stays right for the next
  // one. In the end the section is there 21 times, for a source of three channels.
  for (int i = 0; i < 20; ++i) stream.insert(grid, gradations);
  EXPECT_FALSE(Read(stream));
}

TEST_F(LinkStreams, TakeOrLeaveATakenName) {
  const auto factory = library->GetProcLinkFac();
  // Making the link takes its name in the factory, and the stream carries the same name. The calls
  // below therefore meet a taken name unless they bring another.
  const auto link = MakeLink();
  const std::string stream = Write(*link);
  const auto make = [&](IfExists ifExists, const TProcLink::Names& names = {"dorvu"}) {
    std::istringstream in(stream);
    return factory->MakeProcLinkFromBinaryStream(in, names, ifExists);
  };
  EXPECT_FALSE(make(IfExists::Refuse));
  EXPECT_EQ(make(IfExists::UseExisting), link);
  EXPECT_NE(make(IfExists::NewName)->GetName(), link->GetName());
  const auto replacing = make(IfExists::Replace);
  EXPECT_NE(replacing, link);
  EXPECT_EQ(replacing->GetName(), link->GetName());
  // The replacing link bears the name but has not been saved, and the factory still finds the old
  // one.
  EXPECT_EQ(factory->FindProcLink("dorvu", link->GetName()), link);

  const auto free = make(IfExists::Refuse, {.product = "dorvu", .name = "free"});
  ASSERT_TRUE(free);
  // Under a name that was free, the new link is found at once, without being saved.
  EXPECT_EQ(factory->FindProcLink("dorvu", "free"), free);
  EXPECT_FALSE(make(IfExists::Refuse, {.product = ""}));
}

TEST_F(LinkStreams, TellContentByADigest) {
  const auto link = MakeLink();
  const std::string hash = Hash(*link);
  // The hash was taken before this, so a name that went into it would show below.
  link->SetName("renamed");
  // Without reuse the factory has to make a second link instead of handing out the first, which
  // the assertion makes sure of.
  const auto again = MakeLink({.reuse = false});
  ASSERT_NE(again, link);
  EXPECT_EQ(Hash(*again), hash);
  EXPECT_NE(Hash(*MakeLink({.intent = TQor::RenderingIntent::Absolute})), hash);
  EXPECT_NE(Hash(*MakeLink({}, "srgb.icc")), hash);

  // Links that are stored have it when the library is opened again.
  const SampleCopy copy;
  {
    const auto opened = TQor_Init(copy.root.string());
    std::istringstream in(Write(*link));
    const auto factory = opened->Get()->GetProcLinkFac();
    const auto stored = factory->MakeProcLinkFromBinaryStream(in, {"dorvu", "stored"}, IfExists::Refuse);
    ASSERT_EQ(factory->SaveProcLinkInDB(stored), 0);
  }
  const auto opened = TQor_Init(copy.root.string());
  const auto stored = opened->Get()->GetProcLinkFac()->FindProcLink("dorvu", "stored");
  ASSERT_TRUE(stored);
  EXPECT_EQ(Hash(*stored), hash);
}

}  // namespace
