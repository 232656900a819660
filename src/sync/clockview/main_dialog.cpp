#include "sync/clockview/main_dialog.h"

#include <QBoxLayout>
#include <QScreen>
#include <utility>

#include "frame/controls.h"
#include "sync/clockview/time_view.h"

namespace qelora::clockview {
namespace {

using namespace std::chrono_literals;

constexpr int kWindowWidth = 492;
constexpr auto kTickPeriod = 250ms;
/// A publisher describes its channels in several steps.
constexpr auto kGatherDelay = 1500ms;
constexpr auto kFitDelay = 200ms;
/// Playback waits for each client to ask for its next block.
constexpr auto kPlaybackWatchPeriod = 4ms;
constexpr auto kLiveWatchPeriod = 100ms;

}  // namespace

int WindowHeightForRows(int rows, int work_area_height) {
  constexpr int kFrameHeight = 40;
  constexpr int kMargin = 10;
  const int least = rows * CMyScrollView::kRowHeight + kFrameHeight;
  return least > work_area_height ? work_area_height : least + kMargin;
}

CClockview_Dlg::CClockview_Dlg()
    : QDialog(nullptr, Qt::Window), view_(frame::Named(new CMyScrollView(port_), "times")) {
  setWindowTitle("Время acqserver");
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->addWidget(view_);

  gather_timer_.setSingleShot(true);
  gather_timer_.setInterval(kGatherDelay);
  gather_timer_.callOnTimeout(this, &CClockview_Dlg::Gather);
  connect(&port_, &dataport::CDataportCtrl::Modify, &gather_timer_, qOverload<>(&QTimer::start));
  connect(&port_, &dataport::CDataportCtrl::FileMode, &gather_timer_, qOverload<>(&QTimer::start));
  port_.Connect();
  Gather();

  const QRect room = screen()->availableGeometry();
  move(room.right() + 1 - kWindowWidth, room.top());
  FitToTable(kWindowWidth);
  // The frame's size is known only once the window has been shown.
  QTimer::singleShot(kFitDelay, this, [this] { FitToTable(kWindowWidth); });
  fit_timer_.setSingleShot(true);
  fit_timer_.setInterval(kFitDelay);
  fit_timer_.callOnTimeout([this] { FitToTable(frameGeometry().width()); });
  connect(view_, &CMyScrollView::RowsChanged, &fit_timer_, qOverload<>(&QTimer::start));

  tick_timer_.callOnTimeout(this, &CClockview_Dlg::Tick);
  tick_timer_.start(kTickPeriod);
  watch_timer_.callOnTimeout(this, &CClockview_Dlg::WatchServer);
  watch_timer_.start(kLiveWatchPeriod);
}

void CClockview_Dlg::Tick() {
  const std::uint32_t zeros = port_.TimeZeros();
  const int count = port_.QuanChan();
  // Another server may have taken the place of a killed one, with as many channels and without a word.
  const bool is_anew = std::exchange(time_zeros_, zeros) != zeros;
  if (std::exchange(channel_count_, count) != count || is_anew) return gather_timer_.start();
  view_->ReadTimes();
}

void CClockview_Dlg::Gather() {
  if (view_->IsHeld()) return gather_timer_.start();
  time_zeros_ = port_.TimeZeros();
  channel_count_ = port_.QuanChan();
  view_->Gather();
}

void CClockview_Dlg::WatchServer() {
  watch_timer_.setInterval(port_.IsFileGPS() ? kPlaybackWatchPeriod : kLiveWatchPeriod);
  if (port_.NumFileUsed(0) == dataport::UseCode::kServerLost) close();
}

void CClockview_Dlg::FitToTable(int outer_width) {
  if (isMaximized()) return;
  const QSize outer(outer_width, WindowHeightForRows(view_->RowCount(), screen()->availableGeometry().height()));
  resize(outer - (frameGeometry().size() - size()));
}

}  // namespace qelora::clockview
