/*
 * Follows faces between detector runs by comparing a crop around each face's last box with what
 * was learned from an exemplar of it. A frame has two halves that must alternate: pre-processing
 * matches tracks with detections and orders the crops, then, once the networks have run,
 * post-processing reads the score maps, moves the boxes and drops lost or duplicate tracks. The
 * tag in the caller's state enforces this order, and a start returns it to the beginning. Tracks
 * live in that state, while the node keeps the configuration, the last id and scratch arrays. The
 * frame counter ties the parts together: at 0 detections are accepted, at 1 the loss thresholds
 * are learned.
 */
#include "camfirm/filters/DIDuv/cvsrc/AcTrkV1.h"
#include <algorithm>
#include <utility>

#include <bit>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/filters/DIDuv/cvsrc/BmMunkres.h"
#include "interproc/DIDuvNetworks.h"

using acv1::kLogSource;

namespace {

using Config = AcTrkV1NodeConfig;
using State = AcTrkV1NodeState;
using Track = AcTrkV1Object;
using Tracks = std::span<Track>;
using Detections = std::span<const AcV1Object>;

constexpr std::uint32_t kMapSize = DIDuvNetworks::Tracker::kMapSize;
static_assert(kMapSize <= Config::kMapSizeMax);
constexpr std::uint32_t kUpsampling = 4;
// Three points go between neighbouring cells and none past the last, so a map of 17 becomes 65.
// The size is therefore odd and has an exact middle point, which acTrkV1PositionUpdate takes as no
// movement.
constexpr std::uint32_t kUpsampledSize = (kMapSize - 1) * kUpsampling + 1;
constexpr std::uint32_t kScalesMax = AcTrkV1PositionUpdateParams::kScalesMax;
constexpr std::uint32_t kTracksMax = 5;
// Margin for rounding when an exemplar is fitted to its limits.
constexpr float kSlack = 0.01f;

}  // namespace

// constinit requires the lambda to run at compile time, which is why the cosine is the compiler's
// builtin and not std::cos.
constinit const AcTrkV1NodeConfig kAcTrkV1NodeConfigDefaultRawData = [] {
  Config config = {
      .head = {"2.0", {}},
      .position = {DIDuvNetworks::Tracker::kCellPixels, kUpsampling, 1, {1, 1, 1}, 0.8f, 0.59f},
      .windowInfluence = 0.25f,
      .window = {},
      .assoc = {0.2f, 0.5f, 0.3f, 0, 2, true},
      .maxResults = kAcObjectsMax,
      .maxTracks = kTracksMax,
      .instance = {DIDuvNetworks::Tracker::kCropSize, DIDuvNetworks::Tracker::kCropSize, 4},
      .exemplar = {64, 64, 4},
      .kernel = {7, 7, 128},
      .mapSize = kMapSize,
      .upsampledSize = kUpsampledSize,
      .detectionInterval = 5,
      .newDetectionIoU = 0.25f,
      .oldOverlap = 0.5f,
      .instanceName = "Placeholder_1/q",
      .kernelName = "cc_kernel_input",
      .exemplarProcedure = {"", "procedure_1", "procedure_2", "procedure_3", "procedure_4", "procedure_5"},
      .correlationProcedure = {"", "procedure_1", "procedure_2", "procedure_3", "procedure_4", "procedure_5"}};
  // The values sum to 1 over the map: a size of 5 gives 0, 0.25, 0.5, 0.25, 0. Their products in
  // two dimensions sum to 1 as well, the same total to which acTrkV1ScoreNormalizeApplyPenalty
  // brings the scores, so the influence is a true mixing ratio.
  const auto raisedCosine = [](std::uint32_t i) {
    return (1 - __builtin_cos(6.283185307179586 * i / (kMapSize - 1))) / (kMapSize - 1);
  };
  for (std::uint32_t i = 0; i < kMapSize * kMapSize; ++i)
    config.window[i] = static_cast<float>(raisedCosine(i / kMapSize) * raisedCosine(i % kMapSize));
  return config;
}();

// The tracks here are working copies; those that last from frame to frame are in AcTrkV1NodeState.
// Because the scratch arrays are shared by all calls, one node must not process two frames at the
// same time.
struct AcTrkV1Node : ffwAllocated {
  bool fitExemplar(Track& track) const;
  void add(const AcV1Object& detection, std::uint32_t& count);
  void refresh(Track& track, const AcV1Object& detection) const;
  void match(Detections detections, std::uint32_t& count);
  void acTrkV1ObjectAssocTrkDet(State& state, const Detections* detections);
  void genCropResizeCfgs(const AcTrkV1Control& control, State& state, const AcTrkV1NetBuffers& buffers,
                         AcTrkV1NetInputCropControls& crops) const;
  BmBuffer scoreView(const AcV1Memory& memory, std::uint32_t slot) const;
  void follow(Track& track, const BmBuffer& halves, bool learnsThreshold);

