/*
 * Steadies the picture: turns motion samples and lens shifts into a warp matrix for each band of
 * output rows, and writes these as a mesh for the scaler. For every frame, Process collects new
 * samples into a ring, sets the GVS library up again if the crop height or the use of lens shifts
 * has changed, fills the library's input, runs it, and converts its matrices to the scaler's
 * pixels. The read positions in both services, the ring and the library's state carry over from
 * frame to frame; RunStateReset restarts all but the ring.
 */
#include "camfirm/drivers/VIS/CVisCtrlDrv.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/LensCtrlTypes.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/VIS/VisHostSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CServices.h"

namespace {

constexpr char kLogSource[] = "drivers/VIS/CVisCtrlDrv";

// Frame rates have eight fractional bits: 0x7300 / 256 = 115.
constexpr std::uint16_t kFastFrameRate = 0x7300;      // 115 frames per second
constexpr std::uint16_t kVeryFastFrameRate = 0x7800;  // 120
constexpr float kDefaultMargin = 0.1f;                // of the picture, for both sides together
constexpr std::uint32_t kScalerBandsMax = 47;         // as many as fit into the scaler's command stream
constexpr std::uint32_t kUnset = ~0u;

constexpr sLensCharacterization kDefaultLens = {.sensorID = 4,
                                                .integratorInfo = 3,
                                                .lensCoefficientsValid = 1,
                                                .lensCoefficients = {48, 2742.1f, 0.9846f, 2750.2f, 0.7917f},
                                                .gravityFactor = 36.67f};

double SecondsOf(std::uint64_t timeCode) { return timeCode / static_cast<double>(IspTimestampFrequency()); }

// When the sample was taken, by the ISP's clock. Without a common moment of both clocks its arrival must do.
double SecondsOf(const sMotionDataMeta& sample) {
  const sClockPair* pair = CEnvironment::instance ? CEnvironment::instance->ClockPairs().Latest() : nullptr;
  if (!pair) return SecondsOf(sample.timeCode);
  // The signed cast lets a sample from before the common moment come out earlier: 500 microseconds
  // before it adds -0.0005 s.
  return SecondsOf(pair->timeCode) + static_cast<std::int64_t>(sample.sampleTime - pair->remoteMicroseconds) * 1e-6;
}

// The rows of the read-out that the back end gets.
struct Rows {
  // The line time spreads the read-out over the full frame height, not over the rows in use: 10000
  // microseconds for 2000 rows make 5 each.
  explicit Rows(const sMetaData& meta)
      : first(meta.inputRect.y + meta.fsclCrop.y),
        count(meta.inputRect.height),
        lineTime(Quotient(static_cast<double>(meta.readoutTime), meta.frameHeight)) {}

  std::uint32_t first, count;
  double lineTime;  // microseconds
};

// In these modes the lens shift counts as a whole. In the others only its changes do.
bool LeavesMeanInShift(std::uint32_t mode) {
  return mode == LC_OIS_MODE_HOLD || mode == LC_OIS_MODE_VIDEO || mode == LC_OIS_MODE_PREVIEW;
}

// The largest part of the corrected picture with the proportions 16:9, in the middle of the frame.
_sGvsRect ValidInput(const sGdcMetaInfo* geometry, std::int32_t width, std::int32_t height) {
  if (!geometry || !geometry->validW || !geometry->validH) return {0, 0, width, height};
  // One unit is a 16th of the width and a 9th of the height, whichever side limits it. A valid
  // area of 4000 x 3000 gives min(48000, 36000) / 144 = 250, hence 4000 x 2250. Rounding the unit
  // down keeps the proportions exact.
  const std::int32_t unit = std::min(16 * geometry->validH, 9 * geometry->validW) / 144;
  return {(width - 16 * unit) / 2, (height - 9 * unit) / 2, 16 * unit, 9 * unit};
}

}  // namespace

