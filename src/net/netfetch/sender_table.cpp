#include "net/netfetch/sender_table.h"

#include <QColor>
#include <algorithm>

namespace qelora::netfetch {
namespace {

constexpr const char* kColumnTitles[] = {"Описание", "Адрес", "Каналы", "Скорость (бит/с)", "Объем (байт)"};

constexpr QColor kConnectedColor(0, 255, 0);
constexpr QColor kWaitingColor(180, 255, 180);
constexpr QColor kErrorColor(255, 180, 180);
constexpr QColor kDemoColor(255, 255, 0);
constexpr QColor kOddRowColor(248, 248, 248);

}  // namespace

void SenderTable::Refresh(const std::vector<Sender>& senders) {
  for (int row = rowCount() - 1; row >= 0; --row) {
    if (std::ranges::count(senders, rows_[row].address, &ServerConnectionInfo::address) != 0) continue;
    beginRemoveRows({}, row, row);
    rows_.erase(rows_.begin() + row);
    endRemoveRows();
  }
  for (const Sender& sender : senders) {
    const Row fresh{sender->address, sender->State()};
    if (const int row = RowOf(fresh.address); row < rowCount()) {
      rows_[row] = fresh;
      continue;
    }
    const auto place = std::ranges::find_if(rows_, [&](const Row& row) { return ComesBefore(fresh, row); });
    const int row = static_cast<int>(place - rows_.begin());
    beginInsertRows({}, row, row);
    rows_.insert(place, fresh);
    endInsertRows();
  }
  if (!rows_.empty()) emit dataChanged(index(0, 0), index(rowCount() - 1, kColumns - 1));
}

int SenderTable::rowCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

int SenderTable::columnCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : kColumns;
}

QVariant SenderTable::data(const QModelIndex& index, int role) const {
  const Row& row = rows_[index.row()];
  switch (role) {
    case Qt::DisplayRole:
    case Qt::ToolTipRole:
      return Text(row, index.column());
    case Qt::CheckStateRole:
      if (index.column() != kDescription) return {};
      return row.state.is_enabled ? Qt::Checked : Qt::Unchecked;
    case Qt::TextAlignmentRole:
      return QVariant::fromValue((index.column() >= kChannels ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
    case Qt::BackgroundRole:
      return Background(index.row());
    case Qt::ForegroundRole:
      return QColor(Qt::black);
    default:
      return {};
  }
}

QVariant SenderTable::headerData(int column, Qt::Orientation orientation, int role) const {
  if (orientation != Qt::Horizontal || (role != Qt::DisplayRole && role != Qt::ToolTipRole)) return {};
  return kColumnTitles[column];
}

Qt::ItemFlags SenderTable::flags(const QModelIndex& index) const {
  return QAbstractTableModel::flags(index).setFlag(Qt::ItemIsUserCheckable, index.column() == kDescription);
}

bool SenderTable::setData(const QModelIndex& index, const QVariant& value, int role) {
  if (role != Qt::CheckStateRole) return false;
  emit SwitchRequested(AddressAt(index.row()), value.toInt() == Qt::Checked);
  return true;
}

void SenderTable::sort(int column, Qt::SortOrder order) {
  sorted_column_ = column;
  order_ = order;
  emit layoutAboutToBeChanged();
  const std::vector<Row> before = rows_;
  std::ranges::stable_sort(rows_, std::bind_front(&SenderTable::ComesBefore, this));
  for (const QModelIndex& old : persistentIndexList()) {
    changePersistentIndex(old, index(RowOf(before[old.row()].address), old.column()));
  }
  emit layoutChanged();
}

/// The number of rows when there is none.
int SenderTable::RowOf(Address address) const {
  return static_cast<int>(std::ranges::find(rows_, address, &Row::address) - rows_.begin());
}

bool SenderTable::ComesBefore(const Row& a, const Row& b) const {
  if (a.address == demo_sender_ || b.address == demo_sender_) return a.address != demo_sender_;
  const auto& [low, high] = order_ == Qt::AscendingOrder ? std::tie(a, b) : std::tie(b, a);
  switch (sorted_column_) {
    case kAddress:
      return ntohl(low.address) < ntohl(high.address);
    case kChannels:
      return low.state.channels < high.state.channels;
    case kRate:
      return low.state.bits_per_s < high.state.bits_per_s;
    case kVolume:
      return low.state.bytes_received < high.state.bytes_received;
    default:
      return low.state.description < high.state.description;
  }
}

QString SenderTable::Text(const Row& row, int column) const {
  switch (column) {
    case kAddress:
      return Dotted(row.address);
    case kChannels:
      return QString::number(row.state.channels);
    case kRate:
      return (row.state.is_connected ? "" : "~") + net::FormatScaled(row.state.bits_per_s);
    case kVolume:
      return net::FormatScaled(row.state.bytes_received);
    default:
      return row.state.description;
  }
}

QColor SenderTable::Background(int row) const {
  const SenderState& state = rows_[row].state;
  if (state.is_enabled) {
    if (state.status == Status::kError) return kErrorColor;
    return state.status == Status::kConnected ? kConnectedColor : kWaitingColor;
  }
  if (AddressAt(row) == demo_sender_) return kDemoColor;
  return row % 2 == 1 ? kOddRowColor : Qt::white;
}

}  // namespace qelora::netfetch
