#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvik.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/GPIO/CGPIODriverDorvik.h"
#include "camfirm/drivers/GPIO/DorvikChip.h"
#include "camfirm/drivers/I2C/SmbRegisters.h"
#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvikVariants.h"
#include "camfirm/drivers/SecureDefaults.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "hardware/Hw.h"

using namespace dorvik;
using namespace power;

namespace {

constexpr char kLogSource[] = "drivers/POWER/Dorvik/CPowerSupplyDorvik";

// How a board with an infrared camera feeds it.
bool FeedsInfraredWithTele() { return ThisBoard().infraredSupply == sBoard::eInfraredSupply::kWithTele; }
bool FeedsInfraredFromCommon() { return ThisBoard().infraredSupply == sBoard::eInfraredSupply::kCommon; }

// On these boards the regulators and switches feed other loads than their names say.
constexpr std::uint16_t kFlashSwitch = Switch(0);
constexpr std::uint16_t kWideSwitch = Switch(1);
constexpr std::uint16_t kTeleSwitch = Switch(2);
constexpr std::uint16_t kFcamSwitch = Switch(3);
constexpr std::uint16_t kCorvelSwitch = Switch(4);
constexpr std::uint16_t kProjectorSwitch = Switch(5);
constexpr std::uint16_t kIoSwitch = Switch(11);
constexpr std::uint16_t kCommonSupply = kCorvelAvdd;
constexpr std::uint16_t kWideCore = kTeleDvdd;
constexpr std::uint16_t kTeleCore = kWideDvdd;

constexpr std::uint16_t kVcmVoltage = 0x1901;
constexpr std::uint16_t kTeleCoreVoltage = 0x2300;
constexpr std::uint16_t kCommonVoltage = 0x2800;
constexpr sConfigScript kCommonVoltageSet = Write(kCommonVoltage, 0xA5);
constexpr std::uint16_t kTestModeStatus = 0x7000;
constexpr std::uint16_t kTestModeCode = 0x7001;
constexpr std::uint8_t kRelease = 1;

// Reading clears what the chip has latched since it got power.
constexpr std::uint16_t kEventRegisters[] = {0x0200, 0x0201, 0x0202, 0x0204, 0x0205, 0x0206, 0x0207,
                                             0x0208, 0x0209, 0x020A, 0x0928, 0x0929, 0x0302};
constexpr std::uint16_t kStatusRegisters[] = {
    0x0800, 0x4001, 0x7002, 0x7003, 0x7004, 0x5005, 0x4006, 0x5007, 0x5008, 0x4009, 0x500A, 0x500B, 0x500C, 0x500D,
    0x500E, 0x500F, 0x5010, 0x5011, 0x5012, 0x5013, 0x5014, 0x4015, 0x4016, 0x4017, 0x5018, 0x4019, 0x401A, 0x401B,
    0x401C, 0x401D, 0x401E, 0x501F, 0x4020, 0x782A, 0x782B, 0x0140, 0x0141, 0x0143, 0x0144, 0x0146, 0x0147, 0x0148};

// The current of a regulator is measured on the ADC channel after that of its voltage.
constexpr struct {
  int number;
  std::uint16_t voltageChannel;
  std::uint16_t microampsPerCode;
  bool divided;
} kRegulators[] = {{4, 18, 178, true},  {9, 20, 248, true},   {10, 22, 749, false}, {15, 24, 209, false},
                   {17, 26, 178, true}, {18, 28, 209, false}, {19, 30, 178, true},  {20, 32, 178, true},
                   {21, 34, 178, true}, {22, 36, 248, true}};

double Volts(std::uint16_t code, bool divided) { return divided ? code / 4095.0 / 0.705 * 5.0 : code / 4095.0 * 1.5; }

}  // namespace

CPowerSupply* CPowerSupplyDorvik::IsAttached(CSMBusController* bus, const char* name, CObject* parent) {
  std::uint8_t id = 0;
  const bool answered = bus->ReadRegisters(kAddress, kChipId, &id, 1) == BUS_OK;
  if (!answered) bus->ErrorCountAdd(-1);
  if (!answered || id != kChipIdValue) return nullptr;

  using enum sBoard::ePowerSupply;
  CPowerSupply* supply;
  if (ThisBoard().powerSupply == kDorvikBrenk)
    supply = new CPowerSupplyDorvikBrenk(name, parent, bus);
  else if (ThisBoard().powerSupply == kDorvikHemko)
    supply = new CPowerSupplyDorvikHemko(name, parent, bus);
  else
    supply = new CPowerSupplyDorvik(name, parent, bus);
  if (supply) supply->Init();
  return supply;
}

