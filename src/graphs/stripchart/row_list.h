#pragma once

#include <functional>
#include <vector>

#include "graphs/stripchart/settings.h"

namespace qelora::stripchart {

/// The rows as the parameters dialog lists them: those whose channels are out of service stay, but have no item.
class RowList {
 public:
  /// Both references must outlive the list.
  RowList(Rows& rows, const frame::ChannelList& channels, std::function<bool(int channel)> is_in_service);

  int ItemCount() const { return static_cast<int>(listed_.size()); }
  int RowOf(int item) const { return listed_[item]; }

  /// As far as 1 to 240 rows allow. A new row measures what the one before it does, on the next channel.
  void SetItemCount(int count);
  /// A row for each channel, all with the first row's quantity.
  void ArrangeAllChannels();
  void SetChannel(int row, int channel);

 private:
  void ListRowsInService();
  void Remove(int row);

  Rows& rows_;
  const frame::ChannelList& channels_;
  const std::function<bool(int)> is_in_service_;
  std::vector<int> listed_;
};

}  // namespace qelora::stripchart
