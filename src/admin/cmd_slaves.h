// cmd_slaves.h: a master's page of its slave servers, and the form on which a slave registers itself.
#pragma once

void config_cb_sub();  // a row callback: a row for each slave, with c_i and s_...
