// The projector driver's life cycle, its modes and the emission commands.

#include "camfirm/drivers/STROBE/CStrobeDrelt.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/CAPACITY/CGulVash.h"
#include "camfirm/drivers/CAPACITY/CPukko.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/STROBE/DreltRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace drelt;

namespace {

constexpr std::uint32_t kDeviceId = 0x01B6;
constexpr std::uint32_t kOldDeviceId = 0x00B6;
constexpr std::uint8_t kOldDeviceRevision = 0x10;
constexpr std::uint32_t kOldestHardware = 0x102;

// The fields of sPowerRailInfo, in the order in which they are switched on.
constexpr std::size_t kRails[] = {3, 4, 9, 8};
constexpr std::uint32_t kRailSettlingMs = 10;

constexpr std::uint32_t kUnusedCurrent = 0xFFFF;  // selects the output, without current
constexpr std::uint32_t kMaxAuxMicroamps = 163'000;
constexpr std::uint32_t kFullLevel = 255;
constexpr std::uint32_t kThrottledRequests = 10;

// Bits of Context::channelMask, and the channel selection for each of its values.
constexpr std::uint32_t kMaskFlood = 1;
constexpr std::uint32_t kMaskDots = 6;
// The index has IOUT0 as its highest bit and IOUT2, the flood, as its lowest. Mask 6, both dot
// outputs, selects 0x03. The masks that mix flood and dots share 0x05, and SetContext logs them as
// unsupported.
constexpr std::uint8_t kChannelSelects[] = {0x00, 0x04, 0x02, 0x05, 0x01, 0x05, 0x03, 0x05};

// GetProjectorSpec reports a configuration only when the hardware version, the build and the
// calibrated flood width all match a row.
constexpr struct {
  std::uint32_t hardwareVersion;
  std::uint16_t build;
  std::uint32_t floodWidthUs;
  std::uint16_t configuration;
} kConfigurations[] = {{0x104, 0x42, 9000, 6},
                       {0x103, 0x53, 7500, 4},
                       {0x103, 0x51, 3600, 3},
                       {0x102, 0x51, 3600, 2},
                       {0x102, 0x50, 3600, 1}};

void RailsOn(const sPowerRailInfo& rails) {
  for (const std::size_t rail : kRails)
    if (rails.gpio[rail] != sPowerRailInfo::kNone) CSystemConfigurator::instance->GpioSet(rails.gpio[rail], true);
  // The wait depends on the last rail alone: if that one has no GPIO, the function returns without
  // settling time.
  if (rails.gpio[kRails[std::size(kRails) - 1]] != sPowerRailInfo::kNone) ISP_delay(0, kRailSettlingMs);
}

void RailsOff(const sPowerRailInfo& rails) {
  // Runs backwards through the switch-on order. The test comes before the decrement takes effect,
  // so the unsigned index visits 3, 2, 1, 0 and then stops.
  for (std::size_t i = std::size(kRails); i-- > 0;)
    if (const std::uint16_t gpio = rails.gpio[kRails[i]]; gpio != sPowerRailInfo::kNone)
      CSystemConfigurator::instance->GpioSet(gpio, false);
}

// Returns the version word, or 0 if no chip that the driver knows answers.
std::uint32_t Identify(CSMBusController* bus) {
  std::uint8_t bytes[3] = {};
  if (!strobe::ChipPort{bus, kAddress}.Probe(REG_DEVICE_ID, bytes, sizeof bytes)) return 0;
  const auto [high, low, revision] = bytes;
  const std::uint32_t id = high << 8 | low;
  // The newer id passes with any revision, the old one with a single revision. The id goes to the
  // upper half and the revision to bits 8 to 15, so 0x01B6 with revision 0x20 gives 0x01B62000. An
  // accepted chip thus cannot yield 0.
  if (id == kDeviceId || (id == kOldDeviceId && revision == kOldDeviceRevision)) return id << 16 | revision << 8;
  if (id == kOldDeviceId)
    CLogger::Print("Unsupported Drelt version %02x%02x%02x\n", high, low, revision);
  else
    CLogger::Print("Unrecognized Drelt DEVID %02x%02x%02x\n", high, low, revision);
  return 0;
}

// A write to one of the three exceptions is a command.
bool IsSetting(std::uint8_t reg) {
  // Only settings may be trusted to the shadow. A command has to reach the chip even when its
  // value repeats, as that of REG_LATCH does.
  if (reg == REG_ARM || reg == REG_SAMPLE || reg == REG_LATCH) return false;
  return (reg >= REG_CONFIG_0 && reg <= REG_LAST_SETTING) || (reg >= REG_IOUT3 && reg <= REG_CC_SETTINGS + 1);
}

}  // namespace

