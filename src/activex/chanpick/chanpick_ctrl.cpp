#include "activex/chanpick/chanpick_ctrl.h"

#include <QAbstractItemView>
#include <QScrollBar>
#include <tuple>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr int kVisibleChannels = 20;
constexpr int kPadding = 6;
constexpr int kArrowWidth = 18;

}  // namespace

CChanpickCtrl::CChanpickCtrl(dataport::CDataportCtrl& port, QWidget* parent) : QComboBox(parent), port_(&port) {
  setMaxVisibleItems(kVisibleChannels);
  connect(&port, &dataport::CDataportCtrl::Modify, this, &CChanpickCtrl::ListChannels);
  connect(&port, &dataport::CDataportCtrl::FileMode, this, &CChanpickCtrl::ListChannels);
  connect(this, &QComboBox::activated, this, [this](int entry) {
    // The server's list may have shifted since the user saw it.
    const std::optional<int> channel = port_ ? port_->Locate(listed_[entry]) : std::nullopt;
    if (!channel) return ListChannels();
    channel_ = *channel;
    emit ChannelPicked(channel_);
  });
  ListChannels();
}

void CChanpickCtrl::SetChannel(int channel) {
  channel_ = channel;
  ListChannels();
}

void CChanpickCtrl::SetHint(const QString& hint) {
  setToolTip(hint);
  update();
}

void CChanpickCtrl::ListChannels() {
  QStringList names;
  if (port_) {
    std::tie(names, listed_) = port_->ReadList([this] {
      std::pair<QStringList, std::vector<dataport::ChannelRef>> list;
      for (int channel = 0; channel < port_->QuanChan(); ++channel) {
        list.first << port_->Commentary(channel);
        list.second.push_back(port_->Ref(channel).value_or(dataport::ChannelRef()));
      }
      return list;
    });
  }
  // Entries are renamed in place, so that a list that is open keeps its position.
  while (count() > names.size()) removeItem(count() - 1);
  while (count() < names.size()) addItem({});
  for (int channel = 0; channel < count(); ++channel) setItemText(channel, names[channel]);
  setCurrentIndex(channel_);
}

void CChanpickCtrl::showPopup() {
  ListChannels();
  view()->setMinimumWidth(view()->sizeHintForColumn(0) + view()->verticalScrollBar()->sizeHint().width());
  QComboBox::showPopup();
}

void CChanpickCtrl::showEvent(QShowEvent* event) {
  ListChannels();
  QComboBox::showEvent(event);
}

void CChanpickCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawPanel(painter, rect(), ColorFor(*this, kButtonTint), Relief::kRaised);
  if (hasFocus()) DrawFocusFrame(painter, rect());
  DrawDropArrow(painter, QRectF(width() - kArrowWidth - kBevelWidth, 0, kArrowWidth, height()),
                ColorFor(*this, kMutedInk));

  const bool has_channel = currentIndex() >= 0;
  const QRect box = rect().adjusted(kPadding, 0, -kArrowWidth - kBevelWidth, 0);
  painter.setPen(ColorFor(*this, has_channel ? kInk : kMutedInk));
  // Names of neighbouring channels tend to differ at their ends.
  painter.drawText(box, Qt::AlignLeft | Qt::AlignVCenter,
                   has_channel ? fontMetrics().elidedText(currentText(), Qt::ElideMiddle, box.width())
                               : fontMetrics().elidedText(toolTip(), Qt::ElideRight, box.width()));
}

}  // namespace qelora::activex
