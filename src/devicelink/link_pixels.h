#pragma once

#include <boost/container/small_vector.hpp>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <stop_token>
#include <vector>

class KeptTables;

// Planes of bytes, one for each ink. Steps are the bytes between neighbouring pixels of a plane.
struct LinkPixels {
  std::span<const std::uint8_t* const> in;
  std::ptrdiff_t inStep;
  std::span<std::uint8_t* const> out;
  std::ptrdiff_t outStep;
  std::size_t count;
  // Where tables are made for pixels, that work ends with the job.
  const std::stop_token* end = nullptr;

  std::stop_token GetEnd() const { return end ? *end : std::stop_token(); }
};

// The planes of pixels that have all inks side by side.
template <class Byte>
std::vector<Byte*> PlanesOf(Byte* pixels, int inks) {
  std::vector<Byte*> planes(inks);
  for (int ink = 0; ink < inks; ++ink) planes[ink] = pixels + ink;
  return planes;
}

// A device link made ready for images. It only reads: any number of threads convert with it at once, and the
// same bytes come out however an image is cut. Planes may be converted in place.
class LinkConverter {
 public:
  virtual ~LinkConverter() = default;
  // Makes what only images need, once and for all threads. It comes before the first Convert, and never in
  // the body of a parallel loop. False when there is not enough room.
  virtual bool Prepare() const { return true; }
  // Calculates what a file holds and no image has needed yet. False when a colour fails.
  virtual bool Complete() const { return true; }
  // For tables that grow with the images: goes on with what is kept there, and leaves it there again when
  // Keep is called. Neither is for the body of a parallel loop.
  virtual void GoOnWith(const KeptTables&) const {}
  virtual void Keep() const {}
  // 0, or -1 when a colour fails or the job ends meanwhile.
  virtual int Convert(const LinkPixels& pixels) const = 0;
};

// Some of the pixels, with the planes that they need.
class PartOfPixels {
 public:
  PartOfPixels(const LinkPixels& all, std::size_t first, std::size_t end);
  PartOfPixels(const PartOfPixels&) = delete;

  const LinkPixels& Get() const { return pixels_; }

 private:
  // The heap would take longer than few pixels do. Only many planes need it.
  boost::container::small_vector<const std::uint8_t*, 32> in_;
  boost::container::small_vector<std::uint8_t*, 32> out_;
  LinkPixels pixels_;
};

// Pixels side by side, whatever their steps on a page, which may be converted in place. One thread uses it.
class ChunkOfPixels {
 public:
  // So many pixels at once, of so many planes. Behind its pixels every plane has room for a whole chunk.
  ChunkOfPixels(std::size_t inks, std::size_t printedInks, std::size_t size);

  // From planes without gaps to others without gaps. Any answer but 0 is a failure.
  using Convert = std::function<int(const LinkPixels& chunk)>;
  int ConvertAll(const LinkPixels& pixels, const Convert& convert);

 private:
  const std::size_t size_;
  std::vector<std::uint8_t> bytes_;
  std::vector<std::uint8_t*> inks_{}, printed_{};
};

// Whether pixels that come from a host can be read and written. Otherwise false, with a message: for an ink
// without a plane, and for steps between pixels that have all inks side by side and are smaller than these.
// Those belong to another picture, and the last pixel would reach beyond this one. Nobody wants the output
// that has no plane.
bool AreUsable(const LinkPixels& pixels);
bool HavePlanes(std::span<const std::uint8_t* const> inks);
bool HasRoomForInks(std::size_t inks, std::ptrdiff_t step, std::size_t count);

// Converts on all cores.
int ConvertPixels(const LinkConverter& converter, const LinkPixels& pixels);
