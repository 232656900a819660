#pragma once

// A channel on the desktop's clipboard: docs/programs/devhub.md has the layout.

#include <QByteArray>
#include <optional>

#include "devices/devhub/converter/channel.h"

namespace qelora::devhub::converter {

inline constexpr char kChannelMimeType[] = "application/x-CF_QEL_CHANNEL";

/// The name and the unit are cut to 64 characters.
QByteArray EncodeClipboardItem(const channel::clipboard& record);
/// Empty unless the item has the right size, terminated texts and finite numbers.
std::optional<channel::clipboard> DecodeClipboardItem(QByteArrayView bytes);

}  // namespace qelora::devhub::converter
