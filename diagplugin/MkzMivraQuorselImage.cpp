#include "diagplugin/MkzMivraQuorselImage.h"

#include <iterator>

using hostrt::Value;

MkzMivraQuorselImage::MkzMivraQuorselImage(const MivraImageReport& report)
    : frameID(report.frameNumber),
      dScanI(Value::array({std::begin(report.dScanI), std::end(report.dScanI)})),
      dScanQ(Value::array({std::begin(report.dScanQ), std::end(report.dScanQ)})),
      tmonDataInC(report.tmonDegC),
      timestampInMilliseconds(report.timestampMs) {}