  Config config;
  AcTrkV1Params params;
  // A start does not reset this, so tracks made after a restart get ids that differ from the
  // earlier ones.
  std::uint32_t lastId;
  float cropLimit;  // The largest exemplar that the pyramid's smallest level can give.
  // Twice the object limit, because a full set of tracks may meet a full set of unmatched
  // detections before the surplus is removed.
  Track work[2 * kAcObjectsMax];
  float cost[kBmMunkresMax][kBmMunkresMax];
  float scores[kScalesMax * kMapSize * kMapSize];
  float upsampled[kScalesMax * kUpsampledSize * kUpsampledSize];
};

namespace {

struct Peak {
  std::uint32_t scale, row, column;
  float value;
};

// The maps of all scales are stacked and square. Those beside the centre scale are penalised.
Peak PeakOf(const BmBuffer& maps, const AcTrkV1PositionUpdateParams& params) {
  // The column count doubles as the height of one map, and the search treats its rows as
  // contiguous, so the buffer must have no padding between rows.
  const std::uint32_t size = maps.columns;
  Peak best{};
  for (std::uint32_t scale = 0; scale < params.scales; ++scale) {
    const float* map = maps.Row(scale * size);
    const std::uint32_t at = std::max_element(map, map + size * size) - map;
    // An even number of scales has two centres: with 4, scales 1 and 2 both escape the penalty;
    // with 3, both tests name scale 1.
    const bool isCenter = scale == params.scales / 2 || scale == (params.scales - 1) / 2;
    const float value = map[at] * (isCenter ? 1 : params.scalePenalty);
    // The first scale is taken unconditionally so that there is a result even if no value is above
    // zero. On a tie the lower scale stays.
    if (scale == 0 || value > best.value) best = {scale, at / size, at % size, value};
  }
  return best;
}

// Positions outside the map read the nearest edge cell. The coordinates must be signed, or a row
// of -1 would arrive as a huge number and read the last row instead of the first.
float Clamped(const float* map, int size, int row, int column) {
  return map[std::clamp(row, 0, size - 1) * size + std::clamp(column, 0, size - 1)];
}

// Infinities and NaNs come out as large finite numbers.
float FloatOfHalf(std::uint16_t half) {
  // Adding 1024 restores the implied leading one, and 25 is the bias of 15 plus the 10 fraction
  // bits. For 0x3C00 the exponent is 15 and the fraction 0, giving 1024 / 1024 = 1. An exponent of
  // 0 marks subnormals, which count in units of 2^-24.
  const int exponent = half >> 10 & 0x1f, fraction = half & 0x3ff;
  const float magnitude =
      exponent ? std::ldexp(1024.0f + fraction, exponent - 25) : std::ldexp(static_cast<float>(fraction), -24);
  return half & 0x8000 ? -magnitude : magnitude;
}

// Shifts the scores so that the least is 0, scales them to a sum of 1 and blends in the window,
// whose centre is moved by dx and dy cells. This makes peaks comparable between frames, which the
// kill threshold needs.
void acTrkV1ScoreNormalizeApplyPenalty(float* map, int size, const float* window, int dx, int dy, float influence) {
  const std::span values(map, size * size);
  const float least = std::ranges::min(values);
  float sum = 0;
  for (float& value : values) sum += value -= least;
  // A flat map has a sum of 0. Dividing by 1 instead leaves just the window's share, so the peak
  // falls at the window's centre.
  const float gain = (1 - influence) / (sum > 1e-7f ? sum : 1);
  for (int i = 0; i < size * size; ++i)
    map[i] = gain * map[i] + influence * Clamped(window, size, i / size - dy, i % size - dx);
}

// What the peak's neighbourhood looks like while the face is surely there.
float acTrkV1ScoreKillThreshold(const float* map, int size, const Peak& peak) {
  // The result does not go below this share of the peak. With a peak of 0.10 and sorted neighbours
  // starting 0.01, 0.02, 0.03, 0.04, 0.05, the mean of the second to fifth is 0.035, so the
  // threshold is 0.056.
  constexpr float kLeastOfPeak = 0.56f;
  float around[9];
  for (int i = 0; i < 9; ++i)
    around[i] = Clamped(map, size, static_cast<int>(peak.row) + i / 3 - 1, static_cast<int>(peak.column) + i % 3 - 1);
  // Sorting lets the mean skip the lowest cell and the four highest, the peak among them.
  std::ranges::sort(around);
  return std::max((around[1] + around[2] + around[3] + around[4]) / 4, kLeastOfPeak * peak.value);
}

void acTrkV1PositionUpdate(Track& track, const BmBuffer& upsampled, const AcTrkV1PositionUpdateParams& params,
                           std::uint32_t inputSize) {
  const Peak peak = PeakOf(upsampled, params);
  // The learning rate damps the change of size: a rate of 0.5 and a scale factor of 1.04 give a
  // growth of 1.02.
  const float growth = 1 - params.learningRate + params.learningRate * params.scaleFactors[peak.scale];
  track.instance.width *= growth;
  track.instance.height *= growth;
  // Converts a distance from the map's middle into frame pixels: fine points to cells, cells to
  // input pixels by the stride, input pixels to the frame by the crop's size. With an upsampling
  // of 4 and a stride of 8, a peak 8 points off is 2 cells or 16 input pixels, and 32 frame pixels
  // if the crop was halved.
  const auto displacement = [&](std::uint32_t at, float instanceSize) {
    return (at - (upsampled.columns - 1) / 2.0f) * params.stride / params.upsampling * instanceSize / inputSize;
  };
  AcV1Box& box = track.object.box;
  const float width = box.width * growth, height = box.height * growth;
  // The overhang is added because the map's middle is the centre of the crop, which differs from
  // the centre of the box when the crop was pushed back into the frame.
  box = {box.CenterX() + track.overhangX + displacement(peak.column, track.instance.width) - width / 2,
         box.CenterY() + track.overhangY + displacement(peak.row, track.instance.height) - height / 2, width, height};
}

// Sorting by falling age puts the longest-lived track first, so that it is the one to be kept in a
// conflict.
Tracks acTrkV1ObjectRemoveOldOverlapObjects(Tracks tracks, float threshold) {
  bmSort(tracks, [](const Track& a, const Track& b) { return a.age > b.age; });
  return acv1::Suppress(tracks, [=](const Track& younger, const Track& older) {
    const AcV1Box &a = younger.object.box, &b = older.object.box;
    // Overlap is measured against the smaller box, so nested boxes count fully: 50x50 inside
    // 100x100 gives 1, where IoU would give 0.25. The lower bound avoids dividing by zero for
    // empty boxes.
    return a.Intersection(b).Area() / std::max(1e-5f, std::min(a.Area(), b.Area())) > threshold;
  });
}

// Moves the survivors to the front in their old order and returns them. What lies behind is
// unspecified afterwards, so the caller must store the new count.
Tracks Remaining(Tracks tracks) {
  return tracks.first(tracks.size() - std::ranges::remove(tracks, Track::kRemoved, &Track::state).size());
}

// A slot is a track's place in the network batches. A carried track orders no new exemplar, so it
// has to keep its slot. Hence the first pass reserves the slots already held, and the second hands
// out free ones. There must be no more tracks than slots.
void SlotsAssign(Tracks tracks, std::uint32_t slots) {
  std::uint32_t taken = 0;
  for (Track& track : tracks) {
    // The cast makes a negative slot large, so one comparison rejects both ends, and it guards the
    // shift that follows. Of two tracks with the same slot, the first keeps it.
    if (static_cast<std::uint32_t>(track.slot) >= slots || taken >> track.slot & 1) track.slot = Track::kNoSlot;
    if (track.slot != Track::kNoSlot) taken |= 1u << track.slot;
  }
  for (Track& track : tracks) {
    if (track.slot != Track::kNoSlot) continue;
    // The number of trailing ones is the lowest free slot: with 0, 1 and 3 taken, binary 1011, it
    // is 2.
    track.slot = std::countr_one(taken);
    taken |= 1u << track.slot;
  }
}

eAcV1Status Check(const Config& config) {
  if (config.position.scales > kScalesMax)
    return AC_REFUSE(kAcInvalid, "Too many scales (%d)!\n", config.position.scales);
  if (config.mapSize > kMapSize) return AC_REFUSE(kAcInvalid, "smScoreMapSize (%d) too large!\n", config.mapSize);
  // Subtracting 1 makes an unsigned 0 wrap to the largest value, so this also refuses 0. The track
  // limit below and the pyramid levels are tested in the same way.
  if (config.maxResults - 1 >= kAcObjectsMax)
    return AC_REFUSE(kAcInvalid, "Invalid maxResultCount (%d)!\n", config.maxResults);
  if (config.maxTracks - 1 >= config.maxResults)
    return AC_REFUSE(kAcInvalid, "Invalid maxTrackCount (%d)!\n", config.maxTracks);
  return kAcOk;
}

eAcV1Status Check(const AcTrkV1Node* node, const State& state) {
  if (!node) return kAcInvalid;
  return acv1::IsStateVersion("trk", state.version) ? kAcOk : kAcWrongState;
}

bool Suffice(const AcTrkV1NetBuffers& given, const AcTrkV1NetBuffers& needed) {
  using Buffers = AcTrkV1NetBuffers;
  return std::ranges::all_of(
      std::array{&Buffers::instance, &Buffers::exemplar, &Buffers::kernels, &Buffers::scores},
      [&](auto each) { return (given.*each).address && (given.*each).size >= (needed.*each).size; });
}

}  // namespace

