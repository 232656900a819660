#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <vector>

#include "analysis/common/options.h"
#include "dsp/window.h"
#include "frame/settings_block.h"

class QDialog;
class QGroupBox;

/// The controls of the analysers' parameters dialogs.
///
/// A dialog keeps a copy of the settings. A control that takes a field of that copy shows its value and writes every
/// change straight back, so the field must outlive it. `name` is the control's `objectName`.
namespace qelora::analysis {

/// Keeps long entries, such as channels' names, from widening the dialog beyond the screen: they are shortened.
void ShortenLongEntries(QComboBox& list);

/// A drop-down list whose positions are the field's codes. A code without an entry stays until the user picks one.
template <typename Code>
QComboBox* NewList(const char* name, const QStringList& entries, Code& field) {
  auto* list = new QComboBox;
  list->setObjectName(name);
  list->addItems(entries);
  ShortenLongEntries(*list);
  list->setCurrentIndex(static_cast<int>(field));
  QObject::connect(list, &QComboBox::currentIndexChanged, [&field](int index) { field = static_cast<Code>(index); });
  return list;
}

// The lists that several analysers have: "window", "integration", "averaging", "y_scale" and "transform".
QComboBox* NewList(dsp::WindowKind& field);
QComboBox* NewList(Integration& field);
QComboBox* NewList(Averaging& field);
QComboBox* NewList(YScale& field);
QComboBox* NewList(Transform& field);

/// The list "range" of the decades. `ShowRanges` gives its entries their texts: the upper ends of the usable bands.
QComboBox* NewRangeList(std::int32_t& decade);
void ShowRanges(QComboBox& list, double full_rate_hz);

QCheckBox* NewSwitch(const char* name, const QString& text, std::int32_t& field);

/// The edit box "comment".
QLineEdit* NewCommentEdit(std::span<char16_t> field);
/// Whether only the comment has been edited. It is often typed when the curves that are to be saved are complete.
template <typename Settings>
bool OnlyCommentDiffers(Settings before, const Settings& edited) {
  if (std::ranges::equal(before.comment, edited.comment)) return false;
  std::ranges::copy(edited.comment, before.comment);
  return frame::ToBytes(before) == frame::ToBytes(edited);
}

/// The switch "norm", which is disabled until there is a file, and the button "norm_file" that asks for one.
QWidget* NewNormChooser(std::int32_t& shown, std::span<char16_t> path);

struct Field {
  QString caption;
  QWidget* control;
  QString tool_tip = {};
};

/// The controls in two equal columns, row by row, each below its caption.
QLayout* NewFieldGrid(std::initializer_list<Field> fields);

/// That grid as one control, without margins.
QWidget* NewFieldPanel(std::initializer_list<Field> fields);
/// Keeps the control enabled while any of the switches is on.
void EnableBy(QWidget* control, const std::vector<QCheckBox*>& switches);
/// A titled frame with the controls one below another.
QGroupBox* NewGroup(const QString& title, std::initializer_list<QWidget*> controls);

/// A drop-down list into which a number can also be typed.
class NumberBox : public QComboBox {
 protected:
  explicit NumberBox(const char* name);

  /// Empty for a text that is no number, which changes nothing. The user is told.
  std::optional<double> Number() const;
  /// The user has moved on to another control, and not just opened the list or turned to another window.
  virtual void OnLeft() = 0;

 private:
  void focusOutEvent(QFocusEvent* event) override;
};

/// The box "averaging_time", in seconds. Left with a time outside its limits, it says so and takes the nearer limit.
class AveragingTimeBox : public NumberBox {
 public:
  /// The limits are powers of ten.
  AveragingTimeBox(double seconds, double shortest_s, double longest_s);

  /// Always within the limits.
  double Seconds() const;

 private:
  void OnLeft() override;

  const double shortest_s_;
  const double longest_s_;
  double accepted_s_;
};

/// The edit box "interval": for how many seconds the extra curves are collected.
class IntervalEdit : public QLineEdit {
 public:
  explicit IntervalEdit(double seconds);

  /// The whole seconds typed, within the limits. When they were not, the user is told first.
  double TakeSeconds();

 private:
  const double shown_s_;
};

}  // namespace qelora::analysis
