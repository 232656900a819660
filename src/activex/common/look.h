#pragma once

#include <QFont>
#include <QPainter>

#include "activex/common/bevel.h"
#include "activex/common/ole_color.h"

/// The colours, fonts and surfaces that make the controls one family.
namespace qelora::activex {

inline constexpr QColor kInk(0x17, 0x17, 0x17);         ///< Digits and text.
inline constexpr QColor kMutedInk(0x5F, 0x6B, 0x76);    ///< Captions, scale marks.
inline constexpr QColor kGlass(0xE9, 0xF2, 0xF7);       ///< Behind digits.
inline constexpr QColor kDarkGlass(0x1E, 0x25, 0x2C);   ///< Behind lamps.
inline constexpr QColor kButtonTint(0xEE, 0xF0, 0xF2);  ///< What can be pressed or dragged.
inline constexpr QColor kAccent(0x1F, 0x7F, 0xD0);      ///< A chosen value, the keyboard focus.
inline constexpr QColor kSafe(0x3C, 0xD0, 0x70);
inline constexpr QColor kCaution(0xFF, 0xC2, 0x2E);
inline constexpr QColor kDanger(0xFF, 0x45, 0x3A);

/// The bold face of read-outs. All its digits are equally wide, so a changing number stands still.
QFont ReadoutFont();

/// The small face of scale labels.
QFont ScaleFont();

/// The face that a host names. A " Cyr" in the name only asks for Cyrillic letters, which every face has.
QFont NamedFont(QString name);

/// `color` as a disabled control shows it: grey, and closer to the dialog's face.
QColor Disabled(const QColor& color);

/// `color` itself while `widget` is enabled, else `Disabled(color)`.
QColor ColorFor(const QWidget& widget, const QColor& color);

/// A surface of `color` with its bevel: sunken for a display, raised for something to press.
void DrawPanel(QPainter& painter, const QRect& bounds, const QColor& color, Relief relief = Relief::kSunken,
               Qt::Edges edges = kAllEdges);

/// The outline of the control that has the keyboard focus.
void DrawFocusFrame(QPainter& painter, const QRect& bounds);

/// The small arrow that says "a list drops down here", in the middle of `bounds`.
void DrawDropArrow(QPainter& painter, const QRectF& bounds, const QColor& color);

}  // namespace qelora::activex
