/*
 * Checks how a record of the objects that a top object depends on is filled, compared with the
 * library, published and imported elsewhere. A Sender builds a library with its own press, ink
 * book and curve, and lists them as needs. Published turns the record made of them into a JSON
 * document and content streams. A second site reads that document through RecordAt, asks for a
 * decision on each object, and hands the decisions and streams to the import. The tests then
 * compare hashes, ink counts and files on disk.
 */
#include "exchange/version_record.h"

#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "curve/tcurvefactory.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"
#include "support/former_copy.h"
#include "support/sample_library.h"

using nlohmann::json;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using namespace TQor;
using enum ReferencedObjectType;
using Record = TReferencedObjectsVersionInfo;
using Decision = ReferencedObjectConflictResolution;
using Written = Record::Written;

namespace {

constexpr const char *kPress = "House press", *kSpots = "House colours", *kCurve = "House gain.dgc";
constexpr std::string_view kGain = R"({"type":"dgc","pairs":[[50,65]]})";

// The order of the fields matters: the handle opens the folder that copy made, and the later
// fields come from the ones before them. They are released in reverse, so the folder outlives the
// library.
struct Site {
  SampleCopy copy;
  std::shared_ptr<TQorLibrary> handle = TQor_Init(copy.root.string(), "", nullptr, false, true);
  std::shared_ptr<TLibrary> library = handle->Get();
  std::shared_ptr<TInkDatabase> inks = library->GetInkDatabase();
  std::shared_ptr<TProcFac> processes = library->GetProcFac();
  std::shared_ptr<TCurveFactory> curves = library->GetCurveFactory();

  // The press must exist, since the result of FindProc is used at once.
  std::string HashOfPress() const {
    bool failed = true;
    const std::string hash = processes->FindProc(kPress)->GetContentHash(failed);
    return failed ? "failed" : hash;
  }
  std::size_t CountInks() const { return inks->GetInks(kSpots).size(); }
  // Each file with its content.
  std::map<fs::path, std::string> Files() const {
    // Two of these maps are equal when no file was added, removed or changed. A file found under
    // both roots has one entry, as the path is the key.
    std::map<fs::path, std::string> files;
    for (const auto& root : {library->GetRoot(), library->GetCurveRoot()})
      for (const auto& entry : fs::recursive_directory_iterator(root))
        if (fs::is_regular_file(entry.path())) files[entry.path()] = ReadFile(entry.path()).value();
    return files;
  }
};

std::vector<std::string> NamesOf(const Record::Infos& infos) {
  std::vector<std::string> names;
  for (const ReferencedObjectInfo& info : infos) names.push_back(info.qorName);
  return names;
}

// A site whose curve strategy depends on things that no other one has.
struct Sender : Site {
  // Gives the book three inks, one more than ListNeeds asks for by default, so that tests can see
  // whether unused inks travel, and can ask for more or fewer later.
  Sender() {
    EXPECT_EQ(processes->ProcCopy("crom_offs", kPress, false), 0);
    EXPECT_TRUE(inks->CreateBook(kSpots, {1, 2, 2}, InkBookType::Local, {}, "The house's colours"));
    for (const InkHandle& ink : inks->GetInks("goec")) {
      if (CountInks() == 3) break;
      EXPECT_TRUE(inks->AddInk(kSpots, {}, *ink, ink->GetName()));
    }
    EXPECT_TRUE(inks->SaveBook(kSpots));
    std::istringstream gain{std::string(kGain)};
    EXPECT_TRUE(curves->WriteCurveFromStream(kCurve, CurveType::DotGain, gain));
  }

