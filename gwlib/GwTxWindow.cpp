#include "GwTxWindow.h"

void DuzGwTxWindow::Append(std::uint32_t in_un32Sequence, std::uint32_t in_un32Size,
                           std::uint32_t in_un32Limit)
{
    if (mun32Count == mRecords.size()) {
        // Very small messages: the newest record stands for this one too, and leaves when both may.
        Record& Newest = mRecords[(mun32Start + mun32Count - 1) % mRecords.size()];
        if (in_un32Sequence != 0)
            Newest.un32Sequence = in_un32Sequence;
        Newest.un32Size += in_un32Size;
    } else {
        mRecords[(mun32Start + mun32Count) % mRecords.size()] = {in_un32Sequence, in_un32Size};
        ++mun32Count;
    }
    mun64Bytes += in_un32Size;

    while (mun64Bytes - mRecords[mun32Start].un32Size > in_un32Limit) {
        const Record& Oldest = mRecords[mun32Start];
        mun64Bytes -= Oldest.un32Size;
        if (Oldest.un32Sequence != 0)
            mun32Delivered = Oldest.un32Sequence;
        mun32Start = (mun32Start + 1) % DUZ_GW_TX_WINDOW_RECORDS;
        --mun32Count;
    }
}

void DuzGwTxWindow::Clear()
{
    mun32Start = 0;
    mun32Count = 0;
    mun64Bytes = 0;
    mun32Delivered = 0;
}
