/*
 * Crosses things worked out from a source with ways in which that source can change, and checks
 * that nothing remembered outlives the change. A put function writes a source under a fixed name
 * in one of two forms, and an ask function answers with plain numbers, where an empty vector means
 * failure. The first test asks, changes the source, asks again and compares the answer with that
 * of a library opened anew. Handles collected in Held keep earlier objects alive meanwhile. The
 * second test takes away the light of a stored job and then puts it back.
 */
#include <gtest/gtest.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "support/sample_library.h"
#include "tqor/illuminants.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// Whatever is made of a press or an ink, and remembered, follows when its source changes.

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Values = std::vector<double>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// ---- the sources, in two forms each ----

enum class Form { first, second };

bool PutProfile(const Library& library, Form form) {
  return TQorDB_ProcCopy(library, form == Form::first ? kCoated : kUncoated, "Press.icc", true) == 0;
}

bool PutInk(const Library& library, Form form) {
  // The rounds of a test share one copy of the library, so the book is there from the second call
  // on and is made only once.
  if (!TIDB_BookExists(library, "Mine") &&
      TIDB_CreateInkBook(library, "Mine", "", 1, 9, 9, TQor::InkBookType::Local, true, "") != 0)
    return false;
  // The ink is called Brand in both forms and only its colour is swapped, so whatever remembers it
  // by name would keep the old colour.
  const auto colour = TIDB_GetInk(library, "pms1000c", form == Form::first ? "Sand" : "Petrol");
  return TIDB_AddInk(library, "Mine", -1, -1, -1, colour, "Brand", true) == 0 &&
         TIDB_SaveBook(library, "Mine") == 0;
}

// The same inks in both forms.
bool PutInkPress(const Library& library, Form form) {
  const std::vector inks{TIDB_GetInk(library, "process", "Cyan"), TIDB_GetInk(library, "process", "Yellow")};
  // Only the overprint model differs, so an answer remembered by its inks alone would be out of
  // date.
  const auto model = form == Form::first ? TQor::OverprintModel::Classic : TQor::OverprintModel::Generic;
  const auto press = TQor_ProcNew(library, inks, -1, "", nullptr, 0, nullptr, model);
  return TQor_ProcSave(press, "Ink press", true, nullptr, nullptr) == 0;
}

// The form has no say here: the press is built from the ink Brand and changes through PutInk,
// which must have run before, as the ink is looked up in the book.
bool PutPressOfInk(const Library& library, Form) {
  const auto press =
      TQor_ProcNew(library, {TIDB_GetInk(library, "Mine", "Brand")}, -1, "", nullptr, 0, nullptr, true);
  return TQor_ProcSave(press, "Brand press", true, nullptr, nullptr) == 0;
}

// Given by amounts of the press's inks.
constexpr char kBrand[] = "Brand", kAmounts[] = "Amounts";
// Needs Press.icc and the book Mine, so PutProfile and PutInk come first. An amount of 1 is no ink
// and 0 is solid, so 0.9, 0.2, 0.1 and 1 stand for 10, 80, 90 and 0 % of ink.
bool PutAmounts(const Library& library, Form) {
  const double amounts[] = {0.9, 0.2, 0.1, 1};
  const auto ink = TIDB_GetColorInk(library, "Press.icc", amounts, 0, "", nullptr, "");
  return TIDB_AddInk(library, "Mine", -1, -1, -1, ink, kAmounts, true) == 0 &&
         TIDB_SaveBook(library, "Mine") == 0;
}

// A light between two colours.
bool PutLight(const Library& library, Form form) {
  // The power goes from 1 up to 3 in the first form and from 1 down to 0.3 in the second, so the
  // balance between the ends of the spectrum tips over.
  const std::array power{1.0, form == Form::first ? 3.0 : 0.3};
  return TQor_IllumSave(library, "Shop", 380, 780, power.data(), power.size(), 0) == 0;
}

// ---- what is made of them ----

// Objects that live on while the sources change.
using Held = std::vector<std::shared_ptr<void>>;

