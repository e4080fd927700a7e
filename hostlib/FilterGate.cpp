#include "FilterGate.h"

#include "Filter.h"

#include <chrono>
#include <thread>

// The sender counts itself and then looks whether the gate is closed; the closer does it the other way round.
// So one of them always sees the other.
DuzFilterGate::Reader::Reader(DuzFilterGate& io_Gate)
    : mpun32Inside(&io_Gate.maCounters[DuzThisThread() % io_Gate.maCounters.size()].un32Inside)
{
    mpun32Inside->fetch_add(1);
    if (io_Gate.mun32NbClosed.load() != 0) {
        mpun32Inside->fetch_sub(1, std::memory_order_release);
        mpun32Inside = nullptr;
    }
}

DuzFilterGate::Closed::Closed(DuzFilterGate& io_Gate) : mGate(io_Gate)
{
    mGate.mun32NbClosed.fetch_add(1);
    for (const Counter& counter : mGate.maCounters) {
        // They leave within a microsecond, unless they have lost the processor.
        for (int nTries = 0; counter.un32Inside.load() != 0; ++nTries)
            if (nTries > 1000)
                std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
}

DuzFilterGate::Closed::~Closed()
{
    mGate.mun32NbClosed.fetch_sub(1);
}
