#include "standins/camhw/board/SensorChip.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace camhw {
namespace {

using machine::Clock;

enum Register : std::uint16_t {
  kFrameCounter = 0x0018,
  kModeSelect = 0x0100,
  kSoftwareReset = 0x0103,
  kFirstColumn = 0x015C,
  kFirstReadRow = 0x0160,  // The window lies within the rows that are read.
  kFirstRow = 0x0164,
  kBinning = 0x0170,
  kCropX = 0x0174,  // The crops and sizes count binned pixels.
  kCropY = 0x0176,
  kOutputWidth = 0x0178,
  kSecondImage = 0x0111,
  kSecondAnalogGain = 0x0191,
  kSecondDigitalGain = 0x0193,
  kSecondExposure = 0x0195,  // lines; 3 bytes
  kFlashTrigger = 0x0340,    // Like an exposure it acts on the frame after the next, and on all until it is cleared.
  kFlashWidth = 0x0359,      // lines; 3 bytes
  kPageLoad = 0x3200,
  kPageStatus = 0x3201,
  kPageNumber = 0x3202,
  kPageData = 0x3204,
};

constexpr std::uint8_t kAuxCommand = 3, kAuxData = 0x10, kAuxRead = 2, kLanesLocked = 0x77;
constexpr std::size_t kPageBytes = 64;
constexpr double kMinBlankingSeconds = 100e-6;

std::uint64_t ticksOf(double seconds) { return static_cast<std::uint64_t>(seconds * Clock::kHz); }

}  // namespace

SensorChip::SensorChip(machine::Machine& machine, Model sensorModel) : clock_(machine.clock) {
  become(std::move(sensorModel));
}

void SensorChip::become(Model sensorModel) {
  model = std::move(sensorModel);
  readsTwice_ = false;
  std::ranges::fill(registers, 0);
  for (const Preset& preset : model.presets) setValue(preset.field.number, preset.field.bytes, preset.value);
  resetGains();
}

// The frame that is being read out never ends.
void SensorChip::losePower() {
  setStreaming(false);
  if (readoutEnd_) clock_.cancel(*std::exchange(readoutEnd_, std::nullopt));
  runningStrobe_ = false;
  become(std::move(model));
}

void SensorChip::resetGains() {
  setValue(model.analogGain.number, model.analogGain.bytes, 0);
  setValue(model.digitalGain.number, model.digitalGain.bytes, static_cast<std::uint32_t>(model.digitalUnity));
  setValue(kSecondDigitalGain, 1, static_cast<std::uint8_t>(model.digitalUnity));
}

double SensorChip::gain() const { return gainOf(model.analogGain, model.digitalGain); }

double SensorChip::gainOf(Field analog, Field digital) const {
  return model.analogSteps / (model.analogSteps - get(analog)) * get(digital) / model.digitalUnity;
}

Region SensorChip::view() const {
  const std::uint32_t width = value(kOutputWidth, 2), height = get(model.outputHeight);
  if (!model.columns || !width || !height) return {};
  const double pitch = registers[kBinning] & 1 ? 2 : 1, firstRead = value(kFirstReadRow, 2);
  const double top = value(kFirstRow, 2) + value(kCropY, 2) * pitch - firstRead, times = readsTwice_ ? 2 : 1;
  return {(value(kFirstColumn, 2) + value(kCropX, 2) * pitch) / model.columns, (firstRead + top / times) / model.rows,
          width * pitch / model.columns, height * pitch / times / model.rows};
}

void SensorChip::writeRegister(std::uint16_t number, std::uint8_t byte) {
  WideRegisters::writeRegister(number, byte);
  const bool setsHeight = number == model.outputHeight.number + model.outputHeight.bytes - 1;
  if (setsHeight && model.rows && get(model.outputHeight) > model.rows) readsTwice_ = true;
  if (model.control) return model.control(*this, number, byte);
  if (number == kPageLoad || (number == kPageNumber && registers[kPageLoad])) loadPage();
  if (model.auxWindow && number == model.auxWindow + kAuxCommand && byte >> 6 == kAuxRead)
    registers[model.auxWindow + kAuxData] = kLanesLocked;
  if (number == kModeSelect) setStreaming(byte & 1);
  if (model.linkStop && number == model.linkStop && byte) setStreaming(false);
  if (number == kSoftwareReset && byte) {
    readsTwice_ = false;
    setStreaming(false);
    resetGains();
  }
}

void SensorChip::loadPage() {
  const std::size_t offset = registers[kPageNumber] * kPageBytes;
  registers[kPageStatus] = offset + kPageBytes <= model.moduleMemory.size();
  if (registers[kPageStatus]) std::copy_n(&model.moduleMemory[offset], kPageBytes, &registers[kPageData]);
}

// A frame whose read-out has begun is finished.
void SensorChip::setStreaming(bool on) {
  if (on == nextFrame_.has_value()) return;
  awaitsSync_ = false;
  if (!on) return clock_.cancel(*std::exchange(nextFrame_, std::nullopt));
  runningExposure_ = exposureSeconds();
  nextFrame_ = clock_.after(ticksOf(runningExposure_ + 1e-3), [this] { getReady(); });
}

void SensorChip::getReady() {
  awaitsSync_ = registers[model.syncRole] & 1;
  if (!awaitsSync_) startFrame();
}

double SensorChip::flashPulseDue() const {
  if (!runningStrobe_ || registers[kFlashTrigger] != 1) return 0;
  const double pulse = seconds(get({kFlashWidth, 3}));
  return pulse > 0 ? pulse : std::numeric_limits<double>::infinity();
}

double SensorChip::flashPulse() const {
  if (frameStart_ == clock_.now()) return flashPulse_;
  return awaitsSync_ ? flashPulseDue() : 0;
}

void SensorChip::startFrame() {
  Shot shot;
  shot.readoutStart = static_cast<double>(clock_.now()) / Clock::kHz;
  shot.readoutSeconds = seconds(get(model.outputHeight) / (model.pairsRows && registers[model.pairsRows] ? 2.0 : 1.0));
  const double period = std::max(seconds(get(model.frameLength)), shot.readoutSeconds + kMinBlankingSeconds);
  nextFrame_ = clock_.after(ticksOf(period), [this] { getReady(); });
  if (frozen) return;

  shot.exposureSeconds = std::exchange(runningExposure_, exposureSeconds());
  flashPulse_ = flashPulseDue();
  runningStrobe_ = registers[kFlashTrigger] == 1;
  frameStart_ = clock_.now();
  shot.strobe = flashPulse_ > 0 ? std::min(flashPulse_ / shot.exposureSeconds, 1.0) : 0;
  shot.gain = gain();
  if (registers[kSecondImage] == 1) {
    const double light = seconds(get({kSecondExposure, 3})) * gainOf({kSecondAnalogGain, 1}, {kSecondDigitalGain, 1});
    shot.secondLight = shot.exposureSeconds > 0 ? light / (shot.exposureSeconds * shot.gain) : 0;
  }
  ++frames;
  ++registers[kFrameCounter];
  shot.view = view();
  if (model.columns) {
    shot.width = value(kOutputWidth, 2);
    shot.height = get(model.outputHeight);
  }

  if (onFrameStart) onFrameStart(shot);
  if (follower && std::exchange(follower->awaitsSync_, false)) follower->startFrame();
  readoutEnd_ = clock_.after(ticksOf(shot.readoutSeconds), [this] {
    readoutEnd_.reset();
    if (onFrameEnd && !frozen) onFrameEnd();
  });
}

}  // namespace camhw