CVisCtrlDrv::CVisCtrlDrv(const char* name, CObject* parent, std::uint32_t channel)
    : CObject(name, parent), channel_(channel) {}

// Without `enable`, Process still collects motion samples but computes nothing. Without `apply` it
// computes everything and reports it to the host, but returns 0 words.
void CVisCtrlDrv::SwitchesSet(bool enable, bool apply) {
  visEnable_ = enable;
  warpApply_ = apply;
}

// The next frame looks for its first motion sample anew, loads the lens data again and initialises
// the library. Samples already in the ring stay there.
void CVisCtrlDrv::RunStateReset() {
  charLoaded_ = gvsReady_ = false;
  motionLastIndex_ = lensLastIndex_ = 0;
  lastOisMode_ = LC_OIS_MODE_MANUAL;
}

// Returns the length of the mesh in words, or 0 if there is none to use.
std::uint32_t CVisCtrlDrv::Process(const HostMetaData& host, const sMetaData& meta, CISPBESProcDrv& scaler,
                                   const _sVisProcessFrameInfo& info, Mesh mesh, const Distortion* distortion) {
  using Debug = sCIspMetaDataSharedVisDebug;
  Debug* debug = host.Get<Debug>();
  auto* warp = host.Get<sCIspMetaDataSharedVisWarp>();
  const auto* input = host.Get<sCIspMetaDataSharedInput>();
  if (debug) {
    debug->version = Debug::kVersion;
    debug->flags &= ~(Debug::kEnabled | Debug::kApplied);
    debug->flags |= (visEnable_ ? Debug::kEnabled : 0) | (warpApply_ ? Debug::kApplied : 0);
  }
  if (warp) {
    warp->version = sCIspMetaDataSharedVisWarp::kVersion;
    // Cleared before the early returns below, so that the host doesn't take the matrices of an
    // earlier frame for this one's.
    warp->count = 0;
  }

  const CMotionService* motion = CMotionService::instance;
  if (!motion) return 0;
  std::uint64_t latest = 0;
  // Runs even while stabilisation is off, so that the ring already has a history when it is
  // switched on.
  if (LateSamplesAwait(*motion, meta, info, latest)) MotionCollect(*motion, meta, latest);
  if (!visEnable_) return 0;

  // The ratio of the crop's proportions to those of the output region. A crop of 1920 x 1080 from
  // a region of 1920 x 1440 gives 1.333, and the library then works on a region 2560 wide, which
  // is 16:9 like the crop.
  const float stretch = Quotient(static_cast<float>(info.cropWidth) * info.outHeight,
                                 static_cast<float>(info.cropHeight) * info.outWidth);
  // Written as a negation so that NaN is turned away too.
  if (!(stretch > 1e-5f)) return 0;
  Geometry geometry = {Saturate<std::uint16_t>(info.inWidth * stretch),
                       Saturate<std::uint16_t>(info.outWidth * stretch), stretch, 0};
  geometry.zoom = ZoomOf(info, geometry.outWidth);

  // A new output size needs bands of another height, and the lens shifts count from where the lens is when they begin.
  const bool lensShifts = LensShiftsCount(input ? input->oisMode : LC_OIS_MODE_MANUAL);
  if (!gvsReady_ || options_.cropHeight != info.cropHeight || options_.lensShiftEnable != lensShifts)
    LibraryInit(meta, info, geometry, lensShifts);
  _sGvsRect valid = ValidInput(distortion ? distortion->geometry : nullptr, geometry.inWidth, info.inHeight);
  // Moves the rectangle from the whole frame to coordinates that begin at the output region. Only
  // the horizontal offset is stretched, because heights stay as they are.
  valid.x -= Saturate<std::int32_t>(info.offsetX * stretch);
  valid.y -= info.offsetY;
  GVSSetupValidInputRect(gvsCore_, valid);
  // Has to come after LensShiftsCount, which compares the mode with that of the previous frame,
  // and after LibraryInit, which sets the remembered mode back to manual.
  if (input) StabiliserModeFollow(input->oisMode);
  SizesUpdate(meta, info, geometry);
  if (debug) debug->options = options_;

  FrameInFill(meta, info, geometry);
  LibraryRun(meta, debug);
  if (warp) {
    // The host gets the library's own matrices, before StripsFill converts them and limits their
    // number.
    warp->count = std::min<std::uint32_t>(gvsCore_.bandCount, std::size(warp->matrices));
    std::copy_n(warpMatrices_.begin(), warp->count, warp->matrices);
  }

  // From here on the scaler's real pixels count, so the stretched width gives way to the true one,
  // which MeshWrite and ScalerSetup read. SizesUpdate puts the stretched width back for the next
  // frame.
  options_.outWidth = info.inWidth;
  StripsFill(info, stretch);
  return MeshWrite(scaler, info, mesh, distortion, debug);
}

