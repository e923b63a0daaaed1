#include "camfirm/filters/IC/Tof/CTofSequencer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Tof";

constexpr std::uint32_t kEverything = 0xffffffff;
constexpr std::uint8_t kNoReferenceSpot = 255;
constexpr std::uint8_t kColumns = 140;  // Of the sensor's array, like the next.
constexpr std::uint8_t kLastRow = 180;

// The sensor's header in a frame.
constexpr std::size_t kFrameIdOffset = 4;
constexpr std::size_t kRepetitionMarkOffsets[] = {7, 63127};
constexpr std::uint8_t kRepetitionMark = 0x80;

// What follows the sensor's data in a frame's buffer.
struct [[gnu::packed]] sFrameMetadata {
  static constexpr std::uint32_t kValid = 5;
  static constexpr std::uint16_t kDnlVersion = 6;

  std::uint32_t marker;
  sCIspTofFrameConfig config;
  std::uint8_t layoutVersion;
  std::uint8_t bank;  // Or the self-test's phase.
  std::uint16_t pll;
  float spadVolts;
  std::uint16_t changes;
};
static_assert(sizeof(sFrameMetadata) == 2062);

sFrameMetadata* MetadataIn(std::span<std::uint8_t> image, std::size_t offset) {
  const bool fits = offset <= image.size() && sizeof(sFrameMetadata) <= image.size() - offset;
  return fits ? reinterpret_cast<sFrameMetadata*>(image.data() + offset) : nullptr;
}

void IdSet(sCIspTofBankConfig& bank, std::uint16_t id) { std::memcpy(bank.header, &id, sizeof id); }

void ModulationSet(sCIspTofPriModulation& table, const std::uint32_t (&periods)[2],
                   const sCIspTofPriModulation& cyclesFrom) {
  table.last = 1;
  for (int i : {0, 1}) table.entries[i] = {0, Saturate<std::uint8_t>(periods[i]), cyclesFrom.entries[i].cycles};
}

}  // namespace

CTofSequencer::CTofSequencer(const CObject& owner, CTOFSensor& sensor, CStrobeDriver* laser,
                             std::uint16_t layoutVersion)
    : store(owner), owner_(owner), sensor_(sensor), laser_(laser), layoutVersion_(layoutVersion) {}

int CTofSequencer::Preload(const sCIspTofBankCommandParams& params, const sCIspTofFrameConfig& config, bool derate) {
  if (params.bank >= kTofBanks || !tof::IsWellFormed(config.global)) return 1;
  Bank& bank = banks_[params.bank];
  bank.preload.params = params;
  bank.preload.config = config;
  bank.preload.periods = tof::ValidateFrameConfig(bank.preload.config, params.bank, derate);
  bank.preloaded = true;
  return 0;
}

CTofSequencer::Node* CTofSequencer::DefaultFrame(const Bank& bank) const {
  Node* node = bank.defaultId ? store.Heads().front() : nullptr;
  while (node && node->id != *bank.defaultId) node = node->next;
  return node;
}

int CTofSequencer::CreateSequence(const sCIspTofFrameSequences& all) {
  const sCIspTofFrameSequence &a = all.sequences[0], &b = all.sequences[1];
  CLogger::Print("TofFrameSeqCreateSequence N=%d TBC=%d 0=%d,%d,%d 1=%d,%d,%d\n", all.count, all.tbcLength, a.firstId,
                 a.lastId, a.repeat, b.firstId, b.lastId, b.repeat);
  if (!store.IsAcceptable(all)) return 1;

  next_ = {};
  restart_ = inSync_ = true;
  offsetDefaultPending_ = false;
  pendingIntensity_.reset();
  for (Bank& bank : banks_) {
    RecordClear(bank.programmed);
    RecordClear(bank.running);
    bank.defaultId.reset();
    bank.changes = 0;
  }
  if (const int result = store.CreateSequences(all); result != 0 || all.count == 0) return result;

  Node* first = next_.node = store.Heads().front();
  capturedId_ = first->id;
  capturedBank_ = first->params.bank;
  tbcLength_ = all.tbcLength;
  tbcCountdown_ = tbcLength_ - 1;
  banks_[capturedBank_].defaultId = first->id;
  if (std::ranges::none_of(banks_, &Bank::preloaded)) {
    for (Node* node = first; node; node = node->next)
      if (Bank& bank = banks_[node->params.bank]; node->AsFrame() && !bank.defaultId) bank.defaultId = node->id;
  }

  for (Bank& bank : banks_) {
    Node* node = DefaultFrame(bank);
    const sCIspTofFrameSeqFrame* frame = node ? node->AsFrame() : nullptr;
    if (!frame && bank.preloaded) frame = &bank.preload;
    if (!frame) continue;
    bank.base = frame->config;
    bank.periods = frame->periods;
  }
  return 0;
}

