// Messages of the host libraries to each other and to adapters, which applications never see.
#pragma once

#include "hostlib/DuzMsgHeader.h"

#include <span>
#include <type_traits>

enum _DUZ_GW_MSG_ID : std::uint32_t {
    DUZ_MSG_ID_GW_OP_HOST_ACK = 0x020D0012,
    DUZ_MSG_ID_GW_OP_UNNUMBERED = 0x020D0015, // sent without a number when its word at byte 104 isn't 0
    DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR = 0x020D0100,
    DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE = 0x020D0101,
    DUZ_MSG_ID_GW_OP_HOST_FILTER_DESTROY = 0x020D0102,
    DUZ_MSG_ID_GW_OP_HOST_ECHO_VALUE = 0x020D0103,
    DUZ_MSG_ID_GW_OP_HOST_FLOW_CONTROL_LEVEL = 0x020D0104,
    DUZ_MSG_ID_GW_OP_HOST_CONNECTED_LIST = 0x020D0105,
    DUZ_MSG_ID_GW_OP_ADAPTER_MSG_DELAY = 0x020D0106,
    DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE = 0x020D0107,
};

constexpr std::uint32_t DUZ_GW_MSG_GROUP = 0x020D;
// The first bytes of every payload belong to the library; a message's own words come after them.
constexpr std::uint32_t DUZ_PAYLOAD_LINK_SIZE = 8;

// A message with nothing but zeros after the header, or null without memory. in_un32BodySize: the payload
// without its first 8 bytes.
DUZ_MSG_HANDLE DuzLibraryMsgCreate(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32MsgId,
                                   std::uint32_t in_un32MsgType, DUZ_ADAPTER_HANDLE in_hPeer,
                                   std::uint32_t in_un32BodySize);

// The body of a message whose size is known to hold it.
template <typename Body> Body& DuzLibraryMsgBody(_DUZ_MSG_HEADER& io_Msg)
{
    static_assert(std::is_trivially_copyable_v<Body>);
    return *reinterpret_cast<Body*>(reinterpret_cast<std::uint8_t*>(&io_Msg) + DUZ_MSG_HEADER_SIZE +
                                    DUZ_PAYLOAD_LINK_SIZE);
}
