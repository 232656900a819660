#include "analysis/modalscope/settings_dialog.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QRadioButton>

#include "analysis/common/parameter_controls.h"
#include "analysis/common/readout_texts.h"
#include "frame/decade_text.h"
#include "frame/dialog_buttons.h"
#include "platform/format_literal.h"

namespace qelora::modalscope {
namespace {

using analysis::NewList;
using analysis::NewSwitch;

constexpr Pair<const char*> kChannelCaptions{"Опорный канал", "Канал измерений"};

}  // namespace

SettingsDialog::SettingsDialog(const Settings& settings, const frame::ChannelList& channels, bool is_journal_shown,
                               QWidget* parent)
    : QDialog(parent), settings_(settings), channels_(channels), q_window_(new CheckedEdit("q_window", "%7.1f%%")) {
  setWindowTitle("Настройка параметров");
  q_window_->Show(settings.q_window_percent);
  auto* left = new QVBoxLayout;
  left->addLayout(NewChannelRows());
  left->addWidget(NewDetectionGroup());
  left->addWidget(NewThresholdGroup());
  left->addWidget(analysis::NewGroup("Интервал расчета добротностей (%)", {q_window_}));
  QWidget* journal = NewJournalGroup();
  journal->setEnabled(!is_journal_shown);

  auto* grid = new QGridLayout(this);
  grid->addLayout(left, 0, 0);
  grid->addWidget(journal, 0, 1);
  grid->addWidget(frame::NewDialogButtons(*this, "Сохранить"), 1, 0, 1, 2);
  FollowChannels();
}

void SettingsDialog::accept() {
  settings_.noise_factor = noise_factor_->value();
  for (const Side side : kSides) settings_.levels[side] = levels_[side]->value();
  settings_.q_window_percent = q_window_->value();
  QDialog::accept();
}

QLayout* SettingsDialog::NewChannelRows() {
  auto* form = new QFormLayout;
  decades_ = analysis::NewRangeList(settings_.decade);
  form->addRow("Частота дискретизации", decades_);
  for (const Side side : kSides) {
    const bool is_reference = side == kReference;
    QComboBox* list = NewList(is_reference ? "reference" : "measured", channels_.Names(), settings_.channels[side]);
    connect(list, &QComboBox::currentIndexChanged, this, [this, side](int index) {
      settings_.ChooseChannel(side, index);
      FollowChannels();
    });
    auto* row = new QHBoxLayout;
    row->addWidget(list, 1);
    row->addWidget(
        NewSwitch(is_reference ? "invert_reference" : "invert_measured", "Инверсия", settings_.invert[side]));
    form->addRow(kChannelCaptions[side], row);
  }
  form->addRow("", NewSwitch("normalise", "Нормировать", settings_.normalise));
  return form;
}

QWidget* SettingsDialog::NewDetectionGroup() {
  auto* group = new QGroupBox("Обнаружение ударов");
  auto* row = new QHBoxLayout(group);
  QWidget* mode = NewList("detect_mode", {"Одиночные", "Ограниченное кол-во", "Адаптивное"}, settings_.detect_mode);
  QWidget* count = frame::Named(new QLineEdit(QString::number(settings_.detect_count)), "detect_count");
  for (QWidget* unused : {mode, count}) {
    unused->setEnabled(false);
    row->addWidget(unused);
  }
  return group;
}

QWidget* SettingsDialog::NewThresholdGroup() {
  constexpr int kLongestFactor = 9;
  auto* group = new QGroupBox("Порог по СКЗ шумов");
  auto* form = new QFormLayout(group);
  auto* adaptive = frame::Named(new QRadioButton("Адаптивный: СКЗ*К, К="), "adaptive");
  auto* absolute = frame::Named(new QRadioButton("Абсолютный уровень ="), "absolute");
  noise_factor_ = new CheckedEdit("noise_factor", "%.2f");
  noise_factor_->setMaxLength(kLongestFactor);
  noise_factor_->Show(settings_.noise_factor);
  form->addRow(adaptive, noise_factor_);
  form->addRow(absolute);
  for (const Side side : kSides) {
    levels_[side] = new CheckedEdit(side == kReference ? "reference_level" : "measured_level", "%.2f");
    levels_[side]->Show(settings_.levels[side]);
    form->addRow(kChannelCaptions[side], levels_[side]);
  }
  form->addRow(NewSwitch("positive_only", "Только положительный фронт", settings_.positive_only));

  const auto choose = [this](bool is_absolute) {
    settings_.absolute_threshold = is_absolute;
    noise_factor_->setEnabled(!is_absolute);
    for (CheckedEdit* level : levels_) level->setEnabled(is_absolute);
  };
  (settings_.absolute_threshold ? absolute : adaptive)->setChecked(true);
  choose(settings_.absolute_threshold);
  connect(absolute, &QRadioButton::toggled, this, choose);
  return group;
}

QWidget* SettingsDialog::NewJournalGroup() {
  auto* group = new QGroupBox("Заносить в журнал параметры");
  auto* column = new QVBoxLayout(group);
  column->setSpacing(0);
  int flag = 0;
  for (const char* caption : {"Амплитуда 1", "Амплитуда 2", "Ширина (50%) 1", "Ширина (50%) 2", "Ширина (10%) 1",
                              "Ширина (10%) 2", "Интеграл 1", "Интеграл 2", "Интеграл (дв.) 1", "Интеграл (дв.) 2",
                              "Интеграл (F*S) 1", "Интеграл (F*S) 2", "Отношение A1/A2", "Задержка dT",
                              "Время нарастания 1", "Время нарастания 2", "Время спада 1", "Время спада 2"}) {
    column->addWidget(NewSwitch("journal_" + QByteArray::number(flag + 1), caption, settings_.journal_flags[flag]));
    ++flag;
  }
  return group;
}

void SettingsDialog::FollowChannels() {
  const QStringList rates = frame::DecadeTexts(channels_[settings_.channels[kReference]].rate_hz);
  for (int decade = 0; decade < decades_->count(); ++decade) decades_->setItemText(decade, rates.value(decade));
  for (const Side side : kSides) {
    levels_[side]->SetFormat(
        analysis::LinearLevelFormat(platform::AsLiteral(channels_[settings_.channels[side]].unit)));
  }
}

}  // namespace qelora::modalscope
