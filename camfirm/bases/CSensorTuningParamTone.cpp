// The default tuning of lens shading and of the tone curve.

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/bases/ToneCurveRecords.h"

// In the dark the corners are lifted less, since their noise would be lifted with them.
const sLSCModulationTable* CSensorTuningParam::LSCModulationTable() {
  static constexpr sLSCModulationTable kTable = {3, 128, {110, 40, 10}, {256, 160, 96}};
  return &kTable;
}

const sLSCLuxModulationTable* CSensorTuningParam::LSCLuxModulationTable() {
  static constexpr sLSCLuxModulationTable kTable = {3, {1, 10, 50}, {0.6f, 0.8f, 1}};
  return &kTable;
}

// One table for each eToneCurveParam. The light levels are base-2 logarithms of lux in 4.4.
const sToneCurveLuxAdapationTable* CSensorTuningParam::ToneCurveLuxAdapationTable() {
  static constexpr sToneCurveLuxAdapationTable kTables[kToneCurveParams] = {
      {3, {0, 160, 256}, {6, 12, 12}}, {3, {0, 160, 256}, {80, 112, 128}}, {2, {0, 256}, {256, 256}},
      {2, {0, 256}, {260, 260}},       {3, {0, 160, 256}, {128, 112, 96}},
  };
  return kTables;
}

const sToneCurveLuxAdapationTableBias* CSensorTuningParam::ToneCurveLuxAdaptationTableBias() {
  static constexpr sToneCurveLuxAdapationTableBias kNoBiases[kToneCurveParams] = {};
  return kNoBiases;
}
