// The projector's calibration memory, its serial numbers, and the driver's debug commands.

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/CAPACITY/CGulVash.h"
#include "camfirm/drivers/CAPACITY/CPukko.h"
#include "camfirm/drivers/STROBE/CStrobeDrelt.h"
#include "camfirm/drivers/STROBE/DreltRegisters.h"
#include "camfirm/drivers/SecureDefaults.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace drelt;

namespace {

// Offsets in the copy of the calibration memory.
constexpr std::size_t kOtpData = 0x10;    // What the host gets starts here.
constexpr std::size_t kOtpLimits = 0x35;  // three codes, each of which straddles two bytes

constexpr std::uint32_t kOtpTimeout = 8;     // ms
constexpr std::uint32_t kBlockTimeout = 10;  // ms
constexpr Ticks kSequenceTicks = 3;

constexpr std::size_t kSerialLength = 17;
constexpr std::size_t kConfigurationCodeAt = 11;
constexpr std::uint32_t kKostelWidthUs = 2500;
constexpr std::uint32_t kKostelMicroamps = 1'754'000;
constexpr std::uint32_t kCalibrationStepMicroamps = 25;

enum eDebugCommand : std::uint64_t {
  DEBUG_SKIP_CC_SETUP = 0,
  DEBUG_SETUP = 1,
  DEBUG_TEMPERATURES = 2,
  DEBUG_FAULTS = 3,
  DEBUG_DUMP = 4,
  DEBUG_MEMORY = 5,
  DEBUG_PUKKO = 8,
  DEBUG_GULVASH = 9,
};

enum eDebugSetup : std::uint64_t {
  SETUP_CHIP_TEST = 0,
  SETUP_OTP_WRITE_BACK = 1,
  SETUP_CC = 2,
  SETUP_FLOOD_CURRENT = 3,
  SETUP_FLOOD_WIDTH = 4,
  SETUP_SERIAL_NUMBER = 6,
  SETUP_DUMMY_BUS = 0xFFFF,
  SETUP_SPEC_WORD = 0x2017'0616,
  SETUP_CONFIG_CHECK = 0x2017'0806,
  SETUP_ARM = 0xCAFE'BEEF,
  SETUP_MAX_CURRENT = 0xDEAD'BEEF,
};

enum eDebugFaults : std::uint64_t { FAULTS_CHECK = 0, FAULTS_READ = 1, FAULTS_CACHED = 2, FAULTS_PULSE_COUNT = 3 };

enum eDebugDump : std::uint64_t {
  DUMP_ALL = 0,
  DUMP_STATUS = 1,
  DUMP_CONTEXT = 2,
  DUMP_CONFIGURATION = 3,
  DUMP_PULSE_ESTIMATE = 20,
  DUMP_BUS = 0xDEAD'BEEF,
};

enum eDebugPukko : std::uint64_t { PUKKO_STATUS = 4, PUKKO_TEMPERATURE = 5, PUKKO_DELETE = 0xBEEF'DAED };

enum eDebugGulVash : std::uint64_t { GVZ_OFF = 0, GVZ_ON = 1, GVZ_RESET = 2, GVZ_CAPACITANCE = 3, GVZ_STATUS = 4 };

constexpr std::uint8_t kStatusRegisters[] = {0x07, 0x1C, 0x1D, 0x76, 0x77, 0x78, 0x79, 0x7A, 0x2E};
constexpr std::uint8_t kContextRegisters[] = {0x2E, 0x49, 0x4B, 0x4C, 0x4D, 0x48, 0xE0, 0xE1, 0x54};
constexpr std::uint8_t kConfigurationRegisters[] = {0x28, 0x6B, 0x29, 0x2A, 0x31, 0x5F, 0x60, 0x46,
                                                    0x47, 0x85, 0x86, 0x87, 0x88, 0x89, 0xBC};

// The runs of test registers that the chip test sets, and whether it waits after them.
constexpr struct {
  std::uint8_t first;
  std::uint8_t last;
  std::uint8_t value;
  bool waits;
} kChipTest[] = {{0xE0, 0xE0, 0, false}, {0xE2, 0xEA, 0, true},  {0xEB, 0xF6, 0, true}, {0xF7, 0xFF, 0, false},
                 {0xCA, 0xCC, 0, true},  {0xCD, 0xCD, 0, false}, {0xD0, 0xD7, 0, true}};

// Copies all that follows the offset, or nothing.
std::uint32_t TailCopy(std::span<const std::uint8_t> data, std::uint32_t offset, std::uint8_t* buffer,
                       std::uint32_t capacity) {
  if (offset > data.size() || data.size() - offset > capacity) return 0;
  std::ranges::copy(data.subspan(offset), buffer);
  return static_cast<std::uint32_t>(data.size() - offset);
}

std::span<const std::uint8_t> FloodData(CGulVash& gulVash) {
  std::size_t size = 0;
  const std::uint8_t* data = gulVash.OTPDataGet(&size);
  return {data, data ? size : 0};
}

}  // namespace

// Calibration

void CStrobeDrelt::GetOTPVersion() {
  constexpr std::size_t kFirstRead = 64;
  if (std::all_of(otp_, otp_ + 8, [](std::uint8_t byte) { return byte == 0; })) {
    ChangeOTPPage(1);
    Chip().Read(REG_OTP, otp_, kFirstRead, kOtpTimeout);
    Chip().Read(REG_OTP + kFirstRead, otp_ + kFirstRead, kOtpBytes - kFirstRead, kOtpTimeout);
    ChangeOTPPage(0);
  }
  for (std::uint32_t output = 0; output < kMainOutputs; ++output) {
    const std::uint8_t* bytes = &otp_[kOtpLimits + output];
    maxMilliamps_[output] = MaxMilliamps(static_cast<std::uint8_t>(bytes[1] << 4 | bytes[0] >> 4), output);
  }
  SerialNumberPrint(CLogger::Print);
}

void CStrobeDrelt::SerialNumberPrint(Outputter to) const {
  to("DRELT - SN: %02x%02x%02x%02x%02x%02x%02x%02x%02x%02x\n", otp_[0x0B], (otp_[0x0A] & 0xC0) | (otp_[0x18] & 0x3F),
     otp_[0x17], otp_[0x16], otp_[0x15], otp_[0x14], otp_[0x13], otp_[0x12], otp_[0x11], otp_[0x10]);
}

std::uint32_t CStrobeDrelt::NVMDataGet(eProjectorComponent component, std::uint32_t offset, std::uint8_t* buffer,
                                       std::uint32_t capacity) {
  if (component == COMPONENT_PROJECTOR) return TailCopy(std::span(otp_).subspan(kOtpData), offset, buffer, capacity);
  if (component == COMPONENT_FLOOD && gulVash_) return TailCopy(FloodData(*gulVash_), offset, buffer, capacity);
  return 0;
}

int CStrobeDrelt::GetSerialNumberString(char* buffer, std::uint32_t capacity) {
  if (!buffer || !gulVash_) return 1;
  std::size_t length = 0;
  const char* serial = gulVash_->GetZemraSN(&length);
  if (!serial || length > capacity) return 1;
  std::memcpy(buffer, serial, length);
  return 0;
}

// The host's text need not end in a zero.
void CStrobeDrelt::SetVastrelSN(const std::uint8_t* serial) {
  char text[kSerialLength + 1] = {};
  for (std::size_t i = 0; i < kSerialLength && serial[i]; ++i) text[i] = static_cast<char>(serial[i]);
  if (std::memcmp(text + kConfigurationCodeAt, "QWPZ", 4) == 0) {
    kostel_ = true;
    floodWidthUs_ = kKostelWidthUs;
    floodMicroamps_ = kKostelMicroamps;
  }
  outputter_("%s SN: %s, cal current %d uA pw %d uS\n", FloodPartName(), text, floodMicroamps_, floodWidthUs_);
}

void CStrobeDrelt::SetCalCurrents(const std::uint32_t* values) {
  if (values[IOUT2] && !kostel_) floodMicroamps_ = values[IOUT2] * kCalibrationStepMicroamps;
  outputter_("update %s: cur %d pw %d\n", FloodPartName(), floodMicroamps_, floodWidthUs_);
}

void CStrobeDrelt::SetZemraParams(const std::uint8_t* data, std::uint32_t length) {
  if (gulVash_) gulVash_->SetZemraParams(data, length);
}

void CStrobeDrelt::ReloadStrobeSN() {
  if (gulVash_) gulVash_->GetOTPMap(true);
}

int CStrobeDrelt::ChangeOTPPage(std::uint32_t page) {
  if (page > 1) {
    if (LogsErrors()) FFW_ERROR("OTP page %u is out of range [0:1].\n", page);
    return 1;
  }
  OneByteUpdateQueue(REG_OTP_PAGE, static_cast<std::uint8_t>(page));
  return 0;
}

int CStrobeDrelt::EnableTestMode(bool on) {
  OneByteUpdateQueue(REG_TEST_MODE, on ? SecureDefaults::instance.projectorAccessCode : 0);
  return 0;
}

void CStrobeDrelt::SetDebugEntry(std::uint32_t entry) {
  outputter_("B0 %s\n", __func__);
  if (!entry) return;
  EnableTestMode(true);
  ChangeOTPPage(1);
  for (std::uint8_t offset = 0; offset < kOtpBytes; offset += 4) {
    const std::uint8_t reg = REG_OTP + offset, *bytes = &otp_[offset];
    if (reg + 3 == REG_TEST_PAGE)
      Chip().Post(reg, bytes[0], bytes[1], bytes[2]);
    else
      Chip().Post(reg, bytes[0], bytes[1], bytes[2], bytes[3]);
    KS_delay(0, 1);
  }
  ChangeOTPPage(0);
  debugEntry_ = entry;
}

// Dumps

void CStrobeDrelt::BytesPrint(const char* prefix, std::size_t address, std::span<const std::uint8_t> bytes) const {
  for (std::size_t i = 0; i + 4 <= bytes.size(); i += 4)
    outputter_("%s%02x: %02x %02x %02x %02x\n", prefix, static_cast<unsigned>(address + i), bytes[i], bytes[i + 1],
               bytes[i + 2], bytes[i + 3]);
}

// The registers between those of the interrupts' status are left alone, and show 0xFF.
void CStrobeDrelt::RegisterBlockRead(std::uint8_t first, std::uint8_t (&block)[32]) const {
  const auto read = [&](std::uint8_t reg, std::size_t count) {
    Chip().Read(reg, &block[reg - first], count, count == 1 ? kShortTimeout : kBlockTimeout);
  };
  std::ranges::fill(block, 0xFF);
  if (first == 0x60) {
    read(0x60, 27);
    read(0x7C, 1);
    read(0x7E, 2);
  } else if (first == 0x80) {
    read(0x80, 1);
    read(0x82, 1);
    read(0x84, 28);
  } else {
    read(first, sizeof block);
  }
}

void CStrobeDrelt::RegDump(const char* title, std::span<const std::uint8_t> registers) {
  constexpr char kPrefix[] = "DRELT -  ";
  constexpr std::size_t kPrintedRegisters = 0xF8;
  outputter_("B0 %s\n", __func__);
  if (title) outputter_("DRELT B0 - %s\n", title);
  for (const std::uint8_t reg : registers) {
    if (sequenceRuns_) KS_delay(0, kSequenceTicks);
    outputter_("DRELT -  %02x: %02x\n", reg, Chip().Value(reg, kShortTimeout));
  }
  if (!registers.empty()) return;

  std::uint8_t block[32];
  for (std::size_t first = 0; first < kPrintedRegisters; first += sizeof block) {
    if (sequenceRuns_) KS_delay(0, kSequenceTicks);
    RegisterBlockRead(static_cast<std::uint8_t>(first), block);
    BytesPrint(kPrefix, first, {block, std::min(sizeof block, kPrintedRegisters - first)});
  }
  GetOTPVersion();
  outputter_("\nDRELT B0 OTP:\n");
  BytesPrint(kPrefix, REG_OTP, otp_);
}

void CStrobeDrelt::ShowConfig() const {
  outputter_("DRELT - %s:\n", __func__);
  outputter_("DRELT -     Mclk @ %d Hz\n", kMasterClockHz);
  outputter_("DRELT -     Idle Volt @ %d mV\n", kIdleMillivolts);
  outputter_("DRELT -     Status: %s\n", powerOn_ ? "Idle" : "Standby");
  outputter_("DRELT -     Context A : %s\n", context_.enable ? "Enabled" : "Disabled");
  outputter_("DRELT -         delay %duS, iout0 %duA, iout1 %duA, iout2 %duA, repeat %d\n\n", context_.delayUs,
             context_.microamps[IOUT0], context_.microamps[IOUT1], context_.microamps[IOUT2], context_.enable);
}

std::uint64_t CStrobeDrelt::ErrorsPrint() {
  constexpr std::uint16_t kGulVashFaults = 0x3E9;
  ProjectorError e;
  GetProjectorErrors(&e);
  outputter_("Fault Status: 0x%02x 0x%02x 0x%02x 0x%02x 0x%02x\n", e.interrupts[0], e.interrupts[1], e.interrupts[2],
             e.interrupts[3], e.interrupts[4]);
  outputter_("CC State:     0x%02x 0x%02x\n", e.ccState, e.ccStatus);
  outputter_("Drelt State:  0x%02x\n", e.deviceState);
  if (e.pukkoStatus != 0 && e.pukkoStatus != 0xFF) outputter_("Pukko State:  0x%02x\n", e.pukkoStatus);
  if (e.gulVashStatus & kGulVashFaults) outputter_("Gulvash State:  0x%04x\n", e.gulVashStatus);
  if (e.throttle[0] || e.throttle[1]) outputter_("Throttle State:  0x%02x 0x%02x\n", e.throttle[0], e.throttle[1]);
  return std::uint64_t{e.FirstWord()} << 32 | e.SecondWord();
}

// Debug commands

std::uint64_t CStrobeDrelt::SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) {
  constexpr Ticks kConversionTicks = 2;
  constexpr std::uint32_t kSampleOnly = 0xFFFF'FFFF;
  switch (command) {
    case DEBUG_SKIP_CC_SETUP:
      skipsCcSetup_ = a != 0;
      break;
    case DEBUG_SETUP:
      return DebugSetup(a, b, c);
    case DEBUG_TEMPERATURES:
      SampleUnlessArmed();
      if (!armed_) KS_delay(0, b ? Saturate<Ticks>(b) : kConversionTicks);
      if (static_cast<std::uint32_t>(a) != kSampleOnly) GetTemperature(a != 0, nullptr);
      break;
    case DEBUG_FAULTS:
      return DebugFaults(a, b);
    case DEBUG_DUMP:
      DebugDump(a, b, c);
      break;
    case DEBUG_MEMORY:
      DebugMemory(a);
      break;
    case DEBUG_PUKKO:
      return DebugPukko(a);
    case DEBUG_GULVASH:
      return DebugGulVash(a, b);
  }
  return 0;
}

