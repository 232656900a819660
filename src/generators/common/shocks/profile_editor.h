#pragma once

#include <QDialog>
#include <functional>
#include <vector>

#include "generators/common/indicator_group.h"
#include "generators/common/shocks/engine/profile_values.h"

class QBoxLayout;

namespace qelora::shaker {

/// The frame of a shock profile's editor. It edits a working copy, which "Применить" makes the profile and any other
/// way of closing drops.
class ShockProfileEditor : public QDialog {
 public:
  /// In which the profile's accelerations are: that of the control channel, or empty while a loaded profile has none.
  const QString& unit() const { return unit_; }
  /// Converts them, so that the shocks keep their strength.
  void SetUnit(const QString& unit);
  /// Whether the working copy differs from the profile.
  virtual bool HasEdits() const = 0;

 protected:
  using Lamp = activex::CLampctlCtrl;

  /// The shaker outlives the editor's use.
  ShockProfileEditor(const SHAKERINFO& shaker, QWidget* parent);

  /// Takes the accelerations to be in this unit.
  void AssumeUnit(const QString& unit) { unit_ = unit; }
  /// The unit is another: multiplies the accelerations of the profile and of the working copy.
  virtual void ScaleAccelerations(double factor) = 0;

  /// Makes the working copy the profile, or the other way round.
  virtual void Apply() = 0;
  virtual void Revert() = 0;
  /// Brings the working copy into its ranges, and shows it. It calls `ShowFields`.
  virtual void ShowProfile() = 0;

  /// A field for a number of the working copy, whose range may depend on the others.
  template <typename Number>
  Lamp* AddField(IndicatorGroup& group, const QString& label, const QString& name, const IndicatorFormat& format,
                 Number& value, std::function<ValueRange()> range) {
    Lamp* lamp = group.AddField(label, name, format, 0);
    fields_.push_back({lamp, [&value] { return static_cast<float>(value); }, std::move(range)});
    connect(lamp, &Lamp::Modify, this, [this, &value](float typed) {
      value = static_cast<Number>(typed);
      ShowProfile();
    });
    return lamp;
  }
  void ShowFields();
  /// Adds "Применить" and "Отменить" at the end of the row.
  void AddClosingButtons(QBoxLayout& row);

  /// What may be typed where the profile has this amplitude: no more than the shaker gives, unless it is more already.
  ValueRange FieldRange(float amplitude) const;

  void showEvent(QShowEvent* event) override;

 private:
  struct Field {
    Lamp* lamp;
    std::function<float()> value;
    std::function<ValueRange()> range;
  };

  const SHAKERINFO& shaker_;
  QString unit_ = "g";
  std::vector<Field> fields_;
};

}  // namespace qelora::shaker
