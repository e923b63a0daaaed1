// What the loops report with each frame: logs of their samples, statistics, and a summary.

#include <array>
#include <bit>
#include <cstdlib>
#include <utility>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/LensCtrlDrv/MotionSample.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/CLensService.h"

using namespace Lens;

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/CLensCtrlDrv";

constexpr int X = 0, Y = 1;
// Three missed reads still pass. The fourth makes OisSampleRecord withhold kReadsArrive and
// UpdateHostMetaData log an error.
constexpr std::uint16_t kMissesTolerated = 3;
constexpr std::uint32_t kVerboseRecords = 8;

// The driver's part of the input section.
struct SummarySection {
  static constexpr eCISPMetaDataField kIndex = kHostMetaInput;

  // The others arrays are bytes that this driver neither reads nor writes. They space out the
  // named fields, so a new field has to be taken out of the array beside it.
  std::uint8_t others0[0x1a4];
  std::uint32_t statusA, statusB, oisMode;
  std::uint8_t others1[16];
  std::int32_t meanJitter[2];
  std::uint16_t meanCoilCurrent;
  std::uint8_t others2[6];
  std::uint32_t boost;
  std::uint8_t others3[16];
  std::int32_t gravityOffset[2];
  std::uint8_t others4[24];
  std::int32_t position, objectDistance, efl, opticalPosition, temperature, ddf, focusOffset;
  std::uint8_t others5[48];
  std::uint32_t requestedMode;
  std::uint8_t others6[12];
  std::int32_t ddfCopy, meanPosition[2];
  std::uint8_t others7[16];
  std::uint32_t mode;
  std::uint8_t others8[24];
  std::int32_t offsetEstimate;
  std::uint32_t calStatus;
  std::int32_t z;
  std::uint8_t others9[8];
  std::int32_t secondOffsetEstimate, bottomClamp, zGcol;
  std::uint8_t others10[53];
  std::uint8_t calibrated;
  std::uint8_t others11[6];
  std::uint8_t valid;
  std::uint8_t others12[3];
};
// For example, calibrated follows the four bytes of zGcol and the 53 of others10: 0x2b4 + 4 + 53 =
// 0x2ed. A size changed in front of one of these fields stops the build instead of shifting what
// the host reads.
static_assert(offsetof(SummarySection, position) == 0x204 && offsetof(SummarySection, mode) == 0x27c &&
              offsetof(SummarySection, zGcol) == 0x2b4 && offsetof(SummarySection, calibrated) == 0x2ed);

// Calls `copy(field of the section, field of the summary)` for each field that a driver with these devices owns.
template <typename Record, typename Copy>
void ForEachField(SummarySection& section, Record& summary, bool hasOis, Copy copy) {
  copy(section.statusA, summary.statusA);
  copy(section.statusB, summary.statusB);
  copy(section.boost, summary.boost);
  // Without a stabiliser these five fields are left as they stand, in whichever direction the copy
  // runs.
  if (hasOis) {
    copy(section.oisMode, summary.oisMode);
    copy(section.meanJitter, summary.meanJitter);
    copy(section.meanCoilCurrent, summary.meanCoilCurrent);
    copy(section.gravityOffset, summary.gravityOffset);
    copy(section.meanPosition, summary.meanPosition);
  }
  auto& aps = summary.aps;
  copy(section.position, aps.position);
  copy(section.objectDistance, aps.objectDistance);
  copy(section.efl, aps.efl);
  copy(section.opticalPosition, aps.opticalPosition);
  copy(section.temperature, aps.temperature);
  copy(section.ddf, aps.ddf);
  copy(section.focusOffset, aps.focusOffset);
  copy(section.requestedMode, aps.requestedMode);
  // Two section fields share the one aps.ddf. When a section is read into a summary this later
  // copy wins, so CopyHostMetaData writes the value of ddfCopy to both.
  copy(section.ddfCopy, aps.ddf);
  copy(section.mode, aps.mode);
  copy(section.offsetEstimate, aps.offsetEstimate[0]);
  copy(section.secondOffsetEstimate, aps.offsetEstimate[1]);
  copy(section.calStatus, aps.calStatus);
  copy(section.z, aps.z);
  copy(section.bottomClamp, aps.bottomClamp);
  copy(section.zGcol, aps.zGcol);
  copy(section.calibrated, aps.calibrated);
  copy(section.valid, aps.valid);
}

