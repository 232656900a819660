#pragma once

#include <QJsonValue>
#include <QString>
#include <QStringList>
#include <optional>
#include <stdexcept>
#include <vector>

namespace qelora::simulator {

/// A fault of a rig file, as a UTF-8 text for the user.
class RigError : public std::runtime_error {
 public:
  explicit RigError(const QString& text) : std::runtime_error(text.toStdString()) {}
};

/// A value of a JSON text that knows where it stands. Reading it as what it is not throws a `RigError` with that path;
/// a missing value reads as the fallback, if one is given.
class JsonNode {
 public:
  static JsonNode Parse(const QByteArray& json);

  bool Exists() const { return !value_.isUndefined(); }
  JsonNode operator[](const QString& key) const;

  /// The keys of an object, which must all be `known`.
  QStringList CheckKeys(const QStringList& known) const;
  std::vector<JsonNode> Items(int most) const;

  double Number(double least, double most, std::optional<double> fallback = {}) const;
  int Integer(int least, int most, std::optional<int> fallback = {}) const;
  /// False when missing.
  bool Flag() const;
  QString Text(const QString& fallback) const;
  /// The index of the text among `choices`; 0 when missing.
  int Choice(const QStringList& choices) const;

  [[noreturn]] void Refuse(const QString& reason) const;

 private:
  JsonNode(QJsonValue value, QString path) : value_(std::move(value)), path_(std::move(path)) {}
  void Require(bool condition, const QString& expected) const;

  QJsonValue value_;
  QString path_;
};

}  // namespace qelora::simulator
