#include "activex/grid/view_window.h"

#include <algorithm>
#include <cmath>

namespace qelora::grid {
namespace {

constexpr double kFewestPointsInView = 5;
constexpr double kFallbackSpan = 100;
constexpr double kFallbackMinSpan = 0.01;

bool IsSpan(double value) {
  return std::isfinite(value) && value > 0;
}

}  // namespace

void ViewWindow::SetXFirst(double x) {
  x_first = std::min(x, x_end - min_span);
  FollowDataRange();
}

void ViewWindow::SetXEnd(double x) {
  x_end = std::max(x, x_first + min_span);
  FollowDataRange();
}

void ViewWindow::SetLeft(double x) {
  left = std::min(std::max(std::isnan(x) ? 0 : x, x_first), x_end - min_span);
  if (left + width > x_end) left = x_end - width;
}

void ViewWindow::SetWidth(double span) {
  width = std::isnan(span) ? kFallbackSpan : span;
  if (left + width > x_end) width = x_end - left;
  width = std::max(width, min_span);
}

void ViewWindow::SetBottom(double y) {
  bottom = std::isnan(y) ? 0 : y;
  if (limit_y) bottom = std::max(std::min(bottom, upper_limit - min_span), lower_limit);
}

void ViewWindow::SetHeight(double span) {
  height = std::isnan(span) ? kFallbackSpan : span;
  if (limit_y) height = std::min(height, upper_limit - lower_limit);
  height = std::max(height, min_span);
}

void ViewWindow::SetLowerLimit(double y) {
  lower_limit = std::min(y, upper_limit - min_span);
  FollowLimits();
}

void ViewWindow::SetUpperLimit(double y) {
  upper_limit = std::max(y, lower_limit + min_span);
  FollowLimits();
}

void ViewWindow::ShowX(chart::Interval x) {
  x = {std::max(x.from, x_first), std::min(x.to, x_end)};
  if (!(x.to > x.from)) return;
  width = std::max(x.to - x.from, min_span);
  left = std::min(x.from, x_end - width);
}

void ViewWindow::ShowY(chart::Interval y) {
  if (limit_y) y = {std::max(y.from, lower_limit), std::min(y.to, upper_limit)};
  if (!(y.to > y.from)) return;
  bottom = y.from;
  height = std::max(y.to - y.from, min_span);
}

void ViewWindow::ScrollX(double share) {
  left += share * width;
  left = share < 0 ? std::max(left, x_first) : std::min(left, x_end - width);
}

void ViewWindow::ScrollY(double share) {
  bottom += share * height;
  if (!limit_y) return;
  bottom = std::max(bottom, lower_limit);
  bottom = std::min(bottom, share > 0 ? upper_limit - height : upper_limit);
}

void ViewWindow::ZoomX(double factor, double anchor, int points) {
  left += width * (1 - factor) * anchor;
  width *= factor;
  if (factor < 1) width = std::max(width, kFewestPointsInView * (x_end - x_first) / points);
  FollowDataRange();
  left = std::min(left, x_end - width);
}

void ViewWindow::ZoomY(double factor) {
  if (ScaleY(factor)) KeepInsideLimits();
}

void ViewWindow::ZoomYFine(double factor) {
  if (!ScaleY(factor) || !limit_y) return;
  FollowLimits();
  if (bottom > upper_limit) bottom = upper_limit - min_span;
}

void ViewWindow::FitY(double low, double high) {
  bottom = low - (high - low) / 10;
  height = (high - low) * 1.2;
  KeepInsideLimits();
}

void ViewWindow::Repair() {
  for (double* origin : {&x_first, &left, &bottom, &lower_limit}) {
    if (!std::isfinite(*origin)) *origin = 0;
  }
  if (!IsSpan(min_span)) min_span = kFallbackMinSpan;
  if (!IsSpan(width)) width = min_span;
  if (!IsSpan(height)) height = min_span;
  if (!IsSpan(x_end - x_first)) x_end = x_first + min_span;
  if (!(upper_limit > lower_limit)) upper_limit = lower_limit + min_span;
}

void ViewWindow::FollowDataRange() {
  left = std::max(left, x_first);
  width = std::min(width, x_end - x_first);
}

void ViewWindow::FollowLimits() {
  bottom = std::max(bottom, lower_limit);
  height = std::min(height, upper_limit - lower_limit);
}

bool ViewWindow::ScaleY(double factor) {
  if (factor < 1 && height < min_span) return false;
  bottom += height * (1 - factor) / 2;
  height *= factor;
  return true;
}

void ViewWindow::KeepInsideLimits() {
  if (!limit_y) return;
  height = std::min(height, upper_limit - lower_limit);
  bottom = std::max(std::min(bottom, upper_limit - height), lower_limit);
}

}  // namespace qelora::grid
