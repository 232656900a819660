#pragma once

#include "formats/folder_list.h"
#include "qxadc/status.h"
#include "registration/autolog/card/download.h"
#include "registration/autolog/card/upload.h"
#include "registration/autolog/tests/fixtures.h"
#include "simulator/wire/recorder.h"

namespace qelora::autolog {

/// The emulated firmware without a bus, behind a line that can spoil its replies.
class EmulatedCard : public CardFixture, public CommandPort {
 protected:
  int Type() const override { return type_; }
  int SendCommand(const qxadc::CardCommand& command) override {
    if (!recorder_) {
      simulator::Hardware hardware;
      hardware.type = type_;
      hardware.card = {card_, 64};
      recorder_.emplace(hardware);
    }
    if (command.code == lost_command_ && ++lost_commands_ > 0) return qxadc::kNotReady;
    recorder_->Take(command);
    return 0;
  }
  int ReceiveCommand(qxadc::CardCommand& reply) override {
    const auto next = recorder_->NextReply();
    if (!next) return qxadc::kNotReady;
    reply = *next;
    if (spoil_) spoil_(reply);
    return 0;
  }

  /// All the files whose names hold that text.
  void Copy(int type, const QString& name_part = "REC") {
    if (std::exchange(type_, type) != type) recorder_.reset();
    std::vector<CardFileEntry> files = card_link_.ListCard().value().files;
    std::erase_if(files, [&](const CardFileEntry& file) { return !file.name.contains(name_part); });
    ConvertCardRecordings(card_link_, {files, output_ + "chosen/", "A/B №7", {type, 1, 14.88e6, 7}, scanner_list_},
                          {report_, [](const QString&) { return true; }, [](const QString&) {}, [](const auto&) {}},
                          stop_.get_token());
  }

  int type_ = 14;
  std::optional<simulator::Recorder> recorder_;
  std::function<void(qxadc::CardCommand&)> spoil_;
  std::optional<qxadc::CommandCode> lost_command_;
  int lost_commands_ = 0;
  std::stop_source stop_;
  const QString scanner_list_ = test::ScratchPath("list");
  QStringList reports_;
  const Report report_ = [this](const QString& text) { reports_ << text; };
  Card card_link_{*this, report_};
};

}  // namespace qelora::autolog
