// The programming of one frame. Capture waits for it, for 10 ms at most.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"

// Programs the hardware for a frame and completes its statistics afterwards. InputProcessCommon
// selects the register bank, applies pending commands and finds a place for the statistics, and
// only then sets up windows, transfers, shading and routing through the functions below it.
// Without a place it turns the statistics outputs off and still configures the frame. The shared
// header_ carries the layout from which the transfers take offsets and sizes, so it must be
// current before they are programmed. MemoryInputStart, OutputPrepare and UpdateLocalHistogram are
// separate entry points for starting the input and handing over the results.
constexpr char kLogSource[] = "filters/FESTAT/CFEStatTq6";

using namespace festat;

namespace {

// What the host may ask a reprocessed frame to deliver in place of an image.
enum eRawOutputSelector : std::uint16_t {
  // Subtracting this gives the index into kPixelOutputs: 4 picks the first entry and 12 the ninth.
  // The tenth is reached only through the configured pixel source.
  kFirstPixelOutput = 4,
  kLastPixelOutput = 12,
  kThumbnailOutput = 14,
  kLocalHistOutput = 15
};
constexpr std::uint16_t kSelectorValid = 1;

struct PixelOutput {
  eDMAPixelFormat format;
  std::uint32_t divisor;  // of the frame's width and height
};

// By mode; the last serves all higher ones.
constexpr PixelOutput kPixelOutputs[] = {
    {DMA_STATS_RGB, 4},         {DMA_STATS_SRGB_LINEAR, 4},   {DMA_STATS_SRGB, 4},          {DMA_STATS_YCC, 4},
    {DMA_STATS_CAM_YCC, 4},     {DMA_STATS_AF_BAYER_Y_F0, 2}, {DMA_STATS_AF_BAYER_Y_F1, 2}, {DMA_STATS_AF_CAM_Y_F0, 4},
    {DMA_STATS_AF_CAM_Y_F1, 4}, {DMA_STATS_AF_BAYER_Y_F0, 1},
};

// The host reads this record directly, so the order and width of the fields are part of the
// interface.
struct LocalHistogramSection {
  std::uint16_t enable;
  std::uint16_t bins;
  std::uint16_t blockWidth;
  std::uint16_t blockHeight;
  std::uint16_t blocksAcross;
  std::uint16_t blocksDown;
  std::uint8_t data[6144];

  static constexpr eCISPMetaDataField kIndex = kHostMetaLocalHistogram;
};

// Must test the bank in the same way as BankSelect, or routing and registers would go to different
// banks.
eRegisterBank BankOf(const FrameSlot& frame) { return frame.info.bank ? eRegisterBank::Bank1 : eRegisterBank::Bank0; }
eFEPixelPackType PackingOf(const sMetaData& meta) {
  return static_cast<eFEPixelPackType>(meta.rawPixelInfo.packing & 0xf);
}
std::uint8_t* StartOf(const CBuffer* buffer) { return reinterpret_cast<std::uint8_t*>(buffer->address[0]); }

void Signal(SemaphoreId semaphore) {
  if (semaphore) KS_signal(semaphore);
}

// Returns null unless the buffer has room for the transfer.
std::uint8_t* TransferTarget(const CBuffer* buffer, std::uint64_t offset, std::uint64_t bytes) {
  // The end may equal the buffer's size: with 1000 bytes, offset 600 has room for 400 but not for
  // 401. A missing buffer gives null as well.
  return buffer && offset + bytes <= buffer->size[0] ? StartOf(buffer) + offset : nullptr;
}

// Finds room for the statistics in the host's metadata, whose directory then shows their aligned offset.
std::uint8_t* RoomInHostMetaData(const HostMetaData& host, std::uint32_t bytes) {
  std::uint8_t* section = host.Bytes(kHostMetaStatistics, bytes);
  if (!section) return nullptr;
  std::uint8_t* record = reinterpret_cast<std::uint8_t*>(host.Header());
  const std::uint32_t offset = RoundUp(static_cast<std::uint32_t>(section - record), kFEStatsAlignment);
  // Rounding up moves the end of the section, so the room is checked against the capacity with the
  // new offset. The directory is changed only after that, so on failure it is left as it was.
  if (std::uint64_t{offset} + bytes > host.Capacity()) return nullptr;
  host.Header()->offsets[kHostMetaStatistics] = offset;
  return record + offset;
}

}  // namespace

