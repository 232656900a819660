#include "devices/devhub/converter/channel.h"

#include <cmath>

#include "qxadc/device_type.h"
#include "server/dataport/channel_view.h"

namespace qelora::devhub::converter {
namespace {

/// From this gain up, an input that has a pre-amplifier steps that instead.
constexpr double kGainWithPreamplifier = 8;
constexpr double kHighestPreamplifierGain = 32;

}  // namespace

float CutToTwoDigits(double value) {
  // A range of 10 comes out of the server's floats as 9.9999995, and must not be cut to 9.9.
  constexpr double kFloatSlack = 1 + 1e-6;
  const double size = std::abs(value) * kFloatSlack;
  if (size == 0 || !std::isfinite(size)) return 0;
  const double step = std::pow(10, std::floor(std::log10(size)) - 1);
  return static_cast<float>(step * std::trunc(size / step));
}

void channel::Attach(dataport::CDataportCtrl* control, PendingEdits* edits, std::shared_ptr<device> owner,
                     const FoundChannel& found) {
  control_ = control;
  edits_ = edits;
  device_ = std::move(owner);
  physical_ = found.physical;
  index_ = found.index;
  enabled_ = found.enabled;
  found_ = found.description;
  description_ = edits_ ? edits_->Over(input(), found_) : found_;
}

void channel::set_description(Description description) {
  if (description.amplify == 0) description.amplify = 1;
  description_ = std::move(description);
  if (edits_) edits_->Set(input(), description_, found_);
}

PendingEdits::Input channel::input() const {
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
  const std::optional<int> module = Module();
  if (!module || !device_->Edit([&] { control_->OnOffChannel(*module, physical_, enabled); })) return false;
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
  if (Module()) device_->Edit([=, this] { StepGain(step); });
}

void channel::StepGain(int step) {
  using namespace qxadc;
  const OpenedModule module = device_->Open();
  if (module.Get<double>(QxGetAmplifyADC, physical_) >= kGainWithPreamplifier && control_->PrusEna(Index()) == 1) {
    const double gain = module.Get<double>(QxGetPreAmplifyADC, physical_).value_or(1);
    if (step > 0 && gain >= kHighestPreamplifierGain) return;
    if (step > 0 || gain > 1) {
      module.Call(QxSetNextPreAmplifyADC, physical_, step);
      return;
    }
  }
  module.Call(QxSetNextAmplifyADC, physical_, step);
}

bool channel::set_differential(bool on) {
  return device_ && device_->Edit([=, this] { SwitchDifferential(on); });
}

int channel::SwitchDifferential(int mode) const {
  const std::optional<int> module = Module();
  return module && device_->has_differential() ? control_->SetSinDiffChannel(*module, physical_, mode) : 0;
}

int channel::icp() const {
  const auto block = device_ ? device_->read_settings() : std::nullopt;
  return block ? SupplyMode(*block, physical_) : 0;
}

bool channel::set_icp(int mode) {
  const std::optional<int> module = Module();
  return module && device_->has_icp() && !on_type12() &&
         device_->Edit([&] { control_->SetICP(*module, physical_, mode); });
}

void channel::paste(const clipboard& record) {
  set_enabled(record.enabled);
  set_description(record.description);
  set_differential(record.differential);
  set_icp(record.icp);
}

}  // namespace qelora::devhub::converter
