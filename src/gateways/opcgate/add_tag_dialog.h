#pragma once

#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QLineEdit>
#include <QRadioButton>
#include <QSpinBox>
#include <vector>

#include "gateways/opcgate/items.h"

namespace qelora::opcgate {

class CAddTagDlg : public QDialog {
 public:
  struct NewTag {
    QString name;
    TagSettings settings;
  };

  /// Tags at the root belong to no node, and have neither an object type nor an address.
  CAddTagDlg(QWidget* parent, bool is_in_node);

  std::vector<NewTag> Tags() const;

 private:
  void ShowMode();
  void EnableRow(QWidget* field, bool is_enabled);
  void SetLabel(QWidget* field, const QString& text);

  QFormLayout* form_;
  QRadioButton* multiple_;
  QLineEdit* name_;
  QComboBox* type_;
  QComboBox* object_type_;
  QSpinBox* address_;
  QSpinBox* count_;
  QSpinBox* first_number_;
};

}  // namespace qelora::opcgate
