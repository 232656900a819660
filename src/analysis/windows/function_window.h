#pragma once

#include <optional>
#include <vector>

#include "analysis/windows/child_window.h"

namespace qelora::analysis {

/// One function of the latest result as a curve: a part of the cross spectrum, or the cepstrum.
class FunctionWindow : public ChildWindow {
  Q_OBJECT

 public:
  FunctionWindow(WindowContext& context, Quantity quantity);

  void Retitle() override;
  void Reset() override;
  void Feed(std::span<const float> values) override;

 signals:
  void OwnNoiseToggled(bool on);

 protected:
  void OnEnter() override { Close(); }
  bool ShowsWhenHosted() const override { return IsCepstrum(); }

 private:
  const QString& Unit() const { return IsCepstrum() ? info().decibel_unit : info().unit; }
  bool IsCepstrum() const { return quantity_ == Quantity::kCepstrum; }
  void SetUpCepstrum();
  void SetUpCrossFunction();
  void ResetCepstrumAxis();
  void ChooseLevels();

  const Quantity quantity_;
  glchart::CGlchartCtrl* const chart_;
  /// The unit for which the level range was last chosen. While it stays, so does the user's zoom.
  std::optional<QString> scaled_for_;
  bool shows_own_noise_ = false;
  /// The level range is chosen once more with the next values.
  bool awaits_levels_ = false;
  std::vector<float> cepstrum_;
};

/// What a quantity of the cross spectrum is called in captions.
QString NameOf(Quantity quantity);

}  // namespace qelora::analysis