// Powers the rails before probing, since the chip has to answer on the bus, and switches them off
// again if no driver results. The hardware version can be checked only on a finished driver,
// because it depends on the GVZ device that the constructor looks for.
CStrobeDriver* CStrobeDrelt::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                        std::uint64_t device) {
  sPowerRailInfo rails;
  if (const sPowerRailDescr* list =
          CPowerSupply::instance ? CPowerSupply::instance->GetPowerRail(device, RAIL_STROBE) : nullptr) {
    CPowerSupply::PowerRailMapping(list, &rails);
    RailsOn(rails);
  }

  const std::uint32_t version = Identify(bus);
  if (auto* driver = version ? new CStrobeDrelt(name, parent, bus, version) : nullptr) {
    driver->AuxWordSet(device);
    driver->PowerRailUpdate(&rails);
    const std::uint32_t hardware = driver->GetProjectorHWVersion();
    if (hardware < kOldestHardware) CLogger::Print("%s: Unsupported PROJ HW version %x\n", name, hardware);
    // Version 0 means that no GVZ device was found, and such a driver is kept. A known version
    // below 0x102, such as 0x101, is turned down.
    if (hardware >= kOldestHardware || hardware == 0) return driver;
    // The destructor still writes interrupt masks to the chip, so the driver must go before the
    // rails do.
    delete driver;
  }
  RailsOff(rails);
  return nullptr;
}

// The script lists the registers of an emission in the order of their writing. ScriptSet changes
// entries but adds none, so a register that the context is to control needs its place here.
// REG_CHANNEL_SELECT is absent because LEDTorchControl writes it after arming.
CStrobeDrelt::CStrobeDrelt(const char* name, CObject* parent, CSMBusController* bus, std::uint32_t version)
    : CStrobeDriver(name, parent, 0, bus, kAddress),
      version_(version),
      script_{{REG_CONFIG_0, 0},
              {REG_CHANNEL_SELECT_C, 0},
              {REG_IOUT0, 0},
              {REG_IOUT0 + 1, 9},
              {REG_IOUT0 + 2, 0},
              {REG_CONTEXT_CONFIG_0, 0},
              {REG_CONTEXT_CONFIG_1, 0},
              {REG_AUX_ENABLE, 0},
              {REG_IOUT3, 0},
              {REG_IOUT3 + 1, 0},
              {REG_CONTEXT_ENABLE, 1},
              {REG_OUTPUT_CONFIG, kAllOutputs},
              {REG_CONTEXT_CONFIG_2, 0},
              {REG_DELAY, 0},
              {REG_DELAY + 1, 0},
              {REG_DELAY + 2, 0},
              {REG_SECOND_DELAY, 0},
              {REG_SECOND_DELAY + 1, 0},
              {REG_SECOND_DELAY + 2, 0},
              {REG_IDLE_VOLTAGE_A, 6},
              {REG_IDLE_VOLTAGE_B, 6}} {
  ledType_ = LED_TYPE_PROJECTOR;
  powerOn_ = true;

  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(kInfraredChannel);
  // The GVZ device may sit on a bus of its own; without such wiring it is sought on the
  // projector's bus.
  const bool hasOwnBus = wiring && wiring->strobeB != sConnectivity::kNone;
  char child[kNameBytes];
  gulVash_ = CGulVash::IsAttached(hasOwnBus ? CSystemConfigurator::instance->SMBInstanceGet(wiring->strobeB) : bus,
                                  NameAppend(child, "GVZ"), this);
  if (!gulVash_) CLogger::Log("No GVZ device detected.\n");
  pukko_ = CPukko::IsAttached(bus, NameAppend(child, "PKZ"), this);
  if (!pukko_) outputter_("No PKZ device detected.\n");

  // The idle voltage comes before SetContext, which copies its code into the script.
  // Standby(false) comes last and leaves the chip disarmed with the standby mode as its context.
  IdleVoltageSet(kIdleMillivolts);
  Reset();
  ChipInit();
  SetContext();
  GetOTPVersion();
  Standby(false);
}

CStrobeDrelt::~CStrobeDrelt() {
  {
    const Sequence sequence(*this);
    InterruptMasksWrite();
  }
  delete pukko_;
  delete gulVash_;
}

