#pragma once

// The driver of the front-end statistics. There is none yet; it will set this, which is called after a suspension.
class CFEStatsDrv {
 public:
  using Function = void (*)();
  inline static constinit Function resumeFunc = nullptr;
};
