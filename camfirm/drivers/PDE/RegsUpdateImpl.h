#pragma once

#include "camfirm/drivers/PDE/CameraGeometry.h"
#include "camfirm/drivers/PDE/RegsUpdate.h"
#include "camfirm/drivers/PDE/TolvinRegs.h"

// The chain of producers behind RegsUpdate. The first turns the calibration into camera models; each of the others, in
// regs/, fills some areas of the register block from them and returns 0 or a result of RegsUpdate.
class RegsUpdateImpl : public ffwAllocated {
 public:
  using Calibration = sCIspCmdChTolvinCalibration;
  using Camera = MathLibs::Camera;
  enum RgsRfvMode_t { RGS_TO_OUTPUT = 0, RGS_TO_REFERENCE = 1 };
  struct CameraPair {
    Camera A;  // The source.
    Camera B;  // The target.
  };

  RegsUpdateImpl();
  ~RegsUpdateImpl();

  int CreateRegistersList(const Calibration& calibration, const PCEDepthConfig& config);
  int UpdateRegistersForTargetCamera(const Calibration& calibration, const PCEDepthConfig& config);
  void CopyToRegs(std::uint64_t window, bool update) const { tolvinRegs_memcpy(window, regs, update); }
  void GetNormalizedDxToCanoncialDisparity(double* offset, double* scale) const;

  int ProduceDefaultChipConfig(const Calibration& calibration);
  int ProduceBaseConfig();
  int ProduceExtractedPreset();
  int ProduceDrConfig();
  int ProducePredictionConfig();
  int ProduceRgConfig();
  int ProduceGmsConfig();
  int ProduceDscConfig();
  int ProduceDxcConfig();
  int ProduceRgsRfvConfig(const Camera& A, const Camera& B, RgsRfvMode_t mode, DSIFixedPoint::tolvin_Rgs_t area);
  int ProduceS2dConfig();
  int ProduceDmaConfig();
  int ProducePsbConfig();
  int ProduceRearSDoFConfig();
  int ProduceRearSDoFDmaConfig();

  const PCEDepthConfig* cfg = nullptr;
  // 0 and 1 are the IR camera and the projector, or the RGB and the IR camera. 2 is the second one without distortion
  // in the pose of the reference, and 3 the same at the reference's origin.
  Camera cam[4];
  double refPlaneDist = 0;
  MathLibs::Vector3 refPlaneNormal;
  std::uint8_t refPadLeft = 0;
  std::uint8_t refPadRight = 0;
  Calibration calib;  // That of the last full computation.
  Camera outCam;
  CameraPair rgsPair[2];  // These share the others' tables.
  double baseline = 0;
  std::uint16_t disparityOffset = 0;
  std::uint8_t rgThresholdLow = 0;
  std::uint8_t rgThresholdHigh = 0;
  double dxToDispOffset = 0;
  double dxToDispScale = 0;
  std::int16_t predOffsetX = 0;
  std::int16_t predOffsetY = 0;
  double engineScale = 0;
  double s2dOffset = 0;
  double s2dScale = 0;
  DSIFixedPoint::tolvinRegs_t* regs;
  int inputBits = 0;
  int inputStride = 0;  // Bytes.
  bool inputPacked = false;
  bool inputAltCode = false;
  bool fp16Output = false;
  std::uint32_t scalerOutWidth = 0;
  std::uint32_t scalerOutHeight = 0;

 private:
  // The size of `pixels` on the engine's grid, which comes in blocks of 8.
  static std::uint32_t GridSize(double scale, std::uint32_t pixels) {
    return Saturate<std::uint32_t>(std::ceil(scale * pixels / 8) * 8);
  }
  // The shift of the end of the working range against the reference plane, for `gain` pixels per inverse depth.
  double SearchOffset(double gain, bool positiveBaseline) const;

  int CamerasBuild(const Calibration& calibration);
  int SecondRgsProduce(int result);
  void SideMarkSet();
  void LinesReadLimit();

  void StructuredLightCamerasSet(const Calibration& calibration);
  void StereoCamerasSet(const Calibration& calibration, int padX);
  void ReferenceCamerasSet(const Calibration& calibration);
  void OutputCameraSet(const Calibration& calibration, int padX);
  void RgsPairsSet();

  void StereoIrDmaSet(const Camera& first, const Camera& second);
  void StereoRgbDmaSet();
};

void RegsUpdate_RearSdofParvo(DSIFixedPoint::tolvinRegs_t* regs);
void RegsUpdate_RearSdofScaleRgs(const PCEDepthConfig* cfg, DSIFixedPoint::tolvinRegs_t* regs);
