#include "activex/progress/progress_ctrl.h"

#include <QPainter>
#include <algorithm>

namespace qelora::activex {
namespace {

constexpr int kFirstStepMs = 30;
constexpr int kStepsInPass = 80;
constexpr int kBlocksInTrack = 4;

}  // namespace

CDQxProgress::CDQxProgress(QWidget* parent) : QWidget(parent) {
  timer_.setInterval(kFirstStepMs);
  timer_.callOnTimeout(this, [this] {
    step_ = (step_ + 1) % kStepsInPass;
    update(Track());
  });
}

void CDQxProgress::SetStepMs(int milliseconds) {
  timer_.setInterval(std::max(milliseconds, 1));
}

void CDQxProgress::paintEvent(QPaintEvent* /*event*/) {
  QPainter painter(this);
  const QRect inside = Track().adjusted(1, 1, -1, -1);
  painter.fillRect(Track(), palette().dark());
  painter.fillRect(inside, palette().base());
  // What leaves on the right comes in again on the left.
  const QRect block(inside.x() + inside.width() * step_ / kStepsInPass, inside.y(), inside.width() / kBlocksInTrack,
                    inside.height());
  for (const int shift : {0, -inside.width()}) {
    painter.fillRect(block.translated(shift, 0) & inside, FromOleColor(bar_color_));
  }
}

void CDQxProgress::showEvent(QShowEvent* /*event*/) {
  step_ = 0;
  timer_.start();
}

void CDQxProgress::hideEvent(QHideEvent* /*event*/) {
  timer_.stop();
}

QRect CDQxProgress::Track() const {
  const int thickness = std::min(height(), sizeHint().height());
  return {0, (height() - thickness) / 2, width(), thickness};
}

}  // namespace qelora::activex
