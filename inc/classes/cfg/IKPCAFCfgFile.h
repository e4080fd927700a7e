// A configuration file whose values are found by paths.
//
// A path names elements from the root down, with ':' between them: "tool:params:log". Each name stands for
// the first child of that name, unless an index in square brackets follows: "tool:trunks:[2]:trunk" are the
// trunks of the third trunks element. Where an element index is asked for, it selects among the elements of
// the path's last name, from 0.
//
// A value that can't be read is DUZ_RESULT_NOT_FOUND, without an open file DUZ_RESULT_INVALID_OPERATION.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "utillib/DuzResult.h"

#include <cstdint>

enum _CKPCAF_CFG_MODE : std::uint32_t {
    CKPCAF_CFG_MODE_READ = 0,
};

class IKPCAFCfgFile {
  public:
    virtual ~IKPCAFCfgFile() = default;

    // Names the file that the next Open reads.
    virtual DUZ_RESULT SetDbName(const CKPCAFString& in_strFileName) = 0;
    virtual CKPCAFString GetDbName() = 0;
    // What is wrong with the file is logged with its name and line.
    virtual DUZ_RESULT Open(_CKPCAF_CFG_MODE in_Mode) = 0;
    virtual std::uint32_t IsOpened() = 0;
    virtual DUZ_RESULT Close() = 0;

    // How many elements the path designates. Always succeeds: 0 when there is nothing.
    virtual DUZ_RESULT GetCount(const char* in_pszPath, std::uint32_t* out_pun32Count) = 0;

    // A text has to be shorter than the maximum length; otherwise, and when there is none, the buffer is
    // empty.
    virtual DUZ_RESULT Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                           std::uint32_t in_un32FieldValueMaximumLength, char* out_pszValue) = 0;
    // Decimal, hexadecimal after 0x, octal after 0; what is no number is 0.
    virtual DUZ_RESULT Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                           std::uint32_t* out_pun32Value) = 0;
    // 0 for "false", "off", "no" and "0" in any case, 1 for everything else.
    virtual DUZ_RESULT Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                           std::uint8_t* out_pfValue) = 0;

    // The line of the element (of the end of its start tag, where that has several lines). The field is for
    // stores that know its own line.
    virtual DUZ_RESULT GetLineNumber(const char* in_pszPath, std::uint32_t in_un32Index,
                                     const char* in_pszField, std::uint32_t* out_pun32Line) = 0;
};