  // Gives the first inks in the order of the book, or the whole book if it has fewer than count.
  std::vector<InkInfo> ListInks(std::size_t count) const {
    std::vector<InkInfo> list;
    for (const InkHandle& ink : inks->GetInks(kSpots))
      if (list.size() < count) list.push_back(ink->GetInkInfo());
    return list;
  }
  std::vector<Record::Need> ListNeeds(std::size_t inks = 2) const {
    return {{TargetProfile, kPress},
            {TQor::ReferencedObjectType::InkBook, kSpots, {}, ListInks(inks)},
            {DotGainCurve, kCurve}};
  }
  // The curve's name serves twice here: as the top object of the record and as one of its needs.
  // An empty answer from SetNeeds means that each need was found.
  Record MakeRecord() const {
    Record record(library, kCurve, Record::TopObjectType::DotGainCurve, Branch::w, json());
    EXPECT_EQ(record.SetNeeds(ListNeeds()), "");
    return record;
  }
};

// What a repository holds.
struct Published {
  // Takes the record by value, so the caller's own keeps its state. The properties are brought up
  // to date first, because the cloud state is then copied from the local one and goes into the
  // document.
  explicit Published(Record record) {
    record.UpdateProperties();
    record.SetCloudStateFromLocalState();
    document = record.ToJson(ReferencedObject::For::repository);
    // The press, the book and the curve each get a stream. The inks have none of their own.
    for (const ReferencedObject& object : record.GetReferencedObjects()) {
      // The pair is a temporary holding copies; binding it to a const reference keeps it alive for
      // the whole pass.
      const auto& [type, name] = std::pair(object.info.type, object.info.qorName);
      std::ostringstream stream;
      EXPECT_EQ(record.WriteContentStreamOf(type, name, stream), Written::done) << name;
      streams[Record::MakeContentStreamName(type, name)] = std::move(stream).str();
    }
  }
  Record RecordAt(const Site& site) const {
    return {site.library, kCurve, Record::TopObjectType::DotGainCurve, Branch::w, document};
  }

  json document;
  std::map<std::string, std::string> streams;
};

std::map<std::string, Decision> ByName(const Record::Resolutions& resolutions) {
  std::map<std::string, Decision> named;
  for (const auto& [info, resolution] : resolutions) named[info.qorName] = resolution;
  return named;
}

}  // namespace

TEST(VersionRecord, TellsWhatHasChanged) {
  const Sender site;
  Record record = site.MakeRecord();
  // One need has an unknown name, the other the name of a press but the wrong type. Both times
  // SetNeeds answers with the missing name, and the record still holds the three objects it had.
  for (const Record::Need& missing : {Record::Need{TargetProfile, "No press"}, {DeviceLink, kPress}}) {
    auto needs = site.ListNeeds();
    needs.push_back(missing);
    EXPECT_EQ(record.SetNeeds(needs), missing.name);
    EXPECT_EQ(record.GetReferencedObjects().size(), 3u);
  }
  EXPECT_EQ(record.GetReferencedObjectsInfo(Ink).size(), 2u);
  EXPECT_TRUE(record.HasIntegrityIssues());

  record.UpdateProperties();
  record.SetCloudStateFromLocalState();
  EXPECT_THAT(record.GetReferencedObjectsWithChanges(true), IsEmpty());
  EXPECT_FALSE(record.HasIntegrityIssues());
  // Equal states do not make cloud objects of them: the three still count as local ones.
  EXPECT_THAT(NamesOf(record.GetNonCloudReferencedObjects(true)),
              UnorderedElementsAre(kSpots, kCurve, kPress));

  // Within the same second.
  const std::string ink = site.ListInks(1).front().GetInkName();
  EXPECT_TRUE(site.inks->GetBook(kSpots)->ReplaceInk(ink, *site.inks->GetInks("process").front()));
  EXPECT_TRUE(site.inks->SaveBook(kSpots));
  // No separate call saves the record, so this load relies on the calls above having stored it. It
  // also asks for the curve in other letters.
  const auto stored =
      Record::Load(site.library, "HOUSE GAIN.dgc", Record::TopObjectType::DotGainCurve, Branch::w);
  ASSERT_TRUE(stored);
  // The replaced ink shows up twice, as itself and as a change of its book, while press and curve
  // stay out.
  EXPECT_THAT(NamesOf(stored->GetReferencedObjectsWithChanges(false)), ElementsAre(kSpots, ink));
  EXPECT_TRUE(stored->HasIntegrityIssues());

  // Another ink is another content of the stream, and one that is no longer used, too.
  for (const std::size_t count : {3, 1}) {
    // The state is fixed with two inks, then the needs change to three or to one. Setting the
    // needs last is what makes them differ from the recorded state.
    Record other = site.MakeRecord();
    other.UpdateProperties();
    other.SetCloudStateFromLocalState();
    EXPECT_EQ(other.SetNeeds(site.ListNeeds(count)), "");
    EXPECT_TRUE(other.HasIntegrityIssues());
    EXPECT_THAT(NamesOf(other.GetReferencedObjectsWithChanges(false)), testing::Contains(kSpots));
  }
  // The record was loaded under the name in capitals; that it is gone under the usual one shows
  // that both mean the same file.
  EXPECT_TRUE(stored->DeleteFile());
  EXPECT_FALSE(Record::Load(site.library, kCurve, Record::TopObjectType::DotGainCurve, Branch::w));
}

