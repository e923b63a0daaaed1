#include "camfirm/common/util/ControlFilter.h"

float CalculateBiquadFilter(float x, sBiquadFilter* filter) {
  sBiquadFilter& f = *filter;
  const float y = f.b0 * x + f.b1 * f.x1 + f.b2 * f.x2 + f.a1 * f.y1 + f.a2 * f.y2;
  f.x2 = f.x1;
  f.x1 = x;
  f.y2 = f.y1;
  f.y1 = y;
  return y;
}

float CalculateBicubeFilter(float x, sBicubeFilter* filter) {
  sBicubeFilter& f = *filter;
  const float y = f.b0 * x + f.b1 * f.x1 + f.b2 * f.x2 + f.b3 * f.x3 + f.a1 * f.y1 + f.a2 * f.y2 + f.a3 * f.y3;
  f.x3 = f.x2;
  f.x2 = f.x1;
  f.x1 = x;
  f.y3 = f.y2;
  f.y2 = f.y1;
  f.y1 = y;
  return y;
}

float CalculateLeadFilter(float x, sLeadFilter* filter) {
  const float y = filter->k * (x - filter->x1) + filter->p * filter->y1;
  filter->x1 = x;
  filter->y1 = y;
  return y;
}

float CalculateLpf1Tustin(float x, sLpf1Tustin* filter) {
  const float y = filter->b * (x + filter->x1) + filter->a * filter->y1;
  filter->x1 = x;
  filter->y1 = y;
  return y;
}

void ResetBiquadFilter(sBiquadFilter* filter) { filter->x1 = filter->x2 = filter->y1 = filter->y2 = 0; }

void ResetBicubeFilter(sBicubeFilter* filter) {
  filter->x1 = filter->x2 = filter->x3 = 0;
  filter->y1 = filter->y2 = filter->y3 = 0;
}

void ResetLeadFilter(sLeadFilter* filter) { filter->x1 = filter->y1 = 0; }

void ResetDOBLPFFilter(sLpf1Tustin* filter) { filter->x1 = filter->y1 = 0; }
