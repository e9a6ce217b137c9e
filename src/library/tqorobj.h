#pragma once

#include <memory>
#include <utility>

class TLibrary;

// The base of objects that a store of the library hands out, and of such stores.
class TObj {
 public:
  virtual ~TObj() = default;
};

class TObjFac {
 public:
  virtual ~TObjFac() = default;
  virtual int Clear() = 0;
};

// A resource of a library, which it keeps alive.
class TQorObj : public TObj {
 public:
  explicit TQorObj(std::shared_ptr<TLibrary> library) : library_(std::move(library)) {}

  const std::shared_ptr<TLibrary>& GetLibrary() const { return library_; }

 private:
  std::shared_ptr<TLibrary> library_;
};

// A store of such resources that is made before it belongs to a library.
class TQorObjFac : public TObjFac {
 public:
  virtual int SetLibrary(std::shared_ptr<TLibrary> library) {
    library_ = std::move(library);
    return 0;
  }
  const std::shared_ptr<TLibrary>& GetLibrary() const { return library_; }

 private:
  std::shared_ptr<TLibrary> library_;
};