// Tells whether a state can be resumed. The count is tested before the tracks are read, which
// keeps the scan inside the array.
bool AcTrkV1NodeState::IsSound() const {
  const auto isSound = [](const Track& track) {
    const auto [x, y, width, height] = track.object.box;
    constexpr float kFar = 1e6f;
    // A NaN or infinite coordinate makes the sum fail this comparison, so it is rejected along
    // with boxes that are too far away or too large.
    return track.slot >= Track::kNoSlot && track.slot < std::int32_t{kAcObjectsMax} && track.state <= Track::kRemoved &&
           std::abs(x) + std::abs(y) + std::abs(width) + std::abs(height) < kFar;
  };
  return version == kAcStateVersion && tag == kReady && trackCount <= kAcObjectsMax &&
         frameCounter < kAcTrkV1NodeConfigDefaultRawData.detectionInterval &&
         std::all_of(tracks, tracks + trackCount, isSound);
}

// The exemplar is a square with the area of the box and its context. The context shrinks where the square would leave
// the frame or exceed the limit. Returns false if no square is possible.
bool AcTrkV1Node::fitExemplar(Track& track) const {
  const AcV1Box& box = track.object.box;
  // Twice the centre's coordinate is the side at which a square centred on the box touches the
  // left or top edge.
  const float limit = std::min({cropLimit, 2 * box.CenterX(), 2 * box.CenterY()});
  // The limit may be smaller than the box, but not below a set share of its shorter side. The
  // negated form also refuses when the comparison involves a NaN.
  if (!(config.assoc.minSizeRatio * std::min(box.width, box.height) <= limit)) return false;
  const float sum = box.width + box.height;
  float context = config.assoc.contextFactor * sum;
  const auto side = [&] { return std::sqrt((box.width + context) * (box.height + context)); };
  if (side() > limit) {
    // Solves (width + c) * (height + c) = limit² for the context c. For a 40x60 box and a limit of
    // 80 the discriminant is 10000 - 4 * (2400 - 6400) = 26000, its root about 161.2 and c about
    // 30.6; 70.6 * 90.6 is again about 6400. Mathematically it equals (width - height)² + 4 *
    // limit², so a negative value can come only from rounding.
    const float discriminant = sum * sum - 4 * (box.Area() - limit * limit);
    if (discriminant < -kSlack) return false;
    const float root = std::sqrt(std::max(discriminant, 0.0f));
    // Takes the solution that is reached first when the context shrinks. It can be negative, and
    // the square then cuts into the box.
    context = ((context > (root - sum) / 2 ? root : -root) - sum) / 2;
    // Refuses a square that has collapsed, as happens when the centre lies on the frame's edge.
    if (box.width + context < kSlack || box.height + context < kSlack) return false;
  }
  track.exemplar = {std::max(0.0f, box.CenterX() - side() / 2), std::max(0.0f, box.CenterY() - side() / 2), side(),
                    side()};
  track.contextRatio = context / sum;
  return true;
}

