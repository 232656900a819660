#pragma once

#include "frame/server_connection.h"
#include "frame/settings_block.h"

namespace qelora::frame {

/// The two generations of instruments, which speak to the panel and the journal a little differently.
enum class Family {
  /// Journals its start and end, checks its folders, answers a refused block with 0, and announces its end with
  /// `WM_PANEL_PROGRAM_CLOSED` when the panel started it.
  kFrame,
  /// Keeps the panel word, answers every block with 1, closes when it cannot connect, and tells of its main window by
  /// `WM_PANEL_WINDOW`.
  kOlder,
};

enum class Escape { kDoesNothing, kOpensParameters, kCloses };

/// The `WM_PANEL_WINDOW` with which an older program ends.
enum class ClosingNotice {
  kWindowClosed,
  kInstanceNumber,  ///< in place of the window's state
  kNone,
};

enum class Sizing {
  kFixedWidth,  ///< 492 pixels wide, and as high as its layout asks
  kOwn,         ///< left to the program
};

/// All in which one instrument's shell differs from another's.
struct ProgramInfo {
  /// The program's file name.
  const char* name;
  /// The first caption of the window, and the start of its journal entries.
  const char* title;
  /// With ".exe", the identity of the settings block. Null when that is the file's name.
  const char* identity = nullptr;
  Family family = Family::kFrame;
  SettingsFormat settings = {};
  ServerUse server = {};
  /// The argument with which the panel starts the program, which then leaves its settings file alone. Null when the
  /// program knows none.
  const char* panel_switch = "-qx";
  Escape escape = Escape::kDoesNothing;
  Sizing sizing = Sizing::kFixedWidth;
  /// Older family: whether a request for the settings from a panel that has not attached itself shows a message box.
  bool complains_without_panel = true;
  ClosingNotice closing_notice = ClosingNotice::kWindowClosed;
  /// Whether a block from the panel starts the measurement afresh even when it is refused.
  bool refused_block_restarts = false;
  /// Whether any block of the right size, even another program's, introduces the panel: its sender becomes the panel
  /// when none is attached, its word replaces the instance number in the closing notice, and the answer is 0.
  bool block_introduces_panel = false;
};

}  // namespace qelora::frame
