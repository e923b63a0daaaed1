/*
 * Creates the two pressure services and feeds them samples from a stream. BMP284_scm wraps the
 * base driver's probe and start with the setup of samples_ and triggers_, and readSamples passes
 * what arrives to takeSample.
 */
#include "sensfirm/Vnx/pressure/BMP284_scm.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"

// The function's statics are built on the first call, and later calls return the same service.
VnxService* Services::firstPressure() {
  static BMP284_scm service(false, BMP284::kTimed, &_mvk_scm_i2cm0, SensorWiring::kBarometer);
  static SensorController controller(&service);
  return &service;
}

VnxService* Services::secondPressure() {
  static BMP284_scm service(true, BMP284::kTriggered, &_mvk_scm_i2cm1, SensorWiring::kSecondBarometer);
  static SensorController controller(&service);
  return &service;
}

VnxStatus BMP284_scm::probe(RunLoop* runLoop, std::uint32_t* score) {
  samples_.start();
  return BMP284::probe(runLoop, score);
}

VnxStatus BMP284_scm::start(RunLoop* runLoop) {
  // Coefficients have to be loaded and the listener attached before streaming starts, or early
  // samples couldn't be converted or noticed.
  if (const VnxStatus status = BMP284::start(runLoop)) return status;
  samples_.listen(runLoop, methodAction<&BMP284_scm::readSamples>, this);
  triggers_.attach(runLoop);
  samples_.stream({.address = kData, .length = sizeof(Sample)});
  return VNX_ST_OK;
}

void BMP284_scm::readSamples() {
  Sample sample;
  std::uint64_t time;
  bool isEmpty = true;
  for (; samples_.readSample(&sample, &time); isEmpty = false) takeSample(time, sample);
  // A wakeup without a sample counts as a lost measurement, so that a pending trigger doesn't
  // block the next.
  if (isEmpty) loseSample();
  samples_.rearmStream();
}
