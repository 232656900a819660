#include "registration/autolog/windows/save_dialog.h"

#include <QListWidget>
#include <QPushButton>
#include <QTimer>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "qxadc/device_type.h"
#include "registration/autolog/windows/form_parts.h"
#include "registration/autolog/windows/messages.h"
#include "registration/autolog/windows/write_options.h"

namespace qelora::autolog {
namespace {

constexpr int kSecondsInUnit[] = {1, 60, 3600};
constexpr int kLongestDelayS = 60;

QWidget* NewRow(const QWidgetList& controls) {
  auto* row = new QWidget;
  auto* layout = new QHBoxLayout(row);
  layout->setContentsMargins({});
  for (QWidget* control : controls) layout->addWidget(control);
  return row;
}

QListWidget* NewDescription(const QStringList& lines) {
  constexpr int kMostLinesShown = 9;
  auto* list = new QListWidget;
  list->setObjectName("description");
  list->addItems(lines);
  list->setMinimumWidth(list->sizeHintForColumn(0) + 2 * list->fontMetrics().height());
  list->setMinimumHeight(std::min<int>(lines.size() + 1, kMostLinesShown) * list->sizeHintForRow(0));
  return list;
}

}  // namespace

Save::Save(RecorderSetup setup, QWidget* parent) : QDialog(parent), setup_(std::move(setup)), plan_(PlanOf(setup_)) {
  setWindowTitle("Параметры регистрации");
  duration_->setObjectName("duration");
  activex::ExpectEntry(duration_);
  duration_unit_->setObjectName("duration_unit");
  duration_unit_->addItems({"секунд", "минут", "часов"});
  delay_->setObjectName("delay");
  delay_->setMaximum(kLongestDelayS);
  delay_->setValue(plan_.delay_s);
  repeats_->setChecked(plan_.repeats);
  gps_->setChecked(plan_.tunes_by_gps);
  LayOut();
  ShowDuration(plan_.duration_s);
  ShowDataOptions();
  connect(duration_, &QLineEdit::editingFinished, this,
          [this] { ShowDuration(setup_.LimitDuration(DurationSeconds())); });
  QTimer::singleShot(0, this, &Save::WarnOfRate);
}

RecordingPlan Save::Plan() const {
  RecordingPlan plan = plan_;
  plan.duration_s = DurationSeconds();
  plan.delay_s = delay_->value();
  plan.records_secondary = secondary_->isChecked();
  plan.repeats = repeats_->isChecked();
  plan.tunes_by_gps = gps_->isChecked();
  plan.watch = watch_->Watch();
  start_->Store(plan);
  generator_->Store(plan);
  return plan;
}

void Save::accept() {
  const RecordingPlan plan = Plan();
  if (plan.starts_by_event && plan.start_kind == StartKind::kTimer && plan.start_time <= QDateTime::currentDateTime()) {
    Confirm(*this, "Заданный момент запуска регистратора уже прошел. Желаете сохранить?", QMessageBox::Ok,
            [this] { QDialog::accept(); });
  } else {
    QDialog::accept();
  }
}

void Save::LayOut() {
  using namespace qxadc;
  auto* primary = new QRadioButton("Первичные");
  QWidget* const values = NewRow({new QLabel("Регистрируемые величины"), primary, secondary_});
  (plan_.records_secondary ? secondary_ : primary)->setChecked(true);
  QWidget* const delay = NewRow({new QLabel("Задержка перед измерением, с"), delay_});
  auto* options = new QPushButton("Настройка работы с данными");
  options->setAutoDefault(false);
  connect(options, &QPushButton::clicked, this, &Save::EditDataOptions);

  auto* layout = new QVBoxLayout(this);
  for (QWidget* control :
       QWidgetList{new QLabel("Информация о регистраторе"), NewDescription(DescribeRecorder(setup_)),
                   NewRow({duration_label_, duration_, duration_unit_}), delay, start_, values, repeats_, gps_, options,
                   generator_, watch_, frame::NewDialogButtons(*this, "Сохранить", "Отмена")}) {
    layout->addWidget(control);
  }

  const int type = setup_.type;
  values->setVisible(type == kTypeNerva);
  delay->setVisible(type == kTypeNerva);
  repeats_->setVisible(type != kTypeOltra);
  gps_->setVisible(type != kTypeOltra && type != kTypeNerva && type != kTypeKalda && type != kTypeLirra);
  options->setEnabled(type == kTypePavla || type == kTypeMossa);
  generator_->setVisible(setup_.dac.is_present && type != kTypeMossa && type != kTypeNerva);
  watch_->hide();  // No type offers it, but what a card says of it is kept.
}

void Save::WarnOfRate() {
  const double total_hz = setup_.TotalRateHz();
  if (setup_.type == qxadc::kTypeOltra && total_hz > 20'000) {
    Tell(*this, QMessageBox::Information, "Суммарная частота по всем каналам не может превышать 20 кГц");
  } else if (setup_.type == qxadc::kTypeQuenta && total_hz >= 100'000) {
    Tell(*this, QMessageBox::Information,
         "При суммарной частоте дискретизации, большей 100 кГц, возможно ограничение времени записи!");
  } else if (setup_.type == qxadc::kTypeMossa && total_hz == 2500) {
    Tell(*this, QMessageBox::Warning,
         "На частоте дискретизации 2.5кГц регистрация устройством Rinna (Mossa) не возможна.");
  }
}

double Save::DurationSeconds() const {
  if (duration_->text() + duration_unit_->currentText() == shown_duration_) return plan_.duration_s;
  const std::optional<double> number = frame::TypedNumber(*duration_);
  return number ? std::round(*number * kSecondsInUnit[duration_unit_->currentIndex()]) : plan_.duration_s;
}

void Save::ShowDuration(double seconds) {
  const int unit = seconds >= kSecondsInUnit[2] ? 2 : seconds >= kSecondsInUnit[1] ? 1 : 0;
  duration_unit_->setCurrentIndex(unit);
  duration_->setText(platform::FormatNumber(u"%g", static_cast<float>(seconds / kSecondsInUnit[unit])));
  plan_.duration_s = seconds;
  shown_duration_ = duration_->text() + duration_unit_->currentText();
}

void Save::ShowDataOptions() {
  const bool is_continuous = plan_.data_options & kRecordsContinuously;
  duration_label_->setText(is_continuous ? "Непрерывная запись" : "Длительность записи");
  duration_->setEnabled(!is_continuous);
}

void Save::EditDataOptions() {
  auto* dialog = new Write_Options(plan_.data_options, this);
  connect(dialog, &QDialog::accepted, this, [this, dialog] {
    plan_.data_options = dialog->Options();
    ShowDataOptions();
  });
  OpenOnce(*dialog);
}

}  // namespace qelora::autolog
