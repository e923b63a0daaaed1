// The extraction of the sensor's phase-detection pixels (PDP), which follows the position of the lens.

#include <cmath>
#include <cstring>

#include "camfirm/IspEngine/driver/CISPRawScaleDrv.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"

using namespace algoctl;

namespace {

// LensExchange copies this struct byte by byte to and from two 32-bit words of the host's
// metadata. It has to remain two adjacent floats, x before y.
struct Shift {
  float x = 0;  // micrometres
  float y = 0;
};

// Where the lens was during the frame.
struct Lens {
  // Marks a run mode for which no focus distance can be computed. The distance then stays 0.
  static constexpr std::uint16_t kNoModel = 0xFFFF;

  std::array<std::uint16_t, 3> gravityAngles = {};  // degrees from the x, y and z axes
  std::int16_t position = 0;
  Shift shift;
  Shift secondShift;  // during the second exposure
  std::uint16_t distance = 0;
  std::uint16_t model = 0;  // of focus distance
};

// Leaves the lens untouched and returns false if there is no motion service or it has no reading,
// so the angles stay 0.
bool GravityMeasure(Lens& lens) {
  _sVector3d gravity;
  if (!CMotionService::instance || CMotionService::instance->GetGravityByTs(0, &gravity, false) != 0) return false;
  // Each part is taken as the cosine of the angle to its axis, which requires a gravity vector of
  // unit length. A part of 1 gives 0 degrees, 0 gives 90 and -0.5 gives 120.
  const auto angle = [](float part) {
    return Saturate<std::uint16_t>(static_cast<float>(std::acos(part) * 180 / 3.14159) + 0.5f);
  };
  lens.gravityAngles = {angle(gravity.x), angle(gravity.y), angle(gravity.z)};
  return true;
}

// Run modes 3, 5 and 8 have no model. A mode beyond the table falls back to model 0, so a new mode
// needs an entry here if that is not wanted.
std::uint16_t DistanceModelOf(std::uint32_t runMode) {
  constexpr std::uint16_t kModels[] = {0, 1, 0, Lens::kNoModel, 0, Lens::kNoModel, 2, 2, Lens::kNoModel};
  return runMode < std::size(kModels) ? kModels[runMode] : 0;
}

// Starts from the focus position in the exposure metadata and replaces it with measured averages
// where the lens service can give them. Without the service, shift and distance stay 0.
Lens LensMeasure(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  Lens lens;
  lens.position = meta.ae.focusPosition;
  const bool gravityKnown = GravityMeasure(lens);
  const CLensService* service = CLensService::instance;
  if (!service || meta.chIndex >= kServiceChannels) return lens;

  // Timestamps are in ticks, exposure and readout times in microseconds. At 24 MHz this is 24, so
  // an exposure of 10,000 microseconds spans 240,000 ticks.
  const std::uint64_t ticksPerMicrosecond = IspTimestampFrequency() / 1'000'000;
  const std::uint64_t readout = ticksPerMicrosecond * meta.readoutTime;
  // Averages from one exposure before the given time until one readout after it, so that the lines
  // read out last are covered as well. If there is no average, the newest position has to do, and
  // failing that no shift at all.
  const auto meanShift = [&](std::uint64_t time, std::uint32_t exposureTime) -> Shift {
    Shift mean;
    if (service->GetAvgXYPos(meta.chIndex, time - ticksPerMicrosecond * exposureTime, time + readout, mean.x, mean.y) ==
        0)
      return mean;
    _sLenPositionXY newest;
    return service->GetLatestLenXY(meta.chIndex, &newest) == 0 ? Shift{newest.x, newest.y} : Shift{};
  };
  lens.shift = meanShift(meta.timestamp, meta.ae.exposureTime);
  const auto* second = frame.host.Get<sCIspMetaDataSharedSifr>();
  if (second && meta.ae.sifrEnabled && meta.ae.sifrExposureTime)
    lens.secondShift = meanShift(second->readoutOffset, meta.ae.sifrExposureTime);
  // Such a frame consists of the second exposure, so the shift during that one counts. It is zero
  // if the second exposure was not measured above.
  if (meta.sifrFrameType == sMetaData::kSifrFrame) lens.shift = lens.secondShift;

  float position;
  const std::uint64_t start = meta.timestamp - ticksPerMicrosecond * meta.ae.exposureTime;
  // If this fails, the position from the exposure metadata stays.
  if (service->GetAvgZPos(start, meta.timestamp + readout, meta.chIndex, &position) == 0)
    lens.position = Saturate<std::int16_t>(position + 0.5f);
  // The distance depends on the lens's tilt as well as its position, so without gravity it is not
  // computed. The sensor descriptor is used unchecked here: PDPSetup calls this function only when
  // it has one.
  if (gravityKnown) lens.model = DistanceModelOf(service->GetApsRunMode(meta.chIndex));
  if (gravityKnown && lens.model != Lens::kNoModel)
    lens.distance = frame.ch.defects.pdafSensor.descr->distanceModels[lens.model].PositionToDistance(
        lens.gravityAngles[2], lens.position);
  return lens;
}

// A replayed frame takes shift and distance from the host's metadata. Any other reports them there.
void LensExchange(const Frame& frame, Lens& lens) {
  auto* raw = frame.host.Get<sCIspMetaDataSharedRawProc>();
  if (!raw) return;
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  auto* second = frame.host.Get<sCIspMetaDataSharedSifr>();
  // The host's values replace the ones just measured, and the return below keeps the record from
  // being overwritten.
  if (IsReplayed(frame) || (input && input->inputMode == sCIspMetaDataSharedInput::kInputReplay)) {
    const bool useSecond = second && frame.meta.sifrFrameType == sMetaData::kSifrFrame;
    std::memcpy(static_cast<void*>(&lens.shift), useSecond ? second->lensPosition : raw->focusReportWords,
                sizeof(Shift));
    // The conversion to 16 bits drops the model, which is in the upper half of the word.
    lens.distance = raw->focusReportWords[2];
    return;
  }
  std::ranges::copy(lens.gravityAngles, raw->focusReport);
  raw->focusReport[3] = lens.position;
  std::memcpy(raw->focusReportWords, &lens.shift, sizeof(Shift));
  // Model 2 and distance 300 make 131372, of which a replay gets back the lower 16 bits, 300.
  raw->focusReportWords[2] = std::uint32_t{lens.model} << 16 | lens.distance;
  if (second) std::memcpy(second->lensPosition, &lens.secondShift, sizeof(Shift));
}

// A raw scaler's window within the sensor's read-out. A still's windows are there already.
sBTRect ReadOutWindow(const Frame& frame, std::size_t unit) {
  sBTRect window = frame.ch.raw.rsclWindow[unit];
  if (frame.IsStill()) return window;
  // The scaler's window is relative to the zoomed input, so both origins are added. The size stays
  // the same.
  window.x += frame.meta.inputRect.x + frame.meta.zoomCrop.x;
  window.y += frame.meta.inputRect.y + frame.meta.zoomCrop.y;
  return window;
}

void GivenParamsSet(const Frame& frame, std::size_t unit) {
  const sMetaData& meta = frame.meta;
  const sBTRect window = ReadOutWindow(frame, unit);
  CISPRawScaleDrv& drv = *frame.ch.drv.rawScaleDrv[unit];
  // The given parameters count from the raw origin, and the driver gets the distance from the
  // window to it. With an origin of 100 and a window at 164 that is -64. A still needs no such
  // shift.
  drv.PDPSetParams(*meta.pdpParams, frame.IsStill() ? 0 : meta.rawOriginX - window.x,
                   frame.IsStill() ? 0 : meta.rawOriginY - window.y);
  drv.PDPSetBlackLevel(meta.blackLevel);
}

// Tells the host where the phase pixels lie in the read-out.
void RegionsReport(const Frame& frame, const PDAF::ISP::PDP& params, const sBTRect& readOut) {
  // The host reads this layout directly: two words, then eight regions of 24 bytes, 200 bytes in
  // all. Order and widths of the fields must not change.
  struct Report {
    std::uint32_t version;
    std::uint32_t count;
    struct {
      std::uint32_t pairs, slot;
      std::uint16_t x, y, stepX, stepY;
      std::uint32_t countX, countY;
    } regions[8];
  };
  auto* report = reinterpret_cast<Report*>(frame.host.Bytes(kHostMetaPdpRegion, sizeof(Report)));
  if (!report) return;
  std::uint32_t count = 0;
  for (std::size_t i = 0; i < std::size(report->regions); ++i) {
    // Unused windows are skipped and the others move up. If just windows 1 and 3 are enabled, they
    // become regions 0 and 1 and the count is 2.
    if (!FieldBit(0).Get(params.windowA[i])) continue;
    auto& region = report->regions[count++];
    region.pairs = PDAF::SiteWidth(frame.ch.defects.pdafSensor.descr->pixelPattern) == 2;
    region.slot = FieldBits(1, 2).Get(params.windowA[i]) + 1;
    // The parameters place the phase pixels within the scaler's window, so its origin is added to
    // get positions in the read-out.
    region.x = FieldBits(0, 12).Get(params.windowB[i]) + readOut.x;
    region.y = FieldBits(16, 28).Get(params.windowB[i]) + readOut.y;
    region.stepX = FieldBits(4, 15).Get(params.windowA[i]);
    region.stepY = FieldBits(16, 28).Get(params.windowA[i]);
    region.countX = FieldBits(0, 10).Get(params.windowC[i]);
    region.countY = FieldBits(16, 26).Get(params.windowC[i]);
  }
  report->version = 1;
  report->count = count;
}

void ParamsGenerate(const Frame& frame, std::size_t unit, const Lens& lens) {
  sMetaData& meta = frame.meta;
  const PDAF::Sensor& sensor = frame.ch.defects.pdafSensor;
  const sBTRect readOut = ReadOutWindow(frame, unit);
  // Converts the window from binned pixels to the sensor's full array. With a sensor origin of 8,
  // binning by 2, an active area at 16 and a window at 100, x becomes 8 + 2 * 116 = 240.
  const sBTRect window = {sensor.x + sensor.binX * (meta.activeRect.x + readOut.x),
                          sensor.y + sensor.binY * (meta.activeRect.y + readOut.y), sensor.binX * readOut.width,
                          sensor.binY * readOut.height};
  meta.pdpWindow[unit] = window;

  auto input = WindowInput<PDAF::ISP::PDP::Input>(window, sensor);
  input.offset = meta.blackLevel;
  // Halving turns 256ths of a micrometre into 128ths, so 1.5 goes from 384 to 192. PDPSetup must
  // have stored the shift in the metadata before this.
  input.oisX = Saturate<std::int16_t>(meta.lensPosX256 >> 1);
  input.oisY = Saturate<std::int16_t>(meta.lensPosY256 >> 1);
  input.distance = lens.distance;
  input.enable = input.distanceComp = input.oisComp = true;
  PDAF::ISP::PDP& params = frame.ch.defects.pdpConfig[unit];
  params.Gen(sensor, input);
  frame.ch.drv.rawScaleDrv[unit]->PDPSetParams(params, 0, 0);
  // There is one report per frame, and it describes the first unit.
  if (unit == 0) RegionsReport(frame, params, readOut);
}

}  // namespace