// Bytes are copied without conversion, and the section's field sets the length. Each paired
// summary field must therefore be as wide, or the copy would read past its end.
void SummaryWrite(SummarySection& section, const Summary& summary, bool hasOis) {
  ForEachField(section, summary, hasOis, [](auto& to, const auto& from) { std::memcpy(&to, &from, sizeof to); });
}

// Hands over the records up to the frame's time and returns their number.
template <typename Record, std::size_t N>
std::uint16_t Transfer(Record (&log)[N], std::uint16_t& count, Record (&to)[N], std::uint16_t& toCount,
                       std::uint64_t frameTime) {
  const std::uint16_t due = RecordsUpTo<Record>({log, count}, frameTime);
  // RecordsMove is given the count from before the hand-over, so the subtraction has to come after
  // it.
  RecordsMove(log, count, due, to);
  count -= due;
  return toCount = due;
}

// The statistics are cleared even if the host has no section for them, so a frame without a new
// reduction does not report old values again.
template <typename Section>
void StatisticsTransfer(HostMetaData host, Section& statistics) {
  statistics.version = Section::kVersion;
  if (auto* section = host.Get<Section>()) *section = statistics;
  statistics = {};
}

// Nothing happens unless both records have the section. The move also allows the two records to
// overlap.
template <typename Section>
void SectionCopy(HostMetaData to, HostMetaData from) {
  auto* const source = from.Get<Section>();
  if (auto* const copy = to.Get<Section>(); copy && source) std::memmove(copy, source, sizeof(Section));
}

// One axis must be strictly the largest. Gravity of (0.1, -0.9, 0.2) gives 1, while a tie or an
// empty sum gives 0.
std::uint32_t OrientationOf(const _sVector3d& gravity) {
  const float x = std::fabs(gravity.x), y = std::fabs(gravity.y), z = std::fabs(gravity.z);
  if (x > y && x > z) return gravity.x > 0 ? 4 : 2;
  if (y > x && y > z) return gravity.y > 0 ? 3 : 1;
  if (z > x && z > y) return gravity.z > 0 ? 5 : 6;
  return 0;
}

// The bin is the number of edges reached: 120 reaches 90 and 110 and falls in bin 2. The last edge
// itself does not count, so 175 is still in bin 4 and 176 is in bin 5. The histogram needs six
// entries.
int RadiusBin(double radius) {
  constexpr double kLastEdge = 175;
  constexpr double kEdges[] = {90, 110, 130, 150};
  return std::ranges::count_if(kEdges, [radius](double edge) { return radius >= edge; }) + (radius > kLastEdge);
}

// The scale is applied before the conversion to an integer, so the fraction of the mean survives
// in fixed-point results.
std::int32_t MeanOf(const Moments& moments, double scale = 1) { return Saturate<std::int32_t>(moments.Mean() * scale); }

}  // namespace

// Switching on starts the counters afresh. Switching off leaves them, so they can still be read.
void CLensCtrlDrv::MetaLogCollectSet(bool on) {
  metaLogCollect_ = on;
  if (on) apsCounters_ = oisCounters_ = {};
}

