// The table behind the hash tables: one array of slots, probed from a key's home slot onwards until the
// key or an empty slot turns up.
//
// What a key is, how it hashes and how it is compared is the business of KeyRules. There are no marks for
// removed entries: a removal places the rest of its run again, so that no run ever has a hole. One slot is
// always left empty, which is what ends every search.
#pragma once

#include "Divisor.h"
#include "PrintToStdout.h"
#include "utillib/DuzHash.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>
#include <vector>

// Creates a T, or gives null when memory is short.
template <typename T, typename... Args> std::unique_ptr<T> TryMakeUnique(Args&&... args)
{
    try {
        return std::make_unique<T>(std::forward<Args>(args)...);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

struct TableSize {
    static constexpr std::uint32_t SMALLEST = 131;

    static std::uint32_t ForEntries(std::uint32_t un32NbEntries)
    {
        static constexpr std::array<std::uint32_t, 51> PRIMES = {
            SMALLEST, 157,    191,    229,    277,    337,     409,    491,    593,    719,    863,
            1039,     1249,   1499,   1801,   2161,   2593,    3119,   3761,   4513,   5417,   6521,
            7829,     9397,   11279,  13537,  16249,  19501,   23417,  28109,  33739,  40487,  48589,
            58309,    69991,  84011,  100823, 120997, 145207,  174257, 209123, 250949, 301141, 361373,
            433651,   520381, 624467, 749383, 899263, 1079123, 1294957};
        const std::uint32_t un32Target = 3 * un32NbEntries / 2 + 33;
        const auto prime = std::lower_bound(PRIMES.begin(), PRIMES.end(), un32Target);
        return prime == PRIMES.end() ? un32Target : *prime;
    }
};

template <typename KeyRules> class ProbingTable {
  public:
    using Key = typename KeyRules::Key;
    static constexpr std::uint32_t NO_SLOT = 0xFFFFFFFF;

    ProbingTable(const KeyRules& rules, bool fStoreKeys, std::uint32_t un32Max)
        : mRules(rules), mArrays(TableSize::SMALLEST, fStoreKeys, rules.KeepsHashes()), mun32Max(un32Max),
          mfStoreKeys(fStoreKeys)
    {
    }
    // A table of this size for ever.
    ProbingTable(const KeyRules& rules, std::uint32_t un32Max, std::uint32_t un32Capacity)
        : mRules(rules), mArrays(un32Capacity, false, rules.KeepsHashes()), mun32Max(un32Max),
          mfGrowable(false)
    {
    }

    std::uint32_t Count() const { return mun32Count; }
    DUZ_HASH_VALUE ValueAt(std::uint32_t un32Slot) const { return mArrays.mSlots[un32Slot] - 1; }

    DUZ_RESULT Insert(Key key, DUZ_HASH_VALUE value)
    {
        if (value == 0xFFFFFFFF || value == ~DUZ_HASH_VALUE{0})
            return DUZ_RESULT_INVALID_PARAM;
        if (mun32Count >= mun32Max)
            return DUZ_RESULT_OUT_OF_RESOURCE;
        if (std::uint64_t{3} * mun32Count / 2 >= Capacity()) {
            if (const DUZ_RESULT result = Resize(); result != DUZ_RESULT_OK)
                return result;
        }
        if (mun32Count + 1 >= Capacity())
            return DUZ_RESULT_OUT_OF_RESOURCE;
        if (!mRules.MayInsert(key))
            return DUZ_RESULT_INVALID_PARAM;

        ++mStats.un32TotalInserts;
        const std::uint64_t un64Hash = mRules.Hash(key);
        std::uint32_t un32Slot = Home(un64Hash);
        for (; mArrays.mSlots[un32Slot]; un32Slot = After(un32Slot)) {
            if (Matches(un32Slot, key))
                return DUZ_RESULT_ACCESS_DENIED;
            ++mStats.un32TotalCollision;
        }
        mArrays.Put(un32Slot, {value + 1, key, un64Hash});
        ++mun32Count;
        return DUZ_RESULT_OK;
    }

    std::uint32_t FindSlot(Key key) const
    {
        if (mun32Count == 0)
            return NO_SLOT;
        std::uint32_t un32Slot = Home(mRules.Hash(key));
        for (; mArrays.mSlots[un32Slot]; un32Slot = After(un32Slot)) {
            if (Matches(un32Slot, key))
                return un32Slot;
        }
        return NO_SLOT;
    }

    DUZ_RESULT Find(Key key, DUZ_HASH_VALUE* pValue)
    {
        if (pValue)
            *pValue = 0;
        if (mun32Count == 0)
            return DUZ_RESULT_NOT_FOUND;
        ++mStats.un32TotalFind;
        const std::uint32_t un32Slot = FindSlot(key);
        if (un32Slot == NO_SLOT)
            return DUZ_RESULT_NOT_FOUND;
        if (pValue)
            *pValue = ValueAt(un32Slot);
        return DUZ_RESULT_OK;
    }

    DUZ_RESULT Remove(Key key, DUZ_HASH_VALUE* pValue)
    {
        if (pValue)
            *pValue = 0;
        const std::uint32_t un32Slot = FindSlot(key);
        if (un32Slot == NO_SLOT)
            return DUZ_RESULT_NOT_FOUND;
        if (pValue)
            *pValue = ValueAt(un32Slot);
        RemoveAt(un32Slot);
        return DUZ_RESULT_OK;
    }

    void RemoveAt(std::uint32_t un32Removed)
    {
        ++mStats.un32TotalRemove;
        mArrays.mSlots[un32Removed] = 0;
        --mun32Count;
        // Each entry that follows goes to the first empty slot from its home on. That is the hole, when it
        // lies on the way, or else the slot where the entry is.
        std::uint32_t un32Hole = un32Removed;
        for (std::uint32_t un32Slot = After(un32Hole); mArrays.mSlots[un32Slot]; un32Slot = After(un32Slot)) {
            const Entry entry = EntryAt(un32Slot);
            const std::uint32_t un32Home = Home(entry.mun64Hash);
            std::uint32_t un32Passed = Distance(un32Home, un32Slot);
            if (const std::uint32_t un32ToHole = Distance(un32Home, un32Hole); un32ToHole < un32Passed) {
                un32Passed = un32ToHole;
                mArrays.Put(un32Hole, entry);
                mArrays.mSlots[un32Slot] = 0;
                un32Hole = un32Slot;
            }
            mStats.un32TotalCollision += un32Passed;
            ++mStats.un32TotalRehash;
        }
        // Too much memory is no reason to fail.
        if (mun32Count < Capacity() / 20)
            Resize();
    }

    DUZ_RESULT Resize()
    {
        if (!mfGrowable)
            return DUZ_RESULT_OK;
        const std::uint64_t un64Entries = std::min<std::uint64_t>(std::uint64_t{4} * mun32Count, mun32Max);
        const std::uint32_t un32Capacity = TableSize::ForEntries(static_cast<std::uint32_t>(un64Entries));
        if (un32Capacity == Capacity())
            return DUZ_RESULT_OK;
        try {
            Arrays old(un32Capacity, mfStoreKeys, mRules.KeepsHashes());
            std::swap(old, mArrays);
            for (std::uint32_t un32Old = 0; un32Old < old.mSlots.size(); ++un32Old) {
                if (!old.mSlots[un32Old])
                    continue;
                const Entry entry = EntryAt(old, un32Old);
                std::uint32_t un32Slot = Home(entry.mun64Hash);
                while (mArrays.mSlots[un32Slot])
                    un32Slot = After(un32Slot);
                mArrays.Put(un32Slot, entry);
            }
        } catch (const std::bad_alloc&) {
            return DUZ_RESULT_OUT_OF_MEMORY;
        }
        mStats.un32TotalRehash += mun32Count;
        return DUZ_RESULT_OK;
    }

    void Empty()
    {
        std::fill(mArrays.mSlots.begin(), mArrays.mSlots.end(), 0);
        mun32Count = 0;
        mStats = {};
        Resize();
    }

    void GetStats(DUZ_HASH_STATS& stats) const
    {
        stats = mStats;
        stats.un32MemorySize = static_cast<std::uint32_t>(sizeof(*this) + mArrays.Bytes());
        stats.un32MaxItems = mun32Max;
        stats.un32NbItems = mun32Count;
    }

    static std::uint32_t RequiredMemory(std::uint32_t un32NbEntries, bool fStoreKeys)
    {
        const std::size_t slot = sizeof(DUZ_HASH_VALUE) + (fStoreKeys ? sizeof(Key) : 0);
        return static_cast<std::uint32_t>(sizeof(ProbingTable) + TableSize::ForEntries(un32NbEntries) * slot);
    }

    DUZ_RESULT Validate(bool fVerbose, DUZ_PRINT_CALLBACK pFctPrint, void* pContext) const
    {
        if (!pFctPrint)
            pFctPrint = PrintToStdout;
        if (fVerbose)
            pFctPrint(pContext, "--------------- Database ---------------\n");

        std::uint32_t un32Found = 0;
        bool fError = false;
        for (std::uint32_t un32Slot = 0; un32Slot < Capacity(); ++un32Slot) {
            if (!mArrays.mSlots[un32Slot])
                continue;
            ++un32Found;
            const Key key = KeyAt(mArrays, un32Slot);
            void* const pValue = reinterpret_cast<void*>(ValueAt(un32Slot));
            const std::uint32_t un32Home = Home(EntryAt(un32Slot).mun64Hash);
            if (fVerbose)
                mRules.PrintEntry(pFctPrint, pContext, un32Slot, un32Home, pValue, key);
            std::uint32_t un32Hole = un32Home;
            while (un32Hole != un32Slot && mArrays.mSlots[un32Hole])
                un32Hole = After(un32Hole);
            if (un32Hole != un32Slot) {
                fError = true;
                mRules.PrintUnreachable(pFctPrint, pContext, un32Slot, un32Home, un32Hole, pValue, key);
            }
        }

        if (fVerbose || fError) {
            pFctPrint(pContext, "--------------- stats Database ---------------\n");
            pFctPrint(pContext, "Find %d items, total database items = %d\n", un32Found, mun32Count);
            pFctPrint(pContext, "Stats:\n");
            pFctPrint(pContext, "     un32TotalInserts   = %d\n", mStats.un32TotalInserts);
            pFctPrint(pContext, "     un32TotalFind      = %d\n", mStats.un32TotalFind);
            pFctPrint(pContext, "     un32TotalRemove    = %d\n", mStats.un32TotalRemove);
            pFctPrint(pContext, "     un32TotalCollision = %d\n", mStats.un32TotalCollision);
            pFctPrint(pContext, "     un32TotalRehash    = %d\n", mStats.un32TotalRehash);
            if (KeyRules::REPORTS_COLLISIONS &&
                std::uint64_t{4} * mStats.un32TotalCollision >= mStats.un32TotalInserts)
                pFctPrint(pContext, "     DETECTED HIGH LEVEL OF COLLISIONS\n");
            pFctPrint(pContext, "--------------- end Database ---------------\n");
        }
        return fError ? DUZ_RESULT_FAIL : DUZ_RESULT_OK;
    }

  private:
    struct Entry {
        DUZ_HASH_VALUE mSlot;
        Key mKey;
        std::uint64_t mun64Hash;
    };

    struct Arrays {
        Arrays(std::uint32_t un32Capacity, bool fKeys, bool fHashes)
            : mCapacity(un32Capacity), mSlots(un32Capacity), mKeys(fKeys ? un32Capacity : 0),
              mHashes(fHashes ? un32Capacity : 0)
        {
        }
        void Put(std::uint32_t un32Slot, const Entry& entry)
        {
            mSlots[un32Slot] = entry.mSlot;
            if (!mKeys.empty())
                mKeys[un32Slot] = entry.mKey;
            if (!mHashes.empty())
                mHashes[un32Slot] = static_cast<std::uint32_t>(entry.mun64Hash);
        }
        std::size_t Bytes() const
        {
            return mSlots.size() * sizeof(DUZ_HASH_VALUE) + mKeys.size() * sizeof(Key) +
                   mHashes.size() * sizeof(std::uint32_t);
        }

        Divisor mCapacity;
        std::vector<DUZ_HASH_VALUE> mSlots; // value + 1, so that a cleared slot is an empty one
        std::vector<Key> mKeys;
        // Of the callers' own hash callbacks, whose cost is unknown and which may have no key to read.
        std::vector<std::uint32_t> mHashes;
    };

    std::uint32_t Capacity() const { return mArrays.mCapacity.Value(); }
    std::uint32_t After(std::uint32_t un32Slot) const { return ++un32Slot == Capacity() ? 0 : un32Slot; }
    std::uint32_t Distance(std::uint32_t un32From, std::uint32_t un32To) const
    {
        return un32To >= un32From ? un32To - un32From : un32To + Capacity() - un32From;
    }
    std::uint32_t Home(std::uint64_t un64Hash) const { return mArrays.mCapacity.Divide(un64Hash).mRemainder; }
    bool Matches(std::uint32_t un32Slot, Key key) const
    {
        return mRules.Matches(ValueAt(un32Slot), mfStoreKeys ? &mArrays.mKeys[un32Slot] : nullptr, key);
    }
    Entry EntryAt(std::uint32_t un32Slot) const { return EntryAt(mArrays, un32Slot); }
    // The key is only there when the table keeps it or the hash had to be made from it.
    Entry EntryAt(const Arrays& arrays, std::uint32_t un32Slot) const
    {
        const bool fHashKept = !arrays.mHashes.empty();
        const Key key = mfStoreKeys || !fHashKept ? KeyAt(arrays, un32Slot) : Key{};
        return {arrays.mSlots[un32Slot], key, fHashKept ? arrays.mHashes[un32Slot] : mRules.Hash(key)};
    }
    Key KeyAt(const Arrays& arrays, std::uint32_t un32Slot) const
    {
        return mfStoreKeys ? arrays.mKeys[un32Slot] : mRules.Read(arrays.mSlots[un32Slot] - 1);
    }

    KeyRules mRules;
    Arrays mArrays;
    std::uint32_t mun32Max;
    std::uint32_t mun32Count = 0;
    bool mfStoreKeys = false;
    bool mfGrowable = true;
    DUZ_HASH_STATS mStats{}; // the counters; sizes are filled in when asked for
};
