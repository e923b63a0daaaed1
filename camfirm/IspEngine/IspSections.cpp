#include "camfirm/IspEngine/IspSections.h"

#include <iterator>

namespace {

using namespace IspSection;

constexpr SectionPair kSourceSections[kEngineSources] = {
    {SensorInterface0},  // 14
    {SensorInterface1},
    {SensorInterface2},
    {SensorInterface3},
    {RawInput0},  // 18
    {RawInput1},
    {RawInput2},
    {RawInput3},
    {BayerInput0, BayerInput1},  // 22
    {RawInput0, RawInput1},
    {},
    {},
    {CvPipe0},  // 26
    {CvPipe1},
    {VisionPipe0},
    {VisionPipe1},
    {KeyDetection},  // 30
    {KeyDescriptor},
    {Rsm},
    {MultiScaleAnalysis},
    {MultiScaleSynthesis},  // 34
    {Noise},
    {Color},
    {},
    {Bes},  // 38
    {PyramidInput},
    {KeyMatch},
    {},
    {HueMap},  // 42
};

constexpr SectionPair kDestinationSections[kDestinations] = {
    {SensorOutput0},  // 560
    {SensorOutput1},
    {SensorOutput2},
    {SensorOutput3},
    {Stats0FrontEnd},  // 564
    {Stats1FrontEnd},
    {Stats0BackEnd},
    {Stats1BackEnd},
    {CvPipe0},  // 568
    {CvPipe1},
    {VisionPipe0},
    {VisionPipe1},
    {},  // 572
    {},
    {KeyDetection},
    {KeyDescriptor},
    {RawScale0, RawMerge},  // 576
    {RawScale1, RawMerge},
    {Bayer},
    {Rsm},
    {MultiScaleAnalysis},  // 580
    {MultiScaleSynthesis},
    {Noise},
    {Color},
    {Bes},  // 584
    {AuxScaler},
    {KeyMatch},
    {},
    {HueMap},  // 588
    {FaceDetection},
};

}  // namespace

SectionPair SectionsOf(eDataSource source) {
  return IsEngineSource(source) ? kSourceSections[Number(source) - kFirstEngineSource] : SectionPair{};
}

SectionPair SectionsOf(eDataDestination destination) {
  const std::uint32_t bit = Number(destination) - kFirstDestination;
  return bit < kDestinations ? kDestinationSections[bit] : SectionPair{};
}

eDataDestination DestinationOf(std::uint32_t section) {
  for (std::uint32_t bit = 0; bit < kDestinations; ++bit) {
    const SectionPair& sections = kDestinationSections[bit];
    if (!sections.empty() && sections[0] == section) return eDataDestination{kFirstDestination + bit};
  }
  return eDataDestination::None;
}
