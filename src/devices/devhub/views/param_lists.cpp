#include "devices/devhub/views/param_lists.h"

#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>

#include "activex/common/address_box.h"
#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/model/number_text.h"
#include "frame/controls.h"

namespace qelora::devhub {
namespace {

using formats::FieldType;

constexpr int kParamRowHeight = 24;
constexpr int kPointRowHeight = 20;
constexpr int kValueColumnBlanks = 45;

void ForbidSelection(QTreeWidget& list) {
  list.setSelectionMode(QAbstractItemView::NoSelection);
  list.setFocusPolicy(Qt::NoFocus);
}

QWidget* ChoiceEditor(const vinto::param& param) {
  auto* box = new QComboBox;
  box->addItems(param.choices());
  box->setCurrentIndex(static_cast<int>(param.choices().indexOf(param.value_text())));
  box->setEnabled(param.editable());
  QObject::connect(box, &QComboBox::activated, [box, param](int index) {
    param.set_value_text(param.type() == FieldType::kChoice ? QString::number(index) : box->itemText(index));
  });
  return box;
}

QWidget* AddressEditor(const vinto::param& param) {
  auto* box = new activex::AddressBox;
  box->SetAddress(param.value_text().toUInt());
  box->setEnabled(param.editable());
  QObject::connect(box, &QLineEdit::textEdited, [box, param] {
    if (const auto address = box->Address()) param.set_value_text(QString::number(*address));
  });
  return box;
}

QWidget* TextEditor(const vinto::param& param) {
  if (!param.takes_text()) return ReadOnlyBox({}, param.value_text());
  auto* box = new QLineEdit(param.value_text());
  if (param.type() == FieldType::kText) box->setMaxLength(param.most_letters());
  SetFit(*box, [param](const QString& text) { return param.fits(text); });
  QObject::connect(box, &QLineEdit::textEdited, [param](const QString& text) { param.set_value_text(text); });
  return box;
}

/// Null for an unknown type.
QWidget* EditorOf(const vinto::param& param) {
  if (formats::ElementBytes(param.type()) == 0) return nullptr;
  if (param.type() >= FieldType::kFloatList && param.type() <= FieldType::kChoice) return ChoiceEditor(param);
  return param.type() == FieldType::kIpAddress ? AddressEditor(param) : TextEditor(param);
}

}  // namespace

CParamsList::CParamsList() {
  ForbidSelection(*this);
  InsertColumnFit(" ");
  InsertColumnFit(QString(kValueColumnBlanks, ' '));
}

void CParamsList::AddParam(const vinto::param& param) {
  QTreeWidgetItem* const row = AddRow(param.name() + ':', kParamRowHeight);
  FitColumnToText(0, row->text(0));
  if (QWidget* const editor = EditorOf(param)) setItemWidget(row, 1, frame::Named(editor, param.name()));
}

CTable::CTable() {
  ForbidSelection(*this);
  for (const char* caption : {"Точка", "     X      ", "     Y      "}) InsertColumnFit(caption, Qt::AlignHCenter);
  header()->setSectionResizeMode(QHeaderView::Fixed);
}

void CTable::AddPoint(const vinto::param& param) {
  if (param.type() != FieldType::kPoint) return;
  QTreeWidgetItem* const row = AddRow(param.name(), kPointRowHeight);
  FitColumnToText(0, param.name());
  const std::array boxes{frame::Named(new QLineEdit, param.name() + " X"),
                         frame::Named(new QLineEdit, param.name() + " Y")};
  for (int axis = 0; axis < std::ssize(boxes); ++axis) {
    QLineEdit* const box = boxes[axis];
    box->setText(GeneralText(param.point()[axis]));
    box->setAlignment(Qt::AlignCenter);
    box->setReadOnly(!param.editable());
    SetFit(*box, [](const QString& text) { return ParseFloat(text).has_value(); });
    setItemWidget(row, 1 + axis, box);
    // The other coordinate keeps the digits that its box does not show.
    connect(box, &QLineEdit::textEdited, this, [this, param, axis](const QString& text) {
      const std::optional<float> value = ParseFloat(text);
      if (!value) return;
      vinto::param::Point point = param.point();
      point[axis] = *value;
      param.set_point(point);
      emit PointChanged();
    });
  }
}

}  // namespace qelora::devhub
