// Which traced entity a notification is about. Every traced packet asks, so the answer takes one look-up,
// however many adapters, groups and entities there are.
#pragma once

#include "CZUZerIzazuEntityParams.h"
#include "hostlib/DuzMsgHeader.h"

#include <cstddef>
#include <unordered_map>

class CZUZerIzazuGrp;

class EntityIndex {
  public:
    struct Entry {
        CZUZerIzazuGrp* mpGroup;
        CZUZerIzazuEntityParams* mpEntity;
    };

    // The entity stays where it is until it is removed. It takes the place of one with the same source.
    void Add(DUZ_ADAPTER_HANDLE in_hAdapter, CZUZerIzazuGrp& in_Group, CZUZerIzazuEntityParams& in_Entity);
    void Remove(const CZUZerIzazuEntityParams& in_Entity);
    void RemoveAdapter(DUZ_ADAPTER_HANDLE in_hAdapter);

    // Each returns null when there is none. SS7, ISDN and LAPD links:
    const Entry* FindHdlcEntity(DUZ_ADAPTER_HANDLE in_hAdapter, std::uint32_t in_un32Trunk,
                                std::uint32_t in_un32TimeslotMask, std::uint8_t in_un8TimeslotBitMask) const;
    // A CAS R2 trunk, with all its timeslots:
    const Entry* FindCasr2Entity(DUZ_ADAPTER_HANDLE in_hAdapter, std::uint32_t in_un32Trunk) const;
    // IP packets, which name their entity:
    const Entry* FindTuclEntity(DUZ_ADAPTER_HANDLE in_hAdapter, std::uint64_t in_un64EntityId) const;

  private:
    struct Key {
        enum Kind : std::uint32_t { Hdlc, Casr2, Tucl };

        DUZ_ADAPTER_HANDLE mhAdapter;
        std::uint32_t mun32Kind; // with the timeslot bit mask above it
        std::uint64_t mun64Source;

        bool operator==(const Key&) const = default;
    };
    struct Hash {
        std::size_t operator()(const Key& in_Key) const;
    };

    static Key HdlcKey(DUZ_ADAPTER_HANDLE in_hAdapter, std::uint32_t in_un32Trunk,
                       std::uint32_t in_un32TimeslotMask, std::uint8_t in_un8TimeslotBitMask);
    static Key KeyOf(DUZ_ADAPTER_HANDLE in_hAdapter, const CZUZerIzazuEntityParams& in_Entity);
    const Entry* Find(const Key& in_Key) const;

    std::unordered_map<Key, Entry, Hash> mEntries;
};
