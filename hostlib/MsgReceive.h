// How a thread gets messages out of a filter.
#pragma once

#include "Filter.h"

// Sends, then waits until the filter has messages and takes up to *io_pun32NbMsg of them. Without the main
// lock.
DUZ_RESULT DuzMsgSendReceiveMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                     DUZ_MSG_HANDLE* io_ahMsgToSend, DuzFilterContext* in_pFilter,
                                     std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                     DUZ_MSG_HANDLE* out_ahMsg);
// Waits until the filter has messages and leaves them there. Without the main lock.
DUZ_RESULT DuzMsgWait(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, std::uint32_t in_un32TimeoutMs,
                      std::uint32_t* out_pun32NbMsg);
DUZ_RESULT DuzMsgFlush(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, std::uint32_t* out_pun32NbMsg);
