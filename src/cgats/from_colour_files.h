#pragma once

#include "cgats/new_table.h"

class TLibrary;

// Amounts of ink from the exchange files of colour books: the colours that are known by them, with their
// names. Those in processes that the library lacks are left out. 101 percent in a CSV file stand for amounts
// that were not given, and come as such into the table.
NewTable ReadAmountsFromCio(const TLibrary& library, const fs::path& file);
NewTable ReadAmountsFromCsv(const fs::path& file);
