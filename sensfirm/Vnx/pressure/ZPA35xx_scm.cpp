#include "sensfirm/Vnx/pressure/ZPA35xx_scm.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"

VnxService* Services::thirdPressure() {
  static ZPA35xx_scm service;
  static SensorController controller(&service);
  return &service;
}

VnxStatus ZPA35xx_scm::probe(RunLoop* runLoop, std::uint32_t* score) {
  samples_.start();
  return ZPA35xx::probe(runLoop, score);
}

VnxStatus ZPA35xx_scm::start(RunLoop* runLoop) {
  if (const VnxStatus status = ZPA35xx::start(runLoop)) return status;
  samples_.listen(runLoop, methodAction<&ZPA35xx_scm::readSamples>, this);
  samples_.stream({.address = kData, .length = sizeof(Sample)});
  return VNX_ST_OK;
}

void ZPA35xx_scm::readSamples() {
  Sample sample;
  std::uint64_t time;
  bool isEmpty = true;  // after a bus error
  for (; samples_.readSample(&sample, &time); isEmpty = false) takeSample(time, sample);
  if (isEmpty) return samples_.rearmStream();
  finishBatch();
}
