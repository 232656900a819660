#pragma once

#include <QString>
#include <chrono>
#include <cstdint>

/// The rig key `wire`: a module that is emulated firmware behind its family's driver.
namespace qelora::simulator {

enum class Bus { kUsb, kEthernet, kBluetooth };

/// What such a module is.
struct Wire {
  Bus bus = Bus::kUsb;
  bool is_high_speed = true;
  std::uint32_t kind = 0;
  std::uint16_t count_word = 0;
  QString trace_path;    ///< Of the commands that it receives; empty for none.
  QString address = {};  ///< With `port`: where one on the Ethernet listens.
  int port = 0;
  bool is_opened = true;  ///< By the host itself; one on the USB always is.

  bool operator==(const Wire&) const = default;
};

/// How the replies come. Only the first two are possible on a connection, which keeps bytes and their order.
enum class Replies {
  kPrompt,
  kLate,
  kTwice,
  kAfterPart,   ///< Of them.
  kAfterOther,  ///< A block of a card's file that was given up.
};

/// More than a driver waits where it expects a prompt reply.
inline constexpr std::chrono::milliseconds kLateness{150};

/// What goes wrong with it. This may change under a running stream.
struct WireFaults {
  Replies replies = Replies::kPrompt;
  std::uint64_t lose_after = 0;  ///< Blocks of the ADC, from each start.
  std::uint64_t lose_count = 0;
  bool is_deaf = false;    ///< No command reaches it.
  bool is_silent = false;  ///< It takes connections and commands, and says nothing.
  bool is_down = false;    ///< Its connections are cut and refused.
};

}  // namespace qelora::simulator
