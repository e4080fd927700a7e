// A trace group gathers the packets of entities of one kind in one output: capture files, text files, or the
// standard output. Every call runs under the controller's lock.
#pragma once

#include "CZUZerIzazuEntityParams.h"
#include "TraceMessages.h"
#include "classes/common/CKPCAFFile.h"

#include <memory>
#include <span>

class CZUZerIzazuGrp {
  public:
    CZUZerIzazuGrp() = default;
    ~CZUZerIzazuGrp();

    // --- set by whoever creates the group, read by the console ---
    CKPCAFString mstrGroupName;
    _ZUZERIZAZU_ENTITY_TYPE mun32Type = ZUZERIZAZU_ENTITY_TYPE_NONE;
    std::uint8_t mfCapFile = 0;
    std::uint8_t mfStdout = 0;
    std::uint8_t mfOldIsdn = 0;
    std::uint8_t mfCaptureDisabled = 0; // only shown
    CKPCAFString mstrFileName;
    // Stable addresses: the notification handlers keep an index of them.
    std::vector<std::unique_ptr<CZUZerIzazuEntityParams>> mEntities;
    std::uint32_t mun32RxPackets = 0;
    std::uint32_t mun32TxPackets = 0;
    std::uint32_t mun32OtherPackets = 0;
    std::uint32_t mun32StartTime = 0;
    std::uint32_t mun32LastLinkNumber = 0;
    std::uint64_t mun64LostPackets = 0; // counted, but not written

    DUZ_RESULT CloseFile();
    // The next record opens a new file.
    DUZ_RESULT ForceLogRotation();
    // For the main loop, about once a second: what is traced is readable soon, also when nothing follows.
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
    CKPCAFFile mFile;
    std::uint32_t mun32FileIndex = 0;
};
