// The module of the default board's tele camera, calibrated to the model of its lens.

#include <array>
#include <cmath>
#include <numbers>

#include "standins/camhw/board/ModuleMemory.h"
#include "standins/camhw/board/StabiliserChip.h"

namespace camhw {
namespace {

using Chip = StabiliserChip;

constexpr double kReferenceCelsius = 25;

// Counts for each micrometre, when a coil moves the lens and its own field adds to the reading.
double drivenSensitivity(const Chip::Sensor& sensor) {
  return sensor.perMicrometre + sensor.perCode * Chip::kCoils[sensor.coil].codesPerMicrometre;
}
double motionShare(const Chip::Sensor& sensor) { return sensor.perMicrometre / drivenSensitivity(sensor); }
double sensorDegrees(const Chip::Sensor& sensor) {
  return Chip::kCoils[sensor.coil].degrees + (sensor.facing < 0 ? 180 : 0);
}

// The readings at the stops +X, -X, +Y and -Y, with both coils at full drive towards them.
void writeStops(ModuleMemory& memory) {
  for (const int axis : {0, 1}) {
    for (const bool positive : {true, false}) {
      double place[2] = {};
      place[axis] = positive ? Chip::kTravel[axis].positive : Chip::kTravel[axis].negative;
      int codes[2];
      for (const int coil : {0, 1}) {
        const double angle = Chip::kCoils[coil].degrees * std::numbers::pi / 180;
        const bool forwards = (axis == 0 ? std::cos(angle) : std::sin(angle)) > 0;
        codes[coil] = forwards == positive ? Chip::kMaxCode : -Chip::kMaxCode;
      }
      for (const Chip::Sensor& sensor : Chip::kSensors)
        memory.u16({std::lround(Chip::reading(sensor, place, codes, 0))});
    }
  }
}

void writeStabiliser(ModuleMemory& memory) {
  const auto& [coil1, coil2] = Chip::kCoils;
  const auto& [hall1, hall2] = Chip::kSensors;
  const auto stored = [](double sensitivity) { return sensitivity * Chip::kFactoryMicrometre; };
  memory.u8({4, 0}).bigEndian(0x2121, 2).u8({0x12, 0x34}).f16({Chip::kFactoryMicrometre});
  memory.f16({stored(coil1.codesPerMicrometre), stored(coil2.codesPerMicrometre)});
  memory.f32({coil1.degrees, coil2.degrees, 0});
  memory.f16({hall1.centred, hall2.centred, stored(drivenSensitivity(hall1)), stored(drivenSensitivity(hall2))});
  memory.f16({Chip::kQuality[0], Chip::kQuality[1]});
  memory.f32({sensorDegrees(hall1), sensorDegrees(hall2), 0});
  // The first sensor lies along Y, so only the second and the third apply.
  memory.f16({0, motionShare(hall1), motionShare(hall2), 0, Chip::kResonanceHz[0], Chip::kResonanceHz[1]});
  writeStops(memory);
  memory.u8({0, 0});
  memory.f16({hall1.perFocusCode, hall1.perFocusCode, hall2.perFocusCode, hall2.perFocusCode});
}

// The height in µm at which the lens shows a chart sharply whose distance is in mm.
double sharpHeight(double chart) {
  return Chip::kInfinityHeight + 1000 * Chip::kFocalLength * Chip::kFocalLength / chart;
}

// What holds the lens at a height while it faces up.
long focusCode(double height) {
  const LensModel lens;
  return std::lround((height - lens.neutral) / lens.micrometresPerMa * Chip::kFocusCodesPerMilliamp);
}

void writeFocus(ModuleMemory& memory, std::size_t section) {
  constexpr double kMacroChart = 400, kInfinityChart = 7500;                 // mm
  constexpr double kLinearBottom = 0, kLinearTop = 360, kLinearMargin = 10;  // µm
  const LensModel lens;
  const auto reading = [&lens](double height) {
    return (height - lens.heightAtZeroReading) / lens.micrometresPerCount;
  };
  const auto interaction = [&](double height, double scale) {
    const auto& k = Chip::kInteraction;
    memory.f24({reading(height), scale * k[0], scale * k[1], scale * k[2], scale * k[3], scale * k[4]});
  };

  memory.u8({7, 0, 1, 1});  // The end stop was measured without drive, and the two sensors face each other.
  memory.at(section + 18).u16({std::lround(kInfinityChart)});
  memory.f32({1 / (1 / Chip::kFocalLength - 1 / kInfinityChart)}).f16({kReferenceCelsius});
  memory.at(section + 34).u16({std::lround(kMacroChart)}).at(section + 40).f16({kReferenceCelsius});
  memory.at(section + 50).f16({lens.resonanceHz, lens.quality}).at(section + 62);
  for (int i = 0; i < 2; ++i) {
    memory.f24({lens.heightAtZeroReading, lens.micrometresPerCount});
    if (i == 0) memory.f24({0});
  }
  memory.at(section + 103).f16({lens.neutral}).at(section + 109).f24({2, 0, 0, 0, 0}).f16({kReferenceCelsius});

  memory.at(section + 128).u16({std::lround(reading(lens.bottomStop))}).at(section + 134);
  for (const double height : {kLinearBottom, kLinearTop, lens.topStop}) memory.u16({std::lround(reading(height))});
  memory.at(section + 144).f16({kReferenceCelsius, kReferenceCelsius, kReferenceCelsius, kReferenceCelsius});
  memory.u16({focusCode(lens.bottomStop), focusCode(kLinearBottom), focusCode(kLinearTop), focusCode(lens.topStop)});
  // The bottom stop has its height in the reading above, and here how far it yields to full drive.
  memory.f16({0, kLinearBottom, kLinearTop, lens.topStop}).at(section + 196);
  interaction(lens.neutral, 1);
  interaction(Chip::kUpperHeight, Chip::kUpperInteraction);

  memory.at(section + 268);
  memory.f24({-lens.neutral / lens.micrometresPerMa, 1 / lens.micrometresPerMa, 0, 0, 1 / lens.micrometresPerMa});
  memory.f24({lens.neutral, lens.micrometresPerMa, 0, 0, lens.micrometresPerMa});
  const double top = kLinearTop + kLinearMargin, bottom = kLinearBottom - kLinearMargin;
  memory.u16({focusCode(top), focusCode(bottom), std::lround(reading(top)), std::lround(reading(bottom))})
      .f16({top, bottom});
}

// The focal length, and the height at which the lens shows each of the four charts sharply.
void writeOptics(ModuleMemory& memory, std::size_t section) {
  memory.u8({5, 0}).at(section + 6).f32({Chip::kFocalLength});
  memory.at(section + 345).f16({sharpHeight(400), sharpHeight(700), sharpHeight(1000), sharpHeight(2000)});
}

}  // namespace

ModuleMemory imx353Memory() {
  enum Section : std::uint16_t {
    kBuild = 0x020,
    kPair = 0x040,
    kColorAndFocus = 0x080,
    kStabiliser = 0x100,
    kFocus = 0x1A0,
    kDistortion = 0x320,
    kPhasePixelGains = 0x500,
    kPhasePixelCrosstalk = 0x800
  };
  constexpr int kTeleProject = 24;
  constexpr int kInfinity = -350, kMacro = 750;  // the range of focus codes
  const WhitePoint lampA = whitePoint(2856), d50 = whitePoint(5000);
  const LensModel lens;

  ModuleMemory memory(4096);
  memory.header(1);
  memory.section(6, kBuild).u8({2, 0, kTeleProject, 21, 2 << 3, 'A', 'R'}).serial("DN8642307TKJX9R2");
  memory.at(kBuild + 18).u8({1, 0, 0, 1 << 5, 1 << 5, 1});
  memory.section(26, kPair);
  memory.section(8, kColorAndFocus).u8({3, 0}).ratios({lampA.red, lampA.blue, d50.red, d50.blue});
  // The codes that show a distant chart sharply with the lens facing down, and a near one with it facing up.
  const long farPeak = focusCode(sharpHeight(INFINITY) - 2 * lens.halfSag), nearPeak = focusCode(sharpHeight(400));
  memory.u16({kInfinity, kMacro, 0, farPeak, nearPeak}).at(kColorAndFocus + 60).f16({2 * lens.halfSag});
  memory.section(22, kStabiliser);
  writeStabiliser(memory);
  memory.section(24, kFocus);
  writeFocus(memory, kFocus);
  // The maps stay blank: the model of the phase pixels needs no correction.
  memory.section(18, kPhasePixelGains).section(20, kPhasePixelCrosstalk);
  memory.section(kPair + 14, kDistortion);
  writeOptics(memory, kDistortion);
  return memory;
}

}  // namespace camhw