CPowerSupplyDorvik::CPowerSupplyDorvik(const char* name, CObject* parent, CSMBusController* bus)
    : CPowerSupply(name, parent), expander_(new CGPIODriverDorvik("GPIODrvDorvik", this, bus)), bus_(*bus) {
  FFW_ASSERT(expander_);
  Run();
}

CPowerSupplyDorvik::~CPowerSupplyDorvik() {
  ShutDown();
  delete expander_;
}

int CPowerSupplyDorvik::Info() const {
  ClassInfo("CPowerSupplyDorvik");
  return 0;
}

std::uint64_t CPowerSupplyDorvik::SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t, std::uint64_t) {
  constexpr std::uint32_t kCorvelChannels[] = {10, 22, 23, 26, 27};
  if (code != kPrintAdc) return 0;
  CLogger::Print("%s CORVEL DVDD AVDD:\n", Name());
  expander_->ChannelsPrint(kCorvelChannels);
  CLogger::Print("   CORVEL_SHUTDOWN=%x CORVEL_CLK=%x\n", ShutdownLineGet(CORVEL), ClockLineGet(FCAM));
  return 0;
}

std::uint32_t CPowerSupplyDorvik::ConvertPowerRailBitfields(std::uint64_t device, ePowerRail rail) const {
  return BitsOf(device, rail);
}

void CPowerSupplyDorvik::ScriptWrite(std::uint16_t reg, std::uint8_t value) { dorvik::Write(bus_, reg, value); }

void CPowerSupplyDorvik::ScriptUnknown(std::uint8_t command) { FFW_ERROR("Dorvik: unknown script cmd %x\n", command); }

std::uint8_t CPowerSupplyDorvik::ReadOneByte(std::uint16_t reg) { return Read(bus_, reg); }

void CPowerSupplyDorvik::readInit(std::span<const std::uint16_t> registers) {
  for (const std::uint16_t reg : registers) ReadOneByte(reg);
}

void CPowerSupplyDorvik::CmdInit(bool reset) {
  constexpr std::uint8_t kSwitchConfig = 0x1A;
  const auto configure = [](int number) { return Write(Switch(number) + 1, kSwitchConfig); };
  TracePoint(KTRACE_EVENT_DORVIK_INIT_START);
  readInit(kEventRegisters);
  readInit(kStatusRegisters);
  sendInit({Write(0x0928, 0x1B), Write(0x0929, 0xF2), Write(kAuxSupply, 0), Write(kVcmSupply, 0)});

  std::uint16_t reg = kTestModeCode;
  for (const std::uint8_t byte : SecureDefaults::instance.powerChipAccessCode) ScriptWrite(reg++, byte);
  sendInit({Write(0x1932, 0x40), Write(0x190F, 0x52)});
  if (const std::uint8_t status = ReadOneByte(kTestModeStatus); status != 1)
    CLogger::Print("Dorvik TESTMODE not enabled!: 0x%x\n", status);

  sendInit({Write(kVcmSupply, 0x0F), Write(kIoSwitch, 0x40)});
  sendInit({configure(0), configure(1), configure(2), configure(3), configure(4), Write(kProjectorSwitch, kSwitchOn),
            configure(5), Write(Switch(10), kSwitchOn), configure(10), Write(Switch(14), kSwitchOn), configure(14),
            Wait(2)});
  if (reset && FeedsInfraredWithTele()) CmdTurnOnDevicePower(kFront);
  state_ = DEVICE_ACTIVE;
  TracePoint(KTRACE_EVENT_DORVIK_INIT_DONE);
}

void CPowerSupplyDorvik::ShutdownLinesLog(const char* operation) const {
  const double seconds = IspSecondsGet();
  const std::uint32_t lines[] = {ShutdownLineGet(WIDE), ShutdownLineGet(TELE), ShutdownLineGet(FCAM),
                                 ShutdownLineGet(CORVEL)};
  CLogger::Print("%s: TS: %f CAM0_SD=%x,CAM1_SD=%x,CAM2_SD=%x,CAM3_SD=%x\n", operation, seconds, lines[0], lines[1],
                 lines[2], lines[3]);
}

