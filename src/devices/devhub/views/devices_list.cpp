#include "devices/devhub/views/devices_list.h"

#include <QStyledItemDelegate>

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/model/number_text.h"
#include "devices/devhub/model/quantities.h"

namespace qelora::devhub {
namespace {

constexpr QSize kListIconSize(18, 21);
/// The captions are far longer than their values, so they are set smaller and in two lines.
constexpr double kCaptionScale = 0.8;

constexpr double kSmallestCaptionPoints = 6;
constexpr int kCellMargins = 6;

/// Makes the captions smaller still where their column is too narrow.
class CaptionFitter : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

 protected:
  void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& cell) const override {
    QStyledItemDelegate::initStyleOption(option, cell);
    if (cell.parent().isValid() || cell.column() == 0 || option->rect.isEmpty()) return;
    while (QFontMetrics(option->font).size(0, cell.data().toString()).width() > option->rect.width() - kCellMargins &&
           option->font.pointSizeF() > kSmallestCaptionPoints) {
      option->font.setPointSizeF(option->font.pointSizeF() - 0.5);
    }
  }
};

QStringList ValueCaptions() {
  return {kSenseCaption, kUnitCaption, "Диапазон", kSupplyCaption, kAmplifyCaption, kReferenceCaption, kShiftCaption};
}

QStringList ValueTexts(const converter::channel& channel) {
  return {GeneralText(channel.sense()),     channel.units(),
          GeneralText(channel.max_level()), SupplyName(channel.icp()),
          GeneralText(channel.amplify()),   GeneralText(channel.reference()),
          GeneralText(channel.shift())};
}

}  // namespace

CDevicesList::CDevicesList() {
  setObjectName("list");
  setItemDelegate(new CaptionFitter(this));
  setIconSize(kListIconSize);
  setTextElideMode(Qt::ElideMiddle);  // A module's name ends with its number.
  setIndentation(kListIconSize.width());
  InsertColumnFit(" ");
  for (int left = ValueCaptions().size(); left > 0; --left) InsertColumnFit(" ", Qt::AlignHCenter);
}

void CDevicesList::WriteRow(QTreeWidgetItem& item, const object& node) {
  const bool is_heading = node.module || node.kind == Kind::kSensor;
  QFont caption_font = font();
  caption_font.setPointSizeF(font().pointSizeF() * kCaptionScale);
  item.setText(0, node.Title());
  item.setToolTip(0, node.Title());
  FitColumnToText(0, node.Title(), (node.channel ? 2 : 1) * kListIconSize.width());

  const QStringList texts = is_heading ? ValueCaptions() : node.channel ? ValueTexts(*node.channel) : QStringList();
  for (int column = 1; QString text : texts) {
    if (is_heading) {
      if (const qsizetype blank = text.lastIndexOf(' '); blank > 0) text[blank] = '\n';
      item.setFont(column, caption_font);
      item.setToolTip(column, text);
      WidenColumn(column, QFontMetrics(caption_font).size(0, text).width());
    } else {
      FitColumnToText(column, text);
    }
    item.setText(column, text);
    item.setData(column++, Qt::TextAlignmentRole, int{Qt::AlignCenter});
  }
}

}  // namespace qelora::devhub
