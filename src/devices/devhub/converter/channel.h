#pragma once

#include <QString>
#include <memory>

#include "devices/devhub/converter/device.h"

namespace qelora::devhub::converter {

/// A channel as a crawl has found it.
struct FoundChannel {
  /// The index of an input that the server does not list.
  static constexpr int kPlaceholder = -1;

  QString key;
  int physical = 0;  ///< The input of its module, or its number among the smart sensors' channels.
  int index = kPlaceholder;
  bool enabled = false;
  Description description = {};

  bool operator==(const FoundChannel&) const = default;
};

/// An input of a module, or a smart sensor's channel, which has no device. Its switches act on the module at once.
class channel {
 public:
  struct clipboard {
    bool enabled = false;
    Description description = {};
    bool differential = false;
    int icp = 0;

    bool operator==(const clipboard&) const = default;
  };

  /// The description is the server's, unless there is an edit that it has not learnt. `unsaved` outlives the channel,
  /// and is null for one that has no edits.
  void Attach(dataport::CDataportCtrl* control, UnsavedSettings* unsaved, std::shared_ptr<device> owner,
              const FoundChannel& found);

  const device* owner() const { return device_.get(); }
  int physical() const { return physical_; }
  bool on_type12() const;

  const QString& name() const { return description_.name; }
  const QString& units() const { return description_.units; }
  float sense() const { return description_.sense; }
  float reference() const { return std::max(description_.reference, 0.f); }
  float shift() const { return description_.shift; }
  float amplify() const { return description_.amplify; }
  const QString& afch() const { return description_.afch; }
  void set_name(const QString& name) { Set(&Description::name, name); }
  void set_units(const QString& units) { Set(&Description::units, units); }
  void set_sense(float sense) { Set(&Description::sense, sense); }
  void set_reference(float reference) { Set(&Description::reference, reference); }
  void set_shift(float shift) { Set(&Description::shift, shift); }
  void set_amplify(float amplify) { Set(&Description::amplify, amplify); }
  void set_afch(const QString& file) { Set(&Description::afch, file); }
  const Description& description() const { return description_; }
  void set_description(const Description& description);

  /// The share of full scale that the signal takes.
  float level() const;
  /// The range that the channel will have once the edits are in force, cut to two digits; 0 for a placeholder.
  float max_level() const;

  bool enabled() const { return enabled_; }
  /// This and the other switches return false when the module is away, and nothing is known of it.
  bool set_enabled(bool enabled);
  /// Not the module's last input that is on, nor the odd one of a differential pair.
  bool can_toggle() const;

  bool can_step_gain() const;
  /// Up or down.
  void step_gain(int step);

  bool differential() const;
  bool set_differential(bool on);
  /// The mode of the sensor supply: 0 for none, 1 or 2.
  int icp() const;
  bool set_icp(int mode);

  clipboard copy() const { return {enabled_, description_, differential(), icp()}; }
  void paste(const clipboard& record);
  /// Undoes what nobody has confirmed, where `description` is the former one.
  void Revert(const Description& description);

 private:
  template <typename Value>
  void Set(Value Description::*field, const Value& value) {
    Describe([&](Description& description) { description.*field = value; });
  }
  void Describe(const std::function<void(Description&)>& change);
  Input input() const;
  /// The place of its module, if it has one that is there.
  std::optional<int> Module() const { return control_ && device_ ? device_->place() : std::nullopt; }
  /// The place that the server's list gives it now.
  int Index() const;

  dataport::CDataportCtrl* control_ = nullptr;
  std::shared_ptr<device> device_;
  int physical_ = 0;
  int index_ = FoundChannel::kPlaceholder;  ///< At the last crawl.
  bool enabled_ = false;
  Description description_;
  UnsavedSettings* unsaved_ = nullptr;
};

/// Towards zero, and without its sign; 0 for what is not finite.
float CutToTwoDigits(double value);

}  // namespace qelora::devhub::converter
