#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/PDE/CPDEDrvTq11.h"
#include "camfirm/drivers/PDE/ProbingPatternDetection.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/filters/PDE/PDERecords.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/RoiRecords.h"

// The state of the depth filter. Every record holds references of its own on its buffers.
namespace pde {

inline constexpr std::uint32_t kNone = ~0u;
inline constexpr std::uint32_t kModeFactor = 1000;  // Two fields of the metadata carry a mode in their thousands.

// Slots of an input set.
enum : std::uint32_t { kImage, kMetaData, kHostMetaData, kExtraImage };

// The buffers of one input message.
struct InputSet {
  const sMetaData* Meta() const { return BufferRecord<sMetaData>(buffers[kMetaData]); }
  HostMetaData Host() const { return HostMetaDataOf(buffers[kHostMetaData]); }
  sCIspMetaDataSharedPDE* Section() const { return Host().Get<sCIspMetaDataSharedPDE>(); }
  std::uint64_t Channel() const { return pin / kPDEProcInputs; }

  std::uint64_t pin = 0;
  std::array<CBufferRef, 10> buffers;
  std::uint64_t contextLength = 0;
  std::array<std::uint8_t, ffwMsg::kContextMax> context = {};
};

struct OutputSet {
  CBuffer* operator[](ePDEProcPool pool) const { return buffers[pool]; }

  std::uint64_t channel = 0;
  std::uint64_t contextLength = 0;  // The input's context goes out again.
  std::array<std::uint8_t, ffwMsg::kContextMax> context = {};
  std::array<CBufferRef, CPDEPROC_POOL_META + 1> buffers;  // By pool.
  CBufferRef passThrough;                                  // The host's metadata.
};

struct OutputConfig {
  bool operator==(const OutputConfig&) const = default;

  bool enabled = false;
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  std::uint32_t flags = 0;
};

struct Road {
  InputSet input;
  InputSet adjacent;  // The partner camera's frame, which came first.
  OutputSet output;
  OutputConfig config;
};

// The sets of one channel that wait for the engine.
struct Ring {
  static constexpr std::uint32_t kEntries = 15;  // One always stays free.

  bool IsEmpty() const { return read == write; }

  InputSet entries[kEntries];
  std::uint32_t read = 0;
  std::uint32_t write = 0;
};

enum class Pass : std::uint32_t {
  Tolvin = 0,
  Rear = 1,
  Reprocess = 3,
  StereoRgb = 4,
  StereoIr = 5,
  RearGms = 7,
  RearSip0 = 8
};
enum class Sequence : std::uint32_t { SingleFrame, Projector };
enum class StereoState : std::uint32_t { Idle, IrPass, RgbPass };
enum class GmcPhase : std::uint32_t { Wanted, Succeeded, Failed, Scanning, ColourWanted, InFlight = 100 };

struct Properties {
  // Bits of `gmcFlags` and `colourFlags`.
  static constexpr std::uint32_t kGmcRepeat = 1, kGmcKeepCalibration = 2, kGmcNoColourRun = 4;
  static constexpr std::uint32_t kKeepReference = 1;   // A `selectionMode`.
  static constexpr std::uint32_t kFixedFace = 0xdead;  // A `faceAgeLimit`.

  std::uint32_t registerOffset = kNone;
  std::uint32_t selectionMode = 0;
  std::uint32_t alwaysProcess = 0;
  std::uint32_t adjustmentMode = 0;
  std::uint32_t gmcFlags = 0;
  std::uint32_t faceAgeLimit = 333333;  // Microseconds.
  std::uint32_t probingDisabled = 1;
  std::uint32_t forcedSequence = kNone;
  std::uint32_t dumpMask = 0;
  std::uint32_t resultDumpPeriod = 4;
  std::uint32_t frameDumps = 0;
  std::uint32_t colourFlags = 0;
  std::uint32_t noEarlySend = 0;
  std::uint32_t spare0 = 0;
  std::uint32_t spare1 = 0;
  std::uint32_t inputDumpPeriod = 4;
  std::uint32_t safetyMode = 0;
  std::uint32_t bitExact = 0;
};

// A working buffer in shared memory.
struct Scratch {
  std::uint64_t Address() const { return reinterpret_cast<std::uintptr_t>(data); }

