/*
 * Controls this sensor over the bus, from probing and power to modes, exposure, gain, flash and
 * calibration. IsAttached probes with kModel, and setting a mode resets the sensor and sends its
 * register lists again. Changes during streaming are mostly queued and then triggered together.
 * Registers for size, start, exposure and frame length exist in two banks, and ContextSwitch
 * changes between them. ModuleInfoGet has to run early, because the serial number, defects,
 * shading and revision come from the memory image it loads.
 */
#include "camfirm/drivers/SENSOR/IMX229/CImageSensorIMX229.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMX229/RegisterLists.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "hardware/Hw.h"

using namespace SensorFamily;

namespace {

enum OwnRegister : std::uint16_t {
  kIntegration = 0x015A,
  kFrameLength = 0x0160,
  kStartColumn = 0x0164,
  kStartRow = 0x0168,
  kOutputWidth = 0x016C,
  kOutputHeight = 0x016E,
  kLinkTiming = 0xD01F,
};

// Mode 0 shows how the numbers relate: 280,800,000 / (3448 * 2717) is 29.97 frames per second, and
// 7672 / 256 is the same. The crop of mode 4 centres its window in mode 0: (3264 - 1280) / 2 = 992
// and (2456 - 720) / 2 = 868.
constexpr sCImageSensorConfig ModeRecord(std::uint32_t index, std::uint16_t width, std::uint16_t height, bool binned,
                                         std::uint16_t maxFrameRate, std::uint32_t frameLength, std::uint16_t cropX,
                                         std::uint16_t cropY) {
  return {.sensorId = 0x229,
          .outputWidth = width,
          .outputHeight = height,
          .binH = binned,
          .binV = binned,
          .maxFrameRate = maxFrameRate,
          .minFrameRate = static_cast<std::uint16_t>(binned ? 615 : 319),
          .lineLength = binned ? 1784u : 3448u,
          .frameLength = frameLength,
          .pixelClock = 280'800'000,
          .regListIndex = index,
          .blackLevel = 64,
          .ifParamA = 5,
          .ifParamB = 1,
          .cropX = cropX,
          .cropY = cropY,
          .linkWord = 0x0528};
}

// Number, width, height, binned, highest frame rate, frame length, crop x and y.
constexpr sCImageSensorConfig kModes[] = {
    ModeRecord(0, 3264, 2456, false, 7672, 2717, 0, 0),    ModeRecord(1, 3264, 1844, false, 7672, 2717, 0, 306),
    ModeRecord(2, 1632, 924, true, 30689, 1314, 0, 302),   ModeRecord(3, 1632, 1228, true, 15352, 2626, 0, 0),
    ModeRecord(4, 1280, 720, false, 7672, 2717, 992, 868),
};

constexpr struct LinkRate {
  // Binned modes have one timing for every rate, so a rate's own value counts only without
  // binning.
  std::uint8_t Timing(bool binned) const { return binned ? 0xAF : timing; }

  // In the first row, an input clock of 12 MHz divided by 2 and multiplied by 145 gives 870 MHz.
  std::uint16_t multiplier;
  std::uint8_t timing;
  std::uint32_t megahertz;
  std::uint8_t divider = 2;
} kLinkRates[] = {{145, 0x10, 870}, {143, 0x10, 858}, {141, 0x10, 846}, {136, 0x10, 816}, {134, 0x96, 786},
                  {130, 0x96, 780}, {121, 0x10, 726}, {122, 0x10, 732}, {132, 0x96, 792}};

// Indexed by the requested pattern, so pattern 0 writes code 2.
constexpr std::uint16_t kPatternCodes[] = {2, 4, 1, 3, 5, 6};

constexpr PowerStep kPowerOn[] = {{8}, {.rail = 9, .beforeMs = 2}, {6}, {PowerStep::kOnlyWait, 6}};
// The rails go off in the reverse of the order in kPowerOn: 6, 9, then 8.
constexpr PowerStep kPowerOff[] = {
    {.rail = 6, .afterMs = 2}, {.rail = 9, .afterMs = 2}, {8}, {PowerStep::kOnlyWait, 2}};

constexpr Model kModel = {
    .id = 0x229,
    .address = 0x10,
    .logSource = "drivers/SENSOR/IMX229/CImageSensorIMX229",
    .modes = kModes,
    .nvmBytes = 768,
    .powerOn = kPowerOn,
    .powerOff = kPowerOff,
    .ignoresModuleId = true,
    .probePower = ProbePower::kAlways,
    .paging = NvmPaging::kSelectOnlyByWords,
    .info = {.busSpeed = 400'000, .sensorKind = 6, .firstPixel = 2, .widthRegister = kOutputWidth}};

// GetBasicModuleInfo reports a strobe on platforms that are not listed.
constexpr std::uint32_t kPlatformsWithoutStrobe[] = {35, 36, 56, 57, 59, 60, 61, 62};

// The start of the module's memory. Parts are named in the upper half of their bytes.
struct ModuleHead {
  struct Bank {
    // Joins eight high bits with four low ones, of which each byte of lowBits holds two sets, the
    // even index in the upper half. For index 1, a high byte of 0x20 and a low byte of 0x05 make
    // 0x205, and the shift by 3 gives 0x1028.
    std::uint16_t Ratio(int i) const {
      return static_cast<std::uint16_t>((highBits[i] << 4 | (lowBits[i / 2] >> (i % 2 ? 0 : 4) & 0x0F)) << 3);
    }

    Nvm::U8 infinity, macro, unused0[2], highBits[4], lowBits[2];
  };
  static constexpr std::size_t kFirstBank = 0x20, kBankSelector = 0x30, kSecondBank = 0x31, kSerial = 64;

  // The members mirror the first 24 bytes of the memory, so their order and the unused ones must
  // stay. InitSettingsSet also relies on revision following build, as it reads both as one
  // big-endian word.
  Nvm::U8 unused0[2], plant, actuator, lens, driver, ircf, unused1, sensorVersion, unused2[7];
  Nvm::U8 build, revision, year, week, day, sequence[3];
};

}  // namespace

CImageSensor* CImageSensorIMX229::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  // Only the low 12 bits of the identity are compared, so 0x1229 is accepted as well as 0x0229.
  return Probe<CImageSensorIMX229>(kModel, bus, name, parent, deviceData, channel,
                                   [](std::uint16_t identity) { return (identity & 0x0FFF) == kModel.id; });
}

CImageSensorIMX229::CImageSensorIMX229(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorMipi(name, parent, bus, deviceData, fake, kModel) {
  totalH_ = 3448;
  totalV_ = 2720;
  // MinEITGet works from this ratio of 4 until another is requested.
  hdrRatioRequested_ = hdrRatioApplied_ = 4 * kUnity;
  mipiFreqCount_ = std::size(kLinkRates);
  numTestPatterns_ = std::size(kPatternCodes);
  if (ThisBoard().hasSensorCompanion) CompanionStart();
}

void CImageSensorIMX229::CompanionStart() {
  constexpr std::uint64_t kCompanionControl = 0x2'2BAA'8014;
  constexpr std::uint16_t kCompanionAddress = 0x42;
  constexpr std::uint8_t kRevisionRegister = 0;
  CLogger::Print("Gorrel Enabled\n");
  HwWrite32(kCompanionControl, 0x41);
  CSMBusController* bus = CSystemConfigurator::instance->SMBInstanceGet(1);
  std::uint8_t revision = 0;
  // A failed read isn't an error here; it only changes the logged message.
  if (bus->Read(kCompanionAddress, &kRevisionRegister, 1, &revision, 1, kBusDefaultTimeout) == BUS_OK)
    CLogger::Print("Gorrel Revision: 0x%x\n", revision);
  else
    CLogger::Print("Pre-revision Gorrel\n");
}

void CImageSensorIMX229::ConfigUpdate(std::uint64_t config) {
  // If the mode isn't taken, the margin and the input clock stay as they were.
  if (!ModeTake(config)) return;
  const bool joined = Mode().binV;
  // Revision 0 needs 8 lines, or 16 when binned; later ones need 1, or 8 when binned. The revision
  // comes from ModuleInfoGet, so that must run before a mode is set.
  integrationMargin_ = revision_ == 0 ? 8 << joined : joined ? 8 : 1;
  const std::uint32_t dividers = Mode().linkWord;
  // The link word 0x0528 holds the dividers 5 and 40: 2.4 GHz / 5 / 40 = 12 MHz.
  InputClockSet(Quotient(Quotient(2'400'000'000u, dividers >> 8), dividers & 0xFF));
}

void CImageSensorIMX229::UnlockKeySend(std::uint8_t key) {
  constexpr std::uint16_t kUnlock = 0x30EB;
  // Both writes go to the same register, so their order and the pause between them matter.
  RegOneByteUpdate(kUnlock, 0x05);
  ISP_delay(0, 20);
  RegOneByteUpdate(kUnlock, key);
  ISP_delay(0, 2);
}

int CImageSensorIMX229::InitSettingsSet(std::uint32_t regListIndex) {
  constexpr std::uint32_t kVersion = 0x01'01'00;
  // The stream is stopped and the sensor reset before anything is sent, because a reset discards
  // earlier settings. Everything below therefore has to be written again each time.
  StreamingStop();
  Reset();
  ISP_delay(0, 2);
  UnlockKeySend(0x0C);
  ListSend(IMX229::kCommon);
  RegisterSetPrint("ZQW Sensor", Image().As<Nvm::BeU16>(offsetof(ModuleHead, build)), kVersion, regListIndex);
  // An index beyond the modes gets the common list only, and the main clock is left alone.
  if (regListIndex < std::size(kModes)) {
    ListSend(IMX229::kModeLists[regListIndex]);
    mainClock_ = kModes[regListIndex].pixelClock;
  }
  // Follows the register lists, so the rate chosen by MipiFreqConfigSet holds whatever the lists
  // contain.
  const LinkRate& rate = kLinkRates[mipiFreqIndex_];
  RegistersUpdate({{0x0172, 3}, {kLinkDivider, rate.divider}});
  RegOneWordUpdate(kLinkMultiplier, rate.multiplier);
  // The list index can serve as a mode number here because the two are equal in each row of
  // kModes.
  RegOneByteUpdate(kLinkTiming, rate.Timing(ConfigGet(regListIndex)->binV));
  RegistersUpdate({{0x50C3, 7}, {0x50C2, 7}, {0x50C0, 1}, {0x50C1, 1}});
  GainTuningQueue(false);
  RegOneByteUpdate(0x0123, 0x5F);
  // Must agree with the sensor after its reset, since ContextSwitch finds the next bank by
  // flipping this value.
  bank_ = 0;
  hdrWhiteBalance_ = 0;
  return 0;
}

int CImageSensorIMX229::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  // Written to both banks, so the size holds whichever one ContextSwitch selects.
  for (const std::uint16_t bank : {0, +kBankStride}) RegOneWordUpdate(kOutputWidth + bank, width);
  for (const std::uint16_t bank : {0, +kBankStride}) RegOneWordUpdate(kOutputHeight + bank, height);
  return 0;
}

int CImageSensorIMX229::StartPositionSet(std::uint16_t x, std::uint16_t y) {
  for (const std::uint16_t bank : {0, +kBankStride}) RegOneWordUpdate(kStartColumn + bank, x);
  for (const std::uint16_t bank : {0, +kBankStride}) RegOneWordUpdate(kStartRow + bank, y);
  return 0;
}

void CImageSensorIMX229::BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const {
  *modes = ConfigGet(config)->binV ? 4 : 0;
}

// Mode 2 is the fast form of mode 0.
const sCImageSensorConfig* CImageSensorIMX229::ContextSensorConfigGet(std::uint32_t config,
                                                                      eContextSwitchConfiguration context) const {
  if (config == 0 && context == CONTEXT_HIGH_FPS) return ConfigGet(2);
  // The way back from the fast form: mode 2 becomes mode 0 again.
  if ((config == 2 || config == 6) && context == CONTEXT_NORMAL) return ConfigGet(config - 2);
  return ConfigGet(config);
}

std::uint32_t CImageSensorIMX229::IsContextSwitchRequired(eContextSwitchConfiguration current,
                                                          eContextSwitchConfiguration requested,
                                                          eContextSwitchConfiguration* used) {
  // Replaces the two ends of certain changes before they are compared. The second row has the same
  // context at both ends, so it never causes a switch.
  static constexpr struct {
    eContextSwitchConfiguration current, requested, from, to;
  } kExceptions[] = {{CONTEXT_HIGH_FPS, CONTEXT_LOW_LIGHT, CONTEXT_AE_HIGH_FPS, CONTEXT_LOW_LIGHT},
                     {CONTEXT_LOW_LIGHT, CONTEXT_HIGH_FPS, CONTEXT_LOW_LIGHT, CONTEXT_LOW_LIGHT},
                     {CONTEXT_NORMAL, CONTEXT_AE_HIGH_FPS, CONTEXT_NORMAL, CONTEXT_NONE}};
  eContextSwitchConfiguration from = current;
  *used = requested;
  for (const auto& row : kExceptions) {
    if (row.current != current || row.requested != requested) continue;
    from = row.from;
    *used = row.to;
  }
  const std::uint32_t list = ContextSensorConfigGet(configIndex_, *used)->regListIndex;
  // Compares register lists rather than contexts. In mode 0, going from normal to high frame rate
  // compares lists 0 and 2 and returns 2, while two contexts with the same list need no switch.
  return list == ContextSensorConfigGet(configIndex_, from)->regListIndex ? kNoConfig : list;
}

int CImageSensorIMX229::ContextSwitch(std::uint32_t config) {
  const std::uint32_t partner = ContextSwitchConfigGet(config);
  if (partner == kNoConfig) return 0;
  // Comes before the bank is flipped, and takes over the partner's timing without resetting the
  // sensor as ConfigSet would.
  ConfigUpdate(partner);
  // Flips and sends in one step, so bank_ and the sensor's register stay equal: 0 becomes 1, then
  // 0 again.
  RegOneByteUpdate(kContext, bank_ ^= 1);
  streaming_ = true;
  return 0;
}

int CImageSensorIMX229::MipiFreqConfigSet(std::uint64_t index) {
  if (CImageSensor::MipiFreqConfigSet(index) != 0) return 1;
  // While stopped, the choice is only remembered, and InitSettingsSet sends it with the next mode.
  if (!streaming_) return 0;
  if (ThisBoard().choosesLinkRate) {
    OneWordUpdateQueue(kLinkMultiplier, kLinkRates[index].multiplier);
    OneByteUpdateQueue(kLinkTiming, kLinkRates[index].Timing(Mode().binV));
  }
  // Queued after the multiplier and timing, so the sensor has the new values when it is told to
  // use them.
  OneByteUpdateQueue(kLinkRateUpdate, 1);
  return bus_->TriggerNow();
}

std::uint64_t CImageSensorIMX229::MipiFreqGet(std::uint64_t index) const {
  // An unknown index gets the first rate, and a board that doesn't choose its rate gets 0.
  return ThisBoard().choosesLinkRate ? kLinkRates[index < std::size(kLinkRates) ? index : 0].megahertz * 1'000'000 : 0;
}

std::uint32_t CImageSensorIMX229::MinEITGet(std::uint32_t config) const {
  // The starting ratio, 4 * 256 = 1024, gives 8 lines, or 8 * 3448 = 27,584 clocks without
  // binning. Dividing first drops what is left below a step of 128.
  return hdrRatioRequested_ / 128 * ConfigGet(config)->lineLength;
}

std::uint32_t CImageSensorIMX229::SensorExtraVBGet() const {
  constexpr std::uint64_t kMicroseconds = 760;
  // For mode 0 this is 213,408 clocks, about 62 lines of 3448. The 64-bit constant keeps the
  // product from overflowing.
  return static_cast<std::uint32_t>(Quotient(mainClock_ * kMicroseconds / 1'000'000, totalH_));
}

void CImageSensorIMX229::IntegrationSet(std::uint32_t exposure, std::uint32_t totalV) {
  // A binned mode gets half the lines, so 1001 becomes 500. The next line keeps at least 2.
  const std::uint32_t lines = IntegrationLines(exposure, static_cast<std::uint16_t>(totalV), 0) >> Mode().binV;
  integrationLines_ = static_cast<std::uint16_t>(std::max(lines, 2u));
}

int CImageSensorIMX229::ExposureUpdate(std::uint32_t exposure) {
  IntegrationSet(exposure, totalV_);
  OneWordUpdateQueue(Banked(kIntegration), integrationLines_);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMX229::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  IntegrationSet(exposure, totalV);
  // When stopped, only the line count is kept; neither register is written.
  if (!streaming_) return 0;
  OneWordUpdateQueue(Banked(kIntegration), integrationLines_);
  // Shares one trigger with the exposure above, so the two are sent as a pair.
  OneWordUpdateQueue(Banked(kFrameLength), FrameLengthCode(totalV));
  return FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV);
}

int CImageSensorIMX229::TotalVSizeSet(std::uint32_t totalV) {
  OneWordUpdateQueue(Banked(kFrameLength), FrameLengthCode(totalV));
  return FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, totalV);
}

std::uint16_t CImageSensorIMX229::FrameRateSet(std::uint16_t rate) {
  // The clamped rate is what sets the frame length and what the caller gets back.
  rate = FrameRateClamp(rate);
  totalV_ = FrameLengthAt(rate);
  RegOneWordUpdate(Banked(kFrameLength), FrameLengthCode(totalV_));
  return rate;
}

int CImageSensorIMX229::AnalogGainUpdate(std::uint16_t gain) {
  constexpr std::uint32_t kFirstHighCode = 193;  // above a gain of 4
  // From this code on, the tuning registers change along with the gain.
  const std::uint32_t code = SensorAnalogGainQuery(gain);
  OneByteUpdateQueue(Banked(kAnalogGain), static_cast<std::uint8_t>(code));
  // Queued ahead of the trigger, so the tuning goes out in the same batch as the gain it belongs
  // to.
  GainTuningQueue(code >= kFirstHighCode);
  return TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN);
}

void CImageSensorIMX229::GainTuningQueue(bool highGain) {
  Queue(0x49A8, highGain ? 0x0000'00FF : 0x00B1'00B3, 4);
  Queue(0x49AC, highGain ? 0x0000'00FF : 0x00FF'0000, 4);
}

int CImageSensorIMX229::TestPatternSet(std::uint32_t pattern, bool enable) {
  RegOneWordUpdate(kTestWidth, Mode().outputWidth);
  if (enable) RegOneWordUpdate(kTestHeight, Mode().outputHeight);
  // A pattern number beyond the table writes 0, just as switching the pattern off does.
  RegOneWordUpdate(kTestPattern, enable && pattern < std::size(kPatternCodes) ? kPatternCodes[pattern] : 0);
  return enable ? 0 : bus_->TriggerNow();
}

int CImageSensorIMX229::FlashOutRequest(bool on) {
  constexpr std::uint16_t kTimerTicksPerLine = 0x0322, kFlashWidth = 0x0334;
  if (on) {
    // Without binning, 3448 * 12,000,000 / 280,800,000 is about 147, and one more makes 148. The
    // product exceeds 32 bits, hence the 64-bit operand.
    OneByteUpdateQueue(kTimerTicksPerLine, (Quotient(std::uint64_t{totalH_} * inputClock_, mainClock_) + 1) & 0xFF);
    // The width is in lines: two frames of 2717 lines make 5434. Longer pulses stop at the 16-bit
    // limit.
    RegOneWordUpdate(kFlashWidth, Saturate<std::uint16_t>(CStrobeDriver::strobe_hi_period_frames * totalV_));
    RegistersQueue({{0x032F, 1}, {0x0338, 1}, {0x0324, 1}});
  }
  // Queued last, so the flash starts with its timing in place. Switching off needs this register
  // alone.
  OneByteUpdateQueue(kFlashStart, on);
  return bus_->TriggerNow();
}

int CImageSensorIMX229::BLCUpdateSuspend() {
  // BLCUpdateResume writes its own values to the same two registers, so the pair must be changed
  // together.
  RegistersQueue({{0x4954, 0x60}, {0x4956, 0x27}});
  return bus_->TriggerNow();
}

int CImageSensorIMX229::BLCUpdateResume() {
  RegistersQueue({{0x4954, 0x63}, {0x4956, 0x07}});
  return bus_->TriggerNow();
}

// A reading of 0 means that the measurement is not finished.
float CImageSensorIMX229::SensorTemperatureReadGet() {
  constexpr std::uint8_t kStart = 0x80, kFullScale = 0x7F;
  // A stopped sensor is not asked, and the last known temperature is returned.
  if (!streaming_) return temperature_;
  // A reading of 127 gives 105 - 10 = 95, and 48 gives 39 - 10 = 29. The lower bound of 10 keeps
  // the result from going below 0.
  if (const int reading = RegisterRead(kThermometer, 1) & kFullScale)
    temperatureReading_ = temperature_ = static_cast<std::int16_t>(std::max(reading * 105 / kFullScale, 10) - 10);
  // Starts the next measurement, so a call returns what an earlier one began.
  RegOneByteUpdate(kThermometer, kStart);
  return temperature_;
}

int CImageSensorIMX229::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  // Data that was already supplied from outside replaces the slow read from the sensor.
  if (IsExternalNVMDataLoaded(offset, length)) return 0;
  UnlockKeySend(0x0C);
  RegistersUpdate({{0x300A, 0xFF}, {0x300B, 0xFF}});
  // The second key follows the two register writes, and the load is started only after it.
  UnlockKeySend(0x09);
  RegOneByteUpdate(kNvmLoad, 1);
  NvmRead(offset, length);
  return 0;
}