strobe::ChipPort CStrobeDrelt::Chip() const { return {bus_, kAddress}; }

void CStrobeDrelt::IdleVoltageSet(std::uint32_t millivolts) {
  // Codes count steps of 50 mV from 800 mV, rounded down: 1100 mV gives 6, and anything under 850
  // mV gives 0. From 2350 mV on, the previous code stays. The chip sees the new code after the
  // next SetContext and script run.
  constexpr std::uint32_t kBaseMv = 800, kStepMv = 50, kLimitMv = 2350;
  if (millivolts < kLimitMv)
    idleVoltageCode_ = static_cast<std::uint8_t>((std::max(millivolts, kBaseMv) - kBaseMv) / kStepMv);
  else if (LogsErrors())
    FFW_ERROR("%s: %d not exists\n", "LUTSearch", millivolts);
}

void CStrobeDrelt::LossesNote() {
  const std::uint32_t lost = bus_->LostWritesGet();
  // Stores the new count while comparing it with the old one, so each loss is handled once. The
  // count does not tell which register was hit, hence the whole shadow is dropped.
  if (std::exchange(lostWrites_, lost) == lost) return;
  shadowValid_.reset();
  mustRepeat_ = true;
}

// The controller may refuse a write at once, or lose it later together with a transfer that failed. In the first case
// the setting counts as unknown, and in the second all of them do. A disarm is not left to the next attempt.
void CStrobeDrelt::OneByteUpdateQueue(std::uint8_t reg, std::uint8_t value) {
  // This has to precede the comparison. Otherwise a value that was lost on the way would be
  // skipped as already set.
  LossesNote();
  if (shadowValid_[reg] && shadow_[reg] == value) return;

  bool accepted = Chip().Post(reg, value) == BUS_OK;
  if (reg == REG_ARM) {
    // A refused disarm is tried again with a direct write; a refused arm is not.
    if (!accepted && value != kArmed) accepted = Chip().Write(reg, value) == BUS_OK;
    // After a refusal armed_ keeps its old value, because the chip has not changed either.
    if (accepted) armed_ = value == kArmed;
  }
  shadow_[reg] = value;
  shadowValid_[reg] = accepted && IsSetting(reg);
  mustRepeat_ |= !accepted;
}

// Settings of which a part is missing are not latched, so the chip stays dark for a frame. The watchdog is checked
// here, too, since a mode may last without another command.
void CStrobeDrelt::SettingsLatch() {
  if (armed_ && WDTExpired()) EmissionStop(EMISSION_LATCH);
  LossesNote();
  // The flag is cleared before the repetition, so a write refused during it sets the flag again.
  // The latch below is then left out and the next call makes another attempt.
  if (std::exchange(mustRepeat_, false)) {
    if (armed_) {
      // Entries whose shadow is still valid are skipped, so after a single refusal little more
      // than the missing register is sent.
      ScriptRun(script_);
      OneByteUpdateQueue(REG_CHANNEL_SELECT, channelSelect_);
    } else {
      // Without emission only the disarm matters; the settings are sent by the script run that
      // precedes the next arming.
      Disarm();
    }
  }
  if (!mustRepeat_) OneByteUpdateQueue(REG_LATCH, kLatchNow);
}

void CStrobeDrelt::ScriptRun(std::span<const ScriptEntry> script) {
  const Sequence sequence(*this);
  for (const auto [reg, value] : script) {
    // kWait is not a register: such an entry pauses the script for its value.
    if (reg == ScriptEntry::kWait)
      KS_delay(0, value);
    else
      OneByteUpdateQueue(static_cast<std::uint8_t>(reg), static_cast<std::uint8_t>(value));
  }
}

CStrobeDrelt::ScriptEntry* CStrobeDrelt::ScriptFind(std::uint8_t reg) {
  ScriptEntry* entry = std::ranges::find(script_, reg, &ScriptEntry::reg);
  return entry == std::end(script_) ? nullptr : entry;
}

void CStrobeDrelt::ScriptSet(std::uint8_t reg, std::uint32_t value) {
  // Keeps the low byte, so callers can pass a shifted wide value. A register that is not in the
  // script is ignored without notice.
  if (ScriptEntry* entry = ScriptFind(reg)) entry->value = value & 0xFF;
}