// Above 115 frames per second a frame gets here before the samples of its last rows do, which the always-on processor
// sends every 4.5 ms or so. When that has fallen silent, frames don't wait. Returns false if there is no sample at all.
bool CVisCtrlDrv::LateSamplesAwait(const CMotionService& motion, const sMetaData& meta,
                                   const _sVisProcessFrameInfo& info, std::uint64_t& latest) {
  constexpr double kInterval = 4.5;
  constexpr double kSilence = 0.03;  // seconds
  constexpr std::int32_t kWaitMax = 10, kPollsMax = 5;
  if (!motion.GetLatestIndex(latest)) return false;
  const sMotionDataMeta* sample = motion.GetRawMotionDataByIndex(latest);
  if (!sample) {
    if (LogsWarnings()) CLogger::Error("WRN: ", kLogSource, 186, "No pMotion data!!!\n");
    // The caller can still collect the other samples up to this index.
    return true;
  }
  const bool isSilent = SecondsOf(IspTimeCodeGet()) - SecondsOf(sample->timeCode) > kSilence;
  if (meta.frameRate < kFastFrameRate || isSilent) return true;

  const Rows rows(meta);
  const double zoom = ZoomOf(info, info.outWidth);
  const double readout = rows.count * rows.lineTime / 1000;
  const double shown = Quotient(readout, zoom);
  // In milliseconds from the start of the read-out. If the rows take 8 ms and the zoom is 1.25,
  // the part shown takes 6.4 ms and begins 0.8 ms in, so its last row comes at 7.2 ms. Above 120
  // frames per second its middle is enough, at 4 ms.
  const double lastRow = rows.first * rows.lineTime / 1000 + (readout - shown) / 2 +
                         shown * (meta.frameRate > kVeryFastFrameRate ? 0.5 : 1);
  // The milliseconds by which the newest sample falls short of the middle of that row's exposure,
  // plus 3. Exposure times are in microseconds, so dividing by 2000 gives half of one in
  // milliseconds.
  const double missing =
      SecondsOf(meta.timestamp) * 1000 + lastRow + 3 - meta.ae.exposureTime / 2000.0 - SecondsOf(*sample) * 1000;
  if (!(missing >= 0)) return true;

  const auto intervals = Saturate<std::uint16_t>(missing / kInterval);
  const std::uint64_t wanted = latest + (missing > kInterval ? intervals + 1 : 1);
  // The shorter the gap, the longer ago the last sample was due and the longer the wait for the
  // one after it: 2.7 ms missing means 5 - 2 = 3 ms. Above 4.5 ms the sum is at least 10, so the
  // wait is the maximum.
  const std::int32_t first = missing > kInterval ? 5 * intervals + 5 : 5 - static_cast<std::int32_t>(missing);
  std::int32_t waited = std::min(first, kWaitMax);
  KS_delay(0, waited);
  bool known = motion.GetLatestIndex(latest);
  // Polls once a millisecond until the wanted sample is there, the whole wait reaches 10 ms or
  // five polls have passed. The frame then goes on with what has arrived.
  for (std::int32_t polls = 0; known && latest < wanted && waited < kWaitMax && polls < kPollsMax; ++polls, ++waited) {
    KS_delay(0, 1);
    known = motion.GetLatestIndex(latest);
  }
  maxWaitMs_ = std::max<float>(maxWaitMs_, waited);
  return known;
}

