#pragma once

#include <QLineEdit>
#include <QObject>
#include <optional>
#include <vector>

#include "activex/xychart/xychart_ctrl.h"
#include "analysis/crossspec/nyquist_band.h"
#include "analysis/windows/child_window.h"

namespace qelora::crossspec {

/// What the two Nyquist diagrams have in common. It outlives them.
class NyquistState : public QObject {
  Q_OBJECT

 public:
  const BandScale& scale() const { return scale_; }
  /// Another scale brings back the whole band.
  void SetScale(const BandScale& scale);

  const NyquistBand& band() const { return band_; }
  void SetBand(const NyquistBand& band);

  /// The user's last choice, with which a new window starts.
  bool square_scale = false;

 signals:
  void BandChanged();

 private:
  BandScale scale_;
  NyquistBand band_;
};

/// The imaginary part of the cross spectrum against its real part, over a band that the user chooses.
class NyquistWindow : public analysis::ChildWindow {
 public:
  enum class View { kPlane, kSpace };

  NyquistWindow(analysis::WindowContext& context, NyquistState& state, View view);

  void Retitle() override;
  void Reset() override;
  /// Takes whole spectra. Does nothing while "Стоп" is pressed.
  void Plot(std::vector<float> real, std::vector<float> imaginary);

 private:
  void OnOpened() override;
  void OnEnter() override { ApplyBand(); }
  bool eventFilter(QObject* watched, QEvent* event) override;

  void SetUpPlotter();
  QLineEdit* AddFrequencyBox(const QString& name, const QString& label);
  void AddSquareScaleButton();
  void ShowBand();
  void DrawBand();
  void ApplyBand();
  /// That of the band on screen, when the box holds no number.
  double FrequencyIn(const QLineEdit* box) const;
  void CheckLeftBox(QLineEdit* box);
  /// Shows the fault, if there is one, and gives the box the focus. True when there was one.
  bool Complain(QLineEdit* box, const std::optional<QString>& fault);

  NyquistState& state_;
  const View view_;
  xychart::CXychartCtrl* plotter_ = new xychart::CXychartCtrl;
  QPushButton* hold_ = nullptr;
  QLineEdit* from_ = nullptr;
  QLineEdit* to_ = nullptr;
  QPushButton* square_scale_ = nullptr;
  /// The last spectrum, so that a new band shows at once.
  std::vector<float> real_;
  std::vector<float> imaginary_;
  /// From its opening, or a new unit, until the first spectrum, to which the scales are then fitted.
  bool unscaled_ = false;
  QString scaled_for_;
  bool complaining_ = false;
};

}  // namespace qelora::crossspec
