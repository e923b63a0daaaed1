#pragma once

#include <cstddef>
#include <cstdint>

class CBuffer;
class CObject;
struct sGeneralProcessDescr;
struct sMetaData;

// The host's description of a frame that it hands in for general processing.
namespace quorlith {

struct HostFrameHeader {
  std::uint32_t reserved0[2];
  std::uint32_t captureOffset;  // from the start of the header; 0 if the section is absent
  std::uint32_t processingOffset;
};

// How the frame was captured.
struct HostFrameCapture {
  std::uint32_t sensorId;
  std::uint32_t noiseModelSet;
  std::uint32_t conversionGain;
  std::uint32_t readNoiseUnitGain;
  std::uint32_t readNoiseHighGain;
  std::uint16_t bayerOrder;
  std::uint16_t blackLevel;
  std::uint16_t bitDepth;
  std::uint16_t whiteLevel;
  std::uint16_t analogGain;  // 8.8
  std::uint16_t sensorDigitalGain;
  std::uint8_t rangeExpansion;
  std::uint32_t sensorMode;
};
static_assert(sizeof(HostFrameCapture) == 40 && offsetof(HostFrameCapture, bayerOrder) == 20);

// How it is to be processed.
struct HostFrameProcessing {
  enum eOption : std::uint16_t { kDefault, kRegenerate, kManual };

  // The same four bytes also give the frame its number.
  std::uint32_t FrameNumber() const { return std::uint32_t{ltm} << 16 | toneCurve; }

  eOption exposure;
  eOption whiteBalance;
  eOption toneCurve;
  eOption ltm;
  std::uint16_t ispGain;     // 8.8
  std::uint16_t wbGains[3];  // red, green, blue; 4.12
  std::int16_t ccm[9];
  std::uint8_t unread34[526];
  std::uint32_t gainRatio;
  std::uint8_t unread564[534];
  std::uint16_t cnfEnable;
  std::uint16_t unread1100;
  std::uint16_t rnfKnob;
  std::uint16_t nfLuxKnob;
  std::uint16_t shKnob;
  std::uint16_t cnfKnob;
  std::uint16_t lceKnob;
  std::uint8_t unread1112[16];
  std::uint16_t bracketCapture;
  std::uint16_t bracketingMode;
};
static_assert(sizeof(HostFrameProcessing) == 1132 && offsetof(HostFrameProcessing, gainRatio) == 560 &&
              offsetof(HostFrameProcessing, rnfKnob) == 1102);

struct HostFrame {
  // Finds the sections in the host's buffer. Returns false if one lies outside it, or if the levels are impossible.
  bool Parse(const CBuffer* parameters);

  bool hasCapture = false;
  HostFrameCapture capture{};                       // a copy, so that the host cannot change what was checked
  const HostFrameProcessing* processing = nullptr;  // null if absent
};

// Describes the frame in `meta` as capture would have, and installs its sensor's noise model on the channel. Options
// that are not supported are logged under `filter`'s name, and the defaults apply.
void GenerateMetaData(const CObject& filter, std::uint8_t channel, const HostFrame& frame,
                      const sGeneralProcessDescr& request, sMetaData& meta);

}  // namespace quorlith
