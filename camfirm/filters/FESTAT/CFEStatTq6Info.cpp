// Prints which statistics of the current frame are still awaited, the windows, and the buffers in use.

#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"

using namespace festat;

namespace {

const char* PoolName(const CBuffer* buffer) { return buffer->pool ? buffer->pool->Name() : ""; }

void WindowsPrint(CObject::Outputter print, const char* format, std::span<const sFEStatsSize> sizes,
                  const std::uint8_t* on) {
  for (std::size_t i = 0; i < sizes.size(); ++i)
    if (sizes[i].Word()) print(format, i, sizes[i].width, sizes[i].height, on[i] ? "YES" : "NO");
}

void BuffersPrint(CObject::Outputter print, const FrameSlot& frame) {
  print("  In use Buffers:\n");
  if (const CBuffer* statistics = frame.statistics)
    print("    stats: %p, BP = %s [%p]\n", statistics, PoolName(statistics), statistics->pool);
  else
    print("    stats: NONE\n");
  if (!frame.InUse()) {
    print("    Input buffers: NONE\n");
    return;
  }
  print("    Input buffers: %zu\n", std::size(frame.buffers));
  for (std::size_t i = 0; i < std::size(frame.buffers); ++i)
    if (const CBuffer* buffer = frame.buffers[i])
      print("      [%zu]: %p, BP = %s [%p]\n", i, buffer, PoolName(buffer), buffer->pool);
}

}  // namespace

int CFEStatTq6::Info() const {
  constexpr int kFilterMode = 2;
  static constexpr struct {
    eCategory category;
    const char* name;
  } kMasks[] = {{kAE, "AE"}, {kAF, "AF"}, {kAWB, "AWB"}, {kLTM, "LTM"}, {kHR, "HR"}};

  CFEStat::Info();
  outputter_("  channel = %d\n", static_cast<int>(channel_));
  if (!fsm_) return 0;
  CFSM::instance->Log(fsm_, outputter_);
  outputter_("  Frame %d, Mode = %d\n", frameCount_, kFilterMode);
  outputter_("  inputMode %d\n", inputMode_);
  outputter_("  completedControl 0x%x, control 0x%x \n", progress_.completedCategories, progress_.expectedCategories);
  for (const auto& [category, name] : kMasks) {
    const std::uint64_t collected = progress_.collected[category], expected = progress_.expected[category];
    outputter_("  Collected %s: %#08x%08x, expected %#08x%08x\n", name, static_cast<std::uint32_t>(collected >> 32),
               static_cast<std::uint32_t>(collected), static_cast<std::uint32_t>(expected >> 32),
               static_cast<std::uint32_t>(expected));
  }
  const _FE_3A_Stats_Tq11& header = *header_;
  WindowsPrint(outputter_, "  AE window [%zu]: w(%d), h(%d), enable (%s)\n", header.aeWindowSize, header.aeWindowOn);
  WindowsPrint(outputter_, "  AWB window [%zu]: w(%d), h(%d), enable (%s) \n", header.awbWindowSize,
               header.awbWindowOn);
  WindowsPrint(outputter_, "  AF window [%zu]: w(%d), h(%d), enable (%s) \n", header.afWindowSize, header.afWindowOn);
  outputter_("  Tile window: w(%d), h(%d), [%d x %d] \n", header.tileRegionWidth, header.tileRegionHeight,
             header.tileCols, header.tileRows);
  BuffersPrint(outputter_, current_);
  return 0;
}

void CFEStatTq6::DMAInfo() const {
  if (!driver_) return;
  driver_->DMAInfo();
  driver_->LSCDrvGet()->DMAInfo();
  CLogger::Print(" %s: misc %d tile %d, thumbnail %d, localhist %d, fpns %d\n", Name(), header_->miscSize,
                 header_->tileSize, header_->thumbnailSize, header_->localHistSize, header_->fpnsSize);
}
