// The MD5 hash (RFC 1321), which old protocols ask for. It protects nothing.

#pragma once

#include <string>
#include <string_view>

std::string KMd5ToText(std::string_view data);  // 32 hexadecimal digits in lower case
