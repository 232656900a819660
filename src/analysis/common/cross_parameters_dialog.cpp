#include "analysis/common/cross_parameters_dialog.h"

#include <QFormLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>

#include "analysis/common/parameter_controls.h"
#include "frame/dialog_buttons.h"
#include "platform/numbers.h"

namespace qelora::analysis {

CrossParametersDialog::CrossParametersDialog(const QString& title, frame::ChannelList channels, QWidget* parent)
    : QDialog(parent),
      channels_(std::move(channels)),
      form_(new QFormLayout),
      groups_(new QVBoxLayout),
      rate_label_(new QLabel) {
  setWindowTitle(title);
  rate_label_->setObjectName("rate");

  form_->setSpacing(fontMetrics().height() / 2);

  auto* grid = new QGridLayout(this);
  grid->setSizeConstraint(QLayout::SetFixedSize);
  grid->setHorizontalSpacing(fontMetrics().height());
  grid->addLayout(form_, 0, 0);
  grid->addLayout(groups_, 0, 1);
  grid->addWidget(frame::NewDialogButtons(*this), 1, 0, 1, 2);
  AddRow("Частота дискретизации, Гц:", rate_label_);
}

void CrossParametersDialog::AddRow(const QString& label, QWidget* control) {
  form_->addRow(label, control);
}

void CrossParametersDialog::AddWideRow(QWidget* control) {
  form_->addRow(control);
}

void CrossParametersDialog::AddChannelRows(std::int32_t& first, std::int32_t& second) {
  const auto add = [&](const char* name, const QString& number, std::int32_t& field) {
    QComboBox* list = NewList(name, channels_.Names(), field);
    AddRow("Канал измерений " + number, list);
    connect(list, &QComboBox::currentIndexChanged, this, [this, &first] {
      ShowRate(first);
      OnChannelChosen();
    });
  };
  add("channel1", "1", first);
  add("channel2", "2", second);
  ShowRate(first);
}

void CrossParametersDialog::AddGroup(QWidget* group) {
  groups_->addWidget(group);
}

void CrossParametersDialog::AddGraphSwitches(std::initializer_list<QWidget*> switches) {
  AddGroup(NewGroup("Дополнительные окна", switches));
}

void CrossParametersDialog::AddSpectrogramSwitches(std::span<std::int32_t, 4> flat, std::span<std::int32_t, 4> spatial,
                                                   const QString& real_part_text) {
  const QString texts[] = {"Модуль", real_part_text, "Мнимая часть", "Коэффициент когерентности"};
  auto* group = new QGroupBox("Спектрограммы");
  spectrograms_ = new QGridLayout(group);
  spectrograms_->addWidget(new QLabel("3D"), 0, 1, Qt::AlignHCenter);
  for (int i = 0; i < std::ssize(texts); ++i) {
    const QByteArray number = QByteArray::number(i);
    spectrograms_->addWidget(NewSwitch("spectrogram" + number, texts[i], flat[i]), i + 1, 0);
    spectrograms_->addWidget(NewSwitch("spectrogram3d" + number, {}, spatial[i]), i + 1, 1, Qt::AlignHCenter);
  }
  spectrograms_->setColumnStretch(0, 1);
  groups_->addWidget(group);
}

void CrossParametersDialog::AddSpatialSwitch(const char* name, const QString& text, std::int32_t& field) {
  const int row = spectrograms_->rowCount();
  spectrograms_->addWidget(new QLabel(text), row, 0, Qt::AlignRight);
  spectrograms_->addWidget(NewSwitch(name, {}, field), row, 1, Qt::AlignHCenter);
}

void CrossParametersDialog::ShowRate(int channel) {
  rate_hz_ = channels_[channel].rate_hz;
  rate_label_->setText(platform::FormatNumber(u"%.0f", rate_hz_));
}

}  // namespace qelora::analysis
