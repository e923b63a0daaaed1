#pragma once

#include "sensfirm/kernel/MVK_printf.h"

// How crash records name an instance of a driver: by its address when it has no name.
inline void _mvk_instance_name(char (&out)[16], const char* name, const void* instance) {
  if (name)
    MVK_snprintf(out, sizeof out, "%s", name);
  else
    MVK_snprintf(out, sizeof out, "%p", instance);
}