// The first frame needs the samples since its exposure began.
std::uint64_t CVisCtrlDrv::FirstSampleOf(const CMotionService& motion, const sMetaData& meta,
                                         std::uint64_t latest) const {
  constexpr double kLead = 0.006;
  const double start = SecondsOf(meta.timestamp) - meta.ae.exposureTime * 1e-6 - kLead;
  for (std::uint64_t index = latest; index > 0; --index) {
    const sMotionDataMeta* sample = motion.GetRawMotionDataByIndex(index);
    // Returns the sample just before the start rather than the first one after it, so that the
    // motion covers the whole exposure. MotionCollect skips the index if it has no sample.
    if (!sample || SecondsOf(*sample) < start) return index;
  }
  return 0;
}

// The service counts from 0 again after it was reset.
void CVisCtrlDrv::MotionCollect(const CMotionService& motion, const sMetaData& meta, std::uint64_t latest) {
  // motionLastIndex_ is the next index to read, and 0 means that nothing has been read. A value
  // beyond latest + 1 can only come from before a reset of the service.
  if (motionLastIndex_ == 0 || motionLastIndex_ > latest + 1) motionLastIndex_ = FirstSampleOf(motion, meta, latest);
  // After a long pause only the newest kRing indices are read, since older samples would be
  // overwritten in the ring anyway.
  const std::uint64_t held = latest < kRing ? 0 : latest - kRing + 1;
  for (std::uint64_t index = std::max(motionLastIndex_, held); index <= latest; ++index) {
    const sMotionDataMeta* sample = motion.GetRawMotionDataByIndex(index);
    if (sample) SampleAdd(*sample);
  }
  motionLastIndex_ = latest + 1;
}

void CVisCtrlDrv::SampleAdd(const sMotionDataMeta& sample) {
  motionRing_[motionWrite_] = {sample.attitude, SecondsOf(sample), 1};
  gravityRing_[motionWrite_] = sample.gravity;
  motionWrite_ = (motionWrite_ + 1) % kRing;
  // When the writer catches up with a reader, that reader gives up its oldest sample. So equal
  // positions always mean an empty ring, which holds at most kRing - 1 samples.
  for (std::uint32_t* reader : {&motionOldest_, &motionForwarded_})
    if (*reader == motionWrite_) *reader = (*reader + 1) % kRing;
}

float CVisCtrlDrv::Margin(float otherwise) const {
  // An override counts only between 0 and 0.5, both excluded.
  return marginOverride_ > 0 && marginOverride_ < 0.5f ? marginOverride_ : otherwise;
}

float CVisCtrlDrv::ZoomOf(const _sVisProcessFrameInfo& info, float regionWidth) const {
  // The larger ratio decides. A crop of 1920 x 1080 from a region of 2560 x 1440 gives 0.75, and
  // the default margin makes it 0.825.
  return std::max(Quotient(static_cast<float>(info.cropWidth), regionWidth),
                  Quotient(static_cast<float>(info.cropHeight), info.outHeight)) *
         (1 + Margin(kDefaultMargin));
}

bool CVisCtrlDrv::IsFrontCamera() const { return CServices::GetCameraOrientationByChannelId(channel_) == 1; }

