#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QIODevice>
#include <QStringList>
#include <optional>
#include <span>
#include <string_view>

#include "graphs/stripchart/history.h"
#include "graphs/stripchart/settings.h"

/// The text of the log and of a snapshot. See docs/formats/recorder-log.md.
namespace qelora::stripchart {

/// Of a log's columns so many are read back.
inline constexpr int kRestoredRows = 20;

struct TableHeader {
  float rate_hz = 0;
  double interval = 1;
  TimeUnit time_unit = TimeUnit::kSeconds;
  QStringList captions;
  QStringList units;
  /// The columns whose channel has never been seen, so that its name and unit are not known.
  QList<int> unknown;

  /// What the columns are known by while a log runs: the captions, but of an input that nobody has named its identity,
  /// since its name changes when another module comes or goes.
  QStringList keys;

  bool HasSameColumns(const TableHeader& other) const { return keys == other.keys && units == other.units; }
};

TableHeader DescribeTable(const Settings& settings, const frame::ChannelList& channels);

/// The byte-order mark and the seven lines.
QByteArray HeaderText(const TableHeader& header, const QDateTime& time);
/// Reads those lines. False when they are something else, or name other columns than this header. An unknown column may
/// have any name.
bool ReadSameColumns(QIODevice& file, const TableHeader& header);

QByteArray DateCell(double ole_date);
QByteArray DataLine(QByteArray first_cell, std::span<const float> values);
/// The date and the first `count` values of a log's line; empty when it lacks any of them.
std::optional<Point> ParseDataLine(std::string_view line, int count);

/// Writes the appended points, with their dates or else with their times from the first. False when that failed.
[[nodiscard]] bool WriteSnapshot(const QString& path, const TableHeader& header, const History& history, bool has_dates,
                                 const QDateTime& time);

}  // namespace qelora::stripchart
