#pragma once

#include <memory>
#include <vector>

#include "cgats/new_table.h"
#include "tqor/inkset.h"

// The samples of one table after the other. The tables have the same number of inks; Lab, XYZ and spectra
// stay when all have them, spectra of the same wavelengths. An unknown ink set means that of the first table.
// Spectra alone, of different wavelengths, cannot be merged.
NewTable MergeTables(const std::vector<std::shared_ptr<TCgats>>& tables, TQor::InkSet inkSet);