int CImageSensorIMX229::ModuleInfoGet() {
  constexpr std::uint32_t kUsedBytes = 688;
  // Has to be first, since everything below reads the image.
  NVMDataLoadFromSensor(0, kUsedBytes);
  const auto head = Image().As<ModuleHead>();
  // Focus and colour data choose their banks separately. A selector of 2 takes focus from 0x20 and
  // colour from 0x31.
  const auto bank = [this](std::uint8_t bit) {
    return Image().As<ModuleHead::Bank>(Image()[ModuleHead::kBankSelector] & bit ? ModuleHead::kSecondBank
                                                                                 : ModuleHead::kFirstBank);
  };
  const auto part = [](int id) { return sModulePart{.present = 1, .id = static_cast<std::uint16_t>(id)}; };
  const ModuleHead::Bank focus = bank(1), color = bank(2);
  sCImageSensorModuleInfo& info = moduleInfo_;
  info.moduleYear = head.year & 0x0F;
  info.moduleWorkWeek = head.week & 0x3F;
  info.moduleDayofWeek = head.day & 0x07;
  info.integratorPlantCode = head.plant >> 4;
  info.actuator = part(head.actuator >> 4);
  info.lens = part(head.lens >> 4);
  info.ircf = part(head.ircf);
  info.focus = part(head.driver >> 4 == 1 ? 21 : 23);
  info.led = {.present = 0, .id = 1};
  info.colorCalMode = 1;
  info.colorCal[1] = {color.Ratio(0), color.Ratio(1), color.Ratio(2), color.Ratio(3)};
  info.afInfinityLimit = focus.infinity;
  // A stored 0 is taken as no limit and becomes the largest value.
  info.afMacroLimit = focus.macro != 0 ? focus.macro : 0xFF;
  info.afThirdLimit = 0x0202;
  info.driver = head.driver;
  const int identity[] = {0, head.plant & 0x0F, info.moduleYear, info.moduleWorkWeek, info.moduleDayofWeek};
  // The first copy returns where it ended, so the three sequence bytes follow the five numbers,
  // making eight in total.
  std::ranges::copy(head.sequence, std::ranges::copy(identity, info.identity).out);
  info.cameraBuild = head.build;
  info.sensorVersion = head.sensorVersion;
  // Used by ConfigUpdate for the integration margin of modes set from now on.
  revision_ = head.revision;
  getSensorSerialNumString();
  LoadDefectTable();
  return 0;
}

