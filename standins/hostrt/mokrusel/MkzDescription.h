/*
 * Holds the summary and the number parameters by which experiments and analyses describe
 * themselves.
 */
#pragma once

#include <string>
#include <vector>

struct MkzNumberParameter {
  std::string name;
  std::string summary;
  bool required = false;
};

struct MkzDescription {
  std::string summary;
  std::vector<MkzNumberParameter> parameters;
};
