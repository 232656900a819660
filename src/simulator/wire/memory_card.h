#pragma once

#include <QDir>

#include "qxadc/card_records.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// A recorder's card, whose files are those of a folder. Names are compared without regard to case.
class MemoryCard {
 public:
  /// The hardware must have a `card`.
  explicit MemoryCard(const Hardware& hardware);
  ~MemoryCard();
  MemoryCard(const MemoryCard&) = delete;
  MemoryCard& operator=(const MemoryCard&) = delete;

  qxadc::CardStatus Status() const { return status_; }
  std::uint32_t Sectors() const;
  /// An array of `qxadc::CardDirectoryEntry`, by name.
  QByteArray Directory() const;

  /// The path of a file; empty when the card has none of that name.
  QString Find(const QString& name) const;
  /// The path at which to write a file; empty for a name that the card cannot hold.
  QString PlaceFor(const QString& name) const;

  void RenewInfo() const;
  void Format();

 private:
  bool FillCopy();
  QFileInfoList Files() const;

  const Hardware hardware_;
  qxadc::CardStatus status_;
  QDir folder_;
};

}  // namespace qelora::simulator
