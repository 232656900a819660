#include "recording/common/progress_ctrl_ex.h"

#include <QPainter>

namespace qelora::recording {
namespace {

constexpr int kTraySize = 32;
constexpr int kTrayBarHeight = 8;
constexpr QColor kRunningColor(120, 210, 120);
constexpr QColor kPausedColor(240, 200, 40);

}  // namespace

CProgressCtrlEx::CProgressCtrlEx(QWidget* parent) : QProgressBar(parent) {
  setTextVisible(false);
  setValue(0);
  // A light bar, so that the one colour of the text can be read on both its parts.
  QPalette colors = palette();
  colors.setColor(QPalette::Highlight, kRunningColor);
  setPalette(colors);

  tray_.setContextMenu(&tray_menu_);
  connect(&tray_, &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
    if (reason != QSystemTrayIcon::Trigger || !window()->isVisible()) return;
    window()->showNormal();
    window()->activateWindow();
  });
}

void CProgressCtrlEx::SetCaption(const QString& caption) {
  caption_ = caption;
  tray_.setToolTip(caption);
  update();
}

void CProgressCtrlEx::SetPos(int position) {
  const TrayState state = position == 0 ? TrayState::kNoProgress : TrayState::kNormal;
  position = std::clamp(position, minimum(), maximum());
  if (position == value() && state == tray_state_) return;
  setValue(position);
  ShowInTray(state);
}

void CProgressCtrlEx::SetRange(int upper) {
  setRange(0, std::max(upper, 1));  // An empty range would start the marquee.
  SetPos(0);
}

void CProgressCtrlEx::SetPaused() {
  ShowInTray(TrayState::kPaused);
}

void CProgressCtrlEx::AddTrayButton(QAction* action) {
  tray_menu_.addAction(action);
}

void CProgressCtrlEx::paintEvent(QPaintEvent* event) {
  QProgressBar::paintEvent(event);
  QPainter painter(this);
  painter.setFont(window()->font());
  painter.drawText(rect(), Qt::AlignCenter | Qt::TextSingleLine, caption_);
}

void CProgressCtrlEx::showEvent(QShowEvent* event) {
  QProgressBar::showEvent(event);
  ShowInTray(tray_state_);
}

void CProgressCtrlEx::ShowInTray(TrayState state) {
  tray_state_ = state;
  if (tray_menu_.isEmpty() || !isVisible() || !QSystemTrayIcon::isSystemTrayAvailable()) return;
  tray_.setIcon(TrayPicture());
  tray_.show();
}

QIcon CProgressCtrlEx::TrayPicture() const {
  QPixmap picture(kTraySize, kTraySize);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  window()->windowIcon().paint(&painter, picture.rect());
  if (tray_state_ != TrayState::kNoProgress) {
    QRect bar(0, kTraySize - kTrayBarHeight, kTraySize, kTrayBarHeight);
    painter.fillRect(bar, Qt::darkGray);
    if (maximum() > 0) bar.setWidth(static_cast<int>(qint64{kTraySize} * value() / maximum()));
    painter.fillRect(bar, tray_state_ == TrayState::kPaused ? kPausedColor : kRunningColor);
  }
  painter.end();
  return picture;
}

}  // namespace qelora::recording
