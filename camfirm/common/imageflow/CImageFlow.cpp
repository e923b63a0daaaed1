#include "camfirm/common/imageflow/CImageFlow.h"

#include "camfirm/bases/CICBase.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CLSC2.h"
#include "camfirm/filters/Algorithm/3A/CLTMTq11.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlow";
constexpr int kPriority = 48;

// UNBUILT: the capture filters. This one has no sensor and acknowledges every command.
class CIdleCapture : public CICBase {
 public:
  CIdleCapture(CObject* parent, std::uint64_t channel) : CICBase("IC", parent, kPriority, channel, 1, kCICPools) {
    Run();
  }
  int Run() final { return Spawn(2048, 0, nullptr, false); }
};

}  // namespace

CImageFlow::CImageFlow(const char* name, CObject* parent, std::uint64_t channels)
    : CObject(name, parent),
      filters_(static_cast<Filters*>(_ffwCalloc(channels, sizeof(Filters)))),
      ae_(new CAEVorte("AE", this, kPriority, AE_USECASE_REAR_FOUR)),
      af_(new CAFVorte("AF", this, kPriority, 0, channels)),
      awb_(new CAWBVorte("AWB", this, kPriority, AWB_USECASE_REAR_PAIR)) {
  FFW_ASSERT(filters_);
  for (std::uint64_t channel = 0; channel < channels; ++channel)
    filters_[channel] = {new CIdleCapture(this, channel), new CLSC2("LSC", this, kPriority),
                         new CLTMTq11("LTM", this, kPriority), new CToneCurve("ToneCurve", this, kPriority)};
}

CImageFlow::~CImageFlow() { _ffwFree(filters_); }

int CImageFlow::Setup() { return 0; }

int CImageFlow::SetupAE() { return 0; }

int CImageFlow::SetupAWB() { return 0; }

int CImageFlow::TearDown(std::uint32_t) { return 0; }

int CImageFlow::SetupHardware(std::uint64_t) { return 0; }

int CImageFlow::GetSensorInfo(std::uint64_t) { return 0; }

bool CImageFlow::SensorAvailableGet(std::uint64_t) { return false; }

int CImageFlow::Bind(std::uint64_t) { return 0; }

int CImageFlow::Unbind(std::uint64_t) { return 0; }

int CImageFlow::BindSink(std::uint64_t) { return 0; }

int CImageFlow::UnbindSink(std::uint64_t) { return 0; }

int CImageFlow::BindDynamicBufferPool(std::uint64_t, std::uint32_t, CBufferPoolDynamic*) { return 0; }

int CImageFlow::BindInput(std::uint64_t, eCImageFlowInput, CPipe*) { return 0; }

int CImageFlow::BindNotificationChannel(std::uint64_t, CPipe*) { return 0; }

std::uint32_t CImageFlow::FDBufferOutputSize() { return 0; }

int CImageFlow::FDEnable(std::uint64_t, std::uint32_t) { return 0; }

int CImageFlow::FDDisable(std::uint64_t, std::uint32_t) { return 0; }

int CImageFlow::FDStart(std::uint64_t, std::uint32_t) { return 0; }

int CImageFlow::FDStop(std::uint64_t, std::uint32_t) { return 0; }

std::uint32_t CImageFlow::GetDepthMetaDataBufferSize(std::uint64_t) { return 1480; }

void CImageFlow::LocalRawPoolSelect(std::uint64_t, eLocalRawPool) {}

int CImageFlow::ImageCaptureLocalRawOutEnable(std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                                              bool, bool) {
  return 0;
}

void CImageFlow::ThumbnailBufCountSet(std::uint64_t, std::uint32_t) {}

int CImageFlow::AllocateBufForSifr(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }

int CImageFlow::AllocateBufForSplitPD(std::uint64_t, std::uint32_t, std::uint32_t) { return -1; }

int CImageFlow::RequestClrBeTileBuffers(std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
  return 0;
}

void CImageFlow::MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) {
  *pool = nullptr;
  *pipe = nullptr;
}

bool CImageFlow::PDAFAvailableGet(std::uint64_t) { return false; }
