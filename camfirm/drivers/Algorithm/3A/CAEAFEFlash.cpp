#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

void CAEAFE::ReportFlash(const sMetaData& meta, sAEMetaData& out) const {
  out.mainFlashTarget = flash.mainFlashTarget;
  out.flashRatioEnabled = flash.ratioEnable != 0;
  out.flashLTMRatio = meta.flashActive == 1 ? flash.flashLTMRatio : 1;
  std::copy_n(flash.flashFractionMap, metering.grid.numTiles(), out.flashFractionMap);
  // UNBUILT: `flashLux`, `flashWords` and `flashValue`.
}

void CAEAFE::ReportFlashToHost(sCIspMetaDataSharedAE& host) const {
  std::copy_n(flash.flashFractionMap, metering.grid.numTiles(), host.flashFractionMap);
  metering.grid.Pack(flash.flashOffTiles, host.flashOffTiles);
  metering.grid.Pack(flash.preflashTiles, host.preflashTiles);
  // UNBUILT: `flashState`, `flashResults`, `slowSyncResults` and `flashValue`.
}
