#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

namespace {

constexpr std::uint64_t kStackBytes = 8192;
constexpr std::uint64_t kChannelCount[] = {1, 3, 1, 2, 5};  // by use case

}  // namespace

CAWBVorte::CAWBVorte(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase)
    : CAWBBase(name, parent, priority, kChannelCount[useCase]) {
  Spawn(kStackBytes, 0, nullptr, true);
}

// UNBUILT: the operations below send no command yet, and the filter serves none.

int CAWBVorte::SensorCalBiasSet(std::uint64_t, const Calibration&, bool) { return 0; }

int CAWBVorte::SensorCalBiasChannelSet(std::uint64_t, const Calibration&, bool) { return 0; }

int CAWBVorte::SensorCalIdealChannelSet(std::uint64_t, const Calibration&, bool) { return 0; }

int CAWBVorte::MultiSensorColorCalAbsSet(std::uint64_t, const Calibration&, bool) { return 0; }

int CAWBVorte::SensorClockFreqSet(std::uint64_t, std::uint32_t, bool) { return 0; }

int CAWBVorte::CCMDesatThresholdSet(std::uint64_t, const std::uint16_t (&)[3], bool) { return 0; }

int CAWBVorte::PFMixThresholdSet(std::uint64_t, const std::uint16_t (&)[2], bool) { return 0; }

int CAWBVorte::FDAWBEnableSet(std::uint64_t, bool, bool) { return 0; }

int CAWBVorte::SpatialCCMEnableSet(std::uint64_t, bool, bool) { return 0; }

int CAWBVorte::FlickerAWBEnableSet(std::uint64_t, bool, bool) { return 0; }

int CAWBVorte::UnlockWPEnableSet(std::uint64_t, bool, bool) { return 0; }

int CAWBVorte::LowLightWPBlendingSet(std::uint64_t, std::uint32_t, const std::uint32_t*, const std::uint32_t*, bool) {
  return 0;
}

int CAWBVorte::CCMStrengthTuningTableSet(std::uint64_t, std::uint32_t, const std::uint32_t*, const std::uint32_t*,
                                         bool) {
  return 0;
}

int CAWBVorte::CCMDesatForSkinEnableSet(std::uint64_t, bool, std::uint16_t, bool) { return 0; }

bool CAWBVorte::SetStatsSlaveCameraAWBSetting(sMetaData*, const sAWBMetaData*) {
  return false;  // UNBUILT: the matched white balance of a slave camera
}

int CAWBVorte::CSCConfigUpdate(std::uint64_t, const sFEStatCSCConfig*, bool) { return 0; }
int CAWBVorte::ColorHistConfigUpdate(std::uint64_t, const sFEStatColorHistConfig*, bool) { return 0; }
int CAWBVorte::SetFileVersionUpdate(std::uint64_t, std::uint32_t, std::uint32_t, bool) { return 0; }
