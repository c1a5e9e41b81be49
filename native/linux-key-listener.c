// libraries: x11 xi
//
//   linux-key-listener HOTKEY
//
// Watches one hotkey ("F8", "Control+Super", "RightAlt", …) whichever program has the focus, and writes a line
// for each of these:
//
//   READY           it is listening
//   KEY_DOWN        all parts of the hotkey are down, and no other modifier; once for a press, however long
//   KEY_UP          one of them was released
//   OTHER_KEY       another key was pressed while they are down
//   KEY_HELD        it is still down: every ten seconds, and before READY if it was down already
//   ALIVE           every ten seconds otherwise
//   NO_PERMISSION   there is no way to see the keys
//
// On X11 the server's raw events tell of every key, also of those that a program has grabbed, and ask for no
// right. Under Wayland only the input devices do, which root and the group "input" may read.

#include <X11/XKBlib.h>
#include <X11/extensions/XInput.h>
#include <X11/extensions/XInput2.h>
#include <X11/keysym.h>
#include <ctype.h>
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <linux/input.h>
#include <poll.h>
#include <signal.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/timerfd.h>
#include <unistd.h>

enum { MOST_PARTS = 4, MOST_DEVICES = 64, DEVICE_NAME = 300, SIGN_OF_LIFE_S = 10 };

// ------------------------------------------------------------------------------------------- the hotkey

// Names as the settings store them, with the kernel's codes of the keys that they mean.
typedef struct {
  const char *name;
  int codes[2];
} KeyName;

static const KeyName MODIFIERS[] = {
    {"control", {KEY_LEFTCTRL, KEY_RIGHTCTRL}},
    {"ctrl", {KEY_LEFTCTRL, KEY_RIGHTCTRL}},
    {"commandorcontrol", {KEY_LEFTCTRL, KEY_RIGHTCTRL}},
    {"cmdorctrl", {KEY_LEFTCTRL, KEY_RIGHTCTRL}},
    {"shift", {KEY_LEFTSHIFT, KEY_RIGHTSHIFT}},
    {"alt", {KEY_LEFTALT, KEY_RIGHTALT}},
    {"option", {KEY_LEFTALT, KEY_RIGHTALT}},
    {"super", {KEY_LEFTMETA, KEY_RIGHTMETA}},
    {"meta", {KEY_LEFTMETA, KEY_RIGHTMETA}},
    {"win", {KEY_LEFTMETA, KEY_RIGHTMETA}},
    {"command", {KEY_LEFTMETA, KEY_RIGHTMETA}},
    {"cmd", {KEY_LEFTMETA, KEY_RIGHTMETA}},
};

