"""The web pages inside the windows: their files, their road to the main process, navigation, the microphone.

All pages are served from one folder under one origin. Their road to the main process is the origin's folder
`/port/`: a page posts frames to `send`, and waits at `next` for what it is sent. Only the scripts that the main
process gives to a page know the key that opens it.
"""

import contextlib
import itertools
import mimetypes
import os
import subprocess

import cairo
from gi.repository import Gio, GLib, Soup, WebKit2

from . import choices, compositor
from .pipe import Later, after, callback, command, emit, log, log_failure

ORIGIN = 'vorlen://app'
FRAME_MS = 16
LONGEST_FRAME_MS = 200  # see `compositor`

# WebKit waits for the sound server without end when that dies at the wrong moment. No other work of a page takes so long.
PATIENCE_S = 10
# While somebody waits for a page. To come back for its next message takes it a moment, whatever it then does.
HURRY_MS = 2000

# A foreign frame would share what the application's own page may reach.
NO_FRAMES = "frame-src 'none'; object-src 'none'"

# The application opens two windows at once when it starts. To start a page's process takes far longer than to load
# the page, so theirs are started first of all.
_spare_pages = {}
START_MS = 20_000

_folder = None
_context = None
_settings = {}  # of pages that the graphics card draws, and of flat ones, which have nothing to see through
_pages = {}
_numbers = itertools.count()


def configure(folder, profile, disk_is_full, developer):
    """The folder of the built pages, and the one that keeps their settings. Developers may look into the pages."""
    global _folder, _context
    _folder = os.path.realpath(folder)
    # Without a graphics card the processor draws, and more threads spend their time waiting for each other.
    os.environ.setdefault('LP_NUM_THREADS', '2')
    # To paint small windows a graphics card takes more memory than it saves time.
    os.environ.setdefault('WEBKIT_SKIA_ENABLE_CPU_RENDERING', '1')
    if disk_is_full:
        _draw_without_cache()
    storage = WebKit2.WebsiteDataManager(
        base_data_directory=profile, base_cache_directory=os.path.join(profile, 'cache')
    )
    _context = WebKit2.WebContext(website_data_manager=storage, process_swap_on_cross_site_navigation_enabled=True)
    _context.set_cache_model(WebKit2.CacheModel.DOCUMENT_VIEWER)
    _context.set_sandbox_enabled(_can_sandbox())
    _open_way_to_sound()
    security = _context.get_security_manager()
    security.register_uri_scheme_as_secure('vorlen')
    security.register_uri_scheme_as_cors_enabled('vorlen')
    _context.register_uri_scheme('vorlen', _serve)
    _context.connect('download-started', callback(lambda _, download: download.cancel()))
    for is_flat in (False, True):
        _settings[is_flat] = _make_settings(developer, is_flat)
        _spare_pages[is_flat] = Page(is_flat)
    after(START_MS, _end_spare_pages)


def _end_spare_pages():
    """A start at login opens one window only."""
    while _spare_pages:
        _spare_pages.popitem()[1].destroy()


def _draw_without_cache():
    """Mesa writes its cache into the memory of a file, and on a full disk that ends the page."""
    os.environ['MESA_SHADER_CACHE_DISABLE'] = 'true'


def _can_sandbox():
    """Where the system forbids it, WebKit would end this whole program at the first page."""
    try:
        subprocess.run(['bwrap', '--unshare-all', '--ro-bind', '/', '/', 'true'], capture_output=True, check=True)
        return True
    except (OSError, subprocess.CalledProcessError) as error:
        reason = getattr(error, 'stderr', b'').decode() or str(error)
        log('warn', 'Pages run without a sandbox', reason=reason)
        return False


def _open_way_to_sound():
    """Into the sandbox comes the folder of the sound server's socket: the socket itself is another one after a restart,
    and may not be there yet."""
    kind, _, socket = os.environ.get('PULSE_SERVER', '').partition(':')
    if kind == 'unix':
        os.environ['PULSE_SERVER'] = socket  # with its kind, WebKit would put the socket there
    else:
        socket = os.path.join(GLib.get_user_runtime_dir(), 'pulse', 'native')
    folder = os.path.dirname(socket)
    with contextlib.suppress(OSError):
        os.makedirs(folder, 0o700, exist_ok=True)
    _context.add_path_to_sandbox(folder, False)


