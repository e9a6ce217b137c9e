#pragma once

#include <Eigen/Core>

// From XYZ to what the cones of an eye see, by Bradford. A filter over a colour takes a share from each of
// them.
inline const Eigen::Matrix3d kToCones{
    {0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}};
