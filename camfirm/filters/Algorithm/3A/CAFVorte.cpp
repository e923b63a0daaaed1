#include "camfirm/filters/Algorithm/3A/CAFVorte.h"

namespace {

constexpr std::uint64_t kStackBytes = 8192;

}  // namespace

CAFVorte::CAFVorte(const char* name, CObject* parent, int priority, std::uint64_t, std::uint64_t channels)
    : CAFBase(name, parent, priority, channels) {
  Spawn(kStackBytes, 0, nullptr, true);
}

// UNBUILT: the operations below send no command yet, and the filter serves none.

int CAFVorte::PeakTrackingEnable(std::uint64_t, bool, bool) { return 0; }

int CAFVorte::PeakTrackingStart(std::uint64_t, std::uint32_t, std::uint32_t, bool) { return 0; }

int CAFVorte::FocusModeSet(std::uint64_t, std::uint16_t, bool) { return 0; }

int CAFVorte::FocusModeGet(std::uint64_t, std::uint16_t*, bool) { return 0; }

int CAFVorte::MatrixModeConfigSet(std::uint64_t, sCIspCmdVorteChAFMatrixModeConfigSet*, bool) { return 0; }

int CAFVorte::MatrixModeConfigGet(std::uint64_t, sCIspCmdVorteChAFMatrixModeConfigGet*, bool) { return 0; }

int CAFVorte::MatrixModeDebugGet(std::uint64_t, sCIspCmdVorteChAFMatrixModeDebugGet*, bool) { return 0; }

int CAFVorte::FocusPosOverride(std::uint64_t, std::uint16_t, bool) { return 0; }

int CAFVorte::FocusPeakTrackingSpeedTableSet(std::uint64_t, const sFocusPeakTrackingSpeedTable*) { return 0; }
