#pragma once

#include <QWidget>
#include <atomic>

#include "frame/block_reader.h"
#include "frame/result_queue.h"

namespace qelora::analysis {

/// A window's title. While the next result is long in coming, since a gap still lies in its block, it says so.
class WaitingTitle {
 public:
  /// `window` outlives it.
  explicit WaitingTitle(QWidget& window) : window_(window) {}

  /// The title without that.
  void Set(const QString& title);
  const QString& text() const { return title_; }

  /// How long the next result will take. May be called from any thread, with every block.
  void Expect(double seconds);

 private:
  void Show(int seconds);

  QWidget& window_;
  QString title_;
  /// 0 while there is nothing to tell.
  int shown_s_ = 0;
  std::atomic<int> expected_s_ = 0;
  frame::ResultQueue<int> waits_{frame::Delivery::kLatest, this, &WaitingTitle::Show};
};

/// How long blocks like this one will still hold the gap that it holds; 0 without one.
double SecondsToWholeBlock(const frame::Block& block);

}  // namespace qelora::analysis
