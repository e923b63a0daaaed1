// The windows of a frame, from the sensor's read-out to the outputs. Changes take effect at a frame boundary.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/DefectBinning.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

// Turns zoom updates and window commands into the windows that a frame is captured and scaled
// with. Updates collect in geometry_.zoom, with marks for the groups that changed; a full update
// is staged until the next frame is prepared. UpdateZoomParam then consumes the marks, programs
// the read-out and the raw path if necessary, copies the windows into record_ and publishes them.
// Initial windows, the binning of the defect table and the conversion of the calibrated principal
// point belong here as well.
constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

constexpr std::uint32_t kBinningCodeSifDma = 3;
constexpr sBTRect kWholeFrame = {0, 0, 1000, 1000};  // In thousandths.

// An area without width or height stands for one that has not been set, and several defaults below
// depend on this test.
bool IsEmpty(const auto& area) { return area.width == 0 || area.height == 0; }
sRectSize SizeOf(const sBTRect& rect) { return {rect.width, rect.height}; }

// Both arrays must have the same type and length, or the call does not compile.
template <class T, std::size_t N>
void Copy(const T (&from)[N], T (&to)[N]) {
  std::ranges::copy(from, to);
}

// Takes over the groups of windows that `from` marks, and marks them in `to`.
void ZoomMerge(sZoomParam& to, const sZoomParam& from) {
  // Marks are added and never removed here, so a change that no frame has taken yet survives a
  // later update. If sensorCrop is pending and an update brings just yccWindow, both are marked
  // afterwards and the older crop keeps its value.
  const auto take = [&](bool sZoomParam::Updates::*group) {
    to.update.*group |= from.update.*group;
    return from.update.*group;
  };
  using Updates = sZoomParam::Updates;
  if (take(&Updates::sensorCrop)) to.sensorCrop = from.sensorCrop;
  if (take(&Updates::fesAlign)) to.fesAlign = from.fesAlign;
  // Crop and size share one mark, so an update has to bring both of them.
  if (take(&Updates::fesCrop)) {
    to.fesCrop = from.fesCrop;
    to.fesSize = from.fesSize;
  }
  if (take(&Updates::besCrop)) {
    Copy(from.besCrop, to.besCrop);
    Copy(from.outputWindow, to.outputWindow);
  }
  if (take(&Updates::yccWindow)) {
    to.yccWindow = from.yccWindow;
    to.yccCaptureWindow = from.yccCaptureWindow;
  }
  if (take(&Updates::faceDetection)) {
    to.faceDetectionCrop = from.faceDetectionCrop;
    to.faceDetectionSize = from.faceDetectionSize;
  }
  // The cascade groups are copied without being marked in `to`, since ScalerWindowsRecord copies
  // them into each record that it fills.
  if (from.update.cascadeSize) Copy(from.cascadeSize, to.cascadeSize);
  if (from.update.cascadeWindow) Copy(from.cascadeWindow, to.cascadeWindow);
  Copy(from.achievedZoom, to.achievedZoom);
  to.sequence = from.sequence;
  to.cascade = from.cascade;
}

// Makes one axis of the crop relative to the read-out window. A crop that does not start inside it takes all of it.
void CropAxisFit(std::uint32_t& start, std::uint32_t& length, std::uint32_t windowStart, std::uint32_t windowLength) {
  // With a window that starts at 100 and is 1000 long, a crop starting at 300 with length 400
  // becomes 200 with length 400. One starting at 100 or before becomes 0 with length 1000,
  // whatever its length was.
  if (start > windowStart) {
    start -= windowStart;
  } else {
    start = 0;
    length = windowLength;
  }
}

}  // namespace

void CImageCaptureTq6::SetOutputSize(const sCImageSensorConfig*, std::uint16_t width, std::uint16_t height) {
  stream_.outputSize = {width, height};
}

// Without tuning data the settings are value-initialised, so callers need no check of their own.
sIspConfigurationParam CImageCaptureTq6::PipelineSettings() const {
  return devices_.tuning ? devices_.tuning->IspConfigurationParamGet(stream_.config) : sIspConfigurationParam{};
}

void CImageCaptureTq6::SifBinParamGet(std::uint32_t* xShift, std::uint32_t* yShift) {
  // In this mode both shifts are 0, whatever the tuning says.
  const sIspConfigurationParam settings =
      Mode() == STREAMING_SIF_DMA ? sIspConfigurationParam{0, 0, kBinningCodeSifDma} : PipelineSettings();
  *xShift = settings.preScaleX;
  *yShift = settings.preScaleY;
}

