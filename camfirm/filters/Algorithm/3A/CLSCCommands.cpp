// The commands of the lens-shading filter: what the senders call, and what runs in its task.

#include <algorithm>
#include <utility>

#include "camfirm/drivers/Algorithm/3A/CLensShading.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/FilterCommandTable.h"
#include "camfirm/filters/Algorithm/3A/LSCProperties.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CLSC";

struct AlsEnable {
  bool on;
  eCIspALSMethod method;
};
struct CctTable {
  std::uint8_t count;
  std::uint32_t ccts[CAdaptiveLS::kReferences];
};
struct Polynomial {
  std::uint8_t index;
  std::uint8_t count;
  std::uint32_t cct;
  std::int64_t coefficients[CAdaptiveLS::kCoefficients];
};
struct WordPair {
  std::uint32_t first;
  std::uint32_t second;
};
struct ModulationTables {
  const sLSCModulationTable* table;
  const sLSCLuxModulationTable* luxTable;
};
struct ReprocessBuffers {
  CBuffer* metaData;
  CBuffer* hostMetaData;
  CBuffer* record;
};

namespace Command {

using FullImageSet = ValueCmd<6, const sCIspCmdVorteChLSCConfigure*>;
using CroppedImageSet = ValueCmd<7, sLSParamsCropped>;
using EnableSet = ValueCmd<8, bool>;
using EnableGet = ValueCmd<9, bool>;
using ModeSet = ValueCmd<10, eLSMode>;
using ModeGet = ValueCmd<11, eLSMode>;
using ALSEnableSet = ValueCmd<12, AlsEnable>;
using ALSEnableGet = ValueCmd<13, AlsEnable>;
using CCTTableSet = ValueCmd<14, CctTable>;
using OperationModeSet = ValueCmd<15, eALSCOpMode>;
using PolynomialSet = ValueCmd<16, Polynomial>;
using ManualCCTSet = ValueCmd<17, WordPair>;
using CCTFilterSet = ValueCmd<18, eALSCCCTFilter>;
using CCTThresholdSet = ValueCmd<19, std::uint32_t>;
using CCTConvSpeedSet = ValueCmd<20, WordPair>;
using PolynomialGet = ValueCmd<21, Polynomial>;
using TestPatternSet = ValueCmd<22, eALSTestPattern>;
using CCTLimitSet = ValueCmd<23, WordPair>;
using ALSSuspendUpdates = ValueCmd<24, bool>;
using ModulationTableSet = ValueCmd<25, ModulationTables>;
using RawReprocessConfigure = ValueCmd<26, ReprocessBuffers>;
using ModulationEnable = ValueCmd<27, bool>;
using TaskPrioritySet = ValueCmd<28, std::int32_t>;
using ModulationSuspendSet = ValueCmd<29, bool>;
using SplittingEnableSet = ValueCmd<30, bool>;
using NormSelectSet = ValueCmd<31, eLSNormSelect>;
using FastmodeEnable = ValueCmd<32, bool>;
using FlashEnable = ValueCmd<33, bool>;

}  // namespace Command

std::uint32_t Packed(const std::uint32_t (&pair)[2]) { return pair[0] << 16 | (pair[1] & 0xffff); }

void Unpack(std::uint32_t word, std::uint32_t (&pair)[2]) {
  pair[0] = word >> 16;
  pair[1] = word & 0xffff;
}

}  // namespace

struct CLSC::Handlers {
  static void CmdReset(CLSC&, AlgorithmCmd::Reset) {}
  static void CmdUpdateSuspend(CLSC& f, AlgorithmCmd::UpdateSuspend) { f.bUpdateSuspended = true; }
  static void CmdUpdateResume(CLSC& f, AlgorithmCmd::UpdateResume) { f.bUpdateSuspended = false; }

  static void CmdPropertyWrite(CLSC& f, AlgorithmCmd::PropertyWrite c) {
    switch (c.id) {
      case LSC_PROPERTY_MANUAL_STRENGTH:
        f.modulation_.manualStrength = c.value;
        f.modulation_.manual = c.value <= ShadingModulation::kFullStrength;
        break;
      case LSC_PROPERTY_BRIGHTNESS:
        Unpack(c.value, f.modulation_.reportedBrightness);
        break;
      case LSC_PROPERTY_WEIGHTS:
        Unpack(c.value, f.modulation_.reportedWeight);
        break;
      case LSC_PROPERTY_DEBUG_FLAGS:
        f.debugFlags_ = c.value;
        break;
      case LSC_PROPERTY_PER_NODE_NORMALIZATION:
        return CmdLSCSplittingEnableSet(f, {c.value != 0});
      case LSC_PROPERTY_NORM_SELECT:
        return CmdLSNormSelectSet(f, {static_cast<eLSNormSelect>(c.value)});
      default:
        return;
    }
  }

