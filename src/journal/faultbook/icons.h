#pragma once

#include <QIcon>

#include "platform/event_log.h"

namespace qelora::faultbook {

/// An unknown type looks like success.
QIcon EventIcon(platform::EventType type);

QIcon MailIcon();
QIcon PreviewIcon();

}  // namespace qelora::faultbook
