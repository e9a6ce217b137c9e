/*
 * Gives hosts plain functions around device links: they make or look up a link, convert pixels
 * with it, read what it is and store it. The work is done by TProcLink and its factory
 * TProcLinkFac; the code here checks arguments, turns raw pointers into views and spans, and picks
 * the answer for a failure. Bodies run inside the frames Exported, Do or WithLinks, so an empty
 * handle yields a substitute such as null or -1. Functions that start from an existing link reach
 * the factory through that link's own library. Texts go out as pointers into existing strings, so
 * their owner has to outlive the host's use of them.
 */
#include "tqor/devicelink.h"

#include <iostream>

#include "api/exported_store.h"
#include "devicelink/host_values.h"
#include "devicelink/link_report.h"
#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/tproc_link_fac.h"
#include "library/rendering_intents.h"
#include "platform/numeric/finite.h"

using LinkHandle = std::shared_ptr<TProcLink>;

namespace {

constexpr std::size_t kCurvePoints = 256;

LinkHandle NewLink(const LibraryHandle& library, const char* product, std::shared_ptr<TProc> source,
                   std::shared_ptr<TProc> destination, TQor::ProcLinkPar request) {
  // The request came in by value, so the normalised intent below is written to a copy and the
  // host's own request stays as it was.
  return WithLinks(library, LinkHandle(), [&](TProcLinkFac& links) -> LinkHandle {
    if (!GetNameOfIntent(request.intent)) {
      error_mess_fl("TQor_ProcLinkNew : Illegal rendering intent");
      return nullptr;
    }
    // A link needs some way to make black, so None is refused here before the factory is asked.
    if (request.blackMap == TQor::BlackGeneration::None) {
      error_mess_fl("TQor_ProcLinkNew : Illegal blackmapping parameter");
      return nullptr;
    }
    // Zero passes; just negative limits are refused.
    if (request.maxCoverage < 0) {
      error_mess_fl("TQor_ProcLinkNew : Illegal coverage limit");
      return nullptr;
    }
    // Comes after the test above, which has to see the intent as the host gave it. The factory
    // then gets the normalised one.
    request.intent = NormalizeRenderingIntent(request.intent);
    return links.MakeProcLink(View(product), std::move(source), std::move(destination), request);
  });
}

// What a function of the host answers. Colours that are no numbers are a failure.
int Judge(int answer, std::span<const double> colour) { return AllFinite(colour) ? answer : -1; }

// Runs a conversion. Without pixels there is nothing to do.
template <class Body>
int Convert(const LinkHandle& link, bool arePlacesGiven, int count, Body&& body) {
  // Missing places count as a missing link, but just when there are pixels. With a valid link and
  // null places, a count of 0 gives 0 and a count of 5 gives -1. Without a link the answer is -1
  // whatever the count.
  return Exported(arePlacesGiven || count <= 0 ? link : nullptr, -1, [&](TProcLink& l) {
    // The cast is reached for positive counts alone; a negative one would turn into a huge size.
    return count > 0 ? std::forward<Body>(body)(l, static_cast<std::size_t>(count)) : 0;
  });
}

// The text is not copied: the pointer leads into the string itself. The callers' own handle is
// gone when they return, so the host has to hold the link for as long as it reads the text.
const char* Text(const std::shared_ptr<const TProcLink>& link, std::string TProcLinkPar::*text) {
  return Exported(link, static_cast<const char*>(nullptr),
                  [=](const TProcLink& l) { return (l.GetProcLinkPar().*text).c_str(); });
}

// Works like Text, but goes on through the process to its name. It follows the process pointer
// without a test, so the link must have that process set.
const char* NameOf(const std::shared_ptr<const TProcLink>& link, std::shared_ptr<TProc> TProcLinkPar::*proc) {
  return Exported(link, static_cast<const char*>(nullptr),
                  [=](const TProcLink& l) { return (l.GetProcLinkPar().*proc)->GetName().c_str(); });
}

}  // namespace

// ---- making and finding links ----

LinkHandle TQor_ProcLinkNew(LibraryHandle library, const char* product, std::shared_ptr<TProc> source,
                            std::shared_ptr<TProc> destination, const TQor::ProcLinkPar& request) {
  return NewLink(library, product, std::move(source), std::move(destination), request);
}

// The same process serves as source and destination, so the checks and the path are those of
// TQor_ProcLinkNew.
LinkHandle TQor_ProcLinkGCRNew(LibraryHandle library, const char* product, std::shared_ptr<TProc> proc,
                               const TQor::ProcLinkPar& request) {
  return NewLink(library, product, proc, proc, request);
}

// The four numbers are handed on in the order of LinkEncoding: no ink and solid of the input, then
// no ink and solid of the output. Swapping two of them would still compile, as all are int.
LinkHandle TQor_ProcLinkDBNew(LibraryHandle library, const char* product, const char* name, int inNoInk,
                              int inSolid, int outNoInk, int outSolid) {
  return WithLinks(library, LinkHandle(), [&](TProcLinkFac& links) {
    return links.MakeProcLink(View(product), View(name), LinkEncoding{inNoInk, inSolid, outNoInk, outSolid});
  });
}

