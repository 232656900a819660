#include "analysis/common/input_channel.h"

#include <QTimer>
#include <algorithm>
#include <utility>

#include "activex/levelbar/levelbar_ctrl.h"
#include "frame/controls.h"

namespace qelora::analysis {

QWidget* NewInputLevelBar(std::function<double()> level, const QString& tool_tip) {
  constexpr std::chrono::milliseconds kPeriod{100};
  auto* bar = frame::Named(new activex::CLevelbarCtrl, "input_level", tool_tip);
  bar->setFixedHeight(bar->sizeHint().height());
  auto* timer = new QTimer(bar);
  QObject::connect(timer, &QTimer::timeout, bar, [bar, level = std::move(level)] {
    if (bar->isVisible()) bar->SetLevel(level());
  });
  timer->start(kPeriod);
  return bar;
}

std::chrono::milliseconds PollIntervalFor(double step_s, bool is_playback) {
  constexpr double kUsualMs = 20;
  constexpr double kLongestMs = 100;
  const double half_step_ms = 1000 * step_s / 2;
  return std::chrono::milliseconds(
      static_cast<int>(is_playback ? kUsualMs : std::clamp(half_step_ms, kUsualMs, kLongestMs)));
}

bool HasFastChannel(const frame::ChannelList& channels) {
  constexpr float kLowestRateHz = 100;
  for (int index = 0; index < channels.Count(); ++index) {
    if (channels[index].rate_hz >= kLowestRateHz) return true;
  }
  return false;
}

}  // namespace qelora::analysis
