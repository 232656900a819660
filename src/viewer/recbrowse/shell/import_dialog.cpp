#include "viewer/recbrowse/shell/import_dialog.h"

#include <QFocusEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <algorithm>
#include <limits>

#include "frame/controls.h"
#include "frame/message_box.h"

namespace qelora::recbrowse {
namespace {

constexpr std::chrono::seconds kTypingPause(1);

/// Adds an item where the alphabet has it, and returns that place.
int InsertSorted(QComboBox& box, const QString& text, int data) {
  int place = box.count();
  while (place > 0 && box.itemText(place - 1).compare(text, Qt::CaseInsensitive) > 0) --place;
  box.insertItem(place, text, data);
  return place;
}

}  // namespace

void CImportDlg::MomentEdit::Set(const QDateTime& moment) const {
  const QSignalBlocker quiet_date(date);
  const QSignalBlocker quiet_time(time);
  date->setDate(moment.date());
  time->setTime({moment.time().hour(), moment.time().minute(), moment.time().second()});
}

CImportDlg::CImportDlg(NetworkDataModule& source, std::vector<AveragingInterval>& intervals, QWidget* parent)
    : QDialog(parent), source_(source), remembered_intervals_(intervals) {
  setWindowTitle("Импорт Данных");
  for (QComboBox* box : {sources_, intervals_}) {
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setCompleter(nullptr);
  }
  for (const MomentEdit& edit : {start_, end_}) {
    edit.date->setLocale(QLocale::Russian);
    edit.date->setDisplayFormat("d MMMM yyyy");
    edit.date->setCalendarPopup(true);
    edit.time->setDisplayFormat("HH:mm:ss");
    edit.Set(QDateTime::currentDateTime());
  }
  duration_->setLocale(QLocale::c());
  duration_->setDecimals(3);
  duration_->setMaximum(std::numeric_limits<std::int32_t>::max());
  for (const Averaging type : {Averaging::kMean, Averaging::kMsr, Averaging::kMax, Averaging::kMin}) {
    InsertSorted(*types_, SignalDescriptor::NameOf(type), static_cast<int>(type));
  }
  types_->setCurrentIndex(InsertSorted(*types_, kNoAveragingText, static_cast<int>(Averaging::kNone)));
  for (const auto& [text, time_s] : intervals) intervals_->addItem(text, time_s);
  for (int index = 0; const ArchiveServer& server : source_.ListServers())
    InsertSorted(*sources_, server.name, index++);
  sources_->setCurrentIndex(0);

  NameControls();
  LayOut();
  ConnectControls();
  LoadSource();
}

CImportDlg::~CImportDlg() {
  source_.EndOperation(*this);
  intervals_->removeEventFilter(this);
  SaveServerList(source_.ListServers());
}

void CImportDlg::NameControls() {
  using frame::Named;
  Named(sources_, "source", "IP-адрес компьютера с запущенной программой netvault");
  Named(channels_, "channel", "Имя канала для скачивания");
  Named(limit_, "limit", "Ограничивать ли получаемые данные указанным временным промежутком");
  Named(start_.date, "start_date", "Дата начала данных");
  Named(start_.time, "start_time", "Время начала данных");
  Named(end_.date, "end_date", "Дата окончания данных. При изменении устанавливается продолжительность");
  Named(end_.time, "end_time", "Время окончания данных. При изменении устанавливается продолжительность");
  Named(duration_, "duration", "Длительность от времени начала. При изменении устанавливается дата и время окончания");
  Named(average_, "average", "Усреднять ли данные канала");
  Named(types_, "type", "Тип усреднения на интервале");
  Named(intervals_, "interval", "Интервал усреднения. Определяет частоту следования точек усредненного сигнала.");
  Named(import_, "import");
  Named(status_, "status");
}

void CImportDlg::LayOut() {
  auto* range = new QGridLayout(new QGroupBox);
  range->addWidget(limit_, 0, 0, 1, 4);
  for (int row = 1; const auto& [label, edit] : {std::pair("От", start_), {"До", end_}}) {
    range->addWidget(new QLabel(label), row, 0);
    range->addWidget(edit.date, row, 1);
    range->addWidget(edit.time, row++, 2, 1, 2);
  }
  range->addWidget(new QLabel("Продолжительность"), 3, 0, 1, 2);
  range->addWidget(duration_, 3, 2);
  range->addWidget(new QLabel("c"), 3, 3);
  range->setColumnStretch(1, 1);

  auto* averaging = new QGridLayout(new QGroupBox);
  averaging->addWidget(average_, 0, 0, 1, 3);
  averaging->addWidget(types_, 1, 0);
  averaging->addWidget(new QLabel("за"), 1, 1, Qt::AlignCenter);
  averaging->addWidget(intervals_, 1, 2);

  auto* cancel = frame::Named(new QPushButton("Отмена"), "cancel");
  connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
  auto* buttons = new QHBoxLayout;
  buttons->addStretch();
  buttons->addWidget(cancel);
  buttons->addWidget(import_);
  status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);

