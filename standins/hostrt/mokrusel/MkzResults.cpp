/*
 * Checks a value against the bounds of a limit, where an absent bound admits anything on its side.
 */
#include "standins/hostrt/mokrusel/MkzResults.h"

bool MkzLimit::admits(double value) const {
  if (lowerBound) {
    const double lowest = lowerBound->value.value;
    // The negation refuses NaN, for which either comparison is false.
    if (!(lowerBound->open ? value > lowest : value >= lowest)) return false;
  }
  if (!upperBound) return true;
  const double highest = upperBound->value.value;
  return upperBound->open ? value < highest : value <= highest;
}
