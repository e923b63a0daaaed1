#pragma once

// The endless loop after an assertion: stops the calling task for ever, and nothing else.
[[noreturn]] void CpuStop();
