#pragma once

#include <QIcon>
#include <QString>

#include "devices/devhub/model/object.h"

namespace qelora::devhub {

/// A file of the folder icons/, without its suffix; none for an empty name.
QIcon Picture(const QString& name);

/// The name of a node's small picture, by its kind and state.
QString NodePicture(const object& node);
/// The name of the large one on its first page.
QString PortraitOf(const object& node);

/// Whether it is drawn in grey: a switched-off input, or a gateway that is not connected and all below it.
bool IsSwitchedOff(const object& node);

}  // namespace qelora::devhub
