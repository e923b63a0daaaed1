#pragma once

#include <optional>

#include "standins/camhw/board/WideRegisters.h"
#include "standins/camhw/scene/Optics.h"
#include "standins/machine/Machine.h"

namespace camhw {

// An image sensor: its identity, its module's memory, a link that trains at once, and frames at the programmed rate.
// A gain that is written between two frames acts on the next one, and an exposure on the one after that.
//
// A sensor that is told to follow another one is ready for its next frame when the programmed time has passed, and then
// waits for the other's. It misses a frame that begins earlier.
class SensorChip : public WideRegisters {
 public:
  // A value in the registers from `number` on, high byte first.
  struct Field {
    std::uint16_t number;
    unsigned bytes;
  };
  struct Preset {
    Field field;
    std::uint32_t value;
  };

  struct Model {
    std::uint8_t address;
    double pixelClockHz;
    Field lineLength, frameLength, outputHeight, exposureLines;
    Field analogGain;   // 256 / (256 - code)
    Field digitalGain;  // code / digitalUnity
    double digitalUnity;
    std::vector<Preset> presets;
    std::vector<std::uint8_t> moduleMemory;
    std::uint16_t auxWindow = 0;      // A read of the receiver through it gives locked lanes, whatever was sent before.
    std::uint16_t syncRole = 0x0108;  // Bit 0 tells the sensor to follow.
    double analogSteps = 256;         // takes the place of the 256 in the analogue gain
    std::uint16_t linkStop = 0;       // A register that ends the stream when it gets a 1; 0: none.
    std::uint16_t pairsRows = 0;      // A register that is not 0 while the sensor reads two rows in a line; 0: none.
    std::uint16_t columns = 0, rows = 0;  // of the pixel array; 0: the whole field of view is shown, whatever is read
    // What a write does to a sensor that starts, stops and shows its memory otherwise than the main family.
    std::function<void(SensorChip&, std::uint16_t number, std::uint8_t byte)> control = {};
  };

  SensorChip(machine::Machine& machine, Model sensorModel);

  void become(Model sensorModel);  // as if it had just been switched on

  void writeRegister(std::uint16_t number, std::uint8_t byte) override;
  void losePower() override;
  void setStreaming(bool on);

  // What the registers hold now.
  double exposureSeconds() const { return seconds(get(model.exposureLines)); }
  double gain() const;
  Region view() const;  // the part of the pixel array that is read

  // How many seconds the flash output is high in the frame that begins now; infinity: all the time.
  double flashPulse() const;

  Model model;
  std::uint64_t frames = 0;
  bool frozen = false;  // It still answers on its bus, but no frame starts, and the one that has begun never ends.
  SensorChip* follower = nullptr;                 // which gets this sensor's frame sync
  std::function<void(const Shot&)> onFrameStart;  // The shot lacks lens and flash.
  std::function<void()> onFrameEnd;               // of the read-out

 private:
  std::uint32_t get(Field field) const { return value(field.number, field.bytes); }
  double seconds(double lines) const { return lines * get(model.lineLength) / model.pixelClockHz; }
  double gainOf(Field analog, Field digital) const;
  void resetGains();
  void loadPage();
  double flashPulseDue() const;
  void getReady();
  void startFrame();

  machine::Clock& clock_;
  std::optional<machine::Clock::Key> nextFrame_, readoutEnd_;
  bool awaitsSync_ = false;
  bool readsTwice_ = false;  // It was told more rows than it has, and its window counts each row twice until a reset.
  double runningExposure_ = 0;  // of the next frame, seconds
  bool runningStrobe_ = false;
  double flashPulse_ = 0;  // of the frame that began at the time below, seconds
  std::uint64_t frameStart_ = 0;
};

SensorChip::Model imx405();
// Another sensor of its family, in its latest revision and with a blank memory. The clock is that of its first mode.
SensorChip::Model familySensor(std::uint16_t number);

}  // namespace camhw