void CImageSensorIMX229::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  // The base class goes first; its answers for the type and stabilisation stand, and the other two
  // are overwritten.
  CImageSensor::GetBasicModuleInfo(hasFocus, hasStrobe, type, hasOis);
  *hasFocus = true;
  *hasStrobe = std::ranges::count(kPlatformsWithoutStrobe, PlatformId()) == 0;
}

int CImageSensorIMX229::getSensorSerialNumString() {
  return SerialNumber::Of(Image().From(ModuleHead::kSerial)).TextMake(moduleInfo_.moduleSerialNumString);
}

// The sensor is read mirrored both ways.
void CImageSensorIMX229::LoadDefectTable() {
  // A stored column of 100 becomes 3307 - 100 = 3207. A stored position beyond the last pixel
  // turns negative, and Add drops it.
  constexpr PixelPosition kLastPixel = {3307, 2507};
  constexpr struct {
    std::uint16_t offset;
    std::uint8_t maxEntries;
  } kLists[] = {{0x200, 10}, {0x220, 40}};
  defects_.Begin({});
  for (const auto& list : kLists) {
    BitCursor entries(Image().From(list.offset + 1));
    // The byte before each list is its count. Ten entries of 3 bytes end before the second list at
    // 0x220, and forty end at byte 665, within the 688 that ModuleInfoGet loads.
    for (int left = std::min(Image()[list.offset], list.maxEntries); left > 0; --left) {
      const int column = static_cast<int>(entries.Take(12)), row = static_cast<int>(entries.Take(12));
      defects_.Add({kLastPixel.column - column, kLastPixel.row - row});
    }
  }
}

void CImageSensorIMX229::StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info,
                                              std::uint32_t* count, sCIspStaticDPCData* entries) const {
  CImageSensor::StaticDefectTableGet(config, info, count, entries);
  // For a binned or unknown mode, the result of the base class stands.
  if (config >= std::size(kModes) || kModes[config].binV) return;
  const sCImageSensorConfig& mode = kModes[config];
  // The window starts at the mode's crop, so no further crop is passed. In mode 4, a defect at
  // column 1000 and row 900 lands at 8 and 32.
  const std::uint32_t made = defects_.TableMake({{mode.cropX, mode.cropY}, mode, {}}, info, entries);
  if (count) *count = made;
}

void CImageSensorIMX229::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  kGrid.InfoGet(columns, rows, bytes);
}

void CImageSensorIMX229::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  // Positions and table size come from the same grid, so the nodes match the gains that are read.
  kGrid.PositionsGet(xPositions, yPositions);
  *valid = Legacy::ShadingTableGet(Image().From(Legacy::kShading), kGrid.Bytes(), false, table);
}
