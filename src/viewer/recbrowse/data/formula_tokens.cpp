#include "viewer/recbrowse/data/formula_tokens.h"

#include <QRegularExpression>
#include <algorithm>

#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {
namespace {

constexpr int kLastReferredColumn = 199;

Token ReferenceToken(int start, const QString& text) {
  for (int number = kRowNumbers; number <= kLastReferredColumn; ++number) {
    if (text.compare(ColumnReference(number), Qt::CaseInsensitive) == 0)
      return {TokenKind::kColumn, start, text, number};
  }
  return {TokenKind::kUnknownColumn, start, text};
}

Token NameToken(int start, const QString& text) {
  const auto name = std::ranges::find_if(kFunctionNames, [&](const char* known) {
    return text.compare(QLatin1StringView(known), Qt::CaseInsensitive) == 0;
  });
  if (name == kFunctionNames.end()) return {TokenKind::kUnknownName, start, text};
  return {TokenKind::kFunction, start, text, static_cast<int>(name - kFunctionNames.begin())};
}

Token MakeToken(int start, const QString& text) {
  const QChar first = text.front();
  if (first == '<') return ReferenceToken(start, text);
  if (first.isLetter()) return NameToken(start, text);
  if (text.back().isDigit() || first.isDigit()) return {TokenKind::kNumber, start, text};
  if (QStringView(u"+-*/").contains(first)) return {TokenKind::kOperator, start, text};
  if (first == '(' || first == ')') return {TokenKind::kBracket, start, text};
  return {first.isSpace() || first == ',' ? TokenKind::kBlank : TokenKind::kUnknownSign, start, text};
}

}  // namespace

std::vector<Token> SplitFormula(const QString& formula) {
  static const QRegularExpression kPiece(R"(<[^>]*>?|[.,]?[0-9][0-9.,]*|\p{L}[\p{L}0-9]*|.)");
  std::vector<Token> tokens;
  for (const auto& piece : kPiece.globalMatch(formula)) {
    tokens.push_back(MakeToken(static_cast<int>(piece.capturedStart()), piece.captured()));
  }
  return tokens;
}

QString ColumnReference(int number) {
  return '<' + (number == kRowNumbers ? QString("#") : ColumnHeading(number)) + '>';
}

}  // namespace qelora::recbrowse
