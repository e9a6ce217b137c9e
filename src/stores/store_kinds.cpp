/*
 * Hands out the stores of a library and holds the table by which they are loaded, unloaded and
 * refreshed. The getters go through Get, which copies a shared pointer under storesMutex_; loading
 * fills the places in Stores through Put, under the same lock. Load walks the rows as they stand,
 * while the destructor of Stores sorts them by their place of unloading. The position of a row and
 * its two place numbers are therefore three separate orders.
 */
#include "stores/store_kind.h"

#include <type_traits>
#include <utility>

#include "curve/tcurvefactory.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "ink/trealpitcache.h"
#include "inklimit/tinklimitfac.h"
#include "library/tconfig.h"
#include "platform/colour/illuminantfactory.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

// All stores of a library. A new one needs a place in TLibrary::Stores, a function that hands it out, and a
// row here.

// ---- handing out ----

template <class Store>
std::shared_ptr<Store> TLibrary::Get(std::shared_ptr<Store> Stores::*place) const {
  // GetStores locks and unlocks storesMutex_ itself. The pointer it returns keeps the stores alive
  // meanwhile, and the second lock guards the copy against a Put that swaps the same place.
  if (const auto stores = GetStores()) {
    const std::scoped_lock lock(storesMutex_);
    return stores.get()->*place;
  }
  // The library has been unloaded and nobody holds its former stores, so a second library on the
  // same folders answers instead. The recursion ends there, since Reopen leaves that one marked as
  // not unloaded. While this thread is emptying stores, Reopen returns null and so does this.
  const TLibrary* const reopened = Reopen();
  return reopened ? reopened->Get(place) : nullptr;
}

// The getters can return null: before the row of a store has been loaded, when reopening has
// failed, or while this thread empties stores. Whoever keeps the result keeps that store alive,
// even after the library has let go of it.
std::shared_ptr<TConfig> TLibrary::GetConfig() const { return Get(&Stores::config); }
std::shared_ptr<TInkDatabase> TLibrary::GetInkDatabase() const { return Get(&Stores::inks); }
std::shared_ptr<TProcFac> TLibrary::GetProcFac() const { return Get(&Stores::processes); }
std::shared_ptr<TInkLimitFac> TLibrary::GetInkLimitFac() const { return Get(&Stores::inkLimits); }
std::shared_ptr<TProcLinkFac> TLibrary::GetProcLinkFac() const { return Get(&Stores::links); }
std::shared_ptr<TProcLinkGCRParFac> TLibrary::GetGCRParFac() const { return Get(&Stores::blackGeneration); }
std::shared_ptr<TGcrBlackGenerationVeltraPresetFac> TLibrary::GetBlackGenerationPresetFac() const {
  return Get(&Stores::blackGenerationPresets);
}
std::shared_ptr<TProcLinkRefinementFactory> TLibrary::GetProcLinkRefinementFactory() const {
  return Get(&Stores::linkRefinements);
}
std::shared_ptr<TRealPitCache> TLibrary::GetRealPitCache() const { return Get(&Stores::dotGains); }
std::shared_ptr<TCurveFactory> TLibrary::GetCurveFactory() const { return Get(&Stores::curves); }
std::shared_ptr<TColTransfFac> TLibrary::GetColTransfFac() const { return Get(&Stores::strategies); }

// ---- the table ----

template <class Store>
int TLibrary::Put(std::shared_ptr<Store> Stores::*place, std::shared_ptr<Store> store) {
  // The store that was there goes after the lock.
  const std::scoped_lock lock(storesMutex_);
  (stores_.get()->*place).swap(store);
  // Putting cannot fail, and with this 0 a row can return the call as the result of its load.
  return 0;
}

// Who already has the former config keeps it unchanged; later calls of GetConfig get the new one.
int TLibrary::ReloadConfig() { return Put(&Stores::config, std::make_shared<TConfig>(*this)); }

// Finds the type of the store from its place: &Stores::curves, a shared_ptr<TCurveFactory>, makes
// a TCurveFactory. It fits only stores that are built from a shared pointer to the library and
// need no further step; the others have a lambda in their row.
template <auto place>
int TLibrary::StoreKind::Make(TLibrary& library) {
  using Store = typename std::remove_reference_t<decltype(std::declval<Stores>().*place)>::element_type;
  // The store is complete before Put takes storesMutex_, so its constructor can call getters,
  // which take that lock too. On the first load it finds the stores of earlier rows there, but not
  // yet itself.
  return library.Put(place, std::make_shared<Store>(library.GetSharedPtr()));
}

