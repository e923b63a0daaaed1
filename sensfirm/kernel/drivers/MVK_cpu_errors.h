#pragma once

// Has the processor go on after a system error of its own that comes while the host doesn't listen.
void _mvk_cpu_watch_errors();
