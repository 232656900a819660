#include "recording/reader/level_graph.h"

#include <algorithm>
#include <cmath>

namespace qelora::reader {
namespace {

constexpr activex::OleColor kDarkRed = 128;
constexpr int kSteps = 1;
constexpr int kAlternatingSign = 1;
constexpr double kMargin = 0.2;  ///< Above and below the curves, as a part of their swing.

}  // namespace

LevelGraph::LevelGraph(QWidget* parent) : CGridCtrl(parent) {
  SetNumber(2);
  FormatX("Время %5.0f сек");
  for (int curve = 0; const char* format : {"Макс %7.2f", "Мин %7.2f"}) {
    SetInd(curve++);
    SetValid(1);
    SetClrGrf(kDarkRed);
    FormatY(format);
    SetTypeLine(kSteps);
    SetTypeGrf(kAlternatingSign);
  }

  const auto choose = [this] { emit PositionChosen(Px() * seconds_per_point_); };
  connect(this, &CGridCtrl::MouseUp, this, choose);
  connect(this, &CGridCtrl::MouseWheel, this, choose);
}

void LevelGraph::Measure(const RecordedChannel& channel) {
  level_thread_ = {};
  results_.Clear();
  level_thread_ = std::jthread([this, channel](const std::stop_token& stop) {
    if (std::optional<Levels> levels = MeasureLevels(channel, stop)) results_.Post(std::move(*levels));
  });
}

void LevelGraph::ShowPosition(int position_s) {
  SetPx(position_s / seconds_per_point_);
}

void LevelGraph::OnLevelsReady(const Levels& levels) {
  seconds_per_point_ = levels.seconds_per_point;
  SetSize(static_cast<int>(levels.maxima.size()));
  SetXfirst(0);
  SetXend(Size() * seconds_per_point_);
  SetMathlx(0);
  SetMathdx(Xend());
  SetMathlx(0);
  FitLevels(levels);
  SetPx(0);
  SetInd(0);
  Paint(levels.maxima);
  SetInd(1);
  Paint(levels.minima);
}

void LevelGraph::FitLevels(const Levels& levels) {
  const double lowest = std::ranges::min(levels.minima);
  const double swing = std::ranges::max(levels.maxima) - lowest;
  if (swing < 0 || !std::isfinite(swing)) return;
  SetMathly(lowest - kMargin * swing);
  if (swing > 0) SetMathdy((1 + 2 * kMargin) * swing);
}

}  // namespace qelora::reader
