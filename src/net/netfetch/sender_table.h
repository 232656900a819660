#pragma once

#include <QAbstractTableModel>
#include <vector>

#include "net/netfetch/server_list.h"

namespace qelora::netfetch {

/// The rows of the main window's list.
class SenderTable : public QAbstractTableModel {
  Q_OBJECT

 public:
  enum Column { kDescription, kAddress, kChannels, kRate, kVolume, kColumns };

  /// The row of `demo_sender` always stands last.
  explicit SenderTable(Address demo_sender) : demo_sender_(demo_sender) {}

  /// A new sender is put where the present order wants it; the other rows keep their places.
  void Refresh(const std::vector<Sender>& senders);
  Address AddressAt(int row) const { return rows_[row].address; }

  int rowCount(const QModelIndex& parent = {}) const override;
  int columnCount(const QModelIndex& parent = {}) const override;
  QVariant data(const QModelIndex& index, int role) const override;
  QVariant headerData(int column, Qt::Orientation orientation, int role) const override;
  Qt::ItemFlags flags(const QModelIndex& index) const override;
  bool setData(const QModelIndex& index, const QVariant& value, int role) override;
  void sort(int column, Qt::SortOrder order) override;

 signals:
  /// The user has clicked a box, which changes only when the sender does.
  void SwitchRequested(Address address, bool on);

 private:
  struct Row {
    Address address;
    SenderState state;
  };

  int RowOf(Address address) const;
  bool ComesBefore(const Row& a, const Row& b) const;
  QString Text(const Row& row, int column) const;
  QColor Background(int row) const;

  const Address demo_sender_;
  std::vector<Row> rows_;
  int sorted_column_ = kDescription;
  Qt::SortOrder order_ = Qt::AscendingOrder;
};

}  // namespace qelora::netfetch
