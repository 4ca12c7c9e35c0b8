// install_data.h: the steps that bring the distribution's pages, images, programs and loose files into an installation.
// With `replace` a set is moved to a backup and begun anew; without it only its pristine copy in Original/ is.
// tools/make_dist.sh makes what they read.
#pragma once

#include "admin/install_files.h"

void install_templates(install_run& run, bool replace);  // with their styles and scripts
void install_help_files(install_run& run, bool replace);
void install_images(install_run& run, bool replace);
void install_ads(install_run& run, bool replace);
void install_sounds(install_run& run, bool replace);
void install_exe(install_run& run);
void install_data_files(install_run& run, bool upgrade);  // files.txt, the fixed files, the client's, the languages
// The last step of an upgrade: takes out of the backup what the site has made and no release brings, such as its logo.
void install_return_own(install_run& run);

// A phrase file that the site has not edited is renewed; any other gains the new phrases.
void install_lang(install_run& run);
