#include "devices/devhub/pages/check_group_box.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>

#include "frame/controls.h"
#include "qxadc/settings.h"

namespace qelora::devhub {

CCheckGroupBox::CCheckGroupBox(const QString& name, const QString& caption, int lines)
    : caption_(frame::Named(new QCheckBox(caption), name)) {
  constexpr int kBoxesInRow = 10;
  auto* box_frame = new QGroupBox;
  auto* grid = new QGridLayout(box_frame);
  for (int column = 0; column < kBoxesInRow; ++column) grid->setColumnStretch(column, 1);
  for (int line = 0; line < lines; ++line) {
    const QString number = QString::number(line + 1);
    QCheckBox* const box = boxes_.emplace_back(frame::Named(new QCheckBox(number), name + ' ' + number));
    grid->addWidget(box, line / kBoxesInRow, line % kBoxesInRow);
    connect(box, &QCheckBox::clicked, this, [this, line] {
      SetFlags(Flags());
      emit Clicked(1u << line);
    });
  }
  connect(caption_, &QCheckBox::clicked, this, [this] {
    SetFlags(Flags() == AllLines() ? 0 : AllLines());
    emit Clicked(AllLines());
  });
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->addWidget(caption_);
  layout->addWidget(box_frame);
}

std::uint32_t CCheckGroupBox::AllLines() const {
  return qxadc::LowBits(static_cast<int>(boxes_.size()));
}

std::uint32_t CCheckGroupBox::Flags() const {
  std::uint32_t flags = 0;
  for (int line = 0; const QCheckBox* box : boxes_) flags |= std::uint32_t{box->isChecked()} << line++;
  return flags;
}

void CCheckGroupBox::SetFlags(std::optional<std::uint32_t> flags) {
  if (!flags) return;
  for (int line = 0; QCheckBox * box : boxes_) box->setChecked(*flags >> line++ & 1);
  caption_->setCheckState(Flags() == 0 ? Qt::Unchecked : Flags() == AllLines() ? Qt::Checked : Qt::PartiallyChecked);
}

}  // namespace qelora::devhub
