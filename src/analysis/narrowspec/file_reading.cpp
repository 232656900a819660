#include "analysis/narrowspec/file_reading.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>

#include "activex/common/color_button.h"
#include "analysis/common/parameter_controls.h"
#include "frame/result_file.h"
#include "server/pathctl/pathctl.h"

namespace qelora::narrowspec {
namespace {

QLayout* NewCurveFields() {
  constexpr int kLongestLegend = 200;
  constexpr activex::OleColor kFirstColor = 0x003F80;
  auto* legend = new QLineEdit;
  legend->setMaxLength(kLongestLegend);
  auto* kind = new QComboBox;
  kind->addItems({"Текущий", "Максимальный", "Средний"});
  auto* color = new activex::ColorButton;
  color->SetColor(kFirstColor);
  auto* number = new QComboBox;
  number->addItems({"1", "2", "3", "4"});
  return analysis::NewFieldGrid({{"Легенда графика", legend},
                                 {"Выбор типа графика", kind},
                                 {"Цвет графика", color, "Выбор цвета"},
                                 {"Номер графика", number}});
}

}  // namespace

CFileReading::CFileReading(QWidget* parent)
    : QFileDialog(parent, "Прочитать результаты из файла", pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult),
                  frame::ResultDialog().filter) {
  setDefaultSuffix("dtu");
  if (auto* grid = qobject_cast<QGridLayout*>(layout())) grid->addLayout(NewCurveFields(), grid->rowCount(), 0, 1, -1);
}

}  // namespace qelora::narrowspec
