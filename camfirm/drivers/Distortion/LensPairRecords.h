#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"

// Two cameras that see the same scene: the source is the narrower one, whose field of view is looked for in the
// destination's picture.
enum eDistLens : std::uint32_t {
  DIST_LENS_SOURCE = 0,
  DIST_LENS_DESTINATION = 1,
  DIST_LENS_SECOND_PAIR =
      2,  // the destination too, whose pose the extrinsic record of both pairs keeps in second place
};

enum eLensPair : std::uint32_t {
  LENS_PAIR_TELE_WIDE = 0,
  LENS_PAIR_WIDE_SUPER_WIDE = 1,
};

// The optics of a lens as it was calibrated. Pixels are single ones of the sensor, without binning.
struct sDistStatic {
  float pixelSizeMm;
  std::uint8_t extrinsicValid;
  double extrinsic[3][4];  // from the source's frame to this camera's, with x and y mirrored; mm
  float eflPixels;         // the effective focal length
  sDistortionCalData cal;
};
static_assert(sizeof(sDistStatic) == 1872);

// The optics of a lens in the current frame. Positions are pixels of the sensor's picture, which may be binned.
struct sDistortion {
  static constexpr std::uint32_t kVersion = 0x105;

  std::uint32_t recordVersion;
  char name[12];
  std::uint32_t sensorWidth, sensorHeight;
  float sizeRatio;  // sensor pixels for each pixel of the destination's image
  float pflPixels;  // the focal length at the present focus
  float pixelSizeMm;
  float ocX, ocY;                 // the optical centre
  float disOcX, disOcY;           // and the distortion's, both as calibrated
  float finalX, finalY;           // the optical centre where the lens is now
  float postureOcX, postureOcY;   // the same without the stabiliser's shift
  float finalDistX, finalDistY;   // the distortion's centre where the lens is now
  float postureDx, postureDy;     // how far gravity has pulled the lens
  float gravity[3];               // g
  sBTRect crop;                   // what both cameras show; x and y are signed
  std::int16_t offsetX, offsetY;  // moves the crop
  float principalOffsetX, principalOffsetY;
  float pflScale;          // the host's correction of the focal length
  float calRadius;         // mm
  std::int32_t pflWord;    // the corrected focal length at the present focus, mm * 256000
  std::uint32_t pflParam;  // names the host's correction
  float pflScaled;         // the corrected focal length as calibrated, in pixels
};
static_assert(sizeof(sDistortion) == 144);

// How the destination stands to the source, as its module says.
struct sDistExtCalData {
  std::uint32_t version = 0;
  sExtBaseCalData::Pose<double> pose = {};  // mm and degrees
  std::uint32_t postureFlag = 0;            // only of version kSensorVersion
};

// How far the stabiliser has moved a lens, in micrometres.
struct sCenterCorrection {
  float x = 0;
  float y = 0;
};
