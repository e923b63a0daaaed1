#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "sensfirm/Audio/nde/NdeModel.h"

namespace senshost {

// A keyword model as the host's tools would make it.
struct KeywordModel {
  struct Layer {
    NdeLayerKind kind;
    std::uint32_t outputSize;
    std::string data;
  };

  // Its keyword is three tones of these frequencies, one after the other, of about 200 ms each.
  static constexpr double kTones[] = {600, 1500, 3000};  // Hz
  static KeywordModel threeTones();

  template <typename Element>
  static std::string bytesOf(const std::vector<Element>& elements) {
    return {reinterpret_cast<const char*>(elements.data()), elements.size() * sizeof(Element)};
  }

  std::string encode() const;  // without the scratch area, which follows it

  NdeDetectorParameters detector = {};
  NdeFrontEndParameters frontEnd;
  NdeNormalisationParameters normalisation = {};
  NdeNetworkHeader network = {};
  std::vector<Layer> layers;
  std::vector<std::vector<NdeKeywordState>> keywords;
  std::uint32_t scratchSize = 16384;
};

}  // namespace senshost