void CPowerSupplyDorvik::deinit() {
  sendScript({Shutdown(WIDE), Shutdown(TELE), Shutdown(FCAM), Shutdown(CORVEL)});
  ShutdownLinesLog(__func__);
  for (std::uint16_t reg = kFlashSwitch; reg <= kProjectorSwitch; reg += 2) ScriptWrite(reg, kSwitchOff);
  for (std::uint16_t reg = kFcamAvdd; reg <= kTeleAdc; ++reg) ScriptWrite(reg, 0);
  sendScript({Write(kAuxSupply, 0), Write(kVcmSupply, 0)});
  state_ = DEVICE_STANDBY;
  sendScript({Wait(10)});
}

// A camera whose regulator was left on, by an earlier run of the firmware for example, is first switched off.
void CPowerSupplyDorvik::CyclingLog(eCamera camera, std::uint32_t bits) const {
  constexpr const char* kFormats[] = {"%s: TS: %f WIDE power sb off: enabling clock cycling, bitfield: 0x%x\n",
                                      "%s: TS: %f TELE power sb off: enabling clock cycling, bitfield: 0x%x\n",
                                      "%s: TS: %f FCAM power sb off: enabling clock cycling, bitfield: 0x%x\n"};
  CLogger::Print(kFormats[camera], Name(), IspSecondsGet(), bits);
}

void CPowerSupplyDorvik::WideOn(std::uint32_t bits) {
  if (!IsOn(kWide) && ReadOneByte(kWideAvdd)) {
    CyclingLog(WIDE, bits);
    sendScript({Write(kWideSwitch, kSwitchOff), Shutdown(WIDE), Wait(2), ClockOff(WIDE), Write(kWideAdc, 0),
                Write(kWideCore, 0), Write(kWideAvdd, 0), Wait(2)});
  }
  sendScript({Write(kWideAdc, 1), Write(kWideCore, 1), Write(kWideAvdd, 1), Wait(2), ClockOn(WIDE),
              Write(kWideSwitch, kSwitchOn), Release(WIDE, kRelease)});
  LineLog(kEnabled[WIDE], WIDE);
}

// The tele and the infrared camera share their regulators.
void CPowerSupplyDorvik::TeleOn(std::uint32_t bits) {
  if (!IsOn(kTele) && ReadOneByte(kTeleAvdd) && !IsOn(kCorvel)) {
    CyclingLog(TELE, bits);
    if (FeedsInfraredFromCommon()) sendScript({Write(kTeleSwitch, kSwitchOff), Write(kWideSwitch, kSwitchOff)});
    sendScript({Write(kCorvelSwitch, kSwitchOff), Write(kTeleSwitch, kSwitchOff), Shutdown(TELE), Shutdown(CORVEL)});
    LineLog("%s:sboff TS: %f Disable CAM1_SHUTDOWN=%x\n", TELE);
    LineLog("%s:snoff TS: %f Disable CAM3_SHUTDOWN=%x\n", CORVEL);
    sendScript({Wait(2), ClockOff(TELE), Write(kTeleAdc, 0), Write(kTeleCore, 0), Write(kTeleAvdd, 0), Wait(5)});
  }
  sendScript({Write(kTeleCoreVoltage, 0x64), Write(kIoSwitch, 0x41), Write(kTeleCore, 1)});
  if (FeedsInfraredFromCommon()) ScriptWrite(kWideSwitch, kSwitchOn);
  sendScript({Wait(2), ClockOn(TELE)});
  TeleShortCheck(FeedsInfraredFromCommon() ? kWideSwitch : kTeleCore);
  sendScript({Write(kTeleAvdd, 1), Write(kTeleAdc, 1), Wait(2), Write(kTeleSwitch, kSwitchOn), Release(TELE, kRelease),
              Release(CORVEL, kRelease)});
  LineLog(kEnabled[TELE], TELE);
  LineLog("%s: TS: %f Enable CAM3_SHUTDOWN=%x\n", CORVEL);
  TeleBusWait();
}

void CPowerSupplyDorvik::TeleShortCheck(std::uint16_t lastSwitched) {
  constexpr std::uint16_t kCoreChannel = 22;
  constexpr int kSamples = 3;
  constexpr double kMinVolts = 0.85;
  constexpr std::uint8_t kDischarge = 0x40;
  double volts = 0;
  for (int sample = 0; sample < kSamples; ++sample) volts += Volts(ManualConversionRead(kCoreChannel, 0), false);
  volts /= kSamples;
  if (volts >= kMinVolts) return;
  ScriptWrite(lastSwitched, kDischarge);
  CLogger::Print("TELE Camera DVDD shorted error: LDO10= %fV\n", volts);
}