// The back end's windows lie in the front-end scaler's output, which may have half the frame's columns.
void CImageCaptureTq6::InitProcWindow(std::uint32_t width, std::uint32_t height) {
  const sBTRect frame = {0, 0, width, height};
  // A shift of 1 makes 2000 columns out of 4000, while the number of lines stays.
  const sBTRect scaled = {0, 0, ShiftRight(width, PipelineSettings().preScaleX), height};
  sZoomParam& zoom = geometry_.zoom;
  // Assigning the whole structure drops older marks and leaves just the sensor crop pending, so
  // the next UpdateZoomParam programs the read-out.
  zoom.update = {.sensorCrop = true};
  zoom.sensorCrop = frame;
  zoom.yccWindow = zoom.yccCaptureWindow = scaled;
  zoom.fesAlign = zoom.fesCrop = {0, 0, stream_.windowSize.width, stream_.windowSize.height};
  zoom.fesSize = SizeOf(zoom.fesCrop);
  for (std::uint32_t i = 0; i < sZoomParam::kOutputs; ++i) {
    zoom.besCrop[i] = scaled;
    zoom.outputWindow[i] = zoom.cascadeWindow[i] = frame;
    zoom.cascadeSize[i] = SizeOf(frame);
  }
  // Empty explicit windows make ScalerWindowsRecord derive the front-end crop from the whole
  // input.
  geometry_.explicitWindow = {};
  geometry_.explicitSize = {};
  stream_.controlRoi = kWholeFrame;
  if (CProcWindowService::instance) CProcWindowService::instance->ISPInputCropSet(channel_, &stream_.crop);
}

// A full update replaces one that is still staged and waits for the frame boundary. A partial one
// is merged at once, though the record sees it no earlier than the next UpdateZoomParam.
void CImageCaptureTq6::ProcessZoomUpdate(const sZoomParam* zoom) {
  if (!zoom) return;
  if (zoom->fullUpdate) {
    geometry_.stagedZoom = *zoom;
    geometry_.staged = true;
  } else {
    StagedWindowsApply();  // It is older, and must not undo this update later.
    ZoomMerge(geometry_.zoom, *zoom);
  }
  // Not part of ZoomMerge, so it takes effect for a staged update immediately.
  geometry_.zoom.cascadeSub = zoom->cascadeSub;
}

void CImageCaptureTq6::StagedWindowsApply() {
  // The exchange clears the flag as it is read, so a staged update is merged once.
  if (std::exchange(geometry_.staged, false)) ZoomMerge(geometry_.zoom, geometry_.stagedZoom);
}

// A null crop or size leaves the stored value alone, so a caller can change one without knowing
// the other.
void CImageCaptureTq6::CmdProcWindowSizeSet(eProcWindow window, const sBTRect* crop, const sRectSize* size) {
  sZoomParam& zoom = geometry_.zoom;
  const auto store = [](auto& to, const auto* from) {
    if (from) to = *from;
  };
  switch (window) {
    case PROC_WINDOW_FES:
      store(zoom.fesCrop, crop);
      store(zoom.fesSize, size);
      // The mark is needed because ScalerWindowsRecord takes over the front-end crop only when it
      // has changed. The main, capture and YCC windows are copied without one.
      zoom.update.fesCrop = true;
      break;
    case PROC_WINDOW_MAIN:
    case PROC_WINDOW_SCL1:
    case PROC_WINDOW_CAPTURE: {
      // The three outputs must have consecutive values in the enumeration, with PROC_WINDOW_MAIN
      // as output 0.
      const std::uint32_t output = window - PROC_WINDOW_MAIN;
      store(zoom.besCrop[output], crop);
      store(zoom.cascadeSize[output], size);
      // A new size also resets the placement: the image fills its output from the origin.
      if (size) zoom.outputWindow[output] = zoom.cascadeWindow[output] = {0, 0, size->width, size->height};
      break;
    }
    case PROC_WINDOW_FACE_DETECTION:
      store(zoom.faceDetectionCrop, crop);
      store(zoom.faceDetectionSize, size);
      break;
    case PROC_WINDOW_YCC:
      store(zoom.yccWindow, crop);
      break;
    case PROC_WINDOW_YCC_CAPTURE:
      store(zoom.yccCaptureWindow, crop);
      break;
  }
}