// What the lens takes back must not be taken back again. The frame in which the lens leaves its rest doesn't count.
bool CVisCtrlDrv::LensShiftsCount(std::uint32_t mode) const {
  std::uint64_t newest, unused;
  bool extrapolate = false;
  // A negative override leaves the choice to the camera: the front one doesn't count lens shifts,
  // the others do. The last call also makes sure that the lens service has a position to offer.
  return mode != LC_OIS_MODE_OFF && lastOisMode_ != LC_OIS_MODE_OFF &&
         (lensShiftOverride_ < 0 ? !IsFrontCamera() : lensShiftOverride_ != 0) && CLensService::instance &&
         channel_ < kServiceChannels &&
         CLensService::instance->GetLenXYIndexByTs(channel_, 0, newest, unused, extrapolate) == 0;
}

// A fast frame changes little while it is read, and needs fewer slices.
void CVisCtrlDrv::LibraryInit(const sMetaData& meta, const _sVisProcessFrameInfo& info, const Geometry& geometry,
                              bool lensShifts) {
  constexpr std::uint32_t kBandRows = 32, kFastBandRows = 128;
  constexpr std::uint32_t kCropGiven = 1;
  const bool isFast = meta.frameRate >= kFastFrameRate;
  // Two slices from 115 to 120 frames per second, and one above that.
  std::uint32_t slices = !isFast ? kGvsSlicesMax : meta.frameRate > kVeryFastFrameRate ? 1 : 2;
  if (slicesOverride_ >= 1) slices = slicesOverride_;
  std::uint32_t bandRows = isFast ? kFastBandRows : kBandRows;
  if (bandRowsLog2Override_ >= 1) bandRows = ShiftLeft(1u, bandRowsLog2Override_);
  // Doubles the band height until 47 bands cover the crop, and so keeps it a power of two. For
  // 2160 rows in bands of 32, 2160 / 1504 rounds up to 2, which gives 34 bands of 64 rows.
  bandRows *= std::bit_ceil(QuotientUp<std::uint32_t>(info.cropHeight, kScalerBandsMax * bandRows));

  if (meta.binningH != meta.binningV && LogsWarnings())
    FFW_WARNING("pMetaData binH %d, binW %d\n", meta.binningH, meta.binningV);

  // The library's outWidth and outHeight take the size of the incoming frame, and the crop fields
  // that of the result. The margin is halved because Margin covers both sides together: 0.1
  // becomes 0.05 for each.
  options_ = {.marginsGiven = false,
              .optByte1 = 1,
              .halfScale = meta.binningV != 0,
              .optByte3 = 0,
              .optByte4 = 1,
              .clampEnable = true,
              .optByte6 = 1,
              .smoothingPercent = 80,
              .timeOffsetMs = timeOffsetMs_,
              .noCaptureDelay = 1,
              .pixelScale = Quotient(static_cast<float>(info.inHeight), meta.frameHeight),
              .slices = slices,
              .bandRows = bandRows,
              .bypass = false,
              .cosLimitWord = kUnset,
              .outWidth = static_cast<std::uint32_t>(geometry.inWidth),
              .outHeight = info.inHeight,
              .marginRatio = Margin(kDefaultMargin) / 2,
              .cropMode = kCropGiven,
              .cropWidth = info.cropWidth,
              .cropHeight = info.cropHeight,
              .lensShiftEnable = lensShifts};
  GVSProessInitCore(gvsCore_, options_);
  GVSProessInitCore2(gvsCore_, options_);
  gvsCore_.camera.mirror = IsFrontCamera();
  GVSInitHallContext(gvsCore_);
  // The new lens shift context knows no mode yet, so StabiliserModeFollow must see a change and
  // report the current one, unless that is manual.
  lastOisMode_ = LC_OIS_MODE_MANUAL;
  gvsReady_ = true;
}

