#pragma once

#include <QString>
#include <QStringList>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "server/dataport/channel_ref.h"

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::frame {

/// The identity stored beside a channel index that has just been chosen.
inline constexpr std::int32_t kUnknownChannelId = -1;

/// What the values of a channel are in.
struct ChannelScale {
  QString unit = {};
  float max_level = 0;
  float middle = 0;

  static ChannelScale Of(const dataport::CDataportCtrl& port, int index);
  /// Rounding aside.
  bool operator==(const ChannelScale& other) const;
};

/// What is measured. Results of another channel, rate, unit or sensitivity are no part of the same measurement.
struct SignalRef {
  dataport::ChannelRef channel = {};
  float rate_hz = 0;
  ChannelScale scale = {};

  bool operator==(const SignalRef&) const = default;
};

struct ChannelInfo {
  std::int32_t id = kUnknownChannelId;
  QString name = {};
  QString unit = {};
  float rate_hz = 0;
  float max_level = 0;  ///< To either side of `middle`.
  float min_level = 0;
  float reference = 0;
  float middle = 0;          ///< Of its range, which the channel's shift moves.
  bool own = false;          ///< Published by this program, which therefore does not measure it.
  int virtual_channel = -1;  ///< Its number among the program's own.
  std::int32_t number = 0;   ///< See `dataport::ChannelRef`.
  std::int32_t newest = 0;
  bool is_demonstration = false;  ///< The server's, which stands in for modules that are still to come.
  bool from_record = false;       ///< Of the record that is being played, where it is known by its place alone.
  bool is_result = false;         ///< Made by a program, this one or another.
  bool is_echo = false;           ///< Of an output, listed while a program plays there.
  bool is_pulse = false;          ///< It has records in place of a continuous signal.
  bool is_away = false;           ///< Its module is gone, or the input is switched off: it gives no signal.
  bool is_valueless = false;      ///< See `CDataportCtrl::IsValueless`.
  bool has_left = false;          ///< No longer listed, and described as it was. Then it is away too.

  dataport::ChannelRef Ref() const { return {id, number, newest}; }
  ChannelScale Scale() const { return {unit, max_level, middle}; }
  SignalRef Signal() const { return {Ref(), rate_hz, Scale()}; }
  /// Whether there is anything to measure now.
  bool HasSignal() const { return !own && !is_away && !is_valueless; }
  /// The name for captions and files, with a word on one without a signal: what stands there is not live.
  QString Title() const;
};

/// The server's channels at one moment, as a value: validators and their tests need no server.
class ChannelList {
 public:
  ChannelList() = default;
  explicit ChannelList(std::vector<ChannelInfo> channels) : channels_(std::move(channels)) {}
  static ChannelList Read(const dataport::CDataportCtrl& port);

  /// Appends a channel that has left the list, so that whoever measures it can stay on it.
  void Keep(ChannelInfo channel);

  int Count() const { return static_cast<int>(channels_.size()); }
  /// A blank entry, which is away, when there is no such channel.
  const ChannelInfo& operator[](int index) const;
  QStringList Names() const;
  std::vector<ChannelScale> ScalesOf(std::span<const int> channels) const;
  /// Whether there is any channel but the program's own.
  bool HasForeign() const;
  int CountOwn() const;

  /// The first with that identity.
  std::optional<int> Find(std::int32_t id) const;
  /// The index of the program's own channel of that number.
  std::optional<int> FindOwn(int virtual_channel) const;

  /// See `CDataportCtrl::Locate`.
  std::optional<int> Locate(const dataport::ChannelRef& chosen) const;
  /// Whether the list shows a record in place of live channels.
  bool IsRecord() const { return (*this)[0].from_record; }
  /// What is measured when no channel has been chosen or the chosen one has left the list: the input nearest to that
  /// place, downward if it can, and one that gives a signal if there is any. Another program's result only stands in
  /// where this one publishes none, since each would take the other's. Without any it is the program's own channel,
  /// which is never measured.
  /// With `is_wanted` only such an input will do.
  int StandIn(int place, bool (*is_wanted)(const ChannelInfo&) = nullptr) const;

  /// Makes an index valid that was chosen without an identity: it moves to a channel that is listed, and then off the
  /// program's own channels, downward if it can. Without a channel to measure it becomes 0.
  void Resolve(std::int32_t& index) const;
  /// For a program that may read its own channels, and that waits for one that has left the list: the index moves to
  /// the channel that has `id`, or else only into the list, and `id` changes only when it is unknown.
  void Locate(std::int32_t& index, std::int32_t& id) const;

 private:
  std::vector<ChannelInfo> channels_;
  std::vector<dataport::Departure> departures_;
};

}  // namespace qelora::frame
