#pragma once

#include "camfirm/drivers/PDE/PceDepth.h"

// A front module with a little barrel distortion, a baseline of 30 mm and the reference plane at 400 mm.
inline sCIspCmdChTolvinCalibration moduleCalibration() {
  sCIspCmdChTolvinCalibration c = {};
  const auto lens = [](sTolvinIntrinsics& i, double pixel, double focal, double x, double y) {
    i = {pixel, focal, pixel * x, pixel * y, {}, {}};
    for (int k = 0; k < 256; ++k) {
      const double r = i.undistortedRadii[k] = k * 0.01;
      i.distortedRadii[k] = r * (1 - 0.002 * r * r);
    }
  };
  lens(c.ir, 0.0028, 2.8, 550, 660);
  lens(c.proj, 0.0028, 2.8, 554, 652);
  lens(c.rgb, 0.002, 2.9, 970, 545);
  c.version = 7;
  c.irWidth = 1104;
  c.irHeight = 1312;
  c.rgbWidth = 1932;
  c.rgbHeight = 1096;
  c.refPadLeft = c.refPadRight = 56;
  c.refPlaneDist = 400;
  c.refPlaneNormal[2] = 1;
  for (int i : {0, 4, 8}) c.rgbRotation[i] = c.refToCamRotation[i] = 1;
  c.rgbPosition[0] = 12;
  c.refToCamTranslation[0] = 30;
  return c;
}