Values SolidOf(const Library& library, const char* name, Held& held) {
  const auto press = TQor_ProcDBNew(library, name);
  held.push_back(press);
  // A 0 is solid ink, so this asks for all inks of the press on top of each other: two zeros for
  // Ink press, one for Brand press.
  const Values device(TQorDB_ProcGetNrs(library, name), 0.0);
  Values lab(3);
  // Failure becomes an empty answer, because the zeros that the vector starts with could pass for
  // a colour.
  if (TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1) != 0) lab.clear();
  return lab;
}

using TQor::RenderingIntent;

template <TQor::ColTransfType type, RenderingIntent intent = RenderingIntent::Relative>
std::shared_ptr<TColTransf> GetStrategy(const Library& library, Held& held) {
  // Proof is used with Relative and with Absolute, so the type alone would give two different jobs
  // one name.
  const std::string name =
      "Job " + std::to_string(static_cast<int>(type)) + ' ' + std::to_string(static_cast<int>(intent));
  auto strategy = TQor_ColTransfDBNew(library, name.c_str());
  // Missing only until the job is first saved. Later rounds find the stored one, even in a library
  // opened anew, so a strategy saved rounds ago must follow its sources too.
  if (!strategy) {
    strategy = TQor_ColTransfNew(library, type, "dorvu", "Press.icc", kUncoated, {},
                                 TQor::BlackGeneration::Separation, intent, 0, nullptr, nullptr);
    EXPECT_EQ(TQor_ColTransfSave(strategy, name.c_str(), nullptr, true, false), 0);
  }
  held.push_back(strategy);
  return strategy;
}

template <const char* name>
Values AskForInk(const Library& library, Held&) {
  Values lab(3);
  return TInk_GetLabValue(TIDB_GetInk(library, "Mine", name), false, lab.data()) == 0 ? lab : Values();
}

Values AskForInk(const std::shared_ptr<TColTransf>& strategy, const std::shared_ptr<TInk>& ink) {
  Values lab(3);
  return TQor_ColTransfGetReferenceLab(strategy, ink, lab.data()) == 0 ? lab : Values();
}

template <TQor::ColTransfType type>
Values AskStrategyForInk(const Library& library, Held& held) {
  // The ink is fetched again for each question, so it brings its new colour to a strategy that may
  // still remember the old one.
  return AskForInk(GetStrategy<type>(library, held), TIDB_GetInk(library, "Mine", kBrand));
}

// All inks half.
Values Convert(const std::shared_ptr<TColTransf>& strategy, const std::vector<std::shared_ptr<TInk>>& inks) {
  if (TQor_ColTransfInitConvert(strategy, inks, nullptr, 1, 0, 255, 1, 0, 255, false, 1, {}, {}, nullptr,
                                nullptr, nullptr, true) != 0)
    return {};
  const std::uint8_t amount = 128;
  // Each input ink points to the same single byte, 128 of 255 or about half.
  const std::vector in(inks.size(), &amount);
  std::vector<std::uint8_t> bytes(TQor_ColTransfGetNumberOfOutputInks(strategy));
  std::vector<std::uint8_t*> out;
  // These pointers lead into bytes, which must not grow from here on.
  for (std::uint8_t& byte : bytes) out.push_back(&byte);
  const int result = TQor_ColTransfConvert(strategy, in.data(), out.data(), 1, 0, 0);
  // Ends the conversion even if it failed, which is why the result is kept and looked at only
  // afterwards.
  TQor_ColTransfEndConvert(strategy, true);
  return result == 0 ? Values(bytes.begin(), bytes.end()) : Values();
}

template <TQor::ColTransfType type>
Values ConvertInk(const Library& library, Held& held) {
  return Convert(GetStrategy<type>(library, held), {TIDB_GetInk(library, "Mine", kBrand)});
}

