#include "TestNetwork.h"

#include <array>

namespace {

class Interfaces : public TestNetwork {};

// The test network sets no broadcast addresses: the system then reports the interfaces' own.
TEST_F(Interfaces, AreListedAsFarAsThereIsRoom)
{
    std::array<std::uint32_t, 4> Addresses{};
    std::array<std::uint32_t, 4> Broadcasts{};
    std::uint32_t un32Count = 0;
    EXPECT_EQ(DUZGetIpInterfaces(&un32Count, nullptr, nullptr, nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(un32Count, 3u) << "not 127.0.0.1";
    un32Count = 2;
    EXPECT_EQ(DUZGetIpInterfaces(&un32Count, Addresses.data(), Broadcasts.data(), nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(un32Count, 2u);
    EXPECT_EQ(Addresses, (std::array<std::uint32_t, 4>{GW0 | 1, GW1 | 1, 0, 0}));
    EXPECT_EQ(Broadcasts, (std::array<std::uint32_t, 4>{GW0 | 255, GW1 | 255, 0, 0}));
}

// Two libraries of one process share the list.
TEST_F(Interfaces, LiveAsLongAsSomebodyUsesThem)
{
    std::uint32_t un32Count = 0;
    DUZGetIpInterfacesInit();
    DUZGetIpInterfacesUninit();
    EXPECT_EQ(DUZGetIpInterfaces(&un32Count, nullptr, nullptr, nullptr), DUZ_RESULT_OK);
    DUZGetIpInterfacesUninit();
    EXPECT_EQ(DUZGetIpInterfaces(&un32Count, nullptr, nullptr, nullptr), DUZ_RESULT_INVALID_STATE);
    DUZGetIpInterfacesInit();
}

} // namespace
