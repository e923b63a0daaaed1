/*
 * Declares the abstract interface for setting up a noise-reduction block, with the structs that
 * carry what its filters adapt to. A picture passes the input conversion and gamma, the temporal
 * and spatial filters, and then the inverse conversion, output gamma and output conversion.
 * Conversion and gamma calls choose their stage by component number, while each filter has its own
 * group of calls. Pure operations have to be supplied by a concrete driver; those with an empty
 * body are optional.
 */
#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/service/NoiseTables.h"

class HostMetaData;
struct sBTRGGB16;
struct sCNFConfiguration;
struct sNFConfiguration;

// The block's stages in order. The temporal filter and the spatial filters lie between components 2 and 5.
enum eCNoiClrProcComponent : std::uint32_t {
  // Components 0, 2, 5 and 7 are colour conversions, and 1 and 6 are gamma stages. The values 3
  // and 4 have no name, so a loop from 0 to 7 must skip them.
  NOI_INPUT_CSC = 0,
  NOI_INPUT_GAMMA = 1,
  NOI_FILTER_CSC = 2,
  NOI_INVERSE_CSC = 5,
  NOI_OUTPUT_GAMMA = 6,
  NOI_OUTPUT_CSC = 7,
};
// No value is named, but the fixed underlying type lets a cast carry any 32-bit number.
enum eNoiProcMLUTMode : std::uint32_t {};

struct sNOIProcIOConfig {
  std::uint16_t width;
  std::uint16_t height;
};

// What the spatial filters adapt to.
struct sNFProcessInput {
  std::uint32_t sensorId = 0;
  sNoiseTableRequest noise;
  std::uint8_t lumaStrength = 0;
  std::uint8_t chromaStrength = 0;
  std::uint32_t stdScale = 1024;  // 1024 leaves the noise curve as it is
  bool tuningMode = false;
  // The struct owns neither this data nor the matrix below, so the caller must keep both alive
  // while NFProcess uses them.
  const sBTRGGB16* whiteBalance = nullptr;
  const std::int16_t* toYCbCr = nullptr;  // nine coefficients
};

