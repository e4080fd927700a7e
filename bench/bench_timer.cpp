// What it costs to arm, disarm and poll while many timers are armed: the timer wheel beside the same service
// from the standard containers, a std::multimap ordered by time with a std::unordered_map that finds a
// context's timer in it.
#include "utillib/DuzTimer.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <map>
#include <random>
#include <unordered_map>
#include <vector>

namespace {

constexpr std::uint32_t LONGEST_DELAY_MS = 60000;
constexpr std::size_t BATCH = 500;
constexpr int BATCHES = 200;
constexpr std::uint32_t POLLS = 10000; // a millisecond apart
constexpr int RUNS = 5;

struct Context {
    std::uint32_t mun32ExpireTime;
};

class Wheel {
  public:
    Wheel() : mhTimer(DUZTimerCreate(0, 1, 0x7FFFFFFF, 0)) {}
    ~Wheel() { DUZTimerDestroy(mhTimer); }
    Wheel(const Wheel&) = delete;
    Wheel& operator=(const Wheel&) = delete;

    void Insert(Context& context) { DUZTimerInsert(mhTimer, context.mun32ExpireTime, &context); }
    void Remove(Context& context) { DUZTimerRemove(mhTimer, &context); }
    std::size_t Poll(std::uint32_t un32Now)
    {
        std::array<void*, 256> expired;
        std::uint32_t un32Count = expired.size();
        DUZTimerPoll(mhTimer, un32Now, &un32Count, expired.data());
        return un32Count;
    }

  private:
    DUZ_TIMER_HANDLE mhTimer;
};

class OrderedMap {
  public:
    void Insert(Context& context)
    {
        const auto [place, fNew] = mPlaces.try_emplace(&context);
        if (fNew)
            place->second = mTimers.emplace(context.mun32ExpireTime, &context);
    }
    void Remove(Context& context)
    {
        if (const auto place = mPlaces.find(&context); place != mPlaces.end()) {
            mTimers.erase(place->second);
            mPlaces.erase(place);
        }
    }
    std::size_t Poll(std::uint32_t un32Now)
    {
        std::array<void*, 256> expired;
        std::size_t count = 0;
        while (!mTimers.empty() && mTimers.begin()->first < un32Now && count < expired.size()) {
            expired[count++] = mTimers.begin()->second;
            mPlaces.erase(mTimers.begin()->second);
            mTimers.erase(mTimers.begin());
        }
        return count;
    }

  private:
    std::multimap<std::uint32_t, Context*> mTimers;
    std::unordered_map<Context*, std::multimap<std::uint32_t, Context*>::iterator> mPlaces;
};

double CpuNs()
{
    timespec now{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) * 1e9 + static_cast<double>(now.tv_nsec);
}

struct Costs {
    double mInsert = 0;
    double mRemove = 0;
    double mPoll = 0;
};

template <typename Timers> Costs Measure(std::size_t nbArmed)
{
    std::mt19937 random(1);
    std::vector<Context> contexts(nbArmed + BATCH);
    std::vector<Context*> order;
    for (Context& context : contexts) {
        context.mun32ExpireTime = 1 + static_cast<std::uint32_t>(random() % LONGEST_DELAY_MS);
        order.push_back(&context);
    }
    std::shuffle(order.begin(), order.end(), random);
    Timers timers;
    for (std::size_t i = BATCH; i < order.size(); ++i)
        timers.Insert(*order[i]);

    // The first contexts in the order are the disarmed ones; each batch disarms as many others.
    Costs costs;
    for (int nBatch = 0; nBatch < BATCHES; ++nBatch) {
        const double start = CpuNs();
        for (std::size_t i = 0; i < BATCH; ++i)
            timers.Insert(*order[i]);
        const double middle = CpuNs();
        costs.mInsert += middle - start;
        for (std::size_t i = 0; i < BATCH; ++i)
            std::swap(order[i], order[random() % order.size()]);
        const double removing = CpuNs();
        for (std::size_t i = 0; i < BATCH; ++i)
            timers.Remove(*order[i]);
        costs.mRemove += CpuNs() - removing;
    }
    costs.mInsert /= BATCHES * static_cast<double>(BATCH);
    costs.mRemove /= BATCHES * static_cast<double>(BATCH);

    std::size_t expired = 0;
    const double start = CpuNs();
    for (std::uint32_t un32Now = 1; un32Now <= POLLS; ++un32Now)
        expired += timers.Poll(un32Now);
    costs.mPoll = (CpuNs() - start) / POLLS;
    if (expired == 0)
        std::puts("no timer expired");
    return costs;
}

double Median(const std::array<Costs, RUNS>& runs, double Costs::*pCost)
{
    std::array<double, RUNS> values;
    std::transform(runs.begin(), runs.end(), values.begin(), [&](const Costs& run) { return run.*pCost; });
    std::sort(values.begin(), values.end());
    return values[RUNS / 2];
}

} // namespace

int main()
{
    for (const std::size_t nbArmed : {1000u, 10000u, 100000u}) {
        std::array<Costs, RUNS> ours;
        std::array<Costs, RUNS> peer;
        for (int nRun = 0; nRun < RUNS; ++nRun) {
            ours[static_cast<std::size_t>(nRun)] = Measure<Wheel>(nbArmed);
            peer[static_cast<std::size_t>(nRun)] = Measure<OrderedMap>(nbArmed);
        }
        for (const auto& [pszName, pCost] :
             {std::pair("insert", &Costs::mInsert), std::pair("remove", &Costs::mRemove),
              std::pair("poll", &Costs::mPoll)}) {
            const double our = Median(ours, pCost);
            const double their = Median(peer, pCost);
            std::printf("timer %s-%zu: ours %.1f ns, peer %.1f ns, ratio %.2f\n", pszName, nbArmed, our,
                        their, their / our);
        }
    }
}
