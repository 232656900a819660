#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <functional>
#include <optional>

#include "activex/chanpick/chanpick_ctrl.h"
#include "activex/tracklevel/tracklevel_ctrl.h"
#include "automation/Filtration/chain.h"
#include "automation/Filtration/settings.h"

namespace qelora::filtration {

/// The controls of one filter's record. It keeps no record: the user's changes go to `edit`, and come back by `Show`.
class FilterEditor : public QGroupBox {
 public:
  using Change = std::function<void(FilterRecord&)>;

  FilterEditor(dataport::CDataportCtrl& port, std::function<void(const Change&)> edit);

  /// `source` is empty while the record's channel is not listed.
  void Show(const FilterRecord& record, std::optional<int> source, const Chain& chain);

 private:
  /// A stage with one number, which is shown multiplied by `scale`.
  struct SliderRow {
    void Show(bool is_on, double value, double lowest, double highest) const;

    QCheckBox* on;
    activex::CTracklevelCtrl* slider;
    QLineEdit* number;
    double scale;
  };

  QCheckBox* NewStageSwitch(const QString& name, const QString& text, std::uint8_t Stages::*on);
  template <typename Code>
  QComboBox* NewCodeList(const QString& name, const QStringList& items, Code Stages::*code);
  SliderRow NewSliderRow(const QString& name, const QString& text, std::uint8_t Stages::*on, double Stages::*value,
                         double scale = 1);
  void LayOut();
  void ShowCentres(const Stages& stages, double rate_hz);

  const std::function<void(const Change&)> edit_;
  QLineEdit* name_;
  activex::CChanpickCtrl* channel_;
  QComboBox* mode_;
  SliderRow low_pass_;
  SliderRow high_pass_;
  SliderRow envelope_;
  QCheckBox* weighting_on_;
  QComboBox* weighting_kind_;
  QCheckBox* octave_on_;
  QComboBox* octave_fraction_;
  QComboBox* octave_centre_;
};

}  // namespace qelora::filtration
