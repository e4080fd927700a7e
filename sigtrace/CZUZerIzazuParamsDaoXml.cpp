#include "CZUZerIzazuParamsDaoXml.h"

#include "TraceMessages.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace {

constexpr const char* GET_PARAMS = "CZUZerIzazuParamsDaoXml::GetParams";
constexpr const char* GET_IP_PARAMS = "CZUZerIzazuParamsDaoXml::GetIpParams";

constexpr std::uint32_t TEXT_SIZE = 256;
// As much as the request to the adapter holds: cut, an address would select other traffic.
constexpr std::uint32_t IP_ADDRESS_SIZE = sizeof(_KPB_TUCL_OP_TRACE::szIpAddress);
constexpr std::uint32_t NB_TIMESLOTS = 32;

constexpr std::string_view ETH_PORTS[] = {"eth0", "eth1", "voip0", "voip1", "any"};

// The attributes of one element. After an error, which is logged with the element's line, nothing more is
// read.
class Element {
  public:
    Element(IKPCAFCfgFile& in_File, const char* in_pszFunction, const CKPCAFString& in_strPath,
            const CKPCAFString& in_strName, std::uint32_t in_un32Index)
        : mFile(in_File), mpszFunction(in_pszFunction), mstrPath(in_strPath), mstrName(in_strName),
          mun32Index(in_un32Index)
    {
    }

    CKPCAFString Text(const char* in_pszField, std::uint32_t in_un32Size = TEXT_SIZE)
    {
        char szValue[TEXT_SIZE] = "";
        Get(in_pszField, in_un32Size, szValue);
        return szValue;
    }
    std::uint32_t Number(const char* in_pszField)
    {
        std::uint32_t un32Value = 0;
        Get(in_pszField, &un32Value);
        return un32Value;
    }
    std::uint8_t Flag(const char* in_pszField)
    {
        std::uint8_t fValue = 0;
        Get(in_pszField, &fValue);
        return fValue;
    }
    CKPCAFString Adapter()
    {
        char szValue[TEXT_SIZE] = "";
        if (DuzFailed(mFile.Get(mstrPath, mun32Index, "adapter", TEXT_SIZE, szValue)) || !szValue[0])
            Refuse("adapter", "missing");
        return CKPCAFString(szValue).duz_toupper();
    }

    void Refuse(const char* in_pszField, const char* in_pszWhy = "invalid")
    {
        CKPCAFString strReason;
        strReason.Format("Invalid xml file : %s '%s' value %s", mstrName.c_str(), in_pszField, in_pszWhy);
        Fail(in_pszField, strReason, DUZ_RESULT_FAIL);
    }
    DUZ_RESULT Result() const { return mResult; }

  private:
    template <typename... ARGS> void Get(const char* in_pszField, ARGS... in_Args)
    {
        if (DuzFailed(mResult))
            return;
        const DUZ_RESULT result = mFile.Get(mstrPath, mun32Index, in_pszField, in_Args...);
        if (!DuzFailed(result))
            return;
        CKPCAFString strReason;
        strReason.Format("Invalid xml file : problem with a %s '%s' value", mstrName.c_str(), in_pszField);
        Fail(in_pszField, strReason, result);
    }
    void Fail(const char* in_pszField, CKPCAFString& io_strReason, DUZ_RESULT in_Result)
    {
        std::uint32_t un32Line = 0;
        mFile.GetLineNumber(mstrPath, mun32Index, in_pszField, &un32Line);
        CKPCAFString strPlace;
        io_strReason += strPlace.Format(" (%s:%u)", mFile.GetDbName().c_str(), un32Line);
        mResult = REVUD::LogFailure(mpszFunction, io_strReason, in_Result);
    }

    IKPCAFCfgFile& mFile;
    const char* const mpszFunction;
    const CKPCAFString& mstrPath;
    const CKPCAFString mstrName;
    const std::uint32_t mun32Index;
    DUZ_RESULT mResult = DUZ_RESULT_OK;
};

std::uint32_t Transport(const CKPCAFString& in_strName)
{
    if (Stricmp(in_strName, "udp") == 0)
        return KPB_TUCL_TRACE_TRANSPORT_UDP;
    if (Stricmp(in_strName, "tcp") == 0)
        return KPB_TUCL_TRACE_TRANSPORT_TCP;
    return KPB_TUCL_TRACE_TRANSPORT_NONE;
}

// Adds the place within the trunk to the entity and its name. False when no trunk has such a timeslot.
bool ReadTimeslot(Element& io_Trunk, CZUZerIzazuEntityParams& io_Entity)
{
    const std::uint32_t un32Timeslot = io_Trunk.Number("timeslot");
    if (un32Timeslot >= NB_TIMESLOTS) {
        io_Trunk.Refuse("timeslot");
        return false;
    }
    io_Entity.mun32TimeslotMask = 1u << un32Timeslot;
    io_Entity.mun8TimeslotBitMask = static_cast<std::uint8_t>(io_Trunk.Number("mask"));
    CKPCAFString strPlace;
    io_Entity.mstrEntityName +=
        strPlace.Format("_%08X_%02x", io_Entity.mun32TimeslotMask, unsigned{io_Entity.mun8TimeslotBitMask});
    return true;
}

} // namespace