// Sections that go into the host's image buffer instead of the statistics buffer.
struct CFEStatTq6::Redirection {
  // While null, the section goes to its normal offset in the statistics buffer.
  std::uint8_t* thumbnail = nullptr;
  std::uint8_t* localHist = nullptr;
};

void CFEStatTq6::BankSelect(const FrameSlot& frame) {
  driver_->RegisterBankSelect(frame.info.bank ? REGISTER_BANK_1 : REGISTER_BANK_0);
}

void CFEStatTq6::InputProcessCommon(FrameSlot& frame) {
  TracePoint(KTRACE_EVENT_STATIN);
  const sMetaData& meta = frame.Meta();
  const sRectSize size =
      meta.statsTwoPass ? sRectSize{meta.frameWidth, meta.frameHeight} : sRectSize{frame.info.width, frame.info.height};
  const eFEFirstPixelType firstPixel{meta.rawPixelInfo.firstPixel};
  // Compares with the previous frame's role, so it must run before the next line stores the new
  // one. After a stop the difference does not count as a change.
  if (wasStatisticsMaster_ != (meta.statMS != 0) && !afterStop_) roleChanged_ = true;
  wasStatisticsMaster_ = meta.statMS;

  frame.suspensions = CFEStatsDrv::suspensions;
  // Comes before the commands and the programming, whose register writes belong in this frame's
  // bank.
  BankSelect(frame);
  // Commands can alter the layout, and bufferSize_ must be right before StatisticsAddressChoose
  // looks for room.
  if (CommandProcess()) StatHdrBufferFill();
  DecimationProcess(frame);
  HostSectionsFill(frame);
  StatisticsAddressChoose(frame);
  const Redirection redirection = RawOutputProgram(frame, size);

  if (frame.address) {
    WindowsProgram(frame);
    ConfigAWBWindow4FD();
    // The scale has 16 fractional bits, and the 64-bit product keeps it from overflowing. A scale
    // of 0x8000 turns 4000 into 2000, and a shift of 1 then makes the back end's size 1000.
    const std::uint32_t width = std::uint64_t{geometry_.x.scale} * size.width >> 16;
    const std::uint32_t height = std::uint64_t{geometry_.y.scale} * size.height >> 16;
    driver_->Config(width, height, firstPixel);
    driver_->StatBESrcFrameSizeSet(ShiftRight(width, geometry_.x.shift), ShiftRight(height, geometry_.y.shift));
    // Drops cached lines over the tile area before the transfer is set up, so none can be written
    // back over the new data or read in its place.
    InvalidateDataCacheRange(frame.address + header_->tileOffset, header_->tileSize);
    // Refreshed after the windows and the size are set, because the transfers below take their
    // switches and sizes from it.
    driver_->StatsHdrGet(header_);
    SectionTransfersProgram(frame, redirection);

    TracePoint(KTRACE_EVENT_STATDMA);
    MetaDataProcess(frame);
    TracePoint(KTRACE_EVENT_STATMETAPROCESS);
    driver_->StatsAFHdrUpdate(header_);
    // Must precede the transfer below, which reads the miscellaneous sizes from the header.
    FEStatsMiscSizesUpdate(*header_);
    driver_->StatsDMATransfer(frame.address + header_->miscOffset, frame.address + header_->tileOffset,
                              header_->miscDmaSize, header_->tileSize, header_->rowSumOn ? header_->rowSumSize : 0,
                              header_->colSumOn ? header_->colSumSize : 0);

    // Stores the memory source in the metadata, where Route reads it, so it has to run before
    // Route.
    MemoryInputProgram(frame);
    ShadingProgram(frame);
    InputProcessPDP(meta, frame.info);
    ValidateFloatingWindow();
    driver_->ImageShow();
    Route(frame);
    // Signalled last, so whoever waits finds the frame completely programmed. The other branch
    // uses a semaphore of its own.
    Signal(frame.info.programmed);
  } else {
    // Uses the full size, without decimation, as no statistics are taken.
    driver_->Config(size.width, size.height, firstPixel);
    driver_->TileMiscStatDMAOutputEnable(false);
    driver_->AFTileDMAOutputEnable(false);  // it still points into an earlier frame's buffer
    driver_->ImageShow();
    Signal(frame.info.notProgrammed);
  }
  if (frame.Host().Bytes(kHostMetaDmaConfig)) driver_->HostMetaDataDMAConfigInfoSet(channel_, frame.Host());
  TracePoint(KTRACE_EVENT_STATPROGRAMMED);
}

