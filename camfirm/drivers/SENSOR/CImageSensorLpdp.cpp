/*
 * Implements what sensors with an LPDP link have in common: flash pulses, black levels,
 * thumbnails, gains and the printing of focus limits. Many of the setters queue their register
 * writes and then send them as a group with a trigger, either at once or in the blanking; the
 * flash helpers whose names end in Queue leave the trigger to their caller. Decimation factors and
 * gain codes are kept in members, which later size queries and updates read, so they have to match
 * what was sent to the sensor.
 */
#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

enum Stream : std::uint32_t { kImageStream, kThumbnailStream, kSecondThumbnailStream };

// An output array therefore needs five elements when the total is wanted.
constexpr int kColors = 4, kTotal = 4;  // Black levels are the four colours, and then the total.

// A black level of the second image.
struct SignAndValue {
  // The first byte extends the sign of the 16-bit value: if it is set, 0xFFFE becomes 65534 -
  // 65536 = -2.
  operator int() const { return negative ? value - 0x1'0000 : value; }

  Nvm::U8 negative;
  Nvm::BeU16 value;
};

}  // namespace

CImageSensorLpdp::CImageSensorLpdp(const char* name, CObject* parent, CSMBusController* bus,
                                   const sSensorModuleDeviceData* deviceData, bool fake, const Model& model,
                                   const Link& link)
    : CImageSensorFamily(name, parent, bus, deviceData, fake, model), link_(link) {
  // The two thumbnail streams must stand at the indices that Stream gives them, 1 and 2.
  streamInfo_ = {{{}, {.kind = 11}, {.kind = 15}, {}}};
  numTestPatterns_ = kTestPatterns;
}

// A channel without connectivity data gives 0.
std::uint16_t CImageSensorLpdp::DriveLevelOfCamera(std::uint64_t channel) {
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel);
  return wiring ? static_cast<std::uint16_t>(wiring->lpdpOutputLevel) : 0;
}

// Only keeps the level; no register is written here. 0xFFFF asks for the default, which is taken
// without a check. Any other level must pass IsDriveLevel and be a multiple of 25 mV: 810 is
// refused with a result of 1, and driveLevel_ keeps its earlier value.
int CImageSensorLpdp::SensorHsOutputLevelSet(std::uint16_t millivolts) {
  constexpr std::uint16_t kDefault = 0xFFFF, kStep = 25;
  if (millivolts == kDefault) {
    millivolts = DefaultDriveLevel();
    CLogger::Print("LPDP output level == 0xFFFF: using default: %d mV.\n", millivolts);
  } else if (!IsDriveLevel(millivolts) || millivolts % kStep != 0) {
    if (namesItselfInErrors_)
      CLogger::Log("%s ERROR: LPDP Illegal Set Output Level: %d mV\n", Name(), millivolts);
    else
      CLogger::Print("ERROR: LPDP Illegal Set Output Level: %d mV\n", millivolts);
    return 1;
  }
  driveLevel_ = millivolts;
  return 0;
}

void CImageSensorLpdp::FlashHiPeriod1Line() {
  // The length of a line in ticks of the timer clock. The product is formed in 64 bits before the
  // division, and the quotient has to fit into one byte, since the cast drops the higher bits.
  RegOneByteUpdate(kTimerTicksPerLine,
                   static_cast<std::uint8_t>(QuotientUp(std::uint64_t{totalH_} * timerClock_, mainClock_)));
}

