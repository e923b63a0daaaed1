#pragma once

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/filters/Flow/FlowRecords.h"

// The commands of a flow. Records that are too large for a command go by pointer: the sender waits until it is done.
namespace FlowCmd {

struct Setup {
  static constexpr std::int32_t kCode = 0;
  const sFlowBaseSetupInfo* info{};
  int result = kFailed;  // reply
};
using Start = ValueCmd<1, const sFlowBaseStartInfo*>;
using Stop = PlainCmd<2>;
using Exit = PlainCmd<3>;
struct AlgDataUpdate {
  static constexpr std::int32_t kCode = 4;
  const sFlowBaseAlgDataInfo* info{};
  std::uint32_t frame{};  // the update is ignored unless this is 0; then the reply
};
struct ContextSet {
  static constexpr std::int32_t kCode = 5;
  std::uint16_t context{};
  std::uint32_t pass{};
  std::uint32_t frame{};  // reply
};
using InputConfig = ValueCmd<6, sFlowBaseInputConfig>;
struct JobDone {
  static constexpr std::int32_t kCode = 7;
  std::uint32_t tag{};
  bool aborted{};
};
struct DmaEnable {
  static constexpr std::int32_t kCode = 8;
  std::uint32_t group{};
  std::uint32_t bit{};
  bool enable{};
};
struct StatsBuffer {
  static constexpr std::int32_t kCode = 9;
  std::uint32_t instance{};
  sFlowBaseStatsBufferInfo info;
};
struct OutStreamSelect {
  static constexpr std::int32_t kCode = 10;
  eFlowBaseOutStrmSelect select{};
  std::uint32_t pass{};
  bool enable{};
  bool toSink{};
};
struct OutStreams {
  static constexpr std::int32_t kCode = 11;
  eFlowBaseOutStrmSelect select{};
  const sFlowBaseOutStrmConfig* configs{};
  std::uint32_t count{};
};
using SyncOutputEnable = ValueCmd<12, bool>;
using PropertyWrite = PropertyCmd<13>;
struct CTFStart {
  static constexpr std::int32_t kCode = 14;
  eDMAPixelFormat format{};
  eFEPixelPackType pack{};
  sFlowSize size;
  bool first{};
  bool second{};
};
using CTFStop = ValueCmd<15, bool>;
using OptionalPipeDst = ValueCmd<16, std::uint32_t>;
using BEIFEnable = ValueCmd<17, bool>;
struct MultiPassMultiStep {
  static constexpr std::int32_t kCode = 18;
  eMultiPassMode passMode{};
  std::uint32_t passes{};
  eMultiStepMode stepMode{};
  std::uint32_t steps{};
};
using MsMbnrConfig = ValueCmd<19, sMsMbnrM$ConfigInfo>;
using PyramidConfig = ValueCmd<20, sFlowBasePyramidConfig>;
using VIOScale = ValueCmd<21, std::uint16_t>;
struct TileGDC {
  static constexpr std::int32_t kCode = 22;
  bool enable{};
  bool twoPass{};
};
using Reserved = PlainCmd<23>;
using StripConfig = ValueCmd<24, sFlowBaseStripConfigInfo>;

// Those of generation 11.
using FDProcBuffer = ValueCmd<25, sFlowBaseFDProcBufferInfo>;
using VisProcDmaDst = ValueCmd<26, sFlowBaseVisProcDmaDstConfigInfo>;
using HueMapDmaDst = ValueCmd<27, sFlowBaseHueMapDmaDstConfigInfo>;

}  // namespace FlowCmd
