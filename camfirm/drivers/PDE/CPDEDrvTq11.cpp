#include "camfirm/drivers/PDE/CPDEDrvTq11.h"

#include <algorithm>
#include <optional>

#include "camfirm/IspEngine/Tq11/CIspHwResourceServiceTq11.h"
#include "camfirm/drivers/PDE/TolvinRegs.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

using namespace DSIFixedPoint;

namespace {

constexpr char kLogSource[] = "drivers/PDE/CPDEDrvTq11";
constexpr std::uint32_t kReadDescriptorOf[] = {0, 1, 3, 4, 5};
constexpr RegisterField kLowHalf = FieldBits(0, 15), kHighHalf = FieldBits(16, 31);
constexpr RegisterField kReadWidth = FieldBits(0, 13);
constexpr RegisterField kWriteWidth = FieldBits(0, 13), kWriteHeight = FieldBits(16, 26);

using Resources = CIspHwResourceServiceTq11;
Resources* ResourcesGet() { return static_cast<Resources*>(Resources::instance); }

// The first two channels have each other's descriptor.
std::uint32_t DescriptorOf(ePDEWMACh channel) { return WriteDescriptor(channel < 2 ? channel ^ 1 : channel); }

sRectSize SizeOf(std::uint32_t word) { return {FieldBits(0, 9).Get(word) + 1, FieldBits(16, 25).Get(word) + 1}; }
sRectSize HalfWidth(sRectSize size) { return {(size.width + 1) / 2, size.height}; }

struct Recipe {
  eCPDERegsType kind;
  DepthCfgPreset preset;
  DepthCfgPreset adjusted;  // In its place with a projector adjustment.
  std::optional<bool> resize;
  bool scaled;  // The map is in the RGB camera's view.
};
constexpr Recipe kRecipes[] = {
    {PDE_REGS_SPARSE, PRESET_NEAR, PRESET_ADJUSTED_NEAR, true, false},
    {PDE_REGS_SPARSE_PROBING, PRESET_SWAPPED_NEAR, PRESET_SWAPPED_NEAR, false, false},
    {PDE_REGS_SPARSE_FIRST, PRESET_NEAR_WIDE_SEARCH, PRESET_NEAR_WIDE_SEARCH, true, false},
    {PDE_REGS_SPARSE_RGB_VIEW, PRESET_RGB_VIEW_NEAR, PRESET_RGB_VIEW_NEAR, false, true},
    {PDE_REGS_DENSE, PRESET_BASE, PRESET_ADJUSTED, true, false},
    {PDE_REGS_DENSE_PROBING, PRESET_SWAPPED, PRESET_SWAPPED, false, false},
    {PDE_REGS_DENSE_RGB_VIEW, PRESET_RGB_VIEW, PRESET_RGB_VIEW, false, true},
    {PDE_REGS_STEREO_RGB, PRESET_STEREO_RGB, PRESET_STEREO_RGB, std::nullopt, true},
    {PDE_REGS_STEREO_IR, PRESET_STEREO_IR, PRESET_STEREO_IR, false, true},
    {PDE_REGS_STEREO_IR_GMC, PRESET_STEREO_IR_GMC, PRESET_STEREO_IR_GMC, false, true},
};

bool IsAdjusted(std::uint32_t adjustmentMode) { return adjustmentMode == 1 || adjustmentMode == 2; }

// The first pass matches the rear pair's inputs of 640 x 480 and 672 x 480, and leaves its maps for the second, SIP0,
// which filters them at 320 x 240.
constexpr sRegisterSetting kGmsImage[] = {{kEngineControl, 0},
                                          {Start(0), 0},
                                          {Start(1), 0},
                                          {kReadFormat[0], 1},
                                          {kReadFormat[1], 1},
                                          {kReadSize[0], 0x1e00280},
                                          {kReadSize[1], 0x1e002a0},
                                          {kScaler[0], 1u << 30},
                                          {kScaler[1], 1u << 30},
                                          {kPreFilter[0], 0xfff00703},
                                          {kPreFilter[1], 0xfff00703},
                                          {kRgBlocks, 0x26011c01},
                                          {kRgWindowX, 0x1380000},
                                          {kRgWindowY, 0xe80000},
                                          {kRgSize, 0xef013f},
                                          {kRgColumns, 0x29f0000},
                                          {kRgRows, 0x1df0000},
                                          {kRg + 0xcc, 0xfc8},
                                          {kRg + 0xd0, 0x84000e},
                                          {kRg + 0xd4, 0x84000e},
                                          {kGms, 0x040a0b3f},
                                          {kGms + 0x20, 0x12c0014},
                                          {kGms + 0x24, 0xdc0014},
                                          {kGms + 0x28, 0x12c0014},
                                          {kGms + 0x2c, 0xdc0014},
                                          {kRgs[0], 0x3c70a2},
                                          {kRgs[1], 0x7022},
                                          {kRgs[1] + Rgs::kOutputSize, 0xef013f},
                                          {ReadDescriptor(0), 0x08000001},
                                          {ReadDescriptor(0) + Read::kFormat, 0x100},
                                          {ReadDescriptor(0) + Read::kSize, 0x1e00280},
                                          {ReadDescriptor(1), 0x08000001},
                                          {ReadDescriptor(1) + Read::kFormat, 0x100},
                                          {ReadDescriptor(1) + Read::kSize, 0x1e002a0}};
constexpr sRegisterSetting kSip0Image[] = {{Start(3), 0},
                                           {Start(4), 0},
                                           {Start(5), 0},
                                           {Start(6), 0},
                                           {0x80, 15},
                                           {0x84, 15},
                                           {0x88, 14},
                                           {0xec, 0xf00140},
                                           {kRgs[1] + Rgs::kOutputSize, 0xef013f},
                                           {ReadDescriptor(3), 0x08000001},
                                           {ReadDescriptor(3) + Read::kSize, 0xf00140},
                                           {ReadDescriptor(4), 0x08000001},
                                           {ReadDescriptor(4) + Read::kSize, 0xf00140},
                                           {ReadDescriptor(5), 0x08000001},
                                           {ReadDescriptor(5) + Read::kSize, 0xf000a0}};

}  // namespace

