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
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <libgen.h>
#include <limits.h>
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

enum { MOST_PARTS = 8, MOST_DEVICES = 64, DEVICE_NAME = 300, SIGN_OF_LIFE_S = 10 };

// ------------------------------------------------------------------------------------------- the hotkey

static const int MODIFIERS[] = {KEY_LEFTCTRL,  KEY_LEFTSHIFT,  KEY_LEFTALT,  KEY_LEFTMETA,
                                KEY_RIGHTCTRL, KEY_RIGHTSHIFT, KEY_RIGHTALT, KEY_RIGHTMETA};

// For each key, the parts of the hotkey that it serves, a bit each.
static unsigned char serves[KEY_CNT];
static unsigned char all_parts;

// The application's own table has a line for each name: X11's name, and the kernel's codes of the keys that it means.
static FILE *open_names(void) {
  char path[PATH_MAX] = {0};
  if (readlink("/proc/self/exe", path, sizeof path - 1) < 0) return NULL;
  return fopen(strcat(dirname(dirname(path)), "/keys.txt"), "r");
}

static bool read_part(FILE *names, const char *part, int number) {
  char line[80], name[40];
  int codes[2];
  rewind(names);
  while (fgets(line, sizeof line, names)) {
    int count = sscanf(line, "%39s %*s %d %d", name, &codes[0], &codes[1]) - 1;
    if (strcasecmp(name, part)) continue;
    for (int i = 0; i < count; i++) serves[codes[i]] |= 1 << number;
    return true;
  }
  return false;
}

static bool read_hotkey(char *hotkey) {
  char *end = hotkey;
  for (char *at = hotkey; *at; at++) {
    if (*at != ' ') *end++ = *at;
  }
  *end = 0;

  FILE *names = open_names();
  if (!names) return false;
  int number = 0;
  for (char *part = strtok(hotkey, "+"); part; part = strtok(NULL, "+"), number++) {
    if (number == MOST_PARTS || !read_part(names, part, number)) return false;
    all_parts |= 1 << number;
  }
  fclose(names);
  return number > 0;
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
    if (MODIFIERS[i] == code) return true;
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
enum { PASTE_MARK = 8, LONGEST_PASTE_MS = 1000 };
static int paste_keyboard;
static Time paste_began; // 0 between pastes

// A helper that was ended in the middle leaves no second mark.
static bool is_pasting(Time now) {
  return paste_began && now - paste_began < LONGEST_PASTE_MS;
}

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
        paste_began = is_pasting(key->time) ? 0 : key->time;
      } else if (!is_pasting(key->time) || key->sourceid != paste_keyboard) {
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
