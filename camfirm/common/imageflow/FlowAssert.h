#pragma once

// Stops the firmware, like FFW_ASSERT, for conditions whose text comes from a table or from the caller.
void FlowAssert(bool condition, const char* text, int line = __builtin_LINE());
