#pragma once

#include <vector>

// A photograph made of formulas: eggs with the colours of skin and ripe fruit on a grey cloth with deep
// shadows, before trees and sky, all with texture and a little noise. Lab relative to white paper, three
// values for each pixel, row after row; the same on every run.
std::vector<double> Photograph(int width, int height);