// Brings the record up to date in a fixed order: staged windows, input rectangle, read-out, scaler
// windows, publication. Tests for an empty rectangle are made before the lines that fill it,
// because they tell whether the record is still fresh.
void CImageCaptureTq6::UpdateZoomParam() {
  if (!record_) return;
  sMetaData& frame = *record_;
  StagedWindowsApply();
  // A frame that the host hands back has brought its own windows. The next one from the sensor takes the update.
  const sZoomParam::Updates changed =
      frame.reprocessed ? sZoomParam::Updates{} : std::exchange(geometry_.zoom.update, {});
  // Remembered now, as inputRect is about to be filled. The last step uses it to decide whether
  // split PD has to follow.
  const bool inputRectIsNew = changed.fesAlign || IsEmpty(frame.inputRect);

  // Keeps the earlier alignment window until an update changes it, so a frame without an update
  // gets the same input as the one before.
  if (changed.fesAlign || IsEmpty(geometry_.secondWindow)) geometry_.secondWindow = geometry_.zoom.fesAlign;
  frame.inputRect = geometry_.secondWindow;
  const bool firstFrame = IsEmpty(frame.activeRect);
  // A sensor that does not omit the idle second read-out is reprogrammed for each frame in such a
  // mode, even if the ratio is unchanged.
  const bool sifrChanged =
      IsSifrRead() && (frame.ae.sifrOn != geometry_.sifrSkipRatio || !devices_.sensor->OmitsIdleSifr());
  if (devices_.sensor && !frame.reprocessed && (changed.sensorCrop || sifrChanged || firstFrame)) {
    // If the sensor cannot move its window while streaming, the frame goes to standby instead. The
    // first frame is exempt, since nothing has been read out with an older window yet.
    if (changed.sensorCrop && !firstFrame && !devices_.sensor->IsReadOutWindowSupported()) frame_.forceStandby = true;
    ReadOutWindowApply(frame);
    RawPathProgram();
    // ReadOutWindowWrite has limited inputRect to the read-out. A new alignment window is put back
    // at its full size.
    if (changed.fesAlign) frame.inputRect = geometry_.secondWindow;
  }
  frame.secondRaw = sifr_.active;
  frame.activeRect = IsReplaying() && !IsEmpty(geometry_.replayWindow) ? geometry_.replayWindow : geometry_.sifrWindow;
  // Relative to the active area, so the default starts at 0,0 and covers it completely.
  if (IsEmpty(frame.inputRect)) frame.inputRect = {0, 0, frame.activeRect.width, frame.activeRect.height};
  frame.zoomCrop = sRect16::From(geometry_.rawCrop);
  frame.captureCrop = stream_.crop;
  frame.compressedHeight = stream_.format.compressed ? stream_.outputSize.height << 8 : 0;

  ScalerWindowsRecord(frame, changed);
  // Publishes what the record contains, so it has to follow ScalerWindowsRecord.
  UpdateProcWindow();
  if (devices_.sensor && inputRectIsNew) SplitPdWindowFollow(frame);
}

// Gives the sensor its read-out window, and tells the frame where that lies.
void CImageCaptureTq6::ReadOutWindowWrite(sMetaData& frame) {
  CImageSensor& sensor = *devices_.sensor;
  const sBTRect& window = geometry_.sifrWindow;
  std::uint16_t originX, originY, cropX, cropY;
  sensor.ReadOutOffsetGet(&originX, &originY, stream_.config);
  sensor.SensorDigitalCropGet(&cropX, &cropY);
  // The sensor takes inclusive ends, and the digital crop needs extra pixels before the window.
  // With window.x 100, originX 8, cropX 4 and a width of 1000, x is 108 and the columns run from
  // 104 to 1107. That makes 1004 columns, the limit applied to inputRect.width below.
  const std::uint32_t x = window.x + originX, y = window.y + originY;
  sensor.ReadOutSizeSet(true, x - cropX, x + window.width - 1, y - cropY, y + window.height - 1, false);
  frame.rawOriginX = originX;
  frame.rawOriginY = originY;
  frame.inputRect.width = std::min(frame.inputRect.width, window.width + cropX);
  frame.inputRect.height = std::min(frame.inputRect.height, window.height + cropY);
}

void CImageCaptureTq6::ReadOutWindowApply(sMetaData& frame) {
  geometry_.sifrWindow = geometry_.zoom.sensorCrop;
  ReadOutWindowWrite(frame);
  // The exchange stores the new ratio and compares it with the old one. Since the rest runs only
  // on a change, a ratio that does not suit the sensor mode is logged once and not again for each
  // frame.
  if (std::exchange(geometry_.sifrSkipRatio, frame.ae.sifrOn) == frame.ae.sifrOn) return;
  sifr_.active = frame.ae.sifrOn > 0;
  if (sifr_.active && !IsSifrRead()) {
    if (LogsWarnings()) FFW_WARNING("Sensor config %d but currSifrSkipRatio %d\n", stream_.config, frame.ae.sifrOn);
    sifr_.active = false;
  }
}

