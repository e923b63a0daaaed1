#pragma once

// The states, events and triggers of a capture filter's state machines. The numbers appear in logs.

enum eIcState : int {
  IC_STATE_OFF = 0,
  IC_STATE_WAIT_FRAME = 1,  // Started, and waiting for a frame to end so that the next one can be armed.
  IC_STATE_RESET = 2,
  IC_STATE_NEW_FRAME = 3,
  IC_STATE_FRAME_DMA = 4,     // A frame is in flight and is written to memory.
  IC_STATE_FRAME_NO_DMA = 5,  // A frame is in flight: in standby, on the fly or skipped.
  IC_STATE_FRAME_DONE = 6,
  IC_STATE_CONTEXT_SWITCH = 7,
  IC_STATE_RAW_REPROCESS = 8,
  IC_STATE_RAW_REPROCESS_WAIT = 9,
  IC_STATE_STOPPING = 10,        // Waiting for the frame in flight.
  IC_STATE_STOP_LENS_PARK = 11,  // The last frame is out; waiting for the lens.
  IC_STATE_STOP_SENSOR = 12,     // Waiting for a frame end at which the sensor can be stopped.
  IC_STATE_MIPI_ERROR = 13,
  IC_STATE_ERROR_RECOVERY = 14,
  IC_STATE_IDLE = 15,
  IC_STATE_ARM_MISSED = 16,
  IC_STATE_ARM_MISSED_DMA = 17,
  IC_STATE_OTF_ARMING = 18,  // Waiting for the pipeline to accept an on-the-fly frame.
  IC_STATE_DMA_OTF_ARMING = 19,
  IC_STATE_STOP_IDLE_PARK = 20,  // No frame was in flight; waiting for the lens.
  IC_STATE_STOP_OTF_ARMING = 21,
  IC_STATE_STOP_ARM_MISSED = 22,
  IC_STATE_SYNC_RECOVERY = 23,
  IC_STATE_STOP_OTF_DRAIN = 24,
  IC_STATE_STOP_DRAIN = 25,         // Channel 3: the last frame has ended; waiting for its DMA.
  IC_STATE_STOP_PENDING_PREP = 26,  // Waiting for the start task.
};

enum eIcEvent : int {
  IC_EVENT_START = 0,
  IC_EVENT_STOP = 1,
  IC_EVENT_RESET = 2,
  IC_EVENT_COMMAND = 3,
  IC_EVENT_COMMANDS_DONE = 4,
  IC_EVENT_TRIGGER = 5,
  IC_EVENT_NO_RAW_BUFFER = 7,
  IC_EVENT_SKIP_FRAME = 8,
  IC_EVENT_GO_STANDBY = 9,
  IC_EVENT_GO_DMA = 10,
  IC_EVENT_GO_OTF = 11,
  IC_EVENT_GO_DMA_OTF = 12,
  IC_EVENT_GO_SIF_DMA = 13,
  IC_EVENT_ARM_MISSED_DMA = 14,
  IC_EVENT_ARM_MISSED = 15,
  IC_EVENT_RAW_REPROCESS_REQUEST = 16,
  IC_EVENT_RAW_REPROCESS_GO = 17,
  IC_EVENT_RAW_REPROCESS_DONE = 18,
  IC_EVENT_FRAME_END = 19,
  IC_EVENT_DMA_DONE = 21,
  IC_EVENT_MIPI_ERROR = 22,
  IC_EVENT_FRAME_DONE_TIMEOUT = 23,
  IC_EVENT_SETUP = 24,
  IC_EVENT_NEXT_FRAME = 25,
  IC_EVENT_LENS_PARKED = 26,
  IC_EVENT_RECOVERY_DONE = 27,
  IC_EVENT_CONTEXT_SWITCH = 28,
  IC_EVENT_CONTEXT_SWITCH_DONE = 29,
  IC_EVENT_TEARDOWN = 30,
  IC_EVENT_ACK_READY = 31,
  IC_EVENT_FRAME_START = 32,
  IC_EVENT_SYNC_LOST = 33,
  IC_EVENT_OTF_STOPPED = 34,
  IC_EVENT_STREAMING_ON = 35,
  IC_EVENT_STREAMING_FAILED = 36,
  IC_EVENT_FRAME_COMPLETE = 37,
  IC_EVENT_FRAME_END_DRAIN = 38,
  IC_EVENT_STOP_DEFERRED = 39,
};