  static void CmdPropertyRead(CLSC& f, AlgorithmCmd::PropertyRead& c) {
    if (c.id == LSC_PROPERTY_MANUAL_STRENGTH) c.value = f.modulation_.manualStrength;
    if (c.id == LSC_PROPERTY_BRIGHTNESS) c.value = Packed(f.modulation_.reportedBrightness);
    if (c.id == LSC_PROPERTY_WEIGHTS) c.value = Packed(f.modulation_.reportedWeight);
    if (c.id == LSC_PROPERTY_DEBUG_FLAGS) c.value = f.debugFlags_;
    if (c.id == LSC_PROPERTY_PER_NODE_NORMALIZATION) c.value = f.perNodeRequested_;
    if (c.id == LSC_PROPERTY_NORM_SELECT) c.value = f.normSelectRequested_;
  }

  static void CmdLSParamsFullImageSet(CLSC& f, Command::FullImageSet c) {
    const sCIspCmdVorteChLSCConfigure* calibration = f.lensShading_->CalibrationKeep(c.value);
    if (!calibration) {
      if (f.LogsErrors()) FFW_ERROR("Unusable lens shading calibration\n");
      return;
    }
    f.calibration_ = calibration;
    f.forceRegeneration_ = true;
    f.lensShading_->SetLSParamFullImage(calibration, f.Normalises());
    const sLSCalibrationChannel& grid = calibration->channels[1];
    f.adaptiveLS_->SetParamsFullImage(calibration->width, calibration->height);
    f.adaptiveLS_->SetCameraChannel(calibration->channelWord & 0xffff, calibration->width, calibration->height,
                                    grid.stepX, grid.stepY, grid.columns, grid.rows);
  }

  static void CmdLSParamsCroppedImageSet(CLSC& f, const Command::CroppedImageSet& c) {
    f.hasCrop_ = true;
    f.crop_ = c.value;
    f.GenerateLS4CroppedImage();
  }

  static void CmdLensShadingEnableSet(CLSC& f, Command::EnableSet c) { f.enabled_ = c.value; }
  static void CmdLensShadingEnableGet(CLSC& f, Command::EnableGet& c) { c.value = f.enabled_; }

  static void CmdLensShadingModeSet(CLSC& f, Command::ModeSet c) {
    if (std::exchange(f.mode_, c.value) == c.value || !f.calibration_) return;
    f.lensShading_->SetLSParamFullImage(f.calibration_, f.Normalises());
    if (f.hasCrop_) f.GenerateLS4CroppedImage();
  }
  static void CmdLensShadingModeGet(CLSC& f, Command::ModeGet& c) { c.value = f.mode_; }

  static void CmdALSEnableSet(CLSC& f, Command::ALSEnableSet c) {
    f.adaptiveLS_->SetEnable(c.value.on, c.value.method);
  }
  static void CmdALSEnableGet(CLSC& f, Command::ALSEnableGet& c) {
    f.adaptiveLS_->GetEnable(&c.value.on, &c.value.method);
  }
  static void CmdALSCCTTableSet(CLSC& f, Command::CCTTableSet c) {
    f.adaptiveLS_->SetCCTTableForALS(c.value.count, c.value.ccts);
  }
  static void CmdALSCOperationModeSet(CLSC& f, Command::OperationModeSet c) {
    f.adaptiveLS_->SetALSCOperationMode(c.value);
  }
  static void CmdALSPolynomialTableSet(CLSC& f, const Command::PolynomialSet& c) {
    f.adaptiveLS_->SetALSPolynomialTable(c.value.index, c.value.count, c.value.cct, c.value.coefficients);
  }
  static void CmdALSPolynomialTableGet(CLSC& f, Command::PolynomialGet& c) {
    f.adaptiveLS_->GetALSPolynomialTable(c.value.index, &c.value.count, &c.value.cct, c.value.coefficients);
  }
  static void CmdALSManualCCTSet(CLSC& f, Command::ManualCCTSet c) {
    f.adaptiveLS_->SetALSManualCCT(c.value.first, c.value.second);
  }
  static void CmdALSCCTFilterSet(CLSC& f, Command::CCTFilterSet c) { f.adaptiveLS_->SetCCTFilter(c.value); }
  static void CmdALSCCTThresholdSet(CLSC& f, Command::CCTThresholdSet c) { f.adaptiveLS_->SetCCTDeltaThres(c.value); }
  static void CmdALSCCTConvSpeedSet(CLSC& f, Command::CCTConvSpeedSet c) {
    f.adaptiveLS_->SetCCTConvSpeed(c.value.first, c.value.second);
  }
  static void CmdALSTestPatternSet(CLSC& f, Command::TestPatternSet c) {
    if (c.value <= ALS_TEST_PATTERN_HALF) f.adaptiveLS_->EnableHalfALSC(c.value == ALS_TEST_PATTERN_HALF);
  }
  static void CmdALSCCTLimitSet(CLSC& f, Command::CCTLimitSet c) {
    f.adaptiveLS_->SetCCTLimits(c.value.first, c.value.second);
  }
  static void CmdALSSuspendUpdates(CLSC& f, Command::ALSSuspendUpdates c) { f.adaptiveLS_->SuspendALSUpdates(c.value); }
  static void CmdALSFastmodeEnable(CLSC& f, Command::FastmodeEnable c) { f.adaptiveLS_->ALSFastmodeEnable(c.value); }