class Page(WebKit2.WebView):
    """A page that can live without a window on the screen.

    WebKit opens the microphone and draws only in a view that is mapped. `live_unseen` maps the view alone, inside a
    window that X never shows; GTK then never asks it to draw, so the frames that the page waits for are drawn here.
    """

    def __init__(self, is_flat):
        policies = WebKit2.WebsitePolicies(autoplay=WebKit2.AutoplayPolicy.ALLOW)
        super().__init__(web_context=_context, website_policies=policies, settings=_settings[is_flat])
        self.window = None
        self.wanted = None  # the address it was told to load
        self.has_process = False
        self.has_drawn = False
        self.waiting = None  # the request at `next`
        self.outbox = []
        self._patience = None
        self.decisions = {}
        self._draws_unseen = False
        self._overdue = None  # the timer of a frame that is awaited
        self.is_cut_away = False  # the window is on the screen, but has no place there
        self._picture = None
        for signal, listener in {
            'load-changed': self._on_load_changed,
            'load-failed': self._on_load_failed,
            'web-process-terminated': self._on_process_gone,
            'decide-policy': self._on_decide_policy,
            'create': self._on_create,
            'close': lambda _: emit('window', window=self.window, event='closing'),
            'permission-request': self._on_permission_request,
            'draw': self._on_draw,
            'notify::uri': self._on_address,
            'button-press-event': lambda *_: self.ask_for_life(),
            'show-option-menu': choices.show,
        }.items():
            self.connect(signal, callback(listener))
        self.show()
        self.load_uri('about:blank')  # starts the process

    def belong_to(self, window, key, scripts, unthrottled):
        self.window = window
        self.key = key
        self.unthrottled = unthrottled
        for script in scripts:
            self._add_script(**script)
        _pages[window] = self

    def load(self, address):
        self.wanted = address
        if self.has_process:
            self.load_uri(address)

    def _add_script(self, source, world=None):
        where = [WebKit2.UserContentInjectedFrames.TOP_FRAME, WebKit2.UserScriptInjectionTime.START]
        own = [f'{ORIGIN}/*']
        if world:
            script = WebKit2.UserScript.new_for_world(source, *where, world, own, None)
        else:
            script = WebKit2.UserScript.new(source, *where, own, None)
        self.get_user_content_manager().add_script(script)

    def tell(self, event, **payload):
        if self.wanted:
            emit('page', window=self.window, event=event, **payload)

    # ------------------------------------------------------------------------------------ without a window

    def live_unseen(self, width, height):
        if self.has_drawn and not self.unthrottled:
            self.unmap()
            return
        for holder in (self.get_toplevel(), self.get_parent()):
            holder.set_mapped(True)  # only GTK's own note: without it no wish to draw comes through
        self.map()
        allocation = self.get_allocation()
        allocation.width, allocation.height = width, height
        self.size_allocate(allocation)

    def _is_seen(self):
        return self.get_window().is_viewable() and not self.is_cut_away

    def do_queue_draw_region(self, region):
        if self._is_seen():
            WebKit2.WebView.do_queue_draw_region(self, region)
            self._overdue = self._overdue or GLib.timeout_add(LONGEST_FRAME_MS, callback(self._on_overdue))
        elif not self._draws_unseen:
            self._draws_unseen = True
            GLib.timeout_add(FRAME_MS, callback(self._draw_unseen))

    def _on_draw(self, *_):
        if self._overdue:
            GLib.source_remove(self._overdue)
            self._overdue = None

    def _on_overdue(self):
        self._overdue = None
        if self.get_mapped():
            compositor.say_frame_was_shown(self.get_toplevel().get_window())

    def _draw_unseen(self):
        self._draws_unseen = False
        if self.get_mapped() and not self._is_seen():
            self.get_preferred_size()  # GTK refuses to draw what it hasn't measured
            self.size_allocate(self.get_allocation())
            self.draw(cairo.Context(cairo.ImageSurface(cairo.FORMAT_ARGB32, 1, 1)))

    def stand_in(self, picture):
        """Shows a picture of the page until that has drawn again."""

        def paint(_, context):
            context.set_source_surface(picture)
            context.paint()

        self._picture = self.connect_after('draw', callback(paint))

    def drawn(self):
        self.has_drawn = True
        if self._picture:
            self.disconnect(self._picture)
            self._picture = None

    # ---------------------------------------------------------------------------------- loading and leaving

    def _begin(self):
        self.has_process = True
        if self.wanted:
            self.load_uri(self.wanted)

    def _on_address(self, *_):
        if self.is_own():
            # A transcription server that people configure knows nothing of browsers and their origins. WebKit lets the
            # whole process read it, hence NO_FRAMES.
            self.set_cors_allowlist(['http://*/*', 'https://*/*'])
        self.tell('address', address=self.get_uri() or '')

    def _on_load_changed(self, _, event):
        if not self.has_process:
            if event == WebKit2.LoadEvent.FINISHED:
                self._begin()
        elif event == WebKit2.LoadEvent.STARTED:
            self.tell('started')
        elif event == WebKit2.LoadEvent.COMMITTED:
            self.wait_for(None)
            self.outbox.clear()
        elif event == WebKit2.LoadEvent.FINISHED:
            response = self.get_main_resource() and self.get_main_resource().get_response()
            self.tell('finished', status=response.get_status_code() if response else 0)

    def _on_load_failed(self, _, event, address, error):
        self.tell('failed', code=error.code, description=error.message, address=address)
        return True

    def _on_process_gone(self, _, reason):
        self.wait_for(None)
        if reason == WebKit2.WebProcessTerminationReason.CRASHED:
            _draw_without_cache()  # which may have ended it
        if self.has_process:
            self.tell('gone', reason=reason.value_nick)
        else:
            self._begin()

    def _on_decide_policy(self, _, decision, kind):
        if kind == WebKit2.PolicyDecisionType.RESPONSE:
            return False
        address = decision.get_navigation_action().get_request().get_uri()
        if kind == WebKit2.PolicyDecisionType.NEW_WINDOW_ACTION:
            decision.ignore()
            self.tell('windowRefused', address=address)
            return True
        if address == self.wanted or not self.has_process:
            return False
        number = next(_numbers)
        self.decisions[number] = decision
        self.tell('navigating', address=address, decision=number)
        return True

    def _on_create(self, _, action):
        self.tell('windowRefused', address=action.get_request().get_uri())

    def _on_permission_request(self, _, request):
        """The application's own page may hear, and know the devices' names. Nothing else is granted."""
        hears = isinstance(request, WebKit2.UserMediaPermissionRequest) and not request.get_property('is-for-video-device')
        if self.is_own() and (hears or isinstance(request, WebKit2.DeviceInfoPermissionRequest)):
            request.allow()
        else:
            request.deny()
        return True

    def is_own(self):
        return (self.get_uri() or '').startswith(f'{ORIGIN}/')

    def wait_for(self, request):
        """The page asks for what comes next; without a request it is a new page, or none."""
        self.waiting = request
        if self._patience:
            GLib.source_remove(self._patience)
            self._patience = None

    def deliver(self):
        if self.waiting and self.outbox:
            _respond(self.waiting, b''.join(self.outbox))
            self.waiting = None
            self.outbox.clear()
            self._patience = GLib.timeout_add_seconds(PATIENCE_S, callback(self._end_hanging))

    def ask_for_life(self):
        """Whoever opens or clicks a window that hangs is not to wait for good."""
        self.outbox.append(b'')
        self.deliver()

    def hurry(self):
        """Somebody waits for this page."""
        self.ask_for_life()
        patience = self._patience
        if patience and not self.is_loading():
            after(HURRY_MS, lambda: patience == self._patience and self._end_hanging())

    def _end_hanging(self):
        self.wait_for(None)
        if self.get_inspector().get_web_view():
            return  # a developer may have halted it
        log('warn', 'A page hung and is ended', address=self.get_uri())
        self.terminate_web_process()


