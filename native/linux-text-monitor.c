// libraries: atspi-2 gobject-2.0
//
//   linux-text-monitor
//
// Reads standard input to its end, looks at what has the focus, and writes one of these lines:
//
//   INITIAL_VALUE         a text field
//   NO_ELEMENT            nothing that tells of itself
//   NO_VALUE              something without a text that can be changed
//
// Then it watches the text field until this program is ended, and tells each new text:
//
//   CHANGED_B64:BASE64    in UTF-8
//
//   linux-text-monitor --look
//
// Reads nothing, watches nothing, and writes READ_ONLY if what has the focus is a text that nobody can change.

#include <atspi/atspi.h>
#include <signal.h>
#include <stdbool.h>
#include <stdio.h>
#include <sys/prctl.h>

// A change often comes in two parts: what was marked goes, and what is typed comes.
enum { SETTLE_MS = 50 };

typedef struct {
  AtspiAccessible *element;
  char *text;
  guint timer;
} Field;

static void say(const char *line) {
  puts(line);
  fflush(stdout);
}

static bool has_state(AtspiAccessible *element, AtspiStateType state) {
  AtspiStateSet *states = atspi_accessible_get_state_set(element);
  bool has = states && atspi_state_set_contains(states, state);
  g_clear_object(&states);
  return has;
}

// The element below this one that has the focus. What isn't shown can't have it.
static AtspiAccessible *find_focused(AtspiAccessible *element) {
  if (has_state(element, ATSPI_STATE_FOCUSED)) return g_object_ref(element);
  if (!has_state(element, ATSPI_STATE_SHOWING)) return NULL;
  int count = atspi_accessible_get_child_count(element, NULL);
  AtspiAccessible *found = NULL;
  for (int i = 0; i < count && !found; i++) {
    AtspiAccessible *child = atspi_accessible_get_child_at_index(element, i, NULL);
    if (child) found = find_focused(child);
    g_clear_object(&child);
  }
  return found;
}

static bool is_field(AtspiAccessible *element) {
  return element && (has_state(element, ATSPI_STATE_EDITABLE) ||
                     atspi_accessible_get_role(element, NULL) == ATSPI_ROLE_TEXT);
}

// A text field, if several claim to have the focus: a desktop may take its whole screen for a window that always has it.
static AtspiAccessible *find_focused_of_desktop(void) {
  AtspiAccessible *desktop = atspi_get_desktop(0);
  AtspiAccessible *found = NULL;
  int programs = atspi_accessible_get_child_count(desktop, NULL);
  for (int i = 0; i < programs && !is_field(found); i++) {
    AtspiAccessible *program = atspi_accessible_get_child_at_index(desktop, i, NULL);
    int windows = program ? atspi_accessible_get_child_count(program, NULL) : 0;
    for (int j = 0; j < windows && !is_field(found); j++) {
      AtspiAccessible *window = atspi_accessible_get_child_at_index(program, j, NULL);
      AtspiAccessible *focused = window && has_state(window, ATSPI_STATE_ACTIVE) ? find_focused(window) : NULL;
      if (!found || is_field(focused)) g_set_object(&found, focused);
      g_clear_object(&focused);
      g_clear_object(&window);
    }
    g_clear_object(&program);
  }
  g_object_unref(desktop);
  return found;
}

// NULL when there is none.
static char *read_text(AtspiAccessible *element) {
  AtspiText *text = atspi_accessible_get_text_iface(element);
  if (!text) return NULL;
  char *content = atspi_text_get_text(text, 0, atspi_text_get_character_count(text, NULL), NULL);
  g_object_unref(text);
  return content;
}

static gboolean tell(void *data) {
  Field *field = data;
  field->timer = 0;
  char *text = read_text(field->element);
  if (!text) atspi_event_quit();
  else if (g_strcmp0(text, field->text) != 0) {
    char *encoded = g_base64_encode((guchar *)text, strlen(text));
    printf("CHANGED_B64:%s\n", encoded);
    fflush(stdout);
    g_free(encoded);
  }
  g_free(field->text);
  field->text = text;
  return G_SOURCE_REMOVE;
}

static void hear(AtspiEvent *event, void *data) {
  Field *field = data;
  if (event->source == field->element && !field->timer) field->timer = g_timeout_add(SETTLE_MS, tell, field);
  g_boxed_free(ATSPI_TYPE_EVENT, event);
}

// Other things without a text of their own, such as a cell of a table, may still take one.
static bool is_read_only(AtspiAccessible *element) {
  return is_field(element) && !has_state(element, ATSPI_STATE_EDITABLE);
}

int main(int count, char **arguments) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody listens to us any more
  if (count > 1 && g_str_equal(arguments[1], "--look")) {
    AtspiAccessible *focused = atspi_init() > 1 ? NULL : find_focused_of_desktop();
    if (is_read_only(focused)) say("READ_ONLY");
    return 0;
  }
  while (getchar() != EOF) continue;
  Field field = {0};
  if (atspi_init() > 1 || !(field.element = find_focused_of_desktop())) {
    say("NO_ELEMENT");
    return 0;
  }
  if (!has_state(field.element, ATSPI_STATE_EDITABLE) || !(field.text = read_text(field.element))) {
    say("NO_VALUE");
    return 0;
  }
  AtspiEventListener *listener = atspi_event_listener_new(hear, &field, NULL);
  atspi_event_listener_register(listener, "object:text-changed", NULL);
  say("INITIAL_VALUE");
  atspi_event_main();
  return 0;
}
