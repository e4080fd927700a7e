#include "EntityIndex.h"

std::size_t EntityIndex::Hash::operator()(const Key& in_Key) const
{
    const std::uint64_t un64Who = std::uint64_t{in_Key.mhAdapter} << 32 | in_Key.mun32Kind;
    std::uint64_t un64Hash = (in_Key.mun64Source ^ un64Who * 0x9E3779B97F4A7C15) * 0xBF58476D1CE4E5B9;
    un64Hash ^= un64Hash >> 32;
    return un64Hash;
}

EntityIndex::Key EntityIndex::HdlcKey(DUZ_ADAPTER_HANDLE in_hAdapter, std::uint32_t in_un32Trunk,
                                      std::uint32_t in_un32TimeslotMask, std::uint8_t in_un8TimeslotBitMask)
{
    return {in_hAdapter, Key::Hdlc | std::uint32_t{in_un8TimeslotBitMask} << 8,
            std::uint64_t{in_un32Trunk} << 32 | in_un32TimeslotMask};
}

EntityIndex::Key EntityIndex::KeyOf(DUZ_ADAPTER_HANDLE in_hAdapter, const CZUZerIzazuEntityParams& in_Entity)
{
    switch (in_Entity.mun32Type) {
    case ZUZERIZAZU_ENTITY_TYPE_SIP:
        return {in_hAdapter, Key::Tucl, in_Entity.mun64EntityId};
    case ZUZERIZAZU_ENTITY_TYPE_CASR2:
        return {in_hAdapter, Key::Casr2, in_Entity.mun32Trunk};
    default:
        return HdlcKey(in_hAdapter, in_Entity.mun32Trunk, in_Entity.mun32TimeslotMask,
                       in_Entity.mun8TimeslotBitMask);
    }
}

void EntityIndex::Add(DUZ_ADAPTER_HANDLE in_hAdapter, CZUZerIzazuGrp& in_Group,
                      CZUZerIzazuEntityParams& in_Entity)
{
    mEntries.insert_or_assign(KeyOf(in_hAdapter, in_Entity), Entry{&in_Group, &in_Entity});
}

void EntityIndex::Remove(const CZUZerIzazuEntityParams& in_Entity)
{
    std::erase_if(mEntries, [&](const auto& entry) { return entry.second.mpEntity == &in_Entity; });
}

void EntityIndex::RemoveAdapter(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    std::erase_if(mEntries, [&](const auto& entry) { return entry.first.mhAdapter == in_hAdapter; });
}

const EntityIndex::Entry* EntityIndex::Find(const Key& in_Key) const
{
    const auto found = mEntries.find(in_Key);
    return found == mEntries.end() ? nullptr : &found->second;
}

const EntityIndex::Entry* EntityIndex::FindHdlcEntity(DUZ_ADAPTER_HANDLE in_hAdapter,
                                                      std::uint32_t in_un32Trunk,
                                                      std::uint32_t in_un32TimeslotMask,
                                                      std::uint8_t in_un8TimeslotBitMask) const
{
    return Find(HdlcKey(in_hAdapter, in_un32Trunk, in_un32TimeslotMask, in_un8TimeslotBitMask));
}

const EntityIndex::Entry* EntityIndex::FindCasr2Entity(DUZ_ADAPTER_HANDLE in_hAdapter,
                                                       std::uint32_t in_un32Trunk) const
{
    return Find({in_hAdapter, Key::Casr2, in_un32Trunk});
}

const EntityIndex::Entry* EntityIndex::FindTuclEntity(DUZ_ADAPTER_HANDLE in_hAdapter,
                                                      std::uint64_t in_un64EntityId) const
{
    return Find({in_hAdapter, Key::Tucl, in_un64EntityId});
}