// Writes the track behind the others but counts it only if an exemplar fits. A rejected one is
// overwritten by the next and uses up no id.
void AcTrkV1Node::add(const AcV1Object& detection, std::uint32_t& count) {
  // The empty value also sets the age to 0, which becomes 1 later in this frame and so marks the
  // track as new. Its initial state must be kRefreshed, or acTrkV1ObjectAssocTrkDet would not copy
  // it back.
  Track& track = work[count] = {};
  track.object = detection;
  track.slot = Track::kNoSlot;
  if (!fitExemplar(track)) return;
  track.object.id = ++lastId;
  ++count;
}

// Renews a track from its matched detection. The size is blended in either case, while the centre
// and the other fields come from the detection only if takeDetection is set. With a blend of 0.25,
// widths of 100 before and 120 detected give 115.
void AcTrkV1Node::refresh(Track& track, const AcV1Object& detection) const {
  const AcV1Object before = track.object;
  AcV1Object& object = track.object;
  if (config.assoc.takeDetection) object = detection;
  const float blend = config.assoc.sizeBlend;
  const float width = blend * before.box.width + (1 - blend) * detection.box.width;
  const float height = blend * before.box.height + (1 - blend) * detection.box.height;
  object.box = {object.box.CenterX() - width / 2, object.box.CenterY() - height / 2, width, height};
  // The copy above may have replaced the id, and the track must keep its own.
  object.id = before.id;
  object.associated = 1;
  track.missed = 0;
  track.state = fitExemplar(track) ? Track::kRefreshed : Track::kRemoved;
}

