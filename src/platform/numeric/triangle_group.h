#pragma once

// Triangles seen from a point, which lies at the origin; for vector units.
struct TriangleGroup {
  static constexpr int kSize = 16;

  alignas(64) float corners[3][3][kSize];  // by corner and axis
  alignas(64) float squares[kSize];        // of the distances found

  void FindDistances();

  // To what the plane normal * x + height = 0 cuts out of the triangles; infinite where it misses.
  void FindDistancesOnPlane(const float (&normal)[3], float height);
};