// The camera's supply pulls the clock line of its bus up.
void CPowerSupplyDorvik::TeleBusWait() {
  constexpr std::uint64_t kBusStatus = 0x2'2BAB'0000 + smb::kStatus;
  constexpr int kPolls = 300;
  std::uint32_t status = 0;
  for (int poll = 0; poll < kPolls; ++poll) {
    ISP_delay(0, 2);
    status = HwRead32(kBusStatus);
    if (status & smb::kSclHigh) return;
  }
  CLogger::Print("%s: SMB1 SCL BUS TIMEOUT! stat: 0x%x\n", Name(), status);
}

void CPowerSupplyDorvik::FcamOn(std::uint32_t bits) {
  if (!IsOn(kFcam) && ReadOneByte(kFcamAvdd)) {
    CyclingLog(FCAM, bits);
    sendScript({Write(kFcamSwitch, kSwitchOff), Shutdown(FCAM), Wait(2), ClockOff(FCAM), Write(kFcamDvdd, 0),
                Write(kFcamAvdd, 0), Wait(2)});
  }
  sendScript({Write(kFcamDvdd, 1), Write(kFcamAvdd, 1), Wait(2), ClockOn(FCAM), Write(kFcamSwitch, kSwitchOn),
              Release(FCAM, kRelease)});
  LineLog(kEnabled[FCAM], FCAM);
}

// The infrared camera and the projector run on the front camera's clock.
void CPowerSupplyDorvik::CorvelOn() {
  if (!FeedsInfraredWithTele() && !FeedsInfraredFromCommon()) return;
  if (FeedsInfraredWithTele()) ScriptWrite(kTeleCoreVoltage, 0x6C);
  sendScript({Write(kTeleCore, 1), Write(kTeleAvdd, 1), Wait(2), Write(kCorvelSwitch, kSwitchOn)});
  if (FeedsInfraredFromCommon()) sendScript({kCommonVoltageSet, Write(kTeleSwitch, kSwitchOn)});
  sendScript({ClockOn(FCAM), Release(CORVEL, kRelease)});
  LineLog(kEnabled[CORVEL], CORVEL);
}

int CPowerSupplyDorvik::CmdTurnOnDevicePower(std::uint32_t bits) {
  TracePoint(KTRACE_EVENT_DORVIK_POWERON_START);
  const std::uint8_t faults = ReadOneByte(kFaultLog1);
  CLogger::Print(" %s Start: TS: %f bitfield: 0x%x, FL1: 0x%x\n", __func__, IspSecondsGet(), bits, faults);
  if (bits & kRear) {
    sendScript({Write(kVcmSupply, 1), Write(kCommonSupply, 1)});
    if (FeedsInfraredFromCommon()) sendScript({kCommonVoltageSet});
    sendScript({Write(kSharedSvdd, 1), Wait(2), Write(kFlashSwitch, kSwitchOn)});
    cameraPowerBitEnable |= kFlash;
  }
  if (bits & (kFcam | kCorvel)) {
    ScriptWrite(kCommonSupply, kSwitchOn);
    if (FeedsInfraredFromCommon()) sendScript({kCommonVoltageSet, Write(kTeleSwitch, kSwitchOn)});
  }
  if (bits & kWide) WideOn(bits);
  if (bits & kTele) TeleOn(bits);
  if (bits & kFcam) FcamOn(bits);
  if (bits & kCorvel) CorvelOn();
  if (bits & kProjector)
    sendScript({Write(kSharedSvdd, 1), Wait(2), Write(kProjectorSwitch, kSwitchOn), ClockOn(FCAM)});
  if (bits & kFlash) ScriptWrite(kFlashSwitch, kSwitchOn);
  if ((bits & kCommon) && !IsOn(kFlash)) ScriptWrite(kCommonSupply, kSwitchOn);

  cameraPowerBitEnable |= bits & kAll;
  if (bits != kCommon) ISP_delay(0, 2);
  TimeCodesSet(bits & kTimed, IspTimeCodeGet());
  TracePoint(KTRACE_EVENT_DORVIK_POWERON_DONE);
  return 1;
}

