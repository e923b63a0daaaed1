// The destinations of a frame: the raw image, the thumbnail for highlight recovery, and side data.

#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolProxy.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq11.h"
#include "camfirm/filters/IC/HighlightRecovery.h"
#include "camfirm/filters/IC/IcTime.h"
#include "hardware/RegisterField.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq11";

constexpr std::uint32_t kSifrOnRequest = 1;   // A value of IcSifrState::rawOutput.
constexpr std::uint8_t kSifrReadOutFull = 2;  // A value of sAEMetaData::sifrHeld.
constexpr Ticks kVisionResizeTimeout = 3;

// A pool that has no such layout gives zeros.
sCompressBufferConfig CompressionOf(const CBufferPool* pool) {
  const sCompressBufferConfig* config = pool ? pool->Compression() : nullptr;
  if (config && config->type == sCompressBufferConfig::kCompressed) return *config;
  CLogger::Print("Wrong BufferPool compress type\n");
  // The type still says compressed, so callers can use the result without a check, but its sizes
  // and stride are 0.
  return {.type = sCompressBufferConfig::kCompressed};
}

void* AddressOf(const CBuffer* buffer) { return reinterpret_cast<void*>(buffer->address[0]); }

}  // namespace

// The requested size is ignored. The output always has the sensor's size, which RawBufferTake then
// uses to judge buffers.
void CImageCaptureTq11::SetOutputSize(const sCImageSensorConfig*, std::uint16_t, std::uint16_t) {
  stream_.outputSize = stream_.sensorSize;
}

void CImageCaptureTq11::SifBinParamGet(std::uint32_t* xShift, std::uint32_t* yShift) {
  const sIspConfigurationParam settings =
      devices_.tuning ? devices_.tuning->IspConfigurationParamGet(stream_.config) : sIspConfigurationParam{};
  *xShift = settings.preScaleX;
  *yShift = settings.preScaleY;
}

void CImageCaptureTq11::GetThumbOutputDMA() {
  // Does nothing until the sensor interface exists, and keeps a DMA that was already found.
  if (!devices_.thumbnailDma && devices_.sensorInterface)
    devices_.thumbnailDma = devices_.sensorInterface->ThumbOutputDMAGet();
}

// Some sensors leave the second read-out out of the frame while it is switched off.
bool CImageCaptureTq11::IsSifrFrameAbsent() const {
  // A missing record counts as switched off.
  return (!record_ || record_->ae.sifrOn < 1) && devices_.sensor->OmitsIdleSifr();
}

std::uint32_t CImageCaptureTq11::RawHeightGet(std::uint32_t height) {
  // Both read-outs are stacked in one frame, so 1500 lines become 3000 unless the sensor leaves
  // the second one out.
  return IsSifrRead() && !IsSifrFrameAbsent() ? height << 1 : height;
}

// True if the sensor sends the second read-out but this frame did not ask to store it. Callers
// shift a height right by this result, which halves it only in that case.
bool CImageCaptureTq11::IsSifrFrameDisableInDMA() {
  return IsSifrRead() && sifr_.rawOutput == kSifrOnRequest && !IsSifrFrameAbsent() && !IsSifrFrameRequested();
}

bool CImageCaptureTq11::IsSifrFrameRequested() const {
  return record_ && record_->ae.bktValid && record_->ae.sifrHeld == kSifrReadOutFull;
}

// Gives the views of the raw buffer the layout of the pool that the raw buffers come from. Without
// a local pool or without compression the views are plain.
void CImageCaptureTq11::InitSifrBuffer() {
  if (!Pool(CIC_POOL_LOCAL_RAW) || !stream_.format.compressed)
    return rawProxy_->Configure(1, kNoSize, kNoSize, kNoSize);
  const bool still = sifr_.rawOutput == kSifrOnRequest && sifr_.poolSelector != 0;
  const sCompressBufferConfig config = CompressionOf(Pool(still ? CIC_POOL_STILL_LOCAL_RAW : CIC_POOL_LOCAL_RAW));
  rawProxy_->Configure(1, kNoSize, kNoSize, kNoSize, &config);
}

void CImageCaptureTq11::CaptureDataStop(bool quick) {
  // Drops the compressed layout that InitSifrBuffer may have set, before the base class stops the
  // stream.
  rawProxy_->Configure(1, kNoSize, kNoSize, kNoSize);
  CImageCaptureTq6::CaptureDataStop(quick);
}

