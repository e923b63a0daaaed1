#pragma once

#include <cstdint>

#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/LPDP/CLPDP.h"
#include "camfirm/drivers/LPDP/LPDPRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CSideBandInDrv;
class CSideBandOutDrv;
struct sConnectivity;

struct sLPDPLaneConfig {
  std::uint32_t offset;
  std::uint32_t value;
};

// The receiver of generation 11: four links, each made of some of eight PHY lanes and feeding one of four back ends,
// which turn its main stream into pixels. The PHY has power while any link has.
class CLPDPTq11 : public CLPDP {
 public:
  // PHY lanes in the order of a link's logical lanes; -1 is none.
  using Lanes = std::int32_t[LPDPRegisters::kLanes];
  using Coefficients = std::uint32_t[LPDPRegisters::kLanes];  // one for each PHY lane

  CLPDPTq11(const char* name, CObject* parent, std::uint64_t registers, int index);

  int Reset() override;
  int Init() { return 0; }

  int LinkTraining(std::uint64_t channel, std::uint16_t configuration, int assignment) override;
  int PowerOnOff(bool on, std::uint64_t channel, std::uint16_t configuration) override;
  void ResolSet(std::uint32_t width, std::uint32_t height) override;
  void LinkRateSet(std::uint64_t rate) override { rateOverride_ = rate; }
  std::uint32_t ErrorCheck(std::uint64_t channel, std::uint16_t configuration, int assignment) override;
  void InterruptEnable(std::uint32_t bits);   // 0: all
  void InterruptDisable(std::uint32_t bits);  // 0: all

  // Replaces the board's equalisation until the next Reset. Mode 0 is fixed, 1 common, 2 adaptive.
  void PHYAdaptiveEqualization(std::uint16_t mode, std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d,
                               std::uint32_t e, std::uint16_t dfeMode);
  // What the equalisers had adapted to when their links were last powered off after that call.
  void GetAdaptiveEqualizationCoefficients(Coefficients c0, Coefficients c1, Coefficients c2, Coefficients c3,
                                           Coefficients c4, Coefficients c5) const;
  void CoefficientReadingEnable(bool on) { readsCoefficients_ = on; }
  void PHYExternalFilterEnable(bool) {}
  void PHYCheckEqualizationBypass(std::uint64_t channel) override;

  void SidebandDataConfigure(std::uint64_t channel, int configuration, eImageSensorSideBandDataType type,
                             std::uint16_t id, bool enable) override;
  void SidebandDataConfigure(std::uint64_t channel, bool enable, eImageSensorSideBandDataType type,
                             const sStreamIDSel* streams, int count) override;
  eSBDataDestination SidebandDMAConfig(std::uint64_t channel, int configuration, eImageSensorSideBandDataType type,
                                       std::uint64_t bytes, const void* address, std::uint32_t queue,
                                       std::uint32_t bandwidthA, std::uint32_t bandwidthB) override;
  void SidebandDMAEnable(std::uint64_t channel, eImageSensorSideBandDataType type, bool on) override;
  void SidebandDataGo(std::uint64_t channel, int configuration) override;

  // The steps of a training.
  void sendWR(std::uint32_t count, const sLPDPLaneConfig* writes);
  void BackEndLinkSelect(std::uint32_t backEnd, std::uint32_t link);
  void PhyLinkSelect(std::uint32_t group, std::uint32_t link);
  void LinkLaneEnable(const Lanes& lanes, std::uint32_t link);
  void PHYLaneConfig(const Lanes& lanes, std::int32_t group, std::uint32_t link, std::uint64_t rate);
  void LinkReset(std::uint32_t link);
  void LinkBackEndSelect(std::uint32_t link, std::uint32_t backEnd);
  void LinkDefaultsSet(std::uint32_t link);
  void BEProgramming(std::uint32_t backEnd);
  void MainLinkProgramming(std::uint32_t backEnd);
  void AlpmConfig(std::uint32_t link, std::uint32_t value);

  void DPRX_PHY_ErrorCounterEnable(std::uint32_t lane);
  void DPRX_PHY_ErrorCounterReset(std::uint32_t lane);
  std::uint32_t DPRX_PHY_ErrorCounterRead(std::uint32_t lane);
  void DPRX_PHY_PMU_REG1() {}
  void DPRX_PHY_Tunables(const Lanes& lanes);
  void ReadAdaptationEqualizationCoefficients(const Lanes& lanes);

 private:
  static constexpr std::int32_t kNoGroup = -2;
  static constexpr std::uint32_t kCoefficientKinds = 6;

  enum eEqualizationMode : std::uint32_t { kFixed = 0, kCommon = 1, kAdaptive = 2, kFixedBypass = 3 };
  struct Equalization {
    std::uint32_t mode = kCommon;
    std::uint32_t a = 10, b = 12, c = 0, d = 0, e = 0;
    std::uint32_t dfeMode = 7;
  };
  struct SideBandRoute {
    CSideBandInDrv* input = nullptr;
    CSideBandOutDrv* output = nullptr;
    eSBDataDestination destination = eSBDataDestination::None;
  };

  static const sConnectivity* Wiring(std::uint64_t channel);
  // Calls visit(lane) for each entry that names a lane.
  template <typename Visitor>
  static void ForEachLane(const Lanes& lanes, Visitor visit) {
    for (const std::int32_t lane : lanes)
      if (static_cast<std::uint32_t>(lane) < LPDPRegisters::kLanes) visit(static_cast<std::uint32_t>(lane));
  }

  RegisterBlock Receiver() const { return {RegisterBaseGet()}; }
  RegisterBlock LinkBlock(std::uint32_t link) const { return {RegisterBaseGet() + LPDPRegisters::Link(link)}; }
  RegisterBlock BackEndBlock(std::uint32_t backEnd) const {
    return {RegisterBaseGet() + LPDPRegisters::BackEnd(backEnd)};
  }
  RegisterBlock LaneBlock(std::uint32_t lane) const { return {RegisterBaseGet() + LPDPRegisters::Lane(lane)}; }

  bool AwaitBits(std::uint32_t offset, std::uint32_t bits) const;
  int PowerOn(const sConnectivity& wiring);
  bool PhyPowerUp();
  void LaneBringUp(std::uint32_t lane, bool hasGroup);
  void PowerOff(std::uint64_t channel, const sConnectivity& wiring);
  void LaneCountWrite(const sConnectivity& wiring);
  void LinkRestart(std::uint32_t link, std::uint32_t resets, std::uint32_t statusClear);
  SideBandRoute RouteOf(std::uint64_t channel, eImageSensorSideBandDataType type) const;

  void TunablesWrite(std::uint32_t lane, bool fixedGain);
  void CommonEqualization(std::uint32_t lane);
  void lpdprx_lane_eq_common_settings(std::uint32_t lane);

  CPooledLock lock_;  // the rear and the front cameras have a task each, and share the PHY's power and multiplexers
  Equalization equalization_;
  bool readsCoefficients_ = false;
  bool usesBoardEqualization_ = true;
  bool opensCoefficientAccess_ = true;
  std::uint32_t width_ = 1920;
  std::uint32_t height_ = 1080;
  std::uint64_t rateOverride_ = 0;
  std::uint32_t poweredChannels_ = 0;  // a bit each
  Coefficients coefficients_[kCoefficientKinds] = {};
  // Children in the object tree.
  CSideBandInDrv* sideBandIn_[kSideBandUnits];
  CSideBandOutDrv* sideBandOut_[kSideBandUnits];
};
