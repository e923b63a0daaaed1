#pragma once

#include "standins/senshost/ServiceCommands.h"

namespace senshost {

// What the microphone hears, what the haptic port has sent, and the properties of the audio nodes.
void addAudioCommands(script::Interpreter& interpreter, Host& host, const AskService& ask);

}  // namespace senshost
