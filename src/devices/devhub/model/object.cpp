#include "devices/devhub/model/object.h"

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/converter/device.h"
#include "devices/devhub/vinto/device.h"
#include "devices/devhub/vinto/device_vintoau.h"

namespace qelora::devhub {
namespace {

QString EscapeKeyPart(QString name) {
  return name.replace('%', "%25").replace(';', "%3B").replace('|', "%7C");
}

QString NameInKey(const QString& key) {
  QString name = key.mid(key.lastIndexOf(';') + 1);
  if (const qsizetype bar = name.lastIndexOf('|'); bar >= 0) name.truncate(bar);
  return name.replace("%7C", "|").replace("%3B", ";").replace("%25", "%");
}

}  // namespace

QString TopKey(QString name) {
  for (QChar& letter : name) {
    if (letter >= 'a' && letter <= 'z') letter = letter.toUpper();
  }
  return EscapeKeyPart(name);
}

QString ModuleKey(const QString& name, int type) {
  return TopKey(name) + '|' + QString::number(type);
}

QString ChannelKey(const QString& parent_key, const QString& name, int number) {
  return parent_key + ';' + EscapeKeyPart(name) + '|' + QString::number(number);
}

object::object(Kind kind, const QString& key, object* parent)
    : kind(kind), key(key), name(NameInKey(key)), parent(parent) {
  if (kind == Kind::kModule) module = std::make_shared<converter::device>();
  if (kind == Kind::kInput || kind == Kind::kSensorChannel) channel = std::make_shared<converter::channel>();
  if (kind == Kind::kSensor || kind == Kind::kSensorChannel) sensor = std::make_shared<vinto::device>();
  if (kind == Kind::kRecorder) interface = std::make_shared<vinto::device_vintoAU>();
}

std::vector<std::shared_ptr<object>> object::children_of_kind(Kind wanted) const {
  std::vector<std::shared_ptr<object>> found;
  for (const auto& [_, child] : children) {
    if (child->kind == wanted) found.push_back(child);
  }
  return found;
}

QString object::Title() const {
  return channel && !channel->name().isEmpty() ? channel->name() : name;
}

void object::Mark(bool object::*member, bool flag) {
  this->*member = flag;
  if (!flag) {
    for (const auto& [_, child] : children) child->Mark(member, false);
  } else if (parent) {
    parent->Mark(member, true);
  }
}

}  // namespace qelora::devhub
