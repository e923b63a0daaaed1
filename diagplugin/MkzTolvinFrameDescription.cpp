#include "diagplugin/MkzTolvinFrameDescription.h"

#include "standins/hostrt/Format.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::MediaTime;
using hostrt::Value;

namespace {

using Frame = MkzTolvinFrameDescription;

constexpr std::uint16_t kSafetyDisabledProjection = 1 << 13;

struct Field {
  const char* key;  // in the metadata
  Value Frame::*value;
  bool optional = false;
};

// In the order of the columns.
constexpr Field kFields[] = {
    {"MetaDataProjectorMode", &Frame::projectorMode},
    {kVexpaCaptureStreamMetadata_InfraredLightSource, &Frame::infraredLightSource},
    {"MetaDataProjectorIndex", &Frame::projectorIndex},
    {"MetaDataProjectorPowerLow", &Frame::projectorPowerLow},
    {"MetaDataProjectorPowerHigh", &Frame::projectorPowerHigh},
    {"MetaDataProjectorPowerFlood", &Frame::projectorPowerFlood},
    {"MetaDataProjectorProbeMode", &Frame::projectorProbeMode},
    {"MetaDataProjectorPowerProbeA", &Frame::projectorPowerProbeA},
    {"MetaDataProjectorPowerProbeB", &Frame::projectorPowerProbeB},
    {"MetaDataProjectorPulseWidth", &Frame::projectorPulseWidth},
    {kVexpaCaptureStreamMetadata_FloodActiveTemperature, &Frame::floodActiveTemperature, true},
    {"NTCTemperatureIdle", &Frame::NTCTemperatureIdle},
    {"NTCTemperatureStandby", &Frame::NTCTemperatureStandby},
    {"NTCTemperatureActive", &Frame::NTCTemperatureActive},
    {"DIETemperatureIdle", &Frame::DIETemperatureIdle},
    {"DIETemperatureStandby", &Frame::DIETemperatureStandby},
    {"DIETemperatureActive", &Frame::DIETemperatureActive},
    {"HardwareEvents", &Frame::hardwareEvents},
};

}  // namespace

std::optional<Frame> MkzTolvinFrameDescription::descriptionWithMonotonicCount(std::uint64_t monotonicCount,
                                                                              const MediaTime& presentationTime,
                                                                              const Value& metadata) {
  Frame frame;
  frame.monotonicCount = monotonicCount;
  frame.presentationTime = presentationTime;
  for (const Field& field : kFields) {
    const Value value = metadata.get(field.key);
    if (value.isNumber()) {
      frame.*field.value = value;
    } else if (!field.optional) {
      return {};
    }
  }
  return frame;
}

bool MkzTolvinFrameDescription::isIlluminated() const {
  const std::int64_t source = infraredLightSource.asInt();
  return source == 1 || source == 2;
}

bool MkzTolvinFrameDescription::safetyDisabledProjection() const {
  return static_cast<std::uint16_t>(hardwareEvents.asUInt()) & kSafetyDisabledProjection;
}

std::string MkzTolvinFrameDescription::description() const {
  return hostrt::format("%@ monotonic count: %@ illuminated: %@",
                        {hostrt::cformat("<MkzTolvinFrameDescription: %p>", static_cast<const void*>(this)),
                         monotonicCount, infraredLightSource});
}

std::string MkzTolvinFrameDescription::csvHeader() {
  std::string line = "Frame,Date,QvmTime(s)";
  for (const Field& field : kFields) line += std::string(",") + field.key;
  return line + "\n";
}

std::string MkzTolvinFrameDescription::csvRepresentation() const {
  std::string line = hostrt::format("%@,%@,%lf", {monotonicCount, creationDate, presentationTime.seconds()});
  for (const Field& field : kFields) {
    const Value& value = this->*field.value;
    line += "," + (value.isNone() ? std::string() : value.text());
  }
  return line + "\n";
}
