// The console manager: owns the pages, and ends the application when a signal asks for it.
//
// There is no console to draw on yet, so it is headless whatever the parameters say: nobody calls the pages,
// and nothing is read from the keyboard.
#pragma once

#include "classes/cli/CKPCAFCliParams.h"
#include "classes/cli/IKPCAFCliPage.h"
#include "classes/common/CKPCAFPtr.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

class CKPCAFQuitSignals;

class CKPCAFCli {
  public:
    // The flag is set when the application shall end. It has to last until Uninit.
    static DUZ_RESULT Init(const CKPCAFCliParams& in_Params, std::atomic<std::uint32_t>* in_pfQuit);
    static DUZ_RESULT SetParam(const CKPCAFCliParams& in_Params, std::atomic<std::uint32_t>* in_pfQuit);
    static DUZ_RESULT Uninit();
    static std::uint32_t IsInitialized();

    // DUZ_RESULT_NOT_READY while there is no console manager.
    static DUZ_RESULT AddPage(CKPCAFPtr<IKPCAFCliPage> in_ptrPage);
    static DUZ_RESULT RemovePage(CKPCAFPtr<IKPCAFCliPage> in_ptrPage);

    ~CKPCAFCli();

  private:
    CKPCAFCli();
    DUZ_RESULT Apply(const CKPCAFCliParams& in_Params, std::atomic<std::uint32_t>* in_pfQuit);

    // Guards the pointer and what it leads to. Never held while a page is called or deleted.
    static std::mutex sMutex;
    static CKPCAFCli* spInstance;

    std::vector<CKPCAFPtr<IKPCAFCliPage>> mPages;
    std::unique_ptr<CKPCAFQuitSignals> mQuitSignals;
};
