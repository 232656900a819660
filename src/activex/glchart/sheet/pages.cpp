#include "activex/glchart/sheet/pages.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QFontDialog>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QValidator>

#include "activex/common/color_button.h"
#include "activex/common/number_entry.h"
#include "activex/glchart/model/value_rules.h"
#include "platform/numbers.h"

namespace qelora::glchart {
namespace {

using activex::ColorButton;

/// A framed column of radio buttons, numbered from 0.
class RadioBox : public QGroupBox {
 public:
  RadioBox(const QString& title, const QStringList& choices) : QGroupBox(title) {
    auto* layout = new QVBoxLayout(this);
    for (int i = 0; i < choices.size(); ++i) {
      group_.addButton(new QRadioButton(choices[i]), i);
      layout->addWidget(group_.button(i));
    }
    layout->addStretch();
  }

  void Select(auto choice) { group_.button(static_cast<int>(choice))->setChecked(true); }
  void OnChoice(std::function<void(int)> store) { connect(&group_, &QButtonGroup::idClicked, this, std::move(store)); }

  template <typename Code>
  RadioBox* Bind(Code& code) {
    Select(code);
    OnChoice([&code](int choice) { code = Code{choice}; });
    return this;
  }

  void OfferOnlyFirst() {
    for (QAbstractButton* button : group_.buttons().mid(1)) button->hide();
  }

 private:
  QButtonGroup group_;
};

/// An edit that passes on every number typed into it, and the one from before the entry for a text that is none.
QLineEdit* NumberEdit(double value, std::function<void(double)> store) {
  auto* edit = new QLineEdit(QString::number(value, 'g', 12));
  activex::RestrictToNumber(edit);
  QObject::connect(edit, &QLineEdit::textEdited, [edit, store = std::move(store)](QString text) {
    if (!edit->hasAcceptableInput()) edit->validator()->fixup(text);
    if (const std::optional<double> number = platform::ParseNumber(text)) store(*number);
  });
  return edit;
}

int WholeBetween(double value, double lowest, double highest) {
  return static_cast<int>(std::clamp(value, lowest, highest));
}

QGroupBox* Group(const QString& title, std::initializer_list<QWidget*> widgets) {
  auto* group = new QGroupBox(title);
  auto* layout = new QVBoxLayout(group);
  for (QWidget* widget : widgets) layout->addWidget(widget);
  return group;
}

class CurvesPage : public QWidget {
 public:
  explicit CurvesPage(SheetValues& values) : curves_(values.curves) {
    for (const CurveStyle& curve : curves_) selector_->addItem(curve.name);
    auto* form = new QFormLayout;
    form->addRow("Выбор канала", selector_);
    form->addRow(shown_);
    form->addRow("Цвет графика", color_);
    form->addRow("Толщина линий графика (от 1 до 5)", width_);
    auto* layout = new QGridLayout(this);
    layout->addWidget((new RadioBox({}, {"Горизонтальные", "Ломанные", "Точки"}))->Bind(values.line_type), 0, 0, 2, 1);
    layout->addLayout(form, 0, 1, 1, 2);
    layout->addWidget(fill_, 1, 1);
    layout->addWidget(fill_base_, 1, 2);

    connect(selector_, &QComboBox::currentIndexChanged, this, &CurvesPage::ShowCurve);
    connect(shown_, &QCheckBox::clicked, this, [this](bool shown) { Curve().shown = shown; });
    connect(color_, &ColorButton::ColorChosen, this, [this](activex::OleColor color) { Curve().color = color; });
    fill_->OnChoice([this](int filled) {
      Curve().filled = filled;
      fill_base_->setEnabled(filled);
    });
    fill_base_->OnChoice([this](int base) { Curve().fill_base = FillBase{base}; });
    ShowCurve();
  }

 private:
  CurveStyle& Curve() { return curves_[selector_->currentIndex()]; }

  void ShowCurve() {
    shown_->setChecked(Curve().shown);
    color_->SetColor(Curve().color);
    width_->setText(QString::number(Curve().line_width));
    fill_->Select(Curve().filled);
    fill_base_->Select(Curve().fill_base);
    fill_base_->setEnabled(Curve().filled);
  }

