#include "CZUZerIzazuGrp.h"

#include "AppendFormat.h"
#include "Casr2Text.h"
#include "GrpFileName.h"
#include "GrpStdout.h"
#include "IpRecord.h"
#include "IuaRecord.h"
#include "LapdRecord.h"
#include "Mtp2Record.h"
#include "PacketText.h"
#include "classes/common/CKPCAFDateTime.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzPlatform.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

namespace {

constexpr std::uint64_t MAX_FILE_SIZE = 0xA00000;
// A folder that is missing, or a disk that is full, may be mended while the trace runs.
constexpr std::uint32_t OPEN_RETRY_MS = 1000;

const char* TypeName(_ZUZERIZAZU_ENTITY_TYPE type)
{
    switch (type) {
    case ZUZERIZAZU_ENTITY_TYPE_SS7:
        return "SS7";
    case ZUZERIZAZU_ENTITY_TYPE_ISDN:
        return "ISDN";
    case ZUZERIZAZU_ENTITY_TYPE_SIP:
        return "SIP";
    case ZUZERIZAZU_ENTITY_TYPE_CASR2:
        return "CASR2";
    case ZUZERIZAZU_ENTITY_TYPE_H248:
        return "H248";
    case ZUZERIZAZU_ENTITY_TYPE_LAPD:
        return "LAPD";
    default:
        return "Unk";
    }
}

template <typename T> std::span<const std::uint8_t> BytesOf(const T& record)
{
    return {reinterpret_cast<const std::uint8_t*>(&record), sizeof(record)};
}

std::span<const std::uint8_t> BytesOf(const std::string& text)
{
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

DUZ_RESULT WriteTo(CKPCAFFile& file, std::span<const std::uint8_t> bytes, std::uint32_t* out_pun32Kept)
{
    *out_pun32Kept = static_cast<std::uint32_t>(bytes.size());
    return file.Write(bytes.data(), out_pun32Kept);
}

} // namespace

CZUZerIzazuGrp::CZUZerIzazuGrp() = default;

CZUZerIzazuGrp::~CZUZerIzazuGrp()
{
    CloseFile(); // logs what fails
}

// --- Output --------------------------------------------------------------------------------------------

// CAS R2 events are no packets: they are text, whatever the group was asked for.
bool CZUZerIzazuGrp::IsCapture() const
{
    return mfCapFile != 0 && mun32Type != ZUZERIZAZU_ENTITY_TYPE_CASR2;
}

std::uint32_t CZUZerIzazuGrp::GetLinkType() const
{
    switch (mun32Type) {
    case ZUZERIZAZU_ENTITY_TYPE_SS7:
        return PCAP_LINK_MTP2_WITH_PHDR;
    case ZUZERIZAZU_ENTITY_TYPE_ISDN:
    case ZUZERIZAZU_ENTITY_TYPE_LAPD:
        return mfOldIsdn ? PCAP_LINK_LINUX_LAPD : PCAP_LINK_ETHERNET;
    default:
        return PCAP_LINK_ETHERNET;
    }
}

DUZ_RESULT CZUZerIzazuGrp::JoinOutput()
{
    if (!mfStdout || mpStdout)
        return DUZ_RESULT_OK;
    return REVUD::CatchToResult("CZUZerIzazuGrp::JoinOutput", [&] {
        mpStdout = GrpStdout::Join(IsCapture() ? GetLinkType() : GRP_STDOUT_TEXT, mpfQuit);
        if (mpStdout)
            return DUZ_RESULT_OK;
        CKPCAFString strReason;
        strReason.Format("Group %s can't be written to the standard output, which carries another format",
                         mstrGroupName.c_str());
        return REVUD::LogFailure("CZUZerIzazuGrp::JoinOutput", strReason, DUZ_RESULT_FAIL);
    });
}

CZUZerIzazuEntityParams& CZUZerIzazuGrp::AddEntity(const CZUZerIzazuEntityParams& in_Entity)
{
    CZUZerIzazuEntityParams& entity =
        *mEntities.emplace_back(std::make_unique<CZUZerIzazuEntityParams>(in_Entity));
    // Links of different groups may share the standard output.
    mun32LastLinkNumber = (mpStdout ? mpStdout->mun32LastLinkNumber : mun32LastLinkNumber) + 1;
    if (mpStdout)
        mpStdout->mun32LastLinkNumber = mun32LastLinkNumber;
    entity.mun32LinkNumber = mun32LastLinkNumber;
    return entity;
}

DUZ_RESULT CZUZerIzazuGrp::CreateNewFile()
{
    if (mfOpenFailed && DUZGetClock() - mun32OpenFailedMs < OPEN_RETRY_MS)
        return DUZ_RESULT_OK;
    const DUZ_RESULT result = OpenNextFile();
    const bool fFailedBefore = std::exchange(mfOpenFailed, DuzFailed(result));
    if (mfOpenFailed)
        mun32OpenFailedMs = DUZGetClock();
    else if (fFailedBefore)
        LogWritingAgain();
    return result;
}

DUZ_RESULT CZUZerIzazuGrp::OpenNextFile()
{
    std::string path = ":STDOUT:";
    std::shared_ptr<CKPCAFFile> pFile;
    DUZ_RESULT result = DUZ_RESULT_OK;
    if (mfStdout) {
        if (!mpStdout && (mfOpenFailed || DuzFailed(JoinOutput())))
            return DUZ_RESULT_FAIL;
        pFile = {mpStdout, &mpStdout->mFile};
    } else {
        const std::string stem =
            GrpFileStem({mstrGroupName.c_str(), mstrGroupName.length()}, mfTrustedName != 0);
        pFile = std::make_shared<CKPCAFFile>();
        // The "x" refuses a name that exists, so that no earlier trace is lost.
        for (;; ++mun32FileIndex) {
            path = GrpFileName(stem, mun32FileIndex, IsCapture() ? "cap" : "log");
            result = pFile->Open(path.c_str(), IsCapture() ? "wbx" : "wx");
            if (!DuzFailed(result) || errno != EEXIST)
                break;
        }
    }
    if (!DuzFailed(result)) {
        mpFile = pFile;
        mun64FileSize = 0;
        result = WriteFileHeader();
        if (DuzFailed(result) && !mfStdout) {
            // Without its header it would be no capture.
            mpFile->Close();
            mpFile.reset();
            ::unlink(path.c_str());
        }
    }
    if (DuzFailed(result) && !mfStdout) {
        if (!mfOpenFailed) {
            CKPCAFString strReason;
            strReason.Format("Failed to open %s file.", path.c_str());
            REVUD::LogFailure("CZUZerIzazuGrp::CreateNewFile", strReason, result);
        }
        return result;
    }
    mstrFileName = path.c_str();
    ++mun32FileIndex;
    mfWriteFailed = false;
    return DUZ_RESULT_OK;
}

// At once on disk, so that a file that exists can be opened by an analyser.
DUZ_RESULT CZUZerIzazuGrp::WriteFileHeader()
{
    std::uint32_t un32Kept = 0;
    if (IsCapture()) {
        if (mpStdout && std::exchange(mpStdout->mfHeaderWritten, true))
            return DUZ_RESULT_OK;
        PcapFileHeader header;
        header.un32LinkType = GetLinkType();
        WriteTo(*mpFile, BytesOf(header), &un32Kept);
    } else {
        mText.clear();
        AppendFormat(mText, "// Creation date: %s\n// Group name: %s, type: %s\n",
                     CKPCAFDateTime().ToString(nullptr).c_str(), mstrGroupName.c_str(), TypeName(mun32Type));
        for (const auto& pEntity : mEntities) {
            mText += "//               ";
            if (mun32Type != ZUZERIZAZU_ENTITY_TYPE_H248)
                AppendFormat(mText, "%s:", pEntity->mstrAdapterName.c_str());
            AppendFormat(mText, "%s\n", pEntity->mstrEntityName.c_str());
        }
        mText += "\n\n\n";
        WriteTo(*mpFile, BytesOf(mText), &un32Kept);
    }
    mun64FileSize = un32Kept;
    return mpFile->Flush();
}

DUZ_RESULT CZUZerIzazuGrp::CloseFile()
{
    if (!mpFile)
        return DUZ_RESULT_OK;
    return REVUD::CatchToResult("CZUZerIzazuGrp::CloseFile", [&] {
        const std::uint32_t un32Unwritten = DuzFailed(mpFile->Flush()) ? mpFile->GetNbGathered() : 0;
        if (!IsCapture())
            mpFile->Write("\n\n[END]\n");
        // Other groups may go on writing to the standard output.
        const DUZ_RESULT result = mfStdout ? mpFile->Flush() : mpFile->Close();
        mpFile.reset();
        mpStdout.reset();
        if (!DuzFailed(result))
            return DUZ_RESULT_OK;
        mun64LostPackets += un32Unwritten;
        CKPCAFString strReason;
        strReason.Format("Failed to write the end of %s, %u packets lost", mstrFileName.c_str(),
                         un32Unwritten);
        return REVUD::LogFailure("CZUZerIzazuGrp::CloseFile", strReason, result);
    });
}

DUZ_RESULT CZUZerIzazuGrp::ForceLogRotation()
{
    if (!mpFile || mfStdout)
        return DUZ_RESULT_OK;
    REVUD::LogTrace(KPMSG, "Close log file %s for group=%s ", mstrFileName.c_str(), mstrGroupName.c_str());
    const DUZ_RESULT result = CloseFile();
    mstrFileName.Clear();
    return result;
}

void CZUZerIzazuGrp::FlushIdle()
{
    if (mpFile)
        NoteResult(mpFile->Flush());
}

void CZUZerIzazuGrp::RotateIfDue()
{
    // While the disk is full, a new file would only lose what waits for the old one.
    if (mpFile && mun64FileSize > MAX_FILE_SIZE && !mfStdout && !mfWriteFailed) {
        NoteResult(mpFile->Flush());
        if (!mfWriteFailed)
            CloseFile();
    }
    if (!mpFile)
        CreateNewFile();
}

// --- Records -------------------------------------------------------------------------------------------

bool CZUZerIzazuGrp::BeginRecord(CZUZerIzazuEntityParams& io_Entity, std::uint32_t in_un32Kind)
{
    RotateIfDue();
    switch (in_un32Kind) {
    case RECORD_RECEIVED:
        ++mun32RxPackets;
        ++io_Entity.mun32RxPackets;
        break;
    case RECORD_SENT:
        ++mun32TxPackets;
        ++io_Entity.mun32TxPackets;
        break;
    default:
        ++mun32OtherPackets;
        ++io_Entity.mun32OtherPackets;
    }
    if (mun32StartTime == 0)
        mun32StartTime = static_cast<std::uint32_t>(std::time(nullptr));
    if (!mpFile)
        ++mun64LostPackets;
    return mpFile != nullptr;
}

void CZUZerIzazuGrp::WriteRecord(std::span<const std::uint8_t> in_Record)
{
    std::uint32_t un32Kept = 0;
    const DUZ_RESULT result = WriteTo(*mpFile, in_Record, &un32Kept);
    mun64FileSize += un32Kept;
    if (un32Kept == 0)
        ++mun64LostPackets;
    NoteResult(result);
}

void CZUZerIzazuGrp::WriteText()
{
    WriteRecord(BytesOf(mText));
}

void CZUZerIzazuGrp::NoteResult(DUZ_RESULT in_Result)
{
    if (DuzFailed(in_Result) == mfWriteFailed)
        return;
    const int nError = errno;
    mfWriteFailed = !mfWriteFailed;
    if (mfWriteFailed)
        REVUD::LogTrace(KPERR, "Failed to write to %s for group=%s: %s", mstrFileName.c_str(),
                        mstrGroupName.c_str(), std::strerror(nError));
    else
        LogWritingAgain();
}

void CZUZerIzazuGrp::LogWritingAgain() const
{
    REVUD::LogTrace(KPMSG, "Writing to %s again for group=%s, %llu packets lost", mstrFileName.c_str(),
                    mstrGroupName.c_str(), static_cast<unsigned long long>(mun64LostPackets));
}

template <typename CAPTURE, typename TEXT>
DUZ_RESULT CZUZerIzazuGrp::WritePacket(const char* in_pszFunction, CZUZerIzazuEntityParams& io_Entity,
                                       bool in_fSent, std::span<const std::uint8_t> in_Packet,
                                       std::size_t in_MaxCaptured, CAPTURE in_Capture, TEXT in_Text)
{
    return REVUD::CatchToResult(in_pszFunction, [&] {
        if (!BeginRecord(io_Entity, in_fSent ? RECORD_SENT : RECORD_RECEIVED))
            return DUZ_RESULT_OK;
        if (IsCapture()) {
            timespec now;
            clock_gettime(CLOCK_REALTIME, &now);
            PcapRecord record;
            const std::span<const std::uint8_t> captured = PcapCut(in_Packet, in_MaxCaptured);
            in_Capture(record, captured);
            WriteRecord(record.Finish(now, in_Packet.size() - captured.size()));
        } else {
            char szDate[64], szTime[64];
            CKPCAFDateTime::GetStringDateTime(szDate, szTime, 1);
            mText.clear();
            AppendFormat(mText, "%s_%s  // %40s %s  length=%zu\n", szDate, szTime,
                         io_Entity.mstrEntityName.c_str(), in_fSent ? "----->" : "<-----", in_Packet.size());
            in_Text(mText);
            WriteText();
        }
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CZUZerIzazuGrp::WriteSs7PacketData(CZUZerIzazuEntityParams& io_Entity,
                                              std::uint32_t in_un32LinkNumber, std::uint32_t in_fAnnexA,
                                              std::uint32_t /*in_un32Variant*/,
                                              std::uint32_t /*in_un32PointCodeLength*/,
                                              std::uint32_t in_fSent, std::span<const std::uint8_t> in_Frame)
{
    return WritePacket(
        "CZUZerIzazuGrp::WriteSs7PacketData", io_Entity, in_fSent != 0, in_Frame, PCAP_MAX_LINK_FRAME,
        [&](PcapRecord& io_Record, std::span<const std::uint8_t> captured) {
            AddMtp2Record(io_Record, in_fSent != 0, in_fAnnexA != 0, in_un32LinkNumber, captured);
        },
        [&](std::string& io_Text) {
            AppendHexDump(io_Text, in_Frame);
            io_Text += "\n\n";
        });
}

DUZ_RESULT CZUZerIzazuGrp::WriteIsdnPacketData(CZUZerIzazuEntityParams& io_Entity,
                                               std::uint32_t in_un32Direction, std::uint32_t in_un32Side,
                                               std::span<const std::uint8_t> in_Frame)
{
    return WritePacket(
        "CZUZerIzazuGrp::WriteIsdnPacketData", io_Entity, in_un32Direction != 0, in_Frame,
        PCAP_MAX_LINK_FRAME,
        [&](PcapRecord& io_Record, std::span<const std::uint8_t> captured) {
            if (mfOldIsdn) {
                AddLapdRecord(io_Record, in_un32Direction != 0, static_cast<std::uint8_t>(in_un32Side),
                              captured);
            } else {
                const CKPCAFString& strInfo = io_Entity.mstrEthPort;
                const IuaLink link{io_Entity.mun32Trunk,
                                   {strInfo.c_str(), strInfo.length()},
                                   IpAddressOf(io_Entity.mstrIpMask.c_str())};
                AddIuaRecord(io_Record, link, in_un32Direction == 1, captured);
            }
        },
        [&](std::string& io_Text) {
            AppendHexDump(io_Text, in_Frame);
            io_Text += "\n\n";
        });
}

DUZ_RESULT CZUZerIzazuGrp::WriteTuclPacketData(CZUZerIzazuEntityParams& io_Entity,
                                               const _KPB_TUCL_NOTIF_TRACE& in_Notif,
                                               std::span<const std::uint8_t> in_Packet)
{
    return WritePacket(
        "CZUZerIzazuGrp::WriteTuclPacketData", io_Entity,
        in_Notif.un32Direction != KPB_TUCL_TRACE_DIRECTION_RECEIVED, in_Packet, PCAP_MAX_IP_PACKET,
        [&](PcapRecord& io_Record, std::span<const std::uint8_t> captured) {
            AddTuclRecord(io_Record, in_Notif, captured);
        },
        [&](std::string& io_Text) { AppendTuclText(io_Text, in_Notif, in_Packet); });
}

DUZ_RESULT CZUZerIzazuGrp::WriteH248PacketData(CZUZerIzazuEntityParams& io_Entity,
                                               std::uint32_t in_un32Direction,
                                               std::span<const std::uint8_t> in_Packet)
{
    return WritePacket(
        "CZUZerIzazuGrp::WriteH248PacketData", io_Entity, in_un32Direction == 1, in_Packet,
        PCAP_MAX_IP_PACKET,
        [&](PcapRecord& io_Record, std::span<const std::uint8_t> captured) {
            AddH248Record(io_Record, in_un32Direction, captured);
        },
        [&](std::string& io_Text) { AppendH248Text(io_Text, in_un32Direction, in_Packet); });
}

template <typename NOTIF>
DUZ_RESULT CZUZerIzazuGrp::WriteCasr2Event(const char* in_pszFunction, CZUZerIzazuEntityParams& io_Entity,
                                           std::uint32_t in_un32Kind, const NOTIF& in_Notif,
                                           void (*in_pFctBody)(std::string&, const char*, const NOTIF&))
{
    return REVUD::CatchToResult(in_pszFunction, [&] {
        if (!BeginRecord(io_Entity, in_un32Kind))
            return DUZ_RESULT_OK;
        char szDate[64], szTime[64];
        CKPCAFDateTime::GetStringDateTime(szDate, szTime, 1);
        mText.clear();
        AppendFormat(mText, "%s ", szTime);
        in_pFctBody(mText, io_Entity.mstrEntityName.c_str(), in_Notif);
        WriteText();
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CZUZerIzazuGrp::WriteCasr2CasBitsData(CZUZerIzazuEntityParams& io_Entity,
                                                 const _KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS& in_Notif)
{
    return WriteCasr2Event("CZUZerIzazuGrp::WriteCasr2CasBitsData", io_Entity, in_Notif.un32Direction,
                           in_Notif, WriteFormattedCasr2CasBitsTrace);
}

DUZ_RESULT CZUZerIzazuGrp::WriteCasr2ToneData(CZUZerIzazuEntityParams& io_Entity,
                                              const _KPB_SIGTRACE_NOTIF_CASR2_TONE& in_Notif)
{
    return WriteCasr2Event("CZUZerIzazuGrp::WriteCasr2ToneData", io_Entity, in_Notif.un32Direction, in_Notif,
                           WriteFormattedCasr2ToneTrace);
}

DUZ_RESULT
CZUZerIzazuGrp::WriteCasr2ExtendedStateData(CZUZerIzazuEntityParams& io_Entity,
                                            const _KPB_SIGTRACE_NOTIF_EXTENDED_STATE& in_Notif)
{
    return WriteCasr2Event("CZUZerIzazuGrp::WriteCasr2ExtendedStateData", io_Entity, 0, in_Notif,
                           WriteFormattedCasr2ExtendedStateTrace);
}
