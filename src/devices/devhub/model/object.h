#pragma once

#include <QString>
#include <map>
#include <memory>
#include <vector>

namespace qelora::devhub {

namespace converter {
class channel;
class device;
}  // namespace converter

namespace vinto {
class device;
class device_vintoAU;
}  // namespace vinto

enum class Kind { kRoot, kModule, kInput, kGroup, kSensor, kSensorChannel, kRecorder };

// A key is the parent's key, ";" and the node's name; that of a channel ends in "|" and its number, and that of a
// module in "|" and its type.

/// The key of a node under the root: the name with a to z in upper case.
QString TopKey(QString name);
/// Modules of different types may share a name and a serial number.
QString ModuleKey(const QString& name, int type);
/// Whatever the name holds, it stays one part of the key.
QString ChannelKey(const QString& parent_key, const QString& name, int number);

/// A node of the device tree. It has the payloads that go with its kind.
struct object {
  object(Kind kind, const QString& key, object* parent);

  /// Setting a flag also sets that of every ancestor; clearing it also clears that of every descendant.
  void mark_present(bool flag) { Mark(&object::present, flag); }
  void mark_changed(bool flag) { Mark(&object::changed, flag); }

  std::vector<std::shared_ptr<object>> children_of_kind(Kind wanted) const;

  /// What the user sees: of a channel its present name, also before that is saved.
  QString Title() const;

  const Kind kind;
  const QString key;
  const QString name;
  object* parent;  ///< Null for the root, and once the parent has been swept.
  std::map<QString, std::shared_ptr<object>> children;
  bool present = true;   ///< Seen during the current crawl.
  bool changed = false;  ///< It or a descendant gained or lost a child during the current crawl.

  std::shared_ptr<converter::device> module;
  std::shared_ptr<converter::channel> channel;
  std::shared_ptr<vinto::device> sensor;
  std::shared_ptr<vinto::device_vintoAU> interface;

 private:
  void Mark(bool object::*member, bool flag);
};

}  // namespace qelora::devhub
