/*
 * Creates the shared services as children of one object, deletes them with it, and answers which
 * way a channel's camera faces. The constructor sets the sizes of the histories and tables. While
 * it runs, a service can count only on those created above it.
 */
#include "camfirm/service/CServices.h"

#include "camfirm/common/misc/Boards.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CClassifierService.h"
#include "camfirm/service/CHostMetaDataService.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CNoiseModel.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"
#include "camfirm/service/CTuningParamService.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"

namespace {

constexpr std::uint32_t kSampleHistory = 1024;  // of motion and lens samples
constexpr std::uint32_t kSampleGuard = 20;
constexpr std::uint32_t kRegionHistory = 35;
constexpr std::uint32_t kRegionGuard = 5;
constexpr std::uint32_t kDecimationGroups = 7;
constexpr std::uint32_t kDecimationSlots = 26;
constexpr std::uint16_t kWindowHistory = 32;

}  // namespace

CServices::CServices(const char* name, CObject* parent) : CObject(name, parent) {
  // Every name is built in this one buffer, which ends with the constructor, so a child must not
  // keep a pointer to it.
  char child[kNameBytes];
  motion_ = new CMotionService(NameAppend(child, "motion"), this, kSampleHistory, kSampleGuard);
  lens_ = new CLensService(NameAppend(child, "lens"), this, kSampleHistory, kSampleGuard);
  noiseModel_ = new CNoiseModel(NameAppend(child, "NoiseModel"), this, kServiceChannels);
  tuning_ = new CTuningParamService(NameAppend(child, "tuning"), this);
  decimation_ =
      new CPipelineDecimationService(NameAppend(child, "Decimation"), this, kDecimationGroups, kDecimationSlots);
  hostMetaData_ = new CHostMetaDataService(NameAppend(child, "HostMetaData"), this);
  classifier_ = new CClassifierService(NameAppend(child, "Classifier"), this);
  roi_ = new CROIService(NameAppend(child, "ROI"), this, kRegionHistory, kRegionGuard);
  procWindow_ = new CProcWindowService(NameAppend(child, "ProcWin"), this, kServiceChannels, kWindowHistory);
  power_ = new CPowerControlServiceTq11(NameAppend(child, "ProcPower"), this);
}

// This is the reverse of creation except for roi_ and procWindow_, which go last. Their
// destructors therefore run when motion, lens and tuning are already gone.
CServices::~CServices() {
  delete power_;
  delete classifier_;
  delete hostMetaData_;
  delete decimation_;
  delete tuning_;
  delete noiseModel_;
  delete lens_;
  delete motion_;
  delete roi_;
  delete procWindow_;
}

std::uint32_t CServices::GetCameraOrientationByChannelId(std::uint64_t channel) {
  // The range check comes first and keeps the shift in range; a channel beyond it counts as facing
  // the user. With rearFacing at binary 0101, channel 2 gives 0 and channel 1 gives 1.
  return channel >= sBoard::kMaxChannels || !(ThisBoard().rearFacing >> channel & 1);
}