CPDEDrv::CPDEDrv(const char* name, CObject* parent, std::uint64_t registerWindow)
    : CDeviceDriver(name, parent, registerWindow), config_(*RegsUpdate::GetDepthConfigPreset(PRESET_NEAR)) {
  Reset();
  resourceUser_ =
      ResourcesGet() ? ResourcesGet()->RegisterOneUser({.tag = SharedMemoryTag("PDEF")}) : Resources::kNoUser;
}

CPDEDrv::~CPDEDrv() {
  if (ResourcesGet() && resourceUser_ != Resources::kNoUser) ResourcesGet()->UnRegisterOneUser(resourceUser_);
}

std::uint32_t CPDEDrv::Load(std::uint32_t offset) const { return HwRead32(registerBase_ + offset); }
void CPDEDrv::Store(std::uint32_t offset, std::uint32_t value) { HwWrite32(registerBase_ + offset, value); }

// The block's own address is kept just below the aligned one.
void* CPDEDrv::allocateAligneddMem(std::uint64_t size, std::uint64_t alignment) {
  const std::uint64_t slack = alignment + sizeof(void*);
  void* block = CSharedMemory::Malloc(size + slack, SharedMemoryTag("MISC"), this, nullptr, CACHE_MODE_LEGACY,
                                      kLogSource, __LINE__);
  if (!block) return nullptr;
  auto** aligned = reinterpret_cast<void**>((reinterpret_cast<std::uintptr_t>(block) + slack) & ~(alignment - 1));
  aligned[-1] = block;
  return aligned;
}

void CPDEDrv::aligned_free(void* memory) {
  if (memory) CSharedMemory::Free(static_cast<void**>(memory)[-1]);
}