// Takes one position sample into the status word, the lens service, the log and the sums of the
// frame. The device must exist, as it is used here without a check.
void CLensCtrlDrv::OisSampleRecord(std::uint64_t time, const int (&plain)[2]) {
  const sLCOisEndstops limits = OisModeLimits();
  const auto [x, y] = ois_.target;
  std::uint32_t& status = lensSummary_.statusB;
  // This bit is decided anew with each sample. The two bits below are only added, so one bad
  // sample marks the status until NewFrame clears it.
  status = (status & ~Summary::kReadsArrive) | (oisRead_.misses <= kMissesTolerated ? Summary::kReadsArrive : 0u);
  // It is the target that is tested, not the measured position. OisTargetClamp leaves a confined
  // target exactly on its limit, which is why equality counts.
  if (x >= limits.maxX || y >= limits.maxY || x <= limits.minX || y <= limits.minY) status |= Summary::kAtHardStop;
  if (oisDevice_->OisGetActuatorIsSaturated()) status |= Summary::kSaturated;
  lensSummary_.boost = boostMode_ != LC_OIS_BOOST_OFF;

  const _sLenPositionXY shift = {Micrometres(plain[X]), Micrometres(plain[Y]), Micrometres(plain[X]),
                                 Micrometres(plain[Y]), time};
  if (CLensService::instance) CLensService::instance->AddLenXYPos(channel_, &shift);
  // A full log drops further samples, but the statistics below still take them in.
  if (oisMetaEnabled_ && oisLog_ && oisLog_->count < kLogSamples) OisSampleLog(time);
  OisSampleStatistics(limits);
}

// The caller has checked that the log exists and has room. Without that the index would run past
// the array.
void CLensCtrlDrv::OisSampleLog(std::uint64_t time) {
  constexpr int kDisturbanceWords = 6;
  OisMetaSample& sample = oisLog_->samples[oisLog_->count++];
  sample.timeCode = time;
  std::ranges::copy(ois_.target, sample.target);
  std::ranges::copy(ois_.hall, sample.hall);
  std::ranges::copy(ois_.rawDrive, sample.drive);
  std::ranges::copy(ois_.position, sample.position);
  sample.status = oisDevice_->OisStatusGet();
  COisMetaDataSample internal;
  oisDevice_->OisInternalDataGet(&internal);
  // The cast compiles only while COisMetaDataSample is exactly ten 32-bit words long.
  std::ranges::copy(std::bit_cast<std::array<std::int32_t, 10>>(internal), sample.internal);
  // While a test script runs, the last four internal words give way to the disturbances: input in
  // words 6 and 7, output in 8 and 9.
  if (afTestScript_.IsRunning())
    std::ranges::copy(ois_.outputDisturbance,
                      std::ranges::copy(ois_.inputDisturbance, sample.internal + kDisturbanceWords).out);
  // The register setting packs two arguments, the first in its low 16 bits and the second in the
  // bits above. Without a register or a supply the reading is 0.
  const bool readsSupply = powerRegOffset_ != kNoPowerRegister && CPowerSupply::instance;
  sample.supplyReading =
      readsSupply ? CPowerSupply::instance->ManualConversionRead(powerRegOffset_ & 0xffff, powerRegOffset_ >> 16) : 0;
  if (ois_.verbose & kVerboseRecords)
    CLogger::Log("%s: t %8.8f, h1 %8.8d, h2 %8.8d, b1 %8.8d, b2 %8.8d x %f, y %f%s\n", Name(),
                 ClockToSecondConvert(time), ois_.hall[X], ois_.hall[Y], ois_.rawDrive[X], ois_.rawDrive[Y],
                 Micrometres(ois_.position[X]), Micrometres(ois_.position[Y]), IsInSafeMode() ? " Bckup" : "");
}

