#pragma once

// Marks what hosts may call; everything else stays inside the shared library.
#define TQOR_EXPORT __attribute__((visibility("default")))
