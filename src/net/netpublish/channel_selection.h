#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "frame/stored_channels.h"
#include "net/netpublish/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::netpublish {

/// Which channels are sent, wherever they stand in the server's list. Any thread may use it.
class ChannelSelection {
 public:
  explicit ChannelSelection(const dataport::CDataportCtrl& port) : port_(port) {}

  /// From a settings block, which knew the first `known_places` of its list, and what is stored beside it. All others
  /// are sent unless their module's type is 1 or 2.
  void Load(const Selection& selected, int known_places, const std::vector<frame::StoredChannel>& stored);
  /// To be stored beside the block whose selection is `Selected`.
  std::vector<frame::StoredChannel> Stored() const;

  /// Decides on the channels that have come since the start: only inputs are sent unasked.
  void MeetNewcomers();
  /// Selects by the places in a list of the channels `shown`. For others all stays as it is. What is selected in a
  /// record's list lasts until `ForgetRecord`.
  void Select(const Selection& selected, const std::vector<dataport::ChannelRef>& shown, bool is_record);
  void ForgetRecord();

  /// By the present list.
  Selection Selected() const;
  /// By the live list, also while a record plays: what the panel and the settings file mean.
  Selection SelectedLive() const;
  void SelectLive(const Selection& selected);
  /// Their indexes.
  std::vector<int> Channels() const;

 private:
  struct Choice {
    int place = -1;            ///< Where it was made.
    dataport::ChannelRef ref;  ///< Blank until the record has ended in which a block without identities was loaded.
    bool is_sent = false;
    bool is_by_rule = false;  ///< As the channel was unknown.
  };

  bool IsPlaying() const { return port_.IsPlayed(0); }
  /// Neither while a record plays nor when the server has ended.
  bool HasLiveList() const { return port_.QuanChan() >= 0 && !IsPlaying(); }
  void Meet(const std::vector<dataport::ChannelRef>& listed, bool only_inputs);
  void NoteSentInputs();
  void SelectInRecord(const Selection& selected, const std::vector<dataport::ChannelRef>& shown);
  std::optional<int> IndexOf(const Choice& choice) const;
  bool IsSentOfRecord(int place) const;
  std::optional<int> LivePlaceOf(const Choice& choice) const;

  const dataport::CDataportCtrl& port_;
  mutable std::mutex mutex_;
  std::vector<Choice> choices_;
  std::vector<dataport::ChannelRef> live_;  ///< As far as it is known while there is no live list.
  int live_inputs_ = 0;                     ///< Those of modules, which stand first in it.
  bool had_inputs_ = false;
  Selection sent_inputs_{};               ///< By place, as the last module's input there was.
  std::vector<Choice> chosen_in_record_;  ///< Blank are the record's own channels, which go by their places.
};

/// The server's list, for `Select`.
std::vector<dataport::ChannelRef> ListedChannels(const dataport::CDataportCtrl& port);

}  // namespace qelora::netpublish
