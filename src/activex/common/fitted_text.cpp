#include "activex/common/fitted_text.h"

#include <QFontMetricsF>
#include <algorithm>

namespace qelora::activex {
namespace {

/// Narrower characters than this are hard to read; a longer text gets smaller instead.
constexpr double kTightestSqueeze = 0.75;

/// The font's size as a share of the box's height: leaves room for descenders below centred capitals.
constexpr double kSizePerHeight = 0.86;

double WidestOf(const QFont& font, const QStringList& texts) {
  const QFontMetricsF metrics(font);
  double widest = 0;
  for (const QString& text : texts) widest = std::max(widest, metrics.horizontalAdvance(text));
  return widest;
}

}  // namespace

FittedFont FitFont(const QFont& face, const QSizeF& box, const QStringList& texts) {
  QFont font = face;
  font.setHintingPreference(QFont::PreferNoHinting);  // Widths then scale with the size and the squeeze.
  const auto squeeze_at = [&](double size_px) {
    font.setPixelSize(std::max(1, static_cast<int>(size_px)));
    const double widest = WidestOf(font, texts);
    return widest > 0 ? std::clamp(box.width() / widest, 0.0, 1.0) : 1.0;
  };
  double squeeze = squeeze_at(box.height() * kSizePerHeight);
  if (squeeze < kTightestSqueeze) squeeze = squeeze_at(font.pixelSize() * squeeze / kTightestSqueeze);
  return {font, squeeze};
}

void DrawFittedText(QPainter& painter, const QRectF& box, const QString& text, const FittedFont& fitted,
                    Qt::Alignment alignment) {
  const QFontMetricsF metrics(fitted.font);
  const double spare = box.width() - metrics.horizontalAdvance(text) * fitted.squeeze;
  const double indent = alignment & Qt::AlignLeft ? 0 : alignment & Qt::AlignRight ? spare : spare / 2;
  painter.save();
  painter.setFont(fitted.font);
  painter.translate(box.left() + indent, qRound(box.center().y() + metrics.capHeight() / 2));
  painter.scale(fitted.squeeze, 1);
  painter.drawText(QPointF(), text);
  painter.restore();
}

void DrawFittedText(QPainter& painter, const QRectF& box, const QString& text, const QFont& face,
                    Qt::Alignment alignment) {
  DrawFittedText(painter, box, text, FitFont(face, box.size(), {text}), alignment);
}

}  // namespace qelora::activex
