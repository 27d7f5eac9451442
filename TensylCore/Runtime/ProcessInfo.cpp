#include "TensylCore/Runtime/ProcessInfo.h"

#include "Platform/System/Host.h"

#include <thread>

namespace tensyl {

namespace host = platform::host;

const std::string& ProcessInfo::hwModel() {
    static const std::string value = host::machineModel();
    return value;
}
const std::string& ProcessInfo::processor() {
    static const std::string value = host::processor();
    return value;
}
const std::string& ProcessInfo::cores() {
    static const std::string value = std::to_string(host::cores());
    return value;
}
const std::string& ProcessInfo::threads() {
    static const std::string value = std::to_string(std::thread::hardware_concurrency());
    return value;
}
const std::string& ProcessInfo::vendor() {
    static const std::string value = host::processorVendor();
    return value;
}
const std::string& ProcessInfo::family() {
    static const std::string value = host::processorFamily();
    return value;
}

} // namespace tensyl