TEST(VersionRecord, BringsWhatAnObjectDependsOn) {
  const Sender sender;
  MakeFormerCopy(*sender.inks->GetJsonBookFactory(), kSpots);
  const Published published(sender.MakeRecord());
  const Site receiver;
  Record record = published.RecordAt(receiver);
  const auto resolutions = record.GetReferencedObjectsAndConflictResolutions(false);
  EXPECT_THAT(ByName(resolutions), testing::Each(testing::Pair(testing::_, Decision::UseCloud)));
  std::vector<int> percents;
  // The first callback stands for storing the top object, and true means that it worked. The
  // second receives the progress; its false lets the import go on, as the 100 below shows.
  ASSERT_TRUE(record.ImportFromJsonAndContentStreams(
      published.streams, resolutions, [] { return true; },
      [&](int percent) {
        percents.push_back(percent);
        return false;
      }));
  // After 10, each of the three objects adds 11: 21, 32, 43. The end is reported as 100.
  EXPECT_THAT(percents, ElementsAre(10, 21, 32, 43, 100));
  EXPECT_EQ(receiver.HashOfPress(), sender.HashOfPress());
  // The sender's book has three inks, but its record needs two, and these are what arrives.
  EXPECT_EQ(receiver.CountInks(), 2u);
  EXPECT_EQ(receiver.inks->GetTypeOfBook(kSpots), InkBookType::UsedToBeCloud);

  // The first pass asks the library that did the import, the second a new one opened on the same
  // folder. What holds in both was written to disk and not just kept in memory.
  for (const bool isOpenedAgain : {false, true}) {
    const auto handle =
        isOpenedAgain ? TQor_Init(receiver.copy.root.string(), "", nullptr, false, true) : receiver.handle;
    const auto stored = Record::Load(handle->Get(), kCurve, Record::TopObjectType::DotGainCurve, Branch::w);
    ASSERT_TRUE(stored);
    EXPECT_FALSE(stored->HasIntegrityIssues());
    EXPECT_THAT(NamesOf(stored->GetReferencedObjectsWithChanges(true)), IsEmpty());
    EXPECT_THAT(NamesOf(stored->GetUsedToBeCloudReferencedObjects()),
                UnorderedElementsAre(kSpots, kCurve, kPress));
    EXPECT_THAT(stored->GetNonCloudReferencedObjects(false), IsEmpty());
  }
  // The same document once more: the contents now agree, so nothing has to be fetched.
  Record again = published.RecordAt(receiver);
  EXPECT_THAT(ByName(again.GetReferencedObjectsAndConflictResolutions(false)),
              testing::Each(testing::Pair(testing::_, Decision::KeepLocal)));
}

namespace {

// Has other things of the same names, which are copies that were cut off.
struct Receiver : Site {
  // The press is copied from another one than the sender's, so the two differ under one name. The
  // book has a single ink of its own, and there is no curve.
  Receiver() {
    const auto press = processes->FindProc("Sample press")->Copy(kPress);
    press->SetUsedToBeCloud(true);
    EXPECT_EQ(press->Save(kPress, false), 0);
    EXPECT_TRUE(inks->CreateBook(kSpots, {1, 2, 2}, InkBookType::Local));
    EXPECT_TRUE(inks->AddInk(kSpots, {}, *inks->GetInks("process").front(), "Own ink"));
    MakeFormerCopy(*inks->GetJsonBookFactory(), kSpots);
  }
  // Sums up what the open library answers, whereas Files looks at the disk. At first this is the
  // hash followed by " Own ink"; an imported curve would add " with curve".
  std::string Tell() const {
    std::string all = HashOfPress();
    for (const InkHandle& ink : inks->GetInks(kSpots)) all += " " + ink->GetName();
    return all + (curves->DoesCurveExist(kCurve, CurveType::DotGain) ? " with curve" : "");
  }
};

}  // namespace

