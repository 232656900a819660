#include "gateways/opcgate/add_tag_dialog.h"

#include <QLabel>

#include "gateways/opcgate/form.h"

namespace qelora::opcgate {
namespace {

constexpr TagType kOfferedTypes[] = {TagType::kByte, TagType::kLong, TagType::kFloat};
constexpr int kHighestFirstNumber = 1'000'000'000;

}  // namespace

CAddTagDlg::CAddTagDlg(QWidget* parent, bool is_in_node)
    : QDialog(parent),
      form_(new QFormLayout(this)),
      multiple_(frame::Named(new QRadioButton("Multiple tags"), "multiple")),
      name_(frame::Named(new QLineEdit, "name")),
      type_(frame::Named(new QComboBox, "type")),
      object_type_(frame::Named(new QComboBox, "object_type")),
      address_(NewNumberBox("address", 0, UINT16_MAX)),
      count_(NewNumberBox("count", 1, UINT16_MAX + 1)),
      first_number_(NewNumberBox("first_number", 1, kHighestFirstNumber)) {
  setWindowTitle("Add tag");
  auto* single = new QRadioButton("Single tag");
  single->setChecked(true);
  for (const TagType type : kOfferedTypes) type_->addItem(TypeText(type));
  object_type_->addItems({"Coil", "Discrete input", "Holding register", "Input register"});
  if (!is_in_node) object_type_->setCurrentIndex(-1);

  form_->addRow(single, multiple_);
  form_->addRow("Name:", name_);
  form_->addRow("Data type:", type_);
  form_->addRow("Object type:", object_type_);
  form_->addRow("Address:", address_);
  form_->addRow("Number of tags:", count_);
  form_->addRow("Start number:", first_number_);
  AddOkAndCancel(*this, *form_);
  EnableRow(object_type_, is_in_node);
  EnableRow(address_, is_in_node);
  connect(multiple_, &QRadioButton::toggled, this, &CAddTagDlg::ShowMode);
  ShowMode();
  name_->setFocus();
}

std::vector<CAddTagDlg::NewTag> CAddTagDlg::Tags() const {
  TagSettings settings{kOfferedTypes[type_->currentIndex()], ObjectType{object_type_->currentIndex() + 1},
                       address_->value()};
  if (!multiple_->isChecked()) return {{name_->text(), settings}};
  std::vector<NewTag> tags;
  for (int i = 0; i < count_->value(); ++i, ++settings.address) {
    tags.push_back({name_->text() + QString::number(first_number_->value() + i), settings});
  }
  return tags;
}

void CAddTagDlg::ShowMode() {
  const bool is_multiple = multiple_->isChecked();
  SetLabel(name_, is_multiple ? "Prefix name:" : "Name:");
  SetLabel(address_, is_multiple ? "Start address:" : "Address:");
  EnableRow(count_, is_multiple);
  EnableRow(first_number_, is_multiple);
}

void CAddTagDlg::EnableRow(QWidget* field, bool is_enabled) {
  field->setEnabled(is_enabled);
  form_->labelForField(field)->setEnabled(is_enabled);
}

void CAddTagDlg::SetLabel(QWidget* field, const QString& text) {
  qobject_cast<QLabel*>(form_->labelForField(field))->setText(text);
}

}  // namespace qelora::opcgate
