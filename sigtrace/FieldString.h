// A text out of a message's field of fixed size, which may lack its NUL.
#pragma once

#include "TraceMessages.h"
#include "classes/common/CKPCAFString.h"

template <std::size_t N> CKPCAFString FieldString(const char (&in_Field)[N])
{
    const std::string_view text = DuzFieldText(in_Field);
    CKPCAFString strText;
    strText.AppendData(text.data(), text.size());
    return strText;
}
