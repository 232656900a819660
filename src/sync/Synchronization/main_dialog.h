#pragma once

#include <QTimer>
#include <array>
#include <optional>
#include <vector>

#include "frame/instrument.h"
#include "sync/Synchronization/engine.h"
#include "sync/Synchronization/settings.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QPushButton;

namespace qelora::activex {
class CNumpanelCtrl;
class CTracklevelCtrl;
}  // namespace qelora::activex

namespace qelora::synchronization {

class CDeviceTable;
class CSatelliteTable;
class WanderPage;

class CSynchronizationDlg : public frame::Instrument<SyncSettings> {
 public:
  CSynchronizationDlg();

 protected:
  void Validate(SyncSettings& settings) const override { ValidateSettings(settings, rows_); }
  void OnApplyParameters(const SyncSettings& previous, frame::SettingsSource source) override;
  void CollectSettings(SyncSettings& settings) override;
  void OnServerModify(int /*reason*/) override {}
  void OnServerStartFile(int /*start*/) override {}
  void OnServerFileMode(int reading) override;
  void OnClosing() override;

 private:
  void BuildWindow();
  QLayout* BuildSettingControls();
  QWidget* BuildLowerPart();
  void ConnectControls();

  void ShowSelectedRow();
  /// Brings the window up to what the engine knows.
  void Refresh();
  void ColourDisplayControls(int row);

  const std::vector<SyncSourceRow> rows_;
  std::optional<Engine> engine_;
  QTimer poll_timer_;
  QTimer use_timer_;
  /// By row: the count of sentences at which its satellites were last shown; -1 while it is silent and has none.
  std::vector<std::int64_t> shown_sentences_;

  CDeviceTable* devices_ = nullptr;
  std::array<activex::CNumpanelCtrl*, 3> displays_{};
  QCheckBox* sync_box_ = nullptr;
  activex::CTracklevelCtrl* advance_slider_ = nullptr;
  QLineEdit* advance_edit_ = nullptr;
  QComboBox* baud_list_ = nullptr;
  QPushButton* expand_button_ = nullptr;
  QWidget* lower_part_ = nullptr;
  QComboBox* coord_list_ = nullptr;
  CSatelliteTable* satellites_ = nullptr;
  WanderPage* wander_page_ = nullptr;
};

}  // namespace qelora::synchronization