void AcTrkV1Node::match(Detections detections, std::uint32_t& count) {
  // The solver needs a square matrix, so 3 tracks and 2 detections get a third column of fillers.
  // A filler counts as an IoU of 1 - 2 = -1, which fails the test against minIoU, so a track
  // paired with one is treated as missed and detections[d] is not read out of range.
  constexpr float kFillerCost = 2;
  const std::uint32_t tracks = count;
  const std::uint32_t n = std::max<std::uint32_t>(tracks, detections.size());
  for (std::uint32_t t = 0; t < n; ++t)
    for (std::uint32_t d = 0; d < n; ++d)
      cost[t][d] = t < tracks && d < detections.size() ? 1 - work[t].object.box.IoU(detections[d].box) : kFillerCost;
  std::uint32_t assignment[kBmMunkresMax];
  bmMunkres(cost, n, assignment);

  bool used[kBmMunkresMax] = {};
  for (std::uint32_t t = 0; t < tracks; ++t) {
    const std::uint32_t d = assignment[t];
    // Reads the costs after the solver has run, so the solver must leave them intact. A detection
    // paired with too little overlap stays unused and starts a track of its own below.
    used[d] = 1 - cost[t][d] >= config.assoc.minIoU;
    if (used[d]) {
      refresh(work[t], detections[d]);
    } else if (++work[t].missed >= config.assoc.missedLimit) {
      work[t].state = Track::kRemoved;
    }
  }
  for (std::uint32_t d = 0; d < detections.size(); ++d)
    if (!used[d]) add(detections[d], count);
}

// `detections` is null when the detector has not run. Afterwards the refreshed and new tracks come first.
void AcTrkV1Node::acTrkV1ObjectAssocTrkDet(State& state, const Detections* detections) {
  // Works on copies, so that state.tracks can be rewritten in a new order at the end.
  std::uint32_t count = 0;
  for (const Track& track : state.Tracks()) {
    Track& carried = work[count++] = track;
    carried.object.associated = 1;
    // This mark is provisional: a match with a detection can still turn the track into a refreshed
    // one.
    carried.state = track.missed >= config.assoc.missedLimit ? Track::kRemoved : Track::kCarried;
  }
  if (detections) match(*detections, count);

  // Removes one track per round until the rest fit. Carried tracks go before refreshed ones, and
  // the older go first within each group: a carried track of age 2 is dropped before a refreshed
  // one of age 9.
  for (Tracks live = Remaining({work, count}); (count = live.size()) > config.maxResults; live = Remaining(live)) {
    const auto dispensable = [](const Track& track) { return std::pair{track.state == Track::kCarried, track.age}; };
    std::ranges::max_element(live, {}, dispensable)->state = Track::kRemoved;
  }
  state.trackCount = 0;
  for (const Track::eState wanted : {Track::kRefreshed, Track::kCarried})
    for (const Track& track : Tracks(work, count))
      if (track.state == wanted) state.tracks[state.trackCount++] = track;
  // The age stops at its maximum. If it wrapped, an old track would pass through 1 and be taken
  // for a new one.
  for (Track& track : state.Tracks())
    if (track.age != ~0u) ++track.age;
}

