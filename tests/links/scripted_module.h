#pragma once

// A module whose every byte a test writes by hand, for slots that run in the test's own process.

#include <gmock/gmock.h>

#include <QtEndian>
#include <atomic>
#include <thread>

#include "drivers/link/slot.h"
#include "platform/waiting.h"
#include "support/fake_clock.h"
#include "support/wait.h"
#include "support/wire.h"

namespace qelora::test {

using Info = qxadc::DeviceInfoBlock;

/// Time-outs that only `Advance` reaches.
inline constexpr std::chrono::seconds kNever{3'000};

/// Runs by itself at about twenty times the speed, which shortens the libraries' pauses.
class HurriedClock : public FakeClock {
  std::jthread ticker_{[this](const std::stop_token& stop) {
    while (platform::SleepUnlessStopped(std::chrono::milliseconds(1), stop)) Advance(std::chrono::milliseconds(20));
  }};
};

/// Bytes with 32-bit numbers at these offsets, written in this order.
inline QByteArray With(QByteArray bytes, std::initializer_list<std::pair<int, std::uint32_t>> numbers) {
  for (const auto& [offset, number] : numbers) qToLittleEndian(number, bytes.data() + offset);
  return bytes;
}

inline QByteArray Zeros(int size) {
  return QByteArray(size, '\0');
}

/// Two 16-bit words as one number.
constexpr std::uint32_t Words(std::uint16_t first, std::uint16_t second) {
  return first | std::uint32_t{second} << 16;
}

/// The action words of settings.
inline const std::initializer_list<std::pair<int, std::uint32_t>> kStopOfBoth{{4, Words(0xFFFF, 0xFFFF)}};

/// Empty when the connection ends, or nothing comes.
inline QByteArray ReadExactly(const platform::StreamSocket& socket, int size, const std::stop_token& stop = {}) {
  QByteArray bytes = Zeros(size);
  for (std::span<char> rest(bytes); !rest.empty();) {
    const std::size_t count = socket.Receive(rest, platform::DeadlineIn(kPatience), stop).size;
    if (count == 0) return {};
    rest = rest.subspan(count);
  }
  return bytes;
}

/// Keeps the frames that come on a connection, and answers them.
class Script {
 public:
  /// An empty answer is none.
  using Answer = std::function<QByteArray(const QByteArray& request)>;

  void SetAnswer(Answer answer) {
    const std::scoped_lock lock(mutex_);
    answer_ = std::move(answer);
  }

  void Serve(const platform::StreamSocket& socket, int frame_bytes, const std::stop_token& stop) {
    for (QByteArray request; !(request = ReadExactly(socket, frame_bytes, stop)).isEmpty();) {
      const std::scoped_lock lock(mutex_);
      requests_.push_back(request);
      socket.Send(answer_(request), stop);
    }
  }

  /// Those since the last call, once there are so many. Time stamps are cleared.
  std::vector<QByteArray> Take(std::size_t least = 0) {
    EXPECT_TRUE(WaitFor([&] { return Count() >= least; }));
    const std::scoped_lock lock(mutex_);
    for (QByteArray& request : requests_) request = With(request, {{480, 0}, {484, 0}});
    return std::exchange(requests_, {});
  }

  /// The same as their action words: "1 0, -1 -1".
  QString TakeActions() {
    QStringList actions;
    for (const QByteArray& request : Take()) {
      actions << QString("%1 %2").arg(std::int16_t(WordAt(request, 4))).arg(std::int16_t(WordAt(request, 6)));
    }
    return actions.join(", ");
  }

  std::size_t Count() {
    const std::scoped_lock lock(mutex_);
    return requests_.size();
  }

 private:
  std::mutex mutex_;
  Answer answer_;
  std::vector<QByteArray> requests_;
};

inline QByteArray Silence(const QByteArray&) {
  return {};
}

inline std::span<std::int16_t> RingOf(const drivers::link::Slot& slot, qxadc::Side side, std::size_t words) {
  return {slot.Buffer(side).As<std::int16_t>(), words};
}

/// A caller's block that names the DAC.
inline Info ForDac() {
  Info caller{};
  caller.selector = 1;
  return caller;
}

}  // namespace qelora::test
