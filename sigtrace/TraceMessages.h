// What travels between the tool and an adapter: the requests that switch a trace on or off, the questions
// about the adapter's signalling stacks, their answers, and the notifications that carry the traced packets.
//
// Each struct is a payload from its first byte. Answers and notifications come from outside: read them
// through DuzPayload (below), which checks that the bytes are there. Trailing data (frames, lists) follows
// the struct. "Unread" bytes mean nothing to this tool.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/BigEndian.h"

#include <algorithm>
#include <cstddef>
#include <span>
#include <string_view>

// --- Identifiers -------------------------------------------------------------------------------------
constexpr std::uint32_t KPB_MSG_ID_TSI_CTR_OP_TRACE = 0x04020003;
constexpr std::uint32_t KPB_MSG_ID_TSI_CTR_NOTIF_SS7_TRACE = 0x04020005;
constexpr std::uint32_t KPB_MSG_ID_TSI_CTR_NOTIF_ISDN_TRACE = 0x04020008;
constexpr std::uint32_t KPB_MSG_ID_TUCL_OP_TRACE = 0x04390040;
constexpr std::uint32_t KPB_MSG_ID_TUCL_NOTIF_TRACE = 0x04390041;
constexpr std::uint32_t KPB_MSG_ID_SIGTRACE_OP_ALLOC = 0x04530001;
constexpr std::uint32_t KPB_MSG_ID_SIGTRACE_OP_FREE = 0x04530002;
constexpr std::uint32_t KPB_MSG_ID_SIGTRACE_NOTIF_CASR2_CAS_BITS = 0x04530010;
constexpr std::uint32_t KPB_MSG_ID_SIGTRACE_NOTIF_CASR2_TONE = 0x04530011;
constexpr std::uint32_t KPB_MSG_ID_SIGTRACE_NOTIF_EXTENDED_STATE = 0x04530012;
constexpr std::uint32_t ZUZERIZAZU_NOTIF_ADAPTER_READY = 0x0B080101;
constexpr std::uint32_t ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING = 0x0B080102;

// The part of a message that its sender filled in, checked against what came.
class DuzPayload {
  public:
    // in_un32Received: the bytes that came from the network, header included.
    DuzPayload(const _DUZ_MSG_HEADER* in_pMsg, std::uint32_t in_un32Received)
    {
        const std::uint32_t un32Start = in_pMsg->un32PayloadStart;
        if (un32Start < DUZ_MSG_HEADER_SIZE || un32Start > in_un32Received)
            return;
        const std::uint32_t un32Size = in_pMsg->un32PayloadLength;
        mBytes = {reinterpret_cast<const std::uint8_t*>(in_pMsg) + un32Start,
                  std::min(un32Size, in_un32Received - un32Start)};
    }

    std::size_t Size() const { return mBytes.size(); }
    // Null when the payload is shorter than the record.
    template <typename T> const T* As(std::size_t in_Offset = 0) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (in_Offset > mBytes.size() || mBytes.size() - in_Offset < sizeof(T))
            return nullptr;
        return reinterpret_cast<const T*>(mBytes.data() + in_Offset);
    }
    // Empty with a null pointer when the bytes aren't all there.
    std::span<const std::uint8_t> Bytes(std::size_t in_Offset, std::size_t in_Size) const
    {
        if (in_Offset > mBytes.size() || mBytes.size() - in_Offset < in_Size)
            return {};
        return mBytes.subspan(in_Offset, in_Size);
    }

  private:
    std::span<const std::uint8_t> mBytes;
};

// A text in a field of fixed size, which may lack its NUL.
template <std::size_t N> std::string_view DuzFieldText(const char (&in_Field)[N])
{
    return {in_Field, static_cast<std::size_t>(std::find(in_Field, in_Field + N, '\0') - in_Field)};
}

// --- Switching traces on and off -----------------------------------------------------------------------
struct _KPB_TSI_CTR_OP_TRACE {
    std::uint8_t aun8Zero[8];
    be32 un32Version; // 1
    be32 fOn;         // in the answer: the result
    be32 un32Trunk;
    be32 un32TimeslotMask;
    std::uint8_t un8TimeslotBitMask;
    std::uint8_t aun8Zero2[7];
};
static_assert(sizeof(_KPB_TSI_CTR_OP_TRACE) == 32);

struct _KPB_TUCL_OP_TRACE {
    std::uint8_t aun8Zero[8];
    be32 un32Version;
    be32 un32TuclModule; // in the answer: the result
    be32 fOn;
    be32 un32Zero;
    char szEthPort[16];
    char szIpAddress[16];
    be32 un32Transport;
    be32 un32Port;
    std::uint8_t aun8Zero2[8];
    be64 un64EntityId;
};
static_assert(sizeof(_KPB_TUCL_OP_TRACE) == 80 && offsetof(_KPB_TUCL_OP_TRACE, un64EntityId) == 72);