void AcTrkV1Node::genCropResizeCfgs(const AcTrkV1Control& control, State& state, const AcTrkV1NetBuffers& buffers,
                                    AcTrkV1NetInputCropControls& crops) const {
  // Enters one crop in a batch at the track's slot. If no crop can be made, the track is removed.
  const auto order = [&](Track& track, auto& batch, const AcV1Box& box, const AcV1TensorShape& shape,
                         const AcV1Memory& memory) {
    const std::uint32_t slot = track.slot;
    batch.inputs[slot] = shape.InputView(memory, slot);
    if (acCropResizeGenerateConfig(control.width, control.height, control.pyramid, shape.width, shape.height, box, true,
                                   batch.orders[slot])) {
      // The count reaches to the highest slot in use, so slots 0 and 3 give 4, with unused orders
      // between them.
      batch.count = std::max(batch.count, slot + 1);
    } else {
      track.state = Track::kRemoved;
    }
  };
  SlotsAssign(state.Tracks(), config.maxTracks);
  for (Track& track : state.Tracks()) {
    const bool refreshed = track.state == Track::kRefreshed;
    if (refreshed) order(track, crops.exemplars, track.exemplar, config.exemplar, buffers.exemplar);
    // The detection has just given this track its position, so it needs no search unless one is
    // asked for. Its cropValid stays 0 and post-processing leaves its box alone.
    if (refreshed && !control.searchAll) continue;
    // Keeps the scale of the exemplar: if 96 frame pixels fill its 64 input pixels, the search
    // crop also takes 1.5 frame pixels per input pixel.
    const float side = track.exemplar.width * config.instance.width / config.exemplar.width;
    // The crop is pushed back at the left and top edges, and the push is remembered. A centre at
    // 30 with a side of 100 gives a left of -20, so the crop starts at 0 with an overhang of 20
    // and its centre is at 50.
    const float left = track.object.box.CenterX() - side / 2, top = track.object.box.CenterY() - side / 2;
    track.instance = {std::max(left, 0.0f), std::max(top, 0.0f), side, side};
    track.overhangX = track.instance.x - left;
    track.overhangY = track.instance.y - top;
    order(track, crops.instances, track.instance, config.instance, buffers.instance);
    state.cropValid[track.slot] = crops.instances.orders[track.slot].valid;
  }
  state.trackCount = Remaining(state.Tracks()).size();
}

// A slot holds the maps of all scales, one below the other, as half floats. AcTrkV1Create calls
// this without memory just to learn the size in bytes.
BmBuffer AcTrkV1Node::scoreView(const AcV1Memory& memory, std::uint32_t slot) const {
  BmBuffer view = BmBuffer::OfTensor(memory.address, config.position.scales * config.mapSize, config.mapSize, kBmHalf);
  view.address += slot * view.Bytes();
  return view;
}

// Moves a track to the peak of its score map, or marks it as lost. Only the cells around the peak are upsampled.
void AcTrkV1Node::follow(Track& track, const BmBuffer& halves, bool learnsThreshold) {
  constexpr std::uint32_t kCellsAround = 2;
  const AcTrkV1PositionUpdateParams& position = config.position;
  const std::uint32_t size = config.mapSize;
  const BmBuffer maps = BmBuffer::OfFloats(scores, halves.rows, size);
  for (std::uint32_t row = 0; row < halves.rows; ++row)
    std::transform(halves.Row<std::uint16_t>(row), halves.Row<std::uint16_t>(row) + size, maps.Row(row), FloatOfHalf);
  // Converts the overhang to cells with the opposite sign. A crop pushed to the right has the face
  // left of its middle, so the window must move left to stay centred on the face.
  const auto shift = [&](float overhang) {
    return Saturate<std::int16_t>(-overhang * config.instance.width / track.instance.width / position.stride);
  };
  for (std::uint32_t scale = 0; scale < position.scales; ++scale)
    acTrkV1ScoreNormalizeApplyPenalty(maps.Row(scale * size), size, config.window, shift(track.overhangX),
                                      shift(track.overhangY), config.windowInfluence);

  const Peak peak = PeakOf(maps, position);
  // The threshold is learned from normalised scores and compared with them, so both must come
  // after the normalisation above. Until one is learned it is 0, which no normalised peak is
  // below.
  if (learnsThreshold) {
    track.killThreshold = acTrkV1ScoreKillThreshold(maps.Row(peak.scale * size), size, peak);
  } else if (peak.value < track.killThreshold) {
    track.state = Track::kRemoved;
    return;
  }
  const BmBuffer fine = BmBuffer::OfFloats(upsampled, position.scales * config.upsampledSize, config.upsampledSize);
  // Maps a cell to the fine grid, two cells before the peak. With 17 cells and 65 points, a peak
  // at 8 gives the range 22 to 39. Taking the maximum first keeps the unsigned subtraction from
  // wrapping near the edge.
  const auto begin = [&](std::uint32_t cell) {
    return (std::max(cell, kCellsAround) - kCellsAround) * fine.columns / size;
  };
  const auto end = [&](std::uint32_t cell) { return (cell + kCellsAround) * fine.columns / size + 1; };
  bmBufferPartialResizeCHW(maps, kBmResizeBicubic, position.scales, begin(peak.row), end(peak.row), begin(peak.column),
                           end(peak.column), fine);
  acTrkV1PositionUpdate(track, fine, position, config.instance.width);
}

