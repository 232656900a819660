#include <QCoreApplication>

#include "platform/close_request.h"
#include "server/acqserver/data_server.h"

int main(int argc, char** argv) {
  using namespace qelora;
  QCoreApplication application(argc, argv);
  const platform::CloseRequest close_request;
  auto instance = acqserver::BecomeOnlyServer();
  if (!instance) return EXIT_SUCCESS;

  acqserver::DataServer server(std::move(*instance));
  if (!server.Start()) return EXIT_FAILURE;
  QObject::connect(&close_request, &platform::CloseRequest::Requested, [&] { server.Close(); });
  return QCoreApplication::exec();
}
