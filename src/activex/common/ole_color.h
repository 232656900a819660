#pragma once

#include <QColor>

namespace qelora::activex {

/// A colour as the controls' properties and the settings blocks hold it: 0x00BBGGRR, or 0x80000000 plus the number of
/// a system colour.
using OleColor = quint32;

/// The face colour of dialogs and buttons, whatever the desktop's theme makes it.
inline constexpr OleColor kButtonFace = 0x8000000F;

/// The colour to draw with. System colours come from the application's palette.
QColor FromOleColor(OleColor color, int alpha = 255);

OleColor ToOleColor(const QColor& color);

/// `color` as 0x00BBGGRR: a system colour becomes what it is now. Blocks and files hold no system colours.
OleColor PlainColor(OleColor color);

}  // namespace qelora::activex
