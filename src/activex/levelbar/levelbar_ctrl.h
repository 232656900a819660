#pragma once

#include <QWidget>

namespace qelora::activex {

/// A row of lamps that shows how much of a channel's range its signal takes: green, amber from 70 %, red from 90 %.
/// It lies when it is wider than tall, and else stands.
class CLevelbarCtrl : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{5242B3CD-2FC2-4D53-80D8-8410FE2999AA}")
  Q_PROPERTY(double Level READ Level WRITE SetLevel)

 public:
  explicit CLevelbarCtrl(QWidget* parent = nullptr);

  /// The share of full scale, 0 to 1. Any signal at all lights the first lamp; a negative level (an error code) or
  /// NaN lights none.
  double Level() const { return level_; }
  void SetLevel(double level);

  QSize sizeHint() const override { return {120, 18}; }
  QSize minimumSizeHint() const override { return {10, 10}; }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  double level_ = 0;
};

/// The same bar, under the name by which the narrow-band analyser knows it.
class CBarscaleCtrl : public CLevelbarCtrl {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{16ACB65D-C7CE-4E94-B369-1895C5BD6A72}")

 public:
  using CLevelbarCtrl::CLevelbarCtrl;
};

}  // namespace qelora::activex
