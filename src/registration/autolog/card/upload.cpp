#include "registration/autolog/card/upload.h"

#include <QFileInfo>

#include "registration/autolog/card/names.h"

namespace qelora::autolog {

void UploadFiles(Card& card, const QStringList& paths, const UploadEvents& events, const std::stop_token& stop) {
  std::int64_t total_bytes = 0;
  for (const QString& path : paths) total_bytes += QFileInfo(path).size();
  ProgressMeter meter(total_bytes, events.progress);
  const auto count = [&](int bytes) {
    meter.Add(bytes);
    return !stop.stop_requested();
  };
  // Without the names on the card, a file could replace another.
  std::optional<QStringList> taken = events.list_card();
  for (const QString& path : paths) {
    if (!taken || stop.stop_requested()) return;
    const QString name = QFileInfo(path).fileName();
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
      events.report("Не удалось открыть файл " + path + ": " + file.errorString());
      continue;
    }
    meter.StartFile(name, file.size());
    if (card.UploadCardFile(file, CardNameOf(name, *taken), count)) taken = events.list_card();
  }
}

}  // namespace qelora::autolog
