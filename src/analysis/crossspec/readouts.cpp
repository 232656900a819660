#include "analysis/crossspec/readouts.h"

#include <QVBoxLayout>

#include "analysis/common/side_column.h"
#include "platform/numbers.h"

namespace qelora::crossspec {
namespace {

using Point = const analysis::CrossPoint&;

struct Readout {
  QStringView format;
  const char* hint;
  double (*value)(Point);
};

constexpr Readout kReadouts[] = {
    {u"R=%.3g", "Действительная часть", [](Point p) { return p.Real(); }},
    {u"I=%.3g", "Мнимая часть", [](Point p) { return p.Imaginary(); }},
    {u"F=%.2f", "Фаза", [](Point p) { return p.PhaseDegrees(); }},
    {u"Kg=%.4f", "Когерентность", [](Point p) { return p.Coherence(); }},
    {u"A1=%.3g", "Автоспектр1", [](Point p) { return p.s11; }},
    {u"A2=%.3g", "Автоспектр2", [](Point p) { return p.s22; }},
    {u"Hr=%.3g", "Действительный отклик", [](Point p) { return p.Response().real(); }},
    {u"Hi=%.3g", "Мнимый отклик", [](Point p) { return p.Response().imag(); }},
    {u"Hm=%.3g", "Модуль отклика", [](Point p) { return p.ResponseModulus(); }},
    {u"Km=%.3g", "Когерентная мощность", [](Point p) { return p.CoherentPower(); }},
};

}  // namespace

Readouts::Readouts() {
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(1);
  for (const Readout& readout : kReadouts) {
    const QByteArray name = readout.format.toLatin1().split('=').front();
    QLineEdit* box = analysis::Named(analysis::NewReadout(), name, readout.hint);
    column->addWidget(box);
    boxes_.push_back(box);
  }
}

void Readouts::Show(const analysis::CrossPoint& point) {
  for (std::size_t i = 0; i < boxes_.size(); ++i) {
    const QString text = platform::FormatNumber(kReadouts[i].format, kReadouts[i].value(point));
    if (text != boxes_[i]->text()) analysis::ShowFromItsStart(*boxes_[i], text);
  }
}

}  // namespace qelora::crossspec