  std::vector<CurveStyle>& curves_;
  QComboBox* selector_ = new QComboBox;
  QCheckBox* shown_ = new QCheckBox("Отображать график");
  ColorButton* color_ = new ColorButton;
  QLineEdit* width_ =
      NumberEdit(1, [this](double width) { Curve().line_width = WholeBetween(width, 1, kMaxSheetLineWidth); });
  RadioBox* fill_ = new RadioBox({}, {"Без заполнения", "С заполнением"});
  RadioBox* fill_base_ = new RadioBox({}, {"Положительное", "Знакопеременное", "От предыдущего графика"});
};

/// A check box that is ticked while `bit` of the grid code is clear.
QCheckBox* GridCheck(const QString& text, int& code, int bit) {
  auto* check = new QCheckBox(text);
  check->setChecked(!(code & bit));
  QObject::connect(check, &QCheckBox::toggled, [&code, bit](bool ticked) { code = ticked ? code & ~bit : code | bit; });
  return check;
}

/// Grid lines need the labels that they lead to.
void MakeDependent(QCheckBox* lines, QCheckBox* labels) {
  lines->setEnabled(labels->isChecked());
  QObject::connect(labels, &QCheckBox::toggled, lines, [lines](bool ticked) {
    lines->setChecked(false);
    lines->setEnabled(ticked);
  });
}

void ShowStyle(QPlainTextEdit* edit, const Inscription& inscription) {
  QPalette palette = edit->palette();
  palette.setColor(QPalette::Text, activex::FromOleColor(inscription.color));
  edit->setPalette(palette);
  edit->setFont(inscription.font);
}

void ChooseFont(QPlainTextEdit* edit, Inscription& inscription) {
  auto* dialog = new QFontDialog(inscription.font, edit->parentWidget());
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  QObject::connect(dialog, &QFontDialog::fontSelected, edit, [edit, &inscription](const QFont& chosen) {
    inscription.font = chosen;
    ShowStyle(edit, inscription);
  });
  dialog->open();
}

}  // namespace

QWidget* MakeCurvesPage(SheetValues& values) {
  return new CurvesPage(values);
}

QWidget* MakeGridPage(SheetValues& values) {
  QCheckBox* y_labels = GridCheck("Вертикальная", values.grid_code, kNoYLabels);
  QCheckBox* x_labels = GridCheck("Горизонтальная", values.grid_code, kNoXLabels);
  QCheckBox* rows = GridCheck("Горизонтальные", values.grid_code, kNoHorizontalGrid);
  QCheckBox* columns = GridCheck("Вертикальные", values.grid_code, kNoVerticalGrid);
  MakeDependent(rows, y_labels);
  MakeDependent(columns, x_labels);

  auto* limits = new QGroupBox("Границы видимости");
  auto* form = new QFormLayout(limits);
  const auto add_limit = [&](const QString& name, double& limit) {
    form->addRow(name, NumberEdit(limit, [&limit](double typed) { limit = typed; }));
  };
  add_limit("Верхняя", values.y_limits.high);
  add_limit("Нижняя", values.y_limits.low);
  add_limit("Левая", values.x_limits.low);
  add_limit("Правая", values.x_limits.high);

  auto* page = new QWidget;
  auto* layout = new QGridLayout(page);
  layout->addWidget(Group("Разметки осей", {y_labels, x_labels}), 0, 0);
  layout->addWidget(Group("Линии сетки", {rows, columns}), 1, 0);
  layout->addWidget(limits, 0, 1, 2, 1);
  return page;
}

QWidget* MakeColorsPage(SheetValues& values) {
  auto* page = new QWidget;
  auto* form = new QFormLayout(page);
  form->addRow("Размер шрифта (от 8 до 30)", NumberEdit(values.font_size, [&values](double size) {
                 values.font_size = WholeBetween(size, kMinAskedFontSize, kMaxAskedFontSize);
               }));
  const auto add_color = [&](const QString& name, activex::OleColor& color) {
    auto* button = new ColorButton;
    button->SetColor(color);
    QObject::connect(button, &ColorButton::ColorChosen, [&color](activex::OleColor chosen) { color = chosen; });
    form->addRow(name, button);
  };
  add_color("Сетка", values.grid_color);
  add_color("Курсор", values.cursor_color);
  add_color("Фон", values.background_color);
  add_color("Разметка осей", values.digit_color);
  add_color("Легенда", values.legend_color);
  return page;
}

QWidget* MakeScalePage(SheetValues& values) {
  auto* vertical = new RadioBox("Вертикальная шкала", {"Равномерная", "Логарифмическая", "Децибельная"});
  auto* horizontal = new RadioBox("Горизонтальная шкала", {"Равномерная", "Логарифмическая", "1/n октавная"});
  if (!values.offers_y_scales) vertical->OfferOnlyFirst();
  if (!values.offers_x_scales) horizontal->OfferOnlyFirst();
  auto* page = new QWidget;
  auto* layout = new QHBoxLayout(page);
  layout->addWidget(vertical->Bind(values.y_scale));
  layout->addWidget(horizontal->Bind(values.x_scale));
  return page;
}

QWidget* MakeInscriptionPage(Inscription& inscription) {
  auto* page = new QWidget;
  auto* shown = new QCheckBox("Показать надпись");
  auto* edit = new QPlainTextEdit(inscription.text);
  auto* font = new QPushButton("Шрифт...");
  auto* color = new ColorButton;
  auto* layout = new QGridLayout(page);
  layout->addWidget(shown, 0, 0);
  layout->addWidget(edit, 1, 0, 1, 3);
  layout->addWidget(font, 2, 1);
  layout->addWidget(color, 2, 2);
  layout->setColumnStretch(0, 1);

  ShowStyle(edit, inscription);
  shown->setChecked(inscription.shown);
  edit->setEnabled(inscription.shown);
  edit->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
  font->setAutoDefault(false);
  color->SetColor(inscription.color);

  QObject::connect(shown, &QCheckBox::toggled, edit, [edit, &inscription](bool ticked) {
    inscription.shown = ticked;
    edit->setEnabled(ticked);
  });
  QObject::connect(edit, &QPlainTextEdit::textChanged, page,
                   [edit, &inscription] { inscription.text = edit->toPlainText(); });
  QObject::connect(color, &ColorButton::ColorChosen, page, [edit, &inscription](activex::OleColor chosen) {
    inscription.color = chosen;
    ShowStyle(edit, inscription);
  });
  QObject::connect(font, &QPushButton::clicked, page, [edit, &inscription] { ChooseFont(edit, inscription); });
  return page;
}

}  // namespace qelora::glchart
