// console_origin.h: whether the administrator himself means a request to the console.
//
// A browser that has once been given the password adds it to every request for the console, also to one that a page
// of another site sends, or a link in somebody's message. So the password proves who is at the browser, and no more.
#pragma once

struct head;

// True for a program that is no browser, for what a page of the console has sent, and for an address that only shows
// one of its pages, as a bookmark does. The request's fields must be decoded.
bool console_request_is_wanted(const head& request);