void CStrobeDrelt::ScriptDelaySet(std::uint8_t reg, std::uint32_t microseconds) {
  // Dividing the clock first keeps the product small enough for 32 bits. The count is split over
  // three registers, low byte first: 2400 cycles, 0x960, become 0x60, 0x09 and 0x00. There is room
  // for 20 bits, so the delay must stay below 0x100000 cycles.
  const std::uint32_t cycles = kMasterClockHz / 1000 * microseconds / 1000;
  ScriptSet(reg, cycles);
  ScriptSet(reg + 1, cycles >> 8);
  ScriptSet(reg + 2, cycles >> 16 & 0x0F);
}

void CStrobeDrelt::CcSettingsWrite(const std::uint8_t (&settings)[3]) {
  const Sequence sequence(*this);
  // The three registers are written with test page 1 selected, and the page returns to 0 before
  // other writes follow.
  EnableTestMode(true);
  OneByteUpdateQueue(REG_TEST_PAGE, 1);
  std::uint8_t reg = REG_CC_SETTINGS;
  for (const std::uint8_t value : settings) OneByteUpdateQueue(reg++, value);
  OneByteUpdateQueue(REG_TEST_PAGE, 0);
  KS_delay(0, 1);
}

void CStrobeDrelt::ChipInit() {
  if (!skipsCcSetup_) {
    KS_delay(0, 1);
    CcSettingsWrite({0xFF, 0xFF, 0xE1});
    outputter_("DRELT: %s - CC disabled\n", __func__);
  }
  temperatures_ = {};
}

void CStrobeDrelt::InterruptMasksWrite() {
  for (std::uint8_t i = 0; i < kInterrupts; ++i)
    OneByteUpdateQueue(REG_INTERRUPT_MASK + i, i == 0 ? kIgnoredInterrupt : 0);
  OneByteUpdateQueue(REG_CONFIG_1, 0);
}

int CStrobeDrelt::Reset() {
  static constexpr ScriptEntry kSettings[] = {{REG_SAMPLE, kSampleNow}, {REG_SAMPLE_CONFIG, 4},
                                              {REG_TIMING_0, 6},        {REG_TIMING_1, 0},
                                              {REG_CHANNEL_SELECT, 0},  {REG_CHANNEL_SELECT_C, 0}};
  // The chip may just have been powered up, so no register can be assumed to hold its last value.
  shadowValid_.reset();
  // Changes the script alone; the register follows with the next script run.
  ScriptSet(REG_OUTPUT_CONFIG, kAllOutputs);
  SetWDTInterval(0);
  if (gulVash_) gulVash_->PowerOn();
  if (pukko_) pukko_->PowerOn();
  ScriptRun(kSettings);
  {
    const Sequence sequence(*this);
    InterruptMasksWrite();
  }

  thermalShutdown_ = overheatEvent_ = protected_ = armed_ = false;
  auxEnable_ = channelSelect_ = 0;
  std::ranges::fill(requestedMicroamps_, 0);
  std::ranges::fill(temperatures_.activeHistory, kNoTemperature);
  temperatures_.dieReadCounter = kDieReadsAfterReset;
  // Starting at 1 rather than 0 makes ProtectionGate begin with its dark requests, without a free
  // first one.
  throttleCount_ = 1;
  initialised_ = true;
  return 0;
}

void CStrobeDrelt::StandbyModeApply() {
  const ProjectorMode standby = {};
  ProjectorModeControl(&standby);
}

int CStrobeDrelt::Standby(bool enter) {
  // The standby mode is applied first, so that EMISSION_LOAD below writes its settings and not
  // those of the last mode.
  StandbyModeApply();
  if (enter) {
    LEDTorchControl(EMISSION_LOAD);
    overheatEvent_ = false;
  } else {
    std::ranges::fill(faults_.latched, 0);
    LEDTorchControl(EMISSION_OFF);
  }
  return 0;
}

void CStrobeDrelt::PowerOn() {
  // The rails come first because Reset already writes to the chip and powers the two other
  // devices.
  RailsOn(powerRails_);
  Reset();
}

void CStrobeDrelt::PowerOff() {
  // The other devices are shut down while the rails still supply them.
  if (gulVash_) gulVash_->PowerOff();
  if (pukko_) pukko_->PowerOff();
  RailsOff(powerRails_);
}

void CStrobeDrelt::AllowOn() {
  // Covers a driver that has not been through Reset, so the chip is set up before emission is
  // allowed.
  if (!initialised_) Reset();
  CStrobeDriver::AllowOn();
}

