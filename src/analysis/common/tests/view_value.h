#pragma once

#include <QClipboard>
#include <QGuiApplication>
#include <QTest>
#include <cmath>

#include "activex/glchart/glchart_ctrl.h"
#include "activex/spectrogram/spectrogram_view.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "support/home.h"

namespace qelora::analysis {

/// The newest value that a graph or a spectrogram has at this frequency, which is that column of its rows.
inline double NewestValue(QWidget& view, int column, double frequency_hz) {
  if (const auto* history = qobject_cast<activex::SpectrogramView*>(&view)) {
    return history->Cell(column, history->Rows() - 1);
  }
  const QString path = test::ScratchPath("graph.dtu");
  dynamic_cast<glchart::CGlchartCtrl&>(view).SaveGLDataToFile(path);
  const QStringList lines = platform::ReadTextLines(path).value();
  for (const QString& line : lines) {
    const std::vector<double> row = platform::LeadingNumbers(line);
    if (row.size() >= 2 && row[0] == frequency_hz) return row[1];
  }
  return NAN;
}

/// What a graph or a spectrogram says of the point under its cursor.
inline QString ReadoutOf(QWidget& view) {
  if (const auto* history = qobject_cast<activex::SpectrogramView*>(&view)) return history->ReadoutText();
  QTest::keyClick(&view, Qt::Key_T);
  return QGuiApplication::clipboard()->text();
}

}  // namespace qelora::analysis