// What two cameras share stays on while the other is.
void CPowerSupplyDorvik::CamerasOff(std::uint32_t bits) {
  const auto shutDown = [this](eCamera camera, const char* format) {
    sendScript({Shutdown(camera)});
    LineLog(format, camera);
    cameraPowerBitEnable &= ~(1u << camera);
  };
  if (bits & kWide) {
    shutDown(WIDE, kDisabled[WIDE]);
    BlockLog();
    sendScript(
        {ClockOff(WIDE), Write(kWideSwitch, kSwitchOff), Write(kWideAdc, 0), Write(kWideCore, 0), Write(kWideAvdd, 0)});
  }
  if (bits & kTele) {
    shutDown(TELE, "%s: TS: %f Disble CAM1_SHUTDOWN=%x\n");
    sendScript({Write(kTeleSwitch, kSwitchOff), ClockOff(TELE)});
    if (!IsOn(kCorvel)) sendScript({Write(kTeleAdc, 0), Write(kTeleCore, 0), Write(kTeleAvdd, 0)});
  }
  if (bits & kFcam) {
    shutDown(FCAM, kDisabled[FCAM]);
    if (!IsOn(kCorvel)) sendScript({ClockOff(FCAM)});
    sendScript({Write(kFcamSwitch, kSwitchOff), Write(kFcamDvdd, 0), Write(kFcamAvdd, 0)});
  }
  if (bits & kCorvel) {
    shutDown(CORVEL, kDisabled[CORVEL]);
    if (!IsOn(kFcam)) sendScript({ClockOff(FCAM)});
    ScriptWrite(kCorvelSwitch, kSwitchOff);
    if (!IsOn(kTele)) sendScript({Write(kTeleCore, 0), Write(kTeleAvdd, 0)});
  }
}

int CPowerSupplyDorvik::CmdTurnOffDevicePower(std::uint32_t bits) {
  CLogger::Print(" %s Start: TS: %f bitfield: 0x%x\n", __func__, IspSecondsGet(), bits);
  if (FeedsInfraredFromCommon()) bits &= ~kFcam;
  if (bits & kCommon) ScriptWrite(kCommonSupply, 0);
  const auto flashOff = [this] {
    if (IsStrobeInUse(kFlash)) return;
    ScriptWrite(kFlashSwitch, kSwitchOff);
    cameraPowerBitEnable &= ~kFlash;
  };
  if ((bits & kFlash) && !IsOn(kRear)) flashOff();
  CamerasOff(bits);
  if ((bits & kRear) && !IsOn(kRear)) {
    flashOff();
    sendScript({Write(kAuxSupply, 0), Write(kVcmSupply, 0)});
    if (!IsOn(kFcam | kCorvel)) ScriptWrite(kCommonSupply, 0);
  }
  if (!IsOn(kRear | kProjector)) ScriptWrite(kSharedSvdd, 0);
  if (bits != kCommon) ISP_delay(0, 2);
  TimeCodesSet(bits & kTimed, kNeverOn);
  return 1;
}

std::uint16_t CPowerSupplyDorvik::ManualConversionRead(std::uint16_t channel, std::uint16_t) {
  ScriptWrite(kAdcSelect, static_cast<std::uint8_t>(channel));
  return AdcRead(bus_).Code();
}

int CPowerSupplyDorvik::MeasurementsReadGet(sPowerSupplyMeasurements* measurements) {
  if (measurements->request != sPowerSupplyMeasurements::kPrintAll) return 0;
  CLogger::Print("DORVIK MEASUREMENTS: \n");
  for (const auto& [number, channel, microampsPerCode, divided] : kRegulators) {
    const double microamps = ManualConversionRead(channel + 1, 0) * microampsPerCode;
    const double volts = Volts(ManualConversionRead(channel, 0), divided);
    if (microamps >= 1000)
      CLogger::Print("LDO_%02d:  \t%.03f V,  \t%.3f mA\n", number, volts, microamps / 1000);
    else
      CLogger::Print("LDO_%02d:  \t%.03f V,  \t%.0f uA\n", number, volts, microamps);
  }
  ShutdownLinesLog(__func__);
  return 1;
}

int CPowerSupplyDorvik::MiscOutputSet(ePowerOutputSrc source, float, int mode, std::uint64_t selector) {
  switch (source) {
    case POWER_OUTPUT_VCM_CODE:
      ScriptWrite(kVcmVoltage, static_cast<std::uint8_t>(mode));
      return 1;
    case POWER_OUTPUT_VCM_BOOST:
      ScriptWrite(kVcmVoltage, mode ? 0xB0 : 0x60);
      return 1;
    case POWER_OUTPUT_ADC_SUPPLY:
      ScriptWrite(selector ? kTeleAdcVoltage : kWideAdcVoltage, mode ? 0x9B : kAdcVoltageNormal);
      return 0;
    default:
      return 0;
  }
}