void CStrobeDrelt::LockDown() {
  CStrobeDriver::LockDown();
  // Disarms at once instead of waiting for the next command to notice the lock.
  Disarm();
}

void CStrobeDrelt::DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const {
  *maxMilliseconds = 350;
  *minMilliseconds = 10;
}

// Modes

int CStrobeDrelt::GetProjectorDefaultLUT(ProjectorMode* modes, int capacity) {
  // A negative capacity counts as 0, and nothing is copied.
  const int count = std::clamp<int>(capacity, 0, kTemplates);
  std::copy_n(kModeTemplates, count, modes);
  return count;
}

std::uint32_t CStrobeDrelt::GetPrimaryPulseWidth(const ProjectorMode* mode) const {
  // The first group with a usable width decides, in the order of the groups. Without one the width
  // is 0, and ProjectorIsFiring then reports no light.
  for (const ProjectorMode::Group& group : mode->groups)
    if (group.pulseWidth != 0 && group.pulseWidth != ProjectorMode::kNotGiven) return group.pulseWidth;
  return 0;
}

// Builds a mode from the template of the type and passes it to the other overload. An unknown type
// is logged and becomes the dark template, so the call still replaces the previous mode.
int CStrobeDrelt::ProjectorModeControl(eStrobeType type, std::uint32_t channelSelect, std::uint32_t level,
                                       std::uint32_t pulseWidth, ProjectorMode* applied) {
  static constexpr eTemplate kTemplateOfType[] = {MODE_FLOOD,  MODE_SPARSE,     MODE_SPARSE,    MODE_FLOOD, MODE_DENSE,
                                                  MODE_SPARSE, MODE_SPARSE_LOW, MODE_DENSE_LOW, MODE_DARK};
  constexpr std::uint16_t kBuildWithWeakAux = 81;

  const bool known = type < std::size(kTemplateOfType);
  if (!known && LogsErrors()) FFW_ERROR("%s: unsupported projector pattern 0x%x\n", __func__, type);
  ProjectorMode mode = kModeTemplates[known ? kTemplateOfType[type] : MODE_DARK];

  ProjectorMode::Group& flood = mode.groups[ProjectorMode::FLOOD];
  flood.current = type == STROBE_FLOOD ? FloodMilliamps() : 0;
  if (type == STROBE_FLOOD && floodWidthUs_) flood.pulseWidth = floodWidthUs_;
  // Level 255 leaves a current as it is, and 128 turns 1000 mA into 501 mA. The small outputs are
  // set after this step and so are not dimmed.
  for (ProjectorMode::Group& group : mode.groups) group.current = group.current * level / kFullLevel;

  const std::uint32_t auxMilliamps = floodBuild_ == kBuildWithWeakAux ? 45 : 58;
  if (channelSelect == 1) mode.groups[ProjectorMode::IOUT3].current = auxMilliamps;
  if (channelSelect == 2) mode.groups[ProjectorMode::IOUT4].current = auxMilliamps;
  // The marker makes the other overload prefer this width to those of the groups; 0 keeps the
  // groups' widths.
  if (pulseWidth) {
    mode.widthMarker = ProjectorMode::kExplicitWidth;
    mode.pulseWidth = pulseWidth;
  }
  ProjectorModeControl(&mode);
  // The caller gets the mode as built here, while mode_ holds what passed ProtectionGate.
  if (applied) *applied = mode;
  return 1;
}

// Lets one request in eleven through, at a reduced current. The first after protection was entered passes as it is,
// unless the module is also overheated.
const ProjectorMode* CStrobeDrelt::ProtectionGate(const ProjectorMode* mode) {
  // An overheated module gets no free first request: the count is at least 1 before it is tested.
  if (thermalShutdown_) throttleCount_ = std::max(throttleCount_, 1u);
  if (throttleCount_ > kThrottledRequests) {
    // A dark request does not use up the turn. The count stays above the limit until a request
    // with light arrives.
    const bool dots = Milliamps(*mode, IOUT0) || Milliamps(*mode, IOUT1);
    if (dots || Milliamps(*mode, IOUT2)) {
      mode = &kModeTemplates[dots ? MODE_THROTTLED : MODE_FLOOD];
      throttleCount_ = 0;
    }
  }
  // The request that passes finds 0 and leaves 1. The next ten find 1 to 10 and turn dark, and the
  // one after them finds 11 and is let through if it has light.
  return throttleCount_++ == 0 ? mode : &kModeTemplates[MODE_DARK];
}

