#pragma once

#include <string>

// The address of an empty place for a repository in the database that with_postgresql started.
std::string NewPostgresqlStore();