// Programs the sensor interface and its DMA for the read-out window. With side data, each holds half of its lines.
void CImageCaptureTq6::RawPathProgram() {
  const sBTRect& window = geometry_.sifrWindow;
  const std::uint16_t width = window.width, height = RawHeightGet(window.height);
  // Set before CaptureDataConfig, and stream_.crop is read after it, so that the crop used below
  // is the one in force after that call.
  stream_.outputSize = {width, height};
  CaptureDataConfig();

  sBTRect& crop = geometry_.rawCrop = stream_.crop;
  CropAxisFit(crop.x, crop.width, window.x, window.width);
  CropAxisFit(crop.y, crop.height, window.y, window.height);
  // The output narrows to the crop, but the sensor interface below is still configured with the
  // local `width`, the full width of the read-out window.
  stream_.outputSize.width = frame_.descriptor.width = crop.width;
  frame_.descriptor.height = height;

  CSensorInterface* sensorInterface = devices_.sensorInterface;
  if (!sensorInterface) return;
  sensorInterface->Config(width, height, stream_.sensorPixelFormat);
  // When two read-outs are stacked, the source has the lines of the whole window.
  sensorInterface->ConfigFEPSrcSize(width, sifr_.stacked ? window.height : height);
  // The flag serves as a shift count: stacking halves the number of lines, and otherwise the shift
  // is 0.
  sensorInterface->Crop(0, 0, crop.width, RawHeightGet(crop.height) >> sifr_.stacked);
  SensorInterfaceBinningConfig();
}

void CImageCaptureTq6::ScalerWindowsRecord(sMetaData& frame, const sZoomParam::Updates& changed) {
  const sZoomParam& zoom = geometry_.zoom;
  // Remembered in geometry_, so later frames keep an explicit front-end window although the mark
  // has been consumed.
  if (changed.fesCrop) {
    geometry_.explicitWindow = zoom.fesCrop;
    geometry_.explicitSize = zoom.fesSize;
  }
  const sRectSize whole = IsEmpty(stream_.windowSize) ? SizeOf(frame.inputRect)
                                                      : sRectSize{stream_.windowSize.width, stream_.windowSize.height};
  frame.fsclCrop = geometry_.explicitWindow;
  // Without an explicit window the crop is the whole input, counted after the column pre-scaler:
  // 4000 by 3000 becomes 2000 by 3000 with a shift of 1.
  if (IsEmpty(frame.fsclCrop))
    frame.fsclCrop = {0, 0, ShiftRight(whole.width, PipelineSettings().preScaleX), whole.height};
  frame.fsclOutSize = IsEmpty(geometry_.explicitSize) ? SizeOf(frame.fsclCrop) : geometry_.explicitSize;
  // Overrides even an explicit size, because this combination passes the input on with nothing but
  // the column shift applied.
  if (ChipIDGet() == kChipWithoutFrontScaler && geometry_.sbs)
    frame.fsclOutSize = {ShiftRight(frame.inputRect.width, PipelineSettings().preScaleX), frame.inputRect.height};

  Copy(zoom.besCrop, frame.scalerCrop);
  Copy(zoom.outputWindow, frame.outRect);
  Copy(zoom.cascadeSize, frame.outSize);
  Copy(zoom.cascadeWindow, frame.outOffsetRect);
  frame.yccCropVideo = zoom.yccWindow;
  frame.yccCropStill = zoom.yccCaptureWindow;
  // The request lasts for one frame. Without a change the rectangle in the record is left as it
  // was and is marked as not valid.
  frame.fdRequestValid = changed.faceDetection;
  if (changed.faceDetection) {
    frame.fdRect = zoom.faceDetectionCrop;
    frame.fdRequestSize = zoom.faceDetectionSize;
  }
  Copy(zoom.achievedZoom, frame.zoomScale);
  frame.zoomSequence = zoom.sequence;
  frame.out0SizeOverride = zoom.cascade;
  frame.cascadeSub = zoom.cascadeSub;
  frame.previewScaler = geometry_.previewScaler;
  frame.afClipInstance1 = stream_.secondaryFocusStatistics;
}

void CImageCaptureTq6::SplitPdWindowFollow(sMetaData& frame) {
  // The sensor learns the window even while split PD is off. If it is on, it is enabled again for
  // the new window, and its frame data is read after that.
  devices_.sensor->SplitPdWindowSet(frame.inputRect);
  if (!sideData_.splitPdActive) return;
  devices_.sensor->SplitPdEnable(true);
  SplitPdInfoRecord();
  CLogger::Log("%s SplitPD zoom: Frame[%d] @%lld. rv %lld fv %lld\n", Name(), frame.frameNumber,
               static_cast<long long>(IspTimeCodeGet()), static_cast<long long>(times_.frameStart),
               static_cast<long long>(times_.frameEnd));
}

