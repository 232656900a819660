#pragma once

#include "activex/common/about_box.h"
#include "activex/gauge/gauge.h"
#include "activex/stepselect/dial.h"

namespace qelora::activex {

/// A rotary selector: a round knob with a finger dimple, in a ring of marks and numbers.
class CstepselectCtrl : public InputGauge {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{0E475C5A-1904-457D-B727-08792BA80A58}")
  Q_CLASSINFO("ProgID", "STEPSELECT.stepselectCtrl.1")
  Q_PROPERTY(bool Status READ Status WRITE SetStatus)
  Q_PROPERTY(bool Fix READ Fix WRITE SetFix)
  Q_PROPERTY(int Numbers READ Numbers WRITE SetNumbers)
  Q_PROPERTY(int Mark READ Mark WRITE SetMark)
  Q_PROPERTY(int Line READ Line WRITE SetLine)
  Q_PROPERTY(quint32 Color READ Color WRITE SetColor)

 public:
  explicit CstepselectCtrl(QWidget* parent = nullptr);

  void SetValue(double value) override { InputGauge::SetValue(WithinLimits(value)); }
  /// Holds the number of tenth lines between two marks: none or nine.
  void SetPoint(int point) override { InputGauge::SetPoint(point != 0 ? 9 : 0); }

  /// False locks it against the user and parks the knob at its first mark.
  bool Status() const { return active_; }
  void SetStatus(bool active) { SetAndRepaint(*this, active_, active); }

  /// Whether the knob snaps to its positions.
  bool Fix() const { return dial_.snaps; }
  void SetFix(bool snaps) { dial_.snaps = snaps; }

  /// A `DialNumbers`.
  int Numbers() const { return static_cast<int>(dial_.numbers); }
  void SetNumbers(int numbers);

  /// The marks, 2 to 20; always 8 without numbers.
  int Mark() const { return dial_.marks; }
  void SetMark(int marks);

  /// The minor lines between two marks, at most 5.
  int Line() const { return minor_lines_; }
  void SetLine(int lines) { SetAndRepaint(*this, minor_lines_, std::clamp(lines, 0, 5)); }

  /// The knob's.
  OleColor Color() const { return knob_color_; }
  void SetColor(OleColor color) { SetAndRepaint(*this, knob_color_, color); }

  void AboutBox() { ShowAboutBox(*this, "stepselect"); }

  QSize sizeHint() const override { return {180, 180}; }

 protected:
  void Draw(QPainter& painter) override;
  bool TakesInput() const override { return active_; }
  void DragTo(const QPointF& point) override;
  void Turn(int direction) override;

 private:
  double Position() const { return FractionOf(Value()) * dial_.LastMark(); }
  double KnobRadius() const;
  QPointF Direction(double position) const;
  void DrawLines(QPainter& painter, int per_mark, double reach, const QPen& pen) const;
  void DrawMarks(QPainter& painter) const;
  void DrawNumbers(QPainter& painter) const;

  Dial dial_;
  bool active_ = true;
  int minor_lines_ = 1;
  OleColor knob_color_ = 0xCCCCCC;
};

}  // namespace qelora::activex
