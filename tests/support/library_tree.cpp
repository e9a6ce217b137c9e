/*
 * Gives every caller one path, set when the tests are built.
 */
#include "support/library_tree.h"

const fs::path& EmptyLibrary() {
  static const fs::path library = TQOR_EMPTY_LIBRARY;
  return library;
}
