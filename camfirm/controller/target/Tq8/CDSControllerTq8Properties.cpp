// The properties that generation 8 adds to the base's.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/PropertyRoutes.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/LSCProperties.h"
#include "camfirm/filters/DPC/CDPCVorte.h"
#include "camfirm/filters/FESTAT/CFEStat.h"

namespace {

// Routes a channel's properties to whatever owns them: the back-end scaler, the lens shading or
// defect filter, the focus statistics, or the channel's record. Identifiers that are not handled
// here fall through to the base controller. Reads mirror writes for most properties, and those
// without a read case are left to the base as well. When the owning filter does not exist, a call
// returns 0 as if it had succeeded.
constexpr std::uint32_t kGroupScaler = 0x800;

enum eProperty : std::uint32_t {
  kFloatingFocusWindows = 0x70c,
  kFaceFocusSource = 0x72c,
  kForceFlowType3 = 0x802,
  kBlackLevel = 0xc03,
  kSensorCrop = 0xc04,
};

}  // namespace

// The channel is compared with the channel count before the record is looked up, because a larger
// number has no record here.
int CDSControllerTq8::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  if (channel >= channels_) return CDSControllerBase::PropertyWrite(channel, id, value);  // It names a bus.
  sDSCChannelInfo& info = Channel(channel);
  const sDSCChannelInfoTq8& extension = Extension(info);
  // The scaler's own answer is dropped and the caller gets 0. The forced flow type is also kept in
  // the record, even when there is no scaler to tell.
  if (PropertyGroup(id) == kGroupScaler) {
    if (id == kForceFlowType3) info.flow.forceType3 = value != 0;
    if (besProc_) besProc_->PropertyWrite(channel, id, value);
    return 0;
  }
  switch (id) {
    case LSC_PROPERTY_PER_NODE_NORMALIZATION:  // The caller gets the filter's answer to these two.
    case LSC_PROPERTY_NORM_SELECT:
      return info.lsc ? info.lsc->PropertyWrite(id, value, kForEver) : 0;
    case CDPCVorte::kPropertyDisableCorrection:
      return extension.defectPixels ? extension.defectPixels->PropertyWrite(id, value) : 0;
    case kFloatingFocusWindows:
      return ForFocusStatistics(info, [=](CFEStat& statistics) {
        // Keeps the low 16 bits, so 0x10001 arrives as 1.
        return statistics.AFFloatingWindowSet(static_cast<std::uint16_t>(value), kApplyNow);
      });
    case kFaceFocusSource:
      // Sources 0 and 1 pass true as the first argument and larger values pass false; the value
      // itself goes along in both cases.
      return extension.statistics ? extension.statistics->AF4FDSourceSet(value < 2, value, kApplyNow) : 0;
    case kBlackLevel:
      // Too large a level is held at the limit: 70000 becomes 65535, where a plain cast would give
      // 4464.
      return BlackLevelSet(info, Saturate<std::uint16_t>(value));
    case kSensorCrop:
      info.zoom.option.sensorCrop = value != 0;
      // Has to follow the assignment, since the option is taken from the record.
      CropOptionRead(info);
      return 0;
  }
  return CDSControllerBase::PropertyWrite(channel, id, value);
}

// The record is changed first, so without a statistics unit the level still takes effect when
// ProcessingPipeInit next runs.
int CDSControllerTq8::BlackLevelSet(sDSCChannelInfo& info, std::uint16_t level) {
  info.configuration.blackLevel = level;
  CFEStat* statistics = Extension(info).statistics;
  if (!statistics) return 0;
  info.capture->SensorBlackLevelUpdate(info.channel, level);
  const std::uint32_t bits = RawPixelCountGet(static_cast<eFEPixelFormat>(info.configuration.pixelFormat));
  const std::uint32_t white = info.configuration.whiteLevel;
  int result = 0;
  // The raw block and the statistics get the same level, white level and bit count for each
  // colour, as otherwise the measurements would not match the image. The result is that of the
  // statistics for the last colour.
  for (const eColorChannel color : dsc::kColors) {
    bayerProc_->BLCConfig(info.channel, color, dsc::kUnitGain, level, 0, dsc::kBlackLevelClip, white, bits);
    result = statistics->BLCConfig(color, dsc::kUnitGain, level, 0, dsc::kStatLowClip, dsc::kStatHighClip, white, bits);
  }
  return result;
}

// If the owning filter does not exist, the result is 0 and the value is left untouched, so callers
// should set it beforehand.
int CDSControllerTq8::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  const sDSCChannelInfo& info = Channel(channel);
  const sDSCChannelInfoTq8& extension = Extension(info);
  if (PropertyGroup(id) == kGroupScaler) return besProc_ ? besProc_->PropertyRead(channel, id, value) : 0;
  switch (id) {
    case LSC_PROPERTY_PER_NODE_NORMALIZATION:
    case LSC_PROPERTY_NORM_SELECT:
      return info.lsc ? info.lsc->PropertyRead(id, value) : 0;
    case CDPCVorte::kPropertyDisableCorrection:
      return extension.defectPixels ? extension.defectPixels->PropertyRead(id, value) : 0;
    case kFaceFocusSource: {
      if (!extension.statistics) return 0;
      // The getter fills 64 bits and so cannot write through the caller's 32-bit pointer. The
      // value is stored even if the getter fails, and is then 0 unless the getter wrote something.
      std::uint64_t source = 0;
      const int result = extension.statistics->AF4FDSourceGet(&source, kApplyNow);
      *value = static_cast<std::uint32_t>(source);
      return result;
    }
    case kBlackLevel:
      *value = info.configuration.blackLevel;
      return 0;
    case kSensorCrop:
      *value = info.zoom.option.sensorCrop;
      return 0;
  }
  return CDSControllerBase::PropertyRead(channel, id, value);
}
