#pragma once

#include <QDateTime>
#include <QString>
#include <vector>

#include "analysis/thdgauge/distortion.h"

/// A result in words: the rows of the table, and the result file.
namespace qelora::thdgauge {

/// The fundamental and seven harmonics.
inline constexpr int kListedHarmonics = 8;

/// A ratio of amplitudes in decibels, or else in per cent.
double ShownLevel(double ratio, bool decibels);

struct TableRow {
  QString name;
  QString frequency;
  QString level;
};

/// At most `kListedHarmonics`.
std::vector<TableRow> HarmonicRows(const Distortion& result, bool decibels);
TableRow CoefficientRow(const Distortion& result, bool decibels);

struct ReportFacts {
  QString channel = {};
  QString unit = {};
  QString description = {};
  double interval_s = 0;
  bool decibels = false;
  QDateTime time = {};
};

QString ReportText(const Distortion& result, const ReportFacts& facts);

}  // namespace qelora::thdgauge