// Programming

int CTofSequencer::ConfigureHW(bool* paused) {
  const auto program = [&](Node& node) {
    if (sensor_.IsStreaming() && !std::exchange(*paused, true)) sensor_.TofPauseStreaming(true);
    const int result = TofFrameSeqSetFrame(node);
    if (result != 0 && owner_.LogsErrors()) FFW_ERROR("TofFrameSeqSetFrame failed\n");
    banks_[node.params.bank].running = banks_[node.params.bank].programmed;
    return result;
  };
  for (Bank& bank : banks_) {
    if (const int result = bank.preloaded ? program(bank.preload) : 0) return result;
    bank.preloaded = false;
  }
  for (Bank& bank : banks_) {
    Node* node = DefaultFrame(bank);
    if (node && !node->AsFrame()) offsetDefaultPending_ = true;
    if (const int result = node && node->AsFrame() ? program(*node) : 0) return result;
  }

  IntensityApply(store.Heads().front()->params.bank);
  const int result = TofFrameSeqSetHwTbcConfig(0);
  if (result != 0 && owner_.LogsErrors()) FFW_ERROR("TofFrameSeqSetHwTbcConfig failed\n");
  return result;
}

void CTofSequencer::IntensityApply(std::uint8_t bank) {
  if (!laser_) return;
  if (!usesFrameIntensity)
    laser_->TofSetBankLaserIntensity(bank);
  else if (const auto intensity = std::exchange(pendingIntensity_, std::nullopt))
    laser_->TofSetLaserIntensity(*intensity);
}

int CTofSequencer::TofFrameSeqSetFrame(Node& node) {
  Bank& bank = banks_[node.params.bank];
  const sCIspTofFrameSeqOffsetFrame* offset = node.AsOffsetFrame();
  bool changed = false;
  TofFrameSeqUpdateFWBankConfig(node);
  sensor_.TofEnableI2CCutoffDetection();
  const int result = offset ? OffsetFrameSend(*offset, &changed) : FrameSend(*node.AsFrame(), &changed);
  sensor_.TofI2CCutoffDetectionVerify();
  if (usesFrameIntensity && (!offset || (offset->flags & tof::kIntensity)))
    pendingIntensity_ = std::uint16_t{bank.programmed.global.laserIntensity};
  bank.changes += changed;
  return result;
}

int CTofSequencer::FrameSend(const sCIspTofFrameSeqFrame& frame, bool* changed) {
  Bank& bank = banks_[frame.params.bank];
  bool globalChanged = false;
  int result;
  bank.shift = {};
  if (IsES1()) {
    tof::TofFrameConfigSetHwByteOrder(bank.programmed, &imageES1_);
    result = sensor_.TofBankConfigSet(&frame.params, changed, &imageES1_.bank);
    if (result == 0) result = sensor_.TofGlobalConfigSet(&imageES1_.global, &globalChanged, kEverything);
  } else {
    const sCIspTofGlobalConfig global = tof::GlobalImage(bank.programmed.global);
    image_ = bank.programmed.bank;
    tof::TofBankConfigSetHwByteOrder(&image_);
    result = sensor_.TofBankConfigSet(&frame.params, changed, &image_);
    if (result == 0) result = sensor_.TofGlobalConfigSet(&global, &globalChanged, kEverything);
  }
  *changed |= globalChanged;
  return result;
}

