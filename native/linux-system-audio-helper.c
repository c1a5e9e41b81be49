// libraries: libpulse
//
// Hears what the desktop plays, whichever output it plays on.
//
//   linux-system-audio-helper probe      tells as JSON what is possible here
//   linux-system-audio-helper grant      tells as JSON whether it may listen; nobody has to be asked
//   linux-system-audio-helper start      until it is ended: signed 16-bit mono samples at 24,000 Hz
//
// What happens while it listens is told on standard error, as JSON:
//
//   {"type":"start"}                                       the first samples are there
//   {"type":"error","code":"capture_failed","message":…}   and it ends

#include <limits.h>
#include <pulse/pulseaudio.h>
#include <signal.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>

static const pa_sample_spec FORMAT = {PA_SAMPLE_S16LE, 24000, 1};
enum { PIECE = 24000 * 2 / 25 };  // 40 ms

static const char *command;
static pa_context *sound;
static pa_stream *stream;
static char *output;
static bool is_heard;

static void leave(const char *error) {
  if (!strcmp(command, "grant")) {
    printf("{\"granted\":%s,\"restoreToken\":\"%s\"}\n", error ? "false" : "true", error ? "" : "monitor");
  } else if (!error) {
    puts("{\"ok\":true,\"supportsPersistMode\":true,\"supportsRestoreToken\":true,\"supportsSystemAudio\":true,"
         "\"supportsNativeCapture\":true,\"source\":\"pulse-monitor\"}");
  } else if (!strcmp(command, "probe")) {
    printf("{\"ok\":false,\"error\":\"%s\"}\n", error);
  } else {
    fprintf(stderr, "{\"type\":\"error\",\"code\":\"capture_failed\",\"message\":\"%s\"}\n", error);
    exit(1);
  }
  exit(0);
}

static void fail(void) { leave(pa_strerror(pa_context_errno(sound))); }

static void take_samples(pa_stream *from, size_t length, void *unused) {
  (void)unused;
  const void *samples;
  while (pa_stream_peek(from, &samples, &length) == 0 && length > 0) {
    if (!is_heard) fputs("{\"type\":\"start\"}\n", stderr);
    is_heard = true;
    if (samples && (fwrite(samples, 1, length, stdout) < length || fflush(stdout))) exit(0);  // nobody listens
    pa_stream_drop(from);
  }
}

static void follow_stream(pa_stream *changed, void *unused) {
  (void)unused;
  if (changed != stream) return;
  pa_stream_state_t state = pa_stream_get_state(changed);
  if (state == PA_STREAM_READY && strcmp(command, "start")) leave(NULL);
  if (state != PA_STREAM_FAILED) return;
  if (!is_heard) fail();
  // Its output is gone, such as a headset that was unplugged. The server tells which one it plays on now.
  free(output);
  output = NULL;
}

static void listen_to_output(void) {
  if (stream) {
    pa_stream *former = stream;
    stream = NULL;
    pa_stream_disconnect(former);
    pa_stream_unref(former);
  }
  stream = pa_stream_new(sound, "Meeting audio", &FORMAT, NULL);
  pa_stream_set_state_callback(stream, follow_stream, NULL);
  pa_stream_set_read_callback(stream, take_samples, NULL);
  const pa_buffer_attr pieces = {-1, -1, -1, -1, PIECE};
  // The server would move it from an output that is gone to the microphone.
  pa_stream_flags_t flags = PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE;
  char monitor[PATH_MAX];
  snprintf(monitor, sizeof monitor, "%s.monitor", output);
  if (pa_stream_connect_record(stream, monitor, &pieces, flags) < 0) fail();
}

static void take_server(pa_context *from, const pa_server_info *server, void *unused) {
  (void)from, (void)unused;
  const char *now = server && server->default_sink_name ? server->default_sink_name : "";
  if (output && !strcmp(output, now)) return;
  free(output);
  output = strdup(now);
  listen_to_output();
}

static void ask_server(pa_context *from, pa_subscription_event_type_t event, uint32_t id, void *unused) {
  (void)event, (void)id, (void)unused;
  pa_operation_unref(pa_context_get_server_info(from, take_server, NULL));
}

static void follow_sound(pa_context *changed, void *unused) {
  (void)unused;
  pa_context_state_t state = pa_context_get_state(changed);
  if (state == PA_CONTEXT_FAILED) fail();
  if (state != PA_CONTEXT_READY) return;
  pa_context_set_subscribe_callback(changed, ask_server, NULL);
  pa_operation_unref(pa_context_subscribe(changed, PA_SUBSCRIPTION_MASK_SERVER, NULL, NULL));
  ask_server(changed, 0, 0, NULL);
}

int main(int argc, char **argv) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody listens to us any more
  command = argc > 1 ? argv[1] : "";
  if (strcmp(command, "probe") && strcmp(command, "grant") && strcmp(command, "start")) {
    fputs("probe, grant or start\n", stderr);
    return 2;
  }
  pa_mainloop *loop = pa_mainloop_new();
  sound = pa_context_new(pa_mainloop_get_api(loop), "Vorlen");
  pa_context_set_state_callback(sound, follow_sound, NULL);
  if (pa_context_connect(sound, NULL, PA_CONTEXT_NOFLAGS, NULL) < 0) fail();
  return pa_mainloop_run(loop, NULL) < 0;
}