std::uint64_t CStrobeDrelt::DebugSetup(std::uint64_t a, std::uint64_t b, std::uint64_t c) {
  switch (a) {
    case SETUP_CHIP_TEST:
      ChipTestRun();
      ChipInit();
      ContinuityCheck(true);
      break;
    case SETUP_OTP_WRITE_BACK:
      SetDebugEntry(1);
      break;
    case SETUP_CC:
      CcSettingsWrite({0x00, 0x20, 0x40});
      outputter_("DRELT: %s - CC disabled\n", "SpecialFn");
      break;
    case SETUP_FLOOD_CURRENT:
      floodMicroamps_ = static_cast<std::uint32_t>(b);
      outputter_("VASTREL DL: %d uA.\n", floodMicroamps_);
      break;
    case SETUP_FLOOD_WIDTH:
      floodWidthUs_ = static_cast<std::uint32_t>(b);
      outputter_("VASTREL PW: %d uS.\n", floodWidthUs_);
      break;
    case SETUP_SERIAL_NUMBER:
      SerialNumberPrint(outputter_);
      break;
    case SETUP_MAX_CURRENT:
      if (b < std::size(maxMilliamps_)) maxMilliamps_[b] = static_cast<std::uint32_t>(c);
      break;
    case SETUP_SPEC_WORD:
      if (b < std::size(spec_)) spec_[b] = static_cast<std::uint32_t>(c);
      break;
    case SETUP_DUMMY_BUS:
      bus_ = defaultBus_ = CSystemConfigurator::instance->DummyInstanceGet();
      break;
    case SETUP_CONFIG_CHECK:
      return ConfigCheck();
    case SETUP_ARM:
      ProjectorModeControl(&kModeTemplates[MODE_SPARSE_LOW]);
      LEDTorchControl(EMISSION_ARM);
      break;
  }
  return 0;
}