void CStrobeDrelt::LimitsCheck(const ProjectorMode& mode, std::uint32_t widthUs) const {
  constexpr char kOperation[] = "ProjectorModeControl";
  constexpr std::uint32_t kCurrentToleranceUa = 1000, kWidthToleranceUs = 5;
  // The whole check serves the log and changes nothing in the mode, so without error logging it is
  // skipped.
  if (!LogsErrors()) return;
  for (std::uint32_t output = 0; output < kMainOutputs; ++output)
    if (Milliamps(mode, output) > maxMilliamps_[output])
      FFW_ERROR("%s: iout%u %d - max%u %d\n", kOperation, output, Milliamps(mode, output), output,
                maxMilliamps_[output]);

  const std::uint32_t floodMicroamps = Milliamps(mode, IOUT2) * 1000;
  // A calibration value of 0 means that there is none to compare with. With 900000 uA calibrated,
  // 901 mA passes and 902 mA is logged.
  if (floodMicroamps_ && floodMicroamps > floodMicroamps_ + kCurrentToleranceUa)
    FFW_ERROR("%s: IOUT2 %d - calI2 %d\n", kOperation, floodMicroamps, floodMicroamps_ + kCurrentToleranceUa);
  if (floodMicroamps && floodWidthUs_ && widthUs > floodWidthUs_ + kWidthToleranceUs)
    FFW_ERROR("%s: PW %d - calPW %d\n", kOperation, widthUs, floodWidthUs_ + kWidthToleranceUs);
}

int CStrobeDrelt::ProjectorModeControl(const ProjectorMode* mode) {
  // The gate comes first, so that the context, the limits and the reported mode all describe what
  // may really be emitted.
  if (protected_ || thermalShutdown_) mode = ProtectionGate(mode);

  // Clears the old context completely; the channel mask below is shifted in from 0.
  context_ = {.enable = 1};
  context_.pulseWidthUs =
      mode->widthMarker == ProjectorMode::kExplicitWidth ? mode->pulseWidth : GetPrimaryPulseWidth(mode);
  LimitsCheck(*mode, context_.pulseWidthUs);
  if (mode->groups[0].delay != ProjectorMode::kNotGiven) context_.delayUs = mode->groups[0].delay;

  for (std::uint32_t output = 0; output < kMainOutputs; ++output) {
    const std::uint32_t milliamps = Milliamps(*mode, output);
    requestedMicroamps_[output] = milliamps * 1000;
    // IOUT0 enters first and ends as the highest bit. Current on IOUT0 and IOUT1 but not on IOUT2
    // gives binary 110, which is 6.
    context_.channelMask = context_.channelMask << 1 | (milliamps != 0);
    // An output marked as unused still has its bit in the mask, but is driven with no current.
    context_.microamps[output] = milliamps == kUnusedCurrent ? 0 : milliamps * 1000;
  }
  for (const eOutput output : {IOUT3, IOUT4})
    context_.microamps[output] = std::min(Milliamps(*mode, output) * 1000, kMaxAuxMicroamps);
  // Nothing has gone to the chip yet: LEDTorchControl brings the script up to date and sends it.
  mode_ = *mode;
  return 1;
}

std::uint8_t CStrobeDrelt::GetCurrentCode(std::uint32_t microamps, std::uint8_t output) const {
  // The limit concerns the two dot outputs and is only logged; the code is worked out all the
  // same.
  if (output < IOUT2 && microamps > kMaxDotMicroamps && LogsErrors())
    FFW_ERROR("current (%d uA) too high!\n", microamps);
  return CurrentCode(microamps, output);
}

