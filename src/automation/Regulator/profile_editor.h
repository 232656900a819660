#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QWidget>

#include "frame/editable_table.h"

namespace qelora::regulator {

/// With the digits that the parameters dialog shows.
QString FormatParameter(double value);

/// The part of the parameters dialog in which a profile file is chosen, edited and saved.
class ProfileEditor : public QWidget {
  Q_OBJECT

 public:
  explicit ProfileEditor(const QString& file_name);

  QString FileName() const { return file_name_->text(); }
  void SetUnit(const QString& unit);
  /// Whether the table holds changes that are not saved.
  bool IsChanged();

 signals:
  void SaveFailed(const QString& path);

 private:
  enum Column { kDuration, kValue };

  void Load(const QString& name);
  void Save();

  QLineEdit* file_name_;
  QComboBox* point_count_;
  frame::CListCtrlEx* points_;
  bool profile_changed_ = false;
};

}  // namespace qelora::regulator