void CImageCaptureTq11::SifCompressedSizeProcess(CBuffer* hostMetadata) {
  if (auto* output = HostMetaDataOf(hostMetadata).Get<sCIspMetaDataSharedOutput>())
    output->compressedTileOffset = stream_.format.compressed ? devices_.dmaOut->DMACmpTileOffsetGet() : 0;
}

void CImageCaptureTq11::VisionResizeSetup() {
  CBuffer* list[] = {buffers_.outputMetadata, buffers_.hostMetadata, buffers_.raw};
  if (Output(CIC_OUTPUT_VISIONRES))
    FramePostAndWait(CIC_OUTPUT_VISIONRES, list, kVisionResizeTimeout, "VisionResizeSetup");
}

std::uint32_t CImageCaptureTq11::RawBufferRequest(bool alternate) {
  // Starts the frame's bookkeeping with an empty set of completions. The steps below depend on
  // their order: the raw buffer decides what is programmed, and hrActive, which replay keeps as
  // recorded, decides about the thumbnail. The result is 1 if there is no raw buffer, though side
  // data and thumbnail are still handled.
  intCollectedDMA = 0;
  if (!IsReplaying()) record_->hrActive = IsSifrRead() && record_->ae.sifrOn > 0;
  buffers_.raw = buffers_.rawReference = RawBufferTake(alternate);
  RawOutputProgram();
  const auto port = static_cast<std::uint32_t>(port_);
  CConfigDrv::Instance()->DataDestinationConfig(SensorInterfaceSource(port), SensorOutputDestination(port),
                                                eRegisterBank::Bank0);
  // This assigns, while the two calls below add bits, so it has to come first. An image with a
  // thumbnail gives 0x1 | 0x80 = 0x81.
  intCollectDMA = buffers_.raw ? kImageDone : 0;
  if (sideData_.HasSideData()) SideDataArm();
  ThumbnailOrSplitPdArm();
  if (IsReplaying()) ReplayFrameRawInputSetup(&replay_.control, record_);
  return buffers_.raw ? 0 : 1;
}

// The host's buffers come first, then the firmware's own. A buffer that is too small goes back at once.
CBufferRef CImageCaptureTq11::RawBufferTake(bool alternate) {
  const sRawPixelInfo& format = stream_.format;
  const auto [width, height] = stream_.outputSize;
  if (!format.compressed) {
    CBufferRef buffer = BufferTake(CIC_POOL_RAW);
    if (buffer && buffer->size[0] >= RawImageBytes(height)) return buffer;
  }
  // Without `alternate` only the host's pool may serve the frame, and the caller gets an empty
  // reference.
  if (!alternate) return {};

  // The still pool is used only for a frame that asks for the full second read-out. Others use the
  // local pool.
  const bool still = sifr_.rawOutput == kSifrOnRequest && IsSifrFrameRequested() && Pool(CIC_POOL_STILL_LOCAL_RAW);
  CBufferRef buffer = BufferTake(still ? CIC_POOL_STILL_LOCAL_RAW : CIC_POOL_LOCAL_RAW);
  const bool packed10 = format.pixelFormat == FE_RAW10 && format.packing == FE_PACKED;
  // Packed 10-bit lines are made of groups of 16 pixels in 20 bytes, rounded up: 4032 pixels take
  // 252 * 20 = 5040 bytes, and 4033 take 5060. Other formats count 2 bytes a pixel.
  const std::uint64_t lineBytes = packed10 ? (width + 15) / 16 * 20 : width * 2;
  // The shift by a bool halves the height if the second read-out is not stored. Compressed buffers
  // are not measured here.
  if (buffer && !format.compressed && buffer->size[0] < lineBytes * (height >> IsSifrFrameDisableInDMA())) return {};
  return buffer;
}

void CImageCaptureTq11::RawOutputProgram() {
  CDMADrv& dma = *devices_.dmaOut;
  const CBuffer* raw = buffers_.raw;
  frame_.rawStride = raw ? static_cast<std::uint16_t>(raw->stride[0]) : 0;
  if (!raw) {
    // The DMA is switched off because it could still hold the address of an earlier frame.
    dma.Enable(false);
    if (LogsErrors()) FFW_ERROR("%s: Raw output buffer unavailable frame=%d.", Name(), frame_.count);
    return;
  }
  if (IsSifrRead() && sifr_.rawOutput == kSifrOnRequest)
    dma.RegionSet(0, 0, geometry_.sifrWindow.width,
                  RawHeightGet(geometry_.sifrWindow.height) >> IsSifrFrameDisableInDMA());
  // A frame of side data alone keeps its raw buffer, which SideDataArm may choose as its target,
  // but no image address is programmed.
  if (!sideData_.HasImage()) return;
  dma.DMAConfig(AddressOf(raw), frame_.rawStride, 0, 0);
  dma.Enable(true);
  if (!stream_.format.compressed) return;
  // The layout comes from the buffer's own pool, since RawBufferTake may have used either the
  // still or the local one.
  const sCompressBufferConfig layout = CompressionOf(raw->pool);
  dma.DMACmpConfig(AddressOf(raw), layout.headerSize, layout.dataSize, layout.headerStride);
  dma.CmpEnable(true);
}

