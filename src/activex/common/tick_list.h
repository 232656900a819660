#pragma once

#include <QCheckBox>
#include <QTableWidget>
#include <vector>

namespace qelora::activex {

/// Numbered names with a check box each, and a box in the header that ticks or clears them all.
class TickList : public QTableWidget {
  Q_OBJECT

 public:
  struct Column {
    QString title;
    int width;  ///< in pixels; the last column takes what is left
  };

  /// The columns are the box, the number, the name and any further ones.
  explicit TickList(const std::vector<Column>& columns, QWidget* parent = nullptr);

  void AddRow(const QString& name, bool ticked, const QStringList& further_texts = {});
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

}  // namespace qelora::activex
