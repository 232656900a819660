#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <functional>

#include "measurements/common/panels.h"
#include "measurements/vibgauge/dry_contact.h"
#include "measurements/vibgauge/settings.h"
#include "measurements/vibgauge/watch.h"

namespace qelora::vibgauge {

/// The lamp beside a threshold.
class Lamp : public QWidget {
  Q_OBJECT

 public:
  explicit Lamp(const QString& name);

  Verdict state() const { return state_; }
  void SetState(Verdict state);

 private:
  void paintEvent(QPaintEvent* event) override;

  Verdict state_ = Verdict::kOff;
};

/// The thresholds with their lamps and, while they are watched, the settings of the dry contact.
class ProtectionPanel : public QWidget {
 public:
  using Change = std::function<void(Settings&)>;

  /// `edit` gets what the user changes.
  explicit ProtectionPanel(std::function<void(const Change&)> edit);

  /// While a record is played the thresholds only judge that.
  void ShowSettings(const Settings& settings, const DryContact& contact, bool is_played);
  void SetLamp(Quantity quantity, Verdict state) { lamps_[quantity]->SetState(state); }

 private:
  QGroupBox* NewThresholdGroup();
  QGroupBox* NewContactGroup();
  QCheckBox* NewSwitch(std::int32_t Settings::*field, const QString& name, const QString& text);
  QComboBox* NewList(const QString& name, const std::function<void(Settings&, int)>& choose);
  void ShowContact(const Settings& settings, const DryContact& contact);

  std::function<void(const Change&)> edit_;
  bool watching_ = false;
  QGroupBox* threshold_group_ = nullptr;
  PerQuantity<measurements::NumberBox*> thresholds_{};
  PerQuantity<Lamp*> lamps_{};
  QCheckBox* control_ = nullptr;
  QGroupBox* contact_group_ = nullptr;
  QCheckBox* dry_contact_ = nullptr;
  measurements::NumberBox* hold_ = nullptr;
  QCheckBox* contact_channel_ = nullptr;
  QCheckBox* digital_output_ = nullptr;
  QComboBox* module_ = nullptr;
  QComboBox* bit_ = nullptr;
};

}  // namespace qelora::vibgauge
