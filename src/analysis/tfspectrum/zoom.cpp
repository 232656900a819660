#include "analysis/tfspectrum/zoom.h"

#include <algorithm>
#include <cmath>

namespace qelora::tfspectrum {

Zoom::Zoom(const Geometry& geometry, Transform transform)
    : geometry_(geometry), heterodyne_(geometry), history_(kHistoryCapacity) {
  if (!geometry.GivesRows()) return;
  kernel_.emplace(transform, geometry.TransformLength());
  newest_.resize(geometry.TransformLength());
}

std::vector<float> Zoom::Process(std::span<const float> samples) {
  const int row_length = geometry_.RowLength();
  std::vector<float> rows;
  heterodyne_.Feed(samples);
  while (const std::optional<std::complex<float>> sample = heterodyne_.Next()) {
    history_[samples_++ % kHistoryCapacity] = *sample;
    for (; IsRowDue(); ++rows_) {
      for (int i = 0; i < std::ssize(newest_); ++i) newest_[i] = Remembered(samples_ - std::ssize(newest_) + i);
      rows.resize(rows.size() + row_length);
      kernel_->MakeRow(newest_, std::span(rows).last(row_length));
    }
  }
  return rows;
}

bool Zoom::IsRowDue() const {
  return kernel_ && (samples_ - std::ssize(newest_)) * Geometry::kRowsInWindow >= rows_ * window_length_;
}

void Zoom::Reset() {
  heterodyne_.Reset();
  samples_ = rows_ = 0;
}

double Zoom::NewestRowSeconds() const {
  const double steps = static_cast<double>(rows_ - 1) * window_length_ / Geometry::kRowsInWindow;
  return (geometry_.TransformLength() + steps) / geometry_.BasebandRateHz();
}

int Zoom::Countdown() const {
  if (!kernel_) return 0;
  const auto whole_seconds = [this](double samples) { return std::floor(samples / geometry_.BasebandRateHz()); };
  const double left_s = whole_seconds(geometry_.TransformLength()) - whole_seconds(static_cast<double>(samples_));
  return static_cast<int>(std::clamp(left_s, 0.0, 1e9));
}

Trace Zoom::NewestTrace(double interval_s) const {
  constexpr double kRoundingSlack = 1e-6;
  const double rate_hz = geometry_.BasebandRateHz();
  const auto held = static_cast<double>(std::min<std::int64_t>(samples_, kHistoryCapacity));
  const auto length = static_cast<std::int64_t>(std::min(held, rate_hz * interval_s + kRoundingSlack));

  Trace trace{.re = {}, .im = {}, .seconds = std::min(held / rate_hz, interval_s)};
  for (std::int64_t sample = samples_ - length; sample < samples_; ++sample) {
    trace.re.push_back(Remembered(sample).real());
    trace.im.push_back(Remembered(sample).imag());
  }
  return trace;
}

}  // namespace qelora::tfspectrum
