#include "camfirm/common/controller/target/PropertyRoutes.h"

#include <initializer_list>

#include "camfirm/common/controller/target/CodeRange.h"

namespace {

bool IsIn(std::uint32_t id, std::initializer_list<CodeRange> ranges) {
  return id <= UINT16_MAX && Contains(ranges, static_cast<std::uint16_t>(id));
}

}  // namespace

ePropertyOwner PropertyWriteOwner(std::uint32_t id) {
  using enum ePropertyOwner;
  if (IsIn(id, {0x5, 0xb, 0xb00, 0xb01, 0x5001, 0x6100, 0x6101})) return Nobody;
  if (IsIn(id, {{0x100, 0x106}, 0x108, {0x10a, 0x10e}, 0x110, {0x112, 0x119}})) return Exposure;
  if (IsIn(id, {0x6,
                0x7,
                0xa,
                {0x701, 0x703},
                0x70d,
                0x70e,
                0x711,
                0x712,
                0x714,
                0x718,
                0x719,
                {0x729, 0x72b},
                0x734,
                0x738,
                0x739,
                {0x740, 0x74a},
                0x760}))
    return Focus;
  if (IsIn(id, {{0x200, 0x206}, {0x208, 0x20d}})) return ToneMapping;
  if (IsIn(id, {{0x300, 0x305}})) return LensShading;
  if (IsIn(id, {{0x401, 0x403}})) return WhiteBalance;
  if (IsIn(id, {{0x500, 0x504}, {0x507, 0x50a}, {0x50c, 0x50e}, {0x510, 0x516},  0x521,          0x528,          0x530,
                {0x532, 0x544}, {0x551, 0x553}, 0x558,          0x559,           {0x570, 0x574}, 0x580,          0x599,
                {0x5a0, 0x5a4}, 0x5b0,          0x5c0,          {0x5d0, 0x5d8},  0x70f,          {0x71a, 0x71d}, 0x731,
                0x735,          0xe00,          0x3000,         {0x3101, 0x3108}}))
    return Capture;
  if (IsIn(id, {0x520,
                0x524,
                0x525,
                0x52a,
                0x52b,
                0x550,
                {0x554, 0x557},
                {0x55a, 0x55c},
                {0x55f, 0x562},
                0x565,
                0x56a,
                0x56b,
                {0x56d, 0x56f},
                0x5c3,
                0x5c4}))
    return Lens;
  if (IsIn(id, {0x5c1, 0x5c2})) return CaptureAndLens;
  if (IsIn(id, {0x522, 0x523, 0x730})) return LensDriver;
  if (IsIn(id, {0x717, {0x71e, 0x721}, 0x725, 0x780, {0x782, 0x792}})) return PhaseDetection;
  if (IsIn(id, {{0x900, 0x90b}})) return Motion;
  if (IsIn(id, {{0xa01, 0xa03}, 0xa06, 0xa11, 0xa12, 0xa21, 0xa22, 0xa41, 0xa42, 0xa51, 0xa60})) return ToneCurve;
  if (IsIn(id, {{0xc00, 0xc02}})) return SensorTuning;
  if (IsIn(id, {{0xd00, 0xd05}})) return FrameHistory;
  if (IsIn(id, {{0x1400, 0x14ff}})) return AlgoControl;
  if (IsIn(id, {{0x2000, 0x20ff}})) return VideoFlow;
  if (IsIn(id, {{0x2100, 0x21ff}})) return StillFlow;
  return Unknown;
}

ePropertyOwner PropertyReadOwner(std::uint32_t id) {
  using enum ePropertyOwner;
  if (IsIn(id, {0x5, 0x6, 0xa, 0xb00, 0xb01})) return Nobody;
  if (IsIn(id, {{0x100, 0x106}, 0x108, 0x10d, 0x10e})) return Exposure;
  if (IsIn(id, {{0x200, 0x206}})) return ToneMapping;
  if (IsIn(id, {{0x300, 0x305}})) return LensShading;
  if (IsIn(id, {{0x401, 0x403}})) return WhiteBalance;
  if (IsIn(id, {0x500,
                {0x502, 0x504},
                {0x507, 0x509},
                0x50e,
                {0x510, 0x516},
                0x521,
                0x530,
                {0x535, 0x537},
                {0x539, 0x53d},
                0x540,
                0x551,
                0x552,
                {0x570, 0x574},
                0x599,
                {0x5a0, 0x5a4},
                0x5b0,
                0x5c0,
                {0x5d0, 0x5d8},
                0x731}))
    return Capture;
  if (IsIn(id, {0x524, 0x554, 0x555, 0x55c, {0x566, 0x569}, 0x5c4})) return Lens;
  if (IsIn(id, {0x5c1, 0x5c2})) return CaptureAndLens;
  if (IsIn(id, {0x522, 0x523, 0x730})) return LensDriver;
  if (IsIn(id, {{0x701, 0x703},
                0x70d,
                0x70e,
                0x711,
                0x712,
                0x714,
                0x718,
                0x719,
                {0x729, 0x72b},
                0x734,
                0x738,
                0x739,
                {0x740, 0x742},
                {0x748, 0x74a},
                0x760}))
    return Focus;
  if (IsIn(id, {0x717, {0x71e, 0x721}, 0x725, 0x780, {0x782, 0x792}})) return PhaseDetection;
  if (IsIn(id, {{0x900, 0x903}})) return Motion;
  if (IsIn(id, {0xa07, 0xa52})) return ToneCurve;
  if (IsIn(id, {{0xc00, 0xc02}})) return SensorTuning;
  if (IsIn(id, {0xd00, 0xd02, 0xd03})) return FrameHistory;
  return Unknown;
}
