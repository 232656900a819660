#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>
#include <array>
#include <map>

#include "measurements/common/controls.h"
#include "measurements/encoder_common/parameters.h"

namespace qelora::encoder {

/// All in which the programs' windows differ.
struct Wording {
  /// Stands before the name of phase A in the window's caption.
  const char* caption;
  const char* use_b;
  const char* auto_threshold;
  QStringView threshold_format;
  /// The text of the position or the speed.
  QString (*format_value)(double);
};

/// All that an encoder's window shows. It knows neither the settings block nor the engine: what the user does leaves
/// it as the commands that a unit host would send.
class Face : public QWidget {
  Q_OBJECT

 public:
  Face(dataport::CDataportCtrl& port, const Wording& wording);

  /// What the user is in the middle of typing stays.
  void ShowParameters(const Parameters& parameters);
  void ShowValues(double position, double speed);
  void ClearValues();
  /// The thresholds that the engine has found by itself.
  void ShowMeasuredThresholds(float upper, float lower);

 signals:
  void Commanded(const qelora::unit::UnitCommand& command);
  /// The unit, which need not be one of the list.
  void UnitEdited(const QString& unit);

 private:
  QLayout* NewInputRow(dataport::CDataportCtrl& port);
  QLayout* NewSettingsGrid();
  QWidget* NewResetButton();
  QCheckBox* NewSwitch(Command command, const char* name, const QString& text, const QString& hint);
  QLineEdit* NewThresholdBox(Command command, const char* name, const QString& hint);
  void ShowThresholds(float upper, float lower, QStringView format);
  void Send(int command, double value = 0);

  const Wording wording_;
  activex::CNumviewCtrl* position_;
  activex::CNumviewCtrl* position_unit_;
  activex::CNumviewCtrl* speed_;
  activex::CNumviewCtrl* speed_unit_;
  QComboBox* unit_;
  QSpinBox* resolution_;
  QLineEdit* upper_threshold_;
  QLineEdit* lower_threshold_;
  std::array<measurements::ChannelBox*, kInputCount> inputs_{};
  std::map<Command, QCheckBox*> switches_;
};

}  // namespace qelora::encoder
