#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "library/tqorobj.h"

class TProc;

// A list that carries processes as bytes, also to another library.
class TTagList : public TQorObj {
 public:
  using TQorObj::TQorObj;

  // Of any number of processes, and of one ICC profile alone.
  static std::unique_ptr<TTagList> New(std::shared_ptr<TLibrary> library);
  static std::unique_ptr<TTagList> NewICC(std::shared_ptr<TLibrary> library);
  // Of the bytes of either kind, or of one process; null for others, and when they are cut or damaged.
  static std::unique_ptr<TTagList> FromBinaryStream(const std::shared_ptr<TLibrary>& library,
                                                    std::string_view bytes);

  // 0, also for a process whose name the list has already. -1 for a kind that does not travel. A list for a
  // profile takes one, and no other process.
  virtual int AddProc(const std::shared_ptr<TProc>& proc) = 0;
  virtual int GetNrTags() const = 0;
  // Empty for an empty list.
  virtual std::string ToBinaryStream() = 0;
  // The process in the library of the list: one that is there already and prints the same, or a new one.
  virtual std::shared_ptr<TProc> MakeProc(int index) = 0;
  // Whether both are of the same kind, and have the same process there.
  virtual bool TagsAreEqual(const TTagList& other, int index, int otherIndex) const = 0;
  // The library goes on listing the process of a profile after the list is gone.
  virtual void SetKeepProcs() {}
};