// The substitute answer is false, so the value alone does not tell it from a false that
// SetDisableDBSearch answers.
bool TQor_ProcLinkFacDisableDBSearch(LibraryHandle library, bool disable) {
  return WithLinks(library, false, [&](TProcLinkFac& links) { return links.SetDisableDBSearch(disable); });
}

LinkHandle TQor_ProcLinkNewUserDefined(LinkHandle link, void* data, TQorLinkFunction function,
                                       TQor::BlackGeneration blackMap, const double* sourceCurves,
                                       const double* destinationCurves) {
  // A null function is treated as a missing link, so the body can call it without a further test.
  return Exported(function ? link : nullptr, LinkHandle(), [&](TProcLink& l) -> LinkHandle {
    if (blackMap == TQor::BlackGeneration::None) {
      error_mess_fl("TQor_ProcLinkNewUserDefined : Illegal blackmapping parameter");
      return nullptr;
    }
    const TProcLinkPar& par = l.GetProcLinkPar();
    // Null curves become an empty span. Otherwise the host must give 256 values for each ink of
    // the process: 1024 doubles for four inks.
    const auto curves = [](const double* values, const TProc& proc) {
      return std::span(values, values ? kCurvePoints * proc.GetNrInks() : 0);
    };
    // Function and data are captured by value, but what data points to is not copied. It must stay
    // valid for as long as the sample may be called.
    const auto sample = [=](std::span<const double> source, std::span<double> destination, double*) {
      double unused = 0;
      // The span is a view, so Judge sees the colours that the function has just written: an
      // answer of 0 with a NaN among them becomes -1. The host gets the address of a local for its
      // last argument, and what it writes there is dropped.
      return Judge(function(data, nullptr, source.data(), destination.data(), &unused), destination);
    };
    // The new link is made by the factory of the library that the given link belongs to, which is
    // why the host passes no library.
    return WithLinks(*l.GetLibrary(), LinkHandle(), [&](TProcLinkFac& links) {
      return links.MakeUserDefinedProcLink(l, blackMap, MakeHostSample(par, sample),
                                           {.source = curves(sourceCurves, *par.source),
                                            .destination = curves(destinationCurves, *par.destination)});
    });
  });
}

// Fixes the black generation to Separation and gives no curves, so both curve spans are empty. The
// last argument has no effect.
LinkHandle TQor_ProcLinkNewUserDefinedMC(LinkHandle link, void* data, TQorLinkFunction function, bool) {
  return TQor_ProcLinkNewUserDefined(std::move(link), data, function, TQor::BlackGeneration::Separation,
                                     nullptr, nullptr);
}

LinkHandle TQor_ProcLinkUnifiedNewUserDefined(
    LinkHandle link, std::function<int(const double* source, double* destination, double* unused)> function) {
  // The function is tested here, before the body moves it into the sample; after that move it must
  // not be used again.
  return Exported(function ? link : nullptr, LinkHandle(), [&](TProcLink& l) {
    // Unlike the sample above, this one goes to the factory without MakeHostSample, and it owns
    // its function, so no separate data pointer has to be kept alive.
    auto sample = [function = std::move(function)](std::span<const double> source,
                                                   std::span<double> destination, double*) {
      double unused = 0;
      return Judge(function(source.data(), destination.data(), &unused), destination);
    };
    return WithLinks(*l.GetLibrary(), LinkHandle(), [&](TProcLinkFac& links) {
      return links.MakeUnifiedUserDefinedProcLink(l, std::move(sample));
    });
  });
}

// ---- images ----

int TQor_ProcLinkConvert(LinkHandle link, const std::uint8_t* const* in, int inStep, std::uint8_t* const* out,
                         int outStep, int count) {
  return Convert(link, in && out, count, [&](TProcLink& l, std::size_t pixels) {
    const TProcLinkPar& par = l.GetProcLinkPar();
    // The lengths of the two pointer arrays come from the processes, not from the host. A link
    // from four inks to seven reads 4 pointers from in and 7 from out, so the host must supply
    // that many.
    return l.Convert({.in = {in, static_cast<std::size_t>(par.source->GetNrInks())},
                      .inStep = inStep,
                      .out = {out, static_cast<std::size_t>(par.destination->GetNrInks())},
                      .outStep = outStep,
                      .count = pixels});
  });
}

int TQor_ProcLinkConvertAligned(LinkHandle link, const std::uint8_t* in, int inStep, std::uint8_t* out,
                                int outStep, int count) {
  return Convert(link, in && out, count, [&](TProcLink& l, std::size_t pixels) {
    return l.ConvertAligned(in, inStep, out, outStep, pixels);
  });
}

int TQor_ProcLinkConvertLong(LinkHandle link, const std::uint32_t* in, int inStep, std::uint32_t* out,
                             int outStep, int count) {
  return Convert(link, in && out, count, [&](TProcLink& l, std::size_t pixels) {
    return l.ConvertLong(in, inStep, out, outStep, pixels);
  });
}

