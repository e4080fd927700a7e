// The framework's exceptions. They are thrown only where no result code can be returned: by constructors and
// by REVUD_DELETE.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "utillib/DuzResult.h"

#include <stdexcept>

class CKPCAFException : public std::logic_error {
  public:
    CKPCAFException(const CKPCAFString& in_strMessage, DUZ_RESULT in_Result)
        : CKPCAFException("CKPCAFException", in_strMessage, in_Result)
    {
    }

    // The name of the exception's type, a colon and a blank, and the message.
    CKPCAFString What() const { return what(); }
    DUZ_RESULT Result() const noexcept { return mResult; }

  protected:
    CKPCAFException(const char* in_pszType, const CKPCAFString& in_strMessage, DUZ_RESULT in_Result)
        : std::logic_error((in_pszType + (": " + in_strMessage)).c_str()), mResult(in_Result)
    {
    }

  private:
    DUZ_RESULT mResult;
};

// An allocation that failed, or an object to be deleted whose allocation header is damaged.
class CKPCAFNewException : public CKPCAFException {
  public:
    CKPCAFNewException(const CKPCAFString& in_strMessage, DUZ_RESULT in_Result)
        : CKPCAFException("CKPCAFNewException", in_strMessage, in_Result)
    {
    }
};
