#pragma once

#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"

template <typename Handler>
int CAlgoControl::StatExecute(eAlgoControlCmd code, std::uint64_t channel, std::uint8_t instance, Handler handler) {
  using algoctl::StatUnit;
  return Execute(code, channel, [&](Channel& ch) {
    if constexpr (std::is_invocable_v<Handler, algoctl::StatInstance&>) {
      if (instance < algoctl::kStatInstances) handler(ch.stat[instance]);
    } else if constexpr (std::is_invocable_v<Handler, CISPFEStatsDrv&>) {
      if (StatUnit::Exists(ch, instance)) handler(*ch.drv.feStatsDrv[instance]);
    } else {
      if (StatUnit::Exists(ch, instance)) handler(StatUnit(ch, instance));
    }
  });
}
