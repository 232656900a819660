#include "simulator/json_node.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <cmath>

namespace qelora::simulator {

JsonNode JsonNode::Parse(const QByteArray& json) {
  QJsonParseError error;
  const QJsonDocument document = QJsonDocument::fromJson(json, &error);
  if (error.error != QJsonParseError::NoError) {
    const qsizetype line = json.left(error.offset).count('\n') + 1;
    throw RigError(QString("строка %1: ошибка синтаксиса JSON (%2)").arg(line).arg(error.errorString()));
  }
  return {document.object(), {}};
}

JsonNode JsonNode::operator[](const QString& key) const {
  return {value_[key], path_.isEmpty() ? key : path_ + '.' + key};
}

QStringList JsonNode::CheckKeys(const QStringList& known) const {
  Require(value_.isObject(), "объект");
  const QStringList keys = value_.toObject().keys();
  for (const QString& key : keys) {
    if (!known.contains(key)) (*this)[key].Refuse("неизвестный ключ");
  }
  return keys;
}

std::vector<JsonNode> JsonNode::Items(int most) const {
  const QJsonArray array = value_.toArray();
  Require(value_.isArray() && array.size() <= most, QString("список не длиннее %1").arg(most));
  std::vector<JsonNode> items;
  for (const QJsonValue item : array) items.push_back({item, path_ + QString("[%1]").arg(items.size())});
  return items;
}

double JsonNode::Number(double least, double most, std::optional<double> fallback) const {
  if (!Exists() && fallback) return *fallback;
  const double number = value_.toDouble(NAN);
  Require(number >= least && number <= most, QString("число от %1 до %2").arg(least).arg(most));
  return number;
}

int JsonNode::Integer(int least, int most, std::optional<int> fallback) const {
  if (!Exists() && fallback) return *fallback;
  const double number = value_.toDouble(NAN);
  Require(number >= least && number <= most && number == std::floor(number),
          QString("целое число от %1 до %2").arg(least).arg(most));
  return static_cast<int>(number);
}

bool JsonNode::Flag() const {
  Require(!Exists() || value_.isBool(), "true или false");
  return value_.toBool();
}

QString JsonNode::Text(const QString& fallback) const {
  Require(!Exists() || value_.isString(), "строка");
  return value_.toString(fallback);
}

int JsonNode::Choice(const QStringList& choices) const {
  const qsizetype index = choices.indexOf(Text(choices.first()));
  Require(index >= 0, "одно из значений: " + choices.join(", "));
  return static_cast<int>(index);
}

void JsonNode::Refuse(const QString& reason) const {
  throw RigError(path_ + ": " + reason);
}

void JsonNode::Require(bool condition, const QString& expected) const {
  if (!condition) Refuse(Exists() ? "ожидается " + expected : "нет обязательного ключа");
}

}  // namespace qelora::simulator
