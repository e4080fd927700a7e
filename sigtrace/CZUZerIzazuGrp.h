// A trace group gathers the packets of entities of one kind in one output: capture files, text files, or the
// standard output. Every call runs under the controller's lock.
#pragma once

#include "CZUZerIzazuEntityParams.h"
#include "TraceMessages.h"
#include "classes/common/CKPCAFFile.h"

#include <atomic>
#include <memory>
#include <span>
#include <string>

struct GrpStdout;

class CZUZerIzazuGrp {
  public:
    CZUZerIzazuGrp();
    ~CZUZerIzazuGrp();
    CZUZerIzazuGrp(const CZUZerIzazuGrp&) = delete;
    CZUZerIzazuGrp& operator=(const CZUZerIzazuGrp&) = delete;

    // --- set by whoever creates the group, read by the console ---
    CKPCAFString mstrGroupName;
    std::uint8_t mfTrustedName = 0; // the name is the operator's own: it may name a folder
    _ZUZERIZAZU_ENTITY_TYPE mun32Type = ZUZERIZAZU_ENTITY_TYPE_NONE;
    std::uint8_t mfCapFile = 0;
    std::uint8_t mfStdout = 0;
    std::uint8_t mfOldIsdn = 0;
    const std::atomic<std::uint32_t>* mpfQuit = nullptr; // set: a reader that has stopped is given up
    std::uint8_t mfCaptureDisabled = 0;                  // only shown
    CKPCAFString mstrFileName;
    // Stable addresses: the notification handlers keep an index of them.
    std::vector<std::unique_ptr<CZUZerIzazuEntityParams>> mEntities;
    std::uint32_t mun32RxPackets = 0;
    std::uint32_t mun32TxPackets = 0;
    std::uint32_t mun32OtherPackets = 0;
    std::uint32_t mun32StartTime = 0;
    std::uint32_t mun32LastLinkNumber = 0;
    std::uint64_t mun64LostPackets = 0; // counted, but not written

    // For a new group, once its fields are set and before it gets entities. Fails when the group is to write
    // to the standard output and its packets don't fit what is written there already; such a group would
    // write nothing.
    DUZ_RESULT JoinOutput();
    // Keeps a copy and gives it its link number. The copy's address stays.
    CZUZerIzazuEntityParams& AddEntity(const CZUZerIzazuEntityParams& in_Entity);

    DUZ_RESULT CloseFile();
    // The next record opens a new file. Does nothing to the standard output.
    DUZ_RESULT ForceLogRotation();
    // For the main loop, about once a second: what is traced is readable soon, also when nothing follows. For
    // the standard output, whenever no packet waits.
    void FlushIdle();

    // --- one packet or event each; the entity is the group's own ---
    DUZ_RESULT WriteSs7PacketData(CZUZerIzazuEntityParams& io_Entity, std::uint32_t in_un32LinkNumber,
                                  std::uint32_t in_fAnnexA, std::uint32_t in_un32Variant,
                                  std::uint32_t in_un32PointCodeLength, std::uint32_t in_fSent,
                                  std::span<const std::uint8_t> in_Frame);
    DUZ_RESULT WriteIsdnPacketData(CZUZerIzazuEntityParams& io_Entity, std::uint32_t in_un32Direction,
                                   std::uint32_t in_un32Side, std::span<const std::uint8_t> in_Frame);
    DUZ_RESULT WriteTuclPacketData(CZUZerIzazuEntityParams& io_Entity, const _KPB_TUCL_NOTIF_TRACE& in_Notif,
                                   std::span<const std::uint8_t> in_Packet);
    DUZ_RESULT WriteH248PacketData(CZUZerIzazuEntityParams& io_Entity, std::uint32_t in_un32Direction,
                                   std::span<const std::uint8_t> in_Packet);
    DUZ_RESULT WriteCasr2CasBitsData(CZUZerIzazuEntityParams& io_Entity,
                                     const _KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS& in_Notif);
    DUZ_RESULT WriteCasr2ToneData(CZUZerIzazuEntityParams& io_Entity,
                                  const _KPB_SIGTRACE_NOTIF_CASR2_TONE& in_Notif);
    DUZ_RESULT WriteCasr2ExtendedStateData(CZUZerIzazuEntityParams& io_Entity,
                                           const _KPB_SIGTRACE_NOTIF_EXTENDED_STATE& in_Notif);

  private:
    enum RECORD_KIND : std::uint32_t { RECORD_RECEIVED = 1, RECORD_SENT = 2 }; // others count apart

    bool IsCapture() const;
    std::uint32_t GetLinkType() const;

    DUZ_RESULT CreateNewFile();
    DUZ_RESULT OpenNextFile();
    DUZ_RESULT WriteFileHeader();
    void RotateIfDue();
    // Counts the record and sees to the file. False when there is none to write to.
    bool BeginRecord(CZUZerIzazuEntityParams& io_Entity, std::uint32_t in_un32Kind);
    void WriteRecord(std::span<const std::uint8_t> in_Record);
    void WriteText();
    // Logs when writing begins to fail, and when it works again.
    void NoteResult(DUZ_RESULT in_Result);
    void LogWritingAgain() const;

    template <typename CAPTURE, typename TEXT>
    DUZ_RESULT WritePacket(const char* in_pszFunction, CZUZerIzazuEntityParams& io_Entity, bool in_fSent,
                           std::span<const std::uint8_t> in_Packet, std::size_t in_MaxCaptured,
                           CAPTURE in_Capture, TEXT in_Text);
    template <typename NOTIF>
    DUZ_RESULT WriteCasr2Event(const char* in_pszFunction, CZUZerIzazuEntityParams& io_Entity,
                               std::uint32_t in_un32Kind, const NOTIF& in_Notif,
                               void (*in_pFctBody)(std::string&, const char*, const NOTIF&));

    std::shared_ptr<CKPCAFFile> mpFile;  // null: none is open
    std::shared_ptr<GrpStdout> mpStdout; // when the group writes there
    std::uint64_t mun64FileSize = 0;     // with what the file object holds back
    std::uint32_t mun32FileIndex = 0;    // of the next file
    std::uint32_t mun32OpenFailedMs = 0; // when
    bool mfOpenFailed = false;           // the last time
    bool mfWriteFailed = false;          // the last time
    std::string mText;                   // the record being put together; kept for its memory
};