def _make_settings(developer, is_flat):
    settings = WebKit2.Settings(
        enable_media_stream=True,
        enable_webaudio=True,
        enable_page_cache=False,
        enable_developer_extras=developer,
        enable_write_console_messages_to_stdout=developer,
    )
    if is_flat:  # where the processor stands in for the card, each new effect stops a page for up to a second
        settings.set_hardware_acceleration_policy(WebKit2.HardwareAccelerationPolicy.NEVER)
    features = WebKit2.Settings.get_all_features()
    for feature in (features.get(index) for index in range(features.get_length())):
        if feature.get_identifier().startswith('HiddenPage'):  # they slow down the timers of hidden pages
            settings.set_feature_enabled(feature, False)
    return settings


def open_for(window, is_flat, **options):
    page = _spare_pages.pop(is_flat, None) or Page(is_flat)
    page.belong_to(window, **options)
    return page


def find(window):
    return _pages[window]


def forget(window):
    page = _pages.pop(window, None)
    if page:
        page.wait_for(None)


@command('ping')
def ping():
    """The answer comes by way of WebKit's network process: while that hangs, pages neither load nor hear."""
    for page in _pages.values():
        if page.get_toplevel().get_visible():
            page.ask_for_life()
    answer = Later()
    cookies = _context.get_website_data_manager().get_cookie_manager()
    cookies.get_accept_policy(None, callback(lambda *_: answer.give()))
    return answer