void CStrobeDrelt::ChipTestRun() {
  const Sequence sequence(*this);
  EnableTestMode(true);
  OneByteUpdateQueue(REG_TEST_PAGE, 1);
  for (const auto& run : kChipTest) {
    for (unsigned reg = run.first; reg <= run.last; ++reg)
      OneByteUpdateQueue(static_cast<std::uint8_t>(reg), run.value);
    if (run.waits) KS_delay(0, 1);
  }
}

// Compares the chip with what the driver last gave it. Returns all ones at the first difference.
std::uint64_t CStrobeDrelt::ConfigCheck() {
  constexpr std::uint64_t kMismatch = ~std::uint64_t{0};
  const unsigned long long now = IspTimeCodeGet();
  if (std::uint8_t arm = 0; Chip().Read(REG_ARM, &arm, 1) != BUS_OK) {
    if (LogsErrors()) FFW_ERROR("Read magic# failed\n");
  } else if ((arm == kArmed) != armed_) {
    if (LogsErrors()) FFW_ERROR("standbyoff not match %x vs %x @ %llu\n", armed_, arm, now);
    return kMismatch;
  }

  std::uint8_t values[5];
  if (Chip().Read(REG_CHANNEL_SELECT, values, sizeof values) != BUS_OK) {
    if (LogsErrors()) FFW_ERROR("Read config failed\n");
    return 0;
  }
  for (std::uint8_t i = 0; i < std::size(values); ++i) {
    const std::uint8_t reg = REG_CHANNEL_SELECT + i;
    if (reg == REG_CHANNEL_SELECT_C) continue;
    const unsigned expected = reg == REG_CHANNEL_SELECT ? channelSelect_ : ScriptFind(reg)->value;
    if (values[i] == expected) continue;
    if (LogsErrors()) FFW_ERROR("config not match(%d) %x vs %x @ %llu\n", i, expected, values[i], now);
    return kMismatch;
  }
  return 0;
}

