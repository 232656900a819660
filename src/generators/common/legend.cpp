#include "generators/common/legend.h"

#include <QBoxLayout>
#include <QCheckBox>

#include "activex/common/color_button.h"

namespace qelora::shaker {

CLegendItem::CLegendItem(const QString& label, Color color, QWidget* parent)
    : QWidget(parent), swatch_(new activex::ColorButton), box_(new QCheckBox) {
  SetLabel(label);
  swatch_->SetColor(color);
  swatch_->setFixedSize(30, 20);
  swatch_->setAutoDefault(false);
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins({});
  layout->addWidget(swatch_);
  layout->addWidget(box_, 1);
  connect(swatch_, &activex::ColorButton::ColorChosen, this, &CLegendItem::Changed);
  connect(box_, &QCheckBox::toggled, this, &CLegendItem::Changed);
}

void CLegendItem::SetLabel(const QString& label) {
  label_ = label;
  box_->setText(QString(label).replace('&', "&&"));
}

Color CLegendItem::CurveColor() const {
  return swatch_->Color();
}

bool CLegendItem::IsTicked() const {
  return box_->isChecked();
}

Legend::Legend(QWidget* parent) : QScrollArea(parent) {
  setFrameShape(NoFrame);
  setWidgetResizable(true);
  auto* content = new QWidget;
  items_ = new QVBoxLayout(content);
  items_->setContentsMargins({});
  items_->addStretch();
  setWidget(content);
}

void Legend::SetRows(std::span<const CHANNELINFO> rows) {
  std::size_t place = 0;
  for (std::size_t row = 0; row < rows.size(); ++row) {
    if (!rows[row].IsUsed()) continue;
    if (place == entries_.size()) {
      auto* item = new CLegendItem({}, rows[row].color);
      connect(item, &CLegendItem::Changed, this, &Legend::Changed);
      items_->insertWidget(static_cast<int>(place), item);
      entries_.push_back({row, item});
    }
    entries_[place].row = row;
    entries_[place++].item->SetLabel(rows[row].name);
  }
  for (; entries_.size() > place; entries_.pop_back()) delete entries_.back().item;
}

std::vector<Legend::Entry> Legend::TickedEntries() const {
  std::vector<Entry> ticked = entries_;
  std::erase_if(ticked, [](const Entry& entry) { return !entry.item->IsTicked(); });
  return ticked;
}

}  // namespace qelora::shaker
