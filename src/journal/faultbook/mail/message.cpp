#include "journal/faultbook/mail/message.h"

namespace qelora::faultbook {
namespace {

/// Leaves room for a doubled dot, the opening of a comment and the line end.
constexpr qsizetype kMostLineBytes = 990;

struct LineBreak {
  qsizetype position = kMostLineBytes;
  bool splits_word = true;
};

/// The last place between words or between tags that leaves a short enough line; failing that, the last one outside
/// tags and character references.
LineBreak FindBreak(const QByteArray& html) {
  LineBreak found;
  char awaited = 0;  // What ends the tag or reference that is open.
  for (qsizetype position = 1; position <= kMostLineBytes; ++position) {
    const char before = html[position - 1];
    if (before == awaited) awaited = 0;
    if (before == '<') awaited = '>';
    if (before == '&' && !awaited) awaited = ';';
    if (awaited) continue;
    const bool is_gap = before == ' ' || (before == '>' && html[position] == '<');
    if (is_gap || found.splits_word) found = {position, !is_gap};
  }
  return found;
}

void AppendLine(QByteArray& text, const QByteArray& line) {
  if (line.startsWith('.')) text += '.';
  text += line + "\r\n";
}

void AppendFolded(QByteArray& text, QByteArray html) {
  while (html.size() > kMostLineBytes) {
    const auto [position, splits_word] = FindBreak(html);
    // Inside a comment the line end does not show as a blank.
    AppendLine(text, html.first(position) + (splits_word ? "<!--" : ""));
    html.remove(0, position);
    if (splits_word) html.prepend("-->");
  }
  AppendLine(text, html);
}

}  // namespace

QByteArray ComposeMessage(const MailSettings& mail) {
  QByteArray text = "from: " + mail.sender + "\r\nto:" + mail.recipient + "\r\nsubject: " + mail.subject +
                    "\r\nContent-type: text/html; charset=windows-1251\r\n\r\n";
  QByteArray html = "<html><body>" + mail.body + "</body></html>";
  for (const QByteArray& line : html.replace("\r\n", "\n").replace('\r', '\n').split('\n')) AppendFolded(text, line);
  return text + ".\r\n";
}

}  // namespace qelora::faultbook
