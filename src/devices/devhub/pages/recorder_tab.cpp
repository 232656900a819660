#include "devices/devhub/pages/recorder_tab.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QRegularExpression>
#include <QSpinBox>

#include "frame/controls.h"
#include "frame/spin_box.h"

namespace qelora::devhub {
namespace {

constexpr char kOneFile[] = "Без разбивки";

/// Puts digits into their shortest form at once: a size up to the largest, or the words for none.
class FileSizeBox : public frame::SpinBox<QSpinBox> {
 public:
  FileSizeBox() {
    constexpr int kLargestFileMb = 4096;
    setRange(0, kLargestFileMb);
    setAlignment(Qt::AlignRight);
  }

 protected:
  QString textFromValue(int size_mb) const override { return size_mb > 0 ? QString::number(size_mb) : kOneFile; }

  int valueFromText(const QString& text) const override { return text == kOneFile ? 0 : SpinBox::valueFromText(text); }

  QValidator::State validate(QString& text, int& cursor) const override {
    static const QRegularExpression kDigits("^[0-9]*$");
    // A digit that is typed after the words begins a number.
    const QString typed = QString(text).remove(kOneFile);
    if (!kDigits.match(typed).hasMatch()) return SpinBox::validate(text, cursor);
    const auto size_mb = static_cast<int>(std::min<double>(typed.toDouble(), maximum()));
    if (const QString shown = textFromValue(size_mb); shown != text) cursor = (text = shown).size();
    return QValidator::Acceptable;
  }
};

}  // namespace

CVintoAUTab::CVintoAUTab(vinto::device_vintoAU& recorder)
    : CTab("Параметры"),
      recorder_(recorder),
      cyclic_(frame::Named(new QCheckBox("Циклическая запись"), "cyclic")),
      file_size_(frame::Named(new FileSizeBox, "file size")),
      auto_start_(frame::Named(new QCheckBox("Автоматическая запись потока данных"), "auto start")) {
  auto* recording = new QGroupBox("Регистрация");
  auto* grid = new QGridLayout(recording);
  grid->addWidget(cyclic_, 0, 0, 1, 3);
  grid->addWidget(new QLabel("Разбивать файл на части:"), 1, 0);
  grid->addWidget(file_size_, 1, 1);
  grid->addWidget(new QLabel("Мбайт"), 1, 2);
  grid->setColumnStretch(1, 1);
  auto* start = new QGroupBox("Авто-старт");
  (new QVBoxLayout(start))->addWidget(auto_start_);
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(recording);
  layout->addWidget(start);
  layout->addStretch();

  const vinto::RecorderSettings settings = recorder.ReadRecorderSettings();
  cyclic_->setChecked(settings.cyclic);
  file_size_->setValue(settings.file_size_mb);
  auto_start_->setChecked(settings.auto_start);
}

QString CVintoAUTab::Apply() {
  file_size_->interpretText();
  recorder_.WriteRecorderSettings(
      {cyclic_->isChecked(), static_cast<std::int16_t>(file_size_->value()), auto_start_->isChecked()});
  return {};
}

}  // namespace qelora::devhub