int CImageSensorLpdp::FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) {
  // The mask keeps the low 21 bits of the delay, so a delay of -1 line goes out as 0x1FFFFF.
  FlashPulseQueue(delayMicroseconds, widthMicroseconds, 0x1F'FFFF);
  return bus_->TriggerNow();
}

// Converts both times to lines by dividing by lineTime_, which must be in microseconds as well:
// 500 microseconds at 10 per line make 50 lines. Nothing is sent until the caller triggers the
// bus.
void CImageSensorLpdp::FlashPulseQueue(float delayMicroseconds, float widthMicroseconds, std::uint32_t delayMask) {
  constexpr std::uint32_t kMinWidthLines = 2;
  // FFW_ERROR takes its source from a variable of this name, so the local must keep it.
  const char* const kLogSource = model_.logSource;
  OneByteUpdateQueue(kTimerTicksPerLine, 0);
  // However short the requested pulse, it is never less than two lines wide.
  TripleBytesUpdateQueue(kFlashWidth,
                         std::max(Saturate<std::uint32_t>(Quotient(widthMicroseconds, lineTime_)), kMinWidthLines));
  OneByteUpdateQueue(0x5211, 1);
  const auto delayLines = Saturate<std::int32_t>(Quotient(delayMicroseconds, lineTime_));
  // Compared as signed 64-bit numbers, so that a negative delay is not taken for a huge one. A
  // delay of a whole frame or more is logged, but the pulse is still queued.
  if (delayLines >= std::int64_t{totalV_} && LogsErrors())
    FFW_ERROR("%s: Delay time too long %d > %d", Name(), delayLines, totalV_);
  OneByteUpdateQueue(kFlashEnable, 1);
  OneByteUpdateQueue(kStrobeOutput, 1);
  TripleBytesUpdateQueue(kFlashDelay, delayLines & delayMask);
}

// Starts a pulse whose width and delay must have been set beforehand.
int CImageSensorLpdp::FlashOutTrigger() {
  OneByteUpdateQueue(kFlashStart, 1);
  return bus_->TriggerNow();
}

// The pulse lasts a fifth longer than the frames that it is meant for.
void CImageSensorLpdp::FlashFramesQueue() {
  OneByteUpdateQueue(kTimerTicksPerLine, 0);
  // The width is in lines: 3000 lines per frame and a period of 2 frames give 3000 * 1.2 * 2 =
  // 7200.
  TripleBytesUpdateQueue(kFlashWidth, Saturate<std::uint32_t>(totalV_ * 1.2 * CStrobeDriver::strobe_hi_period_frames));
}

int CImageSensorLpdp::FlashOutRequest(bool on) {
  if (on) {
    FlashFramesQueue();
    // The start comes last, when the width and the enabling registers are already in the queue.
    RegistersQueue({{kStrobeOutput, 1}, {0x034F, 1}, {0x0360, 1}, {kFlashEnable, 1}, {kFlashStart, 1}});
  } else {
    RegistersQueue({{kStrobeOutput, 0}, {kFlashStart, 0}, {kFlashEnable, 0}});
  }
  return bus_->TriggerNow();
}

int CImageSensorLpdp::BlackLevelClampEnable(bool on) {
  RegistersQueue({{0xD907, 0x76}, {0x7140, on}});
  return bus_->TriggerNow();
}

void CImageSensorLpdp::ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) {
  using Registers = BlackLevelRegisters;
  // The black levels lie at other addresses in revision 1 of the sensor than in the rest.
  const bool first = Revision() == 1;
  CImageSensor::ReadBlackLevel(image, second, wantTotal, wantColors, wantSecond);
  BlackLevelsRead(first ? Registers{0x0418, 0x041C} : Registers{0x0400, 0x0404}, image, wantTotal, wantColors);
  // Total and colours of the second image are read together, whatever wantTotal and wantColors
  // say, so its array needs all five elements whenever wantSecond is set.
  if (wantSecond) SecondBlackLevelsRead(first ? Registers{0x0471, 0x0479} : Registers{0x04B5, 0x04BD}, second);
}

// The sensor has the colours of each row the other way round.
void CImageSensorLpdp::BlackLevelsRead(BlackLevelRegisters registers, int* values, bool wantTotal, bool wantColors) {
  if (wantTotal) values[kTotal] = RegistersAs<Nvm::BeS16>(registers.total);
  if (!wantColors) return;
  const auto colors = RegistersAs<std::array<Nvm::BeS16, kColors>>(registers.colors);
  // The index i ^ 1 swaps neighbours: 0 with 1, and 2 with 3.
  for (int i = 0; i < kColors; ++i) values[i] = colors[i ^ 1];
}

void CImageSensorLpdp::SecondBlackLevelsRead(BlackLevelRegisters registers, int* values) {
  values[kTotal] = RegistersAs<SignAndValue>(registers.total);
  const auto colors = RegistersAs<std::array<SignAndValue, kColors>>(registers.colors);
  for (int i = 0; i < kColors; ++i) values[i] = colors[i ^ 1];
}