// Brings the script up to date with the context. It writes no register.
void CStrobeDrelt::SetContext() {
  constexpr std::uint8_t kAuxEnableBits[] = {0x20, 0x10};
  ScriptSet(REG_IDLE_VOLTAGE_A, idleVoltageCode_);
  ScriptSet(REG_IDLE_VOLTAGE_B, idleVoltageCode_);
  ScriptSet(REG_CONTEXT_ENABLE, context_.enable);

  const bool dots = context_.channelMask & kMaskDots;
  // With a disabled context the script keeps its old delays and currents.
  if (context_.enable) {
    if (dots && (context_.channelMask & kMaskFlood) && LogsErrors())
      FFW_ERROR("%s: unsupported buck boost configuration on context A! %x\n", __func__, context_.channelMask);
    ScriptDelaySet(REG_DELAY, context_.delayUs);
    ScriptDelaySet(REG_SECOND_DELAY, context_.secondDelayUs);
    for (std::uint8_t output = 0; output < kMainOutputs; ++output)
      ScriptSet(REG_IOUT0 + output, GetCurrentCode(context_.microamps[output], output));
  }

  // The small outputs only accompany the dots.
  auxEnable_ = 0;
  // Without dots the loop does not run. The entries of the small outputs may then hold old
  // currents, but their enable bits are 0.
  for (std::uint8_t i = 0; dots && i < std::size(kAuxEnableBits); ++i) {
    const std::uint32_t microamps = context_.microamps[IOUT3 + i];
    ScriptSet(REG_IOUT3 + i, CurrentCode(microamps, IOUT3 + i));
    if (microamps) auxEnable_ |= kAuxEnableBits[i];
  }
  ScriptSet(REG_AUX_ENABLE, auxEnable_);
}

// Emission

int CStrobeDrelt::LEDTorchControl(std::uint32_t command) {
  // This only logs. Whether the command may emit is decided by the branches below.
  if ((!powerOn_ || thermalShutdown_) && LogsErrors()) FFW_ERROR("%s: PROJECTOR IS OFF.\n", __func__);

  if (command == EMISSION_LATCH) {
    SettingsLatch();
  } else if (command == EMISSION_OUTPUTS_OFF || command == EMISSION_OUTPUTS_ON) {
    // The script is changed along with the register, so a later run of it does not undo the
    // switch.
    ScriptSet(REG_OUTPUT_CONFIG, command == EMISSION_OUTPUTS_ON ? kAllOutputs : 0);
    // The constructor lists this register in the script, so the search finds an entry.
    OneByteUpdateQueue(REG_OUTPUT_CONFIG, static_cast<std::uint8_t>(ScriptFind(REG_OUTPUT_CONFIG)->value));
  } else if (WDTExpired() || command == EMISSION_OFF || !MayEmit()) {
    EmissionStop(command);
  } else {
    // The settings go out before the chip is armed and a channel is selected. They are latched by
    // a later EMISSION_LATCH.
    SetContext();
    ScriptRun(script_);
    if (command == EMISSION_REARM)  // Nobody waits for the chip to come on, so this write must not be lost.
      armed_ = Chip().Write(REG_ARM, kArmed) == BUS_OK;
    else if (command == EMISSION_ARM || errorRecovery_)
      OneByteUpdateQueue(REG_ARM, kArmed);
    // The two arming commands leave the channel selection as it was.
    if (command != EMISSION_ARM && command != EMISSION_REARM) {
      channelSelect_ = kChannelSelects[context_.channelMask];
      OneByteUpdateQueue(REG_CHANNEL_SELECT, channelSelect_);
    }
    // Reached, for example, when settings are loaded without arming or when the arming write was
    // refused.
    if (!armed_) AppliedCurrentsClear();
  }
  return 0;
}

void CStrobeDrelt::Disarm() {
  // Both registers are commands, so these writes go out even if the driver believes the chip to be
  // disarmed.
  OneByteUpdateQueue(REG_ARM, 0);
  OneByteUpdateQueue(REG_SAMPLE, kSampleNow);
}

void CStrobeDrelt::EmissionStop(std::uint32_t command) {
  constexpr char kOperation[] = "LEDTorchControl";
  if (command == EMISSION_OFF) ProjectorState(true, nullptr);
  // The light goes off before the reason is sorted out for the log.
  Disarm();
  // A requested stop is not reported as a denial, even when emission is forbidden.
  if (command != EMISSION_OFF && !MayEmit()) {
    if (LogsErrors()) FFW_ERROR("%s: PROJECTOR ON DENIED.\n", kOperation);
  } else if (WDTExpired()) {
    if (LogsErrors()) FFW_ERROR("%s: PROJECTOR WDT EXPIRED.\n", kOperation);
  } else {
    CLogger::Log("PROJECTOR Standby. %d @%llu\n", StrobePulseCountGet(false),
                 static_cast<unsigned long long>(IspTimeCodeGet() / 6));
  }
  AppliedCurrentsClear();
}

// The current mode is reported with the frames, so it must not show light that the chip does not give.
void CStrobeDrelt::AppliedCurrentsClear() {
  // Only the report changes. The context keeps its currents, so a later command can emit the same
  // mode again.
  for (std::uint32_t group = 0; group < kMainOutputs; ++group) mode_.groups[group].current = 0;
  mode_.pulseWidth = 0;
}

