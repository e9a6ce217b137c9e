#pragma once

// Eight triangles seen from a point, which lies at the origin; for vector units.
struct TriangleGroup {
  static constexpr int kSize = 8;

  alignas(32) float corners[3][3][kSize];  // by corner and axis
  alignas(32) float squares[kSize];        // of the distances found

  void FindDistances();

  // To what the plane normal * x + height = 0 cuts out of the triangles; infinite where it misses.
  void FindDistancesOnPlane(const float (&normal)[3], float height);
};