TEST(VersionRecord, BringsEverythingOrNothing) {
  const Sender sender;
  const Published published(sender.MakeRecord());
  const Receiver receiver;
  const std::string before = receiver.Tell();

  Record record = published.RecordAt(receiver);
  auto resolutions = record.GetReferencedObjectsAndConflictResolutions(false);
  const auto named = ByName(resolutions);
  EXPECT_EQ(named.at(kPress), Decision::Conflict);
  EXPECT_EQ(named.at(kSpots), Decision::UseCloud);
  // Reads a new record for each try, but takes the decisions by reference, so changing them below
  // affects the later calls. The callback runs when contents are already in place, hence the check
  // that the library looks different by then.
  const auto import = [&](const Published& what, bool isTopObjectStored = true) {
    return what.RecordAt(receiver).ImportFromJsonAndContentStreams(what.streams, resolutions, [&] {
      EXPECT_NE(receiver.Tell(), before);
      return isTopObjectStored;
    });
  };

  // What can be known before is refused before anything is written.
  const auto files = receiver.Files();
  // Refused because the press is still marked as a conflict.
  EXPECT_FALSE(import(published));
  for (auto& [info, resolution] : resolutions) resolution = Decision::UseCloud;
  for (const auto& [name, stream] : published.streams)
    for (const bool isMissing : {true, false}) {
      // Works on a copy, so each try has exactly one stream that is cut to half its length or
      // missing altogether.
      Published damaged = published;
      damaged.streams[name].resize(stream.size() / 2);
      if (isMissing) damaged.streams.erase(name);
      EXPECT_FALSE(import(damaged)) << name;
    }
  // One comparison covers the refusal for the conflict and those for the damaged streams.
  EXPECT_EQ(receiver.Files(), files);

  // Here the contents arrive, but the top object fails to be stored. The import has to take
  // everything back and leave no record behind.
  EXPECT_FALSE(import(published, false));
  EXPECT_EQ(receiver.Tell(), before);
  EXPECT_FALSE(Record::Load(receiver.library, kCurve, Record::TopObjectType::DotGainCurve, Branch::w));

  // Whoever holds the old press goes on with it. The book keeps what others need of it.
  const auto press = receiver.processes->FindProc(kPress);
  EXPECT_TRUE(import(published));
  EXPECT_EQ(receiver.HashOfPress(), sender.HashOfPress());
  bool failed = false;
  // This pointer was fetched before the import and still shows the old content, while a new
  // FindProc gives the sender's press.
  EXPECT_NE(press->GetContentHash(failed), sender.HashOfPress());
  // The receiver's own ink stays beside the two that arrived: 1 + 2 = 3.
  EXPECT_EQ(receiver.CountInks(), 3u);
}

TEST(VersionRecord, LeavesAloneWhatOthersNeed) {
  const Sender sender;
  MakeFormerCopy(*sender.inks->GetJsonBookFactory(), kSpots);
  Record record = sender.MakeRecord();
  auto needs = sender.ListNeeds();
  for (const char* shipped : {"crom_offs", "ISOCoated_v2_eci.icc"}) needs.push_back({TargetProfile, shipped});
  EXPECT_EQ(record.SetNeeds(needs), "");
  Published published(record);
  const Receiver receiver;
  // A host decides so for each in turn, although it is shipped.
  for (json& object : published.document["referencedObjects"]) object["cloudHash"] = "another";
  Record arriving = published.RecordAt(receiver);
  auto resolutions = arriving.GetReferencedObjectsAndConflictResolutions(true);
  for (auto& [info, resolution] : resolutions) resolution = Decision::UseCloud;
  const auto files = receiver.Files();
  EXPECT_FALSE(arriving.ImportFromJsonAndContentStreams(published.streams, resolutions, [] { return true; }));
  EXPECT_EQ(receiver.Files(), files);
}