// Adds the sample to oisFrameSums_, in micrometres. OisFrameReduce and OisSummaryFill evaluate the
// sums and ProcessFVSync empties them.
void CLensCtrlDrv::OisSampleStatistics(const sLCOisEndstops& limits) {
  const float x = Micrometres(ois_.position[X]), y = Micrometres(ois_.position[Y]);
  const float targetX = Micrometres(ois_.target[X]), targetY = Micrometres(ois_.target[Y]);
  const float radius = std::sqrt(x * x + y * y), targetRadius = std::sqrt(targetX * targetX + targetY * targetY);
  // The nearer stop of each axis counts, and below the nearer of the two axes. With stops at ±100,
  // x = 60 and y = -90 give 40 and 10, so 10 is recorded. A lens 5 beyond a stop also gives 5.
  const float toStopX = std::min(std::fabs(Micrometres(limits.maxX) - x), std::fabs(Micrometres(limits.minX) - x));
  const float toStopY = std::min(std::fabs(Micrometres(limits.maxY) - y), std::fabs(Micrometres(limits.minY) - y));
  float currentX = 0, currentY = 0;
  oisDevice_->OisGetCurrentValue(&currentX, &currentY);

  OisFrameSums& sums = oisFrameSums_;
  sums.position[X].Add(x);
  sums.position[Y].Add(y);
  sums.radius.Add(radius);
  // This compares distances from the centre, not places: a target of (30, 40) and a position of
  // (50, 0) have the same radius and give an error of 0.
  sums.error.Add(targetRadius - radius);
  sums.current.Add(std::sqrt(currentX * currentX + currentY * currentY));
  sums.hardStopDistance.Add(std::min(toStopX, toStopY));
  ++sums.histogram[RadiusBin(radius)];
  if (!ois_.verbose) return;
  CLogger::Print("OIS Raw:  x: %f  y: %f  r:  %f  acum_r:  %f  acum_r2: %f \n", x, y, radius, sums.radius.Total(),
                 sums.radius.Squares());
  CLogger::Print("OIS Raw:  xtgt: %f ytgt: %f tgtR: %f\n", targetX, targetY, targetRadius);
  CLogger::Print("OIS RAW x: %f y: %f hardstopX[%f, %f] hardstopY[%f, %f]\n", x, y, Micrometres(limits.minX),
                 Micrometres(limits.maxX), Micrometres(limits.minY), Micrometres(limits.maxY));
  CLogger::Print("OIS RAW deltaX: %f deltaY: %f minDelta: %f\n", toStopX, toStopY, sums.hardStopDistance.Min());
  CLogger::Print("OIS Currents: B1: %d B2: %d B1_ma: %f B2_ma: %f AccuPower: %f\n", ois_.rawDrive[X], ois_.rawDrive[Y],
                 currentX, currentY, sums.current.Total());
  CLogger::Print("OIS RAW x: %f y: %f\n", x, y);
}

void CLensCtrlDrv::MotionSampleLog(const sMotionDataMeta& motion) {
  if (!oisMetaEnabled_ || !oisLog_ || oisLog_->motionCount >= OisLog::kMotionSamples) return;
  // The companion record shares the index of the motion record, so both arrays have to be filled
  // and emptied in step.
  const std::uint16_t index = oisLog_->motionCount++;
  MotionMetaDataUpdate(&motion, &oisLog_->motion[index]);
  if (oisDevice_)
    std::ranges::transform(abwcWorkers_.axes, oisLog_->companions[index].bandwidth,
                           [](const ABWC_Worker& axis) { return ToQ8(axis.bandwidth); });
}

int CLensCtrlDrv::ProcessRVSync() {
  frameSummaryDone_ = false;
  return 0;
}

// The first call after ProcessRVSync reduces the sums of the frame, fills the summary and then
// clears the sums. Further calls do nothing until ProcessRVSync rearms it, or they would replace
// the results with those of nearly empty sums.
int CLensCtrlDrv::ProcessFVSync() {
  if (std::exchange(frameSummaryDone_, true)) return 0;
  if (statsMetaEnabled_) {
    if (oisDevice_) OisFrameReduce();
    const ApsFrameSums& aps = apsFrameSums_;
    apsFrameMeta_ = {.closedLoop = aps.closedLoop,
                     .deviation = aps.q.Deviation(),
                     .max = aps.q.Max(),
                     .min = aps.q.Min(),
                     .errorDeviation = aps.error.Deviation(),
                     .errorMax = aps.error.Peak(),
                     .meanPosition = static_cast<float>(aps.position.Mean() / kMicrometre),
                     .meanWest = static_cast<float>(aps.west.Mean()),
                     .meanEast = static_cast<float>(aps.east.Mean()),
                     .meanCurrent = static_cast<float>(aps.current.Mean())};
    const auto reduced = [](const Moments& m) { return MotionFrameMeta::Magnitude{m.Deviation(), m.Max(), m.Min()}; };
    // The sum of gravity serves as well as its mean, because OrientationOf looks only at signs and
    // at which axis is the largest.
    motionFrameMeta_ = {.valid = 1,
                        .acceleration = reduced(motion_.frame.acceleration),
                        .rotation = reduced(motion_.frame.rotation),
                        .orientation = OrientationOf(motion_.frame.gravitySum)};
  }
  // Both fills read the sums, so they must run before the clearing below. They do so even when the
  // statistics are switched off.
  if (oisDevice_) OisSummaryFill(lensSummary_);
  ApsSummaryFill();

  oisFrameSums_ = {};
  apsFrameSums_ = {};
  motion_.frame = Motion::Frame();
  oisRead_.misses = apsRead_.misses = 0;
  return 0;
}

