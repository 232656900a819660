#pragma once

#include <QByteArray>
#include <QString>
#include <ostream>

// How GoogleTest shows Qt's texts in a failure. Every test has these through its precompiled header.

inline void PrintTo(const QString& text, std::ostream* out) {
  *out << '"' << text.toStdString() << '"';
}

inline void PrintTo(const QByteArray& bytes, std::ostream* out) {
  *out << '"' << bytes.toPercentEncoding(" ,.:;/=<>()[]#+").toStdString() << '"';
}
