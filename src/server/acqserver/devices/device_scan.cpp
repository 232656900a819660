#include "server/acqserver/devices/device_scan.h"

#include <algorithm>
#include <array>

#include "qxadc/device_type.h"
#include "server/acqserver/devices/device_commands.h"
#include "server/acqserver/journal.h"
#include "server/acqserver/server_block.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

/// Calls `probe` with each address worth trying; it tells whether a device answered. A module that can be unplugged
/// keeps its number, so there may be others behind a free one.
template <typename Probe>
void Scan(Probe probe) {
  for (int type = 0; type < kTypeCount; ++type) {
    for (int dsp = 0; dsp < kDspCount; ++dsp) {
      if (!probe(DeviceAddress{type, dsp}) && type < kFirstUsbType) break;
    }
  }
}

/// The versions for the journal; empty when no working device is there.
std::optional<QString> Versions(DeviceAddress device) {
  std::string dsp, driver, library;
  if (AdcGetVersion(device.type, device.dsp, &dsp, &driver, &library) != kOk || dsp.empty()) return std::nullopt;
  return QString::fromStdString(", verDSP " + dsp + ", verDRV " + driver + ", verLIB " + library);
}

/// The library's calls for one side of a module.
struct Side {
  int (*is_present)(int, int, int*);
  int (*map_ring)(int, int, std::int16_t**, int*);
  int (*release_ring)(int, int, const std::int16_t*);
};
constexpr Side kAdcSide{AdcGetEnableAdc, QxGetBufferADC, AdcRemBuffer};
constexpr Side kDacSide{AdcGetEnableDac, QxGetBufferDAC, AdcRemBufferDac};

/// Adds the device to `modules` if it has that side.
bool Take(DeviceAddress device, const Side& side, std::vector<Module>& modules) {
  const auto [type, dsp] = device;
  int present = 0;
  if (side.is_present(type, dsp, &present) != kOk || present != 1) return false;
  if (modules.size() == kMaxModules) {
    JournalError(QString("acqserver: слишком много модулей, typeADC %1, nDSP %2 не используется").arg(type).arg(dsp));
    return false;
  }

  Module module;
  static_cast<DeviceAddress&>(module) = device;
  std::int16_t* ring = nullptr;
  if (side.map_ring(type, dsp, &ring, &module.ring_words) != kOk) return false;
  module.ring.reset(ring, [device, side](std::int16_t* view) { side.release_ring(device.type, device.dsp, view); });
  module.Refresh();
  QxGetInstance(type, dsp, &module.instance);
  module.serial = dsp;
  if (type >= kFirstUsbType) QxGetSerialNumberDSP(type, dsp, &module.serial);
  std::array<char, sizeof(ModuleS::Name)> name{};
  QxGetNameDevice(type, dsp, name.data(), name.size());
  module.name = name.data();
  modules.push_back(std::move(module));
  return true;
}

void AskForSimulatedSensors(Module& module) {
  SensorChannel sensor;
  for (int input = 0; input < kMaxAdcChannels && QxGetSensorADC(module.type, module.dsp, input, &sensor) == kOk;
       ++input) {
    module.simulated_sensors.push_back(sensor);
  }
}

bool OpenAdc(DeviceAddress device, std::vector<Module>& modules) {
  if (device.type == kTypeSorva || QxOpen(device.type, device.dsp) != kOk) return false;
  const auto versions = Versions(device);
  if (versions && Take(device, kAdcSide, modules)) {
    AskForSimulatedSensors(modules.back());
    JournalSuccess(QString::asprintf("acqserver: Open ADC typeADC %d, nDSP %d, Serial %d", device.type, device.dsp,
                                     modules.back().serial) +
                   *versions);
  }
  ClockCheck(device);
  return true;
}

}  // namespace

Modules OpenDevices() {
  Modules modules;
  std::vector<DeviceAddress> missing;
  Scan([&](DeviceAddress device) {
    const bool is_there = OpenAdc(device, modules.adc);
    if (!is_there && device.type != kTypeSorva) missing.push_back(device);
    return is_there;
  });
  Scan([&](DeviceAddress device) {
    if (!Versions(device)) return false;
    // One that has come since is left to the next look, for with its output alone it would never get its inputs.
    if (std::ranges::count(missing, device) == 0) Take(device, kDacSide, modules.dac);
    return true;
  });
  return modules;
}

void CloseDevices(Modules& modules) {
  for (std::vector<Module>* side : {&modules.adc, &modules.dac}) {
    for (const Module& module : std::exchange(*side, {})) AdcClose(module.type, module.dsp);
  }
}

bool FindsNewDevice(std::span<const DeviceAddress> known, const std::stop_token& stop) {
  for (int type = kFirstUsbType; type < kTypeCount && !stop.stop_requested(); ++type) {
    for (int dsp = 0; dsp < kDspCount; ++dsp) {
      if (std::ranges::count(known, DeviceAddress{type, dsp}) != 0) continue;
      if (QxOpen(type, dsp) != kOk) continue;
      const bool works = Versions({type, dsp}).has_value();
      QxClose(type, dsp);
      if (works) return true;
    }
  }
  return false;
}

}  // namespace qelora::acqserver