// Elements that name an adapter and list its trunks.
struct CZUZerIzazuParamsDaoXml::TrunkSection {
    _ZUZERIZAZU_ENTITY_TYPE Type;
    const char* pszName;
    std::uint8_t CZUZerIzazuEntityParams::*pFlag; // the flag that it has, or null,
    const char* pszFlag;                          // and its attribute
    bool fTimeslots;                              // a trunk's entity lies in one timeslot, not in the whole
};

constexpr CZUZerIzazuParamsDaoXml::TrunkSection CZUZerIzazuParamsDaoXml::TRUNK_SECTIONS[] = {
    {ZUZERIZAZU_ENTITY_TYPE_SS7, "ss7", &CZUZerIzazuEntityParams::mfCapFile, "capfile", true},
    {ZUZERIZAZU_ENTITY_TYPE_ISDN, "isdn", nullptr, nullptr, true},
    {ZUZERIZAZU_ENTITY_TYPE_CASR2, "casr2", &CZUZerIzazuEntityParams::mfExtended, "extended", false},
    {ZUZERIZAZU_ENTITY_TYPE_LAPD, "lapd", &CZUZerIzazuEntityParams::mfCapFile, "capfile", true},
};

CZUZerIzazuParamsDaoXml::CZUZerIzazuParamsDaoXml(CKPCAFPtr<IKPCAFCfgFile> in_pConfigFile,
                                                 const char* in_pszRoot)
    : mpConfigFile(std::move(in_pConfigFile)), mstrSignalingPath(in_pszRoot + CKPCAFString(":signaling:"))
{
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::CheckStore(const char* in_pszFunction) const
{
    if (!mpConfigFile)
        return REVUD::LogFailure(in_pszFunction, "NULL in_pConfigFile passed to constructor!",
                                 DUZ_RESULT_INVALID_STATE);
    if (!mpConfigFile->IsOpened())
        return REVUD::LogFailure(in_pszFunction, "in_pConfigFile from constructor has not been opened",
                                 DUZ_RESULT_INVALID_STATE);
    return DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::Count(const char* in_pszFunction, const CKPCAFString& in_strPath,
                                          std::uint32_t& out_un32Count) const
{
    const DUZ_RESULT result = mpConfigFile->GetCount(in_strPath, &out_un32Count);
    return DuzFailed(result) ? REVUD::LogFailure(in_pszFunction, "Can't read in xml file", result) : result;
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::Init()
{
    return CheckStore("CZUZerIzazuParamsDaoXml::Init");
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::GetParams(CZUZerIzazuParams& io_Params)
{
    mfComplete = false;
    return REVUD::CatchToResult(GET_PARAMS, [&] {
        DUZ_RESULT result = CheckStore(GET_PARAMS);
        if (DuzFailed(result))
            return result;
        mfComplete = true;
        result = GetNamed(io_Params);
        for (const TrunkSection& section : TRUNK_SECTIONS)
            if (!DuzFailed(result))
                result = GetTrunks(section, io_Params);
        if (!DuzFailed(result)) {
            for (const char* const pszName : {"ip", "sip"})
                if (DuzFailed(GetIpParams(mstrSignalingPath + pszName, io_Params)))
                    mfComplete = false;
            result = GetH248(io_Params);
        }
        if (DuzFailed(result))
            mfComplete = false;
        return result;
    });
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::GetNamed(CZUZerIzazuParams& io_Params)
{
    const CKPCAFString strPath = mstrSignalingPath + "sysmgr";
    std::uint32_t un32Count = 0;
    DUZ_RESULT result = Count(GET_PARAMS, strPath, un32Count);
    for (std::uint32_t i = 0; i < un32Count && !DuzFailed(result); ++i) {
        CZUZerIzazuEntityParams entity;
        entity.mun32Type = ZUZERIZAZU_ENTITY_TYPE_SYSMGR;
        char szName[TEXT_SIZE] = "";
        mpConfigFile->Get(strPath, i, "name", TEXT_SIZE, szName); // may be missing
        entity.mstrEntityName = CKPCAFString(szName).duz_toupper();

        Element element(*mpConfigFile, GET_PARAMS, strPath, "sysmgr", i);
        entity.mstrGroupName = element.Text("grpname");
        entity.mfCapFile = element.Flag("capfile");
        if (entity.mstrGroupName == "")
            entity.mstrGroupName = entity.mstrEntityName;
        result = element.Result();
        if (!DuzFailed(result))
            io_Params.mEntities.push_back(entity);
    }
    return result;
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::GetTrunks(const TrunkSection& in_Section, CZUZerIzazuParams& io_Params)
{
    const CKPCAFString strPath = mstrSignalingPath + in_Section.pszName;
    const CKPCAFString strTrunkName = in_Section.pszName + CKPCAFString(":trunk");
    std::uint32_t un32Count = 0;
    DUZ_RESULT result = Count(GET_PARAMS, strPath, un32Count);
    for (std::uint32_t i = 0; i < un32Count && !DuzFailed(result); ++i) {
        CZUZerIzazuEntityParams entity;
        entity.mun32Type = in_Section.Type;
        Element element(*mpConfigFile, GET_PARAMS, strPath, in_Section.pszName, i);
        entity.mstrAdapterName = element.Adapter();
        entity.mstrGroupName = element.Text("grpname");
        if (in_Section.pFlag)
            entity.*in_Section.pFlag = element.Flag(in_Section.pszFlag);
        if (DuzFailed(element.Result()))
            return element.Result();

        CKPCAFString strTrunkPath;
        strTrunkPath.Format("%s:[%u]:trunk", strPath.c_str(), i);
        std::uint32_t un32NbTrunks = 0;
        result = Count(GET_PARAMS, strTrunkPath, un32NbTrunks);
        for (std::uint32_t j = 0; j < un32NbTrunks && !DuzFailed(result); ++j) {
            Element trunk(*mpConfigFile, GET_PARAMS, strTrunkPath, strTrunkName, j);
            entity.mun32Trunk = trunk.Number("idx");
            entity.mstrEntityName.Format("%s_trk_%02u", in_Section.pszName, entity.mun32Trunk);
            if (in_Section.fTimeslots && !ReadTimeslot(trunk, entity)) {
                mfComplete = false; // but all others can be traced
                continue;
            }
            result = trunk.Result();
            if (DuzFailed(result))
                break;
            // The further trunks follow the first one.
            if (entity.mstrGroupName == "")
                entity.mstrGroupName = entity.mstrAdapterName + "_" + entity.mstrEntityName;
            io_Params.mEntities.push_back(entity);
        }
    }
    return result;
}

DUZ_RESULT CZUZerIzazuParamsDaoXml::GetIpParams(const CKPCAFString& in_strPath, CZUZerIzazuParams& io_Params)
{
    return REVUD::CatchToResult(GET_IP_PARAMS, [&] {
        std::uint32_t un32Count = 0;
        DUZ_RESULT result = Count(GET_IP_PARAMS, in_strPath, un32Count);
        for (std::uint32_t i = 0; i < un32Count && !DuzFailed(result); ++i) {
            CZUZerIzazuEntityParams entity;
            entity.mun32Type = ZUZERIZAZU_ENTITY_TYPE_SIP;
            Element group(*mpConfigFile, GET_IP_PARAMS, in_strPath, "ip", i);
            Element element(*mpConfigFile, GET_IP_PARAMS, in_strPath, "sip", i);
            entity.mstrAdapterName = element.Adapter();
            entity.mstrGroupName = group.Text("grpname");
            entity.mstrEthPort = element.Text("ethport").duz_tolower();
            if (!DuzFailed(element.Result()) &&
                std::ranges::find(ETH_PORTS, entity.mstrEthPort.c_str()) == std::end(ETH_PORTS))
                element.Refuse("ethport");
            entity.mun32Transport = Transport(element.Text("transport"));
            entity.mstrIpMask = element.Text("ipmask", IP_ADDRESS_SIZE);
            entity.mun32Port = element.Number("port");
            entity.mfCapFile = element.Flag("capfile");

            entity.mstrEntityName.Format("sip_%s_%s_%u", entity.mstrEthPort.c_str(),
                                         entity.mstrIpMask.c_str(), entity.mun32Port);
            if (entity.mstrGroupName == "")
                entity.mstrGroupName = entity.mstrAdapterName + "_" + entity.mstrEntityName;
            result = DuzFailed(element.Result()) ? element.Result() : group.Result();
            if (!DuzFailed(result))
                io_Params.mEntities.push_back(entity);
        }
        return result;
    });
}

// There is one setting for all providers: several would contradict each other.
DUZ_RESULT CZUZerIzazuParamsDaoXml::GetH248(CZUZerIzazuParams& io_Params)
{
    const CKPCAFString strPath = mstrSignalingPath + "h248";
    std::uint32_t un32Count = 0;
    const DUZ_RESULT result = Count(GET_PARAMS, strPath, un32Count);
    if (DuzFailed(result) || un32Count != 1)
        return result;
    CZUZerIzazuEntityParams entity;
    entity.mun32Type = ZUZERIZAZU_ENTITY_TYPE_H248;
    Element element(*mpConfigFile, GET_PARAMS, strPath, "h248", 0);
    entity.mfCapFile = element.Flag("capfile");
    if (!DuzFailed(element.Result()))
        io_Params.mEntities.push_back(entity);
    return element.Result();
}