  static void CmdLensShadingModulationTableSet(CLSC& f, Command::ModulationTableSet c) {
    f.modulation_.TablesSet(c.value.table, c.value.luxTable);
  }
  static void CmdLSCModulationEnable(CLSC& f, Command::ModulationEnable c) { f.modulation_.enabled = c.value; }
  static void CmdLSCModulationSuspendSet(CLSC& f, Command::ModulationSuspendSet c) {
    f.modulation_.suspended = c.value;
  }

  static void CmdLSCRawReprocessConfigure(CLSC& f, Command::RawReprocessConfigure c) {
    f.ConfigLSC(c.value.metaData, c.value.hostMetaData, c.value.record);
  }
  static void CmdLSCTaskPrioritySet(CLSC&, Command::TaskPrioritySet c) { KS_defpriority(0, c.value); }
  static void CmdLSCSplittingEnableSet(CLSC& f, Command::SplittingEnableSet c) {
    f.perNodeRequested_ = c.value;
    f.normalizationPending_ = true;
  }
  static void CmdLSNormSelectSet(CLSC& f, Command::NormSelectSet c) {
    f.normSelectRequested_ = c.value;
    f.normalizationPending_ = true;
  }
  static void CmdFlashLSCEnable(CLSC& f, Command::FlashEnable c) { f.lensShading_->FlashLSCEnable(c.value); }
};

int CLSC::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  using H = Handlers;
  static constexpr sFilterCommandRow kCommands[] = {
      Serve<H::CmdReset>(),
      Serve<H::CmdUpdateSuspend>(),
      Serve<H::CmdUpdateResume>(),
      Serve<H::CmdPropertyWrite>(),
      Serve<H::CmdPropertyRead>(),
      Serve<H::CmdLSParamsFullImageSet>(),
      Serve<H::CmdLSParamsCroppedImageSet>(),
      Serve<H::CmdLensShadingEnableSet>(),
      Serve<H::CmdLensShadingEnableGet>(),
      Serve<H::CmdLensShadingModeSet>(),
      Serve<H::CmdLensShadingModeGet>(),
      Serve<H::CmdALSEnableSet>(),
      Serve<H::CmdALSEnableGet>(),
      Serve<H::CmdALSCCTTableSet>(),
      Serve<H::CmdALSCOperationModeSet>(),
      Serve<H::CmdALSPolynomialTableSet>(),
      Serve<H::CmdALSPolynomialTableGet>(),
      Serve<H::CmdALSManualCCTSet>(),
      Serve<H::CmdALSCCTFilterSet>(),
      Serve<H::CmdALSCCTThresholdSet>(),
      Serve<H::CmdALSCCTConvSpeedSet>(),
      Serve<H::CmdALSTestPatternSet>(),
      Serve<H::CmdALSCCTLimitSet>(),
      Serve<H::CmdALSSuspendUpdates>(),
      Serve<H::CmdALSFastmodeEnable>(),
      Serve<H::CmdLensShadingModulationTableSet>(),
      Serve<H::CmdLSCModulationEnable>(),
      Serve<H::CmdLSCModulationSuspendSet>(),
      Serve<H::CmdLSCRawReprocessConfigure>(),
      Serve<H::CmdLSCTaskPrioritySet>(),
      Serve<H::CmdLSCSplittingEnableSet>(),
      Serve<H::CmdLSNormSelectSet>(),
      Serve<H::CmdFlashLSCEnable>(),
  };
  return FilterCommandDispatch(kCommands, deferredCommands_, code, length, replyCapacity, data);
}

int CLSC::LSParamsFullImageSet(const sCIspCmdVorteChLSCConfigure* calibration) {
  return CFilterCmd::Send(*this, Command::FullImageSet{calibration});
}

int CLSC::LSParamsCroppedImageSet(const sLSParamsCropped* crop, bool now) {
  return CFilterCmd::Send(*this, Command::CroppedImageSet{*crop}, now);
}

