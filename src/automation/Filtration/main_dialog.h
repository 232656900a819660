#pragma once

#include <QLineEdit>
#include <QTimer>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "automation/Filtration/filter_editor.h"
#include "automation/Filtration/filter_table.h"
#include "automation/Filtration/response_chart.h"
#include "automation/Filtration/settings.h"
#include "automation/Filtration/worker.h"
#include "frame/instrument.h"

namespace qelora::filtration {

/// Runs up to a hundred channels through chains of filters, and publishes each result as a channel.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  void SetDefaults(Settings& settings) override;
  void Validate(Settings& wanted) const override { filtration::Validate(wanted, settings(), channels(), sources_); }
  void CollectSettings(Settings& settings) override { settings.column_widths = table_->ColumnWidths(); }
  void TakeChannels(Settings& settings) override;
  void NameChannels(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerModify(int reason) override;
  void OnServerFileMode(int) override { StartAnew(); }
  void OnServerStartFile(int) override { StartAnew(); }
  void mousePressEvent(QMouseEvent* event) override;

  void LayOut();
  void ConnectTable();
  void EditSelected(const FilterEditor::Change& change);
  void DeleteSelected();
  /// An edit that puts the filters into that order. Their channels go with them, so that whoever reads one stays on it.
  void EditWithOutputs(std::span<const int> order, const std::function<void(Settings&)>& edit);
  /// Gives each filter its channel, as far as the server has room, and then finds the sources.
  void PublishChannels();
  void JournalLeftOutStages(int filter);
  void ShowSelected();
  void ShowLevels();
  void StartAnew();

  QLineEdit* count_;
  QLineEdit* search_;
  CFilterTable* table_;
  FilterEditor* editor_;
  ResponseChart* response_;
  QTimer level_timer_;
  QTimer rescan_timer_;

  std::optional<FilterRecord> copied_;
  std::array<frame::AwaitedChannel, kMostFilters> sources_;
  int published_ = 0;
  /// For each filter, what the journal was last told of its stages that do not run.
  std::vector<QString> journalled_;
  Worker worker_{port()};
};

}  // namespace qelora::filtration
