#include "analysis/tfspectrum/parameters_dialog.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <algorithm>
#include <utility>

#include "activex/common/number_entry.h"
#include "analysis/common/parameter_controls.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "platform/numbers.h"

namespace qelora::tfspectrum {
namespace {

using frame::Named;
using platform::FormatNumber;

}  // namespace

ParametersDialog::ParametersDialog(const Settings& settings, frame::ChannelList channels, QWidget* parent)
    : QDialog(parent), edited_(settings), channels_(std::move(channels)) {
  setWindowTitle(QString("Настройка параметров ") + kProgram.title);
  // So that the caption fits above the two columns.
  centre_->setMinimumWidth(fontMetrics().horizontalAdvance(windowTitle()) * 2 / 3);
  band_->setMinimumWidth(centre_->minimumWidth());
  resolution_ = analysis::NewList("resolution", QStringList(kResolutions.size()), edited_.resolution);
  QComboBox* channel = analysis::NewList("channel", channels_.Names(), edited_.channel);
  auto* transform = Named(new QComboBox, "transform");
  for (const TransformName& name : kTransformNames) transform->addItem(name.text);
  transform->setCurrentIndex(static_cast<int>(edited_.ChosenTransform()));

  auto* heterodyne = Named(new QCheckBox("Гетеродин"), "heterodyne");
  heterodyne->setChecked(edited_.heterodyne_window);
  QGroupBox* windows = analysis::NewGroup("Дополнительные окна", {heterodyne});

  auto* page = new QVBoxLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addLayout(analysis::NewFieldGrid({
      {"Частотное разрешение, Гц", resolution_, "Шаг между столбцами спектрограммы"},
      {"Канал измерений", channel},
      {"Центральная частота, Гц", Named(centre_, "centre"), "Не выше 0.4 частоты дискретизации"},
      {"Полоса, Гц", Named(band_, "band"), "В каждую сторону от центральной частоты, не шире её двадцатой части"},
      {"Интервал отображения, с", Named(history_, "history")},
      {"Вид преобразования", transform},
  }));
  page->addWidget(windows);
  windows->hide();  // Only a stored block opens that window.
  page->addWidget(frame::NewDialogButtons(*this));
  history_->setText(QString::number(edited_.history_s));
  ShowNumbers();

  for (QLineEdit* edit : {centre_, band_, history_}) {
    activex::ExpectEntry(edit);
    connect(edit, &QLineEdit::editingFinished, this, &ParametersDialog::TakeNumbers);
  }
  connect(channel, &QComboBox::currentIndexChanged, this, [this] {
    edited_.channel_id = frame::kUnknownChannelId;
    TakeNumbers();
  });
  connect(transform, &QComboBox::currentIndexChanged, this, [this](int index) { edited_.Choose(Transform{index}); });
  connect(heterodyne, &QCheckBox::toggled, this, [this](bool on) { edited_.heterodyne_window = on; });
}

void ParametersDialog::accept() {
  TakeNumbers();
  QDialog::accept();
}

void ParametersDialog::TakeNumbers() {
  constexpr double kLongestHistorySeconds = 1e9;
  if (centre_->isModified()) edited_.centre_hz = frame::TypedNumber(*centre_).value_or(edited_.centre_hz);
  if (band_->isModified()) edited_.band_hz = frame::TypedNumber(*band_).value_or(edited_.band_hz);
  const double history_s =
      std::clamp(frame::TypedNumber(*history_).value_or(edited_.history_s), 1.0, kLongestHistorySeconds);
  if (history_->isModified()) history_->setText(FormatNumber(u"%0.3f", history_s));

  edited_.history_s = static_cast<int>(history_s);
  ShowNumbers();
}

void ParametersDialog::ShowNumbers() {
  // Only what is shown is fitted to the channel in view: another one may yet be chosen.
  Settings fitted = edited_;
  Validate(fitted, channels_);
  centre_->setText(FormatNumber(u"%0.3f", fitted.centre_hz));
  band_->setText(FormatNumber(u"%0.3f", fitted.band_hz));
  Geometry geometry = fitted.GeometryIn(channels_);
  for (int index = 0; const Resolution& resolution : kResolutions) {
    geometry.nominal_resolution_hz = resolution.nominal_hz;
    resolution_->setItemText(index++, FormatNumber(u"%0.6f", geometry.BinWidthHz()));
  }
}

}  // namespace qelora::tfspectrum
