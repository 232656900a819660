#include "devices/devhub/views/list_sensors.h"

#include <QComboBox>
#include <QLineEdit>
#include <QMetaProperty>
#include <QStyledItemDelegate>
#include <variant>

#include "activex/common/number_entry.h"
#include "devices/devhub/model/number_text.h"
#include "devices/devhub/model/quantities.h"

namespace qelora::devhub {
namespace {

using formats::SensorRecord;

constexpr int kSensorRowHeight = 22;

struct SensorColumn {
  const char* caption;
  std::variant<QString SensorRecord::*, float SensorRecord::*, std::int32_t SensorRecord::*> member;
};

constexpr SensorColumn kSensorColumns[] = {
    {kNameCaption, &SensorRecord::name},       {kSenseCaption, &SensorRecord::sense},
    {kUnitCaption, &SensorRecord::unit},       {kSupplyCaption, &SensorRecord::preamplifier},
    {kAmplifyCaption, &SensorRecord::amplify}, {kReferenceCaption, &SensorRecord::reference},
    {kShiftCaption, &SensorRecord::shift},     {kCorrectionCaption, &SensorRecord::afch}};
constexpr int kUnitColumn = 2;
constexpr int kSupplyColumn = 3;

QString CellText(const QString& text) {
  return text;
}

QString CellText(float number) {
  return GeneralText(number);
}

QString CellText(std::int32_t supply) {
  return SupplyName(supply);
}

void TakeCell(const QString& typed, QString& text) {
  text = typed;
}

void TakeCell(const QString& typed, float& number) {
  number = ParseFloat(typed).value_or(number);
}

void TakeCell(const QString& typed, std::int32_t& supply) {
  supply = static_cast<std::int32_t>(SupplyNames().indexOf(typed));
}

}  // namespace

class CListSensors::CellEditors : public QStyledItemDelegate {
 public:
  explicit CellEditors(CListSensors& list) : QStyledItemDelegate(&list), list_(list) {}

  QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex& cell) const override {
    if (cell.column() != kUnitColumn && cell.column() != kSupplyColumn) {
      auto* edit = new QLineEdit(parent);
      const bool is_number = std::holds_alternative<float SensorRecord::*>(kSensorColumns[cell.column()].member);
      if (is_number) activex::RestrictToNumber(edit);
      return list_.editor_ = edit;
    }
    auto* box = new QComboBox(parent);
    box->setEditable(cell.column() == kUnitColumn);
    if (box->isEditable()) box->setCompleter(nullptr);
    box->addItems(box->isEditable() ? UnitNames() : SupplyNames());
    return list_.editor_ = box;
  }

  void setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex& cell) const override {
    const QString typed = editor->metaObject()->userProperty().read(editor).toString();
    // A number has more digits than its cell shows.
    if (typed == cell.data().toString()) return;
    SensorRecord& sensor = list_.sensors_[cell.row()];
    std::visit([&](auto member) { TakeCell(typed, sensor.*member); }, kSensorColumns[cell.column()].member);
    list_.ShowSensor(cell.row());
  }

 private:
  CListSensors& list_;
};

CListSensors::CListSensors() {
  setObjectName("sensors");
  setItemDelegate(new CellEditors(*this));
  setEditTriggers(DoubleClicked | EditKeyPressed);
  for (const SensorColumn& column : kSensorColumns) InsertColumnFit(column.caption);
  // Room for the lists' arrows, and for a name.
  FitColumnToText(kSupplyColumn, SupplyName(0), kSensorRowHeight);
  FitColumnToText(0, "Акселерометр № 1234");
}

void CListSensors::AddSensor(const SensorRecord& sensor) {
  sensors_.push_back(sensor);
  QTreeWidgetItem* const row = AddRow({}, kSensorRowHeight);
  row->setFlags(row->flags() | Qt::ItemIsEditable);
  ShowSensor(topLevelItemCount() - 1);
  if (isVisible()) scrollToItem(row);
}

void CListSensors::RemoveSelected() {
  QTreeWidgetItem* const row = selectedItems().value(0);
  if (!row) return;
  setFocus();  // This ends an edit while rows and records still agree.
  sensors_.erase(sensors_.begin() + indexOfTopLevelItem(row));
  delete row;
}

void CListSensors::CommitEdit() {
  if (editor_) commitData(editor_);
}

void CListSensors::ShowSensor(int row) {
  for (int column = 0; const SensorColumn& each : kSensorColumns) {
    topLevelItem(row)->setText(column++,
                               std::visit([&](auto member) { return CellText(sensors_[row].*member); }, each.member));
  }
}

}  // namespace qelora::devhub
