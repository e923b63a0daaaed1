#pragma once

#include "camfirm/bases/CAFilterBase.h"

struct sLATable {
  std::uint16_t words[17] = {};
};
static_assert(sizeof(sLATable) == 34);

struct sLATableBias {
  std::uint16_t words[4] = {};
};

class CToneCurve : public CAFilterBase {
 public:
  static constexpr std::uint32_t kLuxAdaptationTables = 5;
  using CAFilterBase::CAFilterBase;

  virtual int LuxAdaptationTableSet(std::uint32_t index, const sLATable* table, const sLATableBias* bias);
};
