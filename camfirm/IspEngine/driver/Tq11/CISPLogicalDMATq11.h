#pragma once

#include <cstdint>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/IspEngine/driver/CISPLogicalDMA.h"

class CISPRegActionTq11;

// How a linear port compands the data that it moves.
struct _sCmpnDmaParameterCmpn {
  std::uint8_t selector;
  std::uint8_t enable;
  std::uint32_t lineLength;  // in units of 64 bytes
  std::uint32_t lines;
  std::uint32_t table[4];  // in units of 64 bytes
};

struct _sCmpnDmaParameterComp {
  std::uint8_t level;
  std::uint8_t enable;
};

// A memory port of generation 11, which turns its settings into register actions.
class CISPLogicalDMATq11 : public CISPLogicalDMA {
 public:
  using DumpOutput = int (*)(const char* format, ...);

  CISPLogicalDMATq11(const char* name, CObject* parent, _eISPHWTq11DMAId id, bool compress);

  void EnableSet(bool enable) override;  // disabling also ends a patch transfer
  void HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) override {}
  void Dump(CBundle* bundle, std::uint32_t directory) override { BufferDump(bundle, directory); }
  void GetDmaInfo(std::uint32_t& addressRegister, std::uint32_t& isInput) override;
  // Prints the port's main registers as commands for a debugger.
  virtual void Dump2(DumpOutput file, std::uint32_t bank);
  // For the key detector's input: reads patches of the given size at the positions that a table lists.
  virtual void SetupPatchDma(bool enable, std::uint32_t patchWidth, std::uint32_t patchHeight, std::uint32_t patches,
                             const std::uint32_t* table, std::uint32_t tableBytes);

  // Compression. Without DMACompBfrConfig the buffer's layout follows from the frame's size.
  void setCompEn(bool compress) { compression_.enable = compress; }
  void DMACompTileModeConfig(std::uint8_t tileMode) { compression_.tileMode = tileMode; }  // 128x1, 32x4 or 16x8
  void DMACompHdrModeConfig(std::uint8_t headerMode, std::uint8_t headerShift, std::uint8_t extraBit);
  void DMACompBfrConfig(std::uint64_t headerStride, std::uint64_t headerSize, std::uint64_t payloadAddress,
                        std::uint64_t payloadSize, std::uint64_t tileOffset);

  // Either record may be null. Ports that do not compand ignore both.
  void DMACmpnConfig(const _sCmpnDmaParameterCmpn* companding, const _sCmpnDmaParameterComp* compression);

  void Convert2HWAction(CISPRegActionTq11* list);

 private:
  using Run = BoundedList<std::uint32_t, 17>;

  struct CompressedBuffer {
    std::uint64_t headerStride = 0;
    std::uint64_t headerSize = 0;
    std::uint64_t payloadAddress = 0;
    std::uint64_t payloadSize = 0;
    std::uint64_t tileOffset = 0;
  };
  struct Compression {
    bool enable = false;
    bool bufferConfigured = false;
    std::uint8_t tileMode = 0;
    std::uint8_t headerMode = 0;
    std::uint8_t headerShift = 0;
    std::uint8_t extraBit = 0;
    CompressedBuffer buffer;
  };
  // Images of the registers that follow a companding port.
  struct Companding {
    std::uint32_t compressionControl = 0x4001;
    std::uint32_t control[3] = {0, 0x40, 0};
    std::uint32_t table[5] = {};
    bool tableUpdate = false;
  };
  struct Patch {
    bool enable = false;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t count = 0;
    const std::uint32_t* table = nullptr;
    std::uint32_t tableBytes = 0;
  };

  eDmaKind Kind() const { return kIspDmaMap[id_].kind; }
  bool IsInput() const;
  bool IsFollowedBy(eDmaKind kind) const { return id_ + 1 < kIspDmas && kIspDmaMap[id_ + 1].kind == kind; }
  Run MainRegisters() const;
  CompressedBuffer CompressedLayout() const;
  void Convert2HWActionComp(CISPRegActionTq11* list, bool isInput, std::uint32_t offset) const;
  void Convert2HWActionCmpn(CISPRegActionTq11* list, std::uint32_t offset);
  void PatchConvert(CISPRegActionTq11* list) const;

  Compression compression_;
  Companding companding_;
  Patch patch_;
};
