#pragma once

#include <QButtonGroup>
#include <QCheckBox>
#include <QLabel>
#include <QSpinBox>
#include <array>
#include <functional>

#include "graphs/common/scope_controls.h"
#include "graphs/multiscope/settings.h"
#include "graphs/multiscope/time_texts.h"

namespace qelora::multiscope {

/// The column of controls. In a window that is too low for it, the times and the levels get a column of their own.
class SidePanel : public QWidget {
  Q_OBJECT

 public:
  using Change = std::function<void(Settings&)>;

  SidePanel(dataport::CDataportCtrl& port, const graphs::ScopeControls& common);

  void ShowSettings(const Settings& settings, int channel_count);
  void ShowTime(const TimeTexts& texts);
  /// Presses or releases "Чтение", and greys what cannot be used while a file is shown.
  void ShowReading(bool reading);

 signals:
  /// Setting a control emits it too.
  void Edited(const qelora::multiscope::SidePanel::Change& change);
  void AutoScaleRequested();
  void ReadingSwitched(bool on);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  QWidget* NewSweepGroup();
  QWidget* NewTimeGroup(dataport::CDataportCtrl& port);
  QWidget* NewTriggerGroup();
  QWidget* NewSlopeButtons();
  void ConnectControls();
  template <typename Control, typename Owner, typename Value, typename Field>
  void ConnectField(Control* control, void (Owner::*changed)(Value), Field Settings::*field);
  void PlaceGroups();

  const graphs::ScopeControls common_;
  QComboBox* count_;
  QPushButton* read_;
  QCheckBox* combined_;
  QLabel* relative_time_;
  QLabel* time_;
  QLabel* date_;
  std::array<graphs::ChannelLevel*, kMostWindows> levels_{};
  QSpinBox* offset_;
  QCheckBox* trigger_on_;
  QComboBox* trigger_window_;
  QSpinBox* level_;
  QButtonGroup slope_;
  QComboBox* line_type_;
  QCheckBox* afterglow_;
  QCheckBox* joint_y_;
  QCheckBox* markers_;

  QWidget* sweep_group_;
  QWidget* time_group_;
  QWidget* trigger_group_;
};

}  // namespace qelora::multiscope
