#pragma once

#include <span>
#include <string>
#include <string_view>

#include "platform/curves/tonecurve.h"
#include "platform/files/paths.h"

// Dot-gain curves for inks, processes and strategies: nominal percentage in, printed percentage out. Copying
// a curve copies it, letting go of it closes it.

// A ".dgc" file; its desired curve plays no part. Empty for a missing or damaged file, silently.
ToneCurve dgcif_load(const fs::path& file);

// Through what prints at every half percent. It takes the values to 1/40 percent, as streams hold them, so
// that a curve is the same when it was stored.
ToneCurve dgcif_new(std::span<const double, 201> printed);

// The block in which a stream holds a curve, and back: the printed value at every half percent, to 1/40
// percent, without blanks. An empty curve has an empty block. Reading skips blanks at both ends; a block that
// is not empty but gives an empty curve is damaged.
std::string dgcif_streamout_bin(const ToneCurve& curve);
ToneCurve dgcif_new2(std::string_view block);

// Fills both arrays, which have equal length n: nominal[i] = i * 100.0 / (n - 1), and the printed value of
// each. 0, or -1 for an empty curve.
int dgcif_get_perc_double(const ToneCurve& curve, std::span<double> nominal, std::span<double> printed);

// 0, or -1 for an empty curve or a value that is not a number; then *printed is untouched.
int dgcif_correct(const ToneCurve& curve, double value, double* printed);
