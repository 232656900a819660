#pragma once

#include <QDialog>
#include <QGroupBox>
#include <functional>
#include <vector>

#include "automation/Regulator/profile_editor.h"
#include "automation/Regulator/settings.h"
#include "server/dataport/dataport.h"

namespace qelora::regulator {

/// Edits a copy of all settings, and the profile.
class ParametersDialog : public QDialog {
 public:
  ParametersDialog(const Settings& settings, const frame::AwaitedChannel& input, dataport::CDataportCtrl& port,
                   QWidget* parent);

  const Settings& settings() const { return settings_; }
  const frame::AwaitedChannel& input() const { return input_; }
  ProfileEditor* profile() const { return profile_; }

  void accept() override;

 private:
  using Condition = std::function<bool()>;

  QGroupBox* NewInputGroup();
  QGroupBox* NewOutputGroup();
  QGroupBox* NewPidGroup();
  QGroupBox* NewSetValueGroup();
  QComboBox* NewOutputList();

  // Each control edits a field, and `Refresh` shows the field in it.
  QWidget* NewNumber(const char* name, const QString& hint, PackedDouble Settings::*field,
                     std::function<double(double)> limit = std::identity());
  QWidget* NewCheck(const char* name, const QString& text, const QString& hint, std::int32_t Settings::*field,
                    std::int32_t Settings::*excluded = nullptr);
  QWidget* NewChoice(const char* name, const QString& text, const QString& hint, std::int32_t Settings::*field,
                     int value);
  QWidget* NewUnitLabel();
  /// -1 while it is away.
  int InputIndex() const;
  QString InputUnit() const;
  QWidget* EnabledIf(Condition condition, QWidget* control);

  double LimitLevel(double level, double digital_level) const;
  /// Makes the settings valid, and brings every control up to date.
  void Refresh();

  Settings settings_;
  frame::AwaitedChannel input_;
  dataport::CDataportCtrl& port_;
  const frame::ChannelList channels_;
  const bool has_lines_;
  const bool has_pwm_;
  ProfileEditor* profile_;
  std::vector<std::function<void()>> refreshers_;
};

}  // namespace qelora::regulator
