#pragma once

#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <array>

#include "analysis/common/bounded_edit.h"
#include "analysis/syncaverage/settings.h"
#include "frame/editable_table.h"

namespace qelora::syncaverage {

/// Edits a copy of the settings.
class ParametersDialog : public QDialog {
 public:
  ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent);

  /// What the controls say.
  Settings Result();

 private:
  QLayout* NewChannelFields(const frame::ChannelList& channels);
  QWidget* NewGearGroup();
  QWidget* NewSpectrumGroup();
  QWidget* NewPolarGroup();
  QWidget* NewSectionGroup();

  /// The ratio follows the teeth again.
  void ShowGearRatio();
  GearTeeth TypedTeeth() const;
  int HighestCurveOrder() const;
  void OfferCurveOrders();
  void ListCurves();
  void ChooseColor(int curve);

  Settings edited_;
  QComboBox* const averaging_ = new QComboBox;
  std::array<analysis::BoundedEdit*, std::tuple_size_v<GearTeeth>> teeth_ = {};
  QLineEdit* const ratio_ = new QLineEdit;
  analysis::BoundedEdit* const wheel_teeth_;
  analysis::BoundedEdit* const section_points_;
  analysis::BoundedEdit* const curves_;
  frame::CListCtrlEx* const curve_list_ = new frame::CListCtrlEx({"№", "Гармоника", "Цвет"});
};

}  // namespace qelora::syncaverage