// Measured inks show their paper, unless the whole page is seen beside it.
std::shared_ptr<TInk> GetMeasuredInk(const Library& library) {
  return TIDB_GetInk(library, "ClassicColors", "Orange");
}
// The strategy goes from Press.icc, so PutProfile changes the paper while the measured ink stays
// the same.
constexpr auto GetAbsoluteProof = GetStrategy<TQor::ColTransfType::Proof, RenderingIntent::Absolute>;

constexpr const char* kJob = "Under the light";
// Between measured presses, whose colours depend on the light.
Values ConvertUnderLight(const Library& library, Held& held) {
  constexpr const char* kPress = "CMYKOGV_ClassicColors";
  if (!TQor_ColTransfDBNew(library, kJob)) {
    const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Proof, "dorvu", kPress,
                                            "Sample press", {}, TQor::BlackGeneration::Separation,
                                            TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
    // Set before the job is saved, so that the stored job depends on Shop.
    EXPECT_EQ(TQor_ColTransfSetIlluminantName(strategy, "Shop"), 0);
    EXPECT_EQ(TQor_ColTransfSave(strategy, kJob, nullptr, true, false), 0);
  }
  // Asked for by name even when it was saved just now, so that the first call and later ones take
  // the same way.
  const auto strategy = TQor_ColTransfDBNew(library, kJob);
  held.push_back(strategy);
  return Convert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(library, kPress)));
}

// Of the file with the profile of a press, whatever kind it is.
template <const char* press>
Values DigestOfProfile(const Library& library, Held&) {
  const auto profile = ReadFile(TQorDB_ProcGetCachedICCProcName(library, press));
  // Digests are compared only within this run, beyond which std::hash promises nothing. A double
  // may round the number, but equal files still give equal digests.
  return profile ? Values{static_cast<double>(std::hash<std::string>()(*profile))} : Values();
}
// Arrays and not pointers to literals, since a template argument must not point into a string
// literal.
constexpr char kInkPress[] = "Ink press", kBrandPress[] = "Brand press";

using enum TQor::ColTransfType;

// Each row joins a question to a source behind it. If the source had no part in the answer, the
// row would fail, as the answer has to differ afterwards unless stays is set.
constexpr struct {
  const char* what;
  bool (*put)(const Library& library, Form form);  // the source that changes
  Values (*ask)(const Library& library, Held& held);
  // Set just for the ink told in amounts, which must keep its colour although the press that the
  // amounts refer to has changed.
  bool stays = false;
} kThings[] = {
    {"a profile", PutProfile, [](const Library& l, Held& h) { return SolidOf(l, "Press.icc", h); }},
    {"a press of inks", PutInkPress, [](const Library& l, Held& h) { return SolidOf(l, "Ink press", h); }},
    {"a press of an ink", PutInk, [](const Library& l, Held& h) { return SolidOf(l, "Brand press", h); }},
    {"the profile of a press of inks", PutInkPress, DigestOfProfile<kInkPress>},
    {"the profile of a press of an ink", PutInk, DigestOfProfile<kBrandPress>},
    {"an ink for a classic strategy", PutInk, AskStrategyForInk<Classic>},
    {"an ink for a proof", PutInk, AskStrategyForInk<Proof>},
    {"an ink for a digital press", PutInk, AskStrategyForInk<Digital>},
    {"an ink for Orlend", PutInk, AskStrategyForInk<Orlend>},
    {"an ink on another paper", PutProfile,
     [](const Library& l, Held& h) { return AskForInk(GetAbsoluteProof(l, h), GetMeasuredInk(l)); }},
    {"a classic job", PutInk, ConvertInk<Classic>},
    {"a proof job", PutInk, ConvertInk<Proof>},
    {"a digital job", PutInk, ConvertInk<Digital>},
    {"a job of Orlend", PutInk, ConvertInk<Orlend>},
    {"a proof job from another press", PutProfile,
     [](const Library& l, Held& h) { return Convert(GetAbsoluteProof(l, h), {GetMeasuredInk(l)}); }},
    {"an ink told in amounts", PutProfile, AskForInk<kAmounts>, true},
    {"a stored job under a light", PutLight, ConvertUnderLight},
};

