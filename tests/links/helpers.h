#pragma once

#include <gtest/gtest.h>

#include <csignal>
#include <future>
#include <span>

#include "platform/program.h"
#include "qxadc/qxadc.h"
#include "support/process.h"
#include "support/wire.h"

namespace qelora::test {

/// For a call that a loaded machine must not make fail, in milliseconds.
inline constexpr int kLongTimeout = 30'000;

/// A second user of one module.
class OtherUser : public Process {
 public:
  OtherUser(int type, int dsp) : Process("module_peer") { Ask(QString("module %1 %2").arg(type).arg(dsp)); }

  int Ask(const QString& command) {
    WriteLine(command);
    return ReadLine().toInt();
  }
};

inline qxadc::DeviceInfoBlock BlockOf(int type, int dsp) {
  qxadc::DeviceInfoBlock block{};
  qxadc::AdcGetInfo(type, dsp, &block);
  return block;
}

/// The first words of a running ADC's ring, once it has so many.
inline std::span<const std::int16_t> FirstWords(int type, int dsp, int count) {
  std::int16_t* ring = nullptr;
  int words = 0;
  const bool has_them = qxadc::QxGetBufferADC(type, dsp, &ring, &words) == qxadc::kOk &&
                        WaitFor([&] { return BlockOf(type, dsp).adc_position >= count; });
  if (!has_them) throw std::runtime_error("the samples do not come");
  return {ring, static_cast<std::size_t>(count)};
}

/// Makes a call on another thread, and keeps the event loop running until it returns.
template <typename Call>
int CallAside(Call call) {
  std::future<int> result = std::async(std::launch::async, call);
  EXPECT_TRUE(WaitFor([&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
  return result.get();
}

/// Kills a program of this home, and returns when it is gone.
inline void Kill(const QString& program) {
  const qint64 process = ProcessesInHome(program).at(0);
  ::kill(static_cast<pid_t>(process), SIGKILL);
  EXPECT_TRUE(WaitFor([=] { return !platform::IsProcessRunning(process); }));
}

/// Half a second after `kill` each of the modules has been told to stop its DAC.
inline void ExpectStop(std::span<const CommandTrace> traces, const std::function<void()>& kill) {
  const auto stops_dac = [](const QByteArray& command) {
    return WordAt(command, 0) == 18 && WordAt(command, 6) == 0xFFFF;
  };
  std::vector<std::size_t> before;
  for (const CommandTrace& trace : traces) before.push_back(trace.Commands().size());
  kill();
  const auto begin = std::chrono::steady_clock::now();
  for (std::size_t n = 0; n < traces.size(); ++n) {
    EXPECT_TRUE(WaitFor([&] {
      const std::vector<QByteArray> commands = traces[n].Commands();
      return std::any_of(commands.begin() + before[n], commands.end(), stops_dac);
    }));
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
    EXPECT_LT(time, std::chrono::milliseconds(500)) << n;
  }
}

}  // namespace qelora::test
