// The wall clock of the test program, which can be moved: to reach midnight, or a known date.
#pragma once

#include <ctime>

void MoveClock(std::time_t seconds);
void SetClock(std::time_t seconds);
