// Draws the newest regions of interest and the saliency map into the preview, for debugging.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <span>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/service/CROIService.h"
#include "camfirm/service/OverlayCanvas.h"

namespace {

using overlay::Canvas;
using overlay::PaletteColour;

constexpr std::uint32_t kAgeMaxMicroseconds = 999'999;
constexpr float kLowestDrawnScore = -200;
constexpr int kRowsPerTextScale = 240;
constexpr std::int32_t kSaliencyBoxColour = 1;
constexpr int kDefaultSaliencyScale = 6;
constexpr int kAspectUnit = 9;

// A private copy of a node, drawn without the lock. It is too large for the caller's stack.
template <typename Node>
struct HeapCopy : ffwAllocated {
  Node node;
};

bool IsRecent(std::uint64_t timeCode) {
  const std::uint64_t now = IspTimeCodeGet();
  return timeCode <= now && ClockToMicroSecondConvert(Saturate<std::uint32_t>(now - timeCode)) <= kAgeMaxMicroseconds;
}

void DrawLabel(const Canvas& canvas, const sROIInfo& region, int width, int height, int rowOffset) {
  char text[16];
  std::snprintf(text, sizeof text, "F %u", region.id);
  const auto pixels = [](float fraction, int full) -> std::int64_t {
    return Saturate<int>(std::floor(fraction * static_cast<float>(full)));
  };
  const int scale = std::max((height + kRowsPerTextScale / 2) / kRowsPerTextScale, 1);
  canvas.Text(text, pixels(region.labelRect.x, width), pixels(region.labelRect.y, height) + rowOffset, scale,
              PaletteColour(region.colour));
}

bool FitsAspect(int limit, int width, int height) {
  if (limit > 0) return kAspectUnit * width <= limit * height;
  return kAspectUnit * width >= -limit * height;
}

bool HoldsMap(const sROISaliencyNode& node) {
  return node.valid && node.width != 0 && node.height != 0 && node.stride != 0 &&
         (node.height - 1u) * node.stride + node.width <= sROISaliencyNode::kSamplesMax;
}

}  // namespace

void CROIService::DrawLatestRect(_eROIIndex list, CBuffer* buffer, int width, int height, std::uint32_t channel,
                                 std::uint32_t filter, int columnOffset, int rowOffset, std::int32_t displayKey) const {
  CheckRange(channel, list);
  if (!(displayControl.enable >> list & 1) || !PassesFilter(filter) || !buffer || displayKey != displayControl.key)
    return;
  const auto copy = std::make_unique<HeapCopy<_sROIInfoNode>>();
  if (!copy || GetLatest(list, &copy->node, channel) != 0) return;
  const _sROIInfoNode& node = copy->node;
  if (!IsRecent(node.timeCode)) return;

  const Canvas canvas(*buffer, width, height);
  for (const sROIInfo& region : std::span(node.regions, std::min(node.count, _sROIInfoNode::kRegionsMax))) {
    if (region.score < kLowestDrawnScore) continue;
    DrawLabel(canvas, region, width, height, rowOffset);
    canvas.Rectangle(region.rect, PaletteColour(region.colour), columnOffset, rowOffset);
    if (displayControl.secondRect && region.drawSecondRect)
      canvas.Rectangle(node.valid ? region.labelRect : region.rawRect, PaletteColour(region.secondColour), columnOffset,
                       rowOffset);
  }
  buffer->WriteBack();
}

void CROIService::Display(eDisplayID display, std::uint32_t channel, CBuffer* buffer, int width, int height,
                          std::uint32_t filter, int columnOffset, int rowOffset, std::int32_t displayKey) const {
  CheckRange(channel, {}, display);
  const bool enabled = displayControl.enable >> (sROIDisplayControl::kFirstDisplayBit + display) & 1;
  if (!buffer || !enabled || !PassesFilter(filter) || displayKey != displayControl.key) return;
  const sROIDisplayNode node = [&] {
    const CResourceLock lock(lock_);
    return channels_[channel].displays[display];
  }();
  if (node.timeCode == 0 || !IsRecent(node.timeCode)) return;

  const Canvas canvas(*buffer, width, height);
  for (const auto& entry : std::span(node.entries, std::min<std::uint64_t>(node.count, sROIDisplayNode::kEntriesMax)))
    canvas.Rectangle(entry.rect, PaletteColour(entry.colour), columnOffset, rowOffset);
  buffer->WriteBack();
}

void CROIService::DisplayAll(std::uint32_t channel, CBuffer* buffer, int width, int height, std::uint32_t filter,
                             int columnOffset, int rowOffset, std::int32_t displayKey) const {
  for (std::uint32_t display = 0; display < DISPLAY_IDS; ++display)
    Display(static_cast<eDisplayID>(display), channel, buffer, width, height, filter, columnOffset, rowOffset,
            displayKey);
  SaliencyDisplay(channel, buffer, width, height, filter, columnOffset, rowOffset);
}

// The boxes appear twice: in the image, and in the magnified map in one of its corners.
void CROIService::SaliencyDisplay(std::uint32_t channel, CBuffer* buffer, int width, int height, std::uint32_t filter,
                                  int columnOffset, int rowOffset) const {
  CheckRange(channel);
  const sROIDisplayControl control = displayControl;
  if (!buffer || !control.saliency || !FitsAspect(control.saliencyAspect, width, height) || !PassesFilter(filter))
    return;
  const auto copy = std::make_unique<HeapCopy<sROISaliencyNode>>();
  if (!copy) return;
  SaliencyGetNode(channel, &copy->node);
  const sROISaliencyNode& node = copy->node;
  const Canvas canvas(*buffer, width, height);
  if (!IsRecent(node.timeCode) || !HoldsMap(node) || !canvas.HasChromaPlane()) return;

  const std::span boxes(node.boxes, std::min(node.boxCount, sROISaliencyNode::kBoxesMax));
  for (const sFloatRect& box : boxes) canvas.Rectangle(box, PaletteColour(kSaliencyBoxColour), columnOffset, rowOffset);

  using enum sROIDisplayControl::eCorner;
  const int scale = control.saliencyHalfScale != 0 ? 2 * control.saliencyHalfScale : kDefaultSaliencyScale;
  const int mapWidth = scale * node.width;
  const int mapHeight = scale * node.height;
  const bool atRight = control.saliencyCorner == kTopRight || control.saliencyCorner == kBottomRight;
  const bool atBottom = control.saliencyCorner == kBottomRight || control.saliencyCorner == kBottomLeft;
  const int left = (atRight ? width - control.saliencyMargin - mapWidth : control.saliencyMargin) + columnOffset;
  const int top = (atBottom ? height - control.saliencyMargin - mapHeight : control.saliencyMargin) + rowOffset;
  for (int row = 0; row < node.height; ++row)
    for (int column = 0; column < node.width; ++column)
      canvas.Fill(left + column * scale, top + row * scale, scale, scale,
                  overlay::HeatColour(node.samples[row * node.stride + column]));

  for (const sFloatRect& box : boxes) {
    const sFloatRect inMap{(box.x * mapWidth + left) / width, (box.y * mapHeight + top) / height,
                           box.width * mapWidth / width, box.height * mapHeight / height};
    canvas.Rectangle(inMap, PaletteColour(kSaliencyBoxColour), 0, 0);
  }
  buffer->WriteBack();
}
