#pragma once

#include <Eigen/Core>
#include <limits>

// Changes of many inks at once, each within its bounds.
namespace BoundedStep {

constexpr int kMostInks = 65;  // of a press, and one that stands for all that it prints too much
using Colour = Eigen::Vector3d;
// One value for each ink, on the stack.
using Amounts = Eigen::Array<double, Eigen::Dynamic, 1, 0, kMostInks, 1>;
// How the colour changes with each ink.
using Slopes = Eigen::Matrix<double, 3, Eigen::Dynamic, 0, 3, kMostInks>;

struct Task {
  Slopes slopes;
  Colour rest;  // what the colour lacks
  // A change costs price * change + bend * change² / 2; the bends are above 0.
  Amounts prices, bends;
  Amounts low, high;
  // The changes, each times its size, are no more than the room together.
  Amounts sizes{};
  double room = std::numeric_limits<double>::infinity();
};

// The changes for which half the square of what remains and their own costs are least. They depend steadily
// on all that is given. Where even those that take least room have too little, these.
Amounts Find(const Task& task);
// What a bit more of L, a and b is worth then, and one of room. Who begins with those of a similar task comes
// to the same changes sooner.
using Prices = Eigen::Vector4d;
Amounts Find(const Task& task, Prices& prices);

}  // namespace BoundedStep
