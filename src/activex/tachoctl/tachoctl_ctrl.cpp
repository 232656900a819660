#include "activex/tachoctl/tachoctl_ctrl.h"

#include <algorithm>
#include <cmath>

#include "activex/tachoctl/dial_face.h"

namespace qelora::activex {
namespace {

constexpr std::chrono::milliseconds kMotionPeriod(20);
constexpr double kDegreesPerPeriod = 2;
constexpr double kArrivalDegrees = 1;
constexpr int kLargestMultiplier = 100000;
constexpr int kLongestText = 32;

void CentreDial(QPainter& painter, const QSizeF& box) {
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(box.width() / 2, box.height() / 2);
  const double scale = std::min(box.width(), box.height()) / kDialSize;
  painter.scale(scale, scale);
}

}  // namespace

CTachoctlCtrl::CTachoctlCtrl(QWidget* parent) : QWidget(parent) {
  motion_.setInterval(kMotionPeriod);
  connect(&motion_, &QTimer::timeout, this, &CTachoctlCtrl::MoveNeedle);
}

void CTachoctlCtrl::SetCurrValue(float value) {
  value_ = value;
  Aim();
}

void CTachoctlCtrl::SetMultiplier(int multiplier) {
  multiplier_ = std::clamp(multiplier, 1, kLargestMultiplier);
  Aim();
}

void CTachoctlCtrl::Format(int real, int fractional) {
  text_width_ = std::clamp(real, 0, kLongestText);
  text_decimals_ = std::clamp(fractional, 0, kLongestText);
}

QString CTachoctlCtrl::ValueText() const {
  return QString("%1").arg(value_, text_width_, 'f', text_decimals_);
}

QSize CTachoctlCtrl::sizeHint() const {
  return QSizeF(kDialSize, kDialSize).toSize();
}

void CTachoctlCtrl::paintEvent(QPaintEvent*) {
  if (const QSize pixels = size() * devicePixelRatio(); face_.size() != pixels) {
    face_ = QPixmap(pixels);
    face_.setDevicePixelRatio(devicePixelRatio());
    face_.fill(Qt::transparent);
    QPainter painter(&face_);
    CentreDial(painter, size());
    DrawDialFace(painter);
  }
  QPainter painter(this);
  painter.drawPixmap(0, 0, face_);
  CentreDial(painter, size());
  DrawDialTexts(painter, QString("x %1").arg(multiplier_), ValueText());
  DrawDialNeedle(painter, needle_degrees_);
}

void CTachoctlCtrl::Aim() {
  const double degrees = std::min(value_ * kDialSweepDegrees / kDialTopNumber / multiplier_, kDialSweepDegrees);
  if (std::isfinite(degrees)) target_degrees_ = degrees;
  if (!motion_.isActive() && needle_degrees_ != target_degrees_) motion_.start();
  update();
}

void CTachoctlCtrl::MoveNeedle() {
  const double remaining = target_degrees_ - needle_degrees_;
  if (std::abs(remaining) > kDegreesPerPeriod + kArrivalDegrees) {
    needle_degrees_ += std::copysign(kDegreesPerPeriod, remaining);
  } else {
    needle_degrees_ = target_degrees_;
    motion_.stop();
  }
  update();
}

}  // namespace qelora::activex
