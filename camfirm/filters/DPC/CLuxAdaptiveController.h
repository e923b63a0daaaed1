#pragma once

#include <cstdint>

#include "camfirm/bases/SensorTuningRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eLATableID : std::uint32_t {
  LA_TABLE_COLOR_SAT = 0,
  LA_TABLE_SHARPNESS = 1,
  LA_TABLE_DRC = 3,
  LA_TABLE_CNF = 4,
};

enum eLuxScale : std::uint32_t { LUX_SCALE_LINEAR = 0, LUX_SCALE_LOG2 = 1 };

struct sLATableBias {
  // The scales are 8.8.
  enum eType : std::uint32_t { kNone, kLightOffset, kLightScale, kKnobOffset, kKnobScale };

  eType type = kNone;
  std::int16_t value = 0;
  std::uint16_t pad = 0;
};
static_assert(sizeof(sLATableBias) == 8);

struct sLAMode {
  static constexpr std::uint32_t kManual = 0;
  static constexpr std::uint32_t kAuto = 1;

  std::uint32_t mode = kManual;
  std::uint8_t manualLevel = 128;
};

// Maps the scene's light level to knobs of 0 to 255, with which algorithm control adapts its processing strengths. It
// has no lock: only its owner's task may call it. Operations on a table return kFailed for an identifier above 4.
class CLuxAdaptiveController : public CObject {
 public:
  static constexpr std::uint32_t kTables = 5;

  using CObject::CObject;
  using CObject::Info;
  int Info() const override;

  void SetLuxScale(eLuxScale scale) { luxScale_ = scale; }
  void GetLuxScale(eLuxScale* scale) const { *scale = luxScale_; }
  void SetLuxLevel(std::uint16_t lux);
  void GetLuxLevel(std::uint16_t& level) const { level = luxLevel_; }

  // Also fails for a table without points or with more than eight.
  int SetLATable(eLATableID id, const sLATable* table);
  int GetLATable(eLATableID id, sLATable* table) const;
  int SetLABias(eLATableID id, const sLATableBias* bias);
  int GetLABias(eLATableID id, sLATableBias* bias) const;

  // A bias on the light level changes the stored level, so it applies again with every call until the next SetLuxLevel.
  // Returns 0 for an unknown table.
  std::uint32_t CalculateKnobFromCurrentLux(eLATableID id);

  // Returns about 16 x log2(x), at most 255; 0 for x = 0.
  static std::uint32_t EstimateLog2(std::uint32_t x);

  sLAMode laMode[kTables];  // set and evaluated by the owner

 private:
  sLATable laTables_[kTables];
  sLATableBias laBias_[kTables];
  eLuxScale luxScale_ = LUX_SCALE_LOG2;
  std::uint16_t luxLevel_ = 0;
};
