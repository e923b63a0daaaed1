#include "camfirm/filters/IC/FrontEndUnits.h"

#include <iterator>

#include "camfirm/drivers/FE/CDMADrvTq11.h"
#include "camfirm/drivers/FE/CSensorInterfaceTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2_Tq11.h"

namespace {

constexpr std::uint32_t kDmaInputOffsets[] = {0x780e8, 0x78130, 0x78178, 0x7819c};
constexpr int kFirstMipiInterrupt = 18;

template <typename Driver>
Driver* BankedCreate(const char* name, CObject& parent, std::uint32_t offset, eRegisterBank bank) {
  const std::uint32_t first = bank == eRegisterBank::Bank1;
  return new Driver(name, &parent, IspBankAddress(first) + offset, IspBankAddress(1 - first) + offset);
}

}  // namespace

CSensorInterface* SensorInterfaceCreate(CObject& parent, std::uint32_t unit, eRegisterBank bank) {
  if (unit >= CSensorInterfaceTq11::kPorts) return nullptr;
  char name[CObject::kNameBytes];
  return BankedCreate<CSensorInterfaceTq11>(parent.NameAppend(name, "SensorCtrl"), parent,
                                            CSensorInterfaceTq11::BlockOffset(unit), bank);
}

CDMADrv* DmaInputCreate(CObject& parent, std::uint32_t unit, eRegisterBank bank) {
  if (unit >= std::size(kDmaInputOffsets)) return nullptr;
  return BankedCreate<CDMADrvTq11Src>("SIFDMAIn", parent, kDmaInputOffsets[unit], bank);
}

CMipiCsi2* MipiReceiverCreate(CObject& parent, std::uint32_t unit) {
  if (unit >= CMipiCsi2_Tq11::kReceivers) return nullptr;
  char name[CObject::kNameBytes];
  return new CMipiCsi2_Tq11(parent.NameAppend(name, "Mipi"), &parent, CMipiCsi2_Tq11::HostBlock(unit),
                            CMipiCsi2_Tq11::ControllerBlock(unit), kFirstMipiInterrupt + static_cast<int>(unit));
}