PixelPosition CImageSensorLpdp::DecimatedSize(const sCImageSensorConfig& mode) const {
  return {Quotient<int>(mode.outputWidth, thumbnailDecimation_[0]),
          Quotient<int>(mode.outputHeight, thumbnailDecimation_[1])};
}

void CImageSensorLpdp::ThumbnailSizesSet(std::uint64_t decimationX, std::uint64_t decimationY) {
  // The factors are stored first because DecimatedSize reads them below. They are cut to one byte
  // each.
  thumbnailDecimation_[0] = static_cast<std::uint8_t>(decimationX);
  thumbnailDecimation_[1] = static_cast<std::uint8_t>(decimationY);
  constexpr std::uint32_t kBytesPerQuad = 8;
  const PixelPosition size = DecimatedSize(Mode());
  for (const Stream kind : {kThumbnailStream, kSecondThumbnailStream}) {
    sSensorStream& stream = streamInfo_.streams[kind];
    // Width and height count quads of two by two pixels, so eight bytes per quad are two per
    // pixel. An output of 4032 by 3024 decimated by 4 is 1008 by 756 pixels, or 504 by 378 quads,
    // which take 1,524,096 bytes.
    stream.width = size.column / 2;
    stream.height = size.row / 2;
    stream.size = stream.width * stream.height * kBytesPerQuad;
  }
}

void CImageSensorLpdp::ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) {
  ThumbnailSizesSet(decimationX, decimationY);
  // The horizontal factor goes into the high byte: 4 and 2 give 0x0402. Both thumbnails get the
  // same word.
  const auto word = static_cast<std::uint16_t>(thumbnailDecimation_[0] << 8 | thumbnailDecimation_[1]);
  OneWordUpdateQueue(kThumbnailDecimation, word);
  OneWordUpdateQueue(kSecondThumbnailDecimation, word);
  TriggerInBlanking();
}

void CImageSensorLpdp::ThumbnailEnable(eImageSensorDataType kind, bool on) {
  // Being unsigned, a negative kind would turn into a large number and fail the range check too.
  // For streams other than the thumbnails only the flag changes, and no register is queued.
  const std::uint32_t stream = kind;
  if (stream >= std::size(streamInfo_.streams)) return;
  streamInfo_.streams[stream].enabled = on;
  if (stream == kThumbnailStream) OneByteUpdateQueue(kThumbnail, on);
  if (stream == kSecondThumbnailStream) OneByteUpdateQueue(kSecondThumbnail, on);
  TriggerInBlanking();
}

// Both thumbnails, with two bytes for each pixel.
std::uint64_t CImageSensorLpdp::NonImageDataMaxSizeGet(std::uint32_t config) const {
  return IsSifrOnGet(config) ? 4 * ThumbnailPixels(Mode()) : 0;
}

std::uint64_t CImageSensorLpdp::ThumbnailPixels(const sCImageSensorConfig& mode) const {
  const PixelPosition size = DecimatedSize(mode);
  // Odd sizes are rounded down to even ones, to agree with streams made of whole quads: 1009 by
  // 757 counts as 1008 by 756.
  return static_cast<std::uint64_t>(size.column & ~1) * (size.row & ~1);
}

void CImageSensorLpdp::HalvedThumbnailGet(std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                                          std::uint64_t* height) const {
  // The qualified name bypasses any override, so a derived class can build its own ThumbnailGet on
  // this function without recursion. The 0 has no effect, since null sizes end the call before the
  // configuration is looked up.
  CImageSensorLpdp::ThumbnailGet(0, decimationX, decimationY, nullptr, nullptr);
  if (width) *width = DecimatedSize(Mode()).column / 2;
  if (height) *height = DecimatedSize(Mode()).row / 2;
}

