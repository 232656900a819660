#include <QPainter>

#include "activex/polar/polar_ctrl.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora::polar {
namespace {

/// The period of a gear of 40 teeth, with so much noise on it.
double FrameOverPolyline(float noise) {
  constexpr int kPoints = 131'072;
  std::vector<float> values = test::SineBlock(kPoints, 40.0 / kPoints, 1, 0, 3);
  std::ranges::transform(values, test::GaussianNoise(kPoints), values.begin(),
                         [=](float value, float error) { return value + noise * error; });
  CPolarCtrl plot;
  plot.resize(700, 700);
  plot.SetSize(kPoints);
  plot.Paint(values);
  const Disc disc = plot.CurrentDisc();
  QPolygonF points;
  for (int i = 0; i < kPoints; ++i) points << disc.At(kTurnDegrees * i / kPoints, disc.RadiusOf(values[i]));
  QImage screen(plot.size(), QImage::Format_RGB32);
  return bench::Ratio(
      [&] {
        plot.Paint(values);
        plot.render(&screen);
      },
      [&] { QPainter(&screen).drawPolyline(points); });
}

const bench::SpeedTarget kNoisyFrame("polar: loading and a frame of 131072 noisy points / drawPolyline", 0.08,
                                     [] { return FrameOverPolyline(0.2f); });
const bench::SpeedTarget kSmoothFrame("polar: the same for a smooth curve", 1.0 / 3,
                                      [] { return FrameOverPolyline(0); });

}  // namespace
}  // namespace qelora::polar
