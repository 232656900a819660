#include "activex/glchart/glchart_ctrl.h"
#include "activex/glchart/model/chart_model.h"
#include "activex/glchart/model/value_rules.h"
#include "activex/glchart/model/x_window.h"
#include "activex/glchart/model/y_window.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

/// The persistent properties, in an order in which their setters rebuild a saved state. Two limit each other, and
/// stand twice.
constexpr const char* kPersistent[] = {
    "ClrFon",    "ClrGrd",     "ClrCrs",    "ClrDig",   "ClrLeg",   "Size",      "Number",    "Ind",
    "ClrGrf",    "Valid",      "TypeLine",  "TypeAbs",  "TypeFill", "LineWidth", "AltCoords", "TypeYData",
    "TypeYAxis", "TypeXAxis",  "TypeGrf",   "MakeUpor", "Px",       "log",       "FontSize",  "NumVisiblePoints",
    "Osc",       "Narrowspec", "UporDelta", "UporVerh", "UporNis",  "UporVerh",  "Reference", "Xfirst",
    "Xend",      "Mathdx",     "Mathlx",    "Mathdx",   "Mathly",   "Mathdy",    "FontName",  "TextXAxis",
    "TextYAxis"};

/// How a new chart's colours, and those that a saved state lacks, differ from the colour of the window behind the
/// chart.
constexpr std::pair<const char*, activex::OleColor> kColorMasks[] = {
    {"ClrGrf", 0x2020C0}, {"ClrGrd", 0x00C0C0}, {"ClrCrs", 0xC02020}, {"ClrDig", 0x008000}, {"ClrLeg", 0x600000}};

/// Keys begin with a capital, also that of `log`.
QString KeyOf(QString name) {
  name[0] = name[0].toUpper();
  return name;
}

}  // namespace

QVariantMap CGlchartCtrl::SaveProperties() const {
  QVariantMap stored;
  for (const char* name : kPersistent) stored.insert(KeyOf(name), property(name));
  return stored;
}

QVariantMap CGlchartCtrl::DefaultColors() const {
  const activex::OleColor behind = activex::ToOleColor(palette().color(QPalette::Window));
  QVariantMap colors;
  for (const auto& [name, mask] : kColorMasks) colors[name] = behind ^ mask;
  return colors;
}

void CGlchartCtrl::LoadProperties(const QVariantMap& stored) {
  QVariantMap values = CGlchartCtrl().SaveProperties();
  values.insert(DefaultColors());
  values.insert(stored);
  for (const char* name : kPersistent) setProperty(name, values[KeyOf(name)]);
}

int CGlchartCtrl::Size() const {
  return model_->block.PointCount - 1;
}

void CGlchartCtrl::SetSize(int value) {
  if (!Edit().SetSize(value)) close();
}

int CGlchartCtrl::Number() const {
  return model_->block.Number;
}

void CGlchartCtrl::SetNumber(int value) {
  if (!Edit().SetNumber(value)) close();
}

int CGlchartCtrl::Ind() const {
  return model_->block.Ind;
}

void CGlchartCtrl::SetInd(int value) {
  model_->SetInd(value);
  if (value < 0) Redraw();
}

int CGlchartCtrl::NumVisiblePoints() const {
  return model_->block.NumVisiblePoints;
}

void CGlchartCtrl::SetNumVisiblePoints(int value) {
  Edit().SetNumVisiblePoints(value);
}

int CGlchartCtrl::Px() const {
  return model_->block.Px;
}

void CGlchartCtrl::SetPx(int value) {
  Edit().SetPx(value);
}

activex::OleColor CGlchartCtrl::ClrGrf() const {
  return model_->properties.curve_color;
}

void CGlchartCtrl::SetClrGrf(activex::OleColor color) {
  Edit().SetClrGrf(color);
}

int CGlchartCtrl::Valid() const {
  return model_->properties.valid;
}

void CGlchartCtrl::SetValid(int value) {
  Edit().SetValid(value);
}