void CLensCtrlDrv::OisFrameReduce() {
  const OisFrameSums& sums = oisFrameSums_;
  OisFrameMeta& meta = oisFrameMeta_;
  // Assigning the whole record returns the fields not named here to their defaults, so the event
  // counts do not linger when detection is off.
  meta = {.valid = 1,
          .radiusDeviation = sums.radius.Deviation(),
          .errorDeviation = sums.error.Deviation(),
          .errorMax = sums.error.Peak(),
          .radiusMax = sums.radius.Max(),
          .radiusMin = sums.radius.Min(),
          .hardStopDistanceMin = sums.hardStopDistance.Min(),
          .meanCurrent = static_cast<float>(sums.current.Mean())};
  std::ranges::copy(sums.histogram, meta.radiusHistogram);
  if (esDetectionEnable_) oisModel_->GetEsDetectionCounters(&meta.esEvents, &meta.esSections);
  // The latest and the largest value are those of the worse axis, while the mean averages both.
  // With 4 tests and sums of 40 and 80 it is 0.5 * 10 + 0.5 * 20 = 15. ProcessFVSync does not
  // clear these totals, so they span earlier frames too.
  for (int measure = 0; measure < SettlingEstimator::kMeasures; ++measure) {
    const auto& [x, y] = ois_.settling.values[measure];
    meta.settlingLatest[measure] = std::max(x.latest, y.latest);
    meta.settlingMean[measure] =
        0.5f * Quotient(x.sum, ois_.settling.tests) + 0.5f * Quotient(y.sum, ois_.settling.tests);
    meta.settlingMax[measure] = std::max(x.max, y.max);
  }
}

void CLensCtrlDrv::OisSummaryFill(Summary& summary) const {
  summary.meanCoilCurrent = oisDevice_->OisGetMeanWexolCurrent();
  summary.oisMode = oisMode_;
  for (int axis : {X, Y}) {
    // Jitter is summed in the units of the position itself. The position is summed in micrometres
    // and has to be scaled back.
    summary.meanJitter[axis] = MeanOf(oisFrameSums_.jitter[axis]);
    summary.gravityOffset[axis] = ois_.gravityOffset[axis];
    summary.meanPosition[axis] = MeanOf(oisFrameSums_.position[axis], kMicrometre);
  }
}

void CLensCtrlDrv::ApsSummaryFill() {
  const ApsFrameSums& sums = apsFrameSums_;
  float estimates[2] = {};
  focus_.ApsGetZOffsetEst(&estimates[0], &estimates[1], nullptr);
  // Temperature gets 16 fraction bits. The mean of ddf is scaled by 32/125, so 1000 becomes 256;
  // the product is formed in 64 bits because it may not fit in 32, though the quotient does.
  lensSummary_.aps = {.position = MeanOf(sums.q, kMicrometre),
                      .objectDistance = MeanOf(sums.objectDistance),
                      .efl = MeanOf(sums.efl),
                      .opticalPosition = MeanOf(sums.opticalPosition),
                      .temperature = MeanOf(sums.temperature, 65536),
                      .ddf = static_cast<std::int32_t>(std::int64_t{MeanOf(sums.ddf)} * 32 / 125),
                      .z = MeanOf(sums.z),
                      .zGcol = MeanOf(sums.zGcol),
                      .focusOffset = focus_.ApsRecalibratedOffsetGet(),
                      .offsetEstimate = {Saturate<std::int32_t>(estimates[0]), Saturate<std::int32_t>(estimates[1])},
                      .bottomClamp = focus_.ApsBottomEndStopClampGet(),
                      .requestedMode = aps_.requestedMode,
                      .mode = ApsModeGet(),
                      .calStatus = cal_.status,
                      .calibrated = cal_.calibrated,
                      .valid = 1};
}

