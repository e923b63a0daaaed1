/*
 * Gives each block of the main pipeline a fixed number, grouped by raw, noise and colour
 * processing, so that calls can name a block by a constant.
 */
#pragma once

namespace algoctl {

// The blocks of the main pipeline, as ComponentEnable and ComponentRegionSet name them.
enum PipeComponent : int {
  // Raw processing.
  kPipeLinearisation = 1,
  kPipeFixedPatternNoise = 2,
  kPipeFocusPixels = 3,
  kPipeBlackLevel = 4,
  kPipeDefects = 5,
  // The numbers are explicit and have gaps: 6, 7 and 16 have no name here, so a position in the
  // list says nothing about the value.
  kPipeRawNoiseFilter = 8,
  kPipeRVF = 9,
  kPipeHRD = 10,
  kPipeLensShading = 11,
  kPipeWhiteBalance = 12,
  kPipeHighlightRecovery = 13,
  kPipeRawCSC = 14,
  kPipeDemosaic = 15,
  kPipeRawGamma = 17,
  kPipeRawCSC2 = 18,
  kPipeRawScaler = 19,
  // The highest number of all, although it stands among the raw blocks.
  kPipeMBNR = 44,

  // Noise processing.
  kPipeNoiseInputCSC = 20,
  kPipeNoiseInputGamma = 21,
  kPipeNoiseFilterCSC = 22,
  kPipeCTF = 23,
  kPipeNoiseFilter = 24,
  kPipeNoiseInverseCSC = 25,
  kPipeNoiseOutputGamma = 26,
  kPipeNoiseOutputCSC = 27,

  // Colour processing.
  kPipeLocalToneMapping = 28,
  kPipeGOC1 = 29,
  kPipeCCM = 30,
  kPipeCLUT = 31,
  kPipeHistogram = 32,
  kPipeGOC2 = 33,
  kPipeColourGamma = 34,
  kPipeColourCSC = 35,
  kPipeCPP = 36,
  kPipeBHist = 37,
  kPipeHDEC = 38,
  kPipeThumbnail = 39,
  kPipeLocalHistogram = 40,
  kPipeGlobalHistogram = 41,
  kPipeReserved = 42,
  kPipeHueSaturation = 43,
};

}  // namespace algoctl
