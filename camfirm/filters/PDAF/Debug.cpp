/*
 * Packs the state of one channel into records with a fixed order of bits, and prints such a record
 * as base64 text. The small pack functions each write a run of fields through one Packer, whose
 * position carries on from call to call, so the order of the calls is the format. Metadata::Save
 * joins them into two sections and a ring of short history entries, and adds the mini-map.
 * Trace::Channel::Set joins many of the same functions into a record of variable length, which
 * Print then logs. The arrays in Metadata and Channel must hold all that is packed into them, so a
 * wider field affects their sizes too.
 */
#include "camfirm/filters/PDAF/Debug.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDAF/Rects.h"

namespace PDAF {
namespace {

// Appends fields to a record, least significant bit first. Values saturate at their field's limits, and fractions are
// rounded.
class Packer {
 public:
  // Put only sets bits, so the buffer has to start at 0. Skipped bits and the unused tail are 0
  // for the same reason.
  explicit Packer(std::span<std::uint8_t> bytes) : bytes_(bytes) { std::ranges::fill(bytes, 0); }

  template <typename T>
  Packer& Unsigned(T value, int bits) {
    return Put(Clamp(Whole(value), 0, (1ll << bits) - 1), bits);
  }
  template <typename T>
  Packer& Signed(T value, int bits) {
    // Twelve bits reach from -2048 to 2047. Put keeps the low bits of the two's complement form,
    // so -1 becomes 0xFFF.
    return Put(Clamp(Whole(value), -(1ll << (bits - 1)), (1ll << (bits - 1)) - 1), bits);
  }
  Packer& Flag(bool value) { return Put(value, 1); }
  Packer& Skip(int bits) {
    position_ += bits;
    return *this;
  }
  Packer& Rectangle(const Rect& rect) {
    return Unsigned(rect.x, 16).Unsigned(rect.w, 16).Unsigned(rect.y, 16).Unsigned(rect.h, 16);
  }
  // A partly filled last byte isn't counted, so the fields of a record have to add up to whole
  // bytes.
  std::size_t Length() const { return position_ / 8; }

 private:
  template <typename T>
  static std::int64_t Whole(T value) {
    if constexpr (std::is_floating_point_v<T>) return RoundAway<std::int64_t>(value);
    return static_cast<std::int64_t>(value);
  }
  Packer& Put(std::uint64_t value, int bits) {
    // Fields may straddle bytes: a 5 written in 3 bits at position 6 sets bit 6 of one byte and
    // bit 0 of the next.
    for (int bit = 0; bit < bits; ++bit, ++position_) bytes_[position_ / 8] |= (value >> bit & 1) << position_ % 8;
    return *this;
  }