// The host may zoom at any time, so these follow every frame.
void CVisCtrlDrv::SizesUpdate(const sMetaData& meta, const _sVisProcessFrameInfo& info, const Geometry& geometry) {
  options_.outWidth = geometry.inWidth;
  options_.outHeight = info.inHeight;
  options_.cropWidth = info.cropWidth;
  options_.cropHeight = info.cropHeight;
  options_.pixelScale = Quotient(static_cast<float>(info.inHeight), meta.frameHeight);
  // Follows the halfScale chosen in LibraryInit: 1500 rows from a frame of 3000 give 0.5, or 0.25
  // if that is set.
  gvsCore_.camera.pixelScale = options_.halfScale ? options_.pixelScale / 2 : options_.pixelScale;
  gvsCore_.camera.principalX = (geometry.inWidth - 1) / 2.0;
  gvsCore_.camera.principalY = (info.inHeight - 1) / 2.0;
  GVSSetupParameters(gvsCore_, options_.outWidth, options_.outHeight, options_.cropWidth, options_.cropHeight);
}

void CVisCtrlDrv::StabiliserModeFollow(std::uint32_t mode) {
  if (mode == lastOisMode_) return;
  const bool raw = LeavesMeanInShift(mode);
  // The first flag is true only when such a mode gives way to one of the others. A change between
  // two of them passes false and true.
  GVSUpdateHallContext(gvsCore_, LeavesMeanInShift(lastOisMode_) && !raw, raw);
  lastOisMode_ = mode;
}

void CVisCtrlDrv::CharacterisationLoad() {
  using enum sLensCharacterization::eCoefficient;
  constexpr float kFrontFocalLength = 2860;
  const CLensService* service = CLensService::instance;
  const sLensCharacterization* known = service ? service->GetLenCharacterizationData(channel_) : nullptr;
  const sLensCharacterization& lens = known ? *known : kDefaultLens;
  _sCameraCharacterizationData& camera = frameIn_.characterisation;
  camera.charType = lens.sensorID;
  // The validity goes into bit 8, above the integrator's value: the default lens gives 3 | 1 << 8
  // = 0x103.
  camera.charFlags = lens.integratorInfo | lens.lensCoefficientsValid << 8;
  camera.focusThreshold = lens.lensCoefficients[kKnee];
  camera.focalNear0 = lens.lensCoefficients[kOffsetBelow];
  camera.focalNear1 = lens.lensCoefficients[kSlopeBelow];
  camera.focalFar0 = lens.lensCoefficients[kOffsetAbove];
  camera.focalFar1 = lens.lensCoefficients[kSlopeAbove];
  camera.sagGain = lens.gravityFactor;
  if (!IsFrontCamera()) return;
  // With both slopes at 0 the front camera has the same focal length on either side of the knee,
  // wherever its focus is.
  camera.focalNear0 = camera.focalFar0 = kFrontFocalLength;
  camera.focalNear1 = camera.focalFar1 = 0;
}

void CVisCtrlDrv::FrameInFill(const sMetaData& meta, const _sVisProcessFrameInfo& info, const Geometry& geometry) {
  // Once after each RunStateReset. Later frames overwrite only the fields below, and the lens data
  // stays.
  if (!charLoaded_) {
    std::construct_at(&frameIn_);
    CharacterisationLoad();
    charLoaded_ = true;
  }
  const Rows rows(meta);
  frameIn_.width = options_.outWidth;
  frameIn_.height = options_.outHeight;
  frameIn_.extraInsetX = frameIn_.extraInsetY = 0;
  frameIn_.characterisation.principalX = static_cast<std::int32_t>(options_.outWidth / 2) - 1;
  frameIn_.characterisation.principalY = static_cast<std::int32_t>(options_.outHeight / 2) - 1;
  frameIn_.characterisation.pixelScale = gvsCore_.camera.pixelScale;
  frameIn_.frameTime = SecondsOf(meta.timestamp);
  // The time from the first row to the top of the output region, in nanoseconds. An offset of 100
  // in 1000 input rows, read as 2000 sensor rows of 5 microseconds, gives 1000 microseconds, so
  // 1000000.
  frameIn_.frameTimeNs =
      Saturate<std::int32_t>(Quotient(1000.0 * info.offsetY * rows.count * rows.lineTime, info.inHeight));
  frameIn_.gravityAlongAxis = GravityAlongAxis(frameIn_.frameTime);
  frameIn_.readoutUs = Saturate<std::uint32_t>(rows.count * rows.lineTime);
  frameIn_.readoutRows = frameIn_.sensorRows = rows.count;
  frameIn_.imageRows = meta.frameHeight;
  frameIn_.firstRow = rows.first;
  frameIn_.zoom = geometry.zoom;
  frameIn_.focusPosition = meta.af.targetPosition;
  frameIn_.historyCount = 0;
  frameIn_.exposure = meta.ae.exposureTime * 1e-6;

  frameIn_.motionCount = 0;
  // Hands over each sample once. What gathered during frames that returned early comes along with
  // the next one, as far as the ring still has it.
  for (; motionForwarded_ != motionWrite_; motionForwarded_ = (motionForwarded_ + 1) % kRing)
    frameIn_.motion[frameIn_.motionCount++] = motionRing_[motionForwarded_];
  LensShiftsCollect();
}

