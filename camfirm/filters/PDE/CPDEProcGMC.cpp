// GMC: the host corrects the calibration from a frame's matched points, as a remote procedure. If the module has moved
// too far for enough points to match, a scan tries a list of rotations until a run succeeds.

#include <cstring>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDE/GMSLineFitting.h"
#include "camfirm/filters/PDE/PDEState.h"

using namespace pde;

namespace {

using Request = CRPCClient::_sRPCUserRequestCmd;

// Caps the engine's point counter, so that the count fits 16 bits and the bytes copied and sent
// have a bound.
constexpr std::uint32_t kPointsMax = 8000;
constexpr std::uint32_t kPointsEnough = 701;  // With fewer the host needs the disparity maps too.
// Compared before the increment: with the count at 0 to 3 a remote failure is retried, at 4 the
// phase becomes Failed.
constexpr std::uint32_t kRetries = 4;
constexpr std::uint32_t kFaceWaitFrames = 30;
constexpr float kTemperatureDrift = 8;  // Degrees.

struct Trial {
  double rotX;  // Radians.
  double rotZ;
};
// Tried from first to last. A trial replaces the rotation instead of adding to it, so {0, 0}
// stands for the identity and not for the saved rotation.
constexpr Trial kTrials[] = {{0, 0},         {-0.016, 0},      {0.016, 0},       {-0.008, 0},     {0.008, 0},
                             {0, -0.015},    {0, 0.015},       {-0.016, -0.015}, {-0.016, 0.015}, {0.016, -0.015},
                             {0.016, 0.015}, {-0.008, -0.015}, {-0.008, 0.015},  {0.008, -0.015}, {0.008, 0.015}};

bool IsWorthAScan(double status) {
  // The comparison is exact: -6 and -11 pass, -7 to -10 do not.
  constexpr double kStatuses[] = {-12, -11, -6, -5, -4, -3, -2, -1};
  return std::ranges::count(kStatuses, status) != 0;
}

// Runs in the back channel's task.
void TolvinGMCRPCDone(Request* request, std::uint32_t status) {
  State& state = *static_cast<State*>(request->context);
  // Stored before the signal, so that the task that wakes finds the new status.
  state.gmc.rpcStatus = status;
  KS_signal(state.gmcSemaphore);
}

void CopyIn(const Scratch& to, const CBuffer* from, std::uint32_t bytes) {
  // Without a pool buffer the engine was given `to` itself as target, see TolvinGMCTargetsSet, so
  // there is nothing to copy.
  if (!from) return;
  bytes = std::min({bytes, to.size, from->size[0]});
  // The engine writes memory behind the cache, and without this the copy could take stale lines.
  InvalidateDataCacheRange(DataOf(from), bytes);
  std::memcpy(to.data, DataOf(from), bytes);
}

void Attach(Request& request, const void* data, std::uint32_t bytes, std::uint32_t flags = 1) {
  // The host reads memory and not this core's cache, so the contents must be final before the
  // call.
  WriteBackDataCacheRange(data, bytes);
  request.buffers[request.bufferTot++] = {static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(data)), bytes,
                                          flags};
}

}  // namespace

sCIspMetaDataSharedPDE::Gmc pde::GmcReport(GmcPhase phase, const sGMCResult& result,
                                           const sCIspCmdChTolvinCalibration& calibration) {
  return {static_cast<std::uint16_t>(phase),
          Saturate<std::int16_t>(result.count),
          {result.corrections[0], result.corrections[1], result.corrections[2]},
          {result.length0 / calibration.proj.pixelSize, result.length1 / calibration.proj.pixelSize}};
}

bool CPDEProc::TolvinGMCRunPossible() const {
  return s_.SuitsGmc() && !s_.hostHasRequest && s_.calibration && CRPCClient::instance;
}

void CPDEProc::TolvinGMCCheckReRun(const InputSet& frame) {
  GmcState& gmc = s_.gmc;
  // A scan step clears the temperature, so drift does not restart a scan that ran out of trials.
  // Otherwise a run made at 30 degrees still stands at 38 and is repeated at 38.5.
  if (s_.tolvin.sequence != Sequence::SingleFrame || gmc.temperature == GmcState::kNoTemperature) return;
  if (std::fabs(gmc.temperature - frame.Meta()->projectorTemperature) > kTemperatureDrift) gmc.phase = GmcPhase::Wanted;
}