// Stream 1 is written to the raw buffer and stream 3 to a buffer of its own. Stream 2 is not stored.
void CImageCaptureTq11::SideDataArm() {
  constexpr std::uint32_t kQChain = 32;
  constexpr std::uint32_t kBandwidth = 127;
  constexpr std::uint64_t kLateUs = 3000;
  constexpr auto kType = static_cast<eImageSensorSideBandDataType>(0);

  // The result can be ignored: a buffer that could not be had leaves a null target, which switches
  // the output off below.
  NonImageBufferRequest(true);
  const sSensorStream* streams = devices_.sensor->StreamInfoGet(stream_.config)->streams;
  const CBuffer* target = nullptr;
  std::uint32_t bytes = 0;
  // Stream 1 wins if several bits are set. With stream 2 and not stream 1 there is no target.
  if (sideData_.path & IcSideDataState::kStream1) {
    target = buffers_.raw;
    bytes = streams[1].size;
  } else if (!(sideData_.path & IcSideDataState::kStream2)) {
    target = buffers_.sideData;
    bytes = streams[3].size;
  }
  // A buffer smaller than the stream is treated like a missing one, so the link never gets a
  // length beyond its end.
  if (target && target->size[0] < bytes) target = nullptr;
  // Cleared for each frame so that the flag speaks of this frame's packet.
  sideData_.path &= ~IcSideDataState::kPacketSeen;

  CLPDPTq11& link = *devices_.lpdp;
  // Sensor and link are switched together, so the sensor does not send data that has no
  // destination.
  devices_.sensor->SideDataOutputEnable(target != nullptr);
  if (!target) {
    link.SidebandDMAEnable(channel_, kType, false);
    return;
  }
  link.SidebandDMAConfig(channel_, stream_.config, kType, bytes, AddressOf(target), kQChain, 0, kBandwidth);
  link.SidebandDMAEnable(channel_, kType, true);
  link.SidebandDataGo(channel_, stream_.config);

  const auto now = IcNowUs();
  const auto frameEnd = IcMicroseconds(times_.frameEnd);
  // Warns if a frame has started since the last frame end and that start is less than 3000 us ago,
  // as the packet may then have been missed. With an end at 10000, a start at 12000 and now at
  // 13000, the difference of 1000 warns.
  if (times_.frameStartUs > frameEnd && now - times_.frameStartUs < kLateUs && LogsWarnings())
    FFW_WARNING("%s: [%d] Sideband may not ARMed. fv %llu rv %llu now %llu\n", Name(), frame_.count, frameEnd,
                IcPrintable(times_.frameStartUs), now);
  if (debug_.Traces(IcDebugState::kSideBand))
    CLogger::Print("%s SideBand BufferReq %p %d, %x @%llu\n", Name(), AddressOf(target), bytes, intCollectDMA, now);
}

void CImageCaptureTq11::ThumbnailOrSplitPdArm() {
  sMetaData& record = *record_;
  const bool sifrFrame = record.hrActive && buffers_.raw;
  // Three cases. A requested capture that wants the second raw gets a thumbnail and the phase
  // pixel description. A sensor whose stream 2 is enabled gets the thumbnail alone. Otherwise the
  // thumbnail is off, and at most a view on the second read-out is linked.
  if (sifrFrame && record.secondRaw && IsCaptureRequested()) {
    if (!NonImageBufferRequest(false)) return ThumbnailDisable();
    CSensorInterface::PDMParams params;
    // Two exposures are described if both read-outs are stacked, so that the phase pixels of the
    // lower one are found too.
    PDMGetParams(&params, IsSifrRead() ? 2 : 1, &geometry_.sifrWindow);
    devices_.sensorInterface->PDMSetParams(params);
  } else if (devices_.sensor->StreamInfoGet(stream_.config)->streams[2].enabled) {
    NonImageBufferRequest(false);
  } else {
    if (sifrFrame && record.ae.splitPd && record.ae.sifrHeld != 0) SplitPdViewLink();
    ThumbnailDisable();
  }
}