int CGlchartCtrl::TypeFill() const {
  return model_->properties.type_fill;
}

void CGlchartCtrl::SetTypeFill(int value) {
  Edit().SetTypeFill(value);
}

int CGlchartCtrl::TypeGrf() const {
  return model_->properties.type_grf;
}

void CGlchartCtrl::SetTypeGrf(int value) {
  Edit().SetTypeGrf(value);
}

int CGlchartCtrl::LineWidth() const {
  return model_->properties.line_width;
}

void CGlchartCtrl::SetLineWidth(int value) {
  Edit().SetLineWidth(value);
}

double CGlchartCtrl::Xfirst() const {
  return model_->properties.xfirst;
}

void CGlchartCtrl::SetXfirst(double value) {
  Edit().SetXfirst(value);
}

double CGlchartCtrl::Xend() const {
  return model_->properties.xend;
}

void CGlchartCtrl::SetXend(double value) {
  Edit().SetXend(value);
}

double CGlchartCtrl::Mathlx() const {
  return model_->properties.mathlx;
}

void CGlchartCtrl::SetMathlx(double value) {
  Edit().SetMathlx(value);
}

double CGlchartCtrl::Mathdx() const {
  return model_->properties.mathdx;
}

void CGlchartCtrl::SetMathdx(double value) {
  Edit().SetMathdx(value);
}

void CGlchartCtrl::ShowX(double from, double to) {
  glchart::ShowX(Edit(), {from, to});
}

chart::Interval CGlchartCtrl::ShownX() {
  return glchart::ShownX(Settled().block);
}

int CGlchartCtrl::TypeXAxis() const {
  return static_cast<int>(ChosenXScale(model_->block));
}

void CGlchartCtrl::SetTypeXAxis(int value) {
  Edit().SetTypeXAxis(value);
}

int CGlchartCtrl::AltCoords() const {
  return static_cast<int>(model_->block.AltCoords);
}

void CGlchartCtrl::SetAltCoords(int value) {
  Edit().SetAltCoords(value);
}

QString CGlchartCtrl::TextXAxis() const {
  return model_->properties.text_x_axis;
}

void CGlchartCtrl::SetTextXAxis(const QString& text) {
  Edit().SetTextXAxis(text);
}

double CGlchartCtrl::Mathly() const {
  return model_->properties.mathly;
}

void CGlchartCtrl::SetMathly(double value) {
  Edit().SetMathly(value);
}

void CGlchartCtrl::ShowY(double from, double to) {
  glchart::ShowY(Edit(), {from, to});
}

chart::Interval CGlchartCtrl::ShownY() {
  return glchart::ShownY(Settled().block);
}

double CGlchartCtrl::Mathdy() const {
  return model_->properties.mathdy;
}

void CGlchartCtrl::SetMathdy(double value) {
  Edit().SetMathdy(value);
}

int CGlchartCtrl::TypeYAxis() const {
  return static_cast<int>(model_->block.TypeYAxis);
}

void CGlchartCtrl::SetTypeYAxis(int value) {
  Edit().SetTypeYAxis(value);
}

int CGlchartCtrl::TypeYData() const {
  return static_cast<int>(model_->block.TypeYData);
}

void CGlchartCtrl::SetTypeYData(int value) {
  Edit().SetTypeYData(value);
}

double CGlchartCtrl::Reference() const {
  return model_->block.Reference;
}

void CGlchartCtrl::SetReference(double value) {
  Edit().SetReference(value);
}

int CGlchartCtrl::MakeUpor() const {
  return model_->block.MakeUpor;
}

void CGlchartCtrl::SetMakeUpor(int value) {
  Edit().block.MakeUpor = Flag(value);
}

double CGlchartCtrl::UporVerh() const {
  return model_->properties.upor_verh;
}

void CGlchartCtrl::SetUporVerh(double value) {
  Edit().SetUporVerh(value);
}

double CGlchartCtrl::UporNis() const {
  return model_->properties.upor_nis;
}

void CGlchartCtrl::SetUporNis(double value) {
  Edit().SetUporNis(value);
}