static const KeyName KEYS[] = {
    {"space", {KEY_SPACE}}, {"tab", {KEY_TAB}}, {"enter", {KEY_ENTER, KEY_KPENTER}},
    {"return", {KEY_ENTER, KEY_KPENTER}}, {"escape", {KEY_ESC}}, {"esc", {KEY_ESC}},
    {"backspace", {KEY_BACKSPACE}}, {"insert", {KEY_INSERT}}, {"delete", {KEY_DELETE}}, {"home", {KEY_HOME}},
    {"end", {KEY_END}}, {"pageup", {KEY_PAGEUP}}, {"pagedown", {KEY_PAGEDOWN}}, {"up", {KEY_UP}},
    {"down", {KEY_DOWN}}, {"left", {KEY_LEFT}}, {"right", {KEY_RIGHT}}, {"capslock", {KEY_CAPSLOCK}},
    {"numlock", {KEY_NUMLOCK}}, {"scrolllock", {KEY_SCROLLLOCK}}, {"pause", {KEY_PAUSE}},
    {"printscreen", {KEY_SYSRQ}}, {"`", {KEY_GRAVE}}, {"-", {KEY_MINUS}}, {"=", {KEY_EQUAL}},
    {"[", {KEY_LEFTBRACE}}, {"]", {KEY_RIGHTBRACE}}, {"\\", {KEY_BACKSLASH}}, {";", {KEY_SEMICOLON}},
    {"'", {KEY_APOSTROPHE}}, {",", {KEY_COMMA}}, {".", {KEY_DOT}}, {"/", {KEY_SLASH}}, {"numadd", {KEY_KPPLUS}},
    {"numsub", {KEY_KPMINUS}}, {"nummult", {KEY_KPASTERISK}}, {"numdiv", {KEY_KPSLASH}}, {"numdec", {KEY_KPDOT}},
    {"num0", {KEY_KP0}}, {"num1", {KEY_KP1}}, {"num2", {KEY_KP2}}, {"num3", {KEY_KP3}}, {"num4", {KEY_KP4}},
    {"num5", {KEY_KP5}}, {"num6", {KEY_KP6}}, {"num7", {KEY_KP7}}, {"num8", {KEY_KP8}}, {"num9", {KEY_KP9}},
    {"f1", {KEY_F1}}, {"f2", {KEY_F2}}, {"f3", {KEY_F3}}, {"f4", {KEY_F4}}, {"f5", {KEY_F5}}, {"f6", {KEY_F6}},
    {"f7", {KEY_F7}}, {"f8", {KEY_F8}}, {"f9", {KEY_F9}}, {"f10", {KEY_F10}}, {"f11", {KEY_F11}}, {"f12", {KEY_F12}},
    {"f13", {KEY_F13}}, {"f14", {KEY_F14}}, {"f15", {KEY_F15}}, {"f16", {KEY_F16}}, {"f17", {KEY_F17}},
    {"f18", {KEY_F18}}, {"f19", {KEY_F19}}, {"f20", {KEY_F20}}, {"f21", {KEY_F21}}, {"f22", {KEY_F22}},
    {"f23", {KEY_F23}}, {"f24", {KEY_F24}}, {"mediaplaypause", {KEY_PLAYPAUSE}}, {"mediastop", {KEY_STOPCD}},
    {"medianexttrack", {KEY_NEXTSONG}}, {"mediaprevioustrack", {KEY_PREVIOUSSONG}},
};

// Letters and digits in the order of their codes, row by row.
static const struct {
  int first;
  const char *keys;
} ROWS[] = {{KEY_1, "1234567890"}, {KEY_Q, "qwertyuiop"}, {KEY_A, "asdfghjkl"}, {KEY_Z, "zxcvbnm"}};

// For each key, the parts of the hotkey that it serves, a bit each.
static unsigned char serves[KEY_CNT];
static unsigned char all_parts;

static void serve(int code, int part) {
  if (code) serves[code] |= 1 << part;
}

static const KeyName *find(const KeyName *names, size_t count, const char *name) {
  for (size_t i = 0; i < count; i++) {
    if (!strcasecmp(names[i].name, name)) return &names[i];
  }
  return NULL;
}

#define FIND(names, name) find(names, sizeof names / sizeof *names, name)

static bool read_part(const char *name, int part) {
  bool right = !strncasecmp(name, "right", 5) && name[5];
  const KeyName *modifier = FIND(MODIFIERS, right ? name + 5 : name);
  if (modifier) {
    if (!right) serve(modifier->codes[0], part);
    serve(modifier->codes[1], part);
    return true;
  }
  const KeyName *key = FIND(KEYS, name);
  if (key) {
    serve(key->codes[0], part);
    serve(key->codes[1], part);
    return true;
  }
  for (size_t row = 0; row < sizeof ROWS / sizeof *ROWS; row++) {
    const char *place = name[1] ? NULL : strchr(ROWS[row].keys, tolower(name[0]));
    if (place) {
      serve(ROWS[row].first + (int)(place - ROWS[row].keys), part);
      return true;
    }
  }
  return false;
}

static bool read_hotkey(char *hotkey) {
  char *end = hotkey;
  for (char *at = hotkey; *at; at++) {
    if (*at != ' ') *end++ = *at;
  }
  *end = 0;

  int part = 0;
  for (char *name = strtok(hotkey, "+"); name; name = strtok(NULL, "+"), part++) {
    if (part == MOST_PARTS || !read_part(name, part)) return false;
    all_parts |= 1 << part;
  }
  return part > 0;
}

