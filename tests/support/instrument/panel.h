#pragma once

#include <QByteArray>
#include <cstdint>
#include <optional>
#include <vector>

#include "frame/panel_link.h"
#include "frame/settings_block.h"
#include "platform/window.h"

namespace qelora::test {

/// Plays the launcher panel for one program at a time.
class Panel {
 public:
  Panel();

  /// Attaches to the program of that process, as soon as it answers: its start-up is then over. False when it never
  /// does. A `RunningDialog` is in the process `QCoreApplication::applicationPid()`.
  [[nodiscard]] bool Attach(qint64 process);
  platform::WindowId Program() const { return program_; }

  /// Asks for the settings. The message's `data` is the block and its `lparam` the dwData; both are empty without one.
  platform::Message RequestSettings(std::int32_t panel_word = 0);
  /// Sends a block and returns the program's answer.
  std::optional<std::int64_t> SendSettings(const QByteArray& block);

  template <typename Settings>
  Settings Get() {
    return frame::FromBytes<Settings>(RequestSettings().data);
  }
  /// Fetches the settings, changes them and sends them back.
  template <typename Settings, typename Change>
  bool Edit(Change change) {
    Settings settings = Get<Settings>();
    change(settings);
    return SendSettings(frame::ToBytes(settings)) == 1;
  }

  /// Any other message to the program.
  std::optional<std::int64_t> Send(const platform::Message& message);

  /// The messages with this number that have come so far, oldest first.
  std::vector<platform::Message> Received(std::uint32_t id) const;
  [[nodiscard]] bool WaitForMessage(std::uint32_t id, std::size_t count = 1) const;

 private:
  std::vector<platform::Message> received_;
  platform::Window window_;
  platform::WindowId program_ = platform::kNoWindow;
};

}  // namespace qelora::test
