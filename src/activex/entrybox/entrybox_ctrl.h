#pragma once

#include <QLineEdit>

#include "activex/common/wheel.h"

namespace qelora::activex {

/// A box for one number. The user types it, with a point or a comma, or steps its last digit with the wheel and the
/// arrow keys. Escape takes back what has been typed.
class CEntryboxCtrl : public QLineEdit {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{78C5F04E-FEA4-4179-B434-3E71F7892588}")
  Q_PROPERTY(double Value READ Value WRITE SetValue)
  Q_PROPERTY(QString Caption READ Caption WRITE SetCaption)

 public:
  explicit CEntryboxCtrl(QWidget* parent = nullptr);

  double Value() const { return value_; }
  /// Fires nothing, and may be called from `ValueChanged` to correct the user's number. The value that the box already
  /// has leaves the typing alone; one that is not finite is ignored.
  void SetValue(double value);

  /// Stands inside the box, left of the number.
  QString Caption() const { return caption_; }
  void SetCaption(const QString& caption);

  QSize sizeHint() const override;

 signals:
  /// The user changed the number.
  void ValueChanged(double value);
  /// The user finished a change: by Enter, by leaving the box, or with a step.
  void ValueCommitted();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;

 private:
  void TakeTypedText();
  void TakeUserValue(double value);
  void Step(int steps);
  void Commit();
  void ShowValue();

  double value_ = 0;
  double committed_value_ = 0;
  QString caption_;
  WheelNotches wheel_;
};

}  // namespace qelora::activex