struct _KPB_SIGTRACE_OP_ALLOC {
    std::uint8_t aun8Zero[8];
    be32 un32Version;
    be32 un32Trunk;
    be32 un32Mode;   // 2 with call states, else 1
    be32 un32Result; // in the answer
    std::uint8_t aun8Zero2[8];
};
static_assert(sizeof(_KPB_SIGTRACE_OP_ALLOC) == 32 && offsetof(_KPB_SIGTRACE_OP_ALLOC, un32Result) == 20);

struct _KPB_SIGTRACE_OP_FREE {
    std::uint8_t aun8Zero[8];
    be32 un32Version;
    be32 un32Trunk;
    std::uint8_t aun8Zero2[8];
};
static_assert(sizeof(_KPB_SIGTRACE_OP_FREE) == 24);

// The answer has the result where the request has the trunk.
struct _KPB_SIGTRACE_OP_FREE_RESPONSE {
    std::uint8_t aun8Zero[8];
    be32 un32Version;
    be32 un32Result;
    be32 un32Trunk;
};
static_assert(sizeof(_KPB_SIGTRACE_OP_FREE_RESPONSE) == 20);

// --- Traced packets ------------------------------------------------------------------------------------
struct _KPB_TSI_CTR_NOTIF_SS7_TRACE { // the frame follows, from its first MTP2 byte
    std::uint8_t aun8Unread[9];
    std::uint8_t fAnnexA;
    std::uint8_t un8Unread;
    std::uint8_t un8TimeslotBitMask;
    be32 un32Trunk;
    be32 un32TimeslotMask; // 0: invalid
    be32 un32Variant;
    be32 un32PointCodeLength;
    be32 fSent;
    be32 un32Length;
};
static_assert(sizeof(_KPB_TSI_CTR_NOTIF_SS7_TRACE) == 36);

struct _KPB_TSI_CTR_NOTIF_ISDN_TRACE { // the frame follows, from its first address byte
    std::uint8_t aun8Unread[14];
    std::uint8_t un8TimeslotBitMask;
    std::uint8_t un8Side;
    be32 un32Trunk;
    be32 un32TimeslotMask; // 0: invalid
    be32 un32Direction;    // 1: sent
    be32 un32Length;
};
static_assert(sizeof(_KPB_TSI_CTR_NOTIF_ISDN_TRACE) == 32);

enum _KPB_TUCL_TRACE_DIRECTION_TYPE : std::uint32_t { KPB_TUCL_TRACE_DIRECTION_RECEIVED = 1 };
enum _KPB_TUCL_TRACE_TRANSPORT_TYPE : std::uint32_t {
    KPB_TUCL_TRACE_TRANSPORT_NONE = 0,
    KPB_TUCL_TRACE_TRANSPORT_UDP = 1,
    KPB_TUCL_TRACE_TRANSPORT_TCP = 2,
    KPB_TUCL_TRACE_TRANSPORT_RAW = 3, // the data brings its own transport header
};
enum _KPB_TUCL_TRACE_PROTOCOL_TYPE : std::uint32_t {
    KPB_TUCL_TRACE_PROTOCOL_TEXT = 1,
    KPB_TUCL_TRACE_PROTOCOL_SCTP = 2,
};

struct _KPB_TUCL_NOTIF_TRACE { // the packet follows; the header's second user context names the entity
    std::uint8_t aun8Unread[12];
    be32 un32Direction;
    be32 un32Transport;
    be32 un32Protocol;
    char szInterface[16];
    char szRemoteAddress[16];
    char szLocalAddress[16];
    be32 un32LocalPort;
    be32 un32RemotePort;
    be32 un32CaptureTimeMs;
    be32 un32Length;
};
static_assert(sizeof(_KPB_TUCL_NOTIF_TRACE) == 88);

struct _KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS {
    std::uint8_t aun8Unread[12];
    be32 un32Trunk;
    be32 un32Timeslot;
    be32 un32TimeStamp;
    be32 un32Direction;           // 1 incoming, 2 outgoing
    std::uint8_t aun8Previous[4]; // A, B, C, D
    std::uint8_t aun8New[4];
    be32 un32FirstTime;
    be32 un32SecondTime;
    be32 un32Count;
};
static_assert(sizeof(_KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS) == 48);

struct _KPB_VP_DIGIT_PARAMS {
    be32 un32Code;
    be32 un32Level; // signed
    std::uint8_t aun8Unread[8];
    be32 aun32Custom[4];
};
static_assert(sizeof(_KPB_VP_DIGIT_PARAMS) == 32);

