#pragma once

// Operations of the camera firmware return 0 on success and kFailed on failure, unless their header says otherwise.
inline constexpr int kFailed = ~0;
