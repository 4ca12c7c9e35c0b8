// cmd_advert.h: adverts (advert.h) in pages and for the desktop client, their files, and the clicks on them.
#pragma once

struct advert;
struct chan;

// Chooses one, sets the variables image_..., and counts it for the current user. Null when there is none.
const advert* cmd_tpl_set_image();
void cmd_ad_file(chan& c);  // the route of "ads/"
