// What the slaves of a camera group add to the master's host metadata.

#include <cstring>

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

using namespace algoctl;

namespace {

using InputSection = sCIspMetaDataSharedInput;
using ExposureSection = sCIspMetaDataSharedAE;

void InputCopy(const InputSection& input, sHostSlaveCamera& record) {
  record.rangeGain = input.rangeGain;
  record.lensState = input.lensState[1];
  std::copy_n(input.lensState + 2, 2, record.lensStateRest);
  record.pairWord = input.pairWord;
  // The order changes on the way: entries {10, 11, 12, 13, 14, 15} become {14, 11, 12, 13}, with
  // 15 in a field of its own. Entry 0 is not passed on.
  const std::uint32_t* sensor = input.sensorCharacterization;
  std::ranges::copy(std::array{sensor[4], sensor[1], sensor[2], sensor[3]}, record.sensorCharacterization);
  record.lastSensorCharacterization = sensor[5];
  record.oisStatus = input.oisStatusA;
  record.oisMode = input.oisMode;
  std::ranges::copy(input.oisMeanPosition, record.oisMeanPosition);
  record.rawWidth = input.rawWidth;
  record.rawHeight = input.rawHeight;
  record.flashValue = input.flashValue;
  record.distortionWord = input.distortionWord;
  record.pairState = input.pairState;
  record.sifrFrameType = input.sifrFrameType;
}

void ExposureCopy(const ExposureSection& ae, sHostSlaveCamera& record) {
  record.exposureTime = ae.exposureTime;
  record.analogGain = ae.analogGain;
  record.sensorDigitalGain = ae.sensorDigitalGain;
  // Both gains of the record come from the one wide gain of the section.
  record.ispGain = record.ispGainWide = ae.ispGainWide;
  record.bktEV = ae.bktEV;
  record.exposureBias = ae.exposureBias;
  record.curSceneBrightnessEstimate = ae.curSceneBrightnessEstimate;
  record.gainAtCap = ae.gainAtCap;
  record.luxMean = ae.luxMean;
}

// The history and the estimator are taken by byte offset into the section, and the record's fields
// set the lengths. A change to the layout of either struct must keep the offsets and sizes in
// step, since the compiler does not check them here.
void FocusCopy(const sCIspMetaDataSharedAF& af, sHostSlaveCamera& record) {
  constexpr std::size_t kHistoryOffset = 440, kEstimatorOffset = 3360;
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&af);
  record.motionClass = af.motionClass;
  record.lensPosition = af.lensPosition;
  record.logicalPosition = af.logicalPosition;
  record.activityCode = af.activityCode;
  record.previousActivityCode = af.previousActivityCode;
  std::memcpy(record.focusHistory, bytes + kHistoryOffset, sizeof record.focusHistory);
  std::memcpy(record.focusEstimator, bytes + kEstimatorOffset, sizeof record.focusEstimator);
}

// What the slave's metadata lacks stays zero.
void RecordFill(const Frame& slave, sHostSlaveCamera& record) {
  const HostMetaData& host = slave.host;
  const sAlgoControlChDescr& ch = slave.ch;
  const eBackEndOutput output = slave.IsStill() ? kOutStill : kOutVideo;
  // Clearing comes before all the copies, because each of them is skipped when its section is
  // absent and would otherwise leave old contents of the slot in place.
  record = {};
  record.version = 1;
  record.channel = ch.channel;
  record.outputWidth = ch.out.besOutWidth[output];
  record.outputHeight = ch.out.besOutHeight[output];
  record.fullyProcessed = ch.pair.slaveCamProcModeRequest == kProcFull;
  if (const auto* input = host.Get<InputSection>()) InputCopy(*input, record);
  if (const auto* ae = host.Get<ExposureSection>()) ExposureCopy(*ae, record);
  if (const auto* af = host.Get<sCIspMetaDataSharedAF>()) FocusCopy(*af, record);

  // Copies a section as raw bytes, with the size of the destination field as the length. A null
  // from Bytes leaves that field zero.
  const auto copyWhole = [&](eCISPMetaDataField section, auto& to) {
    if (const std::uint8_t* bytes = host.Bytes(section, sizeof to)) std::memcpy(&to, bytes, sizeof to);
  };
  copyWhole(kHostMetaOisStatistics, record.oisStatistics);
  copyWhole(kHostMetaApsStatistics, record.apsStatistics);
  copyWhole(kHostMetaMotionStatistics, record.motionStatistics);
  copyWhole(kHostMetaSifr, record.sifr);
}

// The state of the control loops is known to the camera whose statistics drive them.
void LoopStateCopy(const HostMetaData& from, const HostMetaData& to) {
  // A pair of values is copied only if both cameras have the section; otherwise the master keeps
  // its own. The input and exposure sections are checked separately, so one can be copied without
  // the other.
  const auto* slaveInput = from.Get<InputSection>();
  if (auto* input = slaveInput ? to.Get<InputSection>() : nullptr) {
    input->flashValue = slaveInput->flashValue;
    input->flashActive = slaveInput->flashActive;
  }
  const auto* slaveExposure = from.Get<ExposureSection>();
  if (auto* exposure = slaveExposure ? to.Get<ExposureSection>() : nullptr) {
    exposure->isStable = slaveExposure->isStable;
    exposure->targetSceneBrightness = slaveExposure->targetSceneBrightness;
  }
}

}  // namespace

// Appends one record per call to the master's list, so a second call for the same slave adds a
// second record. The exchange of loop state and of the filter lock happens first and takes place
// even if the list is absent or full.
void CAlgoControl::FillSlaveMetaData(CBuffer* masterHostMeta, const Frame& slave) {
  const HostMetaData master = HostMetaDataOf(masterHostMeta);
  if (!master || !slave.host) return;
  // Must precede the record: isStable is read back from the master's exposure section below, and
  // so reflects the slave's loop state when that was copied here.
  if (group_.syncMasterChannel != group_.syncStatChannel) LoopStateCopy(slave.host, master);
  const auto* masterColour = master.Get<sCIspMetaDataSharedColorProc>();
  // This value goes the other way, from the master into the slave's own metadata.
  if (auto* colour = masterColour ? slave.host.Get<sCIspMetaDataSharedColorProc>() : nullptr)
    colour->temporalFilterLocked = masterColour->temporalFilterLocked;

  auto* slaves = master.Get<sCIspMetaDataSharedSlaveCameras>();
  if (!slaves) return;
  const std::uint32_t count = slaves->count;
  // A full list drops the slave without an error. With a count of 1 and room left, the record goes
  // to index 1 and the count becomes 2.
  if (count >= std::size(slaves->records)) return;
  RecordFill(slave, slaves->records[count]);
  // Set after RecordFill, which clears the whole record and would wipe it out.
  if (const auto* exposure = master.Get<ExposureSection>()) slaves->records[count].isStable = exposure->isStable;
  slaves->count = count + 1;
}
