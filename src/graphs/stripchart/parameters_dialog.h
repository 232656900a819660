#pragma once

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>

#include "frame/editable_table.h"
#include "frame/spin_box.h"
#include "graphs/stripchart/row_list.h"

namespace qelora::stripchart {

/// Edits a copy of the settings: the rows, the interval, the chart's length and the log.
class ParametersDialog : public QDialog {
 public:
  enum Column { kNumber, kChannel, kKind, kColour };

  ParametersDialog(const Settings& settings, const frame::ChannelList& channels,
                   std::function<bool(int channel)> is_in_service, QWidget* parent);

  const Settings& settings() const { return settings_; }

  void accept() override;

 private:
  QWidget* NewMeasurementGroup();
  QWidget* NewLogGroup();
  QLayout* NewCountLine();
  QWidget* NewRowTable();
  QLayout* NewReferenceLine();

  void ApplyReferenceFrequency();
  void RefreshTable();
  void OnCellClicked(int item, int column);
  void OnCellEdited(int item, int column);

  Settings settings_;
  const frame::ChannelList channels_;
  RowList list_;
  QStringList channel_choices_;
  QStringList kind_choices_;

  QComboBox* window_ = new QComboBox;
  QLineEdit* interval_ = new QLineEdit;
  QComboBox* time_unit_ = new QComboBox;
  QCheckBox* write_file_ = new QCheckBox;
  QLineEdit* file_base_ = new QLineEdit;
  QButtonGroup file_modes_;
  QSpinBox* count_ = new frame::SpinBox<QSpinBox>;
  frame::CListCtrlEx* table_ = new frame::CListCtrlEx({"№", "Канал", "Измерение", "Цвет"});
  QLineEdit* reference_ = new QLineEdit;
};

}  // namespace qelora::stripchart
