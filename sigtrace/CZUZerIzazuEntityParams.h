// One signalling entity that can be traced: a link, a D-channel, a trunk, an IP capture, or only a name that
// the adapters shall know. The configuration, the stacks found on the adapters and the trace groups each keep
// copies of their own.
#pragma once

#include "classes/common/CKPCAFString.h"

#include <cstdint>
#include <vector>

constexpr std::uint32_t ZUZERIZAZU_MAX_ADAPTERS = 32;
constexpr std::uint32_t ZUZERIZAZU_MAX_GROUPS = 64;
constexpr std::uint32_t ZUZERIZAZU_MAX_ENTITIES_PER_ADAPTER = 128;

enum _ZUZERIZAZU_ENTITY_TYPE : std::uint32_t {
    ZUZERIZAZU_ENTITY_TYPE_NONE = 0,
    ZUZERIZAZU_ENTITY_TYPE_SYSMGR = 1, // known by its name; an adapter tells the rest
    ZUZERIZAZU_ENTITY_TYPE_SS7 = 2,
    ZUZERIZAZU_ENTITY_TYPE_ISDN = 3,
    ZUZERIZAZU_ENTITY_TYPE_SIP = 4, // any traffic of the IP transport layer
    ZUZERIZAZU_ENTITY_TYPE_CASR2 = 5,
    ZUZERIZAZU_ENTITY_TYPE_H248 = 6,
    ZUZERIZAZU_ENTITY_TYPE_LAPD = 7,
};

struct CZUZerIzazuEntityParams {
    _ZUZERIZAZU_ENTITY_TYPE mun32Type = ZUZERIZAZU_ENTITY_TYPE_NONE;
    CKPCAFString mstrAdapterName;
    CKPCAFString mstrGroupName;
    std::uint8_t mfCapFile = 0;  // the group that this entity creates writes pcap, not text
    std::uint8_t mfExtended = 0; // CAS R2 with call states
    CKPCAFString mstrEntityName; // unique within a group
    std::uint32_t mun32Trunk = 0;
    std::uint32_t mun32TimeslotMask = 0;
    std::uint8_t mun8TimeslotBitMask = 0xFF;
    CKPCAFString mstrEthPort; // for a stack found on an adapter: its description
    CKPCAFString mstrIpMask;
    std::uint32_t mun32Port = 0; // 0: all
    std::uint32_t mun32Transport = 0;
    std::uint64_t mun64EntityId = 0; // given when it joins a group
    std::uint32_t mun32RxPackets = 0;
    std::uint32_t mun32TxPackets = 0;
    std::uint32_t mun32OtherPackets = 0;

    // Of the entity in its group: the link number of the capture, given once so that it means the same link
    // in the whole file, and whether the adapter has been asked to trace it and has not refused.
    std::uint32_t mun32LinkNumber = 0;
    bool mfActive = false;
};

// What the configuration file names, in its order.
struct CZUZerIzazuParams {
    std::vector<CZUZerIzazuEntityParams> mEntities;
};
