// The result codes that every library, the framework and the tool return and test.
//
// A code is a failure bit (31), a warning bit (30), the 14-bit class of the module that defines it and
// 16 bits of its own. The lists below are the only place where a code, its name and its text are
// written: the constants are made from them here, the texts from them in the host library.
#pragma once

#include <cstdint>

using DUZ_RESULT = std::uint32_t;

constexpr std::uint32_t DUZ_CLASS_COMMON = 512;
constexpr std::uint32_t DUZ_CLASS_API = 513;

// X(code, name, text): the codes that every class shares. Code 0 is the only success.
#define DUZ_COMMON_RESULTS(X)                                                                                \
    X(0, OK, "Success")                                                                                      \
    X(1, FAIL, "Fail")                                                                                       \
    X(2, FATAL_ERROR, "Fatal error")                                                                         \
    X(3, TIMEOUT, "Delay expired")                                                                           \
    X(4, MISMATCH, "MisMatch")                                                                               \
    X(5, ACCESS_DENIED, "Access denied")                                                                     \
    X(6, OUT_OF_RANGE, "Out of range")                                                                       \
    X(7, OUT_OF_MEMORY, "Out of memory")                                                                     \
    X(8, OUT_OF_RESOURCE, "Out of resource")                                                                 \
    X(9, NULL_PARAM, "Null parameter was given as argument")                                                 \
    X(10, INVALID_PARAM, "Invalid param was given as argument")                                              \
    X(11, INVALID_CONTEXT, "Invalid context was given as argument")                                          \
    X(12, INVALID_HANDLE, "Invalid handle was given as argument")                                            \
    X(13, INVALID_DEVICE, "Invalid device was given as argument")                                            \
    X(14, INVALID_CONFIG, "Invalid config")                                                                  \
    X(15, INVALID_STATE, "Invalid state")                                                                    \
    X(16, INVALID_MESSAGE, "Invalid message")                                                                \
    X(17, INVALID_OPERATION, "Invalid operation")                                                            \
    X(18, NOT_ENOUGH_MEMORY, "Not enough memory")                                                            \
    X(19, NOT_SUPPORTED, "Not supported")                                                                    \
    X(20, NOT_INITIALIZED, "Not initialized")                                                                \
    X(21, NOT_FOUND, "Not found")                                                                            \
    X(22, NOT_READY, "Not ready")                                                                            \
    X(23, NOT_ACCESSIBLE, "Not accessible")                                                                  \
    X(24, NOT_RESPONDING, "Not responding")                                                                  \
    X(25, NOT_IMPLEMENTED, "Not implemented")                                                                \
    X(26, BUFFER_TOO_SMALL, "Input buffer is too small")                                                     \
    X(32, UNSUPPORTED_VERSION, "unsupported verion")                                                         \
    X(34, OPERATION_INCOMPLETE, "Operation incomplete ")

