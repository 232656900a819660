#include "analysis/common/input_channel.h"

#include <QTimer>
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

bool HasFastChannel(const frame::ChannelList& channels) {
  constexpr float kLowestRateHz = 100;
  for (int index = 0; index < channels.Count(); ++index) {
    if (channels[index].rate_hz >= kLowestRateHz) return true;
  }
  return false;
}

}  // namespace qelora::analysis
