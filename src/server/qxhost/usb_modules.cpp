#include "server/qxhost/usb_modules.h"

#include <algorithm>

#include "drivers/common/driver_module.h"
#include "platform/waiting.h"
#include "server/qxhost/lines_off.h"
#include "server/qxhost/reports.h"

namespace qelora::qxhost {
namespace {

/// Less than the five seconds for which logind waits.
constexpr std::chrono::seconds kPatienceBeforeSleep{4};

}  // namespace

UsbModules::~UsbModules() {
  for (auto& [_, slot] : slots_) Remove(slot);
}

void UsbModules::Attach(Key key, Arrival arrival) {
  if (slots_.contains(key)) return;
  std::shared_ptr<drivers::usb::Driver> driver = arrival.family.make_driver(arrival.device, clock_);
  Slot& slot = slots_[key];
  slot.driver = std::move(driver);
  Post(slot, [this, &slot, arrival = std::move(arrival)] { StartUp(slot, arrival); });
}

void UsbModules::Detach(Key key) {
  const auto found = slots_.extract(key);
  if (found && Remove(found.mapped())) ReportDeviceChange(qxadc::DeviceChange::kRemoval);
}

void UsbModules::FinishFirstStartUps() {
  WaitForJobs(kPatienceForStartUps);
  gives_notices_ = true;
}

void UsbModules::StartUp(Slot& slot, const Arrival& arrival) {
  const QString who = QString("модуль %1 (%2)").arg(arrival.family.name, arrival.place);
  if (const drivers::StatusWord code = slot.driver->StartUp(); code != 0) {
    if (slot.driver->Link() != qxadc::kLinkReady) return;  // It was unplugged meanwhile.
    ReportError(who + QString(" не отвечает, код 0x%1. Проверьте кабель и подключите модуль заново").arg(code, 0, 16));
    return;
  }
  const auto module =
      arrival.make_module ? arrival.make_module(slot.driver) : std::make_shared<drivers::DriverModule>(slot.driver);
  // One with a power supply of its own has kept them through an unplug.
  if (gives_notices_) {
    SwitchLinesOff(*module, who + ": подключён во время работы");
  } else if (lines_mark_.WasLeft()) {
    SwitchLinesOff(*module, who + ": прошлая работа с ним была прервана");
  }
  const drivers::Traits traits = slot.driver->GetTraits();
  lines_mark_.Remove(traits.serial);
  const int end = arrival.number ? *arrival.number + 1 : qxadc::kDspCount;
  for (qxadc::Address address{traits.type, arrival.number.value_or(0)}; address.dsp < end; ++address.dsp) {
    if (!rack_.Plug(address, traits.serial, module)) continue;
    slot.address = address;
    if (gives_notices_) ReportDeviceChange(qxadc::DeviceChange::kArrival);
    return;
  }
  ReportError(who + ": нет свободного места. Отключите один из модулей и подключите этот заново");
}

bool UsbModules::Remove(Slot& slot) {
  slot.driver->Release();
  slot.jobs.WaitUntilDone();
  if (!slot.address) return false;
  if (rack_.Find(*slot.address)->HeldLines() != 0) lines_mark_.Add(slot.driver->GetTraits().serial);
  rack_.Unplug(*slot.address);
  return true;
}

void UsbModules::Post(Slot& slot, std::function<void()> job) {
  ++slot.jobs_to_do;
  slot.jobs.Add([&slot, job = std::move(job)] {
    job();
    --slot.jobs_to_do;
  });
}

void UsbModules::WaitForJobs(std::chrono::seconds patience) const {
  const auto is_idle = [](const auto& entry) { return entry.second.jobs_to_do == 0; };
  platform::PollUntil([&] { return std::ranges::all_of(slots_, is_idle); }, patience);
}

void UsbModules::FollowSleep(bool falls_asleep) {
  for (auto& [_, slot] : slots_) {
    Post(slot, [this, &slot = slot, falls_asleep] {
      if (!slot.address) return;
      if (!falls_asleep) return slot.driver->Wake();
      if (const auto module = rack_.Find(*slot.address)) module->SwitchAllOff();
      slot.driver->Sleep();
    });
  }
  if (falls_asleep) WaitForJobs(kPatienceBeforeSleep);
}

}  // namespace qelora::qxhost
