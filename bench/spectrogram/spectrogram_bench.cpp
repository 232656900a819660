#include <QImage>
#include <random>

#include "activex/cgramma/cgramma.h"
#include "activex/heatplot/heatplot_ctrl.h"
#include "support/speed_target.h"

namespace qelora::activex {
namespace {

/// A view of 1200 x 700 that is full of noise.
template <typename View>
class LiveView {
 public:
  explicit LiveView(QSize cells) : noise_(cells.width() + kOffsets) {
    std::normal_distribution<float> level(40, 8);
    for (float& value : noise_) value = level(random_);
    view_.resize(frame_.size());
    view_.SetColumns(cells.width());
    view_.SetRows(cells.height());
    for (int row = 0; row < cells.height(); ++row) Append();
    AppendAndPaint();
  }

  View& view() { return view_; }

  void AppendAndPaint() {
    Append();
    view_.render(&frame_);
  }

 private:
  static constexpr int kOffsets = 10000;

  void Append() { view_.AppendRow(std::span(noise_).subspan(random_() % kOffsets)); }

  std::mt19937 random_{1};
  std::vector<float> noise_;
  QImage frame_{1200, 700, QImage::Format_RGB32};
  View view_;
};

template <typename View>
double FrameRatio(QSize many_cells, QSize few_cells) {
  LiveView<View> many(many_cells);
  LiveView<View> few(few_cells);
  return bench::Ratio([&] { many.AppendAndPaint(); }, [&] { few.AppendAndPaint(); });
}

const bench::SpeedTarget kLongHistory("heatplot: row and frame, 10 million cells / 1 million, more rows", 3, [] {
  return FrameRatio<CHeatplotCtrl>({2000, 5000}, {2000, 500});
});

const bench::SpeedTarget kWideRows("heatplot: row and frame, 10 million cells / 1 million, wider rows", 3, [] {
  return FrameRatio<CHeatplotCtrl>({65536, 152}, {6554, 152});
});

const bench::SpeedTarget kNewRow("heatplot: row and frame / the same with new levels", 0.6, [] {
  LiveView<CHeatplotCtrl> scrolled({1000, 600});
  LiveView<CHeatplotCtrl> coloured({1000, 600});
  return bench::Ratio([&] { scrolled.AppendAndPaint(); },
                      [&] {
                        coloured.view().SetLevelLow(coloured.view().LevelLow() + 0.001);
                        coloured.AppendAndPaint();
                      });
});

const bench::SpeedTarget kSurface("CGramma: row and frame, 10 million cells / 1 million", 2, [] {
  return FrameRatio<CGramma>({2000, 5000}, {2000, 500});
});

}  // namespace
}  // namespace qelora::activex
