// Two networks of our own, on which any address can be somebody else's, and an instance of the library on
// them.
//
// They lie on the loopback interface of a fresh network namespace: all addresses of 10.90.0.0/24 (gw0),
// 10.91.0.0/24 (gw1) and 10.92.0.0/24 (a third one) can be bound there, and their broadcasts are heard. The
// instance's own address ends in 1.
#pragma once

#include "GwContext.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

constexpr std::uint32_t GW0 = 0x0A5A0000;
constexpr std::uint32_t GW1 = 0x0A5B0000;
constexpr std::uint32_t GW2 = 0x0A5C0000;
constexpr std::uint16_t PORT = 12358;

class TestNetwork : public testing::Test {
  protected:
    static void SetUpTestSuite();
    static void TearDownTestSuite() { DUZGetIpInterfacesUninit(); }
    void SetUp() override;
};

struct Datagram {
    std::vector<std::uint8_t> Bytes;
    std::uint32_t un32Source;
    std::uint16_t un16SourcePort;
    std::uint32_t Id() const { return Bytes.size() < 4 ? 0 : LoadBe32(Bytes.data()); }
};

// A socket of somebody else's. With address 0 it hears the broadcasts of all networks.
class FarSocket {
  public:
    explicit FarSocket(std::uint32_t in_un32Address, std::uint16_t in_un16Port = PORT);
    std::uint16_t Port() const { return mun16Port; }
    void Send(std::uint32_t in_un32Address, std::uint16_t in_un16Port, const void* in_pBytes,
              std::size_t in_Size);
    // Everything that was sent to it before this call.
    std::vector<Datagram> Received();

  private:
    DuzGwFd mSocket;
    std::uint32_t mun32Address;
    std::uint16_t mun16Port;
};

_DUZ_GW_LIB_PARAMS HostParams(std::uint32_t in_un32ProcessId = 1);
_DUZ_GW_LIB_PARAMS AdapterParams();
_DUZ_GW_HOST_RECORD HostRecord(std::uint32_t in_un32Address0, std::uint32_t in_un32Address1,
                               std::uint32_t in_un32ProcessId);
_DUZ_GW_ADAPTER_RECORD AdapterRecord(const char* in_pszSerialNumber, std::uint32_t in_un32Address0,
                                     std::uint32_t in_un32Address1);
std::string AddressText(std::uint32_t in_un32Address);

// Without threads until it is enabled, so that a test decides what happens when.
class TestInstance {
  public:
    explicit TestInstance(_DUZ_GW_LIB_PARAMS in_Params);
    ~TestInstance();
    TestInstance(const TestInstance&) = delete;
    TestInstance& operator=(const TestInstance&) = delete;

    DuzGwLibContext* operator->() const { return mhGwLib; }
    operator DuzGwLibContext*() const { return mhGwLib; }

    // Null when the record was refused.
    template <typename Record>
    std::shared_ptr<DuzGwPeer> MakePeer(const Record& in_Record, std::uint32_t in_un32Source,
                                        std::uint16_t in_un16Port = PORT)
    {
        const DuzGwGuard guard(mhGwLib);
        std::shared_ptr<DuzGwPeer> pPeer;
        DuzGwLibCreatePeer(mhGwLib, &in_Record, in_un32Source, in_un16Port, &pPeer);
        return pPeer;
    }
    template <typename Record>
    void UpdatePeer(const std::shared_ptr<DuzGwPeer>& in_pPeer, const Record& in_Record,
                    std::uint32_t in_un32Source, std::uint16_t in_un16Port = PORT)
    {
        const DuzGwGuard guard(mhGwLib);
        DuzGwLibUpdatePeer(mhGwLib, &in_Record, &in_un32Source, in_un16Port, in_pPeer.get());
    }

    bool HasError(const std::string& in_strPart);
    // Waits until the owner has heard of so many paths that came up.
    bool WaitForPathsUp(std::size_t in_Count);

  private:
    static TestInstance& Self(void* in_pContext) { return *static_cast<TestInstance*>(in_pContext); }
    static void TakeError(void* in_pContext, const char* in_pszFormat, ...)
        __attribute__((format(printf, 2, 3)));
    // Every trace is formatted before it comes here, so a wrong one shows.
    static void TakeTrace(void*, std::uint32_t, const char*, ...) __attribute__((format(printf, 3, 4))) {}

    DUZ_GW_LIB_HANDLE mhGwLib = nullptr;
    DUZ_EVENT mhUpDown = nullptr;
    std::mutex mMutex; // guards what follows
    std::vector<std::string> mErrors;
    std::size_t mPathsUp = 0;
};
