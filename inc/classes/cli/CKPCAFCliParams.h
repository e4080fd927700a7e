// What can be set about the console, in the order of the console toolkit's own parameters.
#pragma once

#include <cstdint>

struct CKPCAFCliParams {
    std::uint32_t mun32MaxPromptLines = 2;
    std::uint32_t mfShowLogWindow = 1;
    std::uint32_t mfHideCommandLine = 0;
    std::uint32_t mun32MinRefreshMs = 50;
    std::uint32_t mun32MaxRefreshMs = 250;
    std::uint32_t mun32ClsDelay = 10; // seconds
    std::uint32_t mfLowPriority = 1;
    std::uint32_t mfRemoteControl = 0;
    std::uint32_t mun32LogLines = 10000;
    std::uint32_t mfSignals = 1;  // signals end the application in good order
    std::uint32_t mfHeadless = 0; // neither reads the keyboard nor draws
};
