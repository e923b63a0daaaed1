#pragma once

#include "camfirm/common/util/CComplex.h"
#include "camfirm/common/util/ControlFilter.h"

// Design of the filters that cancel an actuator's mechanical resonance. Frequencies are in Hz, times in seconds, T is
// the sample period and Q the quality factor.

// gain * product(1 - zero z^-1) / product(1 - pole z^-1)
struct sBiquadPoles {
  double gain = 0;
  CComplex zero1, zero2;
  CComplex pole1, pole2;
};

struct sBicubePoles {
  double gain = 0;
  CComplex zero1, zero2, zero3;
  CComplex pole1, pole2, pole3;
};

// x[n+1] = A x[n] + B u[n] with the state (position, velocity).
struct sStateSpace2nd {
  float A11 = 0, A12 = 0, A21 = 0, A22 = 0, B1 = 0, B2 = 0;
};

// The resonance as a discrete plant whose gain at z = 1 is 1: with a zero at -1, or as seen through a zero-order hold.
void GetPlantRoots(float frequency, float Q, float T, sBiquadPoles* poles);
void GetPlantRootsZOH(float frequency, float Q, float T, sBiquadPoles* poles);

// The same resonance closed by the actuator's inner loop, given by its denominator 1 + innerA1 z^-1 and its gain.
void GetPlantRootsWithInnerLoop(float frequency, float Q, float innerA1, float innerGain, float T, sBicubePoles* poles);

void C2dReso2ndOrderModel(float frequency, float damping, float T, sStateSpace2nd* model);

// Filters that invert a plant: its poles become zeros and its zeros poles.
void GetInvQuadFilterCoeffs(const sBiquadPoles& poles, sBiquadCoeff* coeff);
void GetInvCubicFilterCoeffs(const sBicubePoles& poles, sBicubeCoeff* coeff);

// The lead (a0, a1) of an inner loop that runs with the sample period a2, as a lead for the sample period T.
void GetInvILLeadFilterCoeffs(float a0, float a1, float a2, float T, sLeadCoeff* coeff);

// K tau s / (tau s + 1)
void GetAntidampingLeadFilterCoeffs(float K, float tau, float T, sLeadCoeff* coeff);

// K / (tau s + 1) with its corner at the frequency
void GetFirstOrderLPFTustinFilterCoeffs(float frequency, float K, float T, sLpf1TustinCoeff* coeff);

// The continuous root of a discrete one in the right half of the z plane.
void GetAnalogFromDiscreteComplex(const CComplex& z, float T, CComplex* s);

void GetFandQFromContinuousPole(const CComplex& s, float* frequency, float* Q);

// Coefficients of num(z) / den(z), highest power first. A denominator without a usable leading coefficient changes
// nothing.
void CopyBiquadCoeffsFromTFNumDen(const float num[3], const float den[3], sBiquadCoeff* coeff);
