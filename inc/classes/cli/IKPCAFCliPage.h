// One page of the console. The console manager calls it on the console's thread only.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "utillib/DuzResult.h"

#include <cstdint>

// The console toolkit's.
struct _DUZ_CLI_TOOLS_CMD;
struct DuzCliToolsContext;
using DUZ_CLI_TOOLS_HANDLE = DuzCliToolsContext*;

class IKPCAFCliPage {
  public:
    virtual ~IKPCAFCliPage() = default;

    virtual DUZ_RESULT Display() = 0;
    // A key that the console manager has no use for. The page sets the flag when it took the key; a command
    // that it puts into the record opens a prompt.
    virtual DUZ_RESULT HandleChoice(int in_nKey, _DUZ_CLI_TOOLS_CMD* io_pCmd,
                                    std::uint32_t* out_pfHandled) = 0;
    virtual DUZ_RESULT ValidateUserInput(_DUZ_CLI_TOOLS_CMD* io_pCmd, std::uint32_t* out_pfValid) = 0;
    virtual DUZ_RESULT ApplyUserInput(_DUZ_CLI_TOOLS_CMD* io_pCmd) = 0;
    virtual const char* GetTitle() = 0;
    virtual std::uint32_t IsEnabled() = 0;
    virtual void SetEnabled(std::uint32_t in_fEnabled) = 0;
    virtual CKPCAFString GetHelp() { return {}; }

  protected:
    friend class CKPCAFCli;

    // What the page draws with; null while there is no console to draw on.
    DUZ_CLI_TOOLS_HANDLE mhCliTools = nullptr;
};
