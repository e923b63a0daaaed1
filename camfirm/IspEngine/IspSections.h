#pragma once

#include <cstdint>

#include "camfirm/IspEngine/BoundedList.h"
#include "camfirm/drivers/FE/IspTypes.h"

// A section is the registers, tables and DMAs of one processing block: the unit in which a job is copied into a bank
// and in which jobs exclude each other.
inline constexpr std::uint32_t kIspSections = 42;

namespace IspSection {
enum : std::uint8_t {
  TopLevel = 0,
  SensorInterface0 = 1,
  SensorOutput0 = 2,
  SensorInterface1 = 3,
  SensorOutput1 = 4,
  SensorInterface2 = 5,
  SensorOutput2 = 6,
  SensorInterface3 = 7,
  SensorOutput3 = 8,
  RawInput0 = 9,
  RawInput1 = 10,
  RawInput2 = 11,
  RawInput3 = 12,
  BayerInput0 = 13,
  BayerInput1 = 14,
  RawScale0 = 15,
  RawScale1 = 16,
  RawMerge = 17,
  Stats0FrontEnd = 18,
  Stats1FrontEnd = 19,
  Bayer = 20,
  Rsm = 21,
  Noise = 22,
  MultiScaleAnalysis = 23,
  MultiScaleSynthesis = 24,
  Color = 25,
  Bes = 26,
  AuxScaler = 27,
  FaceDetection = 28,
  VisionPipe0 = 29,
  VisionPipe1 = 30,
  KeyDetection = 31,
  KeyDescriptor = 32,
  KeyPatch = 33,
  CvPipe0 = 34,
  CvPipe1 = 35,
  KeyMatch = 36,
  HueMap = 37,
  Empty = 38,
  Stats0BackEnd = 39,
  Stats1BackEnd = 40,
  PyramidInput = 41,
};
}  // namespace IspSection

using SectionList = BoundedList<std::uint8_t, kIspSections>;
using SectionPair = BoundedList<std::uint8_t, 2>;

// The sections that a source needs for itself, and those that a single destination (560 to 589) needs. Any other
// number has none.
SectionPair SectionsOf(eDataSource source);
SectionPair SectionsOf(eDataDestination destination);

// The destination that makes a source feed the section, or None.
eDataDestination DestinationOf(std::uint32_t section);
