#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/VIS/Gvs.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "interproc/HostMetaData.h"

class CISPBESProcDrv;
class CMotionService;
struct GDCHeader;
struct GDCTable;
struct sBESProcWarpStrips;
struct sCIspMetaDataSharedVisDebug;
struct sGdcMetaInfo;
struct sMetaData;
struct sMotionDataMeta;

// The video stabilisation of one camera. For each frame it gathers what the gyroscope and the lens did, has the library
// compute the warp, gives that to the back-end scaler, and reports it to the host. Its owner calls it from one task.
class CVisCtrlDrv : public CObject {
 public:
  // What the scaler makes of the frame: it enlarges or reduces a region of it to the output picture.
  struct _sVisProcessFrameInfo {
    std::uint16_t inWidth = 0, inHeight = 0;      // of the frame
    std::uint16_t cropWidth = 0, cropHeight = 0;  // of the output picture
    std::uint16_t outWidth = 0, outHeight = 0;    // of the region
    std::int32_t offsetX = 0, offsetY = 0;        // of the region's middle from that of the frame
    std::uint8_t scalerOutput = 0;
    std::uint32_t extraLines = 0;
    std::uint32_t outputFormat = 0;
    std::uint8_t chromaOffset[2] = {};
    std::uint8_t sizeShift = 0;  // for an output whose height is a power of two smaller
  };
  // The lens distortion that the same warp corrects. The last of the three tells which input is valid.
  struct Distortion {
    GDCHeader* header;
    const GDCTable* table;
    const sGdcMetaInfo* geometry;
  };
  struct Mesh {
    std::int32_t* buffer;
    std::uint32_t capacity;  // words
  };

  CVisCtrlDrv(const char* name, CObject* parent, std::uint32_t channel);

  // With `enable` the warp is computed and reported, and with `apply` it also reaches the scaler.
  void SwitchesSet(bool enable, bool apply);
  // Starts afresh with the next frame. The gyroscope's samples stay.
  void RunStateReset();

  // May wait up to 10 ms for the frame's last gyroscope samples. Writes the scaler's command stream into `mesh` and
  // returns its length in words, which is 0 if the frame is not to be warped.
  virtual std::uint32_t Process(const HostMetaData& host, const sMetaData& meta, CISPBESProcDrv& scaler,
                                const _sVisProcessFrameInfo& info, Mesh mesh, const Distortion* distortion);

 private:
  static constexpr std::uint32_t kRing = kGvsSamplesPerFrame;

  // The two sizes of the frame information, stretched to the proportions of the output picture.
  struct Geometry {
    std::int32_t inWidth, outWidth;
    float stretch;
    float zoom;  // of the output picture, with the margin
  };

  bool LateSamplesAwait(const CMotionService& motion, const sMetaData& meta, const _sVisProcessFrameInfo& info,
                        std::uint64_t& latest);
  void MotionCollect(const CMotionService& motion, const sMetaData& meta, std::uint64_t latest);
  void SampleAdd(const sMotionDataMeta& sample);
  std::uint64_t FirstSampleOf(const CMotionService& motion, const sMetaData& meta, std::uint64_t latest) const;

  float Margin(float otherwise) const;
  float ZoomOf(const _sVisProcessFrameInfo& info, float regionWidth) const;
  bool IsFrontCamera() const;
  bool LensShiftsCount(std::uint32_t mode) const;
  void LibraryInit(const sMetaData& meta, const _sVisProcessFrameInfo& info, const Geometry& geometry, bool lensShifts);
  void SizesUpdate(const sMetaData& meta, const _sVisProcessFrameInfo& info, const Geometry& geometry);
  void StabiliserModeFollow(std::uint32_t mode);
  void CharacterisationLoad();
  void FrameInFill(const sMetaData& meta, const _sVisProcessFrameInfo& info, const Geometry& geometry);
  float GravityAlongAxis(double time) const;
  void LensShiftsCollect();
  void LibraryRun(const sMetaData& meta, sCIspMetaDataSharedVisDebug* debug);
  void StripsFill(const _sVisProcessFrameInfo& info, float stretch);
  std::uint32_t MeshWrite(CISPBESProcDrv& scaler, const _sVisProcessFrameInfo& info, Mesh mesh,
                          const Distortion* distortion, sCIspMetaDataSharedVisDebug* debug);
  std::uint32_t ScalerSetup(CISPBESProcDrv& scaler, const _sVisProcessFrameInfo& info, bool hasMesh) const;

  // The gyroscope's samples, with the gravity at the same moments. The library gets each of them once.
  std::uint32_t motionWrite_ = 0;
  std::uint32_t motionOldest_ = 0;
  std::uint32_t motionForwarded_ = 0;
  sGvsMotionSample motionRing_[kRing] = {};
  _sVector3d gravityRing_[kRing] = {};

  _sGVSStorageCore gvsCore_ = {};
  bool gvsReady_ = false;
  std::array<GvsMatrix, kGvsBandsMax> warpMatrices_ = {};
  _sGVSFrameIn frameIn_ = {};
  bool charLoaded_ = false;
  _sGVSPicInData picData_ = {};
  _sGVSOptionIn options_ = {};
  float strips_[kGvsBandShifts][9] = {};  // the matrices as the scaler wants them

  // The next samples to read from the services; 0 starts afresh.
  std::uint64_t motionLastIndex_ = 0;
  std::uint64_t lensLastIndex_ = 0;

  bool warpApply_ = false;
  bool visEnable_ = false;
  std::int32_t timeOffsetMs_ = 0;
  std::uint32_t lastOisMode_ = 0;
  float maxWaitMs_ = 0;
  const std::uint32_t channel_;

  // Overrides for experiments. Negative: none.
  std::int32_t lensShiftOverride_ = -1;
  std::int32_t slicesOverride_ = -1;
  std::int32_t bandRowsLog2Override_ = -1;
  float marginOverride_ = -1;  // up to half of the picture
};
