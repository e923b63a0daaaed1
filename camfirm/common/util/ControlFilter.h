#pragma once

// Recursive filters that run once for each control sample. x1 is the previous input and y1 the previous output.
// Feedback coefficients are stored with the sign with which they are added.

struct sBiquadCoeff {
  float b0 = 0, b1 = 0, b2 = 0, a1 = 0, a2 = 0;
};

struct sBicubeCoeff {
  float b0 = 0, b1 = 0, b2 = 0, b3 = 0, a1 = 0, a2 = 0, a3 = 0;
};

struct sLeadCoeff {
  float k = 0, p = 0;
};

struct sLpf1TustinCoeff {
  float b = 0, a = 0;
};

struct sBiquadFilter : sBiquadCoeff {
  float x1 = 0, x2 = 0, y1 = 0, y2 = 0;
};

struct sBicubeFilter : sBicubeCoeff {
  float x1 = 0, x2 = 0, x3 = 0, y1 = 0, y2 = 0, y3 = 0;
};

struct sLeadFilter : sLeadCoeff {
  float x1 = 0, y1 = 0;
};

struct sLpf1Tustin : sLpf1TustinCoeff {
  float x1 = 0, y1 = 0;
};

// Each takes the next input and returns the next output.
float CalculateBiquadFilter(float x, sBiquadFilter* filter);
float CalculateBicubeFilter(float x, sBicubeFilter* filter);
float CalculateLeadFilter(float x, sLeadFilter* filter);
float CalculateLpf1Tustin(float x, sLpf1Tustin* filter);

// These forget the past samples and keep the coefficients.
void ResetBiquadFilter(sBiquadFilter* filter);
void ResetBicubeFilter(sBicubeFilter* filter);
void ResetLeadFilter(sLeadFilter* filter);
void ResetDOBLPFFilter(sLpf1Tustin* filter);
