/*
 * Gives access to libarchive through function pointers that are looked up while the program runs.
 * Constructing an ArchiveLibrary names the library to its base and then fills each member by a
 * lookup; Archives does this on the first call and shares the one object. A program that never
 * calls Archives never constructs it.
 */
#pragma once

#include <archive.h>
#include <archive_entry.h>

#include "platform/files/late_library.h"

// The functions of libarchive that are in use, by their names without "archive_". It brings ten libraries
// along, which took longer to load than this one; most programs never open an archive.
struct ArchiveLibrary : LateLibrary {
  // The base is constructed before the members, which is why their initializers can already call
  // Find. The 13 belongs to the library's binary interface, which the declarations in archive.h
  // have to fit.
  ArchiveLibrary() : LateLibrary("libarchive.so.13") {}

  // decltype takes only the type from the header and does not refer to the function itself, so the
  // program need not be linked with libarchive. The string must name the same function, as the
  // compiler does not compare the two.
  decltype(&archive_entry_free) entry_free = Find("archive_entry_free");
  decltype(&archive_entry_new) entry_new = Find("archive_entry_new");
  decltype(&archive_entry_pathname) entry_pathname = Find("archive_entry_pathname");
  decltype(&archive_entry_set_filetype) entry_set_filetype = Find("archive_entry_set_filetype");
  decltype(&archive_entry_set_pathname) entry_set_pathname = Find("archive_entry_set_pathname");
  decltype(&archive_entry_set_perm) entry_set_perm = Find("archive_entry_set_perm");
  decltype(&archive_entry_set_size) entry_set_size = Find("archive_entry_set_size");
  decltype(&archive_entry_set_uname) entry_set_uname = Find("archive_entry_set_uname");
  decltype(&archive_entry_size) entry_size = Find("archive_entry_size");
  decltype(&archive_entry_uname) entry_uname = Find("archive_entry_uname");
  decltype(&archive_filter_bytes) filter_bytes = Find("archive_filter_bytes");
  decltype(&archive_free) free = Find("archive_free");
  decltype(&archive_read_data_block) read_data_block = Find("archive_read_data_block");
  decltype(&archive_read_new) read_new = Find("archive_read_new");
  decltype(&archive_read_next_header) read_next_header = Find("archive_read_next_header");
  decltype(&archive_read_open_filename) read_open_filename = Find("archive_read_open_filename");
  decltype(&archive_read_support_filter_zstd) read_support_filter_zstd =
      Find("archive_read_support_filter_zstd");
  decltype(&archive_read_support_format_tar) read_support_format_tar =
      Find("archive_read_support_format_tar");
  decltype(&archive_write_add_filter_zstd) write_add_filter_zstd = Find("archive_write_add_filter_zstd");
  decltype(&archive_write_close) write_close = Find("archive_write_close");
  decltype(&archive_write_data) write_data = Find("archive_write_data");
  decltype(&archive_write_header) write_header = Find("archive_write_header");
  decltype(&archive_write_new) write_new = Find("archive_write_new");
  decltype(&archive_write_open) write_open = Find("archive_write_open");
  decltype(&archive_write_set_bytes_in_last_block) write_set_bytes_in_last_block =
      Find("archive_write_set_bytes_in_last_block");
  decltype(&archive_write_set_format_gnutar) write_set_format_gnutar =
      Find("archive_write_set_format_gnutar");
};

inline const ArchiveLibrary& Archives() {
  // As the function is inline, all source files share this one object. It is never deleted, so it
  // outlasts other static objects at exit.
  static const ArchiveLibrary& archives = *new ArchiveLibrary;
  return archives;
}
