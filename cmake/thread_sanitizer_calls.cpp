// Part of the platform layer in the preset "tsan".
//
// Qt hands a call to the thread of its object under locks that the sanitizer does not see. What stands in here tells it
// that the caller's work comes before what the object does then.

#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>

#include <QObject>

namespace {

bool BeforeEvent(void** data) {
  __tsan_acquire(data[0]);  // The receiver.
  return false;
}

[[maybe_unused]] const bool kIsTold = QInternal::registerCallback(QInternal::EventNotifyCallback, BeforeEvent);

}  // namespace

bool QMetaObject::invokeMethodImpl(QObject* object, QtPrivate::QSlotObjectBase* call, Qt::ConnectionType type,
                                   void* result) {
  static const auto next = reinterpret_cast<decltype(&QMetaObject::invokeMethodImpl)>(dlsym(
      RTLD_NEXT, "_ZN11QMetaObject16invokeMethodImplEP7QObjectPN9QtPrivate15QSlotObjectBaseEN2Qt14ConnectionTypeEPv"));
  __tsan_release(object);
  return next(object, call, type, result);
}
