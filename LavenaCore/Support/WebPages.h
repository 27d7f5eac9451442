#pragma once

#include <string>

/// Addresses on the maker's web host, which is set at build time.
namespace lavena::WebPages {

std::string updateFeed();
std::string product();
std::string support();

} // namespace lavena::WebPages