TEST(VersionRecord, ReadsWhateverAFileHolds) {
  const Site site;
  // The texts have to be valid JSON, since parse throws on others; what varies is their shape.
  const auto read = [&](const char* text) {
    return Record(site.library, "Curve.dgc", Record::TopObjectType::DotGainCurve, Branch::w,
                  json::parse(text));
  };
  const struct {
    const char* text;
    int version;
    std::size_t objects;
  } cases[] = {
      {R"({"general": {}, "referencedObjects": [{"type": "inkBook"}]})", 1, 0},
      {R"({"referencedObjects": [{"type": "inkBook"}]})", 1, 0},
      {R"({"general": {"versionNumber": 2}, "referencedObjects": [{"type": "inkBook"}]})", 2, 1},
      {R"({"general": {"versionNumber": -5}, "referencedObjects": [{"type": "strategy"}, 7, null]})", 1, 0},
      {R"({"general": [1], "referencedObjects": "none"})", 1, 0},
      {R"([1, 2])", 1, 0},
      {R"("text")", 1, 0}};
  // A version that is absent, negative or out of place counts as 1, and the entries of these cases
  // are dropped. With version 2 an entry that has nothing but a type is kept.
  for (const auto& [text, version, objects] : cases) {
    const Record record = read(text);
    EXPECT_EQ(record.ToJson(ReferencedObject::For::library)["general"]["versionNumber"], version) << text;
    EXPECT_EQ(record.GetReferencedObjects().size(), objects) << text;
  }
  // An input profile's stream is named by its type alone, a book's also by its name. The empty
  // answer for an ink says that it has no stream.
  EXPECT_EQ(Record::MakeContentStreamName(InputProfile, "Press"), "referencedObjectInputProfile");
  EXPECT_EQ(Record::MakeContentStreamName(TQor::ReferencedObjectType::InkBook, "Book"),
            "referencedObjectInkBook_Book");
  EXPECT_EQ(Record::MakeContentStreamName(Ink, "Ink"), "");
}

TEST(VersionRecord, StoresNothingOutsideTheLibrary) {
  const Sender sender;
  Published published(sender.MakeRecord());
  const Site receiver;
  for (const char* const name : {"../x", "", "a/../../../x"}) {
    Published other = published;
    for (json& object : other.document["referencedObjects"]) {
      // The stream is filed under the new name as well, so that the import does not stop merely
      // because it is missing. This has to come before the renaming, as the old name is needed to
      // find it.
      const auto type = ReferencedObject::FromJson(object)->info.type;
      other.streams[Record::MakeContentStreamName(type, name)] =
          other.streams[Record::MakeContentStreamName(type, object["qorName"].get<std::string>())];
      object["qorName"] = name;
    }
    Record record = other.RecordAt(receiver);
    auto resolutions = record.GetReferencedObjectsAndConflictResolutions(false);
    // The answer is left open: the import may refuse or not, as long as no file appears outside.
    record.ImportFromJsonAndContentStreams(other.streams, resolutions, [] { return true; });
  }
  EXPECT_FALSE(fs::exists(receiver.copy.root.parent_path() / "x.dgc"));
}

TEST(VersionRecord, FindsUsersInAnyLetterCase) {
  const Site site;
  const auto strategy = TColTransf::New(
      site.library, ColTransfType::Classic,
      {.product = "dorvu", .source = "ISOCoated_v2_eci.icc", .destination = "Uncoated press.icc"});
  // The curve is set without its extension, yet has to be found with it too.
  strategy->SetDefaultDGC("gain15");
  ASSERT_EQ(site.library->GetColTransfFac()->SaveColTransf(strategy, "House", TColTransfFac::Existing::keep),
            0);

  const auto isUsed = [&](const char* curve) {
    ReferencedObjectInfo info;
    info.type = DotGainCurve;
    info.qorName = curve;
    // The record belongs to a strategy of another name, so "House" counts as another user of the
    // curve.
    const Record record(site.library, "Another one", Record::TopObjectType::Strategy, Branch::w, json());
    return !record.FindOtherUsers(info).empty();
  };
  for (const char* curve : {"gain15", "gain15.dgc", "GAIN15.DGC"}) EXPECT_TRUE(isUsed(curve)) << curve;
  EXPECT_FALSE(isUsed("gain16.dgc"));
}