// What the temporal filter adapts to.
struct sCTFProcessInput {
  std::uint8_t sensorIndex = 0;
  sNoiseTableRequest noise;
  float digitalGainDivisor = 1;
  // With 8 fraction bits, 640 stands for 2.5.
  std::uint32_t gain = 256;  // 8.8
  std::uint32_t stdScale = 1024;
  // With 7 fraction bits, 192 stands for 1.5.
  std::uint16_t stdGain = 128;  // 128 is 1
  bool resetMotion = false;
  bool strongChroma = false;
};

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The noise block: a temporal filter (CTF) and spatial filters for luma (NF) and chroma (CNF), between colour
// conversions and gamma stages. An operation for a component of another kind does nothing.
class CISPNOIProcDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual void DMAInfo() {}
  virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta) {}
  virtual int Standby(bool on) = 0;
  virtual void IOConfig(const sNOIProcIOConfig* config) = 0;
  virtual void SetSrcSize(std::uint32_t width, std::uint32_t height) {}

  virtual void CSCBypass(eCNoiClrProcComponent component, bool bypass) = 0;
  // The bound 9 is not enforced, because an array parameter is really a pointer; a shorter array
  // compiles and is overrun.
  virtual void CSCCoefficientsSet(eCNoiClrProcComponent component, const std::int16_t matrix[9]) = 0;
  virtual void CSCCoefficientsGet(eCNoiClrProcComponent component, std::int16_t matrix[9]) = 0;
  virtual void CSCOffsetSet(eCNoiClrProcComponent component, const std::int32_t before[3],
                            const std::int32_t after[3]) = 0;
  virtual void CSCOffsetGet(eCNoiClrProcComponent component, std::int32_t before[3], std::int32_t after[3]) = 0;
  // The low limits are signed and the high ones unsigned, so a range can begin below zero but
  // cannot end there.
  virtual void CSCClipSet(eCNoiClrProcComponent component, const std::int32_t low[3], const std::uint32_t high[3]) = 0;
  virtual void CSCClipGet(eCNoiClrProcComponent component, std::int32_t low[3], std::uint32_t high[3]) = 0;
  virtual void CSCClipCountGet(eCNoiClrProcComponent component, std::uint32_t low[3], std::uint32_t high[3]) = 0;
  virtual void GammaBypass(eCNoiClrProcComponent component, bool bypass) = 0;
  // One call serves both directions, which is why `data` is not const even for a write.
  virtual int GammaMemAccess(eCNoiClrProcComponent component, std::uint16_t* data, std::uint16_t start,
                             std::uint16_t channel, std::uint16_t count, bool write) = 0;

  // The temporal filter.
  virtual void CTFBypass(bool bypass) = 0;
  virtual bool IsCTFBypass() = 0;
  virtual void CTFRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void CTFRegionGet(sBTRect* region) = 0;
  virtual void CTFConfig(std::uint16_t a, std::uint16_t b, bool c, bool d, eNoiProcMLUTMode mode) = 0;
  // A derived class that overrides just one of the two overloads hides the other from callers that
  // use the derived type.
  virtual void CTFConfig(std::uint16_t a, std::uint16_t b, bool c, bool d, eNoiProcMLUTMode mode, std::uint32_t e,
                         std::uint32_t f, std::uint32_t g, std::uint32_t h) = 0;
  virtual int CTFMotionMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) = 0;
  // Being references, `shift` and `scale` need variables even for a write, and a read can hand
  // them back with the table.
  virtual int CTFMotionMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, std::uint16_t& shift,
                                 std::uint16_t& scale, bool write) = 0;
  virtual void CTFProcess(const sCTFProcessInput& input, float levelStd[5], float* weight) = 0;
  virtual void CTFStatProcess() = 0;
  virtual void CTFdTotCoeffSet(const std::uint8_t weights[3]) = 0;
  virtual void CTFChromaCoeffInOutSet(const std::int8_t in[3], const std::int8_t out[5]) = 0;
  virtual void CTFDataFormatConfig(std::uint8_t format, std::uint8_t pack, bool c, bool d, bool e, bool f) {}

  // The spatial filters. NFProcess only computes; NFApply writes its tables into the image.
  virtual void NFBypass(bool bypass) = 0;
  // The sense is opposite to NFBypass: true switches this filter on.
  virtual void EnableCNF(bool on) = 0;
  virtual void NFBlockInit() = 0;
  // A driver that keeps this empty body must still define NFApply.
  virtual void NFProcess(const sNFProcessInput& input) {}
  virtual int NFApply() = 0;
  virtual void ConfigNF(const sNFConfiguration* configuration) = 0;
  virtual void ConfigCNF(const sCNFConfiguration* configuration) = 0;
  virtual void CNFFiltCoeffSet(const std::uint16_t coefficients[5]) = 0;
  virtual void CNFHorzFiltCoeffSet(std::uint16_t coefficient) = 0;
  virtual void NFYCoeffAccess(std::uint8_t coefficients[25], bool signs[25], bool write) {}
  // The 33 points bound 32 intervals, just as 17 bound 16 and 65 bound 64 below, so the last
  // interval has an end point of its own.
  virtual int NFstdYLUTAccess(std::uint16_t data[33], std::uint8_t shift, bool write) = 0;
  virtual int NFCbLUTAccess(std::uint16_t data[17][17], bool write) = 0;
  virtual int NFCrLUTAccess(std::uint16_t data[17][17], bool write) = 0;
  virtual int NFVertFiltLUTAccess(std::uint16_t data[65], std::uint8_t shift, bool write) = 0;

  // Parts of the spatial filter of earlier generations.
  virtual void NFRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {}
  // With this default the caller's rectangle stays as it was, so initialise it before the call.
  virtual void NFRegionGet(sBTRect* region) {}
  virtual void ConfigSH(const void* configuration) {}
  virtual void NFDotDetectLUTAccess(std::uint16_t data[33], bool write) {}
  // This differs from the three-argument form by a second coefficient array. A driver that
  // overrides one form leaves the other empty, and calling the empty one does nothing without any
  // sign of it.
  virtual void NFYCoeffAccess(std::uint8_t coefficients[25], bool signs[25], std::uint8_t second[25], bool write) {}
  virtual void NFLinCoeffAccess(std::uint8_t* data, bool write) {}
  virtual void NFPhiParamSet(const std::uint16_t* parameters) {}
  // The signature does not carry the table's length; caller and driver must agree on it.
  virtual void NFwLUTAccess(std::uint16_t* data, bool write) {}
  virtual void NFCoringThresLUTAccess(std::uint16_t* data, bool write) {}
  virtual void NFGainLUTAccess(std::uint16_t* data, bool write) {}
  virtual void NFYSharpLUTAccess(std::uint16_t* data, bool write) {}
  virtual void NFModulationLUTAccess(std::uint16_t* data, bool write) {}
};

#pragma GCC diagnostic pop
