#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/filters/IC/Tof/CTofSequenceStore.h"

class CStrobeDriver;

// The codes of the sensor's SpecialFn that capture uses.
enum eTofSensorFunction : std::uint64_t {
  kTofFnVbdMonitor = 2,
  kTofFnDnlRecord = 5,
  kTofFnDnlSelect = 6,
  kTofFnDnlActive = 7,
  kTofFnDnlEnabled = 10,
  kTofFnRevision = 11,
};

// Runs sequences of frames on a time-of-flight sensor.
//
// The sensor has four banks of settings, and a short queue of the banks that it runs next (the TBC). While one frame is
// captured, the sequencer programs the bank of the frame after it. It keeps a copy of each bank as it was last
// programmed and as it is running, since the host gets the latter with each frame. Operations return 0, or non-zero
// if they refuse or the sensor fails.
class CTofSequencer {
 public:
  using Node = CTofSequenceStore::Node;
  static constexpr std::uint32_t kKeep = 0xffffffff;  // For a built-in sequence's optional values.

  // What capture has to do after a frame.
  struct FrameResult {
    int result = 0;
    bool processed = false;          // The frame was not the sequence's first.
    std::uint32_t id = 0;            // Of the frame that has ended.
    std::uint64_t repetitionNs = 0;  // If not 0, NextFrameProgram is due that long after the frame's end.
  };

  CTofSequencer(const CObject& owner, CTOFSensor& sensor, CStrobeDriver* laser, std::uint16_t layoutVersion);

  // Frames and sequences.
  int Preload(const sCIspTofBankCommandParams& params, const sCIspTofFrameConfig& config, bool derate);
  int CreateSequence(const sCIspTofFrameSequences& sequences);  // The caller configures a sensor that streams.
  bool IsActive() const { return next_.node != nullptr; }
  void Deactivate() { next_ = {}; }

  // Execution. These need an active sequence.
  int ConfigureHW(bool* paused);  // A sensor that streams is left paused if anything was written.
  // `image` is the frame's buffer, and the metadata goes to `metadataOffset` in it.
  FrameResult OnFrameDone(std::span<std::uint8_t> image, std::uint32_t metadataOffset, bool reports, float spadVolts);
  int NextFrameProgram() { return TofFrameSeqSetFrame(*next_.node); }
  bool IsAtQueueStart() const { return tbcCountdown_ == tbcLength_; }
  std::uint64_t FrameSyncDelayNs(std::uint32_t framesPerSecond) const;
  void TofFrameSeqUpdateFramesDuration(const sCIspTofAgileClockingParams& clocking);
  void MetadataSyncLost() { inSync_ = false; }

  // Writes a self-test frame's metadata, if the buffer has room.
  void DnlMetadataWrite(std::span<std::uint8_t> image, std::uint32_t metadataOffset, std::uint8_t index,
                        float spadVolts);

  // Sequences of the firmware's own: TofBuiltinSequences.cpp. They add their frames, and return the sequences to
  // create; nothing for an unknown identifier.
  struct Compliance {
    sCIspTofFrameSequences sequences;
    std::uint32_t firstPeriodMs;
    std::uint32_t periodMs;
    std::uint32_t oneShotId;
  };
  Compliance ComplianceFramesAdd(std::uint32_t mode);
  std::optional<sCIspTofFrameSequences> BuiltinFramesAdd(std::uint32_t id, std::uint32_t intensity,
                                                         std::uint32_t paramA, std::uint32_t paramB,
                                                         std::uint32_t bank);

  CTofSequenceStore store;
  bool usesFrameIntensity = false;  // Otherwise the laser's driver has one intensity for each bank.

 private:
  struct Bank {
    sCIspTofFrameConfig base = {};  // What offset frames change.
    sCIspTofFrameConfig programmed = {};
    sCIspTofFrameConfig running = {};
    sCIspTofFrameSeqFrame preload = {};
    bool preloaded = false;
    std::optional<std::uint32_t> defaultId;  // The frame of the first sequence with which the bank starts.
    tof::Periods periods;
    sCIspTofBankXyShiftParams shift = {};
    std::uint16_t changes = 0;
  };

  bool IsES1() const { return layoutVersion_ == 0; }
  Node* DefaultFrame(const Bank& bank) const;
  int TofFrameSeqSetFrame(Node& node);
  int FrameSend(const sCIspTofFrameSeqFrame& frame, bool* changed);
  int OffsetFrameSend(const sCIspTofFrameSeqOffsetFrame& frame, bool* changed);
  void TofFrameSeqUpdateFWBankConfig(Node& node);
  void SpotsShift(std::uint32_t bank, sCIspTofBankXyShiftParams shift);
  int TofFrameSeqSetHwTbcConfig(std::uint32_t skip);
  void TbcAdvance();
  void TbcRestart();
  void IntensityApply(std::uint8_t bank);
  void MetadataWrite(std::span<std::uint8_t> image, std::uint32_t offset, std::uint16_t intensity, float spadVolts);
  void TofUpdateFrameDuration(sCIspTofFrameSeqFrame& frame, const sCIspTofAgileClockingParams& clocking);
  void TofUpdateOffsetFrameDuration(sCIspTofFrameSeqOffsetFrame& frame, const sCIspTofAgileClockingParams& clocking);

  const sCIspTofFrameConfig& CurrentConfig(std::uint32_t bank) const;
  std::uint32_t FourFramesAdd(std::uint32_t firstId);
  std::uint32_t ScanAdd(std::uint32_t family, std::uint32_t firstId, std::uint32_t bank);

  const CObject& owner_;
  CTOFSensor& sensor_;
  CStrobeDriver* const laser_;
  const std::uint16_t layoutVersion_;

  Bank banks_[kTofBanks];
  CTofSequenceStore::Position next_;
  std::uint32_t capturedId_ = 0;
  std::uint8_t capturedBank_ = 0;
  std::uint32_t tbcLength_ = 0;
  std::uint32_t tbcCountdown_ = 0;
  bool restart_ = true;  // No frame of the current sequences has ended yet.
  bool inSync_ = true;
  bool offsetDefaultPending_ = false;
  std::optional<std::uint16_t> pendingIntensity_;
  bool usesSecondIds_ = false;

  // Scratch, too large for the stack.
  sCIspTofFrameConfig work_[kTofBanks] = {};
  sCIspTofFrameConfig pattern_ = {};
  sCIspTofBankConfig image_ = {};
  sCIspTofFrameConfigES1 imageES1_ = {};
};
