// libraries: x11 xtst
//
// Sends one synthetic keystroke to the focused window and ends.
//
//   linux-fast-paste [--window ID] [KEYS]      through the X server
//   linux-fast-paste --uinput [KEYS]           through a virtual keyboard of the kernel
//   linux-fast-paste --media-play-pause
//   linux-fast-paste --target                  sends nothing: prints the kernel's code of the key that writes "v", and
//                                              the focused window's id (0: none has the focus), process id, class, and
//                                              the X server's time of what was last typed or clicked in it (0: unknown)
//
// KEYS: --terminal is Ctrl+Shift+V, --shift-insert is Shift+Insert, nothing is Ctrl+V.
// Exit code 0: sent. Anything else: standard error says why.

#include <X11/XF86keysym.h>
#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <errno.h>
#include <fcntl.h>
#include <linux/uinput.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

enum { FIRST_KEY_OF_X = 8, MOST_KEYS = 3 };

// One key in both worlds: the kernel's code, and what it writes in the X server's layout.
typedef struct {
  int code;
  KeySym symbol;
} Key;

static const Key CTRL = {KEY_LEFTCTRL, XK_Control_L};
static const Key SHIFT = {KEY_LEFTSHIFT, XK_Shift_L};
static const Key INSERT = {KEY_INSERT, XK_Insert};
static const Key V = {KEY_V, XK_v};
static const Key PLAY = {KEY_PLAYPAUSE, XF86XK_AudioPlay};

static void pause_ms(long ms) {
  struct timespec time = {ms / 1000, ms % 1000 * 1000000};
  nanosleep(&time, NULL);
}

static int fail(const char *why) {
  fprintf(stderr, "%s\n", why);
  return 1;
}

// Gives a key that the layout leaves unused the symbol; it keeps it, since programs look it up when they please.
static KeyCode lend_key(Display *display, KeySym symbol) {
  int first, last, width;
  XDisplayKeycodes(display, &first, &last);
  KeySym *symbols = XGetKeyboardMapping(display, first, last - first + 1, &width);
  int code = last;
  for (; code >= first; code--) {
    bool used = false;
    for (int i = 0; i < width; i++) used = used || symbols[(code - first) * width + i] != NoSymbol;
    if (!used) break;
  }
  XFree(symbols);
  if (code < first) return 0;
  XChangeKeyboardMapping(display, code, 1, &symbol, 1);
  return code;
}

// The key that writes the symbol in the layout in use (Dvorak has its "v" elsewhere), else in another layout that
// the person has: programs look there too. Russian alone has no "v" at all.
static KeyCode key_for(Display *display, KeySym symbol) {
  XkbStateRec state;
  XkbGetState(display, XkbUseCoreKbd, &state);
  int first, last;
  XDisplayKeycodes(display, &first, &last);
  for (int code = first; code <= last; code++) {
    if (XkbKeycodeToKeysym(display, code, state.group, 0) == symbol) return code;
  }
  KeyCode elsewhere = XKeysymToKeycode(display, symbol);
  return elsewhere ? elsewhere : lend_key(display, symbol);
}

// The kernel knows no letters: where the "v" is, Dvorak has a "k".
static int kernel_code(Display *display, Key key) {
  KeyCode code = display && key.symbol == XK_v ? XKeysymToKeycode(display, XK_v) : 0;
  return code ? code - FIRST_KEY_OF_X : key.code;
}

// One number that a window, or the desktop, tells of itself. Answers whether it does.
static bool property(Display *display, Window window, const char *name, Atom type, unsigned long *value) {
  Atom real_type;
  int format;
  unsigned long count, left;
  unsigned char *data = NULL;
  XGetWindowProperty(display, window, XInternAtom(display, name, False), 0, 1, False, type, &real_type, &format,
                     &count, &left, &data);
  bool is_told = count == 1 && format == 32;
  if (is_told) *value = *(unsigned long *)data;
  if (data) XFree(data);
  return is_told;
}

// None when the keyboard is nobody's.
static Window active_window(Display *display) {
  Window window = None;
  if (property(display, DefaultRootWindow(display), "_NET_ACTIVE_WINDOW", XA_WINDOW, &window)) {
    // GNOME names an empty window of its own while a native one has the keyboard.
    Atom state = XInternAtom(display, "WM_STATE", False);
    unsigned long is_managed;
    return window != None && property(display, window, "WM_STATE", state, &is_managed) ? window : None;
  }
  // Some window managers don't tell.
  int unused;
  XGetInputFocus(display, &window, &unused);
  return window == PointerRoot || window == DefaultRootWindow(display) ? None : window;
}

static int print_target(void) {
  Display *display = XOpenDisplay(NULL);
  if (!display) return fail("No X server answers");
  printf("%d\n", kernel_code(display, V));
  Window window = active_window(display);
  if (window == None) return puts("0") < 0;
  XClassHint hint = {0};
  XGetClassHint(display, window, &hint);
  unsigned long process = 0, last_input = 0;
  property(display, window, "_NET_WM_PID", XA_CARDINAL, &process);
  // Some windows have another one tell this, so that programs that watch them aren't woken by each key.
  Window teller = window;
  property(display, window, "_NET_WM_USER_TIME_WINDOW", XA_WINDOW, &teller);
  property(display, teller, "_NET_WM_USER_TIME", XA_CARDINAL, &last_input);
  printf("%lu\n%lu\n%s\n%lu\n", window, process, hint.res_class ? hint.res_class : "", last_input);
  return 0;
}

