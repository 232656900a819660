#include "devices/devhub/converter/channel.h"

#include <algorithm>
#include <cmath>

#include "qxadc/device_type.h"
#include "server/dataport/channel_view.h"

namespace qelora::devhub::converter {
namespace {

/// From this gain up, an input that has a pre-amplifier steps that instead.
constexpr double kGainWithPreamplifier = 8;
constexpr double kHighestPreamplifierGain = 32;
constexpr int kSecondSupplyMode = 2;

using Block = qxadc::DeviceInfoBlock;

}  // namespace

float CutToTwoDigits(double value) {
  // A range of 10 comes out of the server's floats as 9.9999995, and must not be cut to 9.9.
  constexpr double kFloatSlack = 1 + 1e-6;
  const double size = std::abs(value) * kFloatSlack;
  if (size == 0 || !std::isfinite(size)) return 0;
  const double step = std::pow(10, std::floor(std::log10(size)) - 1);
  return static_cast<float>(step * std::trunc(size / step));
}

void channel::Attach(dataport::CDataportCtrl* control, UnsavedSettings* unsaved, std::shared_ptr<device> owner,
                     const FoundChannel& found) {
  control_ = control;
  unsaved_ = unsaved;
  device_ = std::move(owner);
  physical_ = found.physical;
  index_ = found.index;
  enabled_ = found.enabled;
  description_ = unsaved_ ? unsaved_->Over(input(), found.description) : found.description;
}

void channel::set_description(const Description& description) {
  Describe([&](Description& present) { present = description; });
}

void channel::Describe(const std::function<void(Description&)>& change) {
  const auto make_change = [&](Description& description) {
    change(description);
    if (description.amplify == 0) description.amplify = 1;
  };
  if (unsaved_) unsaved_->Describe(input(), description_, make_change);
  make_change(description_);
}

Input channel::input() const {
  return {device_ ? device_->type() : -1, device_ ? device_->serial() : -1, physical_};
}

bool channel::on_type12() const {
  return device_ && device_->type() == qxadc::kTypeNerva;
}

int channel::Index() const {
  if (!device_ || device_->type() < 0) return index_;
  const std::optional<int> module = Module();
  for (int index = 0, count = module ? control_->QuanChan() : 0; index < count; ++index) {
    const std::optional<dataport::ChannelKind> kind = control_->Kind(index);
    if (kind != dataport::ChannelKind::kAdc && kind != dataport::ChannelKind::kSwitchedOff) continue;
    const server::ChanEntryS entry = dataport::ChannelView(control_->PointAllInfo(), index).entry();
    if (entry.ModuleIndex == *module && entry.SubChannel == physical_) return index;
  }
  return FoundChannel::kPlaceholder;
}

float channel::level() const {
  const float level = control_ ? control_->CurLevel(Index()) : 0;
  return level > 0 ? level : 0;
}

float channel::max_level() const {
  const int index = control_ ? Index() : FoundChannel::kPlaceholder;
  const double range = control_ ? control_->MaxLevel(index) : 0;
  if (!(range > 0)) return 0;
  // A smart sensor's channel has 0 for both.
  const auto change = [](double in_force, double edited) { return in_force == edited ? 1 : in_force / edited; };
  return CutToTwoDigits(range * change(control_->Sense(index), sense()) *
                        change(control_->GetAmplify(index), amplify()));
}

bool channel::set_enabled(bool enabled) {
  if (enabled == enabled_) return true;
  const auto change = [=, this](Block& block) {
    block.adc_channel_mask = WithInput(block.adc_channel_mask, physical_, enabled);
  };
  if (!device_ || !device_->Edit(change)) return false;
  enabled_ = enabled;
  return true;
}

bool channel::can_toggle() const {
  if (device_ && enabled_ && device_->Open().Get<int>(qxadc::QxGetNumberInputADC) == 1) return false;
  return !differential() || physical_ % 2 == 0;
}

bool channel::can_step_gain() const {
  const int type = device_ ? device_->type() : -1;
  return type == qxadc::kTypeKalda2 || type == qxadc::kTypeKalda || type == qxadc::kTypeLirra;
}

void channel::step_gain(int step) {
  const auto present = device_ ? device_->read_settings() : std::nullopt;
  if (!present) return;
  int gain_code = present->gain_code[physical_];
  int preamplifier_code = present->preamplifier_code[physical_];
  const double preamplifier_gain = present->preamplifier_gain[physical_];
  const bool has_preamplifier = present->gain[physical_] >= kGainWithPreamplifier && control_->PrusEna(Index()) == 1;
  if (has_preamplifier && step > 0 && preamplifier_gain >= kHighestPreamplifierGain) return;
  if (has_preamplifier && (step > 0 || preamplifier_gain > 1)) {
    preamplifier_code += step;
  } else {
    const int gains = static_cast<int>(qxadc::TraitsOf(device_->type()).gains.size());
    gain_code = std::clamp(gain_code + step, 0, gains - 1);
  }
  device_->Edit([=, this](Block& block) {
    block.gain_code[physical_] = static_cast<std::uint16_t>(gain_code);
    block.preamplifier_code[physical_] = static_cast<std::uint16_t>(preamplifier_code);
  });
}

bool channel::differential() const {
  const auto block = device_ && device_->has_differential() ? device_->read_settings() : std::nullopt;
  return block && HasInput(block->differential_mask, physical_);
}

bool channel::set_differential(bool on) {
  return device_ && device_->has_differential() && device_->Edit([=, this](Block& block) {
    block.differential_mask = WithInput(block.differential_mask, physical_, on);
  });
}

int channel::icp() const {
  const auto block = device_ ? device_->read_settings() : std::nullopt;
  return block ? SupplyMode(*block, physical_) : 0;
}

bool channel::set_icp(int mode) {
  if (!device_ || !device_->has_icp() || on_type12() || mode < 0 || mode > kSecondSupplyMode) return false;
  return device_->Edit([=, this](Block& block) {
    block.icp_mask = WithInput(block.icp_mask, physical_, mode != 0);
    block.icp_second_mode_mask = WithInput(block.icp_second_mode_mask, physical_, mode == kSecondSupplyMode);
  });
}

void channel::paste(const clipboard& record) {
  set_enabled(record.enabled);
  set_description(record.description);
  set_differential(record.differential);
  set_icp(record.icp);
}

void channel::Revert(const Description& description) {
  if (device_) device_->CancelEdits();
  if (const auto block = device_ ? device_->read_settings() : std::nullopt) {
    enabled_ = HasInput(block->adc_channel_mask, physical_);
  }
  description_ = description;
}

}  // namespace qelora::devhub::converter