eAcV1Status AcTrkV1Create(AcTrkV1Node*& node, bool associationOnly, AcTrkV1NodeState& state) {
  // Set before anything can fail, so that a state whose creation failed is refused by
  // AcTrkV1Start.
  state.version = kAcStateVersion;
  state.tag = State::kCreated;
  if (const eAcV1Status status = Check(kAcTrkV1NodeConfigDefaultRawData)) return status;
  node = new AcTrkV1Node{};
  if (!node) return kAcFailed;
  Config& config = node->config = kAcTrkV1NodeConfigDefaultRawData;
  // With an interval of 1 the frame counter stays at 0, so detections are accepted on every frame,
  // and a single miss ends a track.
  if (associationOnly) config.detectionInterval = config.assoc.missedLimit = 1;
  const auto batch = [&](std::uint32_t bytes) { return AcV1Memory{0, bytes * config.maxTracks}; };
  // These sizes are what Suffice later demands of the caller's buffers. The parameters point into
  // the node and are valid only as long as it exists.
  node->params = {&config,
                  {batch(config.instance.InputBytes()), batch(config.exemplar.InputBytes()),
                   batch(config.kernel.width * config.kernel.height * config.kernel.channels),
                   batch(node->scoreView({}, 0).Bytes())}};
  state.initialized = 1;
  state.tag = State::kReady;
  return AcTrkV1Start(node, state);
}

eAcV1Status AcTrkV1Destroy(AcTrkV1Node* node) {
  if (!node) return kAcInvalid;
  delete node;
  return kAcOk;
}

eAcV1Status AcTrkV1Start(AcTrkV1Node* node, AcTrkV1NodeState& state) {
  if (const eAcV1Status status = Check(node, state)) return status;
  // Accepting kPreProcessed lets a caller abandon a frame between its two halves.
  if (state.tag != State::kReady && state.tag != State::kPreProcessed) return kAcWrongState;
  state.tag = State::kReady;
  state.trackCount = state.frameCounter = state.skip = 0;
  std::ranges::fill(state.cropValid, 0);
  return kAcOk;
}

eAcV1Status AcTrkV1GetParams(const AcTrkV1Node* node, const AcTrkV1NodeState& state, AcTrkV1Params& params) {
  const eAcV1Status status = Check(node, state);
  if (status == kAcOk) params = node->params;
  return status;
}

eAcV1Status AcTrkV1GetDetScheduleInfo(const AcTrkV1Node* node, const AcTrkV1NodeState& state,
                                      AcTrkV1DetScheduleInfo& info) {
  // Filled in before the check, so the caller has to look at the status before relying on it.
  info.runDetector = state.frameCounter == 0;
  return Check(node, state);
}

eAcV1Status AcTrkV1GetExtState(const AcTrkV1Node* node, AcTrkV1NodeState& state, const AcTrkV1NetBuffers& buffers,
                               AcTrkV1ExtState& regions) {
  if (const eAcV1Status status = Check(node, state)) return status;
  if (!Suffice(buffers, node->params.buffers)) return kAcInvalid;
  regions = {AcV1Memory{reinterpret_cast<std::uint64_t>(&state), sizeof state}, buffers.exemplar, buffers.kernels};
  return kAcOk;
}

