#include "activex/chanpick/chanpick_ctrl.h"

#include <QAbstractItemView>
#include <QScrollBar>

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
  connect(this, &QComboBox::activated, this, [this](int channel) {
    channel_ = channel;
    emit ChannelPicked(channel);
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
  const int channels = port_ ? std::max(0, port_->QuanChan()) : 0;
  // Entries are renamed in place, so that a list that is open keeps its position.
  while (count() > channels) removeItem(count() - 1);
  while (count() < channels) addItem({});
  for (int channel = 0; channel < channels; ++channel) setItemText(channel, port_->Commentary(channel));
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
