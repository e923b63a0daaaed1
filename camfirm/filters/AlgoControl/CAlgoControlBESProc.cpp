// Forwards the settings of the back-end scalers: their sizes, formats, crops and sharpness.

#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControlBESProc::OutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height,
                                       std::uint16_t extraLines, std::uint16_t fullWidth, std::uint16_t fullHeight,
                                       eBackEndOutput output) {
  return Both(&CAlgoControl::OutputSizeSet, channel, width, height, extraLines, fullWidth, fullHeight, output);
}

int CAlgoControlBESProc::OutputFormatSet(std::uint64_t channel, eBESProcOutputFormat format,
                                         eBESProcOutputPackType packing, eBackEndOutput output, bool tiled) {
  return Both(&CAlgoControl::OutputFormatSet, channel, format, packing, output, tiled);
}

int CAlgoControlBESProc::ScalerCropSet(std::uint64_t channel, const sBTRect* crop, eBackEndOutput output) {
  return Both(&CAlgoControl::ScalerCropSet, channel, crop, output);
}

int CAlgoControlBESProc::ChromaSampleOffsetSet(std::uint64_t channel, std::uint8_t first, std::uint8_t second,
                                               eBackEndOutput output) {
  return Both(&CAlgoControl::ChromaSampleOffsetSet, channel, first, second, output);
}

int CAlgoControlBESProc::OutputStreamEnable(std::uint64_t channel, eBackEndOutput output, bool enable,
                                            std::uint32_t frame) {
  return Both(&CAlgoControl::OutputStreamEnable, channel, output, enable, frame);
}

int CAlgoControlBESProc::Zoom1xCropSet(std::uint64_t channel, const sBTRect* crop, std::uint8_t output) {
  return Both(&CAlgoControl::Zoom1xCropSet, channel, crop, output);
}

int CAlgoControlBESProc::ScalerSharpnessKnobSet(std::uint64_t channel, std::uint8_t knob) {
  return Both(&CAlgoControl::ScalerSharpnessKnobSet, channel, knob);
}

int CAlgoControlBESProc::ScalerSharpnessKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Both(&CAlgoControl::ScalerSharpnessKnobGet, channel, knob);
}

int CAlgoControlBESProc::InterleaveSet(std::uint32_t value, std::uint32_t channel) {
  std::uint64_t own = channel;
  const Handle handle = HandleGet(own);
  int status = 0;
  for (CAlgoControl* instance : {handle.primary, handle.secondary})
    if (instance) status |= instance->InterleaveSet(value, own);
  return status;
}
