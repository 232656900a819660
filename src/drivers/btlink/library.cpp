#include "drivers/btlink/library.h"

#include <algorithm>

#include "drivers/btlink/osc.h"
#include "drivers/btlink/tomu.h"
#include "qxadc/qxadc.h"

namespace qelora::drivers::btlink {

StatusWord Library::SetMode(int number, int mode, const std::stop_token& stop) {
  if (mode == qxadc::kBthSearch) return Search(number, stop);
  const std::scoped_lock lock(mutex_);
  if (mode == qxadc::kBthEnable || mode == qxadc::kBthDisable) {
    is_enabled_ = mode == qxadc::kBthEnable;
    return kNotEnabled;
  }
  has_selection_ = mode >= qxadc::kBthSelect && mode < qxadc::kBthSelect + kEntries;
  slots_ = {has_selection_ ? found_[mode - qxadc::kBthSelect] : 0};
  return result::kOk;
}

StatusWord Library::Search(int number, const std::stop_token& stop) {
  if (radio_.Count() == 0) return kNoRadio;
  const std::vector<BthDeviceEntry> devices = radio_.Inquire(stop);
  const std::uint32_t module_class = type_ == qxadc::kTypeOltra ? kTomuClass : kOscClass;
  const std::scoped_lock lock(mutex_);
  found_ = {};
  int count = 0;
  for (const BthDeviceEntry& device : devices) {
    if (device.device_class == module_class && count < kEntries) found_[count++] = device.address;
  }
  slots_ = found_;
  default_number_ = number;
  has_selection_ = false;
  return devices.empty() ? kNoDevice : count == 0 ? kNoModule : result::kOk;
}

std::optional<int> Library::SelectedNumber() const {
  const std::scoped_lock lock(mutex_);
  return has_selection_ ? std::optional(default_number_) : std::nullopt;
}

std::optional<int> Library::EntryOf(DeviceAddress device) const {
  const std::scoped_lock lock(mutex_);
  const auto found = std::ranges::find(found_, device);
  return found == found_.end() ? std::nullopt : std::optional<int>(found - found_.begin());
}

int Library::Tag(int slot) const {
  const std::scoped_lock lock(mutex_);
  return slots_[slot] != 0 ? -1 : 0;
}

StatusWord Library::Check(int slot) const {
  if (const std::scoped_lock lock(mutex_); !is_enabled_) return kNotEnabled;
  if (radio_.Count() == 0) return kNoRadio;
  return Tag(slot) == 0 ? result::kNotReady : result::kOk;
}

std::shared_ptr<BluetoothSlot> Library::MakeSlot(int slot, Timeout open_timeout, Timeout command_timeout,
                                                 std::function<void()> on_state_change) {
  const std::scoped_lock lock(mutex_);
  timeouts_.Set(open_timeout, command_timeout);
  link::Context context{type_, timeouts_, clock_, std::move(on_state_change), stop_keeper_};
  if (type_ == qxadc::kTypeOltra) return std::make_shared<Tomu>(std::move(context), radio_, slots_[slot]);
  return std::make_shared<Osc>(std::move(context), radio_, slots_[slot]);
}

}  // namespace qelora::drivers::btlink
