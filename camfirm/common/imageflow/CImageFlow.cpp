#include "camfirm/common/imageflow/CImageFlow.h"

#include "camfirm/bases/CICBase.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlow";

}  // namespace

CImageFlow::CImageFlow(const char* name, CObject* parent, std::uint64_t channels)
    : CObject(name, parent),
      filters_(static_cast<Filters*>(_ffwCalloc(channels, sizeof(Filters)))),
      ae_(new CAEVorte("AE", this)),
      af_(new CAFVorte("AF", this)),
      awb_(new CAWBVorte("AWB", this)) {
  FFW_ASSERT(filters_);
  for (std::uint64_t channel = 0; channel < channels; ++channel)
    filters_[channel] = {new CICBase("IC", this), new CLSC("LSC", this), new CLTM("LTM", this),
                         new CToneCurve("ToneCurve", this)};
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
