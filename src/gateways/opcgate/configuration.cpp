#include "gateways/opcgate/configuration.h"

#include <QRegularExpression>
#include <QStringDecoder>
#include <QStringEncoder>

#include "platform/numbers.h"
#include "platform/saturated.h"

namespace qelora::opcgate {
namespace {

QString Attribute(const QString& name, const QString& value) {
  return ' ' + name + "=\"" + value + '"';
}

template <ua::Number Value>
QString Attribute(const QString& name, Value value) {
  return Attribute(name, QString::number(static_cast<int>(value)));
}

void WriteChildren(const tagTree& parent, const QString& indent, QString& text) {
  for (const tagTree& item : parent.children) {
    if (const auto& tag = item.tag) {
      text += indent + "<tag" + Attribute("name", item.path) + Attribute("type", tag->type) +
              Attribute("register", tag->object_type) + Attribute("address", tag->address) + ">\r\n";
      continue;
    }
    text += indent + "<node" + Attribute("name", item.path) + Attribute("protocol", item.node.protocol);
    if (item.connection) text += Attribute("port", item.node.port) + Attribute("speed", item.node.speed);
    text += Attribute("slave", item.node.slave) + Attribute("simulate", item.node.simulate) + ">\r\n";
    WriteChildren(item, indent + '\t', text);
    text += indent + "</node>\r\n";
  }
}

/// The attributes of one line. One that is missing is empty, or 0.
class Attributes {
 public:
  explicit Attributes(const QString& line) {
    static const QRegularExpression attribute(R"-(\b(\w+)="([^"]*)")-");
    for (const QRegularExpressionMatch& match : attribute.globalMatch(line)) {
      if (!values_.contains(match.captured(1))) values_[match.captured(1)] = match.captured(2);
    }
  }

  QString Text(const QString& name) const { return values_.value(name); }
  int Integer(const QString& name) const {
    return platform::Saturated<int>(platform::LeadingInteger(Text(name)).value_or(0));
  }

 private:
  QHash<QString, QString> values_;
};

NodeSettings NodeOf(const Attributes& line) {
  return {Protocol{line.Integer("protocol")}, line.Text("port"), line.Integer("speed"), line.Integer("slave"),
          line.Integer("simulate") != 0};
}

TagSettings TagOf(const Attributes& line) {
  const TagType type{line.Integer("type")};
  const bool is_known = IsKnown(type);
  return {is_known ? type : TagType::kFloat, ObjectType{line.Integer("register")},
          line.Integer("address"),           Quality{line.Integer("quality")},
          line.Integer("lifetime"),          is_known ? line.Text("value") : QString()};
}

}  // namespace

QByteArray WriteConfiguration(const TagModel& model) {
  QString text;
  WriteChildren(model.root(), {}, text);
  return QStringEncoder(QStringEncoder::Utf16LE).encode(text);
}

std::set<Result> ReadConfiguration(QByteArrayView file, TagModel& model) {
  std::set<Result> results;
  QString parent;
  int open_failed_nodes = 0;
  for (const QString& line : QString(QStringDecoder(QStringDecoder::Utf16LE).decode(file)).split('\n')) {
    const QString element = line.mid(line.indexOf('<'));
    const Attributes attributes(element);
    const QString name = ua::NameOf(attributes.Text("name"));
    if (element.startsWith("</node>")) {
      if (open_failed_nodes > 0) {
        --open_failed_nodes;
      } else if (parent.isEmpty()) {
        break;
      } else {
        parent = ua::ParentOf(parent);
      }
    } else if (element.startsWith("<node")) {
      if (open_failed_nodes == 0 &&
          *results.insert(model.AddNode(parent, name, NodeOf(attributes), MissingPort::kIsAwaited)).first ==
              Result::kDone) {
        parent = ua::JoinPath(parent, name);
      } else {
        ++open_failed_nodes;
      }
    } else if (element.startsWith("<tag") && open_failed_nodes == 0) {
      results.insert(model.AddTag(parent, name, TagOf(attributes)));
    }
  }
  results.erase(Result::kDone);
  return results;
}

}  // namespace qelora::opcgate