void CImageCaptureTq11::ThumbnailDisable() {
  devices_.sensorInterface->ThumbConfig(false, 0, 0, 0, 0, false);
  if (devices_.thumbnailDma) devices_.thumbnailDma->Enable(false);
  // The record must not promise a second raw image that is not written. This also happens when the
  // capture asked for one but no buffer was free.
  record_->secondRaw = false;
}

// The second read-out lies under the image. Compressed lines cannot be told apart, so that view is the whole buffer.
void CImageCaptureTq11::SplitPdViewLink() {
  CBuffer* raw = buffers_.raw;
  if (!raw) return;
  const unsigned long stride = raw->stride[0];
  const unsigned long imageBytes = geometry_.sifrWindow.height * stride;
  // With 1500 lines of 5040 bytes the image takes 7560000 bytes, so the view starts at that offset
  // and has the same length.
  const unsigned long offset = stream_.format.compressed ? 0 : imageBytes;
  const unsigned long bytes = stream_.format.compressed ? raw->size[0] : imageBytes;
  // A buffer that holds only the first read-out gets no view. The compressed view always fits,
  // being the buffer itself.
  if (offset + bytes > raw->size[0]) return;
  buffers_.splitPd = CBufferRef::Adopt(rawProxy_->BufferLink(raw->tag, raw, 1, &offset, &bytes, &stride, &bytes));
}

std::uint32_t CImageCaptureTq11::NonImageBufferRequest(bool sideData) {
  if (sideData) {
    // Nothing is needed in these cases, so they count as success and leave the completion set
    // alone.
    if (!(sideData_.path & IcSideDataState::kStream3) || !sideData_.splitPdActive || !Pool(CIC_POOL_SIDE_DATA))
      return 1;
    buffers_.sideData = BufferTake(CIC_POOL_SIDE_DATA);
    // The non-image pool stands in when the side data pool has no free buffer.
    if (!buffers_.sideData) buffers_.sideData = BufferTake(CIC_POOL_NON_IMAGE);
    if (!buffers_.sideData) {
      if (LogsErrors()) FFW_ERROR("NonImageBufferRequest %s buffer not available\n", Name());
      return 0;
    }
    // Set only if side data has a buffer of its own. As no handler collects this bit, the sets
    // cannot match, and the side-band packet has to end the frame.
    intCollectDMA |= kSideDataBufferDone;
    return 1;
  }

  // The pool has no memory unless the stream was set up for highlight recovery.
  const CBufferPool* pool = Pool(CIC_POOL_THUMBNAIL);
  if (!pool || pool->BlockSize(0) == 0 || !devices_.thumbnailDma) return 0;
  buffers_.secondRaw = BufferTake(CIC_POOL_THUMBNAIL);
  if (!buffers_.secondRaw) {
    if (LogsErrors()) FFW_ERROR("No thumbnail buffer\n");
    return 0;
  }
  // If the second read-out is kept out of the DMA region, the lower half of the buffer is not
  // written and must not be offered as a view.
  if (!IsSifrFrameDisableInDMA()) SplitPdViewLink();
  ThumbnailProgram();
  intCollectDMA |= kThumbnailDone;
  return 1;
}