int CTofSequencer::OffsetFrameSend(const sCIspTofFrameSeqOffsetFrame& frame, bool* changed) {
  Bank& bank = banks_[frame.params.bank];
  sCIspTofBankXyShiftParams shift = frame.shift;
  if (frame.flags & tof::kAbsolute) {
    shift.dx -= bank.shift.dx;
    shift.dy -= bank.shift.dy;
  }
  sCIspTofOffsetFrameInternal counts = {frame.retimed ? sCIspTofOffsetFrameInternal::kReplaceCounts : 0,
                                        __builtin_bswap32(frame.counts.exposure),
                                        __builtin_bswap32(frame.counts.total)};
  if (const int result = sensor_.TofBankXyShiftSet(&frame.params, changed, &shift, frame.referenceSpots, frame.id,
                                                   frame.flags, &counts))
    return result;
  bank.shift = frame.shift;

  bool globalChanged = false;
  const auto send = [&](const auto& image) { return sensor_.TofGlobalConfigSet(&image, &globalChanged, frame.flags); };
  const int result = IsES1() ? send(tof::GlobalImageES1(frame.global)) : send(tof::GlobalImage(frame.global));
  *changed |= globalChanged;
  return result;
}

void CTofSequencer::TofFrameSeqUpdateFWBankConfig(Node& node) {
  Bank& bank = banks_[node.params.bank];
  sCIspTofFrameConfig& config = bank.programmed;
  const sCIspTofFrameSeqOffsetFrame* offset = node.AsOffsetFrame();
  config = offset ? bank.base : node.AsFrame()->config;
  if (offset) {
    if ((offset->flags & tof::kShift) && (offset->shift.dx || offset->shift.dy))
      SpotsShift(node.params.bank, offset->shift);
    if ((offset->flags & tof::kReferenceSpots) && std::ranges::count(offset->referenceSpots, kNoReferenceSpot) == 0)
      std::ranges::copy(offset->referenceSpots, config.bank.spots.refSpx);
    tof::TofCopyOffsetFrameFields(offset->global, config.global, offset->flags);
    if (offset->retimed) {
      config.bank.exposureCount = offset->counts.exposure;
      config.bank.totalCount = offset->counts.total;
    }
    if (!(offset->flags & tof::kAbsolute)) bank.base = config;
  }
  IdSet(config.bank, node.id);
}

void CTofSequencer::SpotsShift(std::uint32_t bank, sCIspTofBankXyShiftParams shift) {
  sCIspTofBankSpCfg& spots = banks_[bank].programmed.bank.spots;
  for (std::uint32_t i = 0; i < kTofSpots; ++i) {
    const std::uint8_t x = spots.spx[i] += shift.dx;
    const std::uint8_t y = spots.spy[i] += shift.dy;
    if (x >= kColumns && owner_.LogsErrors())
      FFW_ERROR("nextFrameConfigs[%u].spCfg.spx[%u] = %u, deltaX = %d\n", bank, i, x, shift.dx);
    if ((y == 0 || y > kLastRow) && owner_.LogsErrors())
      FFW_ERROR("nextFrameConfigs[%u].spCfg.spy[%u] = %u, deltaY = %d\n", bank, i, y, shift.dy);
  }
}

int CTofSequencer::TofFrameSeqSetHwTbcConfig(std::uint32_t skip) {
  sCIspTofTransmitterBankContext queue = {{kTofBanks, kTofBanks, kTofBanks, kTofBanks, std::uint8_t(tbcLength_)}};
  CTofSequenceStore::Position position = next_;
  for (std::uint32_t i = 0; i < skip + tbcLength_; ++i, position = store.After(position))
    if (i >= skip) queue.sequence[i - skip] = position.node->params.bank;
  return sensor_.TofTbcSeqSet(&queue);
}

void CTofSequencer::TbcAdvance() {
  if (tbcCountdown_ > 1) {
    --tbcCountdown_;
    return;
  }
  tbcCountdown_ = tbcLength_;
  TofFrameSeqSetHwTbcConfig(1);
}

