#include "activex/gauge/scale_painting.h"

#include <algorithm>
#include <cmath>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr double kLabelGap = 3;
constexpr double kBarMargin = 5;

double TickLength(TickKind kind) {
  return kind == TickKind::kFull ? kTickLength : kind == TickKind::kHalf ? 5 : 3;
}

}  // namespace

int CharacterWidth(const QFont& font) {
  constexpr double kHeightPerWidth = 2.3;
  return std::max(1, static_cast<int>(font.pixelSize() / kHeightPerWidth));
}

QString LabelText(double number, int decimals) {
  const QString digits = QString::number(std::abs(number), 'f', decimals);
  return number < 0 && digits.toDouble() != 0 ? "-" + digits : digits;
}

void DrawLabel(QPainter& painter, const QPointF& centre, const QString& text) {
  const QFontMetricsF metrics(painter.font());
  painter.drawText(centre + QPointF(-metrics.horizontalAdvance(text), metrics.capHeight()) / 2, text);
}

void DrawTicks(QPainter& painter, const std::vector<ScaleTick>& ticks, const QLineF& axis, const QPointF& outwards) {
  const double pixel = 1 / painter.device()->devicePixelRatioF();
  const auto pixel_centre = [pixel](double position) { return (std::floor(position / pixel) + 0.5) * pixel; };
  painter.save();
  for (const auto& [fraction, kind] : ticks) {
    // Long ticks are sharp. Tenths stand so close that moving them onto pixels would space them unevenly.
    const bool tenth = kind == TickKind::kTenth;
    QPointF root = axis.pointAt(fraction);
    if (!tenth) root = {pixel_centre(root.x()), pixel_centre(root.y())};
    painter.setRenderHint(QPainter::Antialiasing, tenth);
    painter.setPen(QPen(tenth ? kMutedInk : kInk, tenth ? 0.6 : 1, Qt::SolidLine, Qt::FlatCap));
    painter.drawLine(root, root + outwards * TickLength(kind));
  }
  painter.restore();
}

UnitRow::UnitRow(int exponent, const QString& unit, const QFont& label_font) {
  QFont font = label_font;
  font.setPixelSize(label_font.pixelSize() + 1);
  font.setBold(true);
  font.setItalic(true);
  if (exponent != 0) {
    QFont small = font;
    small.setPixelSize(font.pixelSize() * 3 / 4);
    pieces_.push_back({"x10", font});
    pieces_.push_back({QString::number(exponent) + (unit.isEmpty() ? "" : " "), small, font.pixelSize() * 0.35});
  }
  if (!unit.isEmpty()) pieces_.push_back({unit, font});
}

double UnitRow::Width() const {
  double width = 0;
  for (const Piece& piece : pieces_) width += piece.Width();
  return width;
}

void UnitRow::Draw(QPainter& painter, const QPointF& centre, double squeeze) const {
  painter.save();
  painter.translate(centre);
  painter.scale(squeeze, 1);
  double left = -Width() / 2;
  for (const Piece& piece : pieces_) {
    painter.setFont(piece.font);
    DrawLabel(painter, {left + piece.Width() / 2, -piece.rise_px}, piece.text);
    left += piece.Width();
  }
  painter.restore();
}

VerticalScale::VerticalScale(double min, double max, const QString& unit, const QFont& font, const QSize& size)
    : scale_(Scale::Vertical(min, max, size.height() - font.pixelSize(), font.pixelSize())),
      unit_row_(scale_.Exponent(), unit, font),
      unit_width_(std::min(unit_row_.Width(), size.width() / 2.0)),
      font_(font),
      width_(size.width()) {
  constexpr int kUsualLabelCharacters = 6;
  double column = std::max<double>(kUsualLabelCharacters * CharacterWidth(font), unit_width_ + kLabelGap);
  for (const ScaleLabel& label : scale_.Labels()) {
    column =
        std::max(column, QFontMetricsF(font).horizontalAdvance(LabelText(label.number, label.decimals)) + kLabelGap);
  }
  const double left = std::ceil(column) + kTickLength;
  bar_ = {left, font.pixelSize() / 2.0, std::max(1.0, width_ - kBarMargin - left),
          std::max(1.0, static_cast<double>(size.height() - font.pixelSize()))};
}

void VerticalScale::Draw(QPainter& painter, bool with_tenths, bool on_the_right) const {
  const auto at = [&](double x, double fraction) { return QPointF(on_the_right ? width_ - x : x, YOf(fraction)); };
  const auto centre = [&](double text_width, double fraction) {
    return at(bar_.left() - kTickLength - kLabelGap - text_width / 2, fraction);
  };
  DrawTicks(painter, scale_.Ticks(with_tenths), {at(bar_.left(), 0), at(bar_.left(), 1)},
            QPoint(on_the_right ? 1 : -1, 0));
  std::vector<ScaleLabel> labels = scale_.Labels();
  painter.setPen(kInk);
  if (!labels.empty() && !unit_row_.IsEmpty()) {
    // The unit takes the place of the label nearest the middle.
    double fraction = 0.5;
    if (labels.size() > 2) {
      const auto middle =
          std::ranges::min_element(labels, {}, [](const ScaleLabel& label) { return std::abs(label.fraction - 0.5); });
      fraction = middle->fraction;
      labels.erase(middle);
    }
    unit_row_.Draw(painter, centre(unit_width_, fraction), unit_width_ / unit_row_.Width());
  }
  painter.setFont(font_);
  for (const ScaleLabel& label : labels) {
    const QString text = LabelText(label.number, label.decimals);
    DrawLabel(painter, centre(QFontMetricsF(font_).horizontalAdvance(text), label.fraction), text);
  }
}

}  // namespace qelora::activex