int CLSC::LensShadingEnableSet(bool on, bool now) { return CFilterCmd::Send(*this, Command::EnableSet{on}, now); }

int CLSC::LensShadingModeSet(eLSMode mode, bool now) { return CFilterCmd::Send(*this, Command::ModeSet{mode}, now); }

int CLSC::FlashLSCEnable(bool on, bool now) { return CFilterCmd::Send(*this, Command::FlashEnable{on}, now); }

int CLSC::ConfigRawReprocessLSC(CBuffer* metaData, CBuffer* hostMetaData, CBuffer* record, bool now) {
  return CFilterCmd::Send(*this, Command::RawReprocessConfigure{{metaData, hostMetaData, record}}, now);
}

int CLSC::LensShadingModulationTableSet(const sLSCModulationTable* table, const sLSCLuxModulationTable* luxTable,
                                        bool now) {
  return CFilterCmd::Send(*this, Command::ModulationTableSet{{table, luxTable}}, now);
}

int CLSC::LSCModulationEnableSet(bool on, bool now) {
  return CFilterCmd::Send(*this, Command::ModulationEnable{on}, now);
}

int CLSC::LSCModulationSuspendSet(bool suspend, bool now) {
  CFilterCmd::Post(*this, &modulationSuspendCmd_, Command::ModulationSuspendSet{suspend}, now);
  return 0;
}

int CLSC::ALSEnableSet(bool on, eCIspALSMethod method, bool now) {
  return CFilterCmd::Send(*this, Command::ALSEnableSet{{on, method}}, now);
}

int CLSC::ALSCOperationModeSet(eALSCOpMode mode, bool now) {
  return CFilterCmd::Send(*this, Command::OperationModeSet{mode}, now);
}

int CLSC::ALSCCTFilterSet(eALSCCCTFilter filter, bool now) {
  return CFilterCmd::Send(*this, Command::CCTFilterSet{filter}, now);
}

int CLSC::ALSCCTThresholdSet(std::uint32_t threshold, bool now) {
  return CFilterCmd::Send(*this, Command::CCTThresholdSet{threshold}, now);
}

int CLSC::ALSCCTConvSpeedSet(std::uint32_t speed, std::uint32_t scale, bool now) {
  return CFilterCmd::Send(*this, Command::CCTConvSpeedSet{{speed, scale}}, now);
}

int CLSC::ALSCCTTableSet(std::uint8_t count, const std::uint32_t* ccts, bool now) {
  CctTable table = {std::min<std::uint8_t>(count, CAdaptiveLS::kReferences), {}};
  std::copy_n(ccts, table.count, table.ccts);
  return CFilterCmd::Send(*this, Command::CCTTableSet{table}, now);
}

int CLSC::ALSCCTLimitSet(std::uint32_t low, std::uint32_t high, bool now) {
  return CFilterCmd::Send(*this, Command::CCTLimitSet{{low, high}}, now);
}

int CLSC::ALSManualCCTSet(std::uint32_t valid, std::uint32_t cct, bool now) {
  return CFilterCmd::Send(*this, Command::ManualCCTSet{{valid, cct}}, now);
}

int CLSC::ALSPolynomialTableSet(std::uint8_t index, std::uint8_t count, std::uint32_t cct,
                                const std::int64_t* coefficients, bool now) {
  Polynomial polynomial = {index, std::min<std::uint8_t>(count, CAdaptiveLS::kCoefficients), cct, {}};
  std::copy_n(coefficients, polynomial.count, polynomial.coefficients);
  return CFilterCmd::Send(*this, Command::PolynomialSet{polynomial}, now);
}

int CLSC::ALSPolynomialTableGet(std::uint8_t index, std::uint8_t* count, std::uint32_t* cct,
                                std::int64_t* coefficients) {
  Command::PolynomialGet command = {{index, 0, 0, {}}};
  if (const int result = CFilterCmd::Ask(*this, &command)) return result;
  *count = command.value.count;
  *cct = command.value.cct;
  std::copy_n(command.value.coefficients, command.value.count, coefficients);
  return 0;
}

int CLSC::ALSTestPatternSet(eALSTestPattern pattern, bool now) {
  return CFilterCmd::Send(*this, Command::TestPatternSet{pattern}, now);
}

int CLSC::ALSFastmodeEnable(bool on, bool now) { return CFilterCmd::Send(*this, Command::FastmodeEnable{on}, now); }

int CLSC::ALSSuspend(bool now) {
  CFilterCmd::Post(*this, &alsSuspendCmd_, Command::ALSSuspendUpdates{true}, now);
  return 0;
}

int CLSC::ALSResume(bool now) {
  CFilterCmd::Post(*this, &alsSuspendCmd_, Command::ALSSuspendUpdates{false}, now);
  return 0;
}
