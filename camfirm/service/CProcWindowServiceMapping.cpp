// Every domain behind the front-end scaler is a short chain of stages, each of which crops its input and scales the
// crop to its output size. A rectangle leaves its domain by undoing those stages and then the front end, which gives
// its place in the sensor frame, and enters another domain by applying that one's stages. All arithmetic is single
// precision, and a size of 0 gives an empty rectangle.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CropInPicture.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

constexpr char kLogSource[] = "service/CProcWindowService";

using Record = sProcWindowRectDatabase;

constexpr float kPerMille = 1000;

sFloatRect ToFloat(const sBTRect& r) {
  return {static_cast<float>(static_cast<std::int32_t>(r.x)), static_cast<float>(static_cast<std::int32_t>(r.y)),
          static_cast<float>(r.width), static_cast<float>(r.height)};
}

sBTRect Rounded(const sFloatRect& r) {
  return {static_cast<std::uint32_t>(RoundAway(r.x)), static_cast<std::uint32_t>(RoundAway(r.y)),
          RoundAway<std::uint32_t>(r.width), RoundAway<std::uint32_t>(r.height)};
}

sRectSize SizeOf(const sBTRect& r) { return {r.width, r.height}; }

// Converts from an image of one size to the same image at another.
sFloatRect Scaled(const sFloatRect& r, sRectSize from, sRectSize to) {
  const auto across = [&](float v) {
    return Quotient(v * static_cast<float>(to.width), static_cast<float>(from.width));
  };
  const auto down = [&](float v) {
    return Quotient(v * static_cast<float>(to.height), static_cast<float>(from.height));
  };
  return {across(r.x), down(r.y), across(r.width), down(r.height)};
}

sFloatRect Normalized(const sFloatRect& r, const Record& record) {
  return Scaled(r, record.size[PROC_SIZE_SENSOR], {1, 1});
}

sFloatRect Times(const sFloatRect& r, float across, float down) {
  return {r.x * across, r.y * down, r.width * across, r.height * down};
}

sFloatRect OutOf(const sFloatRect& r, const sBTRect& crop) {
  const sFloatRect c = ToFloat(crop);
  return {r.x + c.x, r.y + c.y, r.width, r.height};
}

// A rectangle that starts before the crop is moved onto its edge and keeps its size.
sFloatRect Into(const sFloatRect& r, const sBTRect& crop) {
  const sFloatRect c = ToFloat(crop);
  return {std::max(r.x - c.x, 0.0f), std::max(r.y - c.y, 0.0f), r.width, r.height};
}

sFloatRect ClippedInto(const sFloatRect& rect, const sBTRect& crop) {
  const sFloatRect c = ToFloat(crop);
  sFloatRect r = Into(rect, crop);
  if (r.x + r.width > c.width) r.width = c.width - r.x;
  if (r.y + r.height > c.height) r.height = c.height - r.y;
  return r;
}

struct Stage {
  static constexpr eProcWindowSize kUnscaled = PROC_SIZES;

  // Undoes only the scaling, so the result is relative to the crop's origin.
  sFloatRect Unscale(const sFloatRect& r, const Record& record) const {
    return size == kUnscaled ? r : Scaled(r, record.size[size], SizeOf(record.crop[crop]));
  }
  sFloatRect Undo(const sFloatRect& r, const Record& record) const {
    return OutOf(Unscale(r, record), record.crop[crop]);
  }
  sFloatRect Apply(const sFloatRect& r, const Record& record) const {
    const sFloatRect inside = ClippedInto(r, record.crop[crop]);
    return size == kUnscaled ? inside : Scaled(inside, SizeOf(record.crop[crop]), record.size[size]);
  }

  eProcWindowCrop crop;
  eProcWindowSize size;
};

constexpr Stage kFes{PROC_CROP_FES, PROC_SIZE_FES};
constexpr Stage kMain{PROC_CROP_MAIN, PROC_SIZE_MAIN};
constexpr Stage kVision{PROC_CROP_VISION, PROC_SIZE_VISION};

// The stages from the front-end scaler's output to a domain.
struct Chain {
  Chain& Then(Stage stage, bool present = true) {
    if (present) stages[count++] = stage;
    return *this;
  }

  Stage stages[4] = {};
  int count = 0;
  bool exists = true;
};

enum class Direction { kLeaving, kEntering };

