#include "server/qxhost/lines_mark.h"

#include <QFile>

#include "platform/folders.h"

namespace qelora::qxhost {

LinesMark::LinesMark() : path_(platform::DataFolder() + "qxhost-lines-on"), was_left_(QFile::exists(path_)) {
  QFile(path_).open(QIODevice::WriteOnly);
}

LinesMark::~LinesMark() {
  if (left_on_.empty()) QFile::remove(path_);
}

void LinesMark::Add(int serial) {
  const std::scoped_lock lock(mutex_);
  left_on_.insert(serial);
}

void LinesMark::Remove(int serial) {
  const std::scoped_lock lock(mutex_);
  left_on_.erase(serial);
}

}  // namespace qelora::qxhost