void CPDEDrv::SetRMAChannel(ePDERMACh channel, std::uint64_t address, std::uint32_t size) {
  if (channel >= std::size(kReadDescriptorOf)) return;
  if (channel <= PDE_RMA_SECOND) readableBytes_[channel] = size;
  Store(ReadDescriptor(kReadDescriptorOf[channel]) + Read::kAddress, address & kDmaAddress.Mask());
}

void CPDEDrv::SetRMAChannel(ePDERMACh channel, const CBuffer* image) {
  SetRMAChannel(channel, image->address[0], image->size[0]);
  SetRMAStride(channel, image->stride[0]);
}

void CPDEDrv::SetRMAStride(ePDERMACh channel, std::uint32_t stride) {
  if (channel <= PDE_RMA_SECOND)
    HwFieldWrite(registerBase_ + ReadDescriptor(channel) + Read::kStride, kDmaStride, stride / kDmaUnit);
}

void CPDEDrv::SetRMAChannelDR(ePDERMACh, std::uint64_t address, std::uint32_t size, std::uint32_t stride) {
  const auto [width, height] = GetRGSize();
  SetRMAChannel(PDE_RMA_FIRST, address, size);
  Store(ReadDescriptor(0) + Read::kSize, kHighHalf.Of(2 * height) | width / 2);
  Store(kReadSize[0], kHighHalf.Of(2 * height) | 4 * (width / 2));
  SetRMAStride(PDE_RMA_FIRST, stride);
  Store(kS2dSource, 0);
  HwFieldWrite(registerBase_ + kReadFormat[0], kPackCode, kPackCodeTiled);
  Store(kScaler[0], Scaler::kMode.Of(Scaler::kPassThrough) | kEnable.Mask());
}

sRectSize CPDEDrv::GetRMASize(ePDERMACh channel) const {
  const std::uint32_t word = channel <= PDE_RMA_SECOND ? Load(kReadSize[channel]) : 0;
  return {kLowHalf.Get(word), kHighHalf.Get(word)};
}

bool CPDEDrv::AreReadsWithinBuffers() const {
  for (std::uint32_t channel = 0; channel < std::size(readableBytes_); ++channel) {
    const std::uint32_t descriptor = ReadDescriptor(channel), size = Load(descriptor + Read::kSize);
    const std::uint64_t columns = kReadWidth.Get(size), lines = kDmaHeight.Get(size),
                        stride = kDmaStride.Get(Load(descriptor + Read::kStride)) * kDmaUnit;
    const std::uint32_t pixelBits = kPixelPerWord.Get(Load(descriptor + Read::kFormat)) ? 16 : 10;
    if (columns * pixelBits <= stride * 8 && lines * stride <= readableBytes_[channel]) continue;
    if (LogsErrors()) FFW_ERROR("RMA %u: %zu x %zu does not fit its buffer", channel, columns, lines);
    return false;
  }
  return true;
}

void CPDEDrv::StoreRMADoneStatus() { rmaDoneStatus_ = Load(kReadDoneStatus); }

void CPDEDrv::ResetWMAChannels() {
  for (const std::uint32_t offset : {kWriteEnables, kWriteEnables2, kWriteMasks[0], kWriteMasks[1]}) Store(offset, 0);
}

void CPDEDrv::SetWMAChannel(ePDEWMACh channel, const CBuffer* buffer, std::uint32_t offset) {
  if (buffer) SetWMAChannelBuffer(channel, buffer->address[0], buffer->stride[0], buffer->size[0], offset);
}

void CPDEDrv::SetWMAChannelBuffer(ePDEWMACh channel, std::uint64_t address, std::uint32_t stride, std::uint32_t size,
                                  std::uint32_t offset) {
  if (!address) return;
  const auto arm = [&](sRectSize samples, std::uint32_t sampleBytes = 2) {
    WriteChannelArm(channel, address + offset, stride, samples, sampleBytes, std::int64_t{size} - offset);
  };
  switch (channel) {
    case PDE_WMA_NORMALIZED:
    case PDE_WMA_DEPTH:
    case PDE_WMA_SIP_X:
    case PDE_WMA_SIP_Y:
      return arm(GetOutputSize());
    case PDE_WMA_SIP_HALF:
      return arm(HalfWidth(GetOutputSize()));
    case PDE_WMA_DX:
    case PDE_WMA_DY:
      return arm(GetRGSize());
    case PDE_WMA_HALF:
      return arm(HalfWidth(GetRGSize()));
    case PDE_WMA_GMS:
      stride = size - kGmsHeaderBytes;
      return arm({stride / 8, 1}, 8);
    default:
      return;
  }
}