int TQor_ProcLinkMCConvertAsCMYK(LinkHandle link, const std::uint8_t* in, int inStep, std::uint8_t* out,
                                 int outStep, int count) {
  return Convert(link, in && out, count, [&](TProcLink& l, std::size_t pixels) {
    return l.MCConvertAsCMYK(in, inStep, out, outStep, pixels);
  });
}

int TQor_ProcLinkConvertAlignedDouble(LinkHandle link, const double* in, int inStep, double* out, int outStep,
                                      int count) {
  return Convert(link, in && out, count, [&](TProcLink& l, std::size_t colours) {
    return l.ConvertHostValues(in, inStep, out, outStep, colours);
  });
}

int TQor_ProcLinkMakeAcceleration(LinkHandle link, bool anew) {
  const auto tables = anew ? TProcLink::Tables::anew : TProcLink::Tables::storedOrNew;
  return Exported(link, -1, [&](TProcLink& l) { return l.MakeAcceleration(tables); });
}

int TQor_ProcLinkUnloadAcceleration(LinkHandle link) {
  return Do(link, [](TProcLink& l) { l.UnloadAcceleration(); });
}

// ---- what a link is ----

const char* TQor_ProcLinkGetName(std::shared_ptr<const TProcLink> link) {
  return Text(link, &TProcLinkPar::name);
}
const char* TQor_ProcLinkGetProd(std::shared_ptr<const TProcLink> link) {
  return Text(link, &TProcLinkPar::product);
}
const char* TQor_ProcLinkGetSrcName(std::shared_ptr<const TProcLink> link) {
  return NameOf(link, &TProcLinkPar::source);
}
const char* TQor_ProcLinkGetDstName(std::shared_ptr<const TProcLink> link) {
  return NameOf(link, &TProcLinkPar::destination);
}

// The flag is set first, so that an early return or an exception caught by the frame leaves it
// true; GetContentHash alone can clear it.
std::string TQor_ProcLinkGetContentHash(LinkHandle link, bool& failed) {
  failed = true;
  // Tested ahead of the frame to give a text of its own; Exported would answer an empty handle
  // with the stream error below.
  if (!link) return "device link not valid";
  return Exported(link, std::string("error writing data to stream"),
                  [&](TProcLink& l) { return l.GetContentHash(failed); });
}

// Reads three values from lab. The place for black is written just when there is an amount, and an
// amount of 0 is a valid answer, since the test asks whether the optional holds a value.
int TQor_ProcLinkGetK(LinkHandle link, const double* lab, double* black) {
  return Exported(lab && black ? link : nullptr, -1, [&](TProcLink& l) {
    const auto pipeline = l.GetPipeline();
    const auto amount = pipeline ? pipeline->GetK(ColorIn(lab, 3)) : std::nullopt;
    if (amount) *black = *amount;
    return amount ? 0 : -1;
  });
}

int TQor_ProcLinkAddPrivateTag(LinkHandle link, const char* name, const char* value) {
  return Exported(link, -1, [&](TProcLink& l) { return l.AddPrivateTag(View(name), View(value)); });
}

// Answers the length without the closing zero, so 0 means an empty text and -1 a tag that was not
// found. In the latter case the host's pointer is left as it was.
int TQor_ProcLinkGetPrivateTag(LinkHandle link, const char* name, const char** value) {
  return Exported(value ? link : nullptr, -1, [&](TProcLink& l) {
    const std::string* const text = l.GetPrivateTag(View(name));
    if (!text) return -1;
    *value = text->c_str();
    return static_cast<int>(text->size());
  });
}

// ---- storing ----

int TQor_ProcLinkSetName(LinkHandle link, const char* name) {
  return Do(link, [&](TProcLink& l) { l.SetName(View(name)); });
}

// The second argument is ignored. The handle itself is passed on, not the object behind it.
int TQor_ProcLinkSaveInDB(LinkHandle link, int) {
  return Exported(link, -1, [&](TProcLink& l) {
    return WithLinks(*l.GetLibrary(), -1, [&](TProcLinkFac& links) { return links.SaveLinkOfHost(link); });
  });
}

int TQor_ProcLinkDBNewProduct(LibraryHandle library, const char* product) {
  return WithLinks(library, -1, [&](TProcLinkFac& links) {
    return links.NewProduct(View(product), TLibrary::Areas::both);
  });
}

// The answer and the substitute are both 0, so the return value says nothing about whether links
// were written.
int TQor_DumpProcLinks(LibraryHandle library) {
  return WithLinks(library, 0, [](TProcLinkFac& links) {
    links.DumpProcLinks(std::cout);
    return 0;
  });
}

int TQor_PLSnoop(LibraryHandle library, const char* product, const char* name) {
  return Exported(library, -1, [&](TLibrary& tree) { return DumpLink(tree, View(product), View(name)); });
}
