#pragma once

#include <string_view>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"

// What the plug-in adds to texts and errors for its host, which finds these functions by their names.
extern "C" {

// No character but letters and digits, of any script; true of the empty text.
[[gnu::visibility("default")]] bool isAlphaNumeric(std::string_view text);

// "message", "code", "domain" and, if there is one, "underlying-error" in the same form.
[[gnu::visibility("default")]] hostrt::Value dictionaryRepresentation(const hostrt::Error& error);
}
