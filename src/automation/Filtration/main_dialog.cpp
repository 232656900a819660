#include "automation/Filtration/main_dialog.h"

#include <QLabel>
#include <cmath>

#include "automation/Filtration/remote.h"
#include "automation/Filtration/summary.h"
#include "frame/about_box.h"
#include "frame/controls.h"
#include "measurements/common/controls.h"
#include "platform/saturated.h"
#include "platform/text.h"

namespace qelora::filtration {

using namespace std::chrono_literals;

MainDialog::MainDialog()
    : Instrument(kProgram),
      count_(frame::Named(new QLineEdit, "count")),
      search_(frame::Named(new QLineEdit, "search")),
      table_(frame::Named(new CFilterTable, "filters")),
      editor_(new FilterEditor(port(), std::bind_front(&MainDialog::EditSelected, this))),
      response_(frame::Named(new ResponseChart, "response")),
      published_(channels().CountOwn()) {
  LayOut();
  ConnectTable();
  frame::AddAboutBox(*this, "About Filtration", "Filtration, Version 1.0");
  measurements::OnNumberTyped(count_, [this](std::optional<double> typed) {
    const bool is_count = typed && *typed >= 0 && *typed == std::trunc(*typed);
    Edit([&](Settings& s) { s.filter_count = is_count ? platform::Saturated<int>(*typed) : s.filter_count; });
  });
  connect(search_, &QLineEdit::returnPressed, this, [this] {
    if (!search_->text().isEmpty()) table_->SelectNextNamed(search_->text());
  });

  level_timer_.callOnTimeout(this, &MainDialog::ShowLevels);
  level_timer_.start(100ms);
  rescan_timer_.setSingleShot(true);
  rescan_timer_.callOnTimeout(this, &MainDialog::Reconfigure);
  AddReader(worker_);
}

void MainDialog::LayOut() {
  constexpr int kCountWidth = 48;
  constexpr QSize kFirstSize(640, 660);
  count_->setFixedWidth(kCountWidth);
  auto* top = new QHBoxLayout;
  top->addWidget(new QLabel("Количество каналов"));
  top->addWidget(count_);
  top->addSpacing(kCountWidth / 2);
  top->addWidget(new QLabel("Поиск"));
  top->addWidget(search_);

  auto* column = new QVBoxLayout(this);
  column->addLayout(top);
  column->addWidget(table_, 1);
  column->addWidget(editor_);
  column->addWidget(response_, 1);
  resize(kFirstSize);
  table_->setFocus();
}

void MainDialog::ConnectTable() {
  connect(table_, &CFilterTable::currentCellChanged, this, &MainDialog::ShowSelected);
  connect(table_, &CFilterTable::CopyAsked, this, [this] { copied_ = settings().filters[table_->currentRow()]; });
  connect(table_, &CFilterTable::PasteAsked, this, [this] {
    if (copied_) EditSelected([this](FilterRecord& record) { record = *copied_; });
  });
  connect(table_, &CFilterTable::DeleteAsked, this, [this] { DeleteSelected(); });
  connect(table_, &CFilterTable::SortAsked, this, [this](bool descending) {
    const std::vector<int> order = OrderByName(CollectedSettings(), descending);
    EditWithOutputs(order, [&](Settings& s) { Rearrange(s, order, channels()); });
  });
}

void MainDialog::EditWithOutputs(std::span<const int> order, const std::function<void(Settings&)>& edit) {
  const frame::ReaderSet::Hold hold = HoldReaders();
  if (port().ReorderVirtualChannels(order) == dataport::Code::kOk) worker_.Rearrange(order);
  Settings wanted = CollectedSettings();
  edit(wanted);
  const auto before = sources_;
  for (std::size_t place = 0; place < order.size(); ++place) sources_[place] = before[order[place]];
  // As the settings in use: `sources_` belong to those.
  EditWithoutApply([&](Settings& s) { s = wanted; });
  RequestApply(settings());
}

void MainDialog::DeleteSelected() {
  const int filter = table_->currentRow();
  if (settings().filter_count < 2) return;
  EditWithOutputs(OrderWithLast(filter, settings().filter_count), [&](Settings& s) {
    for (int reader = 0; reader < kMostFilters; ++reader) {
      if (Upstream(s, reader, channels()) == filter) sources_[reader] = sources_[filter];
    }
    DeleteFilter(s, filter, channels());
  });
}

void MainDialog::EditSelected(const FilterEditor::Change& change) {
  Edit([&](Settings& s) { change(s.filters[table_->currentRow()]); });
}

void MainDialog::SetDefaults(Settings& settings) {
  for (int number = 1; FilterRecord & record : settings.filters) {
    platform::WriteField(record.name, QString("%1 %2").arg(record.Name()).arg(number++));
  }
}

void MainDialog::TakeChannels(Settings& settings) {
  for (int filter = 0; const FilterRecord& record : settings.filters) {
    sources_[filter++].Take(record.channel, record.channel_id);
  }
}

void MainDialog::NameChannels(Settings& settings) const {
  for (int filter = 0; FilterRecord & record : settings.filters) {
    sources_[filter++].Name(record.channel, record.channel_id, channels());
  }
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource) {
  if (published_ != settings().filter_count) PublishChannels();
  for (int filter = 0; const FilterRecord& record : settings().filters) {
    sources_[filter++].Follow(record.channel, record.channel_id, channels());
  }
  const std::vector<FilterPlan> plans = PlanFilters(settings(), channels());
  worker_.Configure(plans);

  measurements::ShowUnlessTyping(*count_, QString::number(settings().filter_count));
  table_->SetColumnWidths(settings().column_widths);
  table_->SetFilterCount(settings().filter_count);
  journalled_.resize(plans.size());
  for (int filter = 0; const FilterPlan& plan : plans) {
    const QStringList summary = QStringList(plan.source_name) + DescribeStages(worker_.chain(filter).RunningStages());
    table_->ShowFilter(filter, settings().filters[filter].Name(), summary.join(", "), IsSlow(plan.source.rate_hz));
    JournalLeftOutStages(filter++);
  }
  ShowSelected();
}

void MainDialog::PublishChannels() {
  const int wanted = settings().filter_count;
  if (wanted > published_) {
    port().AddVirtualChannel(published_, wanted - published_);
  } else {
    port().DeleteVirtualChannel(wanted, published_ - wanted);
  }
  RefreshChannels();
  published_ = channels().CountOwn();
  if (published_ < wanted) {
    // The server keeps a channel for which its list has no room, and does not tell how many it took.
    for (int surplus = wanted - published_; surplus > 0; --surplus) {
      if (port().DeleteVirtualChannel(published_, surplus) == dataport::Code::kOk) break;
    }
    ShowErrorLater(QString("Сервер данных предоставил каналов: %1 из %2").arg(published_).arg(wanted));
    published_ = std::max(published_, 1);  // Without any, the next event must not ask and complain again.
  }
  EditWithoutApply([this](Settings& s) { s.filter_count = std::min(s.filter_count, published_); });
}

void MainDialog::JournalLeftOutStages(int filter) {
  const Chain& chain = worker_.chain(filter);
  const Design& design = chain.design();
  const QString left_out = IsSlow(design.rate_hz)
                               ? QString()
                               : DescribeStages(StagesLeftOut(design.stages, chain.RunningStages())).join(", ");
  if (std::exchange(journalled_[filter], left_out) == left_out || left_out.isEmpty()) return;
  ReportMessage(QString("%1: при частоте дискретизации %2 Гц не действует %3")
                    .arg(settings().filters[filter].Name(), FormatTrimmed(design.rate_hz), left_out),
                logviewctl::EventType::kWarning);
}

void MainDialog::ShowSelected() {
  const FilterRecord& record = settings().filters[table_->currentRow()];
  const Chain& chain = worker_.chain(table_->currentRow());
  editor_->Show(record, IsSourceAway(record, channels()) ? std::nullopt : std::optional(record.channel), chain);
  response_->Show(record.Name(), chain.design());
}

void MainDialog::ShowLevels() {
  for (int filter = 0; filter < table_->rowCount(); ++filter) {
    table_->ShowLevel(filter, port().CurLevel(channels().FindOwn(filter).value_or(-1)));
  }
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kSetFilterCount) return Edit([&](Settings& s) { s.filter_count = command.Integer(); });
  const std::optional<RemoteTarget> target = RemoteTarget::Of(command.code);
  if (!target) return;
  const bool runs = target->filter < settings().filter_count;
  if (target->field == RemoteTarget::kAskIdentity) {
    int id = 0;
    if (runs && port().IdChanVirt(target->filter, &id) >= 0) unit().SendResult(static_cast<float>(id), id);
    return;
  }
  if (runs) table_->Select(target->filter);
  Edit([&](Settings& s) { target->Write(command, s); });
}

void MainDialog::OnServerModify(int) {
  // A hundred new descriptions are a hundred events. Meanwhile the worker finds its sources by itself.
  if (!rescan_timer_.isActive()) rescan_timer_.start(100ms);
}

void MainDialog::mousePressEvent(QMouseEvent*) {
  table_->setFocus();  // which commits the box that is being typed in
}

void MainDialog::StartAnew() {
  const frame::ReaderSet::Hold hold = HoldReaders();
  Reconfigure();
  worker_.Restart();
}

}  // namespace qelora::filtration
