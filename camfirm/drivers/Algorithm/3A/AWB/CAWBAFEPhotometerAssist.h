#pragma once

#include <array>
#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/AWB/Chroma.h"

// A piecewise-linear weight of two to four points that is level beyond its ends.
struct sPhotometerTuningTable {
  std::uint8_t count;
  float x[4];
  float weight[4];
};
float calculateWeightFromTuningTable(const sPhotometerTuningTable& table, float value);

// The last detections of the ambient photometer, and what follows from them.
struct sPhotometerAWBMetadata {
  static constexpr std::uint32_t kSlots = 8;
  using History = std::array<float, kSlots>;

  struct Summary {
    float weighted;  // Over the newest samples.
    float mean;
    float deviation;
  };

  // Forgets the detections and the confidences.
  void Restart();

  bool newDetection;
  std::uint8_t index;  // The slot of the detection that comes next, or that has just come.
  std::uint8_t samples;
  History luxCode;  // The integer part of sqrt(lux + 1).
  History valueB;   // B, C, D and F are the detector's measurements.
  History valueC;
  History valueF;
  History valueD;
  History flickerEvidence;  // 1 for daylight, -0.5 for artificial light, else 0.

  bool initialised;
  float daylightProbability;
  float secondConfidence;  // That the light is artificial and steady.
  float thirdConfidence;   // That the light has just changed.
  Summary summaryC;
  Summary summaryB;
  Summary summaryLux;
  Summary summaryD;
};

// Judges from the ambient photometer's detections how likely a scene is lit by daylight. Each confidence is a product
// of tuned weights of the recent samples' weighted means and deviations, averaged with its previous value.
class CAWBAFEPhotometerAssist {
 public:
  struct Tuning;

  // The platform decides which photometer the device has. Without one, all confidences are 0.
  explicit CAWBAFEPhotometerAssist(std::uint32_t platform);

  // Takes in the detection at the state's index, and moves the index on.
  void updatePhotometerDetectionOutput(sPhotometerAWBMetadata& state) const;

  // Returns how much of the filtered chroma histogram should stay in this frame: less when the light level has
  // jumped, or the histogram's centre has moved along the colour temperature.
  float calcTemproalFilterForChromaHist(const sPhotometerAWBMetadata& state, const awb::Histogram& filtered,
                                        const awb::Histogram& current, const awb::WeightMap& mask, float previousLux,
                                        float lux, float defaultCentre) const;

 private:
  enum eType : std::uint32_t { kNone, kSennik, kDefault, kGramovZuvek, kGramovOrangeMask };

  void Summarise(sPhotometerAWBMetadata& state) const;
  float ChangeConfidence(const sPhotometerAWBMetadata& state) const;

  eType type_ = kNone;
  const Tuning* tuning_;
};