// ------------------------------------------------------------------------------------------- the presses

static int held[KEY_CNT]; // the keyboard on which each key is down, or 0
static bool is_down;

// Which keys a keyboard itself says are down.
static void (*ask_keyboard)(int keyboard, bool pressed[KEY_CNT]);

static void say(const char *line) {
  puts(line);
  fflush(stdout);
}

static bool is_other_modifier(int code) {
  if (serves[code]) return false;
  for (size_t i = 0; i < sizeof MODIFIERS / sizeof *MODIFIERS; i++) {
    if (MODIFIERS[i].codes[0] == code || MODIFIERS[i].codes[1] == code) return true;
  }
  return false;
}

static bool is_complete(bool alone) {
  unsigned char parts = 0;
  for (int code = 0; code < KEY_CNT; code++) {
    if (!held[code]) continue;
    if (alone && is_other_modifier(code)) return false;
    parts |= serves[code];
  }
  return parts == all_parts;
}

static bool holds_part(int keyboard) {
  for (int code = 0; code < KEY_CNT; code++) {
    if (serves[code] && held[code] == keyboard) return true;
  }
  return false;
}

static void on_key(int code, bool pressed, int keyboard) {
  if (code <= 0 || code >= KEY_CNT) return;
  // A paste presses and releases Ctrl on a keyboard of its own, while a person holds it for the next dictation.
  if (held[code] && held[code] != keyboard) return;
  held[code] = pressed ? keyboard : 0;
  if (!serves[code]) {
    if (is_down && pressed && holds_part(keyboard)) say("OTHER_KEY");
    return;
  }
  if (!is_down && pressed && is_complete(true)) {
    is_down = true;
    say("KEY_DOWN");
  } else if (is_down && !is_complete(false)) {
    is_down = false;
    say("KEY_UP");
  }
}

static void release_all(void) {
  memset(held, 0, sizeof held);
  if (is_down) say("KEY_UP");
  is_down = false;
}

// The listener before this one may have ended while a person held the hotkey.
static void find_held(int keyboard) {
  bool pressed[KEY_CNT] = {false};
  ask_keyboard(keyboard, pressed);
  for (int code = 0; code < KEY_CNT; code++) {
    if (pressed[code] && serves[code]) held[code] = keyboard;
  }
}

// The news of a release can get lost.
static void find_released(void) {
  for (int code = 0; code < KEY_CNT; code++) {
    bool pressed[KEY_CNT] = {false};
    if (held[code]) ask_keyboard(held[code], pressed);
    if (held[code] && !pressed[code]) on_key(code, false, held[code]);
  }
}

static void say_ready(void) {
  is_down = is_complete(true);
  if (is_down) say("KEY_HELD");
  say("READY");
}

// ------------------------------------------------------------------------------------- what keys come from

enum { TIMER, WATCH, FIRST_DEVICE };

static struct pollfd sources[MOST_DEVICES] = {[TIMER] = {.events = POLLIN}, [WATCH] = {.events = POLLIN}};
static int source_count = FIRST_DEVICE;

static void start_timer(void) {
  sources[TIMER].fd = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
  const struct itimerspec often = {{SIGN_OF_LIFE_S, 0}, {SIGN_OF_LIFE_S, 0}};
  timerfd_settime(sources[TIMER].fd, 0, &often, NULL);
}

static void wait_for_keys(void) {
  poll(sources, source_count, -1);
  uint64_t times;
  if (read(sources[TIMER].fd, &times, sizeof times) < 0) return;
  find_released();
  say(is_down ? "KEY_HELD" : "ALIVE");
}

// --------------------------------------------------------------------------------------------- the X server

static Display *display;

// Remote control and shared keyboards press their keys on the same keyboard as our paste, which releases them all. It
// releases this key before and after, which no keyboard has. From then on the server no longer knows what is held.
enum { PASTE_MARK = 8 };
static int paste_keyboard;
static bool is_pasting;

