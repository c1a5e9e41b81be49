// libraries: wayland-client
//
// The clipboard of a Wayland desktop that shows it to programs without the focus too, as KDE and sway do.
//
//   linux-wayland-clipboard types [--primary]            prints the formats of what is on it, one a line
//   linux-wayland-clipboard read [--primary] FORMAT…     prints it in these formats
//   linux-wayland-clipboard offer [--primary]            offers what stands on standard input, in all its formats,
//                                                        until somebody copies something else
//
// Each format is a line with its name, a blank and its length, followed by so many bytes. `offer` prints an empty line
// once it can be pasted, and then the format each time that somebody reads it.
// Exit code 0: done. 2: this desktop has no such clipboard. Else standard error says why.

#include <poll.h>
#include <signal.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>
#include <wayland-client.h>

// A program that is silent for so long is asked for nothing more.
enum { NO_CLIPBOARD = 2, MOST_FORMATS = 256, SILENT_MS = 1000 };

// The protocol is called "data control". A request is known by its place in these lists.
static struct wl_interface device_type, source_type, offer_type;
static const struct wl_interface *no_objects[2], *a_source[] = {&source_type}, *an_offer[] = {&offer_type},
                                                 *a_device_of_a_seat[] = {&device_type, &wl_seat_interface};

enum { CREATE_SOURCE, GET_DEVICE };
static const struct wl_message manager_requests[] = {
    {"create_data_source", "n", a_source}, {"get_data_device", "no", a_device_of_a_seat}, {"destroy", "", no_objects}};
enum { SET_SELECTION, SET_PRIMARY_SELECTION = 2 };
static const struct wl_message device_requests[] = {
    {"set_selection", "?o", a_source}, {"destroy", "", no_objects}, {"set_primary_selection", "?o", a_source}};
static const struct wl_message device_events[] = {{"data_offer", "n", an_offer},
                                                  {"selection", "?o", an_offer},
                                                  {"finished", "", no_objects},
                                                  {"primary_selection", "?o", an_offer}};
enum { OFFER };
static const struct wl_message source_requests[] = {{"offer", "s", no_objects}, {"destroy", "", no_objects}};
static const struct wl_message source_events[] = {{"send", "sh", no_objects}, {"cancelled", "", no_objects}};
enum { RECEIVE };
static const struct wl_message offer_requests[] = {{"receive", "sh", no_objects}, {"destroy", "", no_objects}};
static const struct wl_message offer_events[] = {{"offer", "s", no_objects}};

static struct wl_interface manager_type = {"zwlr_data_control_manager_v1", 2, 3, manager_requests, 0, NULL};
static struct wl_interface device_type = {"zwlr_data_control_device_v1", 2, 3, device_requests, 4, device_events};
static struct wl_interface source_type = {"zwlr_data_control_source_v1", 1, 2, source_requests, 2, source_events};
static struct wl_interface offer_type = {"zwlr_data_control_offer_v1", 1, 2, offer_requests, 1, offer_events};

typedef struct {
  char name[256];
  char *bytes;
  size_t length;
} Format;

typedef struct {
  struct wl_proxy *proxy;
  Format formats[MOST_FORMATS];
  int count;
} Content;

static struct wl_display *display;
static struct wl_proxy *manager, *seat;
static bool is_primary;
static Content *selected; // by others

static void leave(const char *why) {
  fprintf(stderr, "%s\n", why);
  exit(1);
}

static Format *add_format(Content *content, const char *name) {
  if (content->count == MOST_FORMATS) leave("There are too many formats");
  Format *format = &content->formats[content->count++];
  snprintf(format->name, sizeof format->name, "%s", name);
  return format;
}

static void hear_format(void *content, struct wl_proxy *offer, const char *name) {
  (void)offer;
  add_format(content, name);
}

static void hear_offer(void *unused, struct wl_proxy *device, struct wl_proxy *offer) {
  (void)unused, (void)device;
  static void (*listeners[])(void) = {(void (*)(void))hear_format};
  Content *content = calloc(1, sizeof *content);
  content->proxy = offer;
  wl_proxy_add_listener(offer, listeners, content);
}

static void select_offer(struct wl_proxy *offer) { selected = offer ? wl_proxy_get_user_data(offer) : NULL; }

static void hear_selection(void *unused, struct wl_proxy *device, struct wl_proxy *offer) {
  (void)unused, (void)device;
  if (!is_primary) select_offer(offer);
}

static void hear_primary_selection(void *unused, struct wl_proxy *device, struct wl_proxy *offer) {
  (void)unused, (void)device;
  if (is_primary) select_offer(offer);
}

static void hear_end(void *unused, struct wl_proxy *proxy) {
  (void)unused, (void)proxy;
  exit(0);
}

