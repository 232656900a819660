#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "frame/channel_list.h"
#include "frame/settings_block.h"
#include "frame/stored_channels.h"

namespace qelora::frame {

/// The channels that a settings block chooses, wherever they stand in the server's list meanwhile. The block in use
/// names the channels that are measured now. One that has left the list is kept there, and waited for; in a program
/// that publishes, its own channel stands for it, which is never measured. Only for a channel that has not been seen
/// since the start does another one stand in. What is measured before any module comes, the server's demonstration or
/// another program's result, is nobody's choice.
class ChosenChannels {
 public:
  /// A unit host may name a channel by its place before its module is there. It is measured as soon as it comes.
  explicit ChosenChannels(std::span<const ChannelFields> fields, bool is_hosted = false);

  bool IsEmpty() const { return choices_.empty(); }
  /// Whether the block has no room for their identities. These are then kept by `Stored` and `Restore`.
  bool AreBesideBlock() const { return !IsEmpty() && choices_.front().id_offset == ChannelFields::kNotInBlock; }
  /// Where the first of them was placed.
  int Index() const { return choices_.front().index; }
  std::vector<StoredChannel> Stored(const ChannelList& present) const;
  /// To be called before the block that they belong to is taken.
  void Restore(const std::vector<StoredChannel>& stored);

  /// For a block that has room for the identity alone, of which there may be twins: the next edit that makes that
  /// unknown chooses the entry `index`.
  void PointAt(int index) { choices_.front().index = index; }

  /// Adds to the server's list those of the channels that have left it.
  void KeepIn(ChannelList& present) const;
  /// Whether all that is measured in the list `present` is what is meant: neither a stand-in nor a record.
  bool AreThere(const ChannelList& present) const;
  /// Whether a live channel is measured there only until the one that is meant comes, or any module.
  bool IsStandIn(int place) const;
  /// Whether the user means a channel of another unit or range there than at the last call, so that a view that was
  /// chosen for that one is of no use. This is not said of a stand-in, of a record that begins or ends, or of what
  /// `Take` brings from outside together with its view.
  bool HasNewScale(int place, const ChannelList& present);

  /// Takes the choices that `settings` make. In an edit a changed index chooses, by the list `shown`, as does one whose
  /// identity was made unknown. A block from outside chooses by its identities, and by its indexes only without one. An
  /// index that the program merely starts with is no choice.
  template <typename Settings>
  void Take(const Settings& settings, const ChannelList& shown, SettingsSource source) {
    TakeFrom(std::as_bytes(std::span(&settings, 1)), shown, source);
  }
  /// Writes into `settings` where to measure in the list `present`. While a record plays that is the record's channel
  /// at the same place, or at one that was chosen meanwhile; with the live list each choice is back.
  template <typename Settings>
  void Place(Settings& settings, const ChannelList& present) {
    PlaceIn(std::as_writable_bytes(std::span(&settings, 1)), present);
  }
  /// Names the channels that are meant in a block that is to be stored, since they may be back when it is read.
  template <typename Settings>
  void NameMeant(Settings& settings) const {
    NameMeantIn(std::as_writable_bytes(std::span(&settings, 1)));
  }

 private:
  struct Choice {
    std::size_t index_offset;
    std::size_t id_offset;
    bool (*is_wanted)(const ChannelInfo&) = nullptr;
    std::int32_t index = 0;
    dataport::ChannelRef meant = {};
    dataport::ChannelRef in_use = {};  ///< `meant`, or its stand-in.
    std::int32_t place = 0;            ///< Where that stood in the live list, or a file has it.
    bool is_place_chosen = false;      ///< By the panel or a file, which named nothing else.
    bool is_unasked = false;           ///< `meant` is another program's result that was there before any module.
    ChannelInfo seen = {};             ///< `meant`, as it was last listed, if it has been.
    std::int32_t awaited_place = -1;   ///< Named by the host, which has seen no input there.
    bool is_in_place = true;           ///< `index` is that of `meant` in the live list.
    std::optional<std::int32_t> place_in_record = {};
    std::int32_t written_id = kUnknownChannelId;
    std::optional<ChannelScale> scale = {};  ///< At the last `HasNewScale`.
    StoredChannel stored = {};

    std::int32_t StoredId() const { return is_unasked ? kUnknownChannelId : meant.id; }
  };

  void TakeFrom(std::span<const std::byte> settings, const ChannelList& shown, SettingsSource source);
  void PlaceIn(std::span<std::byte> settings, const ChannelList& present);
  void NameMeantIn(std::span<std::byte> settings) const;
  static int IndexIn(const Choice& choice, const ChannelList& list);

  std::vector<Choice> choices_;
  bool is_hosted_;
};

}  // namespace qelora::frame
