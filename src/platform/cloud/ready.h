#pragma once

#include <future>
#include <utility>

namespace Cloud {

// A future that already holds its value.
template <class T>
std::shared_future<T> Ready(T value) {
  std::promise<T> promise;
  promise.set_value(std::move(value));
  return promise.get_future().share();
}

}  // namespace Cloud
