#pragma once

#include <QIcon>

namespace qelora::recording {

enum class Symbol { kRecord, kStop, kPlay, kPause, kResume, kNext };

/// A tape deck's symbol for a button or a window.
QIcon SymbolIcon(Symbol symbol);

}  // namespace qelora::recording
