#include "frame/reader_set.h"

namespace qelora::frame {

ReaderSet::Hold::Hold(ReaderSet& set) : set_(set) {
  if (set_.holds_++ > 0) return;
  for (Member& member : set_.members_) member.hold.emplace(member.reader);
}

ReaderSet::Hold::~Hold() {
  if (--set_.holds_ > 0) return;
  for (Member& member : set_.members_) member.hold.reset();
}

void ReaderSet::Add(CCustomThreadDataport& reader) {
  Member& member = members_.emplace_back(reader);
  if (holds_ > 0) member.hold.emplace(reader);
}

void ReaderSet::SetTime(double end_s) {
  for (Member& member : members_) member.reader.SetTime(end_s);
}

void ReaderSet::Stop() {
  for (Member& member : members_) member.reader.Stop();
}

}  // namespace qelora::frame