int CImageSensorLpdp::DbgLevelSet(int level) {
  constexpr int kFirstCommand = 100, kSyncAsMaster = 190, kSyncOff = 191;
  // Tested ahead of the range of debug commands, so that these two levels keep their meaning even
  // if the range includes them.
  if (level == kSyncAsMaster || level == kSyncOff) {
    syncMode_ = level == kSyncAsMaster ? SENSOR_SYNC_MASTER : SENSOR_SYNC_OFF;
    outputter_("%s: SyncMode %d\n", __func__, syncMode_);
  } else if (level >= kFirstCommand && level <= kPrintFocusLimits) {
    DebugCommand(level);
  } else {
    return CObject::DbgLevelSet(level);
  }
  return DbgLevel();
}

int CImageSensorLpdp::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  RegOneWordUpdate(kOutputWidth, width);
  // With SIFR on, the shift halves the height: 3024 becomes 1512. ImageDataRegionGet applies the
  // same rule, and the two must stay in step.
  return RegOneWordUpdate(kOutputHeight, height >> IsSifrOnGet(configIndex_));
}

int CImageSensorLpdp::StartPositionSet(std::uint16_t x, std::uint16_t y) {
  RegOneWordUpdate(kStartColumn, x);
  return RegOneWordUpdate(kWindowStartRow, y);
}

void CImageSensorLpdp::BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const {
  constexpr std::uint32_t kSummingAndAveraging = 3;
  *modes = ConfigGet(config)->binV ? kSummingAndAveraging : 0;
}

void CImageSensorLpdp::ImageDataRegionGet(std::uint64_t config, sBTRect* region) const {
  *region = {};
  region->width = ConfigGet(config)->outputWidth;
  region->height = ConfigGet(config)->outputHeight >> IsSifrOnGet(config);
}

int CImageSensorLpdp::AnalogGainUpdate(std::uint16_t gain) {
  const auto code = static_cast<std::uint8_t>(SensorAnalogGainQuery(gain));
  // Codes are compared, not gains: a new gain that maps to the same code causes no bus traffic.
  if (code == gainCodes_[0]) return 0;
  OneByteUpdateQueue(kAnalogGain, code);
  if (sifrOn_) OneByteUpdateQueue(kSecondAnalogGain, code);
  // The codes are stored only after the trigger has succeeded. Otherwise a repeated call with the
  // same gain would find no change and never send it.
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  gainCodes_[0] = code;
  if (sifrOn_) gainCodes_[1] = code;
  return 0;
}

int CImageSensorLpdp::AnalogGainsUpdate(std::uint16_t gain, std::uint16_t secondGain, std::uint8_t secondImage) {
  const std::uint32_t first = SensorAnalogGainQuery(gain);
  // A second gain of 0 means no change: it takes over the stored code, so the comparison below
  // skips the write.
  const std::uint32_t second = secondGain != 0 ? SensorAnalogGainQuery(secondGain) : gainCodes_[1];
  if (first != gainCodes_[0]) OneByteUpdateQueue(kAnalogGain, static_cast<std::uint8_t>(first));
  if (second != gainCodes_[1]) OneByteUpdateQueue(kSecondAnalogGain, static_cast<std::uint8_t>(second));
  // Queued on each call, so the trigger is needed even if both gains are unchanged.
  OneByteUpdateQueue(kSecondImage, secondImage);
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  gainCodes_[0] = first;
  gainCodes_[1] = second;
  return 0;
}

void CImageSensorLpdp::ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY,
                                    std::uint64_t* width, std::uint64_t* height) const {
  if (decimationX) *decimationX = thumbnailDecimation_[0];
  if (decimationY) *decimationY = thumbnailDecimation_[1];
  // The size is given only as a pair, and only the size depends on config.
  if (!width || !height) return;
  const PixelPosition size = DecimatedSize(*ConfigGet(config));
  *width = size.column;
  *height = size.row;
}

// Only the fixed layouts of two projects have the limits.
const char* CImageSensorLpdp::LegacyFocusLimitsPrint() const {
  const Legacy::Fields image = Image();
  const bool wide = image[Legacy::kProject] == Legacy::kQZT, tele = image[Legacy::kProject] == Legacy::kKZX;
  // The limits are neighbouring 16-bit words, infinity first and macro second. For the wide
  // project kDacOffset is added and the sum is cut to a signed 16-bit number; for the tele project
  // the word is taken as stored; other projects give 0.
  const auto limit = [&](std::size_t index) -> int {
    const std::uint16_t stored = image.Word(Legacy::FocusLimitsOffset(image) + 2 * index);
    return wide ? static_cast<std::int16_t>(stored + Legacy::kDacOffset) : tele ? stored : 0;
  };
  const char* tag = wide ? "QZT" : tele ? "KZX" : "";
  FocusLimitsPrint(tag, limit(0), limit(1));
  outputter_("\n");
  return tag;
}

