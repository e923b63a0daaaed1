#pragma once

#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"

// The calibration section of the focus actuator and its position sensor. All layouts consist of the same blocks, which
// have moved from revision to revision. Each function fills its fields of the record and leaves the others.
namespace Nvm::Aps {

struct Head {
  U8 revision, unused0, calibrationOption, sensorType, unused1[6];
  BeU16 currentBias;
  U16 afeOffsetTele26, afeOffset, afeGain;
  S16 infinityChartDistance;
  F32 pfl;
  F16 infinityTemp;
  U16 pflDac;
  F16 pflTemp, pflTempCoefficient;
};
static_assert(sizeof(Head) == 32);

struct Macro {
  S16 chartDistance;
  U8 unused[4];
  F16 temp;
};

struct Model {
  F16 frequency, q;
  U8 unused[8];
  F24 delta[3], linear[2];
};

struct Thermal {
  F16 referenceZ;
  U8 unused[4];
  F24 beta, alpha, a[2], rho;
  F16 initialTemp;
};

// How the stabiliser's coils act on the position sensor, at the neutral position and at the macro end.
struct InteractionSet {
  F24 neutral[6], macro[6];
};

struct EndStops {
  U16 deltaReading;
  U8 unused0[4];
  U16 westReading, eastReading, auxReading;
  U8 unused1[4];
  F16 deltaTemp, westTemp, eastTemp, auxTemp;
  S16 bottomDac, linearBottomDac, linearTopDac, topDac;
  F16 bottomZ, linearBottomZ, linearTopZ, topZ;
  F24 couplingP, couplingN;
  U16 couplingCodeP, couplingCodeN;
  U8 unused2[6];
  F24 interactionB0, interactionB1;
  F24 crossCoupling[2];         // Only the monolithic parsers take it.
  InteractionSet own, partner;  // Some revisions end before the set for the other camera of the pair.
};
static_assert(offsetof(EndStops, own) == 68);

struct Drive {
  struct Polynomial {
    F24 coefficients[4], sensitivity;
  };
  struct Damping {
    F32 tau1, tau2, rho1, rho2;
    F16 temp;
  };

  Polynomial currentOfPosition, positionOfCurrent;  // mA per µm, and µm per mA
  S16 topLinearDac, bottomLinearDac, topLinearAdc, bottomLinearAdc;
  F16 topLinearZ, bottomLinearZ;
  F16 saddleQ, saddlePhase;
  Damping cold, hot;
  F16 hotFrequency, hotQ, hotSaddleQ;
  U16 secondEndStopReading;
};
static_assert(offsetof(Drive, secondEndStopReading) == 88);

// The offsets of the blocks behind the head.
struct Layout {
  std::uint16_t macro, model, thermal, endStops, drive;
  bool hasPartnerSet;
};
inline constexpr Layout kFirstLayout = {
    .macro = 34, .model = 50, .thermal = 103, .endStops = 128, .drive = 268, .hasPartnerSet = true};

inline constexpr std::int32_t kNoController = sApsCalData::kNoController;
void ControllersSet(sApsCalData* aps, std::int32_t closedLoop, std::int32_t innerLoop, std::int32_t openLoop);

void BuildInfoCopy(const BuildInfo& module, sApsCalData* aps);
void RegistersDecode(Bytes section, sApsCalData* aps);
void DefaultsSet(sApsCalData* aps);
void MeasurementsDecode(Bytes section, const Layout& layout, sApsCalData* aps);  // what every revision has
void LinearRegionDecode(Bytes section, const Layout& layout, sApsCalData* aps);
void DampingDecode(Bytes section, const Layout& layout, sApsCalData* aps);

// A build is a stage in the upper four bits and a variant in the lower ones.
constexpr bool IsMainVariant(std::uint32_t build) { return (build & 0x0E) == 0; }

// The same for the first layout, which depends on the camera project in the record.
inline constexpr std::size_t kCoilResistance = 126;  // the offset of an F16
void FirstRegistersDecode(Bytes section, sApsCalData* aps);
void FirstMeasurementsDecode(Bytes section, Bytes image, bool earlyBuild, sApsCalData* aps,
                             std::initializer_list<std::uint32_t> exchangedProjects = {kWide23, kTele24});
// The closed-loop controller of the projects that have only one, or kNoController.
std::int32_t ControllerOf(std::uint32_t project);
inline constexpr float kWideChartDistance = 100, kTeleChartDistance = 400;  // mm, of the focus calibration

// The section has the camera's own set first, while the record has the wide camera's first.
enum Side { kWide, kTele };
void InteractionStore(const InteractionSet& set, Side side, sApsCalData* aps);
void InteractionDecode(Bytes section, const Layout& layout, Side side, sApsCalData* aps);

// Takes the saddle of the resonance, and sets the scale that brings its quality factor to a project's nominal one.
struct NominalQ {
  float value;
  double highest;  // Measurements from here on, and of 0.75 or less, are not trusted.
};
inline constexpr NominalQ kWideQ = {0.85f, 0.95}, kTeleQ = {0.91f, 1.05};
void SaddleDecode(Bytes section, const Layout& layout, const NominalQ* nominal, sApsCalData* aps);

}  // namespace Nvm::Aps
