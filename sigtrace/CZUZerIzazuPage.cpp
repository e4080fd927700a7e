#include "CZUZerIzazuPage.h"

#include "CZUZerIzazu.h"
#include "utillib/DuzPlatform.h"

DUZ_RESULT CZUZerIzazuPage::Attach()
{
    mfEnabled = 1;
    mun32StartMs = DUZGetClock();
    return DUZ_RESULT_OK;
}

std::uint32_t CZUZerIzazuPage::GetRunningMs() const
{
    return DUZGetClock() - mun32StartMs;
}

// There is no console to draw on yet, so the page has nothing to show and takes no keys.
DUZ_RESULT CZUZerIzazuPage::Display()
{
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuPage::HandleChoice(int, _DUZ_CLI_TOOLS_CMD*, std::uint32_t*)
{
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuPage::ValidateUserInput(_DUZ_CLI_TOOLS_CMD*, std::uint32_t*)
{
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuPage::ApplyUserInput(_DUZ_CLI_TOOLS_CMD*)
{
    return DUZ_RESULT_OK;
}

const char* CZUZerIzazuPage::GetTitle()
{
    return "SigTrace";
}

std::uint32_t CZUZerIzazuPage::IsEnabled()
{
    const CKPCAFMutexAutoGetGive lock(&mpController->mMutex);
    return mfEnabled;
}

void CZUZerIzazuPage::SetEnabled(std::uint32_t in_fEnabled)
{
    const CKPCAFMutexAutoGetGive lock(&mpController->mMutex);
    mfEnabled = in_fEnabled;
}