static void hear_global(void *unused, struct wl_registry *registry, uint32_t name, const char *type, uint32_t version) {
  (void)unused;
  if (!strcmp(type, manager_type.name) && version >= 2) manager = wl_registry_bind(registry, name, &manager_type, 2);
  if (!strcmp(type, "wl_seat") && !seat) seat = wl_registry_bind(registry, name, &wl_seat_interface, 1);
}

static void hear_loss(void *unused, struct wl_registry *registry, uint32_t name) {
  (void)unused, (void)registry, (void)name;
}

static struct wl_proxy *open_clipboard(void) {
  static const struct wl_registry_listener globals = {hear_global, hear_loss};
  static void (*listeners[])(void) = {(void (*)(void))hear_offer, (void (*)(void))hear_selection,
                                      (void (*)(void))hear_end, (void (*)(void))hear_primary_selection};
  display = wl_display_connect(NULL);
  if (!display) exit(NO_CLIPBOARD);
  wl_registry_add_listener(wl_display_get_registry(display), &globals, NULL);
  wl_display_roundtrip(display);
  if (!manager || !seat) exit(NO_CLIPBOARD);
  struct wl_proxy *device = wl_proxy_marshal_flags(manager, GET_DEVICE, &device_type, 2, 0, NULL, seat);
  wl_proxy_add_listener(device, listeners, NULL);
  wl_display_roundtrip(display);
  return device;
}

// Answers false when the program that it was copied in doesn't go on.
static bool receive(const char *name, Format *format) {
  int ends[2];
  if (pipe(ends) < 0) leave("There is no pipe to be had");
  wl_proxy_marshal_flags(selected->proxy, RECEIVE, NULL, 1, 0, name, ends[1]);
  wl_display_flush(display);
  close(ends[1]);
  struct pollfd ready = {ends[0], POLLIN, 0};
  ssize_t got = -1;
  for (size_t room = 0; poll(&ready, 1, SILENT_MS) > 0; format->length += got) {
    if (format->length == room) format->bytes = realloc(format->bytes, room = room ? 2 * room : 65536);
    got = read(ends[0], format->bytes + format->length, room - format->length);
    if (got <= 0) break;
  }
  close(ends[0]);
  return got == 0;
}

static void print_formats(char **names) {
  for (; *names; names++) {
    Format format = {0};
    if (!receive(*names, &format)) return;
    printf("%s %zu\n", *names, format.length);
    fwrite(format.bytes, 1, format.length, stdout);
    free(format.bytes);
  }
}

static void read_formats(Content *content) {
  char name[sizeof content->formats->name];
  size_t length;
  while (scanf("%255s %zu", name, &length) == 2 && getchar() == '\n') {
    Format *format = add_format(content, name);
    format->length = length;
    format->bytes = malloc(length + 1);
    if (!format->bytes || fread(format->bytes, 1, length, stdin) != length) leave("Its bytes are missing");
  }
}

// Whoever asks may take its time, and another one ask meanwhile.
static void send_format(void *of, struct wl_proxy *source, const char *name, int to) {
  (void)source;
  puts(name);
  Content *content = of;
  if (fork() == 0) {
    for (Format *format = content->formats; format < content->formats + content->count; format++) {
      if (strcmp(format->name, name)) continue;
      for (size_t sent = 0; sent < format->length;) {
        ssize_t part = write(to, format->bytes + sent, format->length - sent);
        if (part <= 0) break;
        sent += part;
      }
      break;
    }
    _exit(0);
  }
  close(to);
}

static void offer(struct wl_proxy *device, Content *content) {
  static void (*listeners[])(void) = {(void (*)(void))send_format, (void (*)(void))hear_end};
  struct wl_proxy *source = NULL;
  if (content->count) {
    source = wl_proxy_marshal_flags(manager, CREATE_SOURCE, &source_type, 1, 0, NULL);
    wl_proxy_add_listener(source, listeners, content);
  }
  for (int i = 0; i < content->count; i++) {
    wl_proxy_marshal_flags(source, OFFER, NULL, 1, 0, content->formats[i].name);
  }
  wl_proxy_marshal_flags(device, is_primary ? SET_PRIMARY_SELECTION : SET_SELECTION, NULL, 2, 0, source);
  wl_display_roundtrip(display);
  puts("");
  while (source && wl_display_dispatch(display) >= 0) continue;
}

int main(int argc, char **argv) {
  const char *command = argc > 1 ? argv[1] : "";
  char **names = argv + (argc > 1 ? 2 : 1);
  is_primary = *names && !strcmp(*names, "--primary");
  if (is_primary) names++;

  if (!strcmp(command, "offer")) {
    static Content ours;
    read_formats(&ours);
    setlinebuf(stdout);
    signal(SIGPIPE, SIG_IGN); // whoever started us may end before
    signal(SIGCHLD, SIG_IGN);
    offer(open_clipboard(), &ours);
    return 0;
  }
  open_clipboard();
  if (!selected) return 0;
  if (!strcmp(command, "read")) print_formats(names);
  else for (int i = 0; i < selected->count; i++) puts(selected->formats[i].name);
  return 0;
}
