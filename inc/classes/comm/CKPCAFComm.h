// The owner of the host library. Everybody else in the process borrows its handle and gives it back.
#pragma once

#include "classes/comm/CKPCAFCommParams.h"
#include "hostlib/DuzLib.h"

#include <cstdint>
#include <mutex>

class CKPCAFComm {
  public:
    // Opens the host library, but not yet to the network: so whoever wants to hear of every peer can get
    // ready before the first one comes.
    static DUZ_RESULT Init(const CKPCAFCommParams& in_Params);
    static DUZ_RESULT Start();
    // The names and this host's addresses can't change while the library is open: they keep their values, and
    // the log says so.
    static DUZ_RESULT SetParam(const CKPCAFCommParams& in_Params);
    static DUZ_RESULT ValidateParam(const CKPCAFCommParams& in_Params);
    // Refused while the handle is lent.
    static DUZ_RESULT Uninit();
    static std::uint32_t IsInitialized();
    // Returns when nothing in the host library is stuck.
    static DUZ_RESULT Poll();

    // Null while there is no connection. Every handle that isn't null has to be released.
    static DUZ_LIB_HANDLE GetHostLibInstance();
    static void ReleaseHostLibInstance();

    // 0 on failure.
    static DUZ_RESULT GetGwPort(std::uint32_t* out_pun32Port);

  private:
    explicit CKPCAFComm(const CKPCAFCommParams& in_Params) : mParams(in_Params) {}
    template <typename WORK> static DUZ_RESULT WithInstance(const char* in_pszFunction, WORK&& in_Work);
    DUZ_RESULT Modify(const CKPCAFCommParams& in_Params);

    // Held around calls of the library that change it, so that it stays open meanwhile. Guards the parameters
    // and the started flag.
    static std::mutex sChangeMutex;
    // Taken after the other one and held for a moment only: the library's callbacks borrow the handle while a
    // change waits for them. Guards the pointer and the number of users.
    static std::mutex sMutex;
    static CKPCAFComm* spInstance;

    DUZ_LIB_HANDLE mhDuzLib = nullptr;
    std::uint32_t mun32NbUsers = 0;
    std::uint32_t mfStarted = 0;
    CKPCAFCommParams mParams;
};
