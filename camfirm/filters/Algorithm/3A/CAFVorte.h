#pragma once

#include "camfirm/bases/CAFBase.h"

struct sCIspCmdVorteChAFMatrixModeConfigGet;
struct sCIspCmdVorteChAFMatrixModeConfigSet;
struct sCIspCmdVorteChAFMatrixModeDebugGet;

struct sFocusPeakTrackingSpeedTable {
  std::uint32_t step[11][2] = {};  // by speed: while probing, while climbing
};

// Auto-focus. UNBUILT: the filter releases its inputs and produces nothing.
//
// Matrix-mode operations read and write the host's record.
class CAFVorte : public CAFBase {
 public:
  CAFVorte(const char* name, CObject* parent, int priority, std::uint64_t firstChannel, std::uint64_t channels);

  virtual int PeakTrackingEnable(std::uint64_t channel, bool on, bool now);
  virtual int PeakTrackingStart(std::uint64_t channel, std::uint32_t direction, std::uint32_t speed, bool now);
  virtual int FocusModeSet(std::uint64_t channel, std::uint16_t mode, bool now);
  virtual int FocusModeGet(std::uint64_t channel, std::uint16_t* mode, bool now);
  virtual int MatrixModeConfigSet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeConfigSet* record, bool now);
  virtual int MatrixModeConfigGet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeConfigGet* record, bool now);
  virtual int MatrixModeDebugGet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeDebugGet* record, bool now);
  virtual int FocusPosOverride(std::uint64_t channel, std::uint16_t position, bool now);
  virtual int FocusPeakTrackingSpeedTableSet(std::uint64_t channel, const sFocusPeakTrackingSpeedTable* table);
};
