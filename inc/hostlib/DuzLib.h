// Opening and closing the host library, and the calls that concern the library as a whole.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "hostlib/DuzLibStats.h"

// The parameters are completed in place: names, build, version and host id.
DUZ_RESULT DUZOpenLib(_DUZ_LIB_PARAMS* io_pParams, DUZ_LIB_HANDLE* out_phLib);
// Threads that wait in a call of the library are woken and have left when this returns. Refused from
// inside one of the library's own callbacks.
DUZ_RESULT DUZCloseLibEx(DUZ_LIB_HANDLE* io_phLib);

// Looks for peers at once instead of at the next period.
DUZ_RESULT DUZPollAdapters(DUZ_LIB_HANDLE in_hLib);
// Returns when none of the library's locks is held for ever.
DUZ_RESULT DUZPollLibrary(DUZ_LIB_HANDLE in_hLib);
