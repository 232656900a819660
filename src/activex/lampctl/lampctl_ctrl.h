#pragma once

#include <QTimer>
#include <optional>

#include "activex/common/about_box.h"
#include "activex/common/lit_control.h"
#include "activex/common/wheel.h"
#include "activex/lampctl/digit_layout.h"
#include "activex/lampctl/digit_row.h"

namespace qelora::activex {

/// A digital indicator that is also an entry field. The user turns the wheel over a digit, types over the digits, or
/// double-clicks for an entry box. Typed digits count when the entry ends: by Enter, by leaving the field or after a
/// short rest. Set the format and the limits before the value: it is cut to fit them.
class CLampctlCtrl : public LitDisplay {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{AC57B299-749C-4D02-81B3-1A8D1BB9C0E9}")
  Q_CLASSINFO("ProgID", "LAMPCTL.LampctlCtrl.1")
  Q_PROPERTY(float Max READ Max WRITE SetMax)
  Q_PROPERTY(float Min READ Min WRITE SetMin)
  Q_PROPERTY(float Value READ Value WRITE SetValue)
  Q_PROPERTY(int NumCnt READ NumCnt WRITE SetNumCnt)
  Q_PROPERTY(int NumDivCnt READ NumDivCnt WRITE SetNumDivCnt)

 public:
  explicit CLampctlCtrl(QWidget* parent = nullptr);

  /// The number shown, but for digits that are just being typed; always within `Min` and `Max`. No setter fires
  /// `Modify`.
  float Value() const { return row_.Value(); }
  void SetValue(float value);
  void SetIndValue(float value) { SetValue(value); }

  float Max() const { return row_.Max(); }
  void SetMax(float max) { SetLimits(Min(), max); }

  float Min() const { return row_.Min(); }
  void SetMin(float min) { SetLimits(min, Max()); }

  /// The digit positions, 1 to 10.
  int NumCnt() const { return row_.Positions(); }
  void SetNumCnt(int positions) { SetFormat(positions, NumDivCnt()); }

  /// How many of them follow the point.
  int NumDivCnt() const { return row_.Decimals(); }
  void SetNumDivCnt(int decimals) { SetFormat(NumCnt(), decimals); }

  /// Both limits, or both counts, at once: the value is then cut only to what finally holds.
  void SetLimits(float min, float max);
  void SetFormat(int positions, int decimals);

  /// What the wheel adds on the last digit. Any step but 0 also makes the wheel clear the digits below the one it
  /// turns.
  void StepUpDown(float step) { step_ = step; }
  float GetStepUpDown() const { return step_; }

  void AboutBox() { ShowAboutBox(*this, "lampctl"); }

  /// Where a digit is drawn; position 0 is the leftmost.
  QRectF DigitRect(int position) const { return Layout().Cell(position); }

  /// Only a value above 0 switches the display on.
  void EnaWindow(int enable) { SwitchOn(enable > 0); }

 signals:
  /// The user has worked on the number.
  void Modify(float value);

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void keyReleaseEvent(QKeyEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;

 private:
  DigitLayout Layout() const { return {row_, size(), Face()}; }
  void Select(std::optional<int> position) { SetAndRepaint(*this, selected_, position); }
  void SelectAt(const QPointF& point);
  bool IsDigitSelected() const { return IsSwitchedOn() && selected_; }
  void TypeDigit(int digit, int advance);
  void EndTyping();
  void TakeEntry(const QString& text);

  /// The digits on the way to a number, without its sign, which typing cannot change.
  struct Typing {
    DigitRow digits;
    bool is_negative;
  };

  DigitRow row_;
  std::optional<Typing> typing_;
  QTimer typing_rest_;
  float step_ = 0;
  std::optional<int> selected_;
  WheelNotches wheel_;
};

}  // namespace qelora::activex
