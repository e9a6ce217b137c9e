#pragma once

#include "../../examples/photograph.h"  // which has to do without the folders of the tests