Chain ChainTo(eProcWindowDomain domain, const Record& record, Direction direction) {
  const bool behindMain = record.vision == VISION_PIPE_DEFAULT;
  const bool behindVision = record.depth != PDE_PIPELINE_DEFAULT;
  Chain chain;
  switch (domain) {
    case PROC_DOMAIN_FES_SBS:
    case PROC_DOMAIN_FES:
      return chain;
    case PROC_DOMAIN_MAIN:
      return chain.Then(kMain);
    case PROC_DOMAIN_SCL1:
      if (record.switches.auxCascade && IsWholePicture(record.crop[PROC_CROP_SCL1], record.size[PROC_SIZE_FES]))
        return chain.Then({PROC_CROP_MAIN, PROC_SIZE_SCL1});
      return chain.Then(kMain, record.switches.auxCascade).Then({PROC_CROP_SCL1, PROC_SIZE_SCL1});
    case PROC_DOMAIN_CAPTURE:
      return chain.Then({PROC_CROP_CAPTURE, PROC_SIZE_CAPTURE});
    case PROC_DOMAIN_YCC:
      return chain.Then({PROC_CROP_YCC, Stage::kUnscaled});
    case PROC_DOMAIN_YCC_CAPTURE:
      return chain.Then({PROC_CROP_YCC_CAPTURE, Stage::kUnscaled});
    case PROC_DOMAIN_FACE:
      return chain.Then({PROC_CROP_FACE, PROC_SIZE_FACE});
    case PROC_DOMAIN_THUMBNAIL:
      return chain.Then({PROC_CROP_THUMBNAIL, PROC_SIZE_THUMBNAIL});
    case PROC_DOMAIN_VISION:
      return chain.Then(kMain, behindMain && record.depth == PDE_PIPELINE_FROM_VISION).Then(kVision);
    case PROC_DOMAIN_DEPTH:
      return chain.Then(kMain, behindMain).Then(kVision, behindVision).Then({PROC_CROP_DEPTH, PROC_SIZE_DEPTH});
    case PROC_DOMAIN_VISION_PIPE0:
    case PROC_DOMAIN_KEYPOINT:
      // These two are not symmetric: only the way in passes the vision stage.
      return chain.Then(kMain, behindMain)
          .Then(kVision, behindVision && direction == Direction::kEntering)
          .Then({PROC_CROP_VISION_PIPE0, PROC_SIZE_VISION_PIPE0})
          .Then({PROC_CROP_KEYPOINT, PROC_SIZE_KEYPOINT}, domain == PROC_DOMAIN_KEYPOINT);
    default:
      return {.exists = false};
  }
}

// The preview or the still path of a frame.
class Path {
 public:
  Path(const Record& record, bool still)
      : record_(record),
        align_(still ? record.switches.ispInputCrop : record.crop[PROC_CROP_FES_ALIGN]),
        columns_(record.doubleWidth ? 2 : 1),
        sbs_(still ? record.switches.sbsStill : record.sbs),
        fesCrops_(still ? record.switches.fsclStill : record.switches.fsclPreview),
        fesScales_(fesCrops_ && (!sbs_ || record.hasScalerStage)) {}

  sFloatRect ToSensor(eProcWindowDomain domain, sFloatRect r) const {
    if (domain > PROC_DOMAIN_FES_INPUT) {
      const Chain chain = ChainTo(domain, record_, Direction::kLeaving);
      if (!chain.exists) return {};
      if (domain == PROC_DOMAIN_FES_SBS && sbs_) r = Times(r, 2, 2);
      for (int i = chain.count - 1; i >= 0; --i) r = chain.stages[i].Undo(r, record_);
      if (fesScales_) r = kFes.Unscale(r, record_);
      if (fesCrops_) r = OutOf(r, record_.crop[PROC_CROP_FES]);
    }
    if (domain >= PROC_DOMAIN_FES_INPUT) r = Times(r, columns_, 1);
    if (domain >= PROC_DOMAIN_SENSOR_CROP) r = OutOf(r, record_.crop[PROC_CROP_SENSOR]);
    if (domain >= PROC_DOMAIN_FES_ALIGN) r = OutOf(r, align_);
    return r;
  }

  sFloatRect FromSensor(eProcWindowDomain domain, sFloatRect r) const {
    if (domain == PROC_DOMAIN_SENSOR) return r;
    sBTRect origin = record_.crop[PROC_CROP_SENSOR];
    if (domain >= PROC_DOMAIN_FES_ALIGN) origin = {origin.x + align_.x, origin.y + align_.y};
    r = Into(r, origin);
    if (domain >= PROC_DOMAIN_FES_INPUT) r = Times(r, 1 / columns_, 1);
    if (domain <= PROC_DOMAIN_FES_INPUT) return r;

    const Chain chain = ChainTo(domain, record_, Direction::kEntering);
    if (!chain.exists) return {};
    if (fesCrops_) r = fesScales_ ? kFes.Apply(r, record_) : ClippedInto(r, record_.crop[PROC_CROP_FES]);
    for (int i = 0; i < chain.count; ++i) r = chain.stages[i].Apply(r, record_);
    return domain == PROC_DOMAIN_FES_SBS && sbs_ ? Times(r, 0.5f, 0.5f) : r;
  }

