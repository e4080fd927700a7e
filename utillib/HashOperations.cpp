// The calls that work alike on both kinds of hash tables, written once.
#include "HashTables.h"

#define DUZ_HASH_OPERATIONS(PREFIX, TABLE, RESULT_OF_STATS_TO_NOWHERE)                                       \
    DUZ_RESULT PREFIX##Destroy(TABLE* in_hHash)                                                              \
    {                                                                                                        \
        const std::unique_ptr<TABLE> owned(in_hHash);                                                        \
        return in_hHash ? DUZ_RESULT_OK : DUZ_RESULT_NULL_PARAM;                                             \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Insert(TABLE* in_hHash, TABLE::Key in_Key, DUZ_HASH_VALUE in_Value)                   \
    {                                                                                                        \
        return in_hHash ? in_hHash->Insert(in_Key, in_Value) : DUZ_RESULT_NULL_PARAM;                        \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Find(TABLE* in_hHash, TABLE::Key in_Key, DUZ_HASH_VALUE* out_pValue)                  \
    {                                                                                                        \
        if (in_hHash)                                                                                        \
            return in_hHash->Find(in_Key, out_pValue);                                                       \
        if (out_pValue)                                                                                      \
            *out_pValue = 0;                                                                                 \
        return DUZ_RESULT_NULL_PARAM;                                                                        \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Remove(TABLE* in_hHash, TABLE::Key in_Key, DUZ_HASH_VALUE* out_pValue)                \
    {                                                                                                        \
        if (in_hHash)                                                                                        \
            return in_hHash->Remove(in_Key, out_pValue);                                                     \
        if (out_pValue)                                                                                      \
            *out_pValue = 0;                                                                                 \
        return DUZ_RESULT_NULL_PARAM;                                                                        \
    }                                                                                                        \
    DUZ_RESULT PREFIX##FindInternal(TABLE* in_hHash, TABLE::Key in_Key, std::uint32_t* out_pun32Slot)        \
    {                                                                                                        \
        if (!in_hHash || !out_pun32Slot)                                                                     \
            return DUZ_RESULT_NULL_PARAM;                                                                    \
        *out_pun32Slot = in_hHash->FindSlot(in_Key);                                                         \
        return *out_pun32Slot == TABLE::NO_SLOT ? DUZ_RESULT_NOT_FOUND : DUZ_RESULT_OK;                      \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Resize(TABLE* in_hHash)                                                               \
    {                                                                                                        \
        return in_hHash ? in_hHash->Resize() : DUZ_RESULT_NULL_PARAM;                                        \
    }                                                                                                        \
    DUZ_RESULT PREFIX##EmptyInternal(TABLE* in_hHash)                                                        \
    {                                                                                                        \
        if (!in_hHash)                                                                                       \
            return DUZ_RESULT_NULL_PARAM;                                                                    \
        in_hHash->Empty();                                                                                   \
        return DUZ_RESULT_OK;                                                                                \
    }                                                                                                        \
    std::uint32_t PREFIX##GetCount(TABLE* in_hHash)                                                          \
    {                                                                                                        \
        return in_hHash ? in_hHash->Count() : 0xFFFFFFFF;                                                    \
    }                                                                                                        \
    DUZ_RESULT PREFIX##GetStats(TABLE* in_hHash, DUZ_HASH_STATS* out_pStats)                                 \
    {                                                                                                        \
        if (!in_hHash)                                                                                       \
            return DUZ_RESULT_NULL_PARAM;                                                                    \
        if (!out_pStats)                                                                                     \
            return RESULT_OF_STATS_TO_NOWHERE;                                                               \
        in_hHash->GetStats(*out_pStats);                                                                     \
        return DUZ_RESULT_OK;                                                                                \
    }                                                                                                        \
    std::uint32_t PREFIX##GetReqMemory(std::uint32_t in_un32NbEntries, bool in_fStoreKeys)                   \
    {                                                                                                        \
        return TABLE::RequiredMemory(in_un32NbEntries, in_fStoreKeys);                                       \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Validate(TABLE* in_hHash, bool in_fVerbose, DUZ_PRINT_CALLBACK in_pFctPrint,          \
                                void* in_pPrintContext)                                                      \
    {                                                                                                        \
        return in_hHash ? in_hHash->Validate(in_fVerbose, in_pFctPrint, in_pPrintContext)                    \
                        : DUZ_RESULT_NULL_PARAM;                                                             \
    }                                                                                                        \
    DUZ_RESULT PREFIX##SetCreateFileLine(TABLE*, const char*, std::uint32_t)                                 \
    {                                                                                                        \
        return DUZ_RESULT_OK;                                                                                \
    }

DUZ_HASH_OPERATIONS(DUZHash, DuzHash, DUZ_RESULT_OK)
DUZ_HASH_OPERATIONS(DUZHash64, DuzHash64, DUZ_RESULT_NOT_FOUND)
