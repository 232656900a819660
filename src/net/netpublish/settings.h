#pragma once

#include <QByteArray>
#include <QString>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "net/common/messages.h"

namespace qelora::netpublish {

inline constexpr int kLongestDescription = 109;

/// By the channel's index in the server's list; not 0 for one that is sent.
using Selection = std::array<std::uint8_t, net::kMostChannels>;

/// The block of netpublish00.cfg and of the panel.
struct NetSenderSettings {
  char identity[299] = {};
  std::uint8_t description_length = 0;
  std::int32_t panel_word = 0;
  std::int32_t interface_index = 0;
  char16_t description[kLongestDescription + 1] = {};
  std::int32_t channels_at_start = 0;
  Selection selected = {};

  QString Description() const;
  void SetDescription(const QString& text);
};
static_assert(sizeof(NetSenderSettings) == 732);
static_assert(offsetof(NetSenderSettings, description) == 308 && offsetof(NetSenderSettings, selected) == 532);

/// Empty for a block that is another program's or too short. A missing tail counts as zeros.
std::optional<NetSenderSettings> ParseSettings(const QByteArray& block);

}  // namespace qelora::netpublish
