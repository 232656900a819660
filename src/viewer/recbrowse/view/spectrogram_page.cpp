#include "viewer/recbrowse/view/spectrogram_page.h"

#include <QBoxLayout>
#include <QPainter>
#include <QPushButton>

#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/spectrogram/colour_bar.h"
#include "frame/controls.h"
#include "frame/message_box.h"
#include "viewer/recbrowse/data/table_file.h"
#include "viewer/recbrowse/view/save_dialog.h"

namespace qelora::recbrowse {
namespace {

/// Shows what the load thread has read, in each window of the document.
class LoadedHeatplot : public activex::CHeatplotCtrl {
 public:
  explicit LoadedHeatplot(const formats::Spectrogram& spectrogram) { Adopt(spectrogram); }
};

constexpr char kOverTimeTitle[] = "Сохранение среза по Х";
constexpr char kOverXTitle[] = "Сохранение среза по Y";

constexpr struct {
  const char* name;
  const char* text;
  const char* title;
  Slice (*cut)(const activex::SpectrogramView&);
} kSliceButtons[] = {{"slice_x", "Срез по X", kOverTimeTitle, SliceAtX},
                     {"slice_y", "Срез по Y", kOverXTitle, SliceAtY},
                     {"average_x", "Усреднение по X", kOverTimeTitle, AverageOverX},
                     {"average_y", "Усреднение по Y", kOverXTitle, AverageOverY}};

}  // namespace

SpectrogramPage::SpectrogramPage(const formats::Spectrogram& spectrogram) : plot_(new LoadedHeatplot(spectrogram)) {
  auto* bar = new colorbar::CColorbarCtrl;
  bar_ = bar;
  frame::ApplyGraphColors(plot_);
  frame::ApplyGraphColors(bar);
  activex::CoupleColourBar(*plot_, *bar);
  activex::ShowLevelsOnBar(*plot_, *bar);

  auto* side = new QVBoxLayout;
  side->setSpacing(2);
  side->addWidget(frame::Named(bar, "colour_bar"), 1);
  for (const auto& entry : kSliceButtons) {
    auto* button = frame::Named(new QPushButton(entry.text), entry.name);
    connect(button, &QPushButton::clicked, this, [this, &entry] {
      if (plot_->Columns() > 0 && plot_->Rows() > 0) SaveSlice(entry.title, entry.cut(*plot_));
    });
    side->addWidget(button);
  }
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins(0, 0, 2, 2);
  layout->addWidget(frame::Named(plot_, "spectrogram"), 1);
  layout->addLayout(side);
  setFocusProxy(plot_);
}

QImage SpectrogramPage::Picture() const {
  const double ratio = devicePixelRatioF();
  QImage picture(QSize(plot_->width() + bar_->width(), plot_->height()) * ratio, QImage::Format_RGB32);
  picture.setDevicePixelRatio(ratio);
  picture.fill(activex::FromOleColor(plot_->BackColor()));
  QPainter painter(&picture);
  painter.drawPixmap(0, 0, plot_->grab());
  painter.drawPixmap(plot_->width(), 0, bar_->grab());
  return picture;
}

void SpectrogramPage::SaveSlice(const QString& title, const Slice& slice) {
  const auto path = AskSavePath(this, {.title = title,
                                       .folder = SliceFolder(),
                                       .filters = {"Файл результатов(*.dtu) (*.dtu)", "Все файлы(*.*) (*)"},
                                       .extensions = {"dtu"}});
  if (path && !WriteSlice(*path, slice)) {
    frame::NewMessageBox(QMessageBox::Critical, this, WriteErrorText(*path, {}))->open();
  }
}

}  // namespace qelora::recbrowse
