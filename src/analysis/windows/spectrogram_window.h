#pragma once

#include <QTimer>
#include <map>
#include <memory>

#include "analysis/windows/section_window.h"
#include "analysis/windows/spectrogram_style.h"

class QCheckBox;

namespace qelora::colorbar {
class CColorbarCtrl;
}

namespace qelora::analysis {

class NumberEdit;

/// The history of one quantity, flat or in 3-D, with its colour scale and its two sections.
class SpectrogramWindow : public ChildWindow {
  Q_OBJECT

 public:
  SpectrogramWindow(WindowContext& context, SpectrogramForm form, Quantity quantity);

  void Retitle() override;
  void Reset() override;
  void FollowPreferences(const WindowPreferences& earlier) override;
  void Feed(std::span<const float> values) override;
  void Skip(int results) override;

  /// Null unless that section is open.
  SectionWindow* Section(SectionAxis axis) const;

 protected:
  void OnStart() override;
  void OnOpened() override;
  void OnClosed() override;
  void OnEnter() override;

 private:
  void AddControls();
  void AddIntervalControls();
  void AddSectionButtons();
  void AddColourBox();

  void TakeAxesFromMainChart();
  void TakeLevelsFromMainChart();
  void TakeColoursFromMainChart();
  void SetColourView(bool on);

  /// The rows that the window starts with.
  double WantedRows() const;
  void ApplyInterval();
  void StartHistory(double rows);

  void OpenSection(SectionAxis axis);
  void KeepSectionState(SectionAxis axis, bool open);
  void ForOpenSections(void (SectionWindow::*action)());
  void Save();

  const SpectrogramStyle& style_;
  const SpectrogramForm form_;
  const Quantity quantity_;
  activex::SpectrogramView* const view_;
  colorbar::CColorbarCtrl* const bar_;
  NumberEdit* interval_ = nullptr;
  QCheckBox* colour_box_ = nullptr;
  /// What the user has applied since the window opened.
  std::optional<double> applied_interval_s_;
  /// The level range is taken once more with the next row.
  bool awaits_levels_ = false;
  std::map<SectionAxis, std::unique_ptr<SectionWindow>> sections_;
  QTimer refresh_soon_;  ///< Draws the rows that have come, here and in the sections.
};

}  // namespace qelora::analysis
