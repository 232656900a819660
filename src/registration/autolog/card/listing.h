#pragma once

#include <QDateTime>
#include <QStringList>
#include <cstdint>
#include <ctime>
#include <vector>

#include "qxadc/card_records.h"

namespace qelora::autolog {

struct CardFileEntry {
  QString name;
  std::int64_t bytes = 0;
  QDateTime modified = {};
  bool has_bad_date = false;

  std::int64_t Kilobytes() const { return bytes / 1024 + 1; }
  QString ListLine() const;
};

struct CardListing {
  qxadc::CardStatus status = qxadc::CardStatus::kOk;
  std::int64_t capacity_kb = 0;  ///< 0 when it is not known.
  std::vector<CardFileEntry> files = {};

  QStringList Names() const;
  bool Has(const QString& name) const { return Names().contains(name, Qt::CaseInsensitive); }
  std::int64_t FreeKilobytes() const;
  int UsedPercent() const;
  QString Summary() const;
  /// Whether the card has all the files that a recorder needs.
  bool IsConfigured() const;
};

/// Types 10 and 12 keep local time, the others UTC.
bool KeepsLocalTime(int type);

/// A recorder's calendar fields as local time; not valid when they name no moment.
QDateTime FromRecorderTime(int type, const std::tm& time);

/// The computer's time stands in for a date that is none.
std::vector<CardFileEntry> ParseDirectory(int type, const QByteArray& directory);

}  // namespace qelora::autolog
