#include "scenario.h"

#include <cmath>

#include "platform/event_log.h"
#include "qxadc/qxadc.h"
#include "server/pathctl/pathctl.h"

namespace qelora::test {

int CountInJournal(const QString& text) {
  return static_cast<int>(std::ranges::count_if(
      platform::ReadEvents(1000), [&](const platform::EventRecord& record) { return record.text.contains(text); }));
}

qint64 ServerProcess() {
  const QList<qint64> servers = ProcessesInHome("acqserver");
  if (servers.size() != 1) throw std::runtime_error(std::to_string(servers.size()) + " servers run");
  return servers.first();
}

testing::AssertionResult IsRamp(std::span<const float> samples, float step) {
  for (std::size_t i = 1; i < samples.size(); ++i) {
    if ((std::lround(samples[i - 1] / step) + 1) % 32768 != std::lround(samples[i] / step)) {
      return testing::AssertionFailure() << "sample " << i << ": " << samples[i] << " after " << samples[i - 1];
    }
  }
  return testing::AssertionSuccess();
}

formats::DeviceConfig DeviceAsItIs(int inputs, int serial) {
  qxadc::DeviceInfoBlock block{};
  qxadc::QxOpen(15, 0);
  qxadc::AdcGetInfo(15, 0, &block);
  qxadc::QxClose(15, 0);
  formats::DeviceConfig device;
  device.type = 15;
  device.serial = serial;
  device.settings.Channel = (1u << inputs) - 1;
  device.settings.ModaADC = block.adc_mode;
  device.settings.Rate = block.adc_rate_code;
  device.settings.RateDAC = block.dac_rate_code;
  device.settings.ExtOporFreq = block.adc_external_clock_hz;
  return device;
}

void SaveDevicesConfig(const formats::DeviceConfig& device) {
  const QString path = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirConfig) + formats::kDevicesConfigName;
  if (!formats::MergeIntoDevicesConfig(path, std::span(&device, 1))) throw std::runtime_error("not saved");
}

bool WaitForKind(const Client& client, int channel, ChannelKind kind) {
  return WaitFor([&] { return client.Kind(channel) == kind; });
}

}  // namespace qelora::test
