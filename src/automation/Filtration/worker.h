#pragma once

#include <memory>
#include <span>
#include <vector>

#include "automation/Filtration/plan.h"
#include "frame/block_forecast.h"
#include "frame/dataport_thread.h"

namespace qelora::filtration {

/// Reads, filters and publishes the blocks of all filters. Each has a clock of its own, so a source that stalls holds
/// no other back.
class Worker : public frame::CCustomThreadDataport {
 public:
  explicit Worker(dataport::CDataportCtrl& port) : CCustomThreadDataport(port) {}
  ~Worker() override { Stop(); }

  /// Describes the channels and takes the plans over. A filter begins anew only when its design, its source or the
  /// source's time has changed.
  void Configure(std::span<const FilterPlan> plans);
  /// Filter `order[i]` goes on as number i, for each i. Its channel must have done so.
  void Rearrange(std::span<const int> order);
  /// For when a record begins or ends: each filter begins anew at its source's present time, unless it is there
  /// already.
  void Restart();
  void SetTime(double time_s) override;

  /// The owner may ask it at any time for what does not change while it runs.
  const Chain& chain(int filter) const { return *lanes_[filter].chain; }

 private:
  struct Lane {
    void StartAt(double time_s);

    frame::ResultChannel output;
    FilterPlan plan = {};
    automation::BlockClock clock{};
    frame::BlockForecast forecast{};
    std::unique_ptr<Chain> chain = {};
  };

  Next RunPass() override;
  /// How far a filter's source has got, also where that is about to be published anew.
  double SourceTime(const Lane& lane) const;
  bool IsDue(const Lane& lane) const;
  /// False when no block was due.
  bool Serve(Lane& lane);

  std::vector<Lane> lanes_;
  std::vector<float> block_;
  std::vector<double> filtered_;
};

}  // namespace qelora::filtration