void CPDEDrv::SetWMAChannelBufferTiled(ePDEWMACh channel, std::uint64_t address, std::uint32_t, std::uint32_t size,
                                       std::uint32_t offset) {
  if (channel != PDE_WMA_TILED_FIRST || !address) return;
  const auto [width, height] = GetRGSize();
  const std::uint32_t stride = (width + kDmaUnit / 2) / kDmaUnit * kDmaUnit;
  if (WriteChannelArm(channel, address + offset, stride, {width / 2, 2 * height}, 2, std::int64_t{size} - offset))
    HwFieldWrite(registerBase_ + kTiledEnable[0], kEnable, 1);
}

bool CPDEDrv::WriteChannelArm(ePDEWMACh channel, std::uint64_t address, std::uint32_t stride, sRectSize size,
                              std::uint32_t sampleBytes, std::int64_t room) {
  if (std::int64_t{stride} * (size.height - 1) + std::int64_t{size.width} * sampleBytes > room) {
    if (LogsErrors()) FFW_ERROR("WMA %u: %u x %u does not fit its buffer", channel, size.width, size.height);
    return false;
  }
  const std::uint32_t descriptor = DescriptorOf(channel);
  for (const std::uint32_t enables : {kWriteEnables, kWriteEnables2})
    HwFieldWrite(registerBase_ + enables, FieldBit(channel), 1);
  Store(descriptor + Write::kControl, 1);
  HwFieldWrite(registerBase_ + descriptor + Write::kAddress, kDmaAddress, address / kDmaUnit);
  Store(descriptor + Write::kStride, stride);
  Store(descriptor + Write::kSize,
        kWriteHeight.With(kWriteWidth.With(Load(descriptor + Write::kSize), size.width), size.height));
  return true;
}

void CPDEDrv::setMemForOutputTileWma(ePDEWMACh channel, std::uint64_t address) {
  if (channel != PDE_WMA_TILED_FIRST && channel != PDE_WMA_TILED_SECOND) return;
  if (kEnable.Get(Load(DescriptorOf(channel) + Write::kControl)))
    HwFieldWrite(registerBase_ + DescriptorOf(channel) + Write::kAddress, kDmaAddress, address / kDmaUnit);
}

std::uint32_t CPDEDrv::GetWMADataCounter(ePDEWMACh channel) const {
  if (channel >= kWriteDescriptors || (channel != PDE_WMA_GMS && !FieldBit(channel).Get(Load(kWriteEnables)))) return 0;
  return FieldBits(0, 21).Get(Load(WriteCounter(channel)));
}

void CPDEDrv::DMATrigger(ePDETrigger trigger) {
  if (trigger == PDE_TRIGGER_FIRST || trigger == PDE_TRIGGER_BOTH) Store(Start(0), 1);
  if (trigger == PDE_TRIGGER_SECOND || trigger == PDE_TRIGGER_BOTH) Store(Start(1), 1);
  if (trigger == PDE_TRIGGER_SIP)
    for (const std::uint32_t k : {3, 4, 5}) Store(Start(k), 1);
}

void CPDEDrv::DMAResetStatus() { Store(kWriteStatus, ~0u); }

bool CPDEDrv::SetInputFormat(eFEPixelFormat format, eFEPixelPackType packing, std::uint32_t stride) {
  const int bits = format == FE_RAW10 ? 10 : format == FE_RAW14 ? 14 : format == FE_RAW16 ? 12 : 0;
  const bool packed = packing == FE_PACKED && format == FE_RAW10;
  if (!bits || (!packed && packing != FE_UNPACKED)) return false;
  producer_.SetPackMode(bits, packed, false, static_cast<int>(stride));
  return true;
}

