#include "camfirm/drivers/MIPI/CMipiCsi2_Tq11.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/MIPI/CMipiCsi2_Tq11";

// The host block. Shutdown and the resets are active low.
constexpr std::uint32_t kVersion = 0x00;
constexpr std::uint32_t kLaneCount = 0x04;
constexpr std::uint32_t kPhyRunning = 0x08;
constexpr std::uint32_t kPhyReleased = 0x0C;
constexpr std::uint32_t kControllerReleased = 0x10;
constexpr std::uint32_t kPhyState = 0x14;
constexpr std::uint32_t kErrors1 = 0x20;
constexpr std::uint32_t kErrors2 = 0x24;
constexpr std::uint32_t kInterruptMask1 = 0x28;
constexpr std::uint32_t kInterruptMask2 = 0x2C;
constexpr std::uint32_t kTestControl = 0x30;
constexpr std::uint32_t kTestClear = 1, kTestClock = 2;
constexpr std::uint32_t kTestData = 0x34;
constexpr std::uint32_t kTestEnable = 0x1'0000;

// The controller block.
constexpr std::uint32_t kControl = 0x00;
constexpr std::uint32_t kInterruptStatus = 0x0C;
constexpr std::uint32_t kInterruptEnable = 0x10;
constexpr std::uint32_t kErrorDetail = 0x1C;
constexpr std::uint32_t kErrorDetailEnable = 0x20;
constexpr std::uint32_t kDataType = 0x28;
constexpr std::uint32_t kFrameSize = 0x30;
constexpr std::uint32_t kFormatControl = 0x64;  // three words

constexpr std::uint32_t kReceiverError = 1 << 0;  // in the interrupt status
constexpr std::uint32_t kDetailPending = 1 << 10;
constexpr std::uint32_t kFrameErrors = 0x60;  // in the error detail
constexpr std::uint32_t kLinkErrors = 0xF817;

// By eFEPixelFormat.
constexpr std::uint8_t kDataTypes[] = {0, 1, 2, 3, 0, 0, 8, 0, 0, 0, 0, 0x10, 0x11};

// Each range of the D-PHY serves rates from its bound up to the next one.
constexpr struct {
  std::uint16_t fromMbps;
  std::uint8_t code;
} kFrequencyRanges[] = {
    {80, 0x00},   {90, 0x10},   {100, 0x20},  {110, 0x30},  {120, 0x01},  {130, 0x11},  {140, 0x21},  {150, 0x31},
    {160, 0x02},  {170, 0x12},  {180, 0x22},  {190, 0x32},  {205, 0x03},  {220, 0x13},  {235, 0x23},  {250, 0x33},
    {275, 0x04},  {300, 0x14},  {325, 0x25},  {350, 0x35},  {400, 0x05},  {450, 0x16},  {500, 0x26},  {550, 0x37},
    {600, 0x07},  {650, 0x18},  {700, 0x28},  {750, 0x39},  {800, 0x09},  {850, 0x19},  {900, 0x29},  {950, 0x3A},
    {1000, 0x0A}, {1050, 0x1A}, {1100, 0x2A}, {1150, 0x3B}, {1200, 0x0B}, {1250, 0x1B}, {1300, 0x2B}, {1350, 0x3C},
    {1400, 0x0C}, {1450, 0x1C}, {1500, 0x2C}, {1550, 0x3D}, {1600, 0x0D}, {1650, 0x1D}, {1700, 0x2E}, {1750, 0x3E},
    {1800, 0x0E}, {1850, 0x1E}, {1900, 0x2F}, {1950, 0x3F}, {2000, 0x0F},
};

std::uint8_t RangeCode(std::uint32_t bitRate) {
  std::uint8_t code = kFrequencyRanges[0].code;
  for (const auto& range : kFrequencyRanges)
    if (bitRate / 1'000'000 >= range.fromMbps) code = range.code;
  return code;
}

// Test codes of the D-PHY.
constexpr std::uint16_t kFrequencyRange = 0x002;
constexpr std::uint16_t kClockPolarity = 0x307;
constexpr std::uint16_t kLanePolarity[] = {0x507, 0x707};
constexpr struct {
  std::uint16_t code;
  std::uint8_t data;
} kPhySettings[] = {{0x001, 0x20}, {0x0E2, 0xE1}, {0x0E3, 0x01}, {0x0E4, 0x01}, {0x0E0, 0x80}, {0x0E1, 0x01}};

}  // namespace

CMipiCsi2_Tq11::CMipiCsi2_Tq11(const char* name, CObject* parent, std::uint64_t host, std::uint64_t, int interruptLine)
    : CMipiCsi2(name, parent, host, interruptLine), host_{host}, controller_{ControllerBlock(host == HostBlock(1))} {
  if (host != HostBlock(0) && host != HostBlock(1))
    CLogger::Print("illegal baseAddr: %p\n", reinterpret_cast<void*>(host));
}

int CMipiCsi2_Tq11::Reset() {
  host_.Write(kPhyReleased, 0);
  host_.Write(kControllerReleased, 0);
  controller_.Set(kDataType, FieldBit(16), 1);
  return 0;
}