void CFEStatTq6::StatHdrBufferFill() {
  if (!driver_) {
    if (LogsWarnings()) FFW_WARNING("StatsFEDrv not ready yet");
    return;
  }
  driver_->StatsHdrGet(header_);
  FEStatsLayOut(*header_);
  StatHdrTileOffsetUpdate();
  // Taken last, once the layout and the tile offset are settled. Without a driver the function
  // returns earlier and the old size stands.
  bufferSize_ = header_->totalSize;
}

void CFEStatTq6::HostSectionsFill(const FrameSlot& frame) {
  if (auto* focus = frame.Host().Get<sCIspMetaDataSharedAF>()) {
    // UpdateAFFD leaves zeros when no face is applied, and the host is then told there is no
    // window even if an index is configured.
    const bool face = faceFocus_.thousandths.width || faceFocus_.thousandths.height;
    focus->faceWindowIndex = face ? faceFocus_.index : kFEStatsNoWindow;
    focus->faceWindow = faceFocus_.thousandths;
  }
  if (auto* input = frame.Host().Get<sCIspMetaDataSharedInput>()) {
    input->decimationShift[0] = geometry_.x.shift;
    input->decimationShift[1] = geometry_.y.shift;
    input->decimationWords[0] = geometry_.x.scale;
    input->decimationWords[1] = geometry_.y.scale;
  }
}

void CFEStatTq6::StatisticsAddressChoose(FrameSlot& frame) {
  // Room in the host's metadata is preferred. In that case frame.statistics stays empty, which is
  // how OutputPrepare and UpdateLocalHistogram tell the two cases apart.
  frame.address = RoomInHostMetaData(frame.Host(), bufferSize_);
  CBufferPool* pool = Pool(CFESTAT_POOL_STATISTICS);
  if (frame.address || !pool) return;
  frame.statistics = CBufferRef::Adopt(pool->Get(0));
  frame.address = TransferTarget(frame.statistics, 0, bufferSize_);
  // A buffer that is too small is given up at once; with no address the frame runs without
  // statistics.
  if (!frame.address) frame.statistics.Reset();
}

CFEStatTq6::Redirection CFEStatTq6::RawOutputProgram(FrameSlot& frame, sRectSize size) {
  const sMetaData& meta = frame.Meta();
  const auto* request = frame.Host().Get<sCIspMetaDataSharedOutput>();
  std::uint32_t mode = outputConfig_.pixelSource;
  if (meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess && request &&
      request->reprocessKind == kSelectorValid) {
    // The selector travels in the field called version.
    const std::uint16_t selector = request->version;
    const CBufferRef& target = frame.buffers[ICStatSlot::kReprocessOutput];
    const bool own = meta.chIndex == channel_;
    // A frame of this channel writes at the start, another channel's directly behind it: a section
    // of 8192 bytes goes to offset 8192 and needs a buffer of 16384.
    const auto place = [&](std::uint32_t bytes) { return TransferTarget(target, own ? 0 : bytes, bytes); };
    if (selector == kThumbnailOutput) return {.thumbnail = place(header_->thumbnailSize)};
    if (selector == kLocalHistOutput) return {.localHist = place(header_->localHistSize)};
    // An unsuitable request ends here; it does not fall back to the configured pixel source.
    if (!own || selector < kFirstPixelOutput || selector > kLastPixelOutput) return {};
    mode = selector - kFirstPixelOutput;
    frame.rawOutput = target;
  } else if (mode != Outputs::kNoPixels) {
    CBufferPool* pool = Pool(CFESTAT_POOL_RAW_OUTPUT);
    // Prefers the buffer that came with the frame and asks the pool only if there is none.
    frame.rawOutput = frame.buffers[ICStatSlot::kStatistics];
    if (!frame.rawOutput && pool) frame.rawOutput = CBufferRef::Adopt(pool->Get(0));
  }
  if (!frame.rawOutput) return {};

  const PixelOutput& output = kPixelOutputs[std::min<std::size_t>(mode, std::size(kPixelOutputs) - 1)];
  const std::uint32_t lines = size.height / output.divisor;
  // The room needed is stride times reduced lines: 3000 lines with divisor 4 and a stride of 4096
  // need 3,072,000 bytes. If they do not fit, the DMA is not programmed.
  std::uint8_t* image = TransferTarget(frame.rawOutput, 0, std::uint64_t{frame.rawOutput->stride[0]} * lines);
  if (!image) return {};
  CDMADrv& dma = *driver_->DMADstGet();
  dma.Config(size.width / output.divisor, lines, output.format, PackingOf(meta), DMA_COMPAND_OFF);
  dma.DMAConfig(image, frame.rawOutput->stride[0], 0, 0);
  dma.Enable(true);
  return {};
}

