#pragma once

#include <thread>

#include "activex/grid/grid_ctrl.h"
#include "frame/result_queue.h"
#include "recording/reader/levels.h"

namespace qelora::reader {

/// A channel's level against time, with the playback position for a cursor.
class LevelGraph : public grid::CGridCtrl {
  Q_OBJECT

 public:
  explicit LevelGraph(QWidget* parent = nullptr);

  /// Measures the channel on a thread of its own and gives up the one before. Until its curves are ready there are
  /// none, nor when that fails. Does nothing for the channel that is being measured or has been.
  void Measure(const RecordedChannel& channel);
  void ShowPosition(int position_s);

 signals:
  /// The user has clicked or turned the wheel.
  void PositionChosen(int position_s);

 private:
  void OnLevelsReady(const Levels& levels);
  void ShowCurves(bool shown);
  void FormatLevels(int decimals);
  void FitLevels(const Levels& levels);

  int seconds_per_point_ = 1;
  RecordedChannel measured_;              ///< Or about to be; blank when that has failed.
  std::optional<RecordedChannel> shown_;  ///< Whose curves the chart has, shown or not.
  frame::ResultQueue<Levels> results_{frame::Delivery::kLatest, this, &LevelGraph::OnLevelsReady};
  std::jthread level_thread_;
};

}  // namespace qelora::reader