std::uint64_t CStrobeDrelt::DebugFaults(std::uint64_t a, std::uint64_t b) {
  constexpr std::uint64_t kWithContinuity = 4;
  constexpr std::uint8_t kStateBeforeContinuity = 0x24;
  switch (a) {
    case FAULTS_CHECK:
      if (b == kWithContinuity) ContinuityCheck(false);
      verboseInterrupts_ = true;
      InterruptCheck();
      verboseInterrupts_ = false;
      break;
    case FAULTS_READ:
      InterruptCheck();
      if (faults_.deviceState == kStateBeforeContinuity) {
        ContinuityCheck(false);
        InterruptCheck();
      }
      return ErrorsPrint();
    case FAULTS_CACHED:
      if (!faults_.deviceState) faults_.deviceState = Chip().Value(REG_DEVICE_STATE, kShortTimeout);
      return ErrorsPrint();
    case FAULTS_PULSE_COUNT:
      if (std::uint8_t counts[kMainOutputs];
          Chip().Read(REG_OUTPUT_PULSE_COUNTS, counts, sizeof counts, kShortTimeout) == BUS_OK)
        return (counts[0] & 0x3F) + (counts[1] & 0x3F) + (counts[2] & 0x3F);
      if (LogsErrors()) FFW_ERROR("Drelt Pulse count I2C read failed.\n");
      break;
  }
  return 0;
}

