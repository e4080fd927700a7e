// What applications may ask about peers: the arguments are checked here, the answers come from the peer
// table.
#include "LibContext.h"
#include "hostlib/DuzPlainApi.h"

namespace {

template <typename Answer>
DUZ_RESULT Ask(const char* pszCall, DUZ_LIB_HANDLE hLib, bool fHandleGiven, bool fOutGiven, Answer answer)
{
    if (!hLib || !fHandleGiven)
        return DuzLogFailure(hLib, pszCall, DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!fOutGiven)
        return DuzLogFailure(hLib, pszCall, DUZ_RESULT_API_NULL_PARAM);
    const DuzMainGuard guard(hLib);
    return answer();
}

} // namespace

DUZ_RESULT DUZGetAdaptersList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                              std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahAdapters)
{
    return Ask("DUZGetAdaptersList", in_hLib, true, out_pun32Count && out_ahAdapters, [&] {
        return DuzHostAdapterGetList(in_hLib, in_un32Capacity, out_pun32Count, out_ahAdapters);
    });
}

DUZ_RESULT DUZGetRemoteHostsList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                 std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahHosts)
{
    return Ask("DUZGetRemoteHostsList", in_hLib, true, out_pun32Count && out_ahHosts, [&] {
        return DuzHostRemoteHostGetList(in_hLib, in_un32Capacity, out_pun32Count, out_ahHosts);
    });
}

DUZ_RESULT DUZGetAdapterInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                             _DUZ_ADAPTER_INFO* out_pInfo)
{
    return Ask("DUZGetAdapterInfo", in_hLib, in_hAdapter != 0, out_pInfo,
               [&] { return DuzHostAdapterGetInfo(in_hLib, in_hAdapter, out_pInfo); });
}

DUZ_RESULT DUZGetAdapterInfoMore(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                                 _DUZ_ADAPTER_INFO_MORE* out_pInfo)
{
    return Ask("DUZGetAdapterInfoMore", in_hLib, in_hAdapter != 0, out_pInfo,
               [&] { return DuzHostAdapterGetInfoMore(in_hLib, in_hAdapter, out_pInfo); });
}

DUZ_RESULT DUZFindAdapter(DUZ_LIB_HANDLE in_hLib, const char* in_pszAdapter, _DUZ_ADAPTER_INFO* out_pInfo)
{
    if (in_hLib && !in_pszAdapter)
        return DuzLogFailure(in_hLib, "DUZFindAdapter", "in_pszAdapter is NULL", DUZ_RESULT_API_NULL_PARAM);
    if (in_hLib && in_pszAdapter[0] == '\0')
        return DuzLogFailure(in_hLib, "DUZFindAdapter", "in_pszAdapter is empty", DUZ_RESULT_API_NULL_PARAM);
    return Ask("DUZFindAdapter", in_hLib, true, out_pInfo,
               [&] { return DuzHostAdapterFind(in_hLib, in_pszAdapter, out_pInfo); });
}

DUZ_RESULT DUZGetRemoteHostInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hHost,
                                _DUZ_HOST_INFO* out_pInfo)
{
    return Ask("DUZGetRemoteHostInfo", in_hLib, in_hHost != 0, out_pInfo,
               [&] { return DuzHostRemoteHostGetInfo(in_hLib, in_hHost, out_pInfo); });
}

DUZ_RESULT DUZFindRemoteHostById(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64HostId,
                                 _DUZ_HOST_INFO* out_pInfo)
{
    return Ask("DUZFindRemoteHostById", in_hLib, true, out_pInfo,
               [&] { return DuzHostRemoteHostGetInfoById(in_hLib, in_un64HostId, out_pInfo); });
}

DUZ_RESULT DUZAdapterMsgDelay(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                              std::uint32_t in_un32Delay)
{
    return Ask("DUZAdapterMsgDelay", in_hLib, true, true,
               [&] { return DUZHostAdapterMsgDelay(in_hLib, in_hAdapter, in_un32Delay); });
}