  std::uint32_t size;
  std::uint32_t alignment;
  std::uint32_t stride = 0;
  std::uint8_t* data = nullptr;
};

struct Scratches {
  std::array<Scratch*, 8> All() {
    return {&disparityX, &disparityY, &halfWidth, &tiled, &secondTiles, &gmsPoints, &reference, &rearCalibration};
  }

  Scratch disparityX = {797696, 128, 1216};
  Scratch disparityY = {797696, 128, 1216};
  Scratch halfWidth = {236544, 64, 448};
  Scratch tiled = {473088, 64, 896};
  Scratch secondTiles = {301056, 128};
  Scratch gmsPoints = {64064, 64, 64064};
  Scratch reference = {797696, 64};
  Scratch rearCalibration = {sizeof(sCIspCmdChTolvinCalibration), 64};
};

struct sCPDEProcTolvinSingleRef {
  std::uint32_t DT = 0;  // The type of its data file.
  const std::uint8_t* data = nullptr;
  std::uint32_t size = 0;
  std::uint32_t trailerWord = 0;
  std::uint8_t index = 0;
  float temperature = 0;
  bool valid = false;
};

// The reference frames of one sub mode, at evenly spaced temperatures.
struct References {
  sCPDEProcTolvinSingleRef frames[27];
  std::uint8_t count = 0;
};

struct sCPDEFace {
  bool valid = false;
  sBTRect rect;  // In the IR frame.
  std::uint32_t size = 0;
  bool fromColour = false;
};

struct TolvinState {
  static constexpr std::uint8_t kNoIndex = 255;

  Sequence sequence = Sequence::SingleFrame;
  std::uint8_t referenceIndex = kNoIndex;
  std::uint32_t referenceSubMode = 0;
  std::uint32_t probeMode = 0;
  std::uint32_t decodedDT = 0;  // Of the reference in Scratches::reference.
  std::int32_t decodedSize = 0;
  std::uint32_t safetyState = kNone;  // As last sent.
  sCPDEFace face;
};

struct GmcState {
  static constexpr float kNoTemperature = 99999;

  bool WantsIrRun() const { return phase == GmcPhase::Wanted || phase == GmcPhase::Scanning; }

  GmcPhase phase = GmcPhase::Wanted;
  bool inFlight = false;
  bool scanActive = false;
  sGMCExchange::Kind kind = sGMCExchange::kIrProjector;  // Of the last request.
  std::uint32_t scanStep = 0;
  std::uint32_t failures = 0;
  std::uint32_t faceWait = 0;  // Frames.
  float temperature = kNoTemperature;
  double savedRotation[9] = {};
  std::uint16_t reportedStatus = 0;
  GmcPhase reportedPhase = GmcPhase::Wanted;
  GmcPhase colourPhase = GmcPhase::Wanted;
  std::uint32_t rpcStatus = 0;
  std::uint64_t requestTime = 0;
};

// What the host works on during a GMC run.
struct GmcShared {
  sCIspCmdChTolvinCalibration snapshot;
  sGMCExchange exchange;
};

struct SDoFState {
  bool TeleWaits() const { return stored && storedChannel == kTeleChannel; }

  bool stored = false;  // A frame waits for its partner.
  std::uint32_t storedFrame = 0;
  bool storedStill = false;
  std::uint64_t storedChannel = 0;
  std::uint32_t lastPairedFrame = 0;
  std::uint32_t gmsPoints = 0;
  sPDEGMSFit fit;
  double ratio = 0;
  std::uint32_t frameCounter = 0;
};

struct State : ffwAllocated {
  static constexpr std::uint32_t kRings = CPDEProc::kChannels + 1;

