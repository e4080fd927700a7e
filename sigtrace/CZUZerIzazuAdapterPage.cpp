#include "CZUZerIzazuAdapterPage.h"

#include "CZUZerIzazuAdapter.h"

// There is no console to draw on yet, so the page has nothing to show and takes no keys.
DUZ_RESULT CZUZerIzazuAdapterPage::Display()
{
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuAdapterPage::HandleChoice(int, _DUZ_CLI_TOOLS_CMD*, std::uint32_t*)
{
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuAdapterPage::ValidateUserInput(_DUZ_CLI_TOOLS_CMD*, std::uint32_t*)
{
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuAdapterPage::ApplyUserInput(_DUZ_CLI_TOOLS_CMD*)
{
    return DUZ_RESULT_OK;
}

const char* CZUZerIzazuAdapterPage::GetTitle()
{
    return mpAdapter->GetAdapterName();
}

std::uint32_t CZUZerIzazuAdapterPage::IsEnabled()
{
    const CKPCAFMutexAutoGetGive lock(&mpAdapter->mMutex);
    return mfEnabled;
}

void CZUZerIzazuAdapterPage::SetEnabled(std::uint32_t in_fEnabled)
{
    const CKPCAFMutexAutoGetGive lock(&mpAdapter->mMutex);
    mfEnabled = in_fEnabled;
}
