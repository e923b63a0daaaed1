/*
 * Routes settings from a caller to the one or two instances that serve a channel. A write or read
 * first turns the caller's channel into a table entry and the number that the instance uses;
 * component calls also translate the component number. Writes go to both instances, property reads
 * only to the primary. InitHandle has to fill an entry before calls on its channel can reach
 * anything.
 */
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

#include <span>

#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/PipeComponent.h"

using namespace algoctl;

namespace {

// The cast makes a negative index huge, so one comparison catches both ends. With 20 components,
// 19 gives the last one, while 20 and -1 both give entry 0.
int AtOrFirst(std::span<const PipeComponent> components, int index) {
  return components[static_cast<std::size_t>(index) < components.size() ? index : 0];
}

}  // namespace

// The zeroed table starts as a set of empty handles. If the allocation fails the count is 0, so
// InitHandle and HandleGet treat each index as out of range. handles_ must stay declared before
// handleCount_, whose initialiser reads it.
CAlgoControlProcBase::CAlgoControlProcBase(const char* name, CObject* parent, std::uint64_t handleCount,
                                           eAlgoControlMapping mapping)
    : CObject(name, parent),
      handles_(static_cast<Handle*>(_ffwCalloc(handleCount, sizeof(Handle)))),
      handleCount_(handles_ ? handleCount : 0),
      mapping_(mapping) {}

CAlgoControlProcBase::~CAlgoControlProcBase() { _ffwFree(handles_); }

void CAlgoControlProcBase::MapChannel(std::uint64_t channel, std::uint64_t* index,
                                      std::uint64_t* instanceChannel) const {
  // For channel 2, the mapping per channel gives entry 2 and instance channel 0; the shared one
  // gives entry 0 and instance channel 2.
  const bool perChannel = mapping_ == ALGOCONTROL_MAPPING_PER_CHANNEL;
  *index = perChannel ? channel : 0;
  *instanceChannel = perChannel ? 0 : channel;
}

void CAlgoControlProcBase::InitHandle(std::uint64_t index, CAlgoControl* primary, CAlgoControl* secondary) {
  if (index < handleCount_) handles_[index] = {primary, secondary};
}

CAlgoControlProcBase::Handle CAlgoControlProcBase::HandleGet(std::uint64_t& channel) const {
  std::uint64_t index;
  // The first argument goes by value, so writing the result over the caller's channel cannot
  // disturb the mapping.
  MapChannel(channel, &index, &channel);
  // An index out of range gives two null pointers, which Both skips and PropertyRead turns into a
  // failure.
  return index < handleCount_ ? handles_[index] : Handle{};
}

int CAlgoControlProcBase::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return Both(&CAlgoControl::PropertyWrite, channel, id, value);
}

int CAlgoControlProcBase::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  // HandleGet also rewrites the local channel, so it must run before the call below uses it.
  CAlgoControl* primary = HandleGet(channel).primary;
  return primary ? primary->PropertyRead(channel, id, value) : kFailed;
}

int CAlgoControlProcBase::ComponentEnable(std::uint64_t channel, int component, bool enable, bool now) {
  return Both(&CAlgoControl::ComponentEnable, channel, MapComponent(component), enable, now);
}

int CAlgoControlProcBase::ComponentRegionSet(std::uint64_t channel, int component, const sBTRect* region, bool now) {
  return Both(&CAlgoControl::ComponentRegionSet, channel, MapComponent(component), region, now);
}

int CAlgoControlBayerProc::MapComponent(int component) const {
  // The position in the table is the caller's number, so entries cannot be reordered or dropped.
  // Several numbers share a block: 0, 2, 7 and 10 reach black level, and 4 and 12 the raw noise
  // filter, so a change through one of them also affects the others.
  static constexpr PipeComponent kComponents[] = {kPipeBlackLevel,
                                                  kPipeLinearisation,
                                                  kPipeBlackLevel,
                                                  kPipeDefects,
                                                  kPipeRawNoiseFilter,
                                                  kPipeLensShading,
                                                  kPipeWhiteBalance,
                                                  kPipeBlackLevel,
                                                  kPipeHighlightRecovery,
                                                  kPipeFixedPatternNoise,
                                                  kPipeBlackLevel,
                                                  kPipeFocusPixels,
                                                  kPipeRawNoiseFilter,
                                                  kPipeRVF,
                                                  kPipeHRD,
                                                  kPipeDemosaic,
                                                  kPipeRawCSC,
                                                  kPipeRawGamma,
                                                  kPipeRawCSC2,
                                                  kPipeRawScaler};
  // A number outside 0 to 19 falls back to kPipeBlackLevel, not to none as in the base class.
  return AtOrFirst(kComponents, component);
}

int CAlgoControlNoiClrProc::MapComponent(int component) const {
  // The 24 entries are all different. A new one goes at the end, to keep the numbers that callers
  // use; numbers beyond the table give kPipeNoiseInputCSC.
  static constexpr PipeComponent kComponents[] = {kPipeNoiseInputCSC,
                                                  kPipeNoiseInputGamma,
                                                  kPipeNoiseFilterCSC,
                                                  kPipeCTF,
                                                  kPipeNoiseFilter,
                                                  kPipeNoiseInverseCSC,
                                                  kPipeNoiseOutputGamma,
                                                  kPipeNoiseOutputCSC,
                                                  kPipeLocalToneMapping,
                                                  kPipeGOC1,
                                                  kPipeCCM,
                                                  kPipeCLUT,
                                                  kPipeHistogram,
                                                  kPipeGOC2,
                                                  kPipeColourGamma,
                                                  kPipeColourCSC,
                                                  kPipeCPP,
                                                  kPipeHueSaturation,
                                                  kPipeBHist,
                                                  kPipeHDEC,
                                                  kPipeThumbnail,
                                                  kPipeLocalHistogram,
                                                  kPipeGlobalHistogram,
                                                  kPipeReserved};
  return AtOrFirst(kComponents, component);
}
