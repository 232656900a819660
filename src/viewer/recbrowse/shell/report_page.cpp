#include "viewer/recbrowse/shell/report_page.h"

#include <QDateTime>
#include <QPainter>

namespace qelora::recbrowse {
namespace {

// The page is laid out in twips.
constexpr double kTwipsPerInch = 1440;
constexpr int kPageMargin = 566;
constexpr int kFrameTop = 1133;
constexpr int kReportGap = 100;
constexpr int kTextLeft = kPageMargin + 2 * kReportGap;
constexpr int kTextTop = kFrameTop + kReportGap;
constexpr int kDescriptionLines = 7;

void SetReportFont(QPainter& painter, QFont::Weight weight, bool italic = false) {
  QFont font("Arial", -1, weight, italic);
  font.setPixelSize(200);
  painter.setFont(font);
}

void DrawReportText(QPainter& painter, int left, int top, QString text, int right) {
  const QFontMetrics metrics = painter.fontMetrics();
  painter.drawText(left, top + metrics.ascent(),
                   metrics.elidedText(text.replace('\t', "    "), Qt::ElideRight, right - left));
}

/// Returns where the room for them ends.
int DrawHeadings(QPainter& painter, const QStringList& description, int right) {
  const QString parameters = "Параметры:";
  SetReportFont(painter, QFont::Bold);
  const int line_height = painter.fontMetrics().height() * 6 / 5;
  const int left = kTextLeft + painter.fontMetrics().horizontalAdvance(parameters) + kReportGap;
  DrawReportText(painter, kTextLeft, kTextTop, "Отчёт:", right);
  DrawReportText(painter, kTextLeft, kTextTop + line_height, parameters, right);

  QStringList lines = description.mid(1);
  lines.removeAll(QString());
  lines.prepend(description.value(0));
  SetReportFont(painter, QFont::Normal);
  for (int top = kTextTop; const QString& line : lines.mid(0, kDescriptionLines)) {
    DrawReportText(painter, left, top, line, right);
    top += line_height;
  }
  return kTextTop + kDescriptionLines * line_height;
}

/// Returns where the room for it begins.
int DrawPrintTime(QPainter& painter, const QRect& frame) {
  SetReportFont(painter, QFont::Normal, true);
  const int top = frame.bottom() - kReportGap - painter.fontMetrics().height();
  const QString now = QDateTime::currentDateTime().toString("dd.MM.yyyy - HH:mm:ss");
  DrawReportText(painter, kTextLeft, top, "Дата, время печати отчета: " + now, frame.right());
  return top - kReportGap;
}

}  // namespace

void SetUpPrinter(QPrinter& printer) {
  printer.setPageSize(QPageSize(QPageSize::Letter));
  printer.setPageOrientation(QPageLayout::Landscape);
  printer.setFullPage(true);
}

bool PrintReport(QPrinter& printer, const QStringList& description, const QImage& picture) {
  QPainter painter;
  if (!painter.begin(&printer)) return false;
  painter.scale(printer.logicalDpiX() / kTwipsPerInch, printer.logicalDpiY() / kTwipsPerInch);
  const QSize page = (printer.pageLayout().fullRect(QPageLayout::Inch).size() * kTwipsPerInch).toSize();
  const QRect frame = QRect({}, page).adjusted(kPageMargin, kFrameTop, -kPageMargin, -kPageMargin);
  constexpr int kLineWidth = 10;
  painter.setPen({Qt::black, kLineWidth});
  painter.drawRect(frame);
  const int top = DrawHeadings(painter, description, frame.right() - kReportGap);
  const int bottom = DrawPrintTime(painter, frame);

  painter.setPen({QColor(192, 192, 192), kLineWidth});
  for (const int y : {top, bottom}) painter.drawLine(frame.left(), y, frame.left() + kReportGap, y);
  const QRect room = QRect(QPoint(frame.left(), top), QPoint(frame.right(), bottom)) -
                     QMargins(kReportGap, kReportGap, kReportGap, kReportGap);
  QRect place({}, picture.size().scaled(room.size(), Qt::KeepAspectRatio));
  place.moveCenter(room.center());
  painter.setRenderHints(QPainter::LosslessImageRendering | QPainter::SmoothPixmapTransform);
  painter.drawImage(place, picture);
  return painter.end() && printer.printerState() != QPrinter::Error;
}

}  // namespace qelora::recbrowse
