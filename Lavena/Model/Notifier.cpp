#include "Lavena/Model/Notifier.h"

#include "Platform/Desktop/Notifications.h"

namespace lavena {

Notifier::Notifier(std::shared_ptr<platform::Notifications> notifications)
    : notifications_(std::move(notifications)) {}

void Notifier::post(std::string title, std::string body, std::string target) const {
    notifications_->post({std::move(title), std::move(body), std::move(target)});
}

} // namespace lavena