 private:
  const Record& record_;
  const sBTRect& align_;  // only its origin matters
  const float columns_;
  const bool sbs_;
  const bool fesCrops_;
  const bool fesScales_;
};

// Places a crop that lies behind the front-end scaler in that scaler's output.
sFloatRect CropInFesOutput(const Record& record, std::uint32_t crop) {
  const bool behindMain = record.vision != VISION_PIPE_FROM_FES;
  const bool behindVision = record.depth != PDE_PIPELINE_DEFAULT;
  sFloatRect r = ToFloat(record.crop[crop]);
  switch (crop) {
    case PROC_CROP_SCL1:
      return record.switches.auxCascade ? kMain.Unscale(r, record) : r;
    case PROC_CROP_MAIN_AUX:
      return kMain.Unscale(r, record);
    case PROC_CROP_VISION:
      return behindMain && behindVision ? kMain.Undo(r, record) : r;
    case PROC_CROP_DEPTH:
      if (behindVision) r = kVision.Undo(r, record);
      return behindMain ? kMain.Undo(r, record) : r;
    default:
      return r;
  }
}

sFloatRect CropInSensorFrame(const Record& record, std::uint32_t crop) {
  sFloatRect r = ToFloat(record.crop[crop]);
  if (crop > PROC_CROP_FES) {
    r = CropInFesOutput(record, crop);
    r = OutOf(record.sbs ? r : kFes.Unscale(r, record), record.crop[PROC_CROP_FES]);
  }
  if (crop > PROC_CROP_FES_ALIGN) r = OutOf(Times(r, record.doubleWidth ? 2 : 1, 1), record.crop[PROC_CROP_FES_ALIGN]);
  return crop > PROC_CROP_SENSOR ? OutOf(r, record.crop[PROC_CROP_SENSOR]) : r;
}

}  // namespace

void CProcWindowService::UpdateNormailizedCropDatabase(Record* record, std::uint32_t cropMask) {
  cropMask &= ~(1u << PROC_CROP_VISION_PIPE0 | 1u << PROC_CROP_KEYPOINT);  // these have no normalised form
  for (std::uint32_t crop = 0; crop < PROC_CROPS; ++crop)
    if (cropMask >> crop & 1) record->normalizedCrop[crop] = Normalized(CropInSensorFrame(*record, crop), *record);
}

void CProcWindowService::MapAbsoluteRect(std::uint8_t channel, eProcWindowDomain from, eProcWindowDomain to,
                                         const sBTRect* in, sBTRect* out, std::uint32_t frame, bool still) const {
  if (from == to) {
    *out = *in;
    return;
  }
  const Path path(Find(channel, frame), still);
  *out = Rounded(path.FromSensor(to, path.ToSensor(from, ToFloat(*in))));
}

void CProcWindowService::NormalizeRawRect(std::uint8_t channel, const sBTRect* in, sFloatRect* out,
                                          std::uint32_t frame) const {
  *out = Normalized(ToFloat(*in), Find(channel, frame));
}

void CProcWindowService::MapRawNormalizedRect(float zoom, const sCIspRectNormalized* in, sCIspRectNormalized* out) {
  const float margin = (1 - zoom) / 2;
  const float x = Quotient(in->x / kPerMille - margin, zoom);
  const float y = Quotient(in->y / kPerMille - margin, zoom);
  const float right = x + Quotient(in->width / kPerMille, zoom);
  const float bottom = y + Quotient(in->height / kPerMille, zoom);
  if (bottom < 0 || y > 1 || x > 1 || right < 0) {
    *out = {};
    return;
  }
  const auto perMille = [](float fraction) { return Saturate<std::uint16_t>(fraction * kPerMille); };
  const float left = std::max(x, 0.0f);
  const float top = std::max(y, 0.0f);
  *out = {perMille(left), perMille(top), perMille(std::min(right, 1.0f) - left),
          perMille(std::min(bottom, 1.0f) - top)};
}

void CProcWindowService::GetRelativeFOV(std::uint8_t channelA, std::uint8_t channelB, eProcWindowCrop crop,
                                        std::uint32_t frameA, std::uint32_t frameB, float zoom,
                                        float corners[4][2]) const {
  FFW_ASSERT(crop < PROC_CROPS);
  const sFloatRect a = Times(Find(channelA, frameA).normalizedCrop[crop], zoom, zoom);
  const sFloatRect b = Find(channelB, frameB).normalizedCrop[crop];
  const float margin = (1 - zoom) / 2;
  for (int corner = 0; corner < 4; ++corner) {
    const bool isRight = corner % 2 == 1;
    const bool isBottom = corner >= 2;
    corners[corner][0] = Quotient(margin + a.x + (isRight ? a.width : 0) - b.x, b.width);
    corners[corner][1] = Quotient(margin + a.y + (isBottom ? a.height : 0) - b.y, b.height);
  }
}