// The trigger semaphores of a capture filter. When several are signalled, the task serves the lowest first.
enum eIcTrigger : int {
  IC_TRIGGER_ACK_READY = 0,
  IC_TRIGGER_ACK_READY2 = 1,
  IC_TRIGGER_AXI_ERROR = 2,
  IC_TRIGGER_SIF_ERROR = 3,
  IC_TRIGGER_MIPI_ERROR = 4,
  IC_TRIGGER_IGNORED = 5,
  IC_TRIGGER_NOT_ARMED = 6,
  IC_TRIGGER_RISING_VSYNC = 7,
  IC_TRIGGER_NON_IMAGE_DATA = 8,
  IC_TRIGGER_SIDEBAND_PACKET = 9,
  IC_TRIGGER_FALLING_VSYNC = 10,
  IC_TRIGGER_DMA_DONE = 11,
  IC_TRIGGER_FLASH_TIMER = 12,
  IC_TRIGGER_OIS_FSM = 13,
  IC_TRIGGER_OIS_LOOP_RATE = 14,
  IC_TRIGGER_FRAME_TIMEOUT = 15,
  IC_TRIGGER_OIS_SAMPLE = 16,
  IC_TRIGGER_FOCUS_FSM = 17,
  IC_TRIGGER_START_DONE = 18,
  IC_TRIGGER_APS_FSM = 19,
  IC_TRIGGER_APS_SAMPLE = 20,
  IC_TRIGGER_SIDEBAND_ERROR = 21,
  IC_TRIGGER_STROBE = 22,
  IC_TRIGGER_DEPTH_PROJECTOR = 23,
  IC_TRIGGER_PROJECTOR_TIMER = 24,
  IC_TRIGGER_THUMBNAIL_RELEASE = 25,
  IC_TRIGGER_SENSOR_BOOT_DONE = 26,
  IC_TRIGGER_TOF_FSYNC_TIMER = 27,
  IC_TRIGGER_PAIR_WATCHDOG = 28,  // Served by the camera's pair.
  IC_TRIGGER_TOF_BANK_TIMER = 29,
  IC_TRIGGER_COUNT = 30,  // Also stands for a semaphore that is not one of the filter's.
};

// What a sender whose reply was deferred is waiting for. Each kind is released on its own.
enum class eIcReply : int { Stop, StreamingStart, StreamingMode, CapturePrepare, Replay, SensorBoot, DeviceReady };

enum eFlashState : int {
  kFlashOff = 0,
  kFlashRequested = 1,
  kFlashCoolDown = 2,
  kFlashCoolDownRequested = 3,
  kFlashPreflash1 = 4,
  kFlashPreflash2 = 5,
  kFlashPreflashDone = 6,
  kFlashMainDelayDone = 7,
  kFlashMainAE = 8,
  kFlashMainAEApplied = 9,
  kFlashMainWaitApply = 10,
  kFlashMainSet = 11,
  kFlashMain1 = 12,
  kFlashMain2 = 13,
};

enum class eFlashEvent : int {
  Request = 0,
  MainFramesDone = 1,
  FrameStart = 2,
  FrameEnd = 3,
  StartPreflash2 = 4,
  AEResult = 5,
  AFResult = 6,
  AWBResult = 7,
  SettingsApplied = 8,
  PreflashDone = 9,
  Timer = 10,
  MainFlash1Done = 11,
  Cancel = 12,
  MainAEDone = 13,
  SceneMeasured = 14,
};

// The machine that carries out one switch of the sensor's context.
enum eCsState : int { kCsIdle = 0, kCsSwitching = 1, kCsWaitFrames = 2, kCsWaitIsp = 3, kCsRequested = 4 };

enum class eCsEvent : int {
  Start = 0,
  CountdownExpired = 1,
  Stop = 2,
  IspConfigured = 3,
  IspConfiguredWaitFrames = 4,
  Request = 5,
  FrameEnd = 19,
};

// The machine that decides which context the sensor should be in.
enum eCtxState : int {
  kCtxNormal = 0,
  kCtxLowLight = 1,
  kCtxAEHighFps = 2,
  kCtxHighFpsPending = 3,
  kCtxHighFps = 4,
  kCtxNormalPending = 5,
  kCtxLowLightHighFps = 6,
  kCtxFullRes = 7,
};

enum class eCtxEvent : int {
  LowLight = 0,
  Normal = 1,
  HighFpsWhenDrained = 2,
  HighFps = 3,
  NormalWhenDrained = 4,
  Back = 5,
  NoSwitchNeeded = 6,
  Stop = 7,
  AEHighFps = 8,
  FullResStill = 9,
  StillDone = 10,
};

enum eOisState : int { kOisIdle = 0, kOisBusy = 1, kOisReady = 2 };
enum class eOisEvent : int { Start = 0, Stop = 1, DeviceReady = 2, SampleTick = 3 };

enum eApsState : int { kApsIdle = 0, kApsBusy = 1, kApsReady = 2 };
enum class eApsEvent : int { Start = 0, Stop = 1, DeviceReady = 2, SampleTick = 3 };

enum eReplayState : int { kReplayIdle = 0, kReplayRunning = 1, kReplayRequestPending = 2 };
enum class eReplayEvent : int { Request = 0, Done = 1, Stop = 2 };