// One element of the RGB camera's rotation follows that camera's reading.
void CPDEProc::TolvinGMCColorRun(const InputSet& frame) {
  constexpr double kDefaultSlope = 0.000154;
  const auto reading = static_cast<std::int16_t>(ColourReadingOf(*frame.Meta()));
  if (s_.properties.gmcFlags & Properties::kGmcNoColourRun || reading == 0) return;
  sCIspCmdChTolvinCalibration& c = *s_.calibration;
  // The default replaces a negative slope in the calibration itself. With it, a reading 100 above
  // the reference adds 0.0154 to the element.
  if (c.colourSlope < 0) c.colourSlope = kDefaultSlope;
  c.rgbRotation[5] = c.colourBase + c.colourSlope * (reading - c.colourReference);
  WriteBackDataCacheRange(&c, sizeof c);
}

// What the host needs, and no pool has a buffer for, goes into the filter's own memory.
void CPDEProc::TolvinGMCTargetsSet(const Road& road) {
  const auto set = [this](ePDEWMACh channel, const Scratch& to, std::uint32_t offset = 0) {
    driver_->SetWMAChannelBuffer(channel, to.Address(), to.stride, to.size, offset);
  };
  // The points go behind the header, where TolvinGMCRun later writes their count.
  if (!road.output[CPDEPROC_POOL_GMS_POINTS]) set(PDE_WMA_GMS, s_.scratch.gmsPoints, CPDEDrv::kGmsHeaderBytes);
  if (!road.output[CPDEPROC_POOL_DX]) set(PDE_WMA_DX, s_.scratch.disparityX);
  if (!road.output[CPDEPROC_POOL_DY]) set(PDE_WMA_DY, s_.scratch.disparityY);
  set(PDE_WMA_HALF, s_.scratch.halfWidth);
}

// The IR camera's exposure control waits for the end of each run.
void CPDEProc::TolvinGMCNotify() { BuffersPost(OutputIndexGet(kInfraredChannel, 0, CPDEPROC_OUTPUT_AEIR), {nullptr}); }

