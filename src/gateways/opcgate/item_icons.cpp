#include "gateways/opcgate/item_icons.h"

#include <QApplication>
#include <QPainter>
#include <QStyle>

namespace qelora::opcgate {
namespace {

QIcon TagIcon(const QColor& color) {
  QPixmap picture(64, 64);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(color.darker(), 4));
  painter.setBrush(color);
  painter.drawPolygon(QPolygon({{4, 32}, {22, 14}, {60, 14}, {60, 50}, {22, 50}}));
  painter.setBrush(Qt::white);
  painter.drawEllipse(QPoint(22, 32), 5, 5);
  return picture;
}

}  // namespace

ItemIcons::ItemIcons()
    : root_(QApplication::style()->standardIcon(QStyle::SP_ComputerIcon)),
      node_(QApplication::style()->standardIcon(QStyle::SP_DirIcon)),
      node_without_port_(QApplication::style()->standardIcon(QStyle::SP_MessageBoxWarning)),
      read_only_(TagIcon(QColor(0xB8, 0xBE, 0xC6))),
      writable_(TagIcon(QColor(0x6C, 0xC8, 0x66))) {}

const QIcon& ItemIcons::Of(const tagTree& item) const {
  if (item.AwaitsPort()) return node_without_port_;
  if (!item.tag) return item.path.isEmpty() ? root_ : node_;
  return item.tag->IsWritable() ? writable_ : read_only_;
}

}  // namespace qelora::opcgate
