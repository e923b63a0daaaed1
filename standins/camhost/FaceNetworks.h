#pragma once

#include "standins/camhost/NeuralEngine.h"

namespace camhost {

// What the neural engine's programs do here. They are no networks: to the IR camera's program a face is the bounding
// box of the bright samples, and to the others that of what has the colour of skin. One face is found in each input.
void findIRFace(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
void findFace(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
// Scores where in each search crop the face is.
void followFaces(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);

}  // namespace camhost
