#pragma once

#include <QGroupBox>

#include "activex/lampctl/lampctl_ctrl.h"

class QGridLayout;

namespace qelora::shaker {

struct IndicatorFormat {
  int positions = 7;
  int decimals = 3;
  float min = 0;
  float max = 9'999'999;
};

activex::CLampctlCtrl* NewLamp(const IndicatorFormat& format, float value = 0);

/// A box of numbers, each with its label to the left.
class IndicatorGroup : public QGroupBox {
 public:
  explicit IndicatorGroup(const QString& title, QWidget* parent = nullptr);

  /// One that only shows a value.
  activex::CLampctlCtrl* AddIndicator(const QString& label, const QString& name, const IndicatorFormat& format = {});
  /// One that the user may change.
  activex::CLampctlCtrl* AddField(const QString& label, const QString& name, const IndicatorFormat& format,
                                  float value);
  void AddDisplay(const QString& label, const QString& name, activex::LitDisplay* display);

  /// For a label that holds a unit.
  void SetLabel(const QWidget* display, const QString& label);

 private:
  QGridLayout* rows_;
};

}  // namespace qelora::shaker