float CVisCtrlDrv::GravityAlongAxis(double time) const {
  constexpr double kWindow = 0.5;  // seconds
  float sum = 0;
  std::uint32_t count = 0;
  // Starts at motionOldest_, which only SampleAdd moves, so samples already handed to the library
  // still count in this average.
  for (std::uint32_t i = motionOldest_; i != motionWrite_; i = (i + 1) % kRing) {
    if (!(std::fabs(motionRing_[i].time - time) < kWindow)) continue;
    sum += gravityRing_[i].z;
    ++count;
  }
  return count ? sum / count : 0;
}

void CVisCtrlDrv::LensShiftsCollect() {
  frameIn_.hallCount = 0;
  const CLensService* lens = CLensService::instance;
  std::uint64_t newest, unused;
  bool extrapolate = false;
  if (!options_.lensShiftEnable || !lens || lens->GetLenXYIndexByTs(channel_, 0, newest, unused, extrapolate) != 0)
    return;
  // The service has begun to count anew, so reading starts over as well. As in MotionCollect, the
  // stored value is the next index to read.
  if (lensLastIndex_ > newest + 1) lensLastIndex_ = 0;
  const std::uint64_t held = newest < kRing ? 0 : newest - kRing + 1;
  for (std::uint64_t index = std::max(lensLastIndex_, held); index <= newest; ++index) {
    _sLenPositionXY position;
    if (lens->GetLenXYByIndex(channel_, index, &position) != 0) continue;
    frameIn_.hall[frameIn_.hallCount++] = {position.measuredX, position.measuredY, SecondsOf(position.timeCode)};
  }
  lensLastIndex_ = newest + 1;
}

void CVisCtrlDrv::LibraryRun(const sMetaData& meta, sCIspMetaDataSharedVisDebug* debug) {
  GVSGetPicIn(frameIn_, picData_);
  // Lens shifts are in micrometres. The pixels of the first camera measure 1.4 of them, those of the others one.
  picData_.unscaledShift = meta.chIndex;
  if (debug) {
    debug->frameIn = frameIn_;
    // Must be copied before GVSProcessOneFrame runs; picData below shows the state after it.
    debug->picDataBefore = picData_;
  }
  GVSProcessOneFrame(gvsCore_, picData_, warpMatrices_);
  if (!debug) return;
  debug->picData = picData_;
  debug->gvsCore = gvsCore_;
  std::ranges::copy(warpMatrices_, debug->matrices);
}