void CFEStatTq6::SectionTransfersProgram(const FrameSlot& frame, const Redirection& redirection) {
  _FE_3A_Stats_Tq11& header = *header_;
  // A section that is off gets a null target; one that is on goes to the redirected place if there
  // is one, else to its offset.
  const auto target = [&](bool on, std::uint8_t* redirected, std::uint32_t offset) -> std::uint8_t* {
    if (!on) return nullptr;
    return redirected ? redirected : frame.address + offset;
  };
  driver_->TileMiscStatDMAOutputEnable(true);
  driver_->ThumbnailDMATransfer(target(header.thumbnailChannels, redirection.thumbnail, header.thumbnailOffset),
                                header.thumbnailSize);
  driver_->LocalHistogramDMATransfer(target(header.localHistOn, redirection.localHist, header.localHistOffset),
                                     header.localHistSize);
  // The driver reports the length as a number of 32-bit words, so the size is known only after the
  // call: 100 words make 400 bytes.
  header.fpnsSize = sizeof(std::uint32_t) * driver_->FPNSDMATransfer(target(header.fpnsOn, nullptr, header.endOffset));
  const bool focusTiles = header.afTileCols && header.afTileRows;
  if (focusTiles) driver_->AFTileDMATransfer(DmaAddress(frame.address + header.denseAfOffset), header.denseAfSize);
  // Also switches the output off when the grid is empty, so an earlier frame's target is not used
  // again.
  driver_->AFTileDMAOutputEnable(focusTiles);
}

void CFEStatTq6::MemoryInputProgram(const FrameSlot& frame) {
  if (!frame.IsFromMemory()) return;
  sMetaData& meta = frame.Meta();
  const CBuffer* raw = frame.buffers[ICStatSlot::kImage];
  CDMADrv& dma = *driver_->DMASrcGet();
  dma.Config(frame.info.width, frame.info.height, DmaFormatOf(meta.rawPixelInfo.pixelFormat), PackingOf(meta),
             DMA_COMPAND_OFF);
  dma.DMAConfig(StartOf(raw), raw->stride[0], 0, 0);
  dma.Enable(true);
  meta.statsDataSource = Number(MemorySource());
}

void CFEStatTq6::MemoryInputStart(const FrameSlot& frame) {
  // A frame without a statistics address is not started, since InputProcessCommon skipped its
  // memory input.
  if (!frame.address || !frame.IsFromMemory() || !frame.Meta().rawPixelInfo.startMemoryInput) return;
  if (frame.Host().Bytes(kHostMetaDmaConfig)) driver_->DMASrcGet()->DMAConfigInfoGet(channel_, frame.Host());
  CConfigDrv::Instance()->SourceGo(MemorySource(), BankOf(frame));
}

