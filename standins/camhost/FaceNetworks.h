#pragma once

#include "standins/camhost/NeuralEngine.h"

namespace camhost {

// What the neural engine's programs do here. They are no networks: to the IR camera's program a face is the bounding
// box of the bright samples, and to the others that of each area with the colour of skin.
void findIRFace(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
void findFace(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
// The tracker's: the first notes what each face looks like, and the second scores where in each search crop it is.
void learnFaces(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);
void followFaces(const NeuralEngine::Buffers& buffers, const sOzulMessage& request);

}  // namespace camhost
