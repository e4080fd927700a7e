// The console page of one adapter.
#pragma once

#include "classes/cli/IKPCAFCliPage.h"

class CZUZerIzazuAdapter;

class CZUZerIzazuAdapterPage : public IKPCAFCliPage {
  public:
    // The adapter removes the page before it goes.
    explicit CZUZerIzazuAdapterPage(CZUZerIzazuAdapter* in_pAdapter) : mpAdapter(in_pAdapter) {}

    DUZ_RESULT Display() override;
    DUZ_RESULT HandleChoice(int in_nKey, _DUZ_CLI_TOOLS_CMD* io_pCmd, std::uint32_t* out_pfHandled) override;
    DUZ_RESULT ValidateUserInput(_DUZ_CLI_TOOLS_CMD* io_pCmd, std::uint32_t* out_pfValid) override;
    DUZ_RESULT ApplyUserInput(_DUZ_CLI_TOOLS_CMD* io_pCmd) override;
    const char* GetTitle() override;
    std::uint32_t IsEnabled() override;
    void SetEnabled(std::uint32_t in_fEnabled) override;

  private:
    CZUZerIzazuAdapter* const mpAdapter;
    std::uint32_t mfEnabled = 1; // under the adapter's lock
};
