#pragma once

#include "camfirm/bases/CAFilterBase.h"
#include "camfirm/bases/ToneCurveRecords.h"

// The global tone curve and the HDR exposure ratio. UNBUILT: the filter releases its inputs and produces nothing.
class CToneCurve : public CAFilterBase {
 public:
  static constexpr std::uint32_t kLuxAdaptationTables = 5;
  enum eInput : std::uint32_t { INPUT_HISTOGRAM, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_CURVE, OUTPUT_HDR, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  CToneCurve(const char* name, CObject* parent, int priority);

  virtual int LuxAdaptationTableSet(std::uint32_t index, const sToneCurveLuxAdapationTable* table,
                                    const sToneCurveLuxAdapationTableBias* bias);
};
