#pragma once

#include <QDateTime>
#include <QStringList>

#include "generators/common/report_texts.h"
#include "generators/common/shocks/engine/series_results.h"

namespace qelora::shaker {

/// A series as it was set up when it began, in its program's words.
struct SeriesFacts {
  QString AmplitudeText() const;
  QString CountText(int shocks) const { return count_label + QString::asprintf(" %d.", shocks); }
  QString TotalTimeText() const { return total_time_label + ' ' + DurationText(test.total_s); }
  /// As a sentence, without a blank after it.
  QString EquipmentText() const { return device_text + ". " + test.ShakerText() + '.'; }

  // The program gives these.
  QString test_type;
  QString count_label;
  QString total_time_label;
  QString device_text;
  QString duration_text;
  QString edges_text = {};  ///< What files add to the duration.
  float amplitude;
  int count;
  double period_s;

  // The main window adds these.
  QString unit = {};
  double rate_hz = 0;
  TestFacts test = {};
  /// When the test was last seen running.
  QDateTime moment = QDateTime::currentDateTime();
};

/// What the windows of results show. It outlives their use.
struct Series {
  /// The lines of a document between its title and its chart, with the two that tell of the shock.
  QStringList DocumentLines(const QString& first, const QString& second) const;

  SeriesFacts facts;
  SeriesResults results = {};
};

}  // namespace qelora::shaker