@command('page.load')
def load(window, address):
    _pages[window].load(address)


@command('page.hurry')
def hurry(window):
    page = _pages.get(window)
    if page:
        page.hurry()


@command('page.reload')
def reload(window):
    _pages[window].reload()


@command('page.rest')
def rest(window):
    page = _pages[window]

    def taken(_, result):
        picture = page.get_snapshot_finish(result)
        if not page.get_toplevel().get_visible():  # nobody has opened it meanwhile
            page.stand_in(picture)
            page.terminate_web_process()

    page.get_snapshot(WebKit2.SnapshotRegion.VISIBLE, WebKit2.SnapshotOptions.NONE, None, callback(taken))


@command('page.decide')
def decide(window, decision, allow):
    page = _pages[window]
    held = page.decisions.pop(decision)
    if not allow:
        held.ignore()
        return
    page.set_cors_allowlist([])  # for the process of the page that comes; see `_on_address`
    held.use()


@command('page.run')
def run(window, script):
    """Answers the value as JSON text."""
    answer = Later()

    def finished(page, result):
        try:
            value = page.call_async_javascript_function_finish(result)
        except GLib.Error as error:
            answer.fail(error.message)
        else:
            answer.give(None if value.is_undefined() else value.to_json(0))

    _pages[window].call_async_javascript_function(
        f'return (\n{script}\n)', -1, None, None, None, None, callback(finished)
    )
    return answer


@command('page.send')
def send(window, frame):
    page = _pages.get(window)
    if page:
        page.outbox.append(frame)
        page.deliver()


# ------------------------------------------------------------------------------------------ what pages request


def _serve(request):
    try:
        path = request.get_path()
        if path.startswith('/port/'):
            _serve_port(request, path)
        else:
            _serve_file(request, path)
    except Exception as error:  # without an answer the page would wait forever
        log_failure(f'The request for {request.get_uri()} failed')
        request.finish_error(GLib.Error(str(error)))


def _serve_port(request, path):
    page = request.get_web_view()
    if not isinstance(page, Page) or request.get_http_headers().get_one('X-Port-Key') != page.key:
        _respond(request, b'', status=403)
    elif path == '/port/next':
        page.wait_for(request)
        page.deliver()
    elif path == '/port/send':
        page.tell('message', address=page.get_uri(), frame=_body(request))
        _respond(request, b'')
    elif path == '/port/drawn':
        page.drawn()
        page.tell('drawn')
        if not page.get_toplevel().get_visible():
            page.live_unseen(*page.get_toplevel().get_size())
        _respond(request, b'')


def _body(request):
    stream = request.get_http_body()
    parts = []
    while stream and (part := stream.read_bytes(1 << 24, None)).get_size():
        parts.append(part.get_data())
    return b''.join(parts)


def _serve_file(request, path):
    file = os.path.realpath(os.path.join(_folder, GLib.uri_unescape_string(path, None).lstrip('/')))
    if not file.startswith(_folder + os.sep) or not os.path.isfile(file):
        _respond(request, b'Not found', status=404)
        return
    with open(file, 'rb') as content:
        _respond(request, content.read(), mimetypes.guess_type(file)[0])


def _respond(request, content, content_type=None, status=200):
    stream = Gio.MemoryInputStream.new_from_bytes(GLib.Bytes.new(content))
    response = WebKit2.URISchemeResponse.new(stream, len(content))
    response.set_status(status, None)
    if content_type:
        response.set_content_type(content_type)  # for what the page loads
        headers = Soup.MessageHeaders.new(Soup.MessageHeadersType.RESPONSE)
        headers.append('Content-Type', content_type)  # for what it fetches
        headers.append('Content-Security-Policy', NO_FRAMES)
        response.set_http_headers(headers)
    request.finish_with_response(response)
