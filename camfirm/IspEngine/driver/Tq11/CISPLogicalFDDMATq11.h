#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPLogicalDMA.h"

enum _eLogicalFDDMATq11 : std::uint32_t {
  kFDDmaInput0 = 0,  // the three planes of the picture
  kFDDmaInput1 = 1,
  kFDDmaInput2 = 2,
  kFDDmaMap0 = 3,  // to 9: the seven maps that the block writes
};
inline constexpr std::uint32_t kFDDmas = 10;

// A memory port of the face-detection block, whose registers lie outside the banks and are written directly.
class CISPLogicalFDDMATq11 : public CISPLogicalDMA {
 public:
  CISPLogicalFDDMATq11(const char* name, CObject* parent, _eLogicalFDDMATq11 id)
      : CISPLogicalDMA(name, parent, static_cast<std::uint16_t>(id)) {}

  void HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) override {}
  void Dump(CBundle* bundle, std::uint32_t directory) override { BufferDump(bundle, directory); }
  void GetDmaInfo(std::uint32_t& addressRegister, std::uint32_t& isInput) override;

  void WriteToHW(std::uint32_t bank);  // the inputs exist once for both banks
};
