/*
 * Reads measured colours by index through a handle that stays open between calls, and finds the
 * ink amounts and grid steps of a patch from the header.
 */
#include "tqor/measurement_file.h"

#include <algorithm>

#include "api/exported.h"
#include "colourdb/measurement_chart.h"
#include "colourdb/measurement_file.h"

int sfm_read_from_raw_data_file(std::shared_ptr<fdbtyp>& file, const char* path, SFM_PROC_ID& header,
                                int index, double* xyz) {
  return Guarded(-1, [&] {
    // The path counts only while no file is open.
    if (file && !file->GoTo(index)) return -1;
    if (!file) file = fdbtyp::Open(std::string(View(path)), header);
    if (!file) return -1;
    const fdbtyp::Colour colour = file->ReadNext(index, ColorOut(xyz, 3));
    // Without the handle the next call opens the file anew. The result is 0 for a colour read, 100
    // for none and -1 for failure.
    if (colour == fdbtyp::Colour::damaged) file.reset();
    return colour == fdbtyp::Colour::read ? 0 : colour == fdbtyp::Colour::none ? 100 : -1;
  });
}

int sfm_det_dev_coord(int index, const SFM_PROC_ID& header, double* amounts, int* steps) {
  const auto patch = FindPatch(header, index);
  if (!patch) return -1;
  std::copy_n(patch->amounts.begin(), patch->inks, amounts);
  std::copy_n(patch->steps.begin(), patch->inksOfGrid, steps);
  return 0;
}

int sfm_close_file(std::shared_ptr<fdbtyp>& file) {
  file.reset();
  return 0;
}
