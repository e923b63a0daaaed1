/*
 * Feeds the compass driver from a SampleStream, which reads blocks of watermark_ records from the
 * FIFO. start sets up the listener before it starts the stream; readStream then takes the blocks,
 * works out a time for each record and passes them to takeRecord.
 */
#include "sensfirm/Vnx/compass/HSCDTD602A_scm.h"

#include <algorithm>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"

VnxService* Services::firstCompass() {
  static HSCDTD602A_scm service;
  static SensorController controller(&service);
  return &service;
}

// readStream's buffer holds four records, so the base's 48 would not fit.
HSCDTD602A_scm::HSCDTD602A_scm() { watermarkLimit_ = 1; }

VnxStatus HSCDTD602A_scm::probe(RunLoop* runLoop, std::uint32_t* score) {
  // Register access goes through samples_, so it has to run before the base class probes the chip.
  samples_.start();
  return HSCDTD602A::probe(runLoop, score);
}

VnxStatus HSCDTD602A_scm::start(RunLoop* runLoop) {
  if (const VnxStatus status = HSCDTD602A::start(runLoop)) return status;
  samples_.listen(runLoop, methodAction<&HSCDTD602A_scm::readStream>, this);
  stream();
  return VNX_ST_OK;
}

void HSCDTD602A_scm::stream() {
  constexpr std::uint32_t kRecords = 8;
  // With a watermark of 4 this asks for 2 blocks of 64 bytes, with 1 for 8 blocks of 16;
  // watermark_ must not be 0.
  samples_.stream({.address = kFifoData,
                   .length = static_cast<std::uint16_t>(watermark_ * sizeof(Record)),
                   .depth = std::max(kRecords / watermark_, 1u)});
}

void HSCDTD602A_scm::restartStreaming() {
  samples_.disableStream();
  samples_.start();
  stream();
}

void HSCDTD602A_scm::readStream() {
  Record records[kFirstWatermark];
  std::uint64_t time;  // of the last one
  // With four records and an interval of 5000, the first gets time - 15000 and the last gets time
  // itself.
  while (samples_.readSample(records, &time))
    for (std::uint32_t i = 0; i < watermark_; ++i)
      takeRecord(time - std::uint64_t{watermark_ - 1 - i} * sampleInterval(), records[i]);
  samples_.rearmStream();
}