// X(value, name, text): the host library's own codes. INCOMPLETE is a success with a warning,
// FILTER_FREED_W_MSG_IN_Q a plain success that tells more.
#define DUZ_API_RESULTS(X)                                                                                   \
    X(0x82010200, FAILED_DISCOVERY_PROCESS, "Failed to discover the DUZ gateway")                            \
    X(0x82010201, GATEWAY_NOT_FOUND, "Gateway server was not found")                                         \
    X(0x82010202, NS_NOT_FOUND, "Name server was not found")                                                 \
    X(0x42010203, INCOMPLETE, "List retrieved is incomplete because array is too small")                     \
    X(0x82010204, MSGTYPE_NOT_INITIALIZED, "Header's MsgType field is not initialized")                      \
    X(0x82010205, MSGID_NOT_INITIALIZED, "Header's MsgId field is not initialized")                          \
    X(0x82010206, INVALID_LIB_HANDLE, "Invalid library handle was given as argument")                        \
    X(0x82010207, INVALID_MSG_HANDLE, "Invalid message handle was given as argument")                        \
    X(0x82010208, INVALID_FIL_HANDLE, "Invalid filter handle was given as argument")                         \
    X(0x82010209, INVALID_ADA_HANDLE, "Invalid adapter handle was given as argument")                        \
    X(0x8201020A, ADA_NOT_READY, "Adapter not ready")                                                        \
    X(0x8201020B, MSGSZ_NOT_SUPPORTED, "Message size not supported")                                         \
    X(0x8201020C, RXFIFO_OVERFLOW, "Reception Fifo overflow occured")                                        \
    X(0x8201020D, INVALID_TRANSPORT_TYPE, "Invalid Transport type was given as parameter")                   \
    X(0x8201020E, MSGSZ_INVALID, "Message size is invalid")                                                  \
    X(0x8201020F, MSG_ENDMAGIC_INVALID, "Message \"EndMagic\" protection was overwritten by client")         \
    X(0x82010210, FILTER_AWAKENED, "Thread blocked on a filter was awakened")                                \
    X(0x02010211, FILTER_FREED_W_MSG_IN_Q, "Filter was freed with messages waiting on its queue")            \
    X(0x82010212, CORRUPTED_LIB, "Library context is corrupted")                                             \
    X(0x82010213, CORRUPTED_FILTER, "Filter context is corrupted")                                           \
    X(0x82010214, CORRUPTED_MSG, "Message context is corrupted")                                             \
    X(0x82010215, INVALID_DELTA_TIME, "Invalid delta time")                                                  \
    X(0x82010216, INVALID_RX_THREAD_PRIO, "Invalid rx thread priotrity parameter")                           \
    X(0x82010217, INVALID_SEND_FIFO_SIZE, "Invalid 'send fifo size' (un32SendFifoSize) parameter")           \
    X(0x82010218, TXMSG_DROPPED, "Tx message dropped")                                                       \
    X(0x8201021A, INVALID_RECV_FIFO_SIZE, "Invalid 'receive fifo size' (un32ReceiveFifoSize) parameter")     \
    X(0x8201021B, ILLEGAL_BROADCAST_MSG_TYPE, "Illegal message type for broadcast (only events supported)")  \
    X(0x8201021C, INVALID_NB_PREALLOC_BUF_POOLS,                                                             \
      "Too many pre-allocated buffer pools (un32NbPreAllocBufferPools > DUZ_API_MAX_PREALLOC_BUF_POOLS)")

constexpr DUZ_RESULT DuzMakeResult(std::uint32_t un32Class, std::uint32_t un32Code)
{
    return (un32Code == 0 ? 0u : 0x80000000u) | (un32Class << 16) | un32Code;
}

#define DUZ_DEFINE_COMMON(code, name, text)                                                                  \
    constexpr DUZ_RESULT DUZ_RESULT_##name = DuzMakeResult(DUZ_CLASS_COMMON, code);                          \
    constexpr DUZ_RESULT DUZ_RESULT_API_##name = DuzMakeResult(DUZ_CLASS_API, code);
#define DUZ_DEFINE_API(value, name, text) constexpr DUZ_RESULT DUZ_RESULT_API_##name = value;
DUZ_COMMON_RESULTS(DUZ_DEFINE_COMMON)
DUZ_API_RESULTS(DUZ_DEFINE_API)
#undef DUZ_DEFINE_COMMON
#undef DUZ_DEFINE_API

// How a caller decides that a call failed: warnings and informative successes are successes.
constexpr bool DuzFailed(DUZ_RESULT result)
{
    return (result & 0x80000000u) != 0;
}
// For a step that must have succeeded without any reservation before the next one runs.
constexpr bool DuzFullyOk(DUZ_RESULT result)
{
    return result < 0x40000000u;
}

static_assert(DUZ_RESULT_OK == 0x02000000 && DUZ_RESULT_API_OK == 0x02010000);
static_assert(DUZ_RESULT_API_TIMEOUT == 0x82010003 && DUZ_RESULT_NOT_ENOUGH_MEMORY == 0x82000012);
