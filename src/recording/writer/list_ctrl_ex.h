#pragma once

#include <QCheckBox>
#include <QTableWidget>

namespace qelora::writer {

/// Numbered names with a check box each, and a box in the header that ticks or clears them all.
class CListCtrlEx : public QTableWidget {
  Q_OBJECT

 public:
  explicit CListCtrlEx(QWidget* parent = nullptr);

  void AddRow(const QString& name, bool ticked);
  void RemoveRows();

  QString Name(int row) const;
  void SetName(int row, const QString& name);
  bool IsTicked(int row) const;
  void SetTicked(int row, bool ticked);

  /// The names of the cleared rows, but for empty ones.
  QStringList ClearedNames() const;

 signals:
  void TicksChanged();

 protected:
  void updateGeometries() override;

 private:
  int TickedRows() const;
  void OnTicksChanged();
  void ToggleAll();

  QCheckBox* check_all_ = nullptr;
};

}  // namespace qelora::writer
