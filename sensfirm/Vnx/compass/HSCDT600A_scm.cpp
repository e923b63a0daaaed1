/*
 * Lets a SampleStream collect the chip's samples: start() names readStream() as the action and
 * begins the stream, and readStream() empties it and then arms it again.
 */
#include "sensfirm/Vnx/compass/HSCDT600A_scm.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"

VnxService* Services::secondCompass() {
  // Both are built at the first call, the service first because the controller takes its address.
  static HSCDT600A_scm service;
  static SensorController controller(&service);
  return &service;
}

VnxStatus HSCDT600A_scm::probe(RunLoop* runLoop, std::uint32_t* score) {
  // Comes first, as the base class reads the identity through samples_.
  samples_.start();
  return HSCDT600A::probe(runLoop, score);
}

VnxStatus HSCDT600A_scm::start(RunLoop* runLoop) {
  if (const VnxStatus status = HSCDT600A::start(runLoop)) return status;
  samples_.listen(runLoop, methodAction<&HSCDT600A_scm::readStream>, this);
  stream();
  return VNX_ST_OK;
}

void HSCDT600A_scm::stream() { samples_.stream({.address = kData, .length = sizeof(Sample), .threshold = kBatch}); }

void HSCDT600A_scm::restartStreaming() {
  samples_.disableStream();
  samples_.start();
  stream();
}

void HSCDT600A_scm::updateRate() {
  broadcastInterval(kBatch * sampleInterval());
  applyBatchPeriod(kBatch * sampleInterval());
}

void HSCDT600A_scm::readStream() {
  Sample sample;
  std::uint64_t time;
  while (samples_.readSample(&sample, &time)) takeSample(time, sample);
  samples_.rearmStream();
}
