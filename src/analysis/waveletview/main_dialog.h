#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <optional>
#include <vector>

#include "activex/chanpick/chanpick_ctrl.h"
#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/heatplot/heatplot_ctrl.h"
#include "analysis/common/picture_rows.h"
#include "analysis/waveletview/settings.h"
#include "analysis/waveletview/texts.h"
#include "frame/instrument.h"

namespace qelora::waveletview {

/// The scalogram's window. Every change of the settings, but for the colours, starts an empty picture.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  /// What one block has brought, and where it ends.
  struct Rows {
    std::vector<float> levels;
    double end_s;
  };

  // What the shell calls.
  void Validate(Settings& settings) const override;
  void CollectSettings(Settings& settings) override {
    if (fits_colours_) settings.colour_span = 0;
  }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerFileMode(int reading) override;
  void OnServerStartFile(int start) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;

  QWidget* NewSideColumn();
  void ConnectControls();
  void JournalChanges(const Choice& wanted, bool is_whole_set);
  void ConfigurePicture();
  void ShowColourSpan();
  void TakeColourSpan();
  void ApplyTypedSpan();
  void ToggleRunning();
  void StartReader();
  void ShowRows(const Rows& rows);
  void WriteResult();

  activex::CHeatplotCtrl* picture_ = new activex::CHeatplotCtrl;
  colorbar::CColorbarCtrl* colours_ = new colorbar::CColorbarCtrl;
  activex::CChanpickCtrl* channel_ = new activex::CChanpickCtrl(port());
  QLineEdit* span_ = new QLineEdit;
  QComboBox* wavelet_ = new QComboBox;
  QComboBox* levels_ = new QComboBox;
  QPushButton* start_stop_ = nullptr;

  frame::ResultQueue<Rows> rows_{frame::Delivery::kEvery, this, &MainDialog::ShowRows};
  /// What the picture shows. While it is stopped, the server's list may move on.
  Choice pictured_ = {};
  analysis::RowClock row_clock_;
  bool running_ = true;
  bool obeying_host_ = false;
  bool fits_colours_ = false;  ///< Until the picture is full, since nobody has chosen a span.
  /// From the host; it waits for the next command that applies.
  std::optional<float> pending_colour_span_;
};

}  // namespace qelora::waveletview