// A key is a place on the keyboard, whatever the layout types there, and the kernel's codes of the places lie
// eight below the X server's. But a modifier is what people make of it: Caps Lock is another Ctrl for many.
static int code_of(int key) {
  switch (XkbKeycodeToKeysym(display, (KeyCode)key, 0, 0)) {
    case XK_Control_L: return KEY_LEFTCTRL;
    case XK_Control_R: return KEY_RIGHTCTRL;
    case XK_Shift_L: return KEY_LEFTSHIFT;
    case XK_Shift_R: return KEY_RIGHTSHIFT;
    case XK_Alt_L: return KEY_LEFTALT;
    case XK_Alt_R: return KEY_RIGHTALT;
    case XK_Super_L: return KEY_LEFTMETA;
    case XK_Super_R: return KEY_RIGHTMETA;
    case XK_Caps_Lock: return KEY_CAPSLOCK;
    default: return key - 8;
  }
}

static void ask_x_keyboard(int keyboard, bool pressed[KEY_CNT]) {
  if (keyboard == paste_keyboard) {
    for (int code = 0; code < KEY_CNT; code++) pressed[code] = held[code] == keyboard;
    return;
  }
  XDevice *device = XOpenDevice(display, keyboard);
  XDeviceState *state = device ? XQueryDeviceState(display, device) : NULL;
  XInputClass *class = state ? state->data : NULL;
  for (int i = 0; state && i < state->num_classes; i++) {
    const char *keys = class->class == KeyClass ? ((XKeyState *)class)->keys : NULL;
    for (int key = 8; keys && key < 256; key++) {
      if (keys[key / 8] & 1 << key % 8) pressed[code_of(key)] = true;
    }
    class = (XInputClass *)((char *)class + class->length);
  }
  if (state) XFreeDeviceState(state);
  if (device) XCloseDevice(display, device);
}

static void find_held_in_x(void) {
  int count;
  XIDeviceInfo *devices = XIQueryDevice(display, XIAllDevices, &count);
  for (int i = 0; i < count; i++) {
    if (devices[i].use == XISlaveKeyboard) find_held(devices[i].deviceid);
  }
  XIFreeDeviceInfo(devices);
}

// A keyboard may be unplugged while we ask it.
static int ignore_error(Display *, XErrorEvent *) {
  return 0;
}

// Returns only when the server can't serve: XWayland sees no keys of other windows.
static void listen_to_x(void) {
  if (getenv("WAYLAND_DISPLAY")) return;
  display = XOpenDisplay(NULL);
  if (!display) return;
  int opcode, unused, major = 2, minor = 2;
  if (!XQueryExtension(display, "XInputExtension", &opcode, &unused, &unused) ||
      XIQueryVersion(display, &major, &minor) != Success) {
    XCloseDisplay(display);
    return;
  }
  XSetErrorHandler(ignore_error);
  unsigned char events[XIMaskLen(XI_LASTEVENT)] = {0};
  XISetMask(events, XI_RawKeyPress);
  XISetMask(events, XI_RawKeyRelease);
  XIEventMask mask = {.deviceid = XIAllMasterDevices, .mask_len = sizeof events, .mask = events};
  XISelectEvents(display, DefaultRootWindow(display), &mask, 1);
  ask_keyboard = ask_x_keyboard;
  find_held_in_x();
  say_ready();

  sources[WATCH].fd = ConnectionNumber(display);
  for (;; wait_for_keys()) {
    while (XPending(display)) {
      XEvent event;
      XNextEvent(display, &event);
      if (event.type == MappingNotify) XRefreshKeyboardMapping(&event.xmapping);
      if (event.xcookie.type != GenericEvent || event.xcookie.extension != opcode) continue;
      if (!XGetEventData(display, &event.xcookie)) continue;
      const XIRawEvent *key = event.xcookie.data;
      if (key->detail == PASTE_MARK) {
        paste_keyboard = key->sourceid;
        is_pasting = !is_pasting;
      } else if (!is_pasting || key->sourceid != paste_keyboard) {
        on_key(code_of(key->detail), event.xcookie.evtype == XI_RawKeyPress, key->sourceid);
      }
      XFreeEventData(display, &event.xcookie);
    }
  }
}