  auto* layout = new QGridLayout(this);
  layout->addWidget(new QLabel("Источник"), 0, 0);
  layout->addWidget(sources_, 0, 1);
  layout->addWidget(new QLabel("Канал"), 1, 0);
  layout->addWidget(channels_, 1, 1);
  layout->addWidget(range->parentWidget(), 2, 0, 1, 2);
  layout->addWidget(averaging->parentWidget(), 3, 0, 1, 2);
  layout->addLayout(buttons, 4, 0, 1, 2);
  layout->addWidget(status_, 5, 0, 1, 2);
  layout->setColumnStretch(1, 1);
  import_->setDefault(true);
}

void CImportDlg::ConnectControls() {
  typing_timer_.setSingleShot(true);
  typing_timer_.callOnTimeout(this, &CImportDlg::TakeTypedSource);
  connect(sources_->lineEdit(), &QLineEdit::textEdited, this, [this] { typing_timer_.start(kTypingPause); });
  connect(sources_, &QComboBox::activated, this, &CImportDlg::LoadSource);
  connect(channels_, &QComboBox::activated, this, &CImportDlg::ApplyChannel);
  for (QDateTimeEdit* edit : std::initializer_list<QDateTimeEdit*>{start_.date, start_.time, end_.date, end_.time}) {
    connect(edit, &QDateTimeEdit::dateTimeChanged, this, &CImportDlg::RecomputeDuration);
  }
  connect(duration_, &QDoubleSpinBox::valueChanged, this, &CImportDlg::RecomputeEnd);
  // Ticked only once the entry ends, either box would be cleared again by the very click that was meant to tick it.
  connect(duration_->findChild<QLineEdit*>(), &QLineEdit::textEdited, this, [this] { limit_->setChecked(true); });
  connect(intervals_->lineEdit(), &QLineEdit::textEdited, this, &CImportDlg::AverageByInterval);
  connect(types_, &QComboBox::activated, this, [this] { average_->setChecked(true); });
  connect(intervals_, &QComboBox::activated, this, &CImportDlg::AverageByInterval);
  intervals_->installEventFilter(this);
  connect(import_, &QPushButton::clicked, this, &CImportDlg::accept);
}

void CImportDlg::TakeTypedSource() {
  const QString text = sources_->currentText();
  const int caret = sources_->lineEdit()->cursorPosition();
  int item = sources_->findText(text);
  if (const std::optional<int> server = item < 0 ? source_.AddServer(text) : std::nullopt) {
    item = sources_->findData(*server);
    if (item < 0) item = InsertSorted(*sources_, text, *server);
  }
  sources_->setCurrentIndex(item);
  // The user may be typing still.
  sources_->setEditText(text);
  sources_->lineEdit()->setCursorPosition(caret);
  LoadSource();
}

void CImportDlg::LoadSource() {
  typing_timer_.stop();
  source_.EndOperation(*this);
  status_->clear();
  channels_->clear();
  Enable(false);
  server_ = sources_->currentIndex() < 0 ? std::nullopt : std::optional(sources_->currentData().toInt());
  if (server_) source_.RequestServerInfo(*server_, *this);
}

void CImportDlg::SetProgress(const OperationStatus& status) {
  status_->setText(status.text);
  if (status.percent == kOperationOver) ShowChannels();
}

void CImportDlg::ReportError(const OperationError& error) {
  status_->setText(error.text);
  ShowChannels();
}

void CImportDlg::ShowChannels() {
  for (int index = 0; const SignalDescriptor& channel : source_.ListServers()[*server_].channels) {
    InsertSorted(*channels_, channel.channel_name, index++);
  }
  channels_->setCurrentIndex(0);
  ApplyChannel();
}

std::optional<SignalDescriptor> CImportDlg::Channel() const {
  if (channels_->currentIndex() < 0) return std::nullopt;
  return source_.ListServers()[*server_].channels[channels_->currentData().toInt()];
}

