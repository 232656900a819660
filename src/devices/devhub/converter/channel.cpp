#include "devices/devhub/converter/channel.h"

#include <cmath>

#include "qxadc/device_type.h"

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

void channel::Attach(dataport::CDataportCtrl* control, std::shared_ptr<device> owner, const FoundChannel& found) {
  if (!control_) description_ = found.description;
  if (description_.name.isEmpty()) description_.name = found.description.name;
  if (description_.units.isEmpty()) description_.units = found.description.units;
  has_edits_ &= description_ != found.description;
  control_ = control;
  device_ = std::move(owner);
  physical_ = found.physical;
  index_ = found.index;
  enabled_ = found.enabled;
}

void channel::Succeed(const channel& predecessor) {
  if (predecessor.has_edits_ && predecessor.description_ != description_) Edit() = predecessor.description_;
}

Description& channel::Edit() {
  has_edits_ = true;
  return description_;
}

void channel::set_description(const Description& description) {
  Edit() = description;
  set_amplify(description.amplify);
}

bool channel::on_type12() const {
  return device_ && device_->identity().type == qxadc::kTypeNerva;
}

float channel::level() const {
  const float level = control_ ? control_->CurLevel(index_) : 0;
  return level > 0 ? level : 0;
}

float channel::max_level() const {
  const double range = control_ ? control_->MaxLevel(index_) : 0;
  if (!(range > 0)) return 0;
  // A smart sensor's channel has 0 for both.
  const auto change = [](double in_force, double edited) { return in_force == edited ? 1 : in_force / edited; };
  return CutToTwoDigits(range * change(control_->Sense(index_), sense()) *
                        change(control_->GetAmplify(index_), amplify()));
}

void channel::set_enabled(bool enabled) {
  if (std::exchange(enabled_, enabled) != enabled && HasModule()) {
    control_->OnOffChannel(device_->identity().module, physical_, enabled);
  }
}

bool channel::can_toggle() const {
  if (device_ && enabled_ && OpenedModule(device_->identity()).Get<int>(qxadc::QxGetNumberInputADC) == 1) return false;
  return !differential() || physical_ % 2 == 0;
}

bool channel::can_step_gain() const {
  const int type = device_ ? device_->identity().type : -1;
  return type == qxadc::kTypeKalda2 || type == qxadc::kTypeKalda || type == qxadc::kTypeLirra;
}

void channel::StepGain(int step) {
  using namespace qxadc;
  if (!HasModule()) return;
  const OpenedModule module(device_->identity());
  if (module.Get<double>(QxGetAmplifyADC, physical_) >= kGainWithPreamplifier && control_->PrusEna(index_) == 1) {
    const double gain = module.Get<double>(QxGetPreAmplifyADC, physical_).value_or(1);
    if (step > 0 && gain >= kHighestPreamplifierGain) return;
    if (step > 0 || gain > 1) {
      module.Call(QxSetNextPreAmplifyADC, physical_, step);
      return;
    }
  }
  module.Call(QxSetNextAmplifyADC, physical_, step);
}

int channel::SwitchDifferential(int mode) const {
  if (!HasModule() || !device_->has_differential()) return 0;
  return control_->SetSinDiffChannel(device_->identity().module, physical_, mode);
}

int channel::icp() const {
  const auto block = HasModule() ? device_->read_settings() : std::nullopt;
  return block ? SupplyMode(*block, physical_) : 0;
}

void channel::set_icp(int mode) {
  if (HasModule() && device_->has_icp() && !on_type12()) control_->SetICP(device_->identity().module, physical_, mode);
}

void channel::paste(const clipboard& record) {
  set_enabled(record.enabled);
  set_description(record.description);
  set_differential(record.differential);
  set_icp(record.icp);
}

}  // namespace qelora::devhub::converter
