#pragma once

// The driver of the back-end scaler. There is none yet; it will set these, which are called around a suspension.
class CISPBESProcDrv {
 public:
  using Function = void (*)();
  inline static constinit Function suspendFunc = nullptr;
  inline static constinit Function resumeFunc = nullptr;
};
