#include "recording/reader/level_graph.h"

#include <algorithm>
#include <cmath>

#include "frame/value_format.h"

namespace qelora::reader {
namespace {

constexpr activex::OleColor kDarkRed = 128;
constexpr int kSteps = 1;
constexpr int kAlternatingSign = 1;
constexpr int kFewestDecimals = 2;
constexpr double kReadShare = 0.001;     ///< Of the largest level: what the read-outs must tell apart.
constexpr double kSmallestSpan = 1e-12;  ///< A unit such as m/s or Pa may be large.
constexpr double kMargin = 0.2;          ///< Above and below the curves, as a part of their swing.

}  // namespace

LevelGraph::LevelGraph(QWidget* parent) : CGridCtrl(parent) {
  SetNumber(2);
  SetUporDelta(kSmallestSpan);
  FormatX("Время %5.0f сек");
  for (int curve = 0; curve < 2; ++curve) {
    SetInd(curve);
    SetClrGrf(kDarkRed);
    SetTypeLine(kSteps);
    SetTypeGrf(kAlternatingSign);
  }

  ShowCurves(false);
  FormatLevels(kFewestDecimals);
  const auto choose = [this] { emit PositionChosen(Px() * seconds_per_point_); };
  connect(this, &CGridCtrl::MouseUp, this, choose);
  connect(this, &CGridCtrl::MouseWheel, this, choose);
}

void LevelGraph::Measure(const RecordedChannel& channel) {
  if (channel == measured_) return;
  level_thread_ = {};
  results_.Clear();
  measured_ = channel;
  // A record that still runs has only become longer.
  ShowCurves(shown_ && channel.samples_path == shown_->samples_path && channel.start == shown_->start);
  if (channel == shown_) return;
  level_thread_ = std::jthread(
      [this, channel](const std::stop_token& stop) { results_.Post(MeasureLevels(channel, stop).value_or(Levels())); });
}

void LevelGraph::ShowPosition(int position_s) {
  SetPx(position_s / seconds_per_point_);
}

void LevelGraph::OnLevelsReady(const Levels& levels) {
  if (levels.maxima.empty()) {
    measured_ = {};
    return;
  }
  shown_ = measured_;
  ShowCurves(true);
  seconds_per_point_ = levels.seconds_per_point;
  SetSize(static_cast<int>(levels.maxima.size()));
  SetXfirst(0);
  SetXend(Size() * seconds_per_point_);
  ShowX(0, Xend());
  FitLevels(levels);
  SetPx(0);
  SetInd(0);
  Paint(levels.maxima);
  SetInd(1);
  Paint(levels.minima);
}

void LevelGraph::ShowCurves(bool shown) {
  for (int curve = 0; curve < Number(); ++curve) {
    SetInd(curve);
    SetValid(shown);
  }
}

void LevelGraph::FormatLevels(int decimals) {
  for (int curve = 0; const char* name : {"Макс", "Мин"}) {
    SetInd(curve++);
    FormatY(QString::asprintf("%s %%7.%df", name, decimals));
  }
}

void LevelGraph::FitLevels(const Levels& levels) {
  const double lowest = chart::MinMax(levels.minima).min;
  const double highest = chart::MinMax(levels.maxima).max;
  const double swing = highest - lowest;
  if (!std::isfinite(swing)) return;
  const double largest = std::max(std::abs(lowest), std::abs(highest));
  FormatLevels(
      std::max(kFewestDecimals, frame::DigitsFor(largest, kReadShare * largest, frame::kChartDigits).decimals));
  SetMathly(lowest - kMargin * swing);
  if (swing > 0) SetMathdy((1 + 2 * kMargin) * swing);
}

}  // namespace qelora::reader