void CStrobeDrelt::DebugDump(std::uint64_t a, std::uint64_t b, std::uint64_t c) {
  switch (a) {
    case DUMP_ALL:
      return RegDump("Reg Map", {});
    case DUMP_STATUS:
      return RegDump("Device Status:", kStatusRegisters);
    case DUMP_CONTEXT:
      return RegDump("Context Settings:", kContextRegisters);
    case DUMP_CONFIGURATION:
      return RegDump("Device Configuration:", kConfigurationRegisters);
    case DUMP_PULSE_ESTIMATE:
      return PulseEstimateTest(b, c);
    case DUMP_BUS:
      bus_->SpecialFn(1, DUMP_BUS, 0, 0);
      return;
    default:
      return ShowConfig();
  }
}

// `timing` holds the pulse width and the frame rate, and `currents` those of the five outputs.
void CStrobeDrelt::PulseEstimateTest(std::uint64_t timing, std::uint64_t currents) {
  const auto field = [](std::uint64_t word, unsigned shift, std::uint32_t mask) {
    return static_cast<std::uint32_t>(word >> shift) & mask;
  };
  const Context test = {
      .microamps = {field(currents, 0, 0xFFFF), field(currents, 16, 0xFFFF), field(currents, 32, 0xFFFF),
                    field(currents, 48, 0xFF), field(currents, 56, 0xFF)},
      .enable = 1,
      .pulseWidthUs = field(timing, 0, 0xFFFF)};
  const Context saved = std::exchange(context_, test);
  bool flood = false;
  std::uint32_t pulses = 0;
  ProjectorIsFiring(field(timing, 16, 0xFFFF), &flood, &pulses);
  context_ = saved;
  outputter_(" : %s %d pulses.\n", flood ? "Flood" : "Pattern", pulses);
}

