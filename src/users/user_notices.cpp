#include "users/user_notices.h"

constinit user_notice_lists user_notices{};