// ---- who changes them ----

Library OpenAnew(const std::string& root) { return TQor_Init(root, "", nullptr, false, true); }

// The library comes by reference because the last changer replaces it. Each one has to leave an
// open library behind for the second question.
constexpr struct {
  const char* who;
  void (*change)(Library& library, const std::string& root, bool (*put)(const Library&, Form));
} kChangers[] = {
    {"this program",
     [](Library& library, const std::string&, auto put) { EXPECT_TRUE(put(library, Form::second)); }},
    {"another program",
     [](Library& library, const std::string& root, auto put) {
       // A second library on the same root plays the other program. It is a temporary and goes at
       // the end of the statement, before the first one synchronizes.
       EXPECT_TRUE(put(OpenAnew(root), Form::second));
       EXPECT_EQ(TQor_Synchronize(library), TQor::SynchronizationResult::Synchronized);
     }},
    {"another program before this one starts",
     [](Library& library, const std::string& root, auto put) {
       // Let go before the change, so this program's own handle is gone while the other one
       // writes, though objects in Held live on.
       library.reset();
       EXPECT_TRUE(put(OpenAnew(root), Form::second));
       library = OpenAnew(root);
     }},
};

TEST(ChangedSources, ChangeWhateverIsMadeOfThem) {
  const SampleCopy sample;
  const std::string root = sample.root.string();
  Library library = OpenAnew(root);
  for (const auto& changer : kChangers)
    for (const auto& thing : kThings) {
      const auto trace = testing::Message() << thing.what << ", changed by " << changer.who;
      SCOPED_TRACE(trace);
      // Undoes the change of the round before. The order matters: the press of an ink needs Brand,
      // and the ink in amounts needs both Press.icc and the book.
      for (const auto put : {PutProfile, PutInk, PutInkPress, PutPressOfInk, PutAmounts, PutLight})
        ASSERT_TRUE(put(library, Form::first));
      library = OpenAnew(root);  // with nothing loaded
      Held held;
      const Values before = thing.ask(library, held);
      changer.change(library, root, thing.put);
      const Values after = thing.ask(library, held);
      Held others;
      EXPECT_EQ(after, thing.ask(OpenAnew(root), others));
      // Without this, a change that never reached the answer would go unnoticed.
      EXPECT_EQ(after == before, thing.stays);
      // Failures are all empty and thus equal, so for a thing that stays the two checks above
      // would pass.
      EXPECT_FALSE(after.empty());
    }
}

TEST(ChangedSources, PrintAgainOnceTheirLightIsBack) {
  const SampleCopy sample;
  const std::string root = sample.root.string();
  const Library library = OpenAnew(root);
  Held held;
  ASSERT_TRUE(PutLight(library, Form::first));
  const Values before = ConvertUnderLight(library, held);
  const fs::path file = sample.root / "w/cmn/Shop.ill";
  const std::string light = ReadFile(file).value();
  // First the file is removed, then the same bytes are written back.
  for (const bool isThere : {false, true}) {
    SCOPED_TRACE(isThere);
    ASSERT_TRUE(isThere ? SaveFile(file, light) : fs::remove(file));
    EXPECT_EQ(TQor_Synchronize(library), TQor::SynchronizationResult::Synchronized);
    const Values after = ConvertUnderLight(library, held);
    EXPECT_EQ(after, isThere ? before : Values());
    EXPECT_EQ(after, ConvertUnderLight(OpenAnew(root), held));
    // Saved meanwhile, it waits for its light.
    const auto copy = TQor_ColTransfDBNewCopy(library, kJob);
    // In the first pass the job is saved while its light is missing. The second pass then converts
    // with that saved copy and must get the first colours again, so saving may not drop the light.
    EXPECT_EQ(TQor_ColTransfSave(copy, kJob, nullptr, true, false), 0)
        << TQor_ColTransfGetError(copy, nullptr);
    EXPECT_EQ(after, ConvertUnderLight(library, held));
  }
}

}  // namespace
