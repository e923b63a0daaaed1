#include "camfirm/drivers/MIPI/CMipiCsi2.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "hardware/RegisterField.h"

namespace {

constexpr char kLogSource[] = "drivers/MIPI/CMipiCsi2";

constexpr std::uint32_t kControl = 0x00;
constexpr RegisterField kSoftReset = FieldBit(4);
constexpr RegisterField kShadowUpdate = FieldBit(16);
constexpr std::uint32_t kDphy = 0x04;
constexpr RegisterField kClockSettle = FieldBits(25, 26);
constexpr RegisterField kDataSettle = FieldBits(27, 31);
constexpr std::uint32_t kData = 0x08;
constexpr RegisterField kLaneCount = FieldBits(0, 1);
constexpr RegisterField kDataType = FieldBits(2, 7);
constexpr std::uint32_t kInterruptEnable = 0x10;
constexpr std::uint32_t kInterruptStatus = 0x14;  // write 1 to clear
constexpr std::uint32_t kErrorBits = 0x0FFF'FFFF;
constexpr std::uint32_t kVersion = 0x18;
constexpr std::uint32_t kConfiguration = 0x24;
constexpr std::uint32_t kResolution = 0x2C;

constexpr std::uint32_t kDataTypeRaw8 = 0x2A;  // followed by 10, 12 and 14 bits
constexpr std::uint32_t kRecoveryPolls = 65534;

}  // namespace

CMipiCsi2::CMipiCsi2(const char* name, CObject* parent, std::uint64_t registers, int interruptLine)
    : CDeviceDriver(name, parent, registers) {
  interruptHandle_ = CISRManager::instance->Register(interruptLine, ISR, this);
  CISRManager::instance->Unmask(interruptLine);
}

CMipiCsi2::~CMipiCsi2() { CISRManager::instance->Unregister(interruptHandle_); }

int CMipiCsi2::ISR(void* receiver) {
  static_cast<CMipiCsi2*>(receiver)->InterruptService();
  return 1;
}

void CMipiCsi2::InterruptService() {
  const std::uint64_t statusRegister = registerBase_ + kInterruptStatus;
  lastStatus_ = HwRead32(statusRegister);
  HwWrite32(statusRegister, lastStatus_);
  if (!callback_ || !(lastStatus_ & kErrorBits)) return;
  ++errorCount_;
  callback_(callbackArgument_, static_cast<std::uint32_t>(statusRegister), lastStatus_);
}

void CMipiCsi2::InstallCallback(Callback callback, void* argument) {
  CInterruptLock lock;
  callback_ = callback;
  callbackArgument_ = argument;
}

int CMipiCsi2::Reset() {
  HwWrite32(registerBase_ + kControl, kSoftReset.Mask());
  return 0;
}

void CMipiCsi2::InterruptEnable(eCSI2IntSrc source) {
  const std::uint64_t enable = registerBase_ + kInterruptEnable;
  HwWrite32(enable, source == CSI2_INT_ALL ? ~0u : HwRead32(enable) | source);
}

void CMipiCsi2::InterruptDisable(eCSI2IntSrc source) {
  const std::uint64_t enable = registerBase_ + kInterruptEnable;
  HwWrite32(enable, source == CSI2_INT_ALL ? 0 : HwRead32(enable) & ~source);
}

void CMipiCsi2::ClearAllInt() { HwWrite32(registerBase_ + kInterruptStatus, ~0u); }

void CMipiCsi2::AnalogControl(std::uint16_t high, std::uint16_t low) {
  HwWrite32(registerBase_ + kDphy, std::uint32_t{high} << 16 | low);
}

void CMipiCsi2::DataFormatSet(eFEPixelFormat format) {
  HwFieldWrite(registerBase_ + kData, kDataType, kDataTypeRaw8 + (format <= FE_RAW14 ? format : FE_RAW10));
}

void CMipiCsi2::DataLaneCountSet(eCSO2LaneCnt lanes) { HwFieldWrite(registerBase_ + kData, kLaneCount, lanes); }

void CMipiCsi2::ResolSet(std::uint32_t width, std::uint32_t height) {
  HwFieldWrite(registerBase_ + kResolution, FieldBits(0, 31), width << 16 | (height & 0xFFFF));
}

void CMipiCsi2::ShadowRegistersUpdate() { HwFieldWrite(registerBase_ + kControl, kShadowUpdate, 1); }

void CMipiCsi2::DphyControl(bool on, eCSO2LaneCnt lanes, std::uint8_t settle, std::uint32_t) {
  const std::uint32_t enables = lanes <= CSI2_LANES_4 ? (2u << lanes) - 1 : 1;
  const std::uint64_t dphy = registerBase_ + kDphy;
  HwWrite32(dphy, on ? enables | kClockSettle.Of(settle >> 6) | kDataSettle.Of(settle) : HwRead32(dphy) & ~enables);
}

int CMipiCsi2::OnOff(bool on) {
  HwWrite32(registerBase_ + kControl, on);
  return 0;
}

std::uint32_t CMipiCsi2::VersionGet() const { return HwRead32(registerBase_ + kVersion); }

int CMipiCsi2::AllRegRecover() {
  constexpr std::uint32_t kKept[] = {kDphy, kData, kInterruptEnable, kConfiguration, kResolution};
  std::uint32_t values[std::size(kKept)];
  for (std::size_t i = 0; i < std::size(kKept); ++i) values[i] = HwRead32(registerBase_ + kKept[i]);
  DphyControl(false, CSI2_LANES_1, 0, 0);
  Reset();
  for (std::size_t i = std::size(kKept); i-- > 0;) HwWrite32(registerBase_ + kKept[i], values[i]);
  ShadowRegistersUpdate();
  return OnOff(true);
}

// After the reset has ended, the block is usable again once its D-PHY register keeps what is written to it.
int CMipiCsi2::ErrorRecover() {
  HwWrite32(registerBase_ + kControl, kSoftReset.Mask());
  for (std::uint32_t polls = 1; HwFieldRead(registerBase_ + kControl, kSoftReset); ++polls)
    if (polls == kRecoveryPolls) return 1;
  for (std::uint32_t attempt = 0; attempt <= kRecoveryPolls; ++attempt) {
    HwWrite32(registerBase_ + kDphy, 1);
    if (HwRead32(registerBase_ + kDphy) != 1) continue;
    HwWrite32(registerBase_ + kDphy, 0);
    return 0;
  }
  return 1;
}

void CMipiCsi2::ErrorReport() const {
  if (LogsErrors()) FFW_ERROR("%s: MIPI error (interrupt source = %#x)", Name(), lastStatus_);
}