void CPDEDrv::PresetLoad(eCPDERegsType kind, std::uint32_t adjustmentMode, std::uint16_t width, std::uint16_t height) {
  const auto targetSet = [&](std::uint16_t targetWidth, std::uint16_t targetHeight) {
    config_.targetWidth = targetWidth;
    config_.targetHeight = targetHeight;
    config_.targetWidthF = width;
    config_.targetHeightF = height;
  };
  if (kind == PDE_REGS_REAR) {
    config_ = *RegsUpdate::GetDepthConfigPreset(width > 1.5 * height ? PRESET_REAR_16_9 : PRESET_REAR_4_3);
    return targetSet(width, height);
  }
  const Recipe* recipe = std::ranges::find(kRecipes, kind, &Recipe::kind);
  if (recipe == std::end(kRecipes)) return;
  config_ = *RegsUpdate::GetDepthConfigPreset(IsAdjusted(adjustmentMode) ? recipe->adjusted : recipe->preset);
  if (recipe->resize) config_.resizeOutput = *recipe->resize;
  if (recipe->scaled) height < 1.5 * width ? targetSet(1748, 1313) : targetSet(1920, 1080);
}

int CPDEDrv::PrepareCfg(const Calibration& calibration, eCPDERegsType kind, std::uint32_t adjustmentMode,
                        std::uint16_t width, std::uint16_t height) {
  PresetLoad(kind, adjustmentMode, width, height);
  config_.outWidth = width;
  config_.outHeight = height;
  if (IsAdjusted(adjustmentMode)) {
    config_.projectorAdjust = adjustmentMode == 1 ? -0.25 : 0.25;
    config_.projectorAdjustEnable = 1;
  }
  const int result = producer_.CreateRegistersList(calibration, config_);
  producer_.CopyToRegs(registerBase_, false);
  return result;
}

int CPDEDrv::SetDepthScaleCrop(const Calibration& calibration, eCPDERegsType kind, std::uint16_t width,
                               std::uint16_t height, bool cropGiven, std::int16_t x0, std::int16_t y0, std::int16_t x1,
                               std::int16_t y1) {
  if (kind == PDE_REGS_SPARSE_PROBING || kind == PDE_REGS_DENSE_PROBING) return 0;
  if (kind <= PDE_REGS_DENSE_RGB_VIEW) PresetLoad(kind, 0, width, height);
  config_.outWidth = width;
  config_.outHeight = height;
  config_.cropX0 = x0;
  config_.cropY0 = y0;
  config_.cropX1 = x1;
  config_.cropY1 = y1;
  config_.cropGiven = cropGiven;
  const int result = producer_.UpdateRegistersForTargetCamera(calibration, config_);
  producer_.CopyToRegs(registerBase_, true);
  return result;
}

void CPDEDrv::GmsImageLoad(eCPDERegsType kind) {
  if (kind == PDE_REGS_REAR_GMS) RegisterSettingsLoad(registerBase_, kGmsImage, sizeof kGmsImage);
  if (kind == PDE_REGS_REAR_SIP0) RegisterSettingsLoad(registerBase_, kSip0Image, sizeof kSip0Image);
}

bool CPDEDrv::RegisterWrite(std::uint32_t offset, std::uint32_t value) {
  if (offset >= kBlockBytes || offset % 4) return false;
  Store(offset, value);
  return true;
}

void CPDEDrv::GetRgROI0(std::uint32_t* first, std::uint32_t* second) const {
  *first = Load(kRgWindowX);
  *second = Load(kRgWindowY);
}

sRectSize CPDEDrv::GetRGSize() const { return SizeOf(Load(kRgSize)); }
sRectSize CPDEDrv::GetOutputSize() const { return SizeOf(Load(kRgs[1] + Rgs::kOutputSize)); }
std::uint32_t CPDEDrv::GetPSBDepthBin0() const { return Load(kPsbDepthBin0); }
