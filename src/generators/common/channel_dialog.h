#pragma once

#include <QDialog>
#include <optional>
#include <vector>

#include "frame/editable_table.h"
#include "generators/common/control/channel_setup.h"
#include "generators/common/control/generator.h"

class QComboBox;

namespace qelora::shaker {

struct ChannelDialogStyle {
  bool has_methods = false;
  bool has_strategy = true;
  /// Whether the menu of roles offers it; a profile may set it in any case.
  bool offers_observing = true;
  QString off_entry = "Выключен";
  QString device_caption = "Название прибора";
  QString unavailable = "Не доступен";
};

/// "Параметры контроля": the generator, the sensors' roles and methods, and the strategy. All but the generator, which
/// is switched at once, waits for "Применить", which accepts the dialog.
class CVibroChan : public QDialog {
  Q_OBJECT

 public:
  /// The set-up and the generator outlive the dialog's use.
  CVibroChan(const ChannelDialogStyle& style, ChannelSetup& setup, const Generator& generator, QWidget* parent);

  /// Shows the set-up as it is now.
  void FillChannelTable();

 signals:
  /// Empty to hold none. The receiver takes it before it returns.
  void GeneratorChosen(const std::optional<GENERATORINFO>& output);
  /// The user has made a sensor of this unit the control channel; it has yet to be applied.
  void ControlChosen(const QString& unit);
  void Reverted();

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  void ShowGeneratorList();
  bool IsAvailable(const GENERATORINFO& output) const;
  void OnChannelClicked(int row, int column);
  void OnGeneratorClicked(int row, int column);
  void ChooseRole(const CHANNELINFO& channel);

  const ChannelDialogStyle style_;
  ChannelSetup& setup_;
  const Generator& generator_;
  std::vector<CHANNELINFO> channels_;
  std::vector<GENERATORINFO> generators_;

  QComboBox* strategy_;
  frame::CListCtrlEx* generator_table_;
  frame::CListCtrlEx* channel_table_;
};

}  // namespace qelora::shaker
