#pragma once

#include <gmock/gmock.h>

#include <QStringList>
#include <cstring>
#include <deque>
#include <mutex>

#include "drivers/usb/families.h"
#include "support/fake_clock.h"

namespace qelora::drivers::usb {

/// A little-endian number at a byte offset. The tests state all layouts so, and use none of the driver's.
struct Field {
  int offset;
  int width;
  std::uint64_t value;
};
using Fields = std::vector<Field>;

inline Fields operator+(Fields a, const Fields& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

inline std::uint32_t BitsOf(float value) {
  return std::bit_cast<std::uint32_t>(value);
}

template <typename Layout = Block>
Layout With(const Fields& fields, Layout bytes = {}) {
  for (const auto& [offset, width, value] : fields)
    std::memcpy(reinterpret_cast<char*>(&bytes) + offset, &value, width);
  return bytes;
}

template <typename Layout>
std::uint64_t At(const Layout& bytes, int offset, int width = 2) {
  std::uint64_t value = 0;
  std::memcpy(&value, reinterpret_cast<const char*>(&bytes) + offset, width);
  return value;
}

template <typename Layout>
void ExpectFields(const Layout& bytes, const Fields& fields) {
  for (const auto& [offset, width, value] : fields) EXPECT_EQ(At(bytes, offset, width), value) << "at " << offset;
}

/// All bytes but those of `fields` must be zero.
inline void ExpectCommand(const Block& command, const Fields& fields) {
  const Block expected = With(fields);
  for (int offset = 0; offset < 512; offset += 2)
    EXPECT_EQ(At(command, offset), At(expected, offset)) << "at " << offset;
}

/// A block as nine packets.
inline std::vector<std::uint8_t> Packets(const Block& block, int sequence) {
  std::vector<std::uint8_t> bytes(576);
  for (int index = 0; index < 9; ++index) {
    std::copy_n(&block[60 * index], index < 8 ? 60 : 32, &bytes[64 * index]);
    const std::uint8_t tail[] = {static_cast<std::uint8_t>(sequence), static_cast<std::uint8_t>(sequence >> 8),
                                 static_cast<std::uint8_t>(index ^ 0x0F), 0x0F};
    std::copy_n(tail, 4, &bytes[64 * index + 60]);
  }
  return bytes;
}

/// A module that answers at once and moves stream bytes when the test says so.
class ScriptedDevice : public Device {
 public:
  explicit ScriptedDevice(Fields identity, bool high_speed = true)
      : identity_(std::move(identity)), high_speed_(high_speed) {}

  /// By default a reply is its command with the identity written over it.
  std::function<Block(const Block&)> answer = [this](const Block& command) { return With(identity_, command); };
  /// A command that this holds for fails on the bus.
  std::function<bool(const Block&)> fails = [](const Block&) { return false; };
  std::atomic<bool> is_silent = false;
  std::vector<Block> commands;
  std::vector<std::uint8_t> last_written;
  std::deque<std::uint8_t> replies;
  std::vector<std::uint8_t> late_replies;  ///< These come when somebody has waited in vain.
  int resets = 0;
  int port_cycles = 0;

  /// What happened since the last call: "1,0" for a settings command's actions, "#0" for another command, and "adc+"
  /// or "dac-" for transfers that were put in flight or cancelled.
  std::string Story() {
    const std::scoped_lock lock(mutex_);
    return std::exchange(story_, {}).join(' ').toStdString();
  }

  std::size_t InFlight(Pipe pipe) const { return (pipe == Pipe::kAdc ? reads_ : writes_).size(); }
  std::span<std::uint8_t> Next(Pipe pipe) const { return (pipe == Pipe::kAdc ? reads_ : writes_).front()->bytes; }
  void Finish(Pipe pipe, Outcome outcome = Outcome::kDone, std::size_t missing = 0) {
    auto& waiting = pipe == Pipe::kAdc ? reads_ : writes_;
    const Transfer* const transfer = waiting.front();
    transfer->on_end(outcome, transfer->bytes.size() - missing);
    waiting.pop_front();
  }

  /// Lets the ADC's transfers take these bytes, as far as they fill whole ones.
  void Feed(std::span<const std::uint8_t> bytes) {
    fed_.insert(fed_.end(), bytes.begin(), bytes.end());
    while (!reads_.empty() && fed_.size() >= Next(Pipe::kAdc).size()) {
      TakeFrom(fed_, Next(Pipe::kAdc));
      Finish(Pipe::kAdc);
    }
  }

  bool Submit(Pipe pipe, Transfer& transfer) override {
    if (pipe == Pipe::kCommandOut) {  // Without the lock: a test's answer may ask the driver.
      transfer.on_end(Hear(transfer.bytes) ? Outcome::kDone : Outcome::kFailed, transfer.bytes.size());
      return true;
    }
    const std::scoped_lock lock(mutex_);
    if (pipe == Pipe::kCommandIn) {
      unanswered_ = replies.empty() ? &transfer : nullptr;
      if (!unanswered_) transfer.on_end(Outcome::kDone, TakeFrom(replies, transfer.bytes));
    } else {
      if (InFlight(pipe) == 0) story_ << NameOf(pipe) + '+';
      (pipe == Pipe::kAdc ? reads_ : writes_).push_back(&transfer);
    }
    return true;
  }

  void Cancel(Pipe pipe) override {
    std::unique_lock lock(mutex_);
    if (pipe == Pipe::kCommandIn && unanswered_) {
      std::exchange(unanswered_, nullptr)->on_end(Outcome::kCancelled, 0);
      for (const std::uint8_t byte : std::exchange(late_replies, {})) replies.push_back(byte);
    }
    if ((pipe != Pipe::kAdc && pipe != Pipe::kDac) || InFlight(pipe) == 0) return;
    const bool is_drain = pipe == Pipe::kAdc && InFlight(pipe) == 1;
    is_drain ? story_.removeLast() : story_.append(NameOf(pipe) + '-');
    lock.unlock();  // Those whose transfers end may be holding locks under which they submit.
    while (InFlight(pipe) > 0) Finish(pipe, Outcome::kCancelled);
  }

  void Reset(Pipe) override { ++resets; }
  void CyclePort() override { ++port_cycles; }
  bool IsHighSpeed() const override { return high_speed_; }

 private:
  static QString NameOf(Pipe pipe) { return pipe == Pipe::kAdc ? "adc" : "dac"; }

  static std::size_t TakeFrom(std::deque<std::uint8_t>& source, std::span<std::uint8_t> bytes) {
    const std::size_t count = std::min(source.size(), bytes.size());
    std::copy_n(source.begin(), count, bytes.begin());
    source.erase(source.begin(), source.begin() + count);
    return count;
  }

  bool Hear(std::span<const std::uint8_t> bytes) {
    last_written.assign(bytes.begin(), bytes.end());
    Block command;
    for (int i = 0; i < 512; ++i) command[i] = bytes[high_speed_ ? i : i / 60 * 64 + i % 60];
    if (fails(command)) return false;
    commands.push_back(command);
    std::unique_lock lock(mutex_);
    story_ << (At(command, 0) == 18 ? QString::asprintf("%X,%X", +command[4], +command[6])
                                    : QString("#%1").arg(At(command, 0)));
    lock.unlock();
    if (is_silent) return true;
    const Block reply = answer(command);
    const auto framed =
        high_speed_ ? std::vector(reply.begin(), reply.end()) : Packets(reply, static_cast<int>(commands.size()));
    replies.insert(replies.end(), framed.begin(), framed.end());
    return true;
  }

  const Fields identity_;
  const bool high_speed_;
  std::recursive_mutex mutex_;
  QStringList story_;
  Transfer* unanswered_ = nullptr;
  std::deque<Transfer*> reads_;
  std::deque<Transfer*> writes_;
  std::deque<std::uint8_t> fed_;
};

/// What a module says about itself. Its device code is 6, and it has an attenuator where that may tell.
inline Fields Identity(int inputs, int outputs, int kind = 3, int count_word = 3, int serial = 77) {
  const auto n = [](int value) { return static_cast<std::uint64_t>(value); };
  return {{8, 2, 1},           {10, 2, outputs > 0}, {12, 2, 6},        {14, 2, n(inputs)},
          {16, 2, n(outputs)}, {300, 4, n(serial)},  {304, 4, n(kind)}, {504, 2, n(count_word)}};
}

/// A driver that has started up on a scripted device.
template <typename Class = Driver>
struct Bench {
  Bench(int type, const Fields& identity, bool high_speed = true, std::function<void(ScriptedDevice&)> prepare = {})
      : device(std::make_shared<ScriptedDevice>(identity, high_speed)),
        driver(std::static_pointer_cast<Class>(FamilyOfType(type)->make_driver(device, clock))) {
    if (prepare) prepare(*device);
    EXPECT_EQ(driver->StartUp(), 0u);
    start_up = device->Story();
    block = driver->GetData();
  }

  const Block& Last() const { return device->commands.back(); }
  /// To every command, with its code unless the fields have another.
  void Reply(const Fields& fields) const {
    device->answer = [fields](const Block& command) { return With(Fields{{0, 2, At(command, 0)}} + fields); };
  }
  void Fail(bool fails = true) const {
    device->fails = [fails](const Block&) { return fails; };
  }

  test::FakeClock clock;
  std::shared_ptr<ScriptedDevice> device;
  std::shared_ptr<Class> driver;
  std::string start_up;
  qxadc::DeviceInfoBlock block;  ///< The caller's.
};

}  // namespace qelora::drivers::usb
