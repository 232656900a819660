#pragma once

#include <QFont>
#include <QPainter>
#include <QStringList>

namespace qelora::activex {

/// A font at the size that fills a box, and how much its characters are narrowed to stay inside it.
struct FittedFont {
  QFont font;
  double squeeze = 1;
};

/// `face` as tall as `box` allows, narrowed (and, when that is not enough, made smaller) until the widest of `texts`
/// fits. A control that shows one of several texts passes all of them, so that the size does not jump between them.
FittedFont FitFont(const QFont& face, const QSizeF& box, const QStringList& texts);

/// Draws one line with the painter's pen, its digits and capitals in the vertical middle of `box`.
void DrawFittedText(QPainter& painter, const QRectF& box, const QString& text, const FittedFont& fitted,
                    Qt::Alignment alignment = Qt::AlignHCenter);

/// The same, with `face` fitted to this text alone.
void DrawFittedText(QPainter& painter, const QRectF& box, const QString& text, const QFont& face,
                    Qt::Alignment alignment = Qt::AlignHCenter);

}  // namespace qelora::activex