int CLensCtrlDrv::UpdateInternalMetaData(sMetaData* meta) {
  if (!meta) return 0;
  sOisReport& report = meta->ois;
  report.mode = oisMode_;
  report.statusA = lensSummary_.statusA;
  report.statusB = lensSummary_.statusB;
  report.boost = lensSummary_.boost;
  // Reading the flag clears it, so a command is reported with one frame only.
  if (std::exchange(oisCommandSeen_, false)) meta->eventFlags |= sMetaData::kEventOisCommand;
  meta->objectDistance = lensSummary_.aps.objectDistance;
  // Without a stabiliser the lens positions and means in the record keep what they held.
  if (!oisDevice_) return 0;
  // The frame's statistics have just been taken, so the means are those of the summary.
  OisUpdateWexolStatus(report.statusB);
  report.meanCoilCurrent = lensSummary_.meanCoilCurrent;
  std::ranges::copy(lensSummary_.meanJitter, report.meanJitter);
  std::ranges::copy(lensSummary_.gravityOffset, report.gravityOffset);
  std::ranges::copy(lensSummary_.meanPosition, report.meanPosition);
  meta->lensPosX256 = lensSummary_.meanPosition[X];
  meta->lensPosY256 = lensSummary_.meanPosition[Y];
  return 0;
}

void CLensCtrlDrv::LogsTransfer(HostMetaData host, std::uint64_t frameTime) {
  const auto count = [this](LogCounters& counters, std::uint16_t samples) {
    if (!metaLogCollect_) return;
    ++counters.frames[LogCounters::kTransferred];
    counters.samples += samples;
  };
  if (auto* to = host.Get<OisLog>(); to && oisLog_ && oisMetaEnabled_ && oisDevice_) {
    count(oisCounters_, Transfer(oisLog_->samples, oisLog_->count, to->samples, to->count, frameTime));
    // Transfer lowers motionCount, but the companions must be moved with the count from before.
    // They follow the number of motion records moved, which keeps the indices paired.
    const std::uint16_t held = oisLog_->motionCount;
    const std::uint16_t moved = Transfer(oisLog_->motion, oisLog_->motionCount, to->motion, to->motionCount, frameTime);
    RecordsMove(oisLog_->companions, held, moved, to->companions);
    to->version = OisLog::kVersion;
  }
  if (auto* to = host.Get<ApsLog>(); to && apsLog_ && apsMetaEnabled_) {
    count(apsCounters_, Transfer(apsLog_->samples, apsLog_->count, to->samples, to->count, frameTime));
    to->startupCalStatus = cal_.startupCalStats.status;
    to->version = ApsLog::kVersion;
  }
  if (auto* to = host.Get<ApsReducedLog>(); to && statsLog_ && apsReducedMetaEnabled_) {
    Transfer(statsLog_->samples, statsLog_->count, to->samples, to->count, frameTime);
    to->version = ApsReducedLog::kVersion;
  }
}

