// sounds.h: the alert sounds, which are the files sounds/*.wav. Users know a sound by its name in their language:
// the translation of the file name, ".wav" included.
#pragma once

#include <span>
#include <string>
#include <string_view>

void sounds_init();  // lists the files and translates their names; after every load of the settings and languages
void sounds_free();

std::span<const std::string> sounds_paths();
std::span<const std::string> sounds_names(int language);  // of each of those
std::span<const std::string> sounds_options();            // the names in the current language
std::string sounds_default();                             // "" when there are no sounds

// The path of the file that a request means by "sounds/<name>": a sound by its name in any language, or a pile
// (".dat"). Anything unknown is the default sound.
std::string sound_real_name(std::string_view name);
