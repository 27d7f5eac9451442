#include "LavenaCore/Support/WebPages.h"

namespace lavena::WebPages {

std::string updateFeed() { return "https://" LAVENA_WEB_HOST "/lavena/version.json"; }
std::string product() { return "https://" LAVENA_WEB_HOST "/lavena/"; }
std::string support() { return "https://" LAVENA_WEB_HOST "/lavena/support/"; }

} // namespace lavena::WebPages
