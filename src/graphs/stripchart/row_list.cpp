#include "graphs/stripchart/row_list.h"

#include <algorithm>

namespace qelora::stripchart {

RowList::RowList(Rows& rows, const frame::ChannelList& channels, std::function<bool(int)> is_in_service)
    : rows_(rows), channels_(channels), is_in_service_(std::move(is_in_service)) {
  ListRowsInService();
}

void RowList::SetItemCount(int count) {
  for (; ItemCount() > std::max(count, 0) && rows_.count > 1; listed_.pop_back()) Remove(listed_.back());
  while (ItemCount() < count && rows_.count < kMostRows) {
    const int row = rows_.count++;
    SetChannel(row, rows_.channels[row - 1] + 1);
    rows_.kinds[row] = rows_.kinds[row - 1];
    listed_.push_back(row);
  }
}

void RowList::ArrangeAllChannels() {
  rows_.count = std::clamp(channels_.Count(), 1, kMostAutomaticRows);
  for (int row = 0; row < rows_.count; ++row) {
    SetChannel(row, row);
    rows_.kinds[row] = rows_.kinds[0];
  }
  ListRowsInService();
}

void RowList::SetChannel(int row, int channel) {
  channels_.Resolve(rows_.channels[row] = channel);
  rows_.channel_ids[row] = channels_[rows_.channels[row]].id;
}

void RowList::ListRowsInService() {
  listed_.clear();
  for (int row = 0; row < rows_.count; ++row) {
    if (is_in_service_(rows_.channels[row])) listed_.push_back(row);
  }
}

void RowList::Remove(int row) {
  const auto move_to_end = [&](auto& table) {
    std::rotate(table.begin() + row, table.begin() + row + 1, table.begin() + rows_.count);
  };
  move_to_end(rows_.channels);
  move_to_end(rows_.channel_ids);
  move_to_end(rows_.colours);
  move_to_end(rows_.kinds);
  --rows_.count;
}

}  // namespace qelora::stripchart