// The table is static, so the span and the rows it shows stay valid as long as the program runs.
// The lambdas capture nothing, as they have to become plain function pointers; whatever they need
// comes from the library or the stores passed in.
std::span<const TLibrary::StoreKind> TLibrary::StoreKind::All() {
  using Here = const TLibrary&;
  // Unloading is nearly the reverse of loading, from the strategies at 1 to the config at 11. Two
  // things differ: links (3) go before black generation (4) although they are loaded before it
  // too, and the Veltra presets wait until 10, after the dot gains. Taking over has places 1 to 9,
  // with the two that are not vital, curves and ink limits, at the end. Keep the numbers distinct
  // within each order. The rows use what the getters return without testing it, so hasChanged and
  // takeOver need a loaded library.
  static constexpr StoreKind kKinds[] = {
      {.loading = "",
       .load = [](TLibrary& l) { return l.ReloadConfig(); },
       .unload = Unload{11, "", Take<&Stores::config>},
       .follow = {}},  // the host tells when to read it again

      {.loading = "Loading Curves...",
       .load = Make<&Stores::dotGains>,
       .unload = Unload{9, "", Take<&Stores::dotGains>},
       .follow = {}},  // each is read once, whatever becomes of its file

      {.loading = "",
       .load = Make<&Stores::curves>,
       .unload = Unload{8, "Unloading Curves...", Take<&Stores::curves>},
       .follow = Follow{.place = 8,
                        .takingOver = "Reloading curves...",
                        .failure = "Reload curves failed!",
                        .hasChanged = [](Here l) { return l.GetCurveFactory()->HaveFilesChanged(); },
                        .takeOver = [](TLibrary& l) { return l.GetCurveFactory()->ReloadCurves(); },
                        .isVital = false,
                        .concernsOthers = true}},

      {.loading = "Loading Illuminants...",
       .load = [](TLibrary& l) { return l.CreateIlluminantAndObserverFactory(); },
       .unload = {},  // processes that a host keeps still convert
       .follow = Follow{.place = 1,
                        .takingOver = "Reloading Illuminants...",
                        .failure = "Reload Illuminants failed!",
                        .hasChanged = [](Here l) { return l.illuminants_->HasChanged(); },
                        .takeOver =
                            [](TLibrary& l) {
                              // This also runs when only something else has changed. Without the
                              // test the change number would rise although the illuminants are the
                              // same.
                              if (!l.illuminants_->HasChanged()) return 0;
                              l.illuminants_->Synchronize();
                              l.RaiseChangeNumber();
                              return 0;
                            },
                        .isVital = true,
                        .concernsOthers = true}},

      {.loading = "Loading Inks and Ink Books...",
       .load = [](TLibrary& l) { return l.Put(&Stores::inks, TInkDatabase::Create(l.GetSharedPtr())); },
       .unload = Unload{7, "Unloading Inks and Ink Books...", Take<&Stores::inks>},
       .follow =
           Follow{.place = 3,
                  .takingOver = "Synchronizing Ink Database...",
                  .failure = "Synchronizing Ink Database failed!",
                  .hasChanged = [](Here l) { return l.GetInkDatabase()->AnyBookIsChangedFromOutside(); },
                  .takeOver = [](TLibrary& l) { return l.GetInkDatabase()->Synchronize(); },
                  .isVital = true,
                  .concernsOthers = true}},

      {.loading = "Loading Profiles...",
       .load =
           [](TLibrary& l) {
             const auto processes = std::make_shared<TProcFac>();
             processes->SetLibrary(l.GetSharedPtr());
             // The factory must be in its place before LoadProcesses, which fetches it through
             // GetProcFac. Its result is what the row returns: -1 when a standard process could
             // not be made, and then the library does not open.
             l.Put(&Stores::processes, processes);
             return l.LoadProcesses();
           },
       .unload = Unload{6, "Unloading Profiles...",
                        [](Stores& stores) {
                          // The standard processes were made by this factory and are held in
                          // Stores beside it. They are released first, so that these references
                          // are gone when the factory is taken out.
                          stores.standardProcesses.clear();
                          return Take<&Stores::processes>(stores);
                        }},
       .follow = Follow{.place = 2,
                        .takingOver = "Reloading Profiles...",
                        .failure = "Reload Profiles failed!",
                        .hasChanged = [](Here l) { return l.GetProcFac()->HasOutsideChanges(); },
                        .takeOver = [](TLibrary& l) { return l.LoadProcesses(); },
                        .isVital = true,
                        .concernsOthers = true}},

      {.loading = "Loading Ink Limitations...",
       .load = Make<&Stores::inkLimits>,
       .unload = Unload{5, "Unloading Ink Limitations...", Take<&Stores::inkLimits>},
       .follow = Follow{.place = 9,
                        .takingOver = "Synchronizing Ink Limitations...",
                        .failure = "Synchronizing Ink Limitations failed!",
                        .hasChanged = [](Here l) { return l.GetInkLimitFac()->HasChanged(); },
                        .takeOver = [](TLibrary& l) { return l.GetInkLimitFac()->Synchronize(), 0; },
                        .isVital = false,
                        .concernsOthers = false}},

      {.loading = "Loading Black Generation Veltra Preset ...",
       .load =
           [](TLibrary& l) {
             // Make puts the empty store in its place, where the getter on the next line finds it.
             // It returns 0 in any case, so nothing is lost by ignoring that.
             Make<&Stores::blackGenerationPresets>(l);
             l.GetBlackGenerationPresetFac()->LoadPresets();
             return 0;
           },
       .unload =
           Unload{10, "Unloading black generation veltra presets...", Take<&Stores::blackGenerationPresets>},
       .follow =
           Follow{.place = 4,
                  .takingOver = "Reloading black generation veltra presets...",
                  .failure = "Reload black generation veltra presets failed!",
                  .hasChanged = [](Here l) { return l.GetBlackGenerationPresetFac()->HasChanged(); },
                  .takeOver = [](TLibrary& l) { return l.GetBlackGenerationPresetFac()->LoadPresets(), 0; },
                  .isVital = true,
                  .concernsOthers = true}},

      {.loading = "Loading Device Links...",
       .load =
           [](TLibrary& l) {
             const auto links = std::make_shared<TProcLinkFac>();
             links->SetLibrary(l.GetSharedPtr());
             // Put comes before loading, so that GetProcLinkFac already finds this store while its
             // links are being read.
             l.Put(&Stores::links, links);
             // Unlike the presets above, the links decide with their result whether the library
             // opens: anything but 0 stops Load at this row.
             return links->LoadProcLinks();
           },
       .unload = Unload{3, "Unloading Device Links...", Take<&Stores::links>},
       .follow = Follow{.place = 5,  // links may have waited for their processes
                        .takingOver = "Reloading Device Links...",
                        .failure = "Reload Device Links failed!",
                        .hasChanged = [](Here l) { return l.GetProcLinkFac()->HasChangedCacheFiles(); },
                        .takeOver = [](TLibrary& l) { return l.GetProcLinkFac()->LoadProcLinks(); },
                        .isVital = true,
                        .concernsOthers = true}},

      {.loading = "Loading Black Generation Presets...",
       .load =
           [](TLibrary& l) {
             // This store is built from a reference to the library and not from a shared pointer,
             // so Make does not fit.
             return l.Put(&Stores::blackGeneration, std::make_shared<TProcLinkGCRParFac>(l));
           },
       .unload = Unload{4, "Unloading Black Generation Presets...", Take<&Stores::blackGeneration>},
       .follow = Follow{.place = 7,
                        .takingOver = "Reloading Black generation presets...",
                        .failure = "Reload Black generation presets failed!",
                        .hasChanged = [](Here l) { return l.GetGCRParFac()->HasChangedCacheFiles(); },
                        .takeOver =
                            [](TLibrary& l) {
                              // Asked again for the same reason as with the illuminants: a change
                              // elsewhere brings the call here too, and then the presets need no
                              // second reading.
                              if (l.GetGCRParFac()->HasChangedCacheFiles()) l.GetGCRParFac()->Load();
                              return 0;
                            },
                        .isVital = true,
                        .concernsOthers = true}},

      {.loading = "Loading Device Link refinements...",
       .load = Make<&Stores::linkRefinements>,
       .unload = Unload{2, "Unloading Device Link refinements...", Take<&Stores::linkRefinements>},
       .follow = {}},  // it reads their files whenever somebody asks

      {.loading = "Loading Color Strategies...",
       .load = Make<&Stores::strategies>,
       .unload = Unload{1, "Unloading Color Strategies...", Take<&Stores::strategies>},
       .follow = Follow{.place = 6,
                        .takingOver = "Synchronizing Color Strategies...",
                        .failure = "Synchronize Color Strategies failed!",
                        .hasChanged = [](Here l) { return l.GetColTransfFac()->HasChanged(); },
                        .takeOver = [](TLibrary& l) { return l.GetColTransfFac()->Synchronize(), 0; },
                        .isVital = true,
                        .concernsOthers = true}},
  };
  return kKinds;
}