  bool PassRuns() const { return framesSent != framesCompleted; }
  // The frame of a projector sequence stays until the host has answered, since it may have to run again.
  bool WaitsForGmc() const {
    return tolvin.sequence == Sequence::Projector && gmc.inFlight &&
           (gmc.phase == GmcPhase::Scanning || gmc.phase == GmcPhase::InFlight);
  }

  // Whether the host can correct the calibration from what the engine is set up for.
  bool SuitsGmc() const {
    constexpr eCPDERegsType kKinds[] = {PDE_REGS_SPARSE, PDE_REGS_SPARSE_FIRST, PDE_REGS_SPARSE_RGB_VIEW,
                                        PDE_REGS_STEREO_IR_GMC};
    return std::ranges::count(kKinds, regsType) != 0;
  }

  // It lies in the host's memory and is used through the cache. A line that stayed there could land in the next file.
  void CalibrationChanged() {
    regsType = PDE_REGS_NONE;
    if (calibration) WriteBackDataCacheRange(calibration, sizeof *calibration);
  }

  int interruptHandle = 0;
  SemaphoreId doneSemaphore = 0;
  SemaphoreId gmcSemaphore = 0;
  CPooledLock calibrationLock;
  ProbingPatternDetection detector;
  Scratches scratch;
  GmcShared* shared = nullptr;
  bool hasMemory = false;       // The host has granted all of the above.
  bool hostHasRequest = false;  // It works on `shared`, perhaps for a stream that has ended.
  Properties properties;
  bool outOfBound[2] = {};

  // The host's files, which are used in place.
  sCIspCmdChTolvinCalibration* calibration = nullptr;
  const std::uint8_t* spotDatabase = nullptr;
  References references[5];  // By sub mode.

  bool powered = false;
  std::uint32_t powerChannel = kNone;
  std::uint32_t startedChannels = 0;
  bool busy = false;  // New sets wait in the rings.
  volatile bool done = false;
  Pass pass = Pass::Tolvin;
  std::uint32_t framesSent = 0;
  std::uint32_t framesCompleted = 0;
  eCPDERegsType regsType = PDE_REGS_NONE;
  std::uint64_t startTime = 0;

  Ring rings[kRings];
  std::uint32_t nextRing = 0;
  Road roads[CPDEPROC_USECASE_NONE];
  InputSet saved;  // For the next step of a GMC scan.
  CBufferRef gmsInternal;

  TolvinState tolvin;
  GmcState gmc;
  sGMCResult irResult;
  sGMCResult colourResult;
  StereoState stereo = StereoState::Idle;
  SDoFState sdof;
  _sROIInfoNode faces;
};

inline void* DataOf(const CBuffer* buffer) { return reinterpret_cast<void*>(buffer->address[0]); }

// A frame's record in this filter's terms.
inline std::uint32_t SubModeOf(const sMetaData& meta) { return meta.projectorMode; }
inline bool HasDots(const sMetaData& meta) {
  return SubModeOf(meta) != PATTERN_NONE && SubModeOf(meta) != PATTERN_FLOOD;
}
inline std::uint32_t RepeatIndexOf(const sMetaData& meta) {
  return meta.ae.strobe.value2;
}  // kNone outside a sequence.
inline std::uint16_t ColourReadingOf(const sMetaData& meta) { return meta.masterLux; }  // 0 without the RGB camera.
inline bool AsksForDump(const sMetaData& meta) {
  return meta.ae.bktValid || meta.ae.bktIndex || meta.ae.bktFirst || meta.ae.bktLast;
}
inline bool AsksForGmc(const sMetaData& meta) {
  return meta.ae.bktMode == kAEBracketModeProjector || meta.ae.bktMode == 18;
}
inline constexpr std::uint8_t kPurposeEnrol = 11;  // A bracket mode.
inline constexpr std::uint32_t kLastRepeatIndex = 3;

inline std::uint16_t RegsReport(const State& s) { return s.regsType + kModeFactor * s.properties.adjustmentMode; }
sCIspMetaDataSharedPDE::Gmc GmcReport(GmcPhase phase, const sGMCResult& result,
                                      const sCIspCmdChTolvinCalibration& calibration);

}  // namespace pde
