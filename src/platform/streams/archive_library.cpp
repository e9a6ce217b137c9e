/*
 * Looks up the libarchive functions by name at run time and hands them out as one table of
 * function pointers. Load fills the table and notes the failure state of the library; Archives
 * runs it on the first call and gives the same table from then on.
 */
#include "platform/streams/archive_library.h"

#include "platform/files/late_library.h"

namespace {

ArchiveLibrary Load() {
  ArchiveLibrary archives;
  LateLibrary library("libarchive.so.13");
  // The name is a plain string, so the compiler cannot tell whether it belongs to the member
  // beside it. Keep both in step when adding a function.
  library.Find("archive_entry_free", archives.entry_free);
  library.Find("archive_entry_new", archives.entry_new);
  library.Find("archive_entry_pathname", archives.entry_pathname);
  library.Find("archive_entry_set_filetype", archives.entry_set_filetype);
  library.Find("archive_entry_set_pathname", archives.entry_set_pathname);
  library.Find("archive_entry_set_perm", archives.entry_set_perm);
  library.Find("archive_entry_set_size", archives.entry_set_size);
  library.Find("archive_entry_set_uname", archives.entry_set_uname);
  library.Find("archive_entry_size", archives.entry_size);
  library.Find("archive_entry_uname", archives.entry_uname);
  library.Find("archive_filter_bytes", archives.filter_bytes);
  library.Find("archive_free", archives.free);
  library.Find("archive_read_data_block", archives.read_data_block);
  library.Find("archive_read_new", archives.read_new);
  library.Find("archive_read_next_header", archives.read_next_header);
  library.Find("archive_read_open_filename", archives.read_open_filename);
  library.Find("archive_read_support_filter_zstd", archives.read_support_filter_zstd);
  library.Find("archive_read_support_format_tar", archives.read_support_format_tar);
  library.Find("archive_write_add_filter_zstd", archives.write_add_filter_zstd);
  library.Find("archive_write_close", archives.write_close);
  library.Find("archive_write_data", archives.write_data);
  library.Find("archive_write_header", archives.write_header);
  library.Find("archive_write_new", archives.write_new);
  library.Find("archive_write_open", archives.write_open);
  library.Find("archive_write_set_bytes_in_last_block", archives.write_set_bytes_in_last_block);
  library.Find("archive_write_set_format_gnutar", archives.write_set_format_gnutar);
  // Asked after the last lookup, so that it can cover all of them.
  archives.failure = library.GetFailure();
  return archives;
}

}  // namespace

const ArchiveLibrary& Archives() {
  // The static is set up once, even when threads call at the same time. The table is never
  // deleted, so destructors that run at program exit can still use it.
  static const ArchiveLibrary& archives = *new ArchiveLibrary(Load());
  return archives;
}
