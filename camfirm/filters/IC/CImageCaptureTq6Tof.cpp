// Time of flight.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

void CImageCaptureTq6::TofFrameSeqInit() {}

std::uint32_t CImageCaptureTq6::TofFrameSeqConfigureHW() { return 0; }

std::uint32_t CImageCaptureTq6::TofFrameSeqOnFrameDone() { return 0; }

void CImageCaptureTq6::TofStartInternalFSyncTimer() {}

void CImageCaptureTq6::TofOnFakeFSyncTimer() {}

void CImageCaptureTq6::applyNextFrameConfig() {}

int CImageCaptureTq6::TofPreloadFrame(const sCIspTofBankCommandParams*, const sCIspTofFrameConfig*, bool) {
  return kFailed;
}

int CImageCaptureTq6::TofFrameSeqAddFrame(const sCIspTofBankCommandParams*, const sCIspTofFrameConfig*, std::uint32_t,
                                          bool) {
  return kFailed;
}

int CImageCaptureTq6::TofFrameSeqAddOffsetFrame(const sCIspTofBankCommandParams*, const sCIspTofBankXyShiftParams*,
                                                const std::uint8_t*, const sCIspTofGlobalConfig*, std::uint32_t,
                                                std::uint32_t) {
  return kFailed;
}

int CImageCaptureTq6::TofFrameSeqCreateSequence(const sCIspTofFrameSequences*) { return kFailed; }

void CImageCaptureTq6::TofStartComplianceMode(std::uint32_t, bool) {}

int CImageCaptureTq6::TofConfigureBuiltinSequence(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                                                  std::uint32_t) {
  return kFailed;
}

int CImageCaptureTq6::TofCurrAgileFreqArraySet(std::uint32_t, const std::uint32_t*, std::uint32_t) { return kFailed; }

void CImageCaptureTq6::TofEnableInternalFSync(bool) {}

void CImageCaptureTq6::TofSetInternalFSyncFPS(std::uint32_t) {}

std::uint32_t CImageCaptureTq6::TofGetInternalFSyncFPS() const { return 0; }

void CImageCaptureTq6::TofUseFrameConfigLaserIntensity(bool) {}
