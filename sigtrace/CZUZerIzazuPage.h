// The tool's own console page. It knows since when the tool runs.
#pragma once

#include "classes/cli/IKPCAFCliPage.h"

class CZUZerIzazu;

class CZUZerIzazuPage : public IKPCAFCliPage {
  public:
    // The controller removes the page before it goes.
    explicit CZUZerIzazuPage(CZUZerIzazu* in_pController) : mpController(in_pController) {}

    // The tool is up.
    DUZ_RESULT Attach();
    std::uint32_t GetRunningMs() const;

    DUZ_RESULT Display() override;
    DUZ_RESULT HandleChoice(int in_nKey, _DUZ_CLI_TOOLS_CMD* io_pCmd, std::uint32_t* out_pfHandled) override;
    DUZ_RESULT ValidateUserInput(_DUZ_CLI_TOOLS_CMD* io_pCmd, std::uint32_t* out_pfValid) override;
    DUZ_RESULT ApplyUserInput(_DUZ_CLI_TOOLS_CMD* io_pCmd) override;
    const char* GetTitle() override;
    std::uint32_t IsEnabled() override;
    void SetEnabled(std::uint32_t in_fEnabled) override;

  private:
    CZUZerIzazu* const mpController;
    // Under the controller's lock:
    std::uint32_t mfEnabled = 0;
    std::uint32_t mun32StartMs = 0;
};