// The scaler counts output pixels from the corner of the picture, and knows nothing of the stretching. The library has
// the region in the middle of the frame.
void CVisCtrlDrv::StripsFill(const _sVisProcessFrameInfo& info, float stretch) {
  gvsCore_.bandCount = std::min<std::int32_t>(gvsCore_.bandCount, kScalerBandsMax);
  for (std::int32_t band = 0; band < gvsCore_.bandCount; ++band) {
    std::ranges::copy(warpMatrices_[band], strips_[band]);
    for (std::uint32_t row = 0; row < 3; ++row) {
      float* const terms = strips_[band] + 3 * row;
      // Multiplies by a shift from the right: the scaler's output pixel (0, 0) is the library's
      // point (marginX, marginY).
      terms[2] += terms[0] * gvsCore_.marginX + terms[1] * gvsCore_.marginY;
    }
    for (std::uint32_t column = 0; column < 3; ++column) {
      float* const terms = strips_[band] + column;
      // The third row is the divisor of the perspective, so adding offsetX times that row adds
      // offsetX after the division. With a stretch of 1.25 and an offset of 100, the library's x
      // of 1000 becomes 900.
      terms[0] = terms[0] / stretch + info.offsetX * terms[6];
      terms[3] += info.offsetY * terms[6];
    }
  }
}

std::uint32_t CVisCtrlDrv::MeshWrite(CISPBESProcDrv& scaler, const _sVisProcessFrameInfo& info, Mesh mesh,
                                     const Distortion* distortion, sCIspMetaDataSharedVisDebug* debug) {
  sBESProcWarpStrips strips = {.matrices = strips_,
                               .count = static_cast<std::uint32_t>(gvsCore_.bandCount),
                               .rows = static_cast<std::uint32_t>(gvsCore_.transform.bandRows),
                               .input = {options_.outWidth, options_.outHeight},
                               .output = {options_.cropWidth, options_.cropHeight}};
  std::uint32_t words = 0;
  std::uint32_t warpConfig = 0;
  if (distortion) {
    // The lens correction and the stabilisation go into one mesh here. ScalerSetup isn't called in
    // this case, and the host sees a warpConfig of 0.
    scaler.SetWarperGDCM3DmaBuffer(strips, distortion->header, distortion->table, mesh.buffer, mesh.capacity, &words);
  } else {
    strips.streamFlags = 1;
    scaler.SetWarperM3DmaBuffer(strips, mesh.buffer, mesh.capacity, &words);
    warpConfig = ScalerSetup(scaler, info, words != 0);
  }
  if (debug) {
    debug->warpConfig = warpConfig;
    std::ranges::fill(debug->reservedA, 0);
    std::ranges::fill(debug->reserved21100, 0);
    std::ranges::fill(debug->reservedB, 0);
  }
  // The mesh has been written either way, but with the switch off the caller learns of none.
  return warpApply_ ? words : 0;
}

std::uint32_t CVisCtrlDrv::ScalerSetup(CISPBESProcDrv& scaler, const _sVisProcessFrameInfo& info, bool hasMesh) const {
  sBESProcWarpConfig config = {
      .verticalTaps = 7, .lineMode = sBESProcWarpConfig::LineModeFor(options_.outWidth), .noWarp = true};
  // With the switch off, the output picture stays as it was set elsewhere, and the configuration
  // goes out without a mesh.
  if (warpApply_) {
    sBESProcPicture picture;
    picture.sourceWidth = info.outWidth;
    picture.sourceHeight = info.outHeight;
    picture.width = options_.cropWidth;
    // Only line counts are shifted, not the width: a shift of 1 turns 1080 lines into 540.
    picture.height = ShiftRight(options_.cropHeight, info.sizeShift);
    picture.extraLines = ShiftRight(info.extraLines, info.sizeShift);
    picture.format = eBESProcOutputFormat{info.outputFormat};
    std::ranges::copy(info.chromaOffset, picture.chromaOffset);
    picture.pixelFormat = DMA_YCC4228_1PLANE;
    scaler.SetOutputPictureSizeFormat(picture, info.scalerOutput);
    // The picture size is set by now, but without a mesh the warp configuration is left alone.
    if (!hasMesh) return 0;
    config.meshMode = 3;
    config.meshFlag = true;
  }
  scaler.SetupWarpConfig(config, info.scalerOutput);
  return scaler.GetWarpConfig();
}
