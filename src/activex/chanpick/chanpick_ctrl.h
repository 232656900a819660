#pragma once

#include <QComboBox>
#include <QPointer>
#include <vector>

#include "server/dataport/dataport.h"

namespace qelora::activex {

/// A drop-down list of the server's channels that keeps itself up to date.
///
/// It asks its host's `dataport`: a connection of its own would take a client slot, and so change the instance numbers
/// by which programs name their settings files.
class CChanpickCtrl : public QComboBox {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{D4CE5E4E-00CA-4FF1-94C0-F7AD0EC6BAB8}")
  Q_PROPERTY(int Channel READ Channel WRITE SetChannel)
  Q_PROPERTY(QString Hint READ toolTip WRITE SetHint)

 public:
  /// `port` need not be connected yet, and may end before the control.
  explicit CChanpickCtrl(dataport::CDataportCtrl& port, QWidget* parent = nullptr);

  /// An index in the server's list, or -1 for none. It stays as it is when the list changes: following a channel by
  /// its identity is up to the host. While there is no such channel the hint is shown.
  int Channel() const { return channel_; }
  void SetChannel(int channel);

  /// The tool tip, and the text that stands in for a channel.
  void SetHint(const QString& hint);

  QSize sizeHint() const override { return {150, 24}; }
  QSize minimumSizeHint() const override { return {70, 20}; }
  void showPopup() override;

 signals:
  /// The user chose a channel. Neither `SetChannel` nor a change of the list fires it.
  void ChannelPicked(int channel);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void showEvent(QShowEvent* event) override;

 private:
  void ListChannels();

  QPointer<dataport::CDataportCtrl> port_;
  std::vector<dataport::ChannelRef> listed_;  ///< By entry.
  int channel_ = -1;
};

}  // namespace qelora::activex
