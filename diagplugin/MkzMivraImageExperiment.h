#pragma once

#include <vector>

#include "diagplugin/MkzMivraImageStream.h"
#include "standins/hostrt/mokrusel/MkzExperiment.h"

// Collects images of the sensor module on the calling thread's run loop. Owned by a shared_ptr.
class MkzMivraImageExperiment final : public MkzExperiment,
                                      public MkzMivraImageStreamDelegate,
                                      public std::enable_shared_from_this<MkzMivraImageExperiment> {
 public:
  MkzDescription experimentDescription() const override;
  bool setupWithParameters(const hostrt::Value& parameters, const hostrt::Value& host, hostrt::Error* error) override;
  std::optional<MkzExperimentResult> run(hostrt::Error* error) override;

  void handleImage(const MkzMivraQuorselImage& image) override;
  void streamDidError(const hostrt::Error& error) override;

 private:
  hostrt::RunLoop::Outcome collect();
  MkzExperimentResult buildResult() const;

  std::shared_ptr<MkzMivraImageStream> stream_;
  std::vector<MkzMivraQuorselImage> images_;
  std::uint64_t imagesToCapture_ = 0;
  std::uint64_t timeoutInSeconds_ = 0;
  std::optional<hostrt::Error> asyncError_;
  std::shared_ptr<hostrt::RunLoop> runLoop_;
};
