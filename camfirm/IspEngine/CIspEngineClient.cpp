#include "camfirm/IspEngine/CIspEngineClient.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/CIspEngineClient";

std::uint32_t IndexOf(eAispInterruptSource source) {
  FFW_ASSERT(Number(source) < kInterruptSources);
  return Number(source);
}

}  // namespace

int CIspEngineClient::InterruptRegister(eAispInterruptSource source, InterruptHandler handler, void* context) {
  return handlers_.Add(source, handler, context);
}

void CIspEngineClient::InterruptUnregister(int handle) { handlers_.Remove(handle); }

CIspEngineClient::JobEndHandles CIspEngineClient::JobEndsRegister(InterruptHandler handler, void* context) {
  JobEndHandles ends;
  for (std::size_t i = 0; i < std::size(kJobEnds); ++i) {
    ends.handles[i] = InterruptRegister(kJobEnds[i], handler, context);
    Unmask(kJobEnds[i]);
  }
  return ends;
}

void CIspEngineClient::JobEndsUnregister(const JobEndHandles& ends) {
  for (const int handle : ends.handles) InterruptUnregister(handle);
  for (const eAispInterruptSource source : kJobEnds) Mask(source);
}

void CIspEngineClient::Mask(eAispInterruptSource source) {
  if (unmaskCounts_[IndexOf(source)] != 0) --unmaskCounts_[IndexOf(source)];
}

void CIspEngineClient::Unmask(eAispInterruptSource source) { ++unmaskCounts_[IndexOf(source)]; }

bool CIspEngineClient::ISRCallbackWithSource(void* client, eAispInterruptSource source, std::uint32_t bits,
                                             std::uint32_t job, std::uint32_t tag) {
  const auto& self = *static_cast<CIspEngineClient*>(client);
  if (self.unmaskCounts_[IndexOf(source)] != 0) self.handlers_.Call(source, bits, source, job, tag);
  return true;
}