void CFEStatTq6::ShadingProgram(const FrameSlot& frame) {
  const auto* shading = BufferRecord<sLensShadingMeta>(frame.buffers[ICStatSlot::kShading]);
  if (!shading) {
    if (LogsWarnings()) FFW_WARNING("lscBuffer is null, bypass LSC in stats pipe\n");
    // Switched off explicitly, as the grid of an earlier frame would otherwise stay in force.
    driver_->LSCDrvGet()->Enable(false);
    return;
  }
  const uLensShadingConfiguration& grid = shading->baseConfig;
  ShadingWrite({
      .firstPixel = grid.firstPixel,
      .gridIntervalX = grid.cellWidthMinus1,
      .gridIntervalY = grid.cellHeightMinus1,
      .gridOffsetX = grid.startX,
      .gridOffsetY = grid.startY,
      .gridSpacingX = grid.gridSpacingH,
      .gridSpacingY = grid.gridSpacingV,
      .tableAddress = grid.tableAddress,
      .tableSize = grid.tablePitch,
  });
  driver_->LSCDrvGet()->LSCDMASizeConfig();
}

// A frame without an image comes live: from its sensor interface, or from the raw input that replays it.
void CFEStatTq6::Route(const FrameSlot& frame) {
  constexpr std::uint32_t kInSelSensorInterface0 = 9, kInSelStatsFrontEnd0 = 41;
  sMetaData& meta = frame.Meta();
  const sConnectivity* own = CSystemConfigurator::ConnectivitiesGet(channel_);
  // Without a connectivity entry the routing is left as it is.
  if (!own) return;
  // A live frame takes its source from the metadata; for one with an image MemoryInputProgram has
  // already stored it.
  if (!frame.buffers[ICStatSlot::kImage]) meta.statsDataSource = meta.engineSourceMode;

  const eDataDestination frontEnd{Number(eDataDestination::Stats0FrontEnd) + unit_};
  const eDataDestination backEnd{Number(eDataDestination::Stats0BackEnd) + unit_};
  CConfigDrv& top = *CConfigDrv::Instance();
  top.DataDestinationConfig(eDataSource{meta.statsDataSource}, frontEnd, BankOf(frame));
  top.DataDestinationConfig(eDataSource{meta.statsDataSource}, backEnd, BankOf(frame));
  // The selectors are consecutive: sensor interface 2 gives 11, and unit 1 gives 42 below.
  top.InSel(eInSel{kInSelSensorInterface0 + own->SIF}, frontEnd);
  top.InSel(eInSel{kInSelStatsFrontEnd0 + unit_}, backEnd);
}

void CFEStatTq6::OutputPrepare() {
  std::memcpy(current_.address, header_, sizeof *header_);
  CBuffer* buffer = current_.statistics;
  if (!buffer) {
    // In the host's metadata there is no buffer object, so only the header is written back; the
    // sections after it come from the hardware.
    WriteBackDataCacheRange(current_.address, sizeof *header_);
    return;
  }
  // The payload is cut to the header so that the write-back does not touch the sections written by
  // DMA. It is then set to the whole buffer for the receiver.
  buffer->PayloadSet(sizeof *header_);
  buffer->WriteBack();
  buffer->PayloadSet(buffer->size[0]);
  // Cached lines may predate the transfer, so the buffer is marked for invalidation before it is
  // read.
  if (buffer->cached) buffer->invalidatePending = true;
}

void CFEStatTq6::UpdateLocalHistogram() {
  auto* section = current_.Host().Get<LocalHistogramSection>();
  if (!section || !localHistToHost_ || !current_.address) return;
  const _FE_3A_Stats_Tq11& header =
      current_.statistics ? *current_.Header() : *header_;  // the host can write to its copy
  if (!header.localHistOn) return;
  section->enable = header.localHistOn;
  section->bins = header.localHistBins;
  section->blockWidth = header.localHistBlockWidth;
  section->blockHeight = header.localHistBlockHeight;
  // Counts blocks from the region: a width of 4000 with blocks of 250 gives 16 across.
  section->blocksAcross = Quotient(header.localHistRegion.width, header.localHistBlockWidth);
  section->blocksDown = Quotient(header.localHistRegion.height, header.localHistBlockHeight);
  // Limits the copy to the section: of 8192 bytes only the first 6144 are taken.
  const std::size_t bytes = std::min<std::size_t>(header.localHistSize, sizeof section->data);
  // Invalidates first, so the processor reads what the DMA wrote. The move tolerates overlap, as
  // both places can lie in the host's metadata.
  std::memmove(section->data, InvalidateDataCacheRange(current_.address + header.localHistOffset, bytes), bytes);
}
