#pragma once

#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/filters/FESTAT/CFEStat.h"

// A command of the statistics filter carries its handler: a lambda that holds the arguments by value, and that the
// filter's task calls at once, or when the command is due.
namespace festat {

// The numbers appear in the filter's Info.
enum class eCmd : std::int32_t {
  Reset = 0,
  ModeSet,
  AEWindowSet,
  AEWindowGet,
  AEWindowEnable,
  AEPixelThresholdSet,
  AFWindowSet,
  AFWindowGet,
  AFWindowEnable,
  AFWindowsSet,
  AFPixelThresholdSet = 10,
  AWBWindowSet,
  AWBWindowGet,
  AWBWindowEnable,
  DPRConfig,
  ComponentEnable,
  ComponentRegionSet,
  ComponentRegionGet,
  AWBAEPixelFilterSel,
  TilePixelFilterSel,
  TileIntervalSet = 20,
  ConfigGet,
  LSCConfig,
  PixelFilterConfig,
  BLCConfig,
  IBLCConfig,
  AFIBLCConfig,
  CSCConfigSet,
  CSCConfigGet,
  CSC2ConfigSet,
  CSC2ConfigGet = 30,
  ColorHistConfigSet,
  ColorHistConfigGet,
  CSCGammaSet,
  Hist0ConfigSet,
  Hist0ConfigGet,
  Hist1ConfigSet,
  Hist1ConfigGet,
  StatPixelOutputConfig,
  InputSizeConfig,
  ColorHistCapture = 40,
  AF4FDWindowSet,
  CropScaleWindowSet,
  AF2DFilterCoefSet,
  AF2DFilterCoefGet,
  StatInDMAGo,
  ThumbnailConfigSet,
  ThumbnailDownsampleSet,
  LocalhistConfigSet,
  ModeGet,
  AFHorzFiltCoefSet = 50,
  AFHorzFiltEnableSet,
  AFHorzFiltSumModeSet,
  AFHorzFiltThdSet,
  AFWindow4BracketCaptureSet,
  FPNSConfigSet,
  FPNSSizeSet,
  RegisterBankOpModeSet,
  LocalHistMetaDataEnable,
  SlinMemSet,
  AFFloatingWindowSet = 60,
  OutputStatsConfig,
  DecimationConfig,
  AF4FDEnableSet,
  DecimationClipPreserveSet,
  AFBayerYSumModeSet,
  AFSumEnableSet,
  AFSum2EnableSet,
  AFCountValidPixEnableSet,
  AFCamYSumModeSet,
  AFCamYOutputFunctionSet = 70,
  AFBayerYOutputFunctionSet,
  AFWindow4BracketCaptureConfigured,
  PDPInfoSet,
  StatZoomUpdate,
  RawAvgModeEnable,
  AF4FDSourceSet,
  AF4FDSourceGet,
  PreScaleSet,
  TileSetup,
  AFTileSetup = 80,
};

// The apply flag of the operations whose callers have no choice.
inline constexpr bool kAlwaysApplied = true;

// An argument that is too large for the message. The task copies it when it accepts the command.
struct Table {
  const void* data = nullptr;
  std::uint32_t bytes = 0;
};

struct Command {
  enum class Timing : std::uint8_t { Parked, Apply };

  template <typename Handler>
  explicit Command(const Handler& handler, Timing when = Timing::Apply, Table argument = {})
      : timing(when), table(argument) {
    static_assert(std::is_trivially_copyable_v<Handler> && sizeof handler <= sizeof closure);
    std::memcpy(closure, static_cast<const void*>(&handler), sizeof handler);
    call = [](const Command& command, CFEStatTq6& filter) {
      const Handler& stored = *std::launder(reinterpret_cast<const Handler*>(command.closure));
      if constexpr (std::is_invocable_v<Handler, CFEStatTq6&>)
        stored(filter);
      else
        stored(filter, const_cast<void*>(command.table.data));
    };
  }
  Command() = default;

  void Run(CFEStatTq6& filter) const { call(*this, filter); }

  Timing timing = Timing::Apply;
  Table table;
  void (*call)(const Command& command, CFEStatTq6& filter) = nullptr;
  alignas(8) std::uint8_t closure[96] = {};
};

template <eCmd code>
using Message = ValueCmd<static_cast<std::int32_t>(code), Command>;

}  // namespace festat

template <festat::eCmd code, typename Handler>
int CFEStat::Write(bool now, festat::Table table, const Handler& handler) {
  using festat::Command;
  const Command command(handler, now ? Command::Timing::Apply : Command::Timing::Parked, table);
  CFilterCmd::Send(*this, festat::Message<code>{command}, kApplyAtTrigger);
  return 0;
}

template <festat::eCmd code, typename Handler>
int CFEStat::Write(bool now, const Handler& handler) {
  return Write<code>(now, {}, handler);
}

// The caller waits until the handler has run, so that it may write through the caller's pointers.
template <festat::eCmd code, typename Handler>
int CFEStat::Immediate(const Handler& handler) {
  CFilterCmd::Send(*this, festat::Message<code>{festat::Command(handler)});
  return 0;
}
