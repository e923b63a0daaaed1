#include "camfirm/drivers/LensCtrlDrv/MotionSample.h"

#include <array>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/service/sMotionDataMeta.h"

namespace {

constexpr std::uint32_t kPose = 1;  // a kind that this device's motion input does not send

struct sCIspMotionDataSample {
  sHostU64 timeCode;
  sHostU64 sampleTime;
  std::uint16_t kind;
  std::uint16_t reserved;
  struct Parsed {
    std::uint16_t status[2];
    std::array<std::int32_t, 4> attitude;  // 2.30
    std::array<std::int32_t, 3> gravity;   // 16.16, like the other vectors
    std::array<std::int32_t, 4> predictedAttitude;
    std::array<std::int32_t, 3> acceleration;
    std::uint32_t flag;
    std::int32_t bias;
    std::array<std::int32_t, 3> rotation;
  };
  // A sample of the kind that carries a vector and a quaternion in double precision.
  struct Pose {
    std::uint16_t status[2];
    std::array<std::int32_t, 3> vector;
    std::array<std::int32_t, 4> attitude;
  };
  union {
    Parsed parsed;
    Pose pose;
    std::uint8_t raw[sMotionDataMeta::kRawBytes];
  };
};
static_assert(sizeof(sCIspMotionDataSample) == sizeof(sHostMotionSample));

std::array<std::int32_t, 4> Fixed(const _sQuaternion& q) {
  const auto& [a, b, c, d] = q;
  return {FloatToFixed<30>(a), FloatToFixed<30>(b), FloatToFixed<30>(c), FloatToFixed<30>(d)};
}

std::array<std::int32_t, 3> Fixed(const _sVector3d& v) {
  return {FloatToFixed<16>(v.x), FloatToFixed<16>(v.y), FloatToFixed<16>(v.z)};
}

sCIspMotionDataSample::Pose PoseOf(const sMotionDataMeta& motion) {
  constexpr std::size_t kVectorOffset = 40;
  struct {
    double vector[3];
    _sQuaternion attitude;
  } pose;
  std::memcpy(&pose, reinterpret_cast<const std::uint8_t*>(&motion) + kVectorOffset, sizeof pose);
  const auto& [x, y, z] = pose.vector;
  return {.status = {motion.status[0]},
          .vector = {FloatToFixed<16>(x), FloatToFixed<16>(y), FloatToFixed<16>(z)},
          .attitude = Fixed(pose.attitude)};
}

}  // namespace

void MotionMetaDataUpdate(const sMotionDataMeta* motion, sHostMotionSample* sample) {
  sCIspMotionDataSample out = {};
  out.timeCode = motion->timeCode;
  out.sampleTime = motion->sampleTime;
  out.kind = static_cast<std::uint16_t>(motion->kind);
  if (motion->kind == sMotionDataMeta::kParsed)
    out.parsed = {.status = {motion->status[0], motion->status[1]},
                  .attitude = Fixed(motion->attitude),
                  .gravity = Fixed(motion->gravity),
                  .predictedAttitude = Fixed(motion->predictedAttitude),
                  .acceleration = Fixed(motion->acceleration),
                  .flag = motion->accelerationFlag & 1,
                  .bias = FloatToFixed<16>(motion->bias),
                  .rotation = Fixed(motion->rotation)};
  if (motion->kind == kPose) out.pose = PoseOf(*motion);
  if (motion->kind == sMotionDataMeta::kRaw)
    std::memcpy(out.raw, reinterpret_cast<const std::uint8_t*>(motion) + sMotionDataMeta::kRawOffset, sizeof out.raw);
  std::memcpy(sample, &out, sizeof out);
}
