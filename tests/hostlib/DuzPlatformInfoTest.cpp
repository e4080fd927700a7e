#include "hostlib/DuzPlatformInfo.h"

#include "DuzPlatformReaders.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace {

namespace fs = std::filesystem;

// Stands in for the platform's files and programs.
class PlatformInfo : public testing::Test {
  protected:
    void SetUp() override
    {
        std::string pattern = fs::temp_directory_path() / "platformXXXXXX";
        ASSERT_NE(mkdtemp(pattern.data()), nullptr);
        mFolder = pattern;
    }
    void TearDown() override { fs::remove_all(mFolder); }

    std::string Program(const std::string& output, fs::perms permissions = fs::perms::owner_all)
    {
        const fs::path path = mFolder / "program";
        std::ofstream(path) << "#!/bin/sh\ncat <<'END'\n" << output << "\nEND\n";
        fs::permissions(path, permissions);
        return path;
    }

    fs::path mFolder;
};

TEST_F(PlatformInfo, FindsTheFlavor)
{
    const std::string missing = mFolder / "missing";
    const auto flavor = [&](const std::string& program) {
        return duz_get_platform_driver(missing.c_str(), program.c_str());
    };
    EXPECT_EQ(flavor(missing), 4u);
    EXPECT_EQ(flavor(mFolder), 4u);
    EXPECT_EQ(flavor(Program("VelmB0 rev 2")), 1u);
    EXPECT_EQ(flavor(Program("VelmC00\nVelmB0")), 2u);
    EXPECT_EQ(flavor(Program("VelmD00")), 3u);
    EXPECT_EQ(flavor(Program(" VelmD00")), 4u);
    EXPECT_EQ(flavor(Program("VelmD00", fs::perms::owner_read)), 4u);

    const std::string program = Program("VelmB0");
    EXPECT_EQ(duz_get_platform_driver(program.c_str(), program.c_str()), 0u);
    EXPECT_EQ(duz_get_platform_driver(mFolder.c_str(), program.c_str()), 1u);
}

TEST_F(PlatformInfo, ReadsPartnerDateAndSerial)
{
    EXPECT_EQ(duz_get_partner_id_driver(Program("vendra").c_str()), 1u);
    EXPECT_EQ(duz_get_partner_id_driver(Program("quorla inc").c_str()), 2u);
    EXPECT_EQ(duz_get_partner_id_driver(Program("other").c_str()), 0u);

    EXPECT_EQ(duz_get_prod_date_driver(Program("2012-03-08:17").c_str()), (DuzProductionDate{2012, 3, 8}));
    EXPECT_EQ(duz_get_prod_date_driver(Program("2009:11").c_str()), (DuzProductionDate{2009, 11, 0}));
    EXPECT_EQ(duz_get_prod_date_driver(Program("").c_str()), DuzProductionDate{});

    EXPECT_EQ(duz_get_telco_serial(Program("12345").c_str()), "123");
    EXPECT_EQ(duz_get_telco_serial(Program("1").c_str()), "1");
    EXPECT_EQ(duz_get_telco_serial((mFolder / "missing").c_str()), "");
}

TEST(PlatformMaker, NamesTheModel)
{
    const struct {
        DuzMaker maker;
        std::uint32_t un32Flavor;
        const char* pszName;
        bool fVendra;
        bool fPartner;
    } CASES[] = {
        {{0, {2003, 1, 1}}, 0, "Velmv1", true, false},
        {{1, {2012, 3, 8}}, 3, "VelmD00-ctrl", true, true},
        {{0, {2003, 1, 1}}, 5, "(Unknown)  ", true, false},
        {{1, {2002, 12, 31}}, 0, "Unknown", false, false},
        {{2, {2012, 3, 7}}, 0, "Unknown", false, false},
        {{2, {2012, 3, 8}}, 0, "QRA4410", false, true},
        {{2, {2013, 1, 1}}, 2, "QRA4420", false, true},
        {{2, {2013, 1, 1}}, 5, "Unknown", false, true},
    };
    for (const auto& test : CASES) {
        EXPECT_STREQ(test.maker.ModelName(test.un32Flavor), test.pszName);
        EXPECT_EQ(test.maker.IsVendra(), test.fVendra) << test.pszName;
        EXPECT_EQ(test.maker.IsPartner(), test.fPartner) << test.pszName;
    }
}

} // namespace
