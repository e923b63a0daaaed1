#pragma once

#include "standins/camhost/NeuralEngine.h"

namespace camhost {

// The neural engine's programs for the IR camera's attention and object detection. They are no networks. To the first
// two, a face is the bounding box of the bright samples in the crop. It is covered where it is dark inside, and looks
// at the camera unless its eyes are covered.
void judgeAttention(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
void findLandmarks(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
// An object is what is too dark for a face, but not black.
void findObjects(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);

}  // namespace camhost
