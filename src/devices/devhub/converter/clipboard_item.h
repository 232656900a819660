#pragma once

// A channel on the desktop's clipboard: docs/programs/devhub.md has the layout.

#include <QByteArray>
#include <optional>

#include "devices/devhub/converter/channel.h"

namespace qelora::devhub::converter {

inline constexpr char kChannelMimeType[] = "application/x-CF_QEL_CHANNEL";
/// Beside it, the name of the channel's correction file in UTF-8, for which that has no room.
inline constexpr char kCorrectionMimeType[] = "application/x-CF_QEL_CHANNEL-AFCH";

/// The name and the unit are cut to 64 characters.
QByteArray EncodeClipboardItem(const channel::clipboard& record);
/// Empty unless the item has the right size, terminated texts and finite numbers.
std::optional<channel::clipboard> DecodeClipboardItem(QByteArrayView bytes);

}  // namespace qelora::devhub::converter
