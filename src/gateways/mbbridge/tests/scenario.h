#pragma once

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <span>

#include "platform/bytes.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/sensors/sensors.h"
#include "support/wait.h"

namespace qelora::mbbridge {

using dataport::ChannelKind;

inline QString SensorLogText(const QString& name = "modbus.log") {
  return platform::DecodeTextFile(test::ReadFile(pathctl::ConfigPath(name)));
}

/// A slave on a busy computer may miss two probes, and each address is probed every 32 s.
constexpr std::chrono::seconds kTimeToBeFound{100};

/// The channel's index, once it is of that kind and, unless its sensor is away, has samples.
inline int WaitForSensor(test::Client& client, const QString& name, ChannelKind kind = ChannelKind::kModbus) {
  int channel = -1;
  const bool is_there = test::WaitFor(
      [&] {
        channel = client.FindChannelByName(name).value_or(-1);
        return client.Kind(channel) == kind &&
               (kind == ChannelKind::kOtherPublished || client.CurrentTime(channel) > 0);
      },
      kTimeToBeFound);
  if (!is_there) throw std::runtime_error("no channel " + name.toStdString());
  return channel;
}

inline testing::AssertionResult CountsUp(std::span<const float> samples) {
  for (std::size_t index = 1; index < samples.size(); ++index) {
    if (samples[index] == std::fmod(samples[index - 1] + 1, 32768.f)) continue;
    return testing::AssertionFailure() << samples[index] << " follows " << samples[index - 1] << " at " << index;
  }
  return testing::AssertionSuccess();
}

template <typename Value>
void Store(char* field, Value value) {
  std::memcpy(field, &value, sizeof value);
}

template <typename Value>
Value Load(const char* field) {
  return platform::FromBytes<Value>({field, sizeof(Value)});
}

}  // namespace qelora::mbbridge
