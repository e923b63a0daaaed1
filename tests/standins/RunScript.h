#pragma once

#include <sstream>
#include <string>

#include "standins/script/Interpreter.h"

// What the script printed, or the error that ended it. The interpreter prints into `transcript`.
inline std::string runScript(script::Interpreter& interpreter, std::ostringstream& transcript,
                             const std::string& script) {
  transcript.str("");
  std::istringstream lines(script);
  try {
    interpreter.run(lines, "test");
  } catch (const script::Error& error) {
    return error.what();
  }
  return transcript.str();
}
