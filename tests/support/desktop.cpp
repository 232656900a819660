#include "support/desktop.h"

#include <csignal>
#include <stdexcept>

namespace qelora::test {
namespace {

constexpr char kDisplay[] = "DISPLAY";
constexpr char kWayland[] = "WAYLAND_DISPLAY";
constexpr char kPlatform[] = "QT_QPA_PLATFORM";
/// On a loaded machine xdotool may be held up between a press and its release, and one Tab would then become several.
constexpr char kNoKeyRepeat[] = "-r";

const QStringList kPointerToCorner{"mousemove", "10000", "10000"};

void Xdotool(const QStringList& arguments) {
  if (Process("/usr/bin/xdotool", arguments).WaitForExit() != 0) {
    throw std::runtime_error("xdotool failed: " + arguments.join(' ').toStdString());
  }
}

}  // namespace

Desktop::Desktop()
    : outer_display_(qgetenv(kDisplay)), outer_wayland_(qgetenv(kWayland)), outer_platform_(qgetenv(kPlatform)) {
  // Once in many hundred starts the X server fails to compile its keyboard's map, and ends.
  constexpr int kMostStarts = 3;
  QString number;
  for (int start = 0; start < kMostStarts && number.isEmpty(); ++start) {
    server_.emplace("/usr/bin/Xvfb", QStringList{"-displayfd", "1", "-nolisten", "tcp", "-noreset", kNoKeyRepeat});
    number = server_->ReadLine().trimmed();
  }
  qputenv(kDisplay, ':' + number.toLatin1());
  qunsetenv(kWayland);
  qputenv(kPlatform, "xcb");
  Xdotool(kPointerToCorner);
}

Desktop::~Desktop() {
  qputenv(kDisplay, outer_display_);
  if (!outer_wayland_.isNull()) qputenv(kWayland, outer_wayland_);
  qputenv(kPlatform, outer_platform_);
  server_->Signal(SIGTERM);  // Killed, it would leave its socket behind.
  server_->WaitForExit();
}

void Desktop::Focus(qint64 process) const {
  Xdotool({"search", "--sync", "--all", "--onlyvisible", "--pid", QString::number(process), "--class", ".",
           "windowfocus", "--sync"});
}

void Desktop::Press(const QString& keys) const {
  Xdotool(QStringList{"key"} + keys.split(' '));
}

void Desktop::Click(const QPoint& place) const {
  Press(place);
  LetGo();
}

void Desktop::Press(const QPoint& place) const {
  Xdotool({"mousemove", QString::number(place.x()), QString::number(place.y()), "mousedown", "1"});
}

void Desktop::LetGo() const {
  Xdotool(QStringList{"mouseup", "1"} + kPointerToCorner);
}

}  // namespace qelora::test
