#pragma once

#include "camfirm/filters/Algorithm/3A/CLSC.h"

struct LocalStatistics;
struct sMetaData;

// Lens shading that also adapts to the statistics: it measures the colour ratios of their thumbnail, and starts a
// search among the candidate corrections whenever enough blocks seem to show one grey surface.
class CLSC2 : public CLSC {
 public:
  CLSC2(const char* name, CObject* parent, int priority);

  int ALS2ProfileSet(const sCIspCmdChAls2ProfileSet* profiles) override;  // They are copied.

  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 private:
  struct Handlers;

  void StatisticsProcess(const LocalStatistics& statistics, const sMetaData& meta);
};