// Asks the window manager for the focus, as a task bar would, and waits until it has arrived.
static void activate(Display *display, Window window) {
  if (active_window(display) == window) return;
  XEvent event = {0};
  event.xclient.type = ClientMessage;
  event.xclient.window = window;
  event.xclient.message_type = XInternAtom(display, "_NET_ACTIVE_WINDOW", False);
  event.xclient.format = 32;
  event.xclient.data.l[0] = 2;
  XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask | SubstructureNotifyMask, &event);
  XFlush(display);
  for (int tries = 0; tries < 50 && active_window(display) != window; tries++) pause_ms(10);
}

// Tells our key listener that these keys are no person's: the release of a key that no keyboard has, before and after.
static void mark(Display *display) {
  XTestFakeKeyEvent(display, FIRST_KEY_OF_X, False, CurrentTime);
}

// The dictation key may still be down. A modifier would turn the keystroke into another one, and a key that a program
// holds as its shortcut keeps the whole keyboard from all others.
static void release_held_keys(Display *display) {
  XModifierKeymap *modifiers = XGetModifierMapping(display);
  int most = modifiers->max_keypermod;
  char down[32];
  XQueryKeymap(display, down); // last: who presses the dictation key after it keeps the keystroke from the window
  mark(display);
  for (int code = FIRST_KEY_OF_X; code < 256; code++) {
    bool is_lock = memchr(modifiers->modifiermap + LockMapIndex * most, code, most);
    bool is_down = down[code / 8] & (1 << code % 8);
    // Somebody who speaks on may press it just now.
    bool may_go_down = IsFunctionKey(XkbKeycodeToKeysym(display, code, 0, 0));
    if (!is_lock && (is_down || may_go_down)) XTestFakeKeyEvent(display, code, False, CurrentTime);
  }
  XFreeModifiermap(modifiers);
}

static int send_through_x(const Key *keys, int count, Window window) {
  Display *display = XOpenDisplay(NULL);
  if (!display) return fail("No X server answers");
  int unused;
  if (!XTestQueryExtension(display, &unused, &unused, &unused, &unused)) return fail("The X server has no XTEST");

  KeyCode codes[MOST_KEYS];
  for (int i = 0; i < count; i++) {
    codes[i] = key_for(display, keys[i].symbol);
    if (!codes[i]) return fail("The keyboard layout has no key for this");
  }
  if (window != None) activate(display, window);
  release_held_keys(display);
  for (int i = 0; i < count; i++) XTestFakeKeyEvent(display, codes[i], True, CurrentTime);
  for (int i = count - 1; i >= 0; i--) XTestFakeKeyEvent(display, codes[i], False, CurrentTime);
  mark(display);
  XSync(display, False);
  XCloseDisplay(display);
  return 0;
}

static bool emit(int device, int type, int code, int value) {
  struct input_event event = {.type = type, .code = code, .value = value};
  return write(device, &event, sizeof event) == sizeof event;
}

static int send_through_kernel(const Key *keys, int count) {
  Display *display = XOpenDisplay(NULL);
  int codes[MOST_KEYS];
  for (int i = 0; i < count; i++) codes[i] = kernel_code(display, keys[i]);
  int device = open("/dev/uinput", O_WRONLY | O_NONBLOCK);
  if (device < 0) {
    fprintf(stderr, "/dev/uinput: %s\n", strerror(errno));
    return 1;
  }
  struct uinput_setup setup = {.id = {.bustype = BUS_VIRTUAL}, .name = "Vorlen paste"};
  bool made = ioctl(device, UI_SET_EVBIT, EV_KEY) == 0;
  for (int i = 0; i < count; i++) made = made && ioctl(device, UI_SET_KEYBIT, codes[i]) == 0;
  made = made && ioctl(device, UI_DEV_SETUP, &setup) == 0 && ioctl(device, UI_DEV_CREATE) == 0;
  if (!made) return fail("No virtual keyboard could be made");

  // The compositor opens a new keyboard at its own pace; what comes earlier is lost.
  pause_ms(150);
  bool sent = true;
  for (int i = 0; i < count; i++) sent = sent && emit(device, EV_KEY, codes[i], 1) && emit(device, EV_SYN, 0, 0);
  for (int i = count - 1; i >= 0; i--) {
    sent = sent && emit(device, EV_KEY, codes[i], 0) && emit(device, EV_SYN, 0, 0);
  }
  pause_ms(50);
  ioctl(device, UI_DEV_DESTROY);
  close(device);
  return sent ? 0 : fail("The virtual keyboard took no keys");
}

int main(int argc, char **argv) {
  Key keys[MOST_KEYS] = {CTRL, V};
  int count = 2;
  bool through_kernel = false;
  Window window = None;

  for (int i = 1; i < argc; i++) {
    if (!strcmp(argv[i], "--terminal")) {
      keys[1] = SHIFT, keys[2] = V, count = 3;
    } else if (!strcmp(argv[i], "--shift-insert")) {
      keys[0] = SHIFT, keys[1] = INSERT;
    } else if (!strcmp(argv[i], "--media-play-pause")) {
      keys[0] = PLAY, count = 1;
    } else if (!strcmp(argv[i], "--uinput")) {
      through_kernel = true;
    } else if (!strcmp(argv[i], "--target")) {
      return print_target();
    } else if (!strcmp(argv[i], "--window") && i + 1 < argc) {
      window = strtoul(argv[++i], NULL, 10);
    } else {
      fprintf(stderr, "Unknown argument: %s\n", argv[i]);
      return 2;
    }
  }
  return through_kernel ? send_through_kernel(keys, count) : send_through_x(keys, count, window);
}