// Gathers the points, a copy of the calibration and the parameters in memory that the host can
// read, and sends them without waiting for the answer. TolvinGMCProcessResults takes that up
// later, and finds in gmc.kind which of the two results it belongs to.
void CPDEProc::TolvinGMCRun(const Road& road, const InputSet& frame) {
  GmcState& gmc = s_.gmc;
  const bool scanning = gmc.phase == GmcPhase::Scanning, colour = gmc.phase == GmcPhase::ColourWanted;
  if (!TolvinGMCRunPossible()) {
    s_.irResult.status = sGMCResult::kNotStarted;
    // A scan keeps its phase, so the trial already written into the calibration can still be run
    // on a later frame. The notification is due even here, as no answer will come to send it.
    if (!scanning) gmc.phase = GmcPhase::Wanted;
    return TolvinGMCNotify();
  }
  const std::uint64_t start = IspTimeCodeGet();
  if (!colour) gmc.temperature = frame.Meta()->projectorTemperature;
  if (colour && frame.Section()) frame.Section()->regsType = RegsReport(s_);
  // During a scan the face found for its first run stays in use.
  if (!scanning && !gmc.scanActive) TolvinGetLastFace(frame, ColourReadingOf(*frame.Meta()));

  const Scratches& scratch = s_.scratch;
  const std::uint16_t points = std::min(driver_->GetWMADataCounter(PDE_WMA_GMS), kPointsMax);
  const std::uint32_t pointBytes = CPDEDrv::kGmsHeaderBytes + points * sizeof(sCIspGMSPoint);
  CopyIn(scratch.gmsPoints, road.output[CPDEPROC_POOL_GMS_POINTS], pointBytes);
  // Must follow the copy, which would overwrite the count with the header of the pool's buffer.
  std::memcpy(scratch.gmsPoints.data, &points, sizeof points);

  const sCPDEFace& face = s_.tolvin.face;
  sGMCExchange& exchange = s_.shared->exchange;
  exchange.version = sGMCExchange::kVersion;
  exchange.subMode = s_.tolvin.referenceSubMode;
  exchange.config = driver_->Config();
  exchange.facePresent = face.valid && !face.fromColour;
  exchange.face = exchange.facePresent ? face.rect : sBTRect{};
  exchange.kind = gmc.kind = colour ? sGMCExchange::kColour : sGMCExchange::kIrProjector;
  exchange.scanStep = colour ? 0 : gmc.scanStep;
  exchange.shiftParams = driver_->GetShiftParams();
  // The host works on this copy. The calibration in use stays as it is until
  // TolvinGMCCalibrationAccept.
  s_.shared->snapshot = *s_.calibration;

  Request request = {};
  request.noWait = true;
  request.identifier = sGMCExchange::kProcedure;
  request.completion = TolvinGMCRPCDone;
  request.context = &s_;
  Attach(request, scratch.gmsPoints.data, pointBytes);
  Attach(request, &s_.shared->snapshot, sizeof s_.shared->snapshot,
         (colour ? s_.properties.colourFlags : s_.properties.gmcFlags) & Properties::kGmcKeepCalibration);
  // Attach writes the cache back, so a field of the exchange set after this line might not reach
  // the host.
  Attach(request, &exchange, sizeof exchange);
  if (points < kPointsEnough) {
    CopyIn(scratch.disparityX, road.output[CPDEPROC_POOL_DX], scratch.disparityX.size);
    CopyIn(scratch.disparityY, road.output[CPDEPROC_POOL_DY], scratch.disparityY.size);
    for (const Scratch* map : {&scratch.disparityX, &scratch.disparityY, &scratch.halfWidth})
      Attach(request, map->data, map->size);
  }

  const bool faceSent = exchange.facePresent;
  // Set before sending, because the completion runs in another task and may come before the call
  // returns.
  gmc.inFlight = s_.hostHasRequest = true;
  CRPCClient::instance->SendUserRequest(&request);
  gmc.requestTime = IspTimeCodeGet();
  if (!scanning) gmc.phase = GmcPhase::InFlight;
  CLogger::Log("GMC RPC v%d Sent! Face=%d(V:%d,C:%d, x:%d, y:%d, w:%d, h:%d) Temp=%f (%d uSec), T:%d\n",
               sGMCExchange::kVersion, face.valid, faceSent, face.fromColour, face.rect.x, face.rect.y, face.rect.width,
               face.rect.height, gmc.temperature, ClockToMicroSecondConvert(GetTimePassed(start)), gmc.kind);
}

void CPDEProc::TolvinGMCProcessResults(eCPDEUseCase useCase) {
  GmcState& gmc = s_.gmc;
  const bool colour = gmc.kind == sGMCExchange::kColour;
  InvalidateDataCacheRange(s_.shared, sizeof *s_.shared);
  sGMCResult& result = colour ? s_.colourResult : s_.irResult;
  CLogger::Log("Got GMC Results: RPCStatus=%d controllerStatus=%f (%d uSec)! T:%d UC:%u\n", gmc.rpcStatus,
               s_.shared->exchange.result.status, ClockToMicroSecondConvert(GetTimePassed(gmc.requestTime)), gmc.kind,
               useCase);
  // The calibration is checked again, since it may have gone while the host was at work.
  if (gmc.rpcStatus != 0 || !s_.calibration) {
    result.status = sGMCResult::kRemoteFailure;
    TolvinGMCScanAbandon();
    gmc.phase = gmc.failures++ >= kRetries ? GmcPhase::Failed : colour ? GmcPhase::ColourWanted : GmcPhase::Wanted;
  } else if (colour) {
    result = s_.shared->exchange.result;
    if (result.status == 0) TolvinGMCCalibrationAccept(s_.properties.colourFlags);
    gmc.reportedStatus = result.status == 0 ? 2 : 1;
    // colourPhase keeps the colour outcome for the frame reports, while phase moves on with the
    // next run.
    gmc.phase = gmc.colourPhase = result.status == 0 ? GmcPhase::Succeeded : GmcPhase::Failed;
  } else {
    TolvinGMCProcessResultsIrProjector();
  }

  // Repeating asks for a new run whatever the outcome, but lets a scan reach its end first.
  // Repeating colour runs, below, takes precedence and breaks the scan off.
  if (s_.properties.gmcFlags & Properties::kGmcRepeat && gmc.phase != GmcPhase::Scanning) gmc.phase = GmcPhase::Wanted;
  if (s_.properties.colourFlags & Properties::kGmcRepeat) {
    TolvinGMCScanAbandon();
    gmc.phase = GmcPhase::ColourWanted;
  }
  gmc.inFlight = false;
  if (useCase != CPDEPROC_USECASE_NONE) TolvinGMCNotify();
}

