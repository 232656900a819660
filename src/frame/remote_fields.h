#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <type_traits>
#include <utility>
#include <vector>

#include "activex/unit/unit_messages.h"
#include "frame/channel_list.h"
#include "platform/text.h"

namespace qelora::frame {

/// The commands of a unit host that only write a setting, as a table:
///
///   const RemoteFields<Settings> kRemoteFields{
///       {0, &Settings::channel, &Settings::channel_id},
///       {1, &Settings::averaging},
///       {2, [](const unit::UnitCommand& command, Settings& s) { s.gains[1] = command.value; }},
///   };
template <typename Settings>
class RemoteFields {
 public:
  class Row {
   public:
    using Writer = std::function<void(const unit::UnitCommand&, Settings&)>;

    Row(int code, Writer write) : code_(code), write_(std::move(write)) {}

    /// A text field takes the command's text, a real one its value, and any other the value's whole part.
    template <typename Field>
    Row(int code, Field Settings::*field)
        : Row(code, [field](const unit::UnitCommand& command, Settings& settings) {
            if constexpr (std::is_array_v<Field>) {
              platform::WriteField(settings.*field, command.text);
            } else if constexpr (std::is_floating_point_v<Field>) {
              settings.*field = static_cast<Field>(command.value);
            } else {
              settings.*field = Field{command.Integer()};
            }
          }) {}

    /// Chooses a channel by its index; the identity of the one before it is forgotten.
    Row(int code, std::int32_t Settings::*index, std::int32_t Settings::*id)
        : Row(code, [index, id](const unit::UnitCommand& command, Settings& settings) {
            settings.*index = command.Integer();
            settings.*id = kUnknownChannelId;
          }) {}

   private:
    friend RemoteFields;

    int code_;
    Writer write_;
  };

  RemoteFields(std::initializer_list<Row> rows) : rows_(rows) {}

  /// False when the table has no such command. The result needs validating.
  bool Write(const unit::UnitCommand& command, Settings& settings) const {
    const auto row = std::ranges::find(rows_, command.code, &Row::code_);
    if (row == rows_.end()) return false;
    row->write_(command, settings);
    return true;
  }

 private:
  std::vector<Row> rows_;
};

}  // namespace qelora::frame
