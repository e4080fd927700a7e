// Starting and stopping the library's threads. Under the instance lock, which is given back while waiting.
#pragma once

#include "GwContext.h"

DUZ_RESULT DuzGwLibCreateThread(DuzGwLibContext* in_pContext, DuzGwThreadId in_Thread,
                                DUZ_THREAD_ENTRY in_pFctEntry, const char* in_pszName);
void DuzGwLibDestroyThread(DuzGwLibContext* in_pContext, DuzGwThreadId in_Thread);
