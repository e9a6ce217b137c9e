#pragma once

#include <memory>

class LinkConverter;
class LinkPipeline;
struct TProcLinkPar;

// Converts images from many inks by way of the colours that these show, which take few points, and of their
// black. Null where that doesn't tell all that the link prints.
std::shared_ptr<const LinkConverter> MakeImagesByColour(const TProcLinkPar& par,
                                                        std::shared_ptr<const LinkPipeline> pipeline);
