// The two kinds of hash tables as the pools embed them: ProbingTable with the rules for their keys.
#pragma once

#include "ProbingTable.h"
#include "utillib/DuzHash64.h"

#include <cstring>

// The same polynomial in 32 or 64 bits; it wraps.
template <typename Word> constexpr Word HashInteger(Word key)
{
    return key * key - key + (key << 6) + (key << 16);
}

class PointerKeyRules {
  public:
    using Key = DUZ_HASH_KEY;
    static constexpr bool REPORTS_COLLISIONS = false;

    DUZ_HASH_GET_KEY mpFctGetKey = nullptr;
    DUZ_HASH_COMPARE mpFctCompare = nullptr;
    DUZ_HASH_FUNCTION mpFctHash = nullptr;
    void* mpContext = nullptr;
    bool mfTextKeys = false;

    bool KeepsHashes() const { return mpFctHash != nullptr; }
    bool MayInsert(Key key) const { return !mfTextKeys || (key && *Text(key)); }

    std::uint64_t Hash(Key key) const
    {
        if (mfTextKeys)
            return HashText(Text(key));
        if (mpFctHash)
            return mpFctHash(mpContext, key);
        const auto un32Key = static_cast<std::uint32_t>(key);
        return un32Key == key ? HashInteger<std::uint32_t>(un32Key) : HashInteger<std::uint64_t>(key);
    }
    bool Matches(DUZ_HASH_VALUE value, const Key* pStoredKey, Key key) const
    {
        if (mpFctCompare)
            return mpFctCompare(mpContext, reinterpret_cast<void*>(value), key) != 0;
        const Key stored = pStoredKey ? *pStoredKey : Read(value);
        return mfTextKeys ? key && std::strcmp(Text(stored), Text(key)) == 0 : stored == key;
    }
    Key Read(DUZ_HASH_VALUE value) const
    {
        return mpFctGetKey ? mpFctGetKey(mpContext, reinterpret_cast<void*>(value)) : 0;
    }

    void PrintEntry(DUZ_PRINT_CALLBACK pFctPrint, void* pContext, std::uint32_t un32Slot,
                    std::uint32_t un32Home, void* pValue, Key key) const
    {
        const char* const pszMoved = un32Slot == un32Home ? "" : "*";
        if (mfTextKeys)
            pFctPrint(pContext, "Find at%s %d (real idx=%d) -->data=%p, key='%s'\n", pszMoved, un32Slot,
                      un32Home, pValue, Text(key));
        else
            pFctPrint(pContext, "Find at%s %d (real idx=%d) -->data=%p, key=0x%p\n", pszMoved, un32Slot,
                      un32Home, pValue, reinterpret_cast<void*>(key));
    }
    void PrintUnreachable(DUZ_PRINT_CALLBACK pFctPrint, void* pContext, std::uint32_t un32Slot,
                          std::uint32_t un32Home, std::uint32_t un32Hole, void* pValue, Key key) const
    {
        if (mfTextKeys)
            pFctPrint(
                pContext,
                "HashValidate error unreachable element data=%p, key=%s , idx=%d, realidx=%d, hole=%d\n",
                pValue, Text(key), un32Slot, un32Home, un32Hole);
        else
            pFctPrint(
                pContext,
                "HashValidate error unreachable element data=%p, key=0x%p, idx=%d, realidx=%d, hole=%d\n",
                pValue, reinterpret_cast<void*>(key), un32Slot, un32Home, un32Hole);
    }

  private:
    static const char* Text(Key key) { return reinterpret_cast<const char*>(key); }
    static std::uint32_t HashText(const char* pszText)
    {
        std::uint32_t un32Hash = 0;
        for (; pszText && *pszText; ++pszText)
            un32Hash = (un32Hash + static_cast<unsigned char>(*pszText)) * 65599;
        return un32Hash;
    }
};

class WideKeyRules {
  public:
    using Key = std::uint64_t;
    static constexpr bool REPORTS_COLLISIONS = true;

    DUZ_HASH64_GET_KEY mpFctGetKey = nullptr;
    void* mpContext = nullptr;

    static constexpr bool KeepsHashes() { return false; }
    static constexpr bool MayInsert(Key) { return true; }
    static constexpr std::uint64_t Hash(Key key) { return HashInteger(key); }
    bool Matches(DUZ_HASH_VALUE value, const Key* pStoredKey, Key key) const
    {
        return (pStoredKey ? *pStoredKey : Read(value)) == key;
    }
    Key Read(DUZ_HASH_VALUE value) const { return mpFctGetKey(mpContext, reinterpret_cast<void*>(value)); }

    void PrintEntry(DUZ_PRINT_CALLBACK pFctPrint, void* pContext, std::uint32_t un32Slot,
                    std::uint32_t un32Home, void* pValue, Key key) const
    {
        pFctPrint(pContext, "Find at%s %d (real idx=%d) -->data=%p, key=%p\n",
                  un32Slot == un32Home ? "" : "*", un32Slot, un32Home, pValue, reinterpret_cast<void*>(key));
    }
    void PrintUnreachable(DUZ_PRINT_CALLBACK pFctPrint, void* pContext, std::uint32_t un32Slot,
                          std::uint32_t un32Home, std::uint32_t un32Hole, void* pValue, Key key) const
    {
        pFctPrint(pContext,
                  "HashValidate error unreachable element data=%p, key=%p, idx=%d, realidx=%d, hole=%d\n",
                  pValue, reinterpret_cast<void*>(key), un32Slot, un32Home, un32Hole);
    }
};

struct DuzHash : ProbingTable<PointerKeyRules> {
    using ProbingTable::ProbingTable;
};
struct DuzHash64 : ProbingTable<WideKeyRules> {
    using ProbingTable::ProbingTable;
};
