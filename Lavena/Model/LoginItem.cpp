#include "Lavena/Model/LoginItem.h"

#include "Platform/Desktop/Autostart.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"

namespace lavena {

LoginItem::LoginItem(std::shared_ptr<platform::Autostart> autostart) : autostart_(std::move(autostart)) {}

LoginItemState LoginItem::state() const {
    return autostart_->isOn() ? LoginItemState::enabled : LoginItemState::disabled;
}

void LoginItem::configureOnFirstLaunch() {
    // An empty file remembers that this was done. It is with the desktop's settings and not with the
    // transcripts, because those may move to another computer.
    const auto marker = platform::folders::configuration() / "Lavena" / "login-item-configured";
    if (platform::files::exists(marker) || !autostart_->isProgramInstalled()) return;
    try {
        platform::files::createFolder(marker.parent_path());
        platform::files::write(marker, "");
        autostart_->set(true);
    } catch (const platform::Error&) {
        // The setup shows the actual state, and the user can switch it on there.
    }
}

void LoginItem::set(bool on) { autostart_->set(on); }

} // namespace lavena
