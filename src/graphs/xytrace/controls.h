#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <QWidget>

#include "activex/common/color_button.h"
#include "graphs/common/column_controls.h"
#include "graphs/xytrace/meter_slot.h"
#include "graphs/xytrace/settings.h"

namespace qelora::xytrace {

/// The control panel. It writes what the user chooses into the settings, and then tells what kind of change that was.
class CControlsDlg : public QWidget {
  Q_OBJECT

 public:
  /// The settings must outlive the panel.
  CControlsDlg(Settings& settings, dataport::CDataportCtrl& port);

  void ShowSettings();
  void ShowChannels(const frame::ChannelList& channels, const std::array<ChosenChannels, 2>& chosen);
  void ShowRunning(bool is_running);
  void ShowReading(Axis axis, float value);
  void ClearReading(Axis axis);
  /// Takes a time that has been typed and is still waiting for its second.
  void TakeTime();

 signals:
  void LookChanged();
  void SpeedChanged();
  void InstrumentChanged(qelora::xytrace::Axis axis);
  /// The settings are left to the receiver.
  void ChannelPicked(qelora::xytrace::Axis axis, int place, int channel);
  void StartPressed();
  void StopPressed();
  void SavePressed();
  void ExitPressed();

 private:
  struct SourceControls {
    QComboBox* instrument;
    QLineEdit* reading;
    std::array<QComboBox*, 2> channels;
    std::array<graphs::ChannelLevel*, 2> levels;
  };

  QWidget* NewSourceGroup(Axis axis, dataport::CDataportCtrl& port);
  QWidget* NewSettingsGroup();
  QLayout* NewButtons();
  /// Makes the list write its choice into `field`, and call `changed` when that is new.
  QComboBox* NewChoice(const QString& name, const QStringList& entries, int& field, std::function<void()> changed);
  QCheckBox* NewSwitch(const QString& name, const QString& text, int& field);
  activex::ColorButton* NewColour(const QString& name, std::uint32_t& field);
  void EnableControls();

  Settings& settings_;
  std::array<SourceControls, 2> sources_;
  QComboBox* mode_;
  QComboBox* speed_;
  activex::ColorButton* start_colour_;
  activex::ColorButton* end_colour_;
  QCheckBox* unlimited_;
  QCheckBox* auto_scale_;
  QLineEdit* time_;
  QPushButton* start_;
  QPushButton* stop_;
  QTimer time_delay_;
};

}  // namespace qelora::xytrace
