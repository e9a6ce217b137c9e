#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"
#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "platform/text/fold.h"
#include "tqor/colour.h"

struct IlluminantData;

// The illuminants of a library, each under its name. Any thread may ask while another one adds. Whoever holds
// one goes on with it as it was: what replaces it is another object, and none ever goes.
class TIlluminantFactory {
 public:
  // Adds the ".ill" files of a folder, by file name. The first folder holds the library's own lights, whose
  // names nobody else can take. A missing folder is empty; of a file that is left out the error list tells.
  void AddDirectory(const fs::path& folder);

  // ---- taking over what other programs changed ----
  bool HasChanged() const;
  // D50 stays as it is: whatever is open counts on it. So do lights without a file.
  void Synchronize();

  // Letter case and a leading "CIE Illuminant " or "CIE " don't matter: "D50" finds "CIE Illuminant D50",
  // unless there is a light of exactly that name. Null when unknown.
  const TIlluminant* GetIlluminant(std::string_view name) const;
  // The same, with a message for an unknown one.
  const TIlluminant* FindIlluminant(std::string_view name) const;

  // As GetIlluminant, for presses that are known in one light alone: when its file is gone, they go on with
  // the last one.
  const TIlluminant* GetLastIlluminant(std::string_view name) const;

  // The nearest within 50 K, daylights before lamps; null without one. 0 K means D50.
  const TIlluminant* GetIlluminant(double kelvin) const;

  // In order of adding.
  std::vector<const TIlluminant*> GetListOfIlluminants() const;

  // Takes the place of another one of that name. Null when the light cannot serve as an illuminant: it is
  // dark, or lacks a part of the spectrum that every white has. Null also, with a message, for the name of
  // one of the library's own.
  const TIlluminant* AddIlluminant(const TSpectrum& power, std::string_view name);
  int SaveIlluminant(const TIlluminant& illuminant, const fs::path& file);  // 0 or -1

  // Files for the CIE illuminants D50, D55, D65, D75, A and F1 to F12; 0 or -1.
  static int WriteStandardIlluminants(const fs::path& folder);

 private:
  using Files = std::map<fs::path, std::optional<FileState>>;
  Files FindFiles() const;
  void Read(const fs::path& folder);
  void List(const TIlluminant* illuminant);

  mutable TQor::MutexOverForks mutex_;
  std::vector<const TIlluminant*> illuminants_;
  std::map<std::string, const TIlluminant*, LessCi> former_;  // of names that have gone
  std::vector<fs::path> folders_;
  std::set<std::string, LessCi> own_;    // names
  Files files_;                          // as they were read or written here
  std::set<const TIlluminant*> stored_;  // what they held then
};