// Gives the host the logs, statistics and summary of a frame. While collecting, it first counts
// why a log may not arrive; this precedes the null check so that frames without a record are
// counted, and one frame may count under several reasons.
int CLensCtrlDrv::UpdateHostMetaData(HostMetaData host, std::uint64_t frameTime) {
  const auto countFrame = [&](LogCounters& counters, bool hasArea, bool enabled) {
    counters.frames[LogCounters::kNoHostRecord] += !host;
    counters.frames[LogCounters::kNoWorkArea] += !hasArea;
    counters.frames[LogCounters::kSwitchedOff] += !enabled;
  };
  if (metaLogCollect_) {
    countFrame(oisCounters_, oisLog_, oisMetaEnabled_);
    countFrame(apsCounters_, apsLog_, apsMetaEnabled_);
  }
  // Returning here leaves the logs and statistics as they are, so due records wait for a later
  // frame.
  if (!host) {
    if (LogsErrors()) FFW_ERROR("%s: %s: NULL host metadata pointer!", Name(), __func__);
    return 1;
  }

  LogsTransfer(host, frameTime);
  if (statsMetaEnabled_) {
    if (oisDevice_) StatisticsTransfer(host, oisFrameMeta_);
    StatisticsTransfer(host, apsFrameMeta_);
    StatisticsTransfer(host, motionFrameMeta_);
  }
  if (auto* section = host.Get<SummarySection>()) {
    SummaryWrite(*section, lensSummary_, oisDevice_);
    // These bits go into the section after the summary has been written, which would otherwise
    // overwrite them. The summary itself stays without them.
    if (oisDevice_) OisUpdateWexolStatus(section->statusB);
  }
  // The flag is cleared only when there is a section to take it, so a frame without one does not
  // lose the event.
  if (auto* af = host.Get<sCIspMetaDataSharedAF>()) af->lensSafeMode = std::exchange(safeModeActive_, false);

  if (LogsErrors() && oisRead_.misses > kMissesTolerated)
    FFW_ERROR("%s: Too many OIS sensor read misses(%hu)! \n", Name(), oisRead_.misses);
  if (LogsErrors() && apsRead_.misses > kMissesTolerated)
    FFW_ERROR("%s: Too many APS sensor read misses(%hu)! \n", Name(), apsRead_.misses);
  return 0;
}

int CLensCtrlDrv::CopyHostMetaData(HostMetaData copy, HostMetaData host) const {
  if (!copy || !host) {
    if (LogsErrors()) FFW_ERROR("%s: %s: NULL host metadata pointer!", Name(), __func__);
    return 1;
  }
  if (oisMetaEnabled_ && oisDevice_) SectionCopy<OisLog>(copy, host);
  if (apsMetaEnabled_) SectionCopy<ApsLog>(copy, host);
  if (apsReducedMetaEnabled_ && statsLog_) SectionCopy<ApsReducedLog>(copy, host);
  if (statsMetaEnabled_) {
    if (oisDevice_) SectionCopy<OisFrameMeta>(copy, host);
    SectionCopy<ApsFrameMeta>(copy, host);
    SectionCopy<MotionFrameMeta>(copy, host);
  }
  // The section also holds bytes of other owners. Going through a Summary carries over the fields
  // of this driver alone, where a copy of the whole section would overwrite the rest.
  if (auto* to = copy.Get<SummarySection>(), *from = host.Get<SummarySection>(); to && from) {
    Summary summary = {};
    ForEachField(*from, summary, oisDevice_,
                 [](const auto& field, auto& value) { std::memcpy(&value, &field, sizeof value); });
    SummaryWrite(*to, summary, oisDevice_);
  }
  if (auto* to = copy.Get<sCIspMetaDataSharedAF>(), *from = host.Get<sCIspMetaDataSharedAF>(); to && from)
    to->lensSafeMode = from->lensSafeMode;
  return 0;
}

int CLensCtrlDrv::NewFrame(const sMetaData* meta) {
  lensSummary_.statusA = Summary::kNoMotion;
  // The bits that OisSampleRecord gathers start again here.
  lensSummary_.statusB = 0;
  // The exit is tested before it is requested below, so the last frame of a bracket marks it and
  // the next call carries it out. The saved mode thus returns one call after that frame.
  if (modeSwitch_.exitDue) OisModeSwitchExit();
  if (oisCalibrationDue_ && oisDevice_) CalibrationRestart();
  if (meta && meta->ae.bktLast && modeSwitch_.pending) modeSwitch_.exitDue = true;
  return 0;
}