void CImageSensorLpdp::FocusLimitsPrint(const char* tag, int infinity, int macro) const {
  outputter_("\n");
  outputter_("%s AF Infinity Down plus Offset (INFD+) 11 bit unsigned DAC: %8d\n", tag, infinity);
  outputter_("%s AF Macro Up plus Offset (MCUP+) 11 bit unsigned DAC:      %8d\n", tag, macro);
  outputter_("%s AF Infinity Down peak (pINFD) 11 bit unsigned DAC:        %8d\n", tag, aps_.infdPeak);
  outputter_("%s AF Macro Up peak (pMCUP) 11 bit unsigned DAC:             %8d\n", tag, aps_.mcupPeak);
}

void CImageSensorLpdp::FocusCalibrationPrint(std::uint32_t project, std::uint16_t infinity, std::uint16_t macro) const {
  using namespace Nvm;
  // Values of a project outside these four are still printed, under a question mark.
  const char* tag = IsOneOf(project, {kWide23, kWide25}) ? "Wide" : IsOneOf(project, {kTele24, kTele26}) ? "Tele" : "?";
  FocusLimitsPrint(tag, infinity, macro);
  outputter_("%s APS_sensor_infinity_temp:                                 %8.8f\n", tag,
             aps_.APS_sensor_infinity_temp);
  outputter_("%s APS_sensor_macro_temp:                                    %8.8f\n", tag, aps_.APS_sensor_macro_temp);
  outputter_("%s APS_infinity_ChartDistance:                               %8.8f\n", tag,
             aps_.APS_infinity_ChartDistance);
  outputter_("%s APS_macro_ChartDistance:                                  %8.8f\n", tag, aps_.APS_macro_ChartDistance);
  outputter_("%s vcm sag                                                   %8.8f\n", tag, aps_.vcmSagUm);
  outputter_("\n");
}

// The sensor's unit is 1/32.
int CImageSensorLpdp::DigitalGainsUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  // The gain arrives in units of 1/256, so the shift by three converts it: 256 becomes 32, which
  // is unity, and 2048 would become 256 and is held at 255.
  OneByteUpdateQueue(kDigitalGain, Saturate<std::uint8_t>(gain >> 3));
  // A second gain of 0 leaves that register as it is.
  if (secondGain != 0) OneByteUpdateQueue(kSecondDigitalGain, Saturate<std::uint8_t>(secondGain >> 3));
  return TriggerInBlanking(I2C_UPDATE_DIGITAL_GAIN);
}

// A colour is clipped at the level that its gain takes to white.
int CImageSensorLpdp::WhiteBalanceClipUpdate(std::uint16_t red, std::uint16_t blue) {
  constexpr int kWhite = 1023, kUnityGain = 4096;
  const char* const kLogSource = model_.logSource;
  // Without SIFR nothing is queued, and the call counts as a success.
  if (!sifrOn_) return 0;
  // Scales the range above black by the inverse of the gain, rounds, and adds black again. With
  // black at 64 and a gain of 8192, twice unity, this is 959 / 2 + 0.5 + 64 = 544. The lower bound
  // of 1 keeps a gain of 0 from dividing by zero.
  const auto clip = [black = Mode().blackLevel](float gain) {
    const auto range = static_cast<float>((kWhite - black) * kUnityGain);
    return Saturate<std::uint16_t>(range / std::max(gain, 1.0f) + 0.5f + black);
  };
  OneWordUpdateQueue(kRedClip, clip(red));
  OneWordUpdateQueue(kBlueClip, clip(blue));
  const int result = bus_->TriggerNow();
  if (result != BUS_OK && LogsErrors()) FFW_ERROR("%s: WBClip update failred", Name());
  return result;
}