double CGlchartCtrl::UporDelta() const {
  return model_->properties.upor_delta;
}

void CGlchartCtrl::SetUporDelta(double value) {
  Edit().SetUporDelta(value);
}

QString CGlchartCtrl::TextYAxis() const {
  return model_->properties.text_y_axis;
}

void CGlchartCtrl::SetTextYAxis(const QString& text) {
  Edit().SetTextYAxis(text);
}

int CGlchartCtrl::log() const {
  return model_->properties.log;
}

void CGlchartCtrl::SetLog(int value) {
  Edit().SetLog(value);
}

int CGlchartCtrl::TypeLine() const {
  return static_cast<int>(model_->block.TypeLine);
}

void CGlchartCtrl::SetTypeLine(int value) {
  Edit().SetTypeLine(value);
}

int CGlchartCtrl::TypeAbs() const {
  return model_->block.TypeAbs;
}

void CGlchartCtrl::SetTypeAbs(int value) {
  Edit().block.TypeAbs = value;
}

activex::OleColor CGlchartCtrl::ClrFon() const {
  return model_->block.ClrFon;
}

void CGlchartCtrl::SetClrFon(activex::OleColor color) {
  Edit().block.ClrFon = PlainColor(color);
}

activex::OleColor CGlchartCtrl::ClrGrd() const {
  return model_->block.ClrGrd;
}

void CGlchartCtrl::SetClrGrd(activex::OleColor color) {
  Edit().block.ClrGrd = PlainColor(color);
}

activex::OleColor CGlchartCtrl::ClrCrs() const {
  return model_->block.ClrCrs;
}

void CGlchartCtrl::SetClrCrs(activex::OleColor color) {
  Edit().block.ClrCrs = PlainColor(color);
}

activex::OleColor CGlchartCtrl::ClrDig() const {
  return model_->block.ClrDig;
}

void CGlchartCtrl::SetClrDig(activex::OleColor color) {
  Edit().block.ClrDig = PlainColor(color);
}

activex::OleColor CGlchartCtrl::ClrLeg() const {
  return model_->block.ClrLeg;
}

void CGlchartCtrl::SetClrLeg(activex::OleColor color) {
  Edit().block.ClrLeg = PlainColor(color);
}

QString CGlchartCtrl::FontName() const {
  return platform::ReadField(model_->block.FontName);
}

void CGlchartCtrl::SetFontName(const QString& text) {
  platform::WriteField(Edit().block.FontName, text);
}

int CGlchartCtrl::FontSize() const {
  return model_->block.FontSize;
}

void CGlchartCtrl::SetFontSize(int value) {
  Edit().SetFontSize(value);
}

bool CGlchartCtrl::IsShowPropSheet() const {
  return model_->properties.is_show_prop_sheet;
}

void CGlchartCtrl::SetIsShowPropSheet(bool value) {
  model_->properties.is_show_prop_sheet = value;
}

int CGlchartCtrl::ShowScalePropPage() const {
  return model_->block.ShowScalePropPage;
}

void CGlchartCtrl::SetShowScalePropPage(int value) {
  Edit().block.ShowScalePropPage = Flag(value);
}

int CGlchartCtrl::Narrowspec() const {
  return model_->block.Narrowspec;
}

void CGlchartCtrl::SetNarrowspec(int value) {
  Edit().block.Narrowspec = Flag(value);
}

int CGlchartCtrl::Osc() const {
  return model_->block.Osc;
}

void CGlchartCtrl::SetOsc(int value) {
  Edit().block.Osc = Flag(value);
}

int CGlchartCtrl::CommentInd() const {
  return model_->properties.comment_ind;
}

void CGlchartCtrl::SetCommentInd(int value) {
  model_->SetCommentInd(value);
}

QString CGlchartCtrl::CommentSTR() const {
  return model_->comments[CommentInd()];
}

void CGlchartCtrl::SetCommentSTR(const QString& text) {
  model_->comments[CommentInd()] = text;
}

}  // namespace qelora::glchart
