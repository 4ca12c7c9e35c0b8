// site_vars.h: the page variables that change only with the settings: of the installation, and of each language and
// template set.
#pragma once

#include "web/tpl_list.h"

// Those of the current language and template set, for lang_set_tpl_vars.
void set_language_vars(const tpl_setter& set);
