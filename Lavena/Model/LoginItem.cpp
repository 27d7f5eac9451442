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
    // Kept with the desktop's settings, because the transcripts may move to another computer.
    const auto mark = platform::folders::configuration() / "Lavena" / "login-item-configured";
    if (platform::files::exists(mark) || !autostart_->isInstalled()) return;
    try {
        platform::files::createFolder(mark.parent_path());
        platform::files::write(mark, "");
        autostart_->set(true);
    } catch (const platform::Error&) {
        // The setup shows the actual state, and the user can switch it on there.
    }
}

void LoginItem::set(bool on) { autostart_->set(on); }

} // namespace lavena