struct _KPB_SIGTRACE_NOTIF_CASR2_TONE {
    std::uint8_t aun8Unread[12];
    be32 un32Trunk;
    be32 un32Timeslot;
    be32 un32TimeStamp;
    be32 un32Unread;
    be32 un32Direction;
    _KPB_VP_DIGIT_PARAMS Digit;
    be32 un32Value; // signed
};
static_assert(sizeof(_KPB_SIGTRACE_NOTIF_CASR2_TONE) == 68);
static_assert(offsetof(_KPB_SIGTRACE_NOTIF_CASR2_TONE, Digit) == 32);

struct _KPB_SIGTRACE_NOTIF_EXTENDED_STATE {
    std::uint8_t aun8Unread[12];
    be32 un32Trunk;
    be32 un32Timeslot;
    be32 un32TimeStamp;
    be32 un32CallState;
    be32 un32InternalCallState;
};
static_assert(sizeof(_KPB_SIGTRACE_NOTIF_EXTENDED_STATE) == 32);

// --- Questions about the stacks ------------------------------------------------------------------------
// All queries begin alike and are zero up to their own size; all answers have their result at 12.
struct _KPB_STACK_QUERY {
    std::uint8_t aun8Zero[8];
    be32 un32Version; // 1
    be32 un32Item;    // in the answer: the result
};
static_assert(sizeof(_KPB_STACK_QUERY) == 16);

struct _KPB_STACK_LIST_RESPONSE { // un32NbItems identifiers of 4 bytes follow
    std::uint8_t aun8Unread[12];
    be32 un32Result;
    be32 un32NbItems;
};
static_assert(sizeof(_KPB_STACK_LIST_RESPONSE) == 20);

struct _KPB_CAPABILITY {
    be32 un32Unread;
    be32 un32Kind;
    be32 aun32Count[2];
};
constexpr std::size_t KPB_CONFIG_NB_CAPABILITIES_OFFSET = 2668;
constexpr std::size_t KPB_CONFIG_CAPABILITIES_OFFSET = 2672;

// Of the parameter answers, up to the last byte that is read.
struct _KPB_MTP2_LINK_PARAMS {
    std::uint8_t aun8Unread[12];
    be32 un32Result;
    std::uint8_t aun8Unread2[16];
    be32 un32BitMode;
    std::uint8_t aun8Unread3[124];
    be32 un32Trunk; // the low 12 bits
    std::uint8_t aun8Unread4[4];
    be32 afTimeslot[32];
    be64 aun64Name[2];
};
static_assert(sizeof(_KPB_MTP2_LINK_PARAMS) == 312);
static_assert(offsetof(_KPB_MTP2_LINK_PARAMS, un32Trunk) == 160);
static_assert(offsetof(_KPB_MTP2_LINK_PARAMS, afTimeslot) == 168);

struct _KPB_ISDN_PARAMS { // un32NbTrunks trunks of 4 bytes follow
    std::uint8_t aun8Unread[12];
    be32 un32Result;
    std::uint8_t aun8Unread2[4];
    be32 un32Side; // 1: user
    be32 un32Variant;
    be32 un32Flags;
    std::uint8_t un8BackupIndex; // 0: none
    std::uint8_t aun8Unread3[71];
    be64 un64Name;
    be32 un32NbTrunks;
    std::uint8_t aun8Pad[4]; // the first trunk
};
static_assert(offsetof(_KPB_ISDN_PARAMS, un64Name) == 104 && offsetof(_KPB_ISDN_PARAMS, un32NbTrunks) == 112);
constexpr std::size_t KPB_ISDN_TRUNKS_OFFSET = 116;

struct _KPB_CASR2_PARAMS {
    std::uint8_t aun8Unread[12];
    be32 un32Result;
    be32 un32Trunk;
    std::uint8_t aun8Unread2[12];
    be64 un64Name;
};
static_assert(sizeof(_KPB_CASR2_PARAMS) == 40);

struct _KPB_TUCL_PARAMS {
    std::uint8_t aun8Unread[12];
    be32 un32Result;
    std::uint8_t aun8Unread2[8];
    be64 aun64Name[2];
};
static_assert(sizeof(_KPB_TUCL_PARAMS) == 40);

struct _KPB_LAPD_LINK_PARAMS {
    std::uint8_t aun8Unread[12];
    be32 un32Result;
    std::uint8_t aun8Unread2[36];
    be32 un32BitMode;
    std::uint8_t aun8Unread3[24];
    be32 un32Trunk;
    std::uint8_t aun8Unread4[4];
    be32 un32Timeslot;
    std::uint8_t aun8Unread5[4];
    be64 aun64Name[2];
};
static_assert(sizeof(_KPB_LAPD_LINK_PARAMS) == 112);
static_assert(offsetof(_KPB_LAPD_LINK_PARAMS, un32BitMode) == 52);
static_assert(offsetof(_KPB_LAPD_LINK_PARAMS, un32Trunk) == 80);
static_assert(offsetof(_KPB_LAPD_LINK_PARAMS, un32Timeslot) == 88);