// ----------------------------------------------------------------------------------------- the input devices

static void ask_device(int device, bool pressed[KEY_CNT]) {
  unsigned char keys[KEY_CNT / 8 + 1] = {0};
  ioctl(device, EVIOCGKEY(sizeof keys), keys);
  for (int code = 0; code < KEY_CNT; code++) pressed[code] = keys[code / 8] & 1 << code % 8;
}

static bool is_open(int device) {
  struct stat new, old;
  fstat(device, &new);
  for (int i = FIRST_DEVICE; i < source_count; i++) {
    if (!fstat(sources[i].fd, &old) && old.st_ino == new.st_ino) return true;
  }
  return false;
}

static void add_device(const char *name) {
  if (strncmp(name, "event", 5) || source_count == MOST_DEVICES) return;
  char path[DEVICE_NAME];
  snprintf(path, sizeof path, "/dev/input/%s", name);
  int device = open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (device < 0) return;

  unsigned char keys[KEY_CNT / 8 + 1] = {0};
  ioctl(device, EVIOCGBIT(EV_KEY, sizeof keys), keys);
  bool is_keyboard = keys[KEY_ENTER / 8] & 1 << KEY_ENTER % 8 || keys[KEY_F8 / 8] & 1 << KEY_F8 % 8;
  if (is_keyboard && !is_open(device)) {
    sources[source_count++] = (struct pollfd){.fd = device, .events = POLLIN};
    find_held(device);
  } else {
    close(device);
  }
}

static void add_new_devices(int watch) {
  char buffer[4096] __attribute__((aligned(__alignof__(struct inotify_event))));
  ssize_t length;
  while ((length = read(watch, buffer, sizeof buffer)) > 0) {
    for (char *at = buffer; at < buffer + length;) {
      struct inotify_event *event = (struct inotify_event *)at;
      if (event->len) add_device(event->name);
      at += sizeof *event + event->len;
    }
  }
}

// False when the device is gone.
static bool read_keys(int device) {
  struct input_event events[32];
  ssize_t length;
  while ((length = read(device, events, sizeof events)) > 0) {
    for (size_t i = 0; i < length / sizeof *events; i++) {
      // 1 is a press, 0 a release, 2 a repeat.
      if (events[i].type == EV_KEY && events[i].value < 2) on_key(events[i].code, events[i].value, device);
    }
  }
  return length < 0 && errno == EAGAIN;
}

// Returns only when no keyboard may be read.
static void listen_to_devices(void) {
  // A new keyboard may be read only once its permissions are set, which can take several changes.
  int watch = sources[WATCH].fd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
  inotify_add_watch(watch, "/dev/input", IN_CREATE | IN_ATTRIB);
  ask_keyboard = ask_device;
  DIR *folder = opendir("/dev/input");
  for (struct dirent *entry; folder && (entry = readdir(folder));) add_device(entry->d_name);
  if (folder) closedir(folder);
  if (source_count == FIRST_DEVICE) return;
  say_ready();

  for (;; wait_for_keys()) {
    add_new_devices(watch);
    for (int i = source_count - 1; i >= FIRST_DEVICE; i--) {
      if (read_keys(sources[i].fd)) continue;
      // Unplugged with a key down: its release will never come.
      close(sources[i].fd);
      sources[i] = sources[--source_count];
      release_all();
    }
  }
}

int main(int argc, char **argv) {
  if (argc != 2 || !read_hotkey(argv[1])) {
    fprintf(stderr, "Usage: linux-key-listener HOTKEY, such as F8 or Control+Super\n");
    return 2;
  }
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody listens to us any more
  start_timer();
  listen_to_x();
  listen_to_devices();
  say("NO_PERMISSION");
  return 0;
}
