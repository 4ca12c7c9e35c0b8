// kalto_notice.h: how the server tells its manager about trouble: by instant message and by mail.
#pragma once

#include <string>

// "file" is the path of an attachment; one that cannot be read is left out.
void kalto_manager_error_message(const std::string& text, const std::string& file = "");
void kalto_manager_warning_message(const std::string& text);
// The instant message alone; false when there is nobody to send it to. The disk guard lets it through.
bool kalto_im_manager(const std::string& text, bool is_error, const std::string& file = "");

void kalto_check_crash_message();  // after an unclean stop: alerts the manager as the markers say, and removes them