void CTofSequencer::TbcRestart() { sensor_.TofTbcConfigSet(IsES1() ? 4 : 3, 0); }

// Following the frames

CTofSequencer::FrameResult CTofSequencer::OnFrameDone(std::span<std::uint8_t> image, std::uint32_t metadataOffset,
                                                      bool reports, float spadVolts) {
  if (std::exchange(restart_, false)) {
    TbcRestart();
    Node& first = *store.Heads().front();
    return {.result = first.AsOffsetFrame() ? TofFrameSeqSetFrame(first) : 0};
  }

  FrameResult done = {.processed = true, .id = capturedId_};
  const sCIspTofFrameConfig& captured = banks_[capturedBank_].running;
  const bool repeats = captured.global.repetitions != 0;
  const std::uint8_t nextBank = next_.node->params.bank;
  if (!repeats || !offsetDefaultPending_) TbcAdvance();
  if (repeats && !offsetDefaultPending_) {
    const double ticks = static_cast<double>(captured.bank.totalCount) * captured.global.modulation.entries[0].period;
    done.repetitionNs = std::max<std::uint64_t>(Saturate<std::uint64_t>(ticks * tof::kTickSeconds * 1e9), 1);
  }
  std::uint16_t intensity = 0;
  if (laser_) laser_->TofGetLaserIntensity(&intensity);
  IntensityApply(nextBank);
  if (reports) MetadataWrite(image, metadataOffset, intensity, spadVolts);

  banks_[nextBank].running = banks_[nextBank].programmed;
  capturedId_ = next_.node->id;
  capturedBank_ = nextBank;
  if (std::exchange(offsetDefaultPending_, false)) return done;
  next_ = store.After(next_);
  next_.node = store.UpdateApply(next_);
  if (!repeats) done.result = NextFrameProgram();
  return done;
}

// Two frames in a row that are not the expected ones mean that the sensor's queue is out of step.
void CTofSequencer::MetadataWrite(std::span<std::uint8_t> image, std::uint32_t offset, std::uint16_t intensity,
                                  float spadVolts) {
  sFrameMetadata* metadata = MetadataIn(image, offset);
  if (!metadata) return;
  std::uint16_t id;
  std::memcpy(&id, &image[kFrameIdOffset], sizeof id);
  if (id != capturedId_) {
    metadata->marker = 0;
    if (owner_.LogsWarnings()) FFW_WARNING("Metadata mismatch: Frame: %u Metadata: %u\n", id, capturedId_);
    if (std::exchange(inSync_, false)) return;
    TbcRestart();
    tbcCountdown_ = tbcLength_ - 1;
    TofFrameSeqSetHwTbcConfig(1);
    return;
  }

  const Bank& bank = banks_[capturedBank_];
  inSync_ = true;
  metadata->marker = sFrameMetadata::kValid;
  metadata->config = bank.running;
  metadata->config.global.laserIntensity = intensity;
  metadata->layoutVersion = layoutVersion_;
  metadata->bank = capturedBank_;
  metadata->pll = sensor_.TofPllVtMpyGet();
  metadata->spadVolts = spadVolts;
  metadata->changes = bank.changes;
  for (const std::size_t at : kRepetitionMarkOffsets)
    if (bank.running.global.repetitions != 0 && at < image.size()) image[at] |= kRepetitionMark;
}

void CTofSequencer::DnlMetadataWrite(std::span<std::uint8_t> image, std::uint32_t offset, std::uint8_t index,
                                     float spadVolts) {
  sFrameMetadata* metadata = MetadataIn(image, offset);
  const auto* record = reinterpret_cast<const sCIspTofFrameConfig*>(sensor_.SpecialFn(kTofFnDnlRecord, index, 0, 0));
  if (!metadata || !record) return;
  metadata->marker = sFrameMetadata::kValid;
  metadata->config = *record;
  metadata->config.version = sFrameMetadata::kDnlVersion;
  metadata->layoutVersion = layoutVersion_;
  metadata->bank = index;
  metadata->pll = sensor_.TofPllVtMpyGet();
  metadata->spadVolts = spadVolts;
  metadata->changes = 0;
}

