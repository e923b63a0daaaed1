#pragma once

#include <cstdint>

#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/bases/sLensShadingMeta.h"

struct sLsConfigMeta;

// Chooses the strength of the shading correction for each frame.
//
// The correction amplifies the corners' noise, so it is weakened once the gains have passed 16 and the image still is
// too dark. The filtered brightness selects a weight from a table, and a second table limits it by the light level. The
// strength stays as it is while modulation is suspended, and for three frames from a flash.
class ShadingModulation {
 public:
  static constexpr std::uint32_t kFullStrength = 256;
  static constexpr std::uint32_t kFullBrightness = 110;

  // Updates the strength, brightness target and modulation fields of the state, and clears `alsActive` while modulation
  // is not in control. With `startsStream` the brightness is not filtered, and with `fixed` nothing is modulated anew.
  void Update(const sLsConfigMeta& frame, bool startsStream, bool fixed, sLensShadingState& state);

  // Ignores a table without 1 to 3 points.
  void TablesSet(const sLSCModulationTable* table, const sLSCLuxModulationTable* luxTable);

  bool enabled = true;
  bool suspended = false;
  eLSModulationMode mode = LS_MODULATION_TUNED;
  std::uint32_t manualStrength = kFullStrength;
  bool manual = false;

  // The ends of the table, as the host reads and writes them. They have no effect.
  std::uint32_t reportedBrightness[2] = {kFullBrightness, 0};
  std::uint32_t reportedWeight[2] = {kFullStrength, kFullStrength};

 private:
  const sLSCModulationTable& ActiveTable() const;
  std::uint32_t ComputeModulationWeight(std::uint32_t brightness) const;
  void Modulate(const sLsConfigMeta& frame, std::uint32_t brightness, bool startsStream,
                sLensShadingState& state) const;

  const sLSCModulationTable* table_ = nullptr;
  const sLSCLuxModulationTable* luxTable_ = nullptr;
  std::uint8_t flashCountdown_ = 0;
};
