// A group that writes into a folder of its own, and a reader of what it wrote.
#pragma once

#include "CZUZerIzazuGrp.h"
#include "utillib/BigEndian.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

struct CapRecord {
    std::uint32_t un32Original;
    std::string mData;
};

// All records of a capture; a capture that is cut or has no header fails the test.
inline std::vector<CapRecord> ReadCapture(const std::string& bytes, std::uint32_t un32LinkType)
{
    std::vector<CapRecord> records;
    EXPECT_GE(bytes.size(), 24u);
    if (bytes.size() < 24)
        return records;
    EXPECT_EQ(bytes.substr(0, 20), std::string("\xA1\xB2\xC3\xD4\0\2\0\4\0\0\0\0\0\0\0\0\0\0\xFF\xFF", 20));
    EXPECT_EQ(LoadBe32(bytes.data() + 20), un32LinkType);
    std::size_t offset = 24;
    while (offset + 16 <= bytes.size()) {
        const std::uint32_t un32Size = LoadBe32(bytes.data() + offset + 8);
        if (un32Size > bytes.size() - offset - 16)
            break;
        records.push_back({LoadBe32(bytes.data() + offset + 12), bytes.substr(offset + 16, un32Size)});
        offset += 16 + un32Size;
    }
    EXPECT_EQ(offset, bytes.size()) << "the last record is cut";
    return records;
}

class GrpFixture : public testing::Test {
  protected:
    GrpFixture()
    {
        char szDirectory[] = "/tmp/grpXXXXXX";
        mDirectory = mkdtemp(szDirectory);
        std::filesystem::create_directory(mDirectory / "work");
        std::filesystem::current_path(mDirectory / "work");
    }
    ~GrpFixture() override
    {
        std::filesystem::current_path("/");
        std::filesystem::remove_all(mDirectory);
    }

    static void SetUpGroup(CZUZerIzazuGrp& group, _ZUZERIZAZU_ENTITY_TYPE type, bool fCapture)
    {
        group.mstrGroupName = "G";
        group.mun32Type = type;
        group.mfCapFile = fCapture;
        CZUZerIzazuEntityParams entity;
        entity.mun32Type = type;
        entity.mstrAdapterName = "board";
        entity.mstrEntityName = "link";
        group.AddEntity(entity);
    }
    static DUZ_RESULT WriteSs7(CZUZerIzazuGrp& group, const std::string& frame)
    {
        CZUZerIzazuEntityParams& entity = *group.mEntities.front();
        return group.WriteSs7PacketData(entity, entity.mun32LinkNumber, 0, 1, 1, 1, Bytes(frame));
    }
    static std::span<const std::uint8_t> Bytes(const std::string& data)
    {
        return {reinterpret_cast<const std::uint8_t*>(data.data()), data.size()};
    }
    static std::string Content(const std::filesystem::path& path)
    {
        std::ifstream stream(path, std::ios::binary);
        EXPECT_TRUE(stream) << path;
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    static std::vector<std::string> Files()
    {
        std::vector<std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator("."))
            files.push_back(entry.path().filename().string());
        std::sort(files.begin(), files.end());
        return files;
    }

    std::filesystem::path mDirectory;
};