// Timing

// Returns the pause after a queue's last exposure that gives the frame rate.
std::uint64_t CTofSequencer::FrameSyncDelayNs(std::uint32_t framesPerSecond) const {
  const sCIspTofFrameSeqOffsetFrame* offset = next_.node->AsOffsetFrame();
  const sCIspTofFrameConfig& config = offset ? banks_[offset->params.bank].base : next_.node->AsFrame()->config;
  sCIspTofGlobalConfig global = config.global;
  if (offset) tof::TofCopyOffsetFrameFields(offset->global, global, offset->flags);
  const tof::Counts counts =
      offset && offset->retimed ? offset->counts : tof::Counts{config.bank.totalCount, config.bank.exposureCount};
  const double tick = Quotient<double>(tof::kTickSeconds * tof::kNominalPll, sensor_.TofPllVtMpyGet());
  const auto seconds = [&](std::uint32_t count, std::uint8_t repetition) -> double {
    return tof::TofGetFrameDuration(count, global.modulation, global.repetitions, repetition, tick);
  };

  const double exposure = seconds(counts.exposure, 0);
  CLogger::Print("Frame Duration: Total = %f, Exposure = %f\n", seconds(counts.total, 0), exposure);
  const double frameNs = seconds(counts.total, tof::kAllRepetitions) * 1e9;
  const double blankNs = frameNs - exposure * 1e9;
  const double queueNs = frameNs * tbcLength_;
  const double delayNs = framesPerSecond ? 1e9 / framesPerSecond - queueNs : 0;
  CLogger::Print("TBC Seq Duration = %.02f, FPS Delay = %.02f, BLNK Delay = %.02f\n", queueNs, delayNs, blankNs);
  if (delayNs < 0) {
    CLogger::Print("Error: Invalid FPS setting, FPS=%u (%f ms) contradicts with:\n", framesPerSecond,
                   1e3 / framesPerSecond);
    CLogger::Print("frame duration x tbcnum = %f x %u = %f ms. Reducing FPS to %f\n", frameNs / 1e6, tbcLength_,
                   queueNs / 1e6, 1e9 / queueNs);
  }
  return Saturate<std::uint64_t>(blankNs + std::max(delayNs, 0.0));
}

void CTofSequencer::TofFrameSeqUpdateFramesDuration(const sCIspTofAgileClockingParams& clocking) {
  for (Bank& bank : banks_)
    if (bank.preloaded) TofUpdateFrameDuration(bank.preload, clocking);
  for (Node* node : store.Heads()) {
    for (; node; node = node->next)
      node->AsFrame() ? TofUpdateFrameDuration(*node->AsFrame(), clocking)
                      : TofUpdateOffsetFrameDuration(*node->AsOffsetFrame(), clocking);
  }
}

void CTofSequencer::TofUpdateFrameDuration(sCIspTofFrameSeqFrame& frame, const sCIspTofAgileClockingParams& clocking) {
  const auto& periods = clocking.periods[frame.params.bank];
  const tof::Counts counts = tof::CountsRetime(frame.periods, frame.config.global.repetitions, periods, clocking.pll);
  ModulationSet(frame.config.global.modulation, periods, {});
  frame.config.bank.totalCount = counts.total;
  frame.config.bank.exposureCount = counts.exposure;
}

void CTofSequencer::TofUpdateOffsetFrameDuration(sCIspTofFrameSeqOffsetFrame& frame,
                                                 const sCIspTofAgileClockingParams& clocking) {
  const Bank& bank = banks_[frame.params.bank];
  const auto& periods = clocking.periods[frame.params.bank];
  const std::uint8_t repetitions = (frame.flags & tof::kRepetitions ? frame.global : bank.base.global).repetitions;
  ModulationSet(frame.global.modulation, periods, bank.base.global.modulation);
  frame.flags |= tof::kModulation;
  frame.counts = tof::CountsRetime(bank.periods, repetitions, periods, clocking.pll);
  frame.retimed = true;
}