void CPDEProc::TolvinGMCProcessResultsIrProjector() {
  GmcState& gmc = s_.gmc;
  s_.irResult = s_.shared->exchange.result;
  const double status = s_.irResult.status;
  // Holds unless a branch below replaces it. A scan that runs out of trials also ends with this
  // value.
  gmc.phase = GmcPhase::Failed;
  if (status == 0) {
    TolvinGMCCalibrationAccept(s_.properties.gmcFlags);
    gmc.phase = GmcPhase::Succeeded;
  } else if (!IsWorthAScan(status) && !gmc.scanActive) {
    gmc.reportedStatus = 2;
  } else if (s_.tolvin.face.valid) {
    // With a scan under way, a status that would not have started one leads here too, and costs
    // just this trial.
    TolvinGMCScanStep();
  } else {
    TolvinGMCScanAbandon();
    gmc.faceWait = kFaceWaitFrames;
  }
  gmc.reportedPhase = gmc.phase;
  if (gmc.phase != GmcPhase::Scanning && gmc.faceWait == 0) gmc.reportedStatus = 1;
}

void CPDEProc::TolvinGMCCalibrationAccept(std::uint32_t flags) {
  s_.gmc.scanActive = false;
  s_.gmc.scanStep = 0;
  // With the flag set the host's corrected copy is dropped, and success merely ends the scan.
  if (!(flags & Properties::kGmcKeepCalibration)) *s_.calibration = s_.shared->snapshot;
  s_.CalibrationChanged();
}

void CPDEProc::TolvinGMCScanStep() {
  GmcState& gmc = s_.gmc;
  gmc.temperature = GmcState::kNoTemperature;
  // scanStep counts the trials handed out. At 15 the last one has failed too, and the saved
  // rotation comes back.
  if (gmc.scanStep == std::size(kTrials)) {
    CLogger::Log("GMC Scan Mode Failed!\n");
    return TolvinGMCScanAbandon();
  }
  // Saved at the first step alone, as later the calibration holds a trial rotation.
  if (gmc.scanStep == 0) std::ranges::copy(s_.calibration->refToCamRotation, gmc.savedRotation);
  const auto [rotX, rotZ] = kTrials[gmc.scanStep++];
  const double sx = std::sin(rotX), cx = std::cos(rotX), sz = std::sin(rotZ), cz = std::cos(rotZ);
  // Row by row, the product Rz * Rx. For {0.016, 0} the first row is 1, 0, 0 and the last about 0,
  // 0.016, 1.
  const double aboutXThenZ[] = {cz, -sz * cx, sz * sx, sz, cz * cx, -cz * sx, 0, sx, cx};
  std::ranges::copy(aboutXThenZ, s_.calibration->refToCamRotation);
  gmc.phase = GmcPhase::Scanning;
  // Tells that savedRotation is valid. The phase cannot, since it is set to Failed before each
  // result is judged.
  gmc.scanActive = true;
  s_.CalibrationChanged();
  CLogger::Log("GMC Scan Mode %d/%d (rotX=%f rotZ=%f)!\n", gmc.scanStep, static_cast<int>(std::size(kTrials)), rotX,
               rotZ);
}

// The trial rotations are written into the host's own calibration, so every end but success must undo them.
void CPDEProc::TolvinGMCScanAbandon() {
  GmcState& gmc = s_.gmc;
  if (!gmc.scanActive) return;
  if (s_.calibration) std::ranges::copy(gmc.savedRotation, s_.calibration->refToCamRotation);
  gmc.scanActive = false;
  gmc.scanStep = 0;
  s_.CalibrationChanged();
}