  std::span<std::uint8_t> bytes_;
  std::size_t position_ = 0;
};

// Unknown types give 15, the highest value of a 4-bit field, so 2 plus the category has to stay
// below that.
int TypeCode(std::uint8_t type) {
  return type == DEFAULT ? 0 : type == TAP ? 1 : type >= HUMAN_FACE && type <= SALIENCY ? 2 + CategoryOf(type) : 15;
}

int StatusCode(Status status) {
  // Indexed by the value of the enum, so the table has to follow any change to the order of
  // Status. The values 2, 3 and 4 are written as 4, 2 and 3.
  constexpr int kCodes[] = {0, 1, 4, 2, 3};
  return kCodes[static_cast<int>(status)];
}

int MethodCode(FocusMethod method) {
  // Also tied to the order of its enum. The codes must stay within the 2 bits that the callers
  // give them.
  constexpr int kCodes[] = {0, 3, 1, 2};
  return kCodes[method];
}

void ReadOutPack(const ChannelState& state, Packer& out) {
  const Sensor& sensor = state.sensor;
  out.Rectangle({sensor.x, sensor.y, sensor.width, sensor.height}).Unsigned(sensor.binX, 8).Unsigned(sensor.binY, 8);
  out.Unsigned(state.output.frame.focusPos, 16);
}

void RectanglesPack(const ChannelState& state, Packer& out) {
  for (const ROIManager::Object& object : state.rois.objects) {
    // The weight is held in 128ths and stops at 255, just below 2. With the skipped bits an object
    // takes 12 bytes.
    out.Rectangle(object.rect).Unsigned(object.age, 16).Unsigned(object.weight * 128, 8);
    out.Unsigned(TypeCode(object.type), 4).Flag(object.focusable).Skip(3);
  }
  for (const Rect& window : state.output.frame.afe.windows) out.Rectangle(window);
  out.Rectangle(state.rois.visibleRect);
}

void PositionsPack(const Output& output, Packer& out) {
  // The target keeps four binary places, so 100.25 is written as 1604. The other two positions
  // have 8 bits and stop at 255.
  out.Unsigned(output.focusPos, 8).Unsigned(output.focusPosGoal, 8).Signed(output.targetPos * 16, 16);
}

// Writes 768 bytes: 4 for each of the 93 bins of two histograms, then 24 for the estimates. The
// sections cap the object weight at 511 and divide the flare level by 4, while the trace caps it
// at 512 and leaves the level whole.
void StatsPack(const SceneInfo& chain, int weightMax, int flareDivisor, Packer& out) {
  for (const Histogram* histogram : {&chain.mixed, &chain.accumulated})
    for (const Histogram::Bin& bin : histogram->bins)
      out.Unsigned(QuotientUp(Saturate<std::uint32_t>(bin.confidence), 256), 8)
          .Unsigned(bin.count * 4, 12)
          .Unsigned(bin.weightedCount * 4, 12);
  const SceneDefocus& chosen = chain.defocus;
  out.Unsigned(std::min<float>(chain.objectWeight * 256, weightMax), 16);
  out.Unsigned(TypeCode(chosen.type), 4).Unsigned(chosen.flareLevel / flareDivisor, 4).Skip(8);
  out.Unsigned(chosen.tiles, 16).Unsigned(chosen.validTiles, 16).Unsigned(chosen.confidence, 16).Skip(16);
  // A percentile of 100 becomes 51200, which still fits. The defocus below is held in 64ths and
  // saturates near 512 either way.
  for (const SceneDefocus* estimate : {&chain.byCount, &chain.byWeight, &chosen})
    out.Unsigned(estimate->percentile * 512, 16);
  for (const SceneDefocus* estimate : {&chain.byCount, &chain.byWeight, &chosen})
    out.Signed(estimate->defocus * 64, 16);
}

void TilingPack(const Tiling& tiling, Packer& out) {
  out.Rectangle(tiling.rect)
      .Unsigned(tiling.tiles.x, 6)
      .Unsigned(tiling.tileSize.x, 10)
      .Unsigned(tiling.tiles.y, 6)
      .Unsigned(tiling.tileSize.y, 10);
}

// Writes 32 bits and returns the packer, so that a caller can append to them. Unlike the other
// fields, a count code that doesn't fit in 9 bits becomes 0 instead of the maximum.
Packer& ResultPack(const PixelEngine::Result& result, std::uint64_t countCode, Packer& out) {
  return out.Signed(result.defocus * 8, 12)
      .Unsigned(QuotientUp(result.confidence, 32), 11)
      .Unsigned(countCode < 512 ? countCode : 0, 9);
}

void TilesPack(const Region& region, Scene::Chain view, Packer& out) {
  for (const Region::Tile& tile : region.Tiles()) {
    const PixelEngine::Result& result = tile.results[view];
    // The correction's count is scaled by 0.256 and rounded, so 100 gives 26, and from 1999 on the
    // code reaches 512 and is written as 0. The 64-bit factor keeps the product from overflowing.
    ResultPack(result, view == Scene::kMain ? QuotientUp(result.count, 8) : (result.count * 256ull + 500) / 1000, out);
    out.Unsigned(result.flags, 16).Unsigned(tile.weight, 8).Skip(8);
  }
}

void FramePack(const ChannelState& state, Packer& out) {
  out.Unsigned(state.output.frame.frameNumber, 32);
  ReadOutPack(state, out);
  out.Unsigned(state.rois.intent, 8).Skip(8);
  RectanglesPack(state, out);
  out.Skip(16);
}

void OutputPack(const Output& output, Packer& out) {
  const FrameInfo& frame = output.frame;
  // Without the mask the field would saturate, and every frame after 65535 would show the same
  // number; with it, 65541 shows as 5.
  out.Unsigned(frame.frameNumber & 0xFFFF, 16);
  out.Unsigned(StatusCode(output.status), 3).Unsigned(frame.flashState, 2).Unsigned(frame.lux, 10).Skip(1);
  PositionsPack(output, out);
  out.Signed(output.smoothing * 128, 16).Unsigned(output.minStep, 8).Unsigned(output.maxStep, 8);
  out.Flag(frame.lensStateFlag)
      .Unsigned(MethodCode(frame.focusMethod), 2)
      .Flag(output.focusStable)
      .Flag(output.forcedTrigger);
  out.Flag(output.muteFocusHint)
      .Flag(output.marginal)
      .Flag(frame.shiftMapAvailable)
      .Unsigned(TypeCode(output.focusRegion.type), 4);
  out.Flag(output.tilesProcessed).Flag(output.correlated).Flag(output.tilesSkipped).Flag(frame.pdpEnabled);
  // Halving lets 8 bits span -256 to 255, at the cost of the lowest bit.
  for (const float shift : frame.shift) out.Signed(Saturate<int>(shift) / 2, 8);
}

void StateFlowPack(const ChannelState& state, Packer& out) {
  const SceneInfo& chain = state.scene.chains[Scene::kMain];
  const SceneDefocus& estimate = chain.defocus;
  out.Signed(estimate.defocus * 4, 11)
      .Unsigned(estimate.percentile, 7)
      .Unsigned(estimate.validTiles, 7)
      .Unsigned(estimate.tiles, 7);
  out.Unsigned(estimate.confidence, 16).Unsigned(TypeCode(estimate.type), 4).Skip(4);
  out.Unsigned(Saturate<int>(chain.objectWeight * 16), 4).Unsigned(estimate.flareLevel, 4);
}

void StateCorrPack(const ChannelState& state, Packer& out) {
  const SceneDefocus& estimate = state.scene.chains[Scene::kCorrection].defocus;
  const Correction& correction = state.controller.correction;
  // The names bind by position, so they have to follow the order in which the members of `last`
  // are declared.
  const auto& [max, min, range, maxStable, minStable] = correction.last;
  out.Signed(estimate.defocus * 4, 11)
      .Unsigned(range, 5)
      .Unsigned(correction.minValid, 11)
      .Unsigned(correction.triggerCount, 4)
      .Flag(estimate.peaked);
  out.Unsigned(estimate.confidence, 16)
      .Unsigned(estimate.validTiles, 16)
      .Unsigned(correction.minConf, 11)
      .Unsigned(correction.counter, 12);
  for (const int bound : {max, min, maxStable, minStable}) out.Signed(bound, 9);
  const Output& output = state.output;
  // Only the sign of the way from the first search position to the last is kept. Both flags stay
  // clear without a search, or when it ends where it began.
  const int direction =
      output.searchCount ? output.searchPositions[output.searchCount - 1] - output.searchPositions[0] : 0;
  out.Flag(direction > 0).Flag(direction < 0).Skip(3);
}

// Every region takes the same space whatever its tiling, so a reader can find the next one without
// decoding this one.
void RegionPack(const Region& region, Scene::Chain view, Packer& out) {
  constexpr int kTileBits = 64;
  out.Unsigned(region.active, 8).Unsigned(TypeCode(region.type), 8);
  TilingPack(region.tiling, out);
  TilesPack(region, view, out.Skip(16));
  // Pads up to the largest tiling. kTileBits has to equal what TilesPack writes for a tile, and
  // the tiling may not exceed kTilesMax, or the position would move backwards.
  out.Skip(kTileBits * (PixelEngine::kTilesMax - region.tiling.Count()));
  // The cap keeps a large count at 255; past 511 ResultPack would turn it into 0.
  ResultPack(region.summary, std::min(QuotientUp(region.summary.count, 8), 255u), out)
      .Unsigned(region.summary.flags, 8)
      .Skip(24);
}

// The views differ in length by the state block alone, 8 bytes for the main one and 16 for the
// correction, which is why `corr` is 8 bytes longer than `flow`.
void SectionPack(const ChannelState& state, Scene::Chain view, std::span<std::uint8_t> bytes) {
  Packer out(bytes);
  FramePack(state, out);
  OutputPack(state.output, out);
  (view == Scene::kMain ? StateFlowPack : StateCorrPack)(state, out);
  StatsPack(state.scene.chains[view], 511, 4, out);
  for (const Region& region : state.scene.regions) RegionPack(region, view, out);
}

void MiniMapHeaderPack(const MiniMap::Header& map, std::span<std::uint8_t> bytes) {
  // Fills the 24 bytes of miniMapHeader exactly: 8 before the loop, 14 in it and 2 after it.
  Packer out(bytes);
  out.Unsigned(map.identifier, 16).Skip(16).Unsigned(map.frameNumber, 32);
  for (const int value :
       {map.width, map.height, Saturate<int>(map.stride), map.area.x, map.area.y, Right(map.area), Bottom(map.area)})
    out.Unsigned(value, 16);
  out.Unsigned(map.low, 8).Unsigned(map.high, 8);
}

}  // namespace

constinit std::uint32_t Debug::testWord = 0;

void Debug::Metadata::Save(const ChannelState& state) {
  SectionPack(state, Scene::kMain, flow);
  SectionPack(state, Scene::kCorrection, corr);

  // After entry 287 the index wraps to 0 and the count stays at 288. From then on the oldest entry
  // is the one that follows the index.
  historyIndex = IsEmpty() ? 0 : (historyIndex + 1) % kHistoryEntries;
  historyCount = IsEmpty() ? 1 : std::min(historyCount + 1, kHistoryEntries);
  // An entry has 40 bytes. OutputPack takes 14 and one for each shift, StateFlowPack 8 and
  // StateCorrPack 16, so two shifts fill it.
  Packer entry(history[historyIndex]);
  OutputPack(state.output, entry);
  StateFlowPack(state, entry);
  StateCorrPack(state, entry);

  MiniMapHeaderPack(state.rois.miniMap.header, miniMapHeader);
  std::ranges::copy(state.rois.miniMap.map, miniMap);
  // IsEmpty tests the version, so this has to come after the history is advanced. Set earlier, it
  // would make a zeroed record begin at entry 1.
  version = 29;
  revision = 2;
  test = testWord;
  reserved = 0;
}

// The record isn't padded: all region headers come first, and their tilings tell how many tiles
// follow for each. `length` therefore varies with the tilings, and Print needs it.
void Trace::Channel::Set(const ChannelState& state, Scene::Chain slot) {
  constexpr int kVersion = 262;
  const Output& output = state.output;
  const SensorDescr* descr = state.sensor.descr;
  Packer out(bytes);
  out.Unsigned(output.frame.channel, 16)
      .Unsigned(kVersion, 16)
      .Unsigned(output.frame.frameNumber, 32)
      .Skip(32)
      .Unsigned(slot, 16);
  // A sensor without a description is shown with size 0.
  out.Unsigned(descr ? descr->sizeX : 0, 16).Unsigned(descr ? descr->sizeY : 0, 16);
  ReadOutPack(state, out);
  RectanglesPack(state, out);
  StatsPack(state.scene.chains[slot], 512, 1, out.Skip(16));
  PositionsPack(output, out);
  out.Flag(output.frame.lensStateFlag)
      .Unsigned(MethodCode(output.frame.focusMethod), 2)
      .Unsigned(TypeCode(output.focusRegion.type), 4);
  out.Flag(output.focusStable).Flag(output.forcedTrigger).Unsigned(StatusCode(output.status), 3).Skip(4);
  for (const Region& region : state.scene.regions)
    TilingPack(region.tiling, out.Flag(region.active).Unsigned(TypeCode(region.type), 4).Skip(11));
  for (const Region& region : state.scene.regions) TilesPack(region, slot, out);
  length = out.Length();
}

void Trace::Channel::Print() const {
  long long frameNumber;
  // Reads the 32-bit frame number together with the 32 skipped bits after it. Those are 0, so on a
  // little-endian machine the result is the frame number and is never negative.
  std::memcpy(&frameNumber, bytes + 4, sizeof frameNumber);
  // Leaves the JSON string open; the last line of PrintData closes both it and the object.
  CLogger::Print(":pdaf:{\"ch\":%d,\"index\":%lld,\"type\":\"%s\",\"data\":\"..\n", bytes[0], frameNumber, "channel");
  PrintData(bytes, length);
}

void Trace::PrintData(const void* data, std::size_t size) {
  // A line of 108 characters carries 81 bytes.
  PrintBase64Buffer(data, size, ":pdaf:..%s..\n", ":pdaf:..%s\"}\n", 108);
}

void Trace::PrintBase64Buffer(const void* data, std::size_t size, const char* lineFormat, const char* lastFormat,
                              std::size_t lineLength) {
  constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  constexpr std::size_t kLineMax = 128;
  if (!lineFormat) lineFormat = "%s";
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  char line[kLineMax + 1] = {};
  std::size_t used = 0;
  for (std::size_t at = 0; at < size; at += 3) {
    // A full line is printed only when more data follows, so the final line always gets
    // `lastFormat`, even if it is full. With 81 bytes and 108 characters there is just that one
    // line.
    if (used >= std::min(lineLength, kLineMax)) {
      CLogger::Print(lineFormat, line);
      used = 0;
    }
    std::uint32_t group = 0;
    for (std::size_t i = at; i < at + 3; ++i) group = group << 8 | (i < size ? bytes[i] : 0);
    // With n bytes left, n + 1 characters carry data and '=' fills the rest: the single byte 0x4D
    // gives "TQ==".
    for (std::size_t i = 0; i < 4; ++i) line[used++] = i <= size - at ? kAlphabet[group >> (18 - 6 * i) & 63] : '=';
    line[used] = 0;
  }
  // Also reached with no data, when it prints an empty string in the closing format.
  CLogger::Print(lastFormat ? lastFormat : lineFormat, line);
}

}  // namespace PDAF