// Queries

std::uint32_t CStrobeDrelt::GetProjectorHWVersion() const {
  if (!gulVash_) return 0;
  // The low six bits of the OTP byte follow a base that depends on bit 8 of the id: byte 0x43
  // gives 0x103 with the bit clear and 0x203 with it set.
  return (otp_[kOtpRevision] & 0x3F) | (IDGet() & 0x100 ? 0x200 : 0x100);
}

int CStrobeDrelt::GetProjectorSpec(ProjectorSpec* spec) {
  // ProjectorModeControl uses this member to choose the current of the small outputs, so the query
  // also affects later modes. Without a GVZ device the build is 0xFF, which matches no known
  // configuration.
  floodBuild_ = gulVash_ ? gulVash_->GetZemraBuild() : 0xFF;
  *spec = {.hardwareVersion = static_cast<std::uint16_t>(GetProjectorHWVersion()),
           .minExposure = spec_[SPEC_MIN_EXPOSURE],
           .calibratedFloodWidth = floodWidthUs_,
           .flood = {spec_[SPEC_FLOOD_PULSES], spec_[SPEC_FLOOD_WINDOW], spec_[SPEC_FLOOD_INTERVAL]},
           .dots = {spec_[SPEC_DOT_PULSES], spec_[SPEC_DOT_WINDOW], spec_[SPEC_DOT_INTERVAL]},
           .build = floodBuild_};
  std::copy_n(maxMilliamps_, kMainOutputs, spec->maxCurrent);
  spec->calibratedCurrent[IOUT2] = FloodMilliamps();
  for (const auto& known : kConfigurations)
    if (known.hardwareVersion == spec->hardwareVersion && known.build == floodBuild_ &&
        known.floodWidthUs == floodWidthUs_)
      spec->configuration = known.configuration;
  return 0;
}

bool CStrobeDrelt::IsPDECompatible(const ProjectorMode* mode, eStrobeType* type, std::uint16_t* pattern,
                                   std::uint16_t* aux) const {
  constexpr std::uint32_t kHighCurrentMa = 1301;
  // IOUT1 alone decides between the low and the normal pattern, for dense dots too: 1300 mA is low
  // and 1301 mA is not.
  const bool low = Milliamps(*mode, IOUT1) < kHighCurrentMa;
  std::pair<eStrobeType, eProjectorPattern> found = {STROBE_NONE, PATTERN_NONE};
  if (Milliamps(*mode, IOUT0))
    found = {STROBE_DENSE, low ? PATTERN_DENSE_LOW : PATTERN_DENSE};
  else if (Milliamps(*mode, IOUT1))
    found = {STROBE_SPARSE, low ? PATTERN_SPARSE_LOW : PATTERN_SPARSE};
  else if (Milliamps(*mode, IOUT2))
    found = {STROBE_FLOOD, PATTERN_FLOOD};

  const bool dots = found.first == STROBE_DENSE || found.first == STROBE_SPARSE;
  // The results are filled in even when the function returns false, and a null pointer skips its
  // result. With both small outputs lit, aux is 3; for flood it is 0.
  if (type) *type = found.first;
  if (pattern) *pattern = found.second;
  if (aux) *aux = dots ? (Milliamps(*mode, IOUT3) ? 1 : 0) | (Milliamps(*mode, IOUT4) ? 2 : 0) : 0;
  return dots;
}

bool CStrobeDrelt::ProjectorIsFiring(std::uint32_t frameRate, bool* flood, std::uint32_t* pulses) {
  const std::uint32_t(&microamps)[kOutputs] = context_.microamps;
  // The answer comes from the driver's own state, without asking the chip.
  if (WDTExpired() || !MayEmit() || !armed_ || !context_.enable || !context_.pulseWidthUs) return false;
  if (!microamps[IOUT0] && !microamps[IOUT1] && !microamps[IOUT2]) return false;
  // EMISSION_OUTPUTS_OFF leaves its 0 in the script, which shows here that the outputs are closed
  // although the chip is armed.
  if (ScriptFind(REG_OUTPUT_CONFIG)->value == 0) return false;
  // Both results are written only when the projector fires; otherwise the caller's values stay.
  if (flood) *flood = microamps[IOUT2] != 0;
  if (pulses) *pulses = PulseLimit(microamps, context_.pulseWidthUs, frameRate, kostel_);
  return true;
}