void CAlgoControlTq11::PDPSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  sMetaData& meta = frame.meta;
  // Cleared before the early return, so that a frame without new settings does not carry windows
  // from earlier use.
  std::ranges::fill(meta.pdpWindow, sBTRect{});
  if (!ch.drv.rawProcDrv || !ch.frame.AreSettingsDue()) return;
  const auto* bypasses = RecordedBypassesOf(frame);
  // Extraction needs either parameters given with the frame or a sensor descriptor to generate
  // them from.
  const bool enable = ch.defects.focusPixelEnable[DefectFields::kExtraction] && !(bypasses && bypasses->pdpBypassed) &&
                      (meta.pdpParams || ch.defects.pdafSensor.descr);

  Lens lens;
  // The lens is measured once, ahead of the loop, so that all units correct for the same position.
  // Given parameters need no measurement.
  if (enable && !meta.pdpParams) {
    lens = LensMeasure(frame);
    LensExchange(frame, lens);
    // Stored after the exchange, so a replayed frame uses the host's shift and not the lens's
    // present one.
    meta.lensPosX256 = Saturate<std::int32_t>(lens.shift.x * 256);
    meta.lensPosY256 = Saturate<std::int32_t>(lens.shift.y * 256);
  }
  for (std::size_t unit = 0; unit < kRawScaleUnits; ++unit) {
    // A unit with an empty window has nothing to extract and is bypassed.
    const bool runs = enable && !IsEmpty(ch.raw.rsclWindow[unit]);
    if (runs && meta.pdpParams) GivenParamsSet(frame, unit);
    if (runs && !meta.pdpParams) ParamsGenerate(frame, unit, lens);
    ch.drv.rawScaleDrv[unit]->PDPBypass(!runs);
  }
}
