#pragma once

#include <optional>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/AlgoControl/params/FrameState.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

// The ways in which a still takes a white-balance record that did not come with it.
namespace algoctl {

// A record for a pair holds the slave's setting beside the master's.
inline void WhiteBalanceReplace(sMetaData& meta, const sAWBMetaData& record) {
  if (record.tagFlag && !meta.statMS)
    CAWBVorte::SetStatsSlaveCameraAWBSetting(&meta, &record);
  else
    meta.awb = record;
}

inline void SlaveWhiteBalanceTake(sMetaData& meta, const std::optional<sAWBMetaData>& master) {
  if (master) CAWBVorte::SetStatsSlaveCameraAWBSetting(&meta, &*master);
}

// Takes only the gains and the matrix.
inline void WhiteBalanceMerge(sMetaData& meta, const sAWBMetaData& record) {
  sAWBSettings& settings = meta.awb;
  const sAWBSettings own = settings;
  settings = record.reflow;
  settings.gainScale = own.gainScale;
  meta.awb.reflowFrameNumber = record.frameNumber;
}

}  // namespace algoctl