eAcV1Status AcTrkV1PreProcess(AcTrkV1Node* node, const AcTrkV1Control& control, const AcV1Result& result,
                              AcTrkV1NodeState& state, const AcTrkV1NetBuffers& buffers,
                              AcTrkV1NetInputCropControls& crops) {
  // Cleared first, so that a refused call leaves no crop orders from an earlier frame.
  crops = {};
  if (const eAcV1Status status = control.restart ? AcTrkV1Start(node, state) : Check(node, state)) return status;
  if (!Suffice(buffers, node->params.buffers)) return kAcInvalid;
  const AcV1InputPyramidInfo& pyramid = control.pyramid;
  if (state.tag != State::kReady)
    return AC_REFUSE(kAcWrongState, "Tracker pre-process must follow successful start or post-process\n");
  if (pyramid.format > pyramid.k10Bit)
    return AC_REFUSE(kAcInvalid, "Invalid AcTrkV1Node input pyramid format (%d)\n", pyramid.format);
  if (pyramid.levels - 1 >= pyramid.kLevelsMax)
    return AC_REFUSE(kAcInvalid, "Invalid number of AcTrkV1Node input pyramid levels (%d)\n", pyramid.levels);
  state.flags = (control.initWithDetResults ? kAcTrkV1NodePreProcessFlag_InitWithDetResults : 0u) |
                (control.searchAll ? kAcTrkV1NodePreProcessFlag_SearchAll : 0u);
  if (control.initWithDetResults && state.trackCount != 0)
    return AC_REFUSE(kAcMisuse, "kAcTrkV1NodePreProcessFlag_InitWithDetResults allowed only at first frame!\n");
  const Detections detections = result.Objects();
  if (!detections.empty() && state.frameCounter != 0) {
    return AC_REFUSE(
        kAcWrongState,
        "Detector not expected to run on this frame (frame counter is %d, number of detected objects is %d)\n",
        state.frameCounter, result.objectCount);
  }

  // Seeds the tracks with the detections themselves. The association below then pairs these with
  // the same detections, which fits their exemplars and keeps the ids they came with.
  if (control.initWithDetResults) {
    for (const AcV1Object& detection : detections) {
      Track& track = state.tracks[state.trackCount] = {};
      track.object = detection;
      track.slot = state.trackCount++;
    }
  }
  const std::uint32_t last = pyramid.levels - 1;
  const float scale = std::min(static_cast<float>(pyramid.width[last]) / control.width,
                               static_cast<float>(pyramid.height[last]) / control.height);
  // The smallest level may be reduced at most by half again for the exemplar. If it is an eighth
  // of the frame, the limit is 2 * 64 * 8 = 1024 pixels, less the margin. It must be set before
  // the association, which fits exemplars.
  node->cropLimit = 2 * node->config.exemplar.width / scale - kSlack;
  // An empty list differs from null: it means that the detector ran and found nothing, so the
  // tracks count a miss.
  node->acTrkV1ObjectAssocTrkDet(state, state.frameCounter == 0 ? &detections : nullptr);

  std::ranges::fill(state.cropValid, 0);
  // With more tracks than the batch can hold, no crops are ordered and the boxes stay as they are.
  // Post-processing then resets the frame counter, so the detector is due on the next frame.
  state.skip = state.trackCount > node->config.maxTracks;
  if (!state.skip) node->genCropResizeCfgs(control, state, buffers, crops);
  state.tag = State::kPreProcessed;
  return kAcOk;
}

eAcV1Status AcTrkV1PostProcess(AcTrkV1Node* node, const AcTrkV1Control& control, const AcTrkV1NetBuffers& buffers,
                               AcTrkV1NodeState& state, AcV1Result& result) {
  if (const eAcV1Status status = Check(node, state)) return status;
  if (!state.skip && !Suffice(buffers, node->params.buffers)) return kAcInvalid;
  if (state.tag != State::kPreProcessed)
    return AC_REFUSE(kAcInvalid, "Tracker post-process must follow successful pre-process\n");
  const Config& config = node->config;

  AcV1Box arrivals[kAcObjectsMax];
  std::uint32_t arrivalCount = 0;
  // Collects the boxes of the tracks that the detector has just added, before the loop below can
  // move any.
  if (state.frameCounter == 0 && !(state.flags & kAcTrkV1NodePreProcessFlag_InitWithDetResults)) {
    for (const Track& track : state.Tracks())
      if (track.age == 1) arrivals[arrivalCount++] = track.object.box;
  }
  for (Track& track : state.Tracks()) {
    // The skip must be tested before the slot is used, because on a skipped frame SlotsAssign has
    // not run and new tracks have no slot.
    if (control.withoutNetworks || state.skip || !state.cropValid[track.slot]) continue;
    node->follow(track, node->scoreView(buffers.scores, track.slot), state.frameCounter == 1 && track.missed == 0);
    const auto covers = [&](const AcV1Box& arrival) { return arrival.IoU(track.object.box) > config.newDetectionIoU; };
    // An older track that has moved onto a new detection gives way to it. The overlap pass that
    // follows does the reverse and favours age.
    if (track.age != 1 && std::any_of(arrivals, arrivals + arrivalCount, covers)) track.state = Track::kRemoved;
  }
  // The new count must be stored before the objects are copied, since state.Tracks() depends on
  // it.
  result.objectCount = state.trackCount =
      acTrkV1ObjectRemoveOldOverlapObjects(Remaining(state.Tracks()), config.oldOverlap).size();
  std::ranges::transform(state.Tracks(), result.objects, &Track::object);
  // With an interval of 5 the counter runs from 0 to 4 and wraps.
  state.frameCounter = state.skip ? 0 : (state.frameCounter + 1) % config.detectionInterval;
  state.tag = State::kReady;
  return result.modelInfo.Append("trk", config.head);
}
