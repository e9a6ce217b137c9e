#pragma once

#include <archive.h>
#include <archive_entry.h>

#include <string>

// The functions of libarchive that are in use, by their names without "archive_". It brings ten libraries
// along, which took longer to load than this one; most programs never open an archive.
struct ArchiveLibrary {
  std::string failure{};  // why it can't be used; then there are no functions

  decltype(&archive_entry_free) entry_free{};
  decltype(&archive_entry_new) entry_new{};
  decltype(&archive_entry_pathname) entry_pathname{};
  decltype(&archive_entry_set_filetype) entry_set_filetype{};
  decltype(&archive_entry_set_pathname) entry_set_pathname{};
  decltype(&archive_entry_set_perm) entry_set_perm{};
  decltype(&archive_entry_set_size) entry_set_size{};
  decltype(&archive_entry_set_uname) entry_set_uname{};
  decltype(&archive_entry_size) entry_size{};
  decltype(&archive_entry_uname) entry_uname{};
  decltype(&archive_filter_bytes) filter_bytes{};
  decltype(&archive_free) free{};
  decltype(&archive_read_data_block) read_data_block{};
  decltype(&archive_read_new) read_new{};
  decltype(&archive_read_next_header) read_next_header{};
  decltype(&archive_read_open_filename) read_open_filename{};
  decltype(&archive_read_support_filter_zstd) read_support_filter_zstd{};
  decltype(&archive_read_support_format_tar) read_support_format_tar{};
  decltype(&archive_write_add_filter_zstd) write_add_filter_zstd{};
  decltype(&archive_write_close) write_close{};
  decltype(&archive_write_data) write_data{};
  decltype(&archive_write_header) write_header{};
  decltype(&archive_write_new) write_new{};
  decltype(&archive_write_open) write_open{};
  decltype(&archive_write_set_bytes_in_last_block) write_set_bytes_in_last_block{};
  decltype(&archive_write_set_format_gnutar) write_set_format_gnutar{};
};
const ArchiveLibrary& Archives();
