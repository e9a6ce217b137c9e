#pragma once

#include "process/ink_finders.h"

struct TXYZ2DevSetup;

// What a separation is told of a process, which has to be ready to tell its colours and outlives the setup.
TXYZ2DevSetup MakeSeparationSetup(TProc& proc, const InkFinders::Condition& condition);