void CImageCaptureTq6::UpdateProcWindow() {
  if (!CProcWindowService::instance) return;
  const sMetaData& frame = *record_;
  sProcWindowRect crops;
  sProcWindowSize sizes;
  std::uint32_t cropMask = 0, sizeMask = 0;
  // Each entry sets its own bit in the mask, which tells the service which elements of the arrays
  // have been filled.
  const auto crop = [&](std::uint32_t index, const sBTRect& rect) {
    crops.crop[index] = rect;
    cropMask |= 1u << index;
  };
  const auto size = [&](std::uint32_t index, const sRectSize& value) {
    sizes.size[index] = value;
    sizeMask |= 1u << index;
  };

  size(PROC_SIZE_SENSOR, {stream_.sensorSize.width, stream_.sensorSize.height});
  crop(PROC_CROP_SENSOR, frame.activeRect);
  crop(PROC_CROP_FES_ALIGN, frame.inputRect);
  crop(PROC_CROP_FES, frame.fsclCrop);
  size(PROC_SIZE_FES, frame.fsclOutSize);
  for (std::uint32_t i = 0; i < sMetaData::kScalers; ++i) {
    crop(PROC_CROP_MAIN + i, frame.scalerCrop[i]);
    size(PROC_SIZE_MAIN + i, frame.outSize[i]);
  }
  crop(PROC_CROP_YCC, frame.yccCropVideo);
  crop(PROC_CROP_YCC_CAPTURE, frame.yccCropStill);
  // Taken from the zoom state, because the record's face rectangle is renewed only when it
  // changes.
  crop(PROC_CROP_FACE, geometry_.zoom.faceDetectionCrop);
  size(PROC_SIZE_FACE, geometry_.zoom.faceDetectionSize);
  CProcWindowService::instance->ProcWindowSet(channel_, frame.frameNumber, &crops, &sizes, true, cropMask, sizeMask,
                                              VISION_PIPE_DEFAULT, PDE_PIPELINE_DEFAULT,
                                              {.sbs = geometry_.sbs, .doubleWidth = PipelineSettings().preScaleX != 0});
}

// The table belongs to the sensor's driver, which builds it anew for every request.
void CImageCaptureTq6::UpdateDPCForSIFBinning(sCImageSensorStaticDefecTableInfo* info) {
  if (!info->table) return;
  auto* entries = const_cast<std::uint32_t*>(info->table);
  // Works within the table itself, so count and size shrink with it. Both must be updated before
  // the flush, which covers just the entries that remain.
  info->count = ic::DefectsBin({entries, info->count});
  info->size = info->count * sizeof *entries;
  // The processor has rewritten the entries in its cache, and a reader that goes to memory
  // directly would otherwise see the old ones.
  ffwCacheFlush(entries, info->size);
}

// Moves the calibrated principal point into the current mode: it is scaled from the calibration's units to the pixels
// of the matching mode, shifted by the difference of the two modes' crops, and binned.
void CImageCaptureTq6::ComputeCameraCalData() {
  const sCameraCalibrationData& calibration = geometry_.calibration;
  const sCImageSensorConfig* reference = SensorModeGet(calibration.configuration);
  // A width of 0 would be a division by zero in the scale. If the calibration cannot be used, the
  // previous principal point stays.
  if (!geometry_.calibrationValid || !reference || reference->outputWidth == 0) return;

  const sCImageSensorConfig& mode = SensorMode();
  const double scale = calibration.pixelSize / reference->outputWidth * calibration.width;
  if (scale == 0) return;
  // With a scale of 2, point 4000 lies at 2000 in the reference mode. A reference crop of 100 and
  // a current crop of 20 make it 2080, and binning code 1 halves that to 1040. Code 2 divides by
  // 4, and other codes leave the value as it is.
  const auto convert = [&](double point, int referenceOffset, int offset, std::uint8_t binning) {
    return (point / scale + referenceOffset - offset) / (binning == 1 ? 2 : binning == 2 ? 4 : 1);
  };
  geometry_.principalPoint[0] = convert(calibration.principalPointX, reference->cropX, mode.cropX, mode.binH);
  geometry_.principalPoint[1] = convert(calibration.principalPointY, reference->cropY, mode.cropY, mode.binV);
  geometry_.pixelSize = calibration.pixelSize;
}
