#pragma once

#include <memory>

#include "diagplugin/MkzMivraQuorselImage.h"
#include "standins/hostrt/Error.h"
#include "standins/hostrt/RunLoop.h"
#include "standins/hostrt/tavrosk/TvkQuarnHIDDeviceInterface.h"

class MkzMivraImageStreamDelegate {
 public:
  virtual void handleImage(const MkzMivraQuorselImage& image) = 0;
  virtual void streamDidError(const hostrt::Error& error) = 0;  // the stream has closed itself

 protected:
  ~MkzMivraImageStreamDelegate() = default;
};

// The sensor module, forced to be awake and to send images only. Owned by a shared_ptr and used on its run loop's
// thread.
class MkzMivraImageStream : public std::enable_shared_from_this<MkzMivraImageStream> {
 public:
  bool openWithRunLoop(std::shared_ptr<hostrt::RunLoop> runLoop, hostrt::Error* error);
  void close();  // more than once does no harm

  void setDelegate(std::weak_ptr<MkzMivraImageStreamDelegate> delegate) { delegate_ = std::move(delegate); }

 private:
  bool configure(hostrt::Error* error);
  void processInputReport(std::uint32_t reportID, const TvkQuarnHIDDeviceInterface::Report& data,
                          const std::optional<hostrt::Error>& error);

  std::shared_ptr<TvkQuarnHIDDeviceInterface> hidDevice_;
  std::shared_ptr<hostrt::RunLoop> runLoop_;
  std::weak_ptr<MkzMivraImageStreamDelegate> delegate_;
};
