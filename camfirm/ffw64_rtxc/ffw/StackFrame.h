#pragma once

// The image's build refuses functions with stack frames over 2 KB. These macros enclose an exception; a comment beside
// them names the tasks that call the function, whose stacks must have room for it.
#define LARGE_STACK_FRAME_BEGIN _Pragma("GCC diagnostic push") _Pragma("GCC diagnostic ignored \"-Wstack-usage=\"")
#define LARGE_STACK_FRAME_END _Pragma("GCC diagnostic pop")