void CImportDlg::ApplyChannel() {
  const std::optional<SignalDescriptor> channel = Channel();
  Enable(channel.has_value());
  if (!channel) return;
  start_.Set(QDateTime::fromSecsSinceEpoch(channel->start_time));
  end_.Set(start_.Value().addSecs(WholeSeconds(channel->duration_s)));
  const QSignalBlocker quiet(duration_);
  duration_->setValue(channel->duration_s);
  const std::vector<AveragingInterval> intervals = OfferedIntervals();
  const double chosen_s = average_->isChecked() ? intervals_->currentData().toDouble() : 0;
  if (const std::optional<int> proposed = ProposeInterval(intervals, *channel, chosen_s)) {
    intervals_->setCurrentIndex(*proposed);
    if (intervals[*proposed].time_s > 0) AverageByInterval();
  }
}

void CImportDlg::AverageByInterval() {
  average_->setChecked(true);
  // At first no type is chosen, and without one the samples would come as they are.
  const int no_type = types_->findData(static_cast<int>(Averaging::kNone));
  if (types_->currentIndex() == no_type) types_->setCurrentIndex(types_->findData(static_cast<int>(Averaging::kMean)));
}

void CImportDlg::Enable(bool on) {
  for (QWidget* control :
       std::initializer_list<QWidget*>{channels_, limit_->parentWidget(), average_->parentWidget(), import_}) {
    control->setEnabled(on);
  }
}

void CImportDlg::RecomputeDuration() {
  limit_->setChecked(true);
  const QSignalBlocker quiet(duration_);
  duration_->setValue(static_cast<double>(start_.Value().secsTo(end_.Value())));
}

void CImportDlg::RecomputeEnd() {
  limit_->setChecked(true);
  end_.Set(start_.Value().addSecs(WholeSeconds(duration_->value())));
}

std::vector<AveragingInterval> CImportDlg::OfferedIntervals() const {
  std::vector<AveragingInterval> intervals;
  for (int item = 0; item < intervals_->count(); ++item) {
    intervals.push_back({intervals_->itemText(item), intervals_->itemData(item).toDouble()});
  }
  return intervals;
}

bool CImportDlg::TakeTypedInterval() {
  const QString text = intervals_->currentText();
  int item = intervals_->findText(text);
  if (item < 0) {
    const std::optional<double> time_s = ParseInterval(text);
    if (!time_s) return false;
    if (intervals_->findData(*time_s) < 0) intervals_->addItem(text.trimmed().toLower(), *time_s);
    item = intervals_->findData(*time_s);
  }
  if (intervals_->lineEdit()->isModified() && intervals_->itemData(item).toDouble() == 0) average_->setChecked(false);
  intervals_->setCurrentIndex(item);
  return true;
}

bool CImportDlg::eventFilter(QObject* watched, QEvent* event) {
  if (watched == intervals_ && event->type() == QEvent::FocusOut) {
    const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
    const bool stays = reason == Qt::PopupFocusReason || reason == Qt::ActiveWindowFocusReason;
    if (!stays && !TakeTypedInterval()) QTimer::singleShot(0, intervals_, qOverload<>(&QWidget::setFocus));
  }
  return QDialog::eventFilter(watched, event);
}

void CImportDlg::accept() {
  // Enter after a typed address asks that server, and imports nothing from the one before.
  if (typing_timer_.isActive()) return TakeTypedSource();
  const std::optional<SignalDescriptor> channel = Channel();
  if (!channel) return;
  if (!TakeTypedInterval()) return intervals_->setFocus();
  SignalDescriptor request = *channel;
  if (limit_->isChecked()) LimitRequest(request, start_.Value().toSecsSinceEpoch(), duration_->value());
  if (average_->isChecked()) {
    request.averaging = types_->currentData().toUInt();
    request.aver_time_s = intervals_->currentData().toDouble();
  }
  if (const QString refusal = RequestRefusal(request, average_->isChecked()); !refusal.isEmpty()) {
    return frame::NewMessageBox(QMessageBox::Critical, this, refusal)->open();
  }
  choice_ = {*server_, *channel, request};
  remembered_intervals_ = OfferedIntervals();
  const auto chosen = remembered_intervals_.begin() + intervals_->currentIndex();
  std::rotate(remembered_intervals_.begin(), chosen, chosen + 1);
  QDialog::accept();
}

}  // namespace qelora::recbrowse