int CMipiCsi2_Tq11::OnOff(bool on) {
  host_.Set(kPhyRunning, FieldBit(0), on);
  if (on) {
    for (const std::uint32_t released : {kPhyReleased, kControllerReleased}) {
      host_.Write(released, 0);
      host_.Write(released, 1);
    }
    host_.Read(kPhyState);
  }
  controller_.Set(kControl, FieldBit(0), on);
  return 0;
}

std::uint32_t CMipiCsi2_Tq11::VersionGet() const { return host_.Read(kVersion); }

// The stream

void CMipiCsi2_Tq11::DataFormatSet(eFEPixelFormat format) {
  controller_.Set(kDataType, FieldBits(0, 7), format < std::size(kDataTypes) ? kDataTypes[format] : 0);
  controller_.Modify(kFormatControl, FieldBits(0, 11).Mask() | FieldBits(16, 21).Mask(), FieldBit(20).Mask());
  controller_.Modify(kFormatControl + 4, ~0xC0C0'F000u, 0);
  controller_.Set(kFormatControl + 8, FieldBits(0, 23), 0);
}

void CMipiCsi2_Tq11::DataLaneCountSet(eCSO2LaneCnt lanes) { host_.Set(kLaneCount, FieldBits(0, 1), lanes); }

void CMipiCsi2_Tq11::ResolSet(std::uint32_t width, std::uint32_t height) {
  controller_.SetPair(kFrameSize, 14, width, height);
}

// The D-PHY

void CMipiCsi2_Tq11::DphyControl(bool, eCSO2LaneCnt lanes, std::uint8_t, std::uint32_t bitRate) {
  DataLaneCountSet(lanes);
  host_.Write(kPhyRunning, 0);
  host_.Write(kPhyReleased, 0);
  for (const std::uint32_t level : {0u, kTestClear, 0u}) host_.Write(kTestControl, level);
  TestCodeWrite(kFrequencyRange, RangeCode(bitRate));
  for (const auto& setting : kPhySettings) TestCodeWrite(setting.code, setting.data);
  DataLaneCountSet(lanes);
  for (const std::uint32_t released : {kPhyRunning, kPhyReleased, kControllerReleased}) host_.Write(released, 1);
  host_.Read(kErrors1);  // reading clears them
  host_.Read(kErrors2);
}

void CMipiCsi2_Tq11::DphyPolarityControlData(std::uint32_t invertedLanes) {
  for (std::uint32_t lane = 0; lane < std::size(kLanePolarity); ++lane)
    if (invertedLanes >> lane & 1) TestCodeWrite(kLanePolarity[lane], 1);
}

void CMipiCsi2_Tq11::DphyPolarityControlClock(bool inverted) {
  if (inverted) TestCodeWrite(kClockPolarity, 1);
}

// The test interface is eight bits wide. With the enable set, a falling clock latches a code; without it, a rising
// clock latches data. Code 0 is an escape whose data are the upper four bits of the next code.
void CMipiCsi2_Tq11::TestCodeWrite(std::uint16_t code, std::uint8_t data) {
  const auto transfer = [this](std::uint32_t address, std::uint32_t value) {
    host_.Write(kTestData, kTestEnable);
    host_.Write(kTestControl, kTestClock);
    host_.Write(kTestData, kTestEnable | address);
    host_.Write(kTestControl, 0);
    host_.Write(kTestData, address);
    host_.Write(kTestData, value);
    host_.Write(kTestControl, kTestClock);
    host_.Write(kTestControl, 0);
  };
  host_.Write(kTestControl, 0);
  host_.Write(kTestData, 0);
  transfer(0, code >> 8);
  transfer(code & 0xFF, data);
  host_.Write(kTestControl, kTestClock);
}

// Interrupts and errors

void CMipiCsi2_Tq11::InterruptEnable(eCSI2IntSrc) { InterruptsWrite(true); }

void CMipiCsi2_Tq11::InterruptDisable(eCSI2IntSrc) { InterruptsWrite(false); }

void CMipiCsi2_Tq11::InterruptsWrite(bool on) {
  controller_.Write(kInterruptEnable, on ? 0xF401 : 0);
  host_.Write(kInterruptMask1, on ? 0x1FFF'FFFF : 0);
  host_.Write(kInterruptMask2, on ? 0xFFFF : 0);
  controller_.Write(kErrorDetailEnable, 0);
}

void CMipiCsi2_Tq11::ClearAllInt() { controller_.Write(kInterruptStatus, ~0u); }

void CMipiCsi2_Tq11::InterruptService() {
  const std::uint32_t status = controller_.ReadAndClear(kInterruptStatus);
  if (status & kReceiverError || (status & kDetailPending && controller_.Read(kErrorDetail) & kFrameErrors))
    ErrorCountAdd(1);
  if (callback_) callback_(callbackArgument_, 0, status);
}

std::uint32_t CMipiCsi2_Tq11::ErrorCheck() {
  if (!(controller_.ReadAndClear(kErrorDetail) & kLinkErrors)) return 0;
  ErrorCountAdd(1);
  return 1;
}

void CMipiCsi2_Tq11::ErrorReport() const {
  const std::uint32_t first = host_.Read(kErrors1);
  const std::uint32_t second = host_.Read(kErrors2);
  const std::uint32_t detail = controller_.ReadAndClear(kErrorDetail);
  if (LogsErrors()) FFW_ERROR("%s: MIPI error (0x%08x, 0x%08x, x%08x)", Name(), first, second, detail);
}
