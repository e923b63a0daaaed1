/*
 * Keeps the host's settings for local tone mapping and passes size, mode and configuration on to
 * the core. The property and strength methods change only settings_, and SetFaceData only faces_;
 * handing both to the core is left to a subclass's Process. A subclass must also have set core_
 * before the calls that forward to it.
 */
#include "camfirm/drivers/Algorithm/3A/CLTMDrv.h"

#include <algorithm>

#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"

int CLTMDrv::Info() const {
  CObject::Info();
  outputter_("  core driver = %p\n", core_);
  outputter_("  genRGBToneCurve = %d, rgbToneCurveState=%d\n", settings_.genRGBToneCurve, settings_.rgbToneCurveState);
  return 0;
}

void CLTMDrv::InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
  core_->Init(width, height, mode);
  settings_.settle = false;
}

int CLTMDrv::ResetParams(std::uint16_t width, std::uint16_t height) {
  // Only the faces and the settle request are dropped; the host's other settings survive, unlike
  // in Reset.
  faces_ = {};
  settings_.settle = false;
  return core_->Reset(width, height);
}

void CLTMDrv::DeInit() { core_->DeInit(); }

void CLTMDrv::Reset() {
  settings_ = {};
  faces_ = {};
  // Reset can thus run before a subclass has created the core.
  if (core_) core_->Reset();
}

void CLTMDrv::SetMode(eLTMMode mode) { core_->SetMode(mode); }

int CLTMDrv::Configure(const sLTMConfigureParams* params) {
  core_->Configure(params);
  return 0;
}

void CLTMDrv::SetIIRStrength(std::uint16_t strength) {
  settings_.strength = std::min(strength, CLTMCoreLTM51::kFullStrength);
  settings_.frozen = false;
}

void CLTMDrv::SetFaceData(const sCIspFDProcDescr* descriptor, const sCIspFDProcFaceDescr* faces) {
  // The count is copied even if it exceeds kFacesMax, so readers of faces_ have to limit it.
  // Without faces, the former size and rectangles stay.
  faces_.descriptor = *descriptor;
  if (descriptor->faceCount == 0) return;
  faces_.width = descriptor->width;
  faces_.height = descriptor->height;
  for (std::uint32_t i = 0; i < std::min<std::uint32_t>(descriptor->faceCount, faces_.kFacesMax); ++i)
    faces_.faces[i] = faces[i].rect;
}

void CLTMDrv::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  Settings& s = settings_;
  switch (id) {
    case LTM_PROPERTY_FREEZE:
      // Saves the strength only when the freeze begins. A second freeze would otherwise save 256
      // in place of, say, 192, and a thaw could not restore it.
      if (value && !s.frozen) s.savedStrength = s.strength;
      s.strength = value ? CLTMCoreLTM51::kFullStrength : s.savedStrength;
      s.frozen = value != 0;
      break;
    case LTM_PROPERTY_STRENGTH:
      s.strength = value;
      s.frozen = false;
      break;
    case LTM_PROPERTY_SETTLE:
      s.settle = value != 0;
      break;
    case LTM_PROPERTY_STRENGTH_MODE:
      s.strengthMode = value;
      break;
    case LTM_PROPERTY_MANUAL_STRENGTH:
      s.manualStrength = value;
      break;
    case LTM_PROPERTY_HOST_WORD:
      s.hostWord = value;
      break;
    case LTM_PROPERTY_RGB_TONE_CURVE:
      s.genRGBToneCurve = value != 0;
      break;
    case LTM_PROPERTY_HLG:
      s.hlg = value != 0;
      break;
    case LTM_PROPERTY_UPDATE_START:  // updates run unless they are suspended
      break;
    case LTM_PROPERTY_UPDATE_STOP:
      s.updateSuspended = false;
      s.nShotCount = 0;
      break;
    case LTM_PROPERTY_UPDATE_SUSPEND:
    case LTM_PROPERTY_UPDATE_RESUME:
      s.updateSuspended = id == LTM_PROPERTY_UPDATE_SUSPEND;
      break;
    case LTM_PROPERTY_N_SHOT:
      // A count is accepted only during a suspension, and only its low 16 bits are kept. Stopping
      // the updates clears it.
      if (s.updateSuspended) s.nShotCount = value & 0xffff;
      break;
  }
}

void CLTMDrv::PropertyRead(std::uint32_t id, std::uint32_t* value) const {
  const Settings& s = settings_;
  const std::uint32_t readable[][2] = {
      {LTM_PROPERTY_FREEZE, s.strength},
      {LTM_PROPERTY_STRENGTH, s.strength},
      {LTM_PROPERTY_SETTLE, s.settle},
      {LTM_PROPERTY_STRENGTH_MODE, s.strengthMode},
      {LTM_PROPERTY_MANUAL_STRENGTH, s.manualStrength},
      {LTM_PROPERTY_HOST_WORD, s.hostWord},
      {LTM_PROPERTY_HLG, s.hlg},
      {LTM_PROPERTY_UPDATE_SUSPEND, s.updateSuspended},
      {LTM_PROPERTY_N_SHOT, s.nShotCount},
  };
  // Properties without an entry, such as the RGB tone curve, leave the caller's value untouched,
  // so it should be initialised beforehand.
  for (const auto& [property, current] : readable)
    if (property == id) *value = current;
}