void CStrobeDrelt::DebugMemory(std::uint64_t component) {
  constexpr char kPrefix[] = "     ";
  if (component == COMPONENT_PROJECTOR) {
    outputter_("OTP NVM:\n");
    BytesPrint(kPrefix, REG_OTP + kOtpData, std::span(otp_).subspan(kOtpData));
  } else if (component == COMPONENT_FLOOD) {
    if (gulVash_) {
      outputter_("ZEMRA NVM:\n");
      BytesPrint(kPrefix, 0, FloodData(*gulVash_));
    }
    outputter_("\n    Calibrated Vastrel Current : %d, VASTREL PW: %d uS.\n", floodMicroamps_, floodWidthUs_);
  }
}

std::uint64_t CStrobeDrelt::DebugPukko(std::uint64_t a) {
  if (!pukko_)
    outputter_("Pukko not available.\n");
  else if (a == PUKKO_DELETE)
    delete std::exchange(pukko_, nullptr);
  else if (a == PUKKO_STATUS || a == PUKKO_TEMPERATURE)
    return pukko_->SpecialFn(1, a, a == PUKKO_TEMPERATURE, 0);
  return 0;
}

std::uint64_t CStrobeDrelt::DebugGulVash(std::uint64_t a, std::uint64_t b) {
  if (a == GVZ_STATUS) return GetProjectorStatus(COMPONENT_FLOOD, false);
  if (a > GVZ_STATUS) return 0;
  if (!gulVash_) {
    outputter_("Gulvash not available.\n");
  } else if (a == GVZ_OFF) {
    gulVash_->PowerOff();
  } else if (a == GVZ_ON) {
    gulVash_->PowerOn();
  } else if (a == GVZ_RESET) {
    gulVash_->Reset();
  } else if (b > GVZ_CAP_COLLECT) {
    if (LogsErrors()) FFW_ERROR("unknown parameter! %llu\n", static_cast<unsigned long long>(b));
  } else {
    const std::uint32_t capacitance = gulVash_->Capacitance(static_cast<eMeasureGVZCap>(b));
    if (b != GVZ_CAP_START) outputter_("Gulvash Capacitance: %d\n", capacitance);
    return capacitance;
  }
  return 0;
}