void CImageCaptureTq11::ThumbnailProgram() {
  sMetaData& record = *record_;
  sHighlightRecovery& hr = record.highlight;
  std::uint64_t unusedWidth, unusedHeight;
  // Only the scales are used. The thumbnail's size is worked out below from the region of this
  // frame, which may differ from the sensor's mode.
  devices_.sensor->ThumbnailGet(stream_.config, &hr.downScaleX, &hr.downScaleY, &unusedWidth, &unusedHeight);
  hr.sourceWidth = static_cast<std::uint16_t>(record.imageDataRegion.width);
  // The source covers both stacked read-outs: a region of 3024 lines gives 6048, and with a
  // vertical scale of 8 the thumbnail has 756.
  hr.sourceHeight = static_cast<std::uint16_t>(RawHeightGet(record.imageDataRegion.height));
  hr.thumbnailWidth = static_cast<std::uint16_t>(Quotient<std::uint32_t>(hr.sourceWidth, hr.downScaleX));
  hr.thumbnailHeight = static_cast<std::uint16_t>(Quotient<std::uint32_t>(hr.sourceHeight, hr.downScaleY));
  // Works on the record, so the sizes and scales above have to be filled in first.
  HighlightRecoveryCompute(record, IsReplaying());

  // Red and blue of the second read-out are clipped where white balance would take them to full scale.
  constexpr std::uint16_t kFull = 0xffff;
  const auto clip = [](std::uint16_t gain) {
    // A gain of 2.0 sets the limit to about half of full scale. Gains below 1.0 count as 1.0,
    // which keeps the limit within 0xffff and avoids a division by 0.
    return Saturate<std::uint16_t>(kFull / std::max(1.0f, FixedToFloat<12>(gain)));
  };
  const std::uint16_t first[] = {kFull, kFull, kFull, kFull};
  const std::uint16_t second[] = {clip(record.awb.gains[0]), kFull, kFull, clip(record.awb.gains[3])};
  CSensorInterface& interface = *devices_.sensorInterface;
  interface.ThumbConfig(true, 0, 0, hr.sourceWidth, hr.sourceHeight, true);
  interface.ThumbDownScaleSet(hr.downScaleX, hr.downScaleY);
  // Half the height is the line where the second read-out begins in a stacked frame, 3024 of 6048.
  interface.PreClipSet(first, second, std::size(first), hr.sourceHeight / 2);

  CDMADrv& dma = *devices_.thumbnailDma;
  dma.Config(hr.thumbnailWidth, hr.thumbnailHeight, DMA_RAW16, static_cast<eFEPixelPackType>(stream_.format.packing),
             DMA_COMPAND_OFF);
  dma.DMAConfig(AddressOf(buffers_.secondRaw), static_cast<std::uint16_t>(buffers_.secondRaw->stride[0]), 0, 0);
  dma.Enable(true);
}

std::uint64_t CImageCaptureTq11::PDMGetParams(CSensorInterface::PDMParams* params, std::uint64_t exposures,
                                              const sBTRect* window) {
  *params = {};
  PDAF::Sensor sensor;
  if (devices_.sensor) devices_.sensor->PDAFInfoGet(stream_.config, &sensor);
  // Without a sensor or a descriptor the parameters stay all zero and the count is 0.
  if (!sensor.descr) return 0;

  PDAF::Rect area = {sensor.x, sensor.y, sensor.width, sensor.height};
  if (window) {
    // The window counts binned pixels and the focus layout unbinned ones. With a binning of 2, x =
    // 100 and a width of 2000 become 200 and 4000, and the sensor's origin is added to the
    // position.
    const auto scaled = [](std::uint32_t value, std::int32_t bin) { return static_cast<std::int32_t>(value) * bin; };
    area = {sensor.x + scaled(window->x, sensor.binX), sensor.y + scaled(window->y, sensor.binY),
            scaled(window->width, sensor.binX), scaled(window->height, sensor.binY)};
  }
  PDAF::FocusLayout layout;
  PDAF::FocusLayout::Crop(sensor.descr->focusLayout, area.x, area.y, area.x + area.w, area.y + area.h, layout);

  std::uint64_t pixels = 0;
  const std::uint64_t grids = layout.count;
  const std::uint64_t entries =
      std::min<std::uint64_t>(grids * std::max<std::uint64_t>(exposures, 1), params->kEntries);
  for (std::uint64_t i = 0; i < entries; ++i) {
    const PDAF::FocusLayout::Entry& entry = layout.entries[i % grids];
    const PDAF::Grid grid = PDAF::Grid::Bin(entry.grid, sensor.binX, sensor.binY);
    // The table holds all grids of the first exposure, then the same grids again for the next.
    // With 3 grids, entry 4 is grid 1 of exposure 1.
    const auto exposure = static_cast<std::int32_t>(i / grids);
    // Each exposure lies one binned area height below the one before: an area of 3000 lines with a
    // binning of 2 moves it down by 1500.
    const std::int32_t y = grid.y + exposure * Quotient(area.h, sensor.binY);
    params->entries[i] = FieldBit(0).Of(1) | FieldBits(1, 2).Of(entry.type) | FieldBits(4, 15).Of(grid.stepX) |
                         FieldBits(16, 28).Of(grid.stepY);
    params->positions[i] = FieldBits(0, 12).Of(grid.x) | FieldBits(16, 28).Of(y);
    params->sizes[i] = FieldBits(0, 10).Of(grid.countX) | FieldBits(16, 26).Of(grid.countY);
    // Repeated exposures are left out, so the sum stays the count for one exposure.
    if (exposure == 0) pixels += static_cast<std::uint64_t>(grid.countX) * grid.countY;
  }
  return pixels;
}
