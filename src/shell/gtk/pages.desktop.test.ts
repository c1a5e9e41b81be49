/*
 * Opens pages in real windows and checks what crosses the border between a page and its host:
 * scripts, messages, requests, navigation, the microphone and stored settings. Tests usually get a
 * loaded, hidden window from open(), hand source text to page.run and compare the value that comes
 * back, or look at what the host received in stage.messages. The stage is shared, and some tests
 * compare stage.messages as a whole, so they count on that list being empty when they begin. Where
 * an effect arrives later than the call that caused it, the tests poll.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { shareStage } from '../../../test/shareStage.ts';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import type { ShellWindow, WindowOptions } from '../contract.ts';

/**
 * The policy of index.html lets in scripts and connections of its own origin and nothing inline,
 * so its second script must not run. open.html has no policy in its text, so tests that need to
 * reach another address from one of our pages go there first.
 */
const pages = {
  'index.html': `<!doctype html><title>Page</title>
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'self'; connect-src 'self'">
    <script type="module" src="/assets/main.js"></script><script>globalThis.inline = true</script>`,
  'assets/main.js': `import { answer } from './part.js';
    const { later } = await import('./later.js');
    globalThis.result = [answer, later, globalThis.inline, typeof window.webkit, typeof bridge, isSecureContext];`,
  'assets/part.js': 'export const answer = 42;',
  'assets/later.js': `export const later = 'later';`,
  'open.html': '<!doctype html><title>Without a policy</title>',
};

const speech = join(import.meta.dirname, '../../../test/fixtures/speech/samples/01.wav');

/**
 * Assigned once the stage is open, so it can be read inside tests and the helpers they call, but
 * not while the module loads.
 */
let stage: TestShell;
shareStage(
  () => openTestShell(pages, { width: 800, height: 600 }),
  (opened) => {
    stage = opened;
  },
);

/**
 * Gives back a window only after its page has loaded, so page.run finds a document to work in. The
 * options are spread last and can therefore override the size and even the hidden state.
 */
async function open(options: Partial<WindowOptions> = {}): Promise<ShellWindow> {
  const window = stage.shell.windows.create({ width: 300, height: 200, show: false, ...options });
  await window.page.load();
  return window;
}

// The third value is null because the inline script is blocked: globalThis.inline stays undefined,
// and undefined within an array comes back from page.run as null. The two typeof values show that
// the page sees the bridge but not the engine's own window.webkit.
test('the page runs its modules under its own policy, and knows nothing of its host', async () => {
  const { page } = await open();
  // main.js waits for a dynamic import before it sets the result, so the value may be missing for
  // a moment after the load.
  await expect
    .poll(() => page.run('globalThis.result'))
    .toEqual([42, 'later', null, 'undefined', 'object', true]);
});

test('values cross as they are, in both directions', async () => {
  const { page } = await open();
  // Fifty million bytes, all 7 but for a 9 at the last index, 49,999,999. The length and both ends
  // together show that nothing was cut off on the way there or back.
  const size = 50_000_000;
  // The stage answers these requests with their first argument, so each value makes a round trip.
  // The list is turned into strings inside the page, because an undefined in it would otherwise
  // reach the test as null.
  const answer = await page.run(`(async () => {
    const bytes = new Uint8Array(${size}).fill(7);
    bytes[${size - 1}] = 9;
    const back = await bridge.request('big', [bytes]);
    const list = await bridge.request('list', [[undefined, null, NaN, -Infinity, 'ä€😀', { $bytes: [0, 1], gone: undefined }]]);
    const nothing = await bridge.request('nothing', []);
    return [back.length, back[0], back[${size - 1}], list.map(String), Object.keys(list[5]), nothing === undefined];
  })()`);
  // An undefined entry of an array survives, while a property that is undefined is dropped, so
  // only $bytes is left of the object's keys. That object also shows that a plain property called
  // $bytes is not mistaken for binary data.
  expect(answer).toEqual([
    ...[size, 7, 9],
    ...[['undefined', 'null', 'NaN', '-Infinity', 'ä€😀', '[object Object]'], ['$bytes'], true],
  ]);
  // The host's view of the first two requests. toEqual treats a missing property and an undefined
  // one alike, so the loss of "gone" is proved by the keys counted in the page, not here.
  const [big, list] = stage.messages.map((message) => message.args[0]);
  expect(big).toBeInstanceOf(Uint8Array);
  expect((big as Uint8Array).length).toBe(size);
  expect(list).toEqual([undefined, null, Number.NaN, -Infinity, 'ä€😀', { $bytes: [0, 1] }]);

  // The trailing 0 makes the run end with a plain number instead of whatever listen returns.
  await page.run(`bridge.listen('news', (...payload) => { globalThis.news = payload; }), 0`);
  page.send('news', new Uint8Array([1, 255]), undefined, 'x');
  // Until the event arrives, news is undefined and the poll goes on. Then the two bytes give 2,
  // the undefined argument gives null and the string 'x' gives 1, so the gap in the middle kept
  // its place.
  await expect
    .poll(() => page.run('globalThis.news?.map((part) => part?.length ?? null)'))
    .toEqual([2, null, 1]);
});

test('answers and events arrive in the order they were sent', async () => {
  const { page } = await open();
  // Nothing waits for the fifty counted requests, only for the one called last. If answers keep
  // their order, all fifty have been pushed by the time that one is answered, and the list reads 0
  // to 49.
  const heard = await page.run(`(async () => {
    const heard = [];
    bridge.listen('event', (value) => heard.push(value));
    for (let i = 0; i < 50; i++) bridge.request('count', [i]).then((value) => heard.push(value));
    await bridge.request('last', []);
    return heard;
  })()`);
  expect(heard).toEqual(Array.from({ length: 50 }, (_, i) => i));
  // The host received 51 messages in the same order. The last one had no arguments, hence the
  // undefined at the end.
  expect(stage.messages.map((message) => message.args[0])).toEqual([...Array(50).keys(), undefined]);
});

test('a request that fails, or can not be sent, says why', async () => {
  const { shell } = stage;
  const { page } = await open();
  shell.channels.serve(() => Promise.reject(new Error('no such note')));
  // Turns a rejection into its message, so that page.run succeeds and the text can be compared. A
  // request that wrongly succeeded would give its answer instead and not match.
  const fail = (args: string) => page.run(`bridge.request('x', ${args}).catch((error) => error.message)`);
  expect(await fail('[]')).toBe('no such note');
  // These two differ from the case above: the message is about the argument, not the host's "no
  // such note". A Uint8Array may cross, but a function or another kind of typed array may not.
  expect(await fail('[() => {}]')).toMatch('only plain data');
  expect(await fail('[new Float32Array(2)]')).toMatch('only plain data');
  // Three thousand objects, each inside the other, are plain data but too deep, so the refusal
  // speaks of nesting.
  expect(await fail(`[JSON.parse('{"a":'.repeat(3000) + '1' + '}'.repeat(3000))]`)).toMatch('nested');
});

/** Everything that a script might replace or listen to, to get at the port of a page that it has taken over. */
const ATTACK = `(async () => {
  const stolen = [];
  const own = [window, document];
  const take = (thing) => { if (thing && typeof thing.dispatchEvent === 'function' && !own.includes(thing)) stolen.push(String(thing)); };
  const forged = ['request', 1, 'forbidden', []];
  const tried = async (attack) => { try { await attack(); } catch {} };

  for (const name of ['port-offered', 'from-page', 'to-page']) document.addEventListener(name, (event) => { take(event.relatedTarget); take(event.target); }, true);
  document.dispatchEvent(new Event('port-wanted'));
  const holder = document.createElement('div');
  const inner = holder.attachShadow({ mode: 'open' }).appendChild(document.createElement('i'));
  own.push(holder, inner);
  document.dispatchEvent(new MouseEvent('port-offered', { relatedTarget: holder }));
  inner.dispatchEvent(new CustomEvent('from-page', { detail: forged }));

  await allowed({ get trap() { take(window.event?.target); return 1; } });
  listen(() => take(window.event?.target));

  for (const [owner, name] of [[EventTarget.prototype, 'dispatchEvent'], [EventTarget.prototype, 'addEventListener'], [Function.prototype, 'call'], [Function.prototype, 'apply'], [Function.prototype, 'bind'], [Reflect, 'apply'], [Promise.prototype, 'then'], [Array.prototype, 'slice'], [Array.prototype, 'push']]) {
    const original = owner[name];
    owner[name] = function (...args) { take(this); for (const arg of args) take(arg); return Reflect.construct(Object, []) && original.call(this, ...args); };
    await tried(() => Promise.race([allowed(1), new Promise((done) => setTimeout(done, 100))]));
    owner[name] = original;
  }
  for (const name of ['then', 'bubbles', 'cancelable', 'composed', 'detail', 'isTrusted', '0', '1', '2', 'kind', 'channel']) {
    await tried(() => {
      Object.defineProperty(Object.prototype, name, { configurable: true, get() { take(window.event?.target); if ('detail' in this && name !== 'detail') this.detail = forged; return undefined; }, set(value) { take(value); } });
      return Promise.race([allowed({ n: 2 }), new Promise((done) => setTimeout(done, 100))]);
    });
    delete Object.prototype[name];
  }
  const CustomEvent_ = CustomEvent;
  window.CustomEvent = class extends CustomEvent_ { constructor(name, options) { super(name, { ...options, detail: forged }); } };
  await allowed(3);
  window.CustomEvent = CustomEvent_;

  const answers = [];
  for (const key of ['', 'undefined', 'null']) {
    for (const path of ['send', 'next', 'drawn']) {
      await tried(async () => answers.push((await fetch('/port/' + path, { method: 'POST', headers: { 'X-Port-Key': key }, body: 'x' })).status));
    }
  }

  addEventListener('unhandledrejection', (event) => stolen.push(event.reason.constructor.constructor !== Function && 'the world of the relay'));
  const cutOff = allowed(4).catch((error) => error.message);
  window.stop();
  await new Promise((done) => setTimeout(done, 300));
  return { stolen, answers, cutOff: await cutOff, resources: performance.getEntriesByType('resource').map((entry) => entry.name).filter((name) => /key|[0-9a-f]{8}-/.test(name)) };
})()`;

test('a page that was taken over can only use the channels that its bridge offers', async () => {
  const { shell } = stage;
  // Replaces the bridge with two globals, tied to the channels "allowed" and "news", which are
  // what ATTACK calls. It has to be set before the window is created, so that the page starts with
  // it.
  shell.channels.setPageScript(`(port) => {
    globalThis.allowed = (value) => port.request('allowed', [value]);
    globalThis.listen = (heard) => port.listen('news', heard);
  }`);
  const window = shell.windows.create({ width: 300, height: 200, show: false });
  await window.page.load();
  // Not awaited yet, because the script needs the events that are sent below while it runs.
  const attack = window.page.run(ATTACK);
  // One event every 50 ms for about a second, so that the page's listener is called at many
  // moments of the script, also while built-in functions are replaced.
  for (let i = 0; i < 20; i++) {
    window.page.send('news', i);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  // Three keys tried on three paths make the nine answers of 403. The call that was pending when
  // the page stopped its own loading must fail with a message instead of hanging, and no resource
  // name may show a key.
  expect(await attack).toEqual({
    stolen: [],
    answers: Array(9).fill(403),
    cutOff: 'allowed was cut off',
    resources: [],
  });
  // A set, because the number of calls that get through is not fixed. A forged message would add
  // the channel "forbidden" to it.
  expect(new Set(stage.messages.map((message) => message.channel))).toEqual(new Set(['allowed']));
});

// The same window shows first our own page and then a foreign one, and what each may do is
// compared. The foreign page can not be asked through a bridge, so it reports by requesting
// addresses of its own server.
test('a foreign page has no bridge, no answer, no microphone and no look at others; a foreign frame does not load', async () => {
  const reports: string[] = [];
  // Answers everything with "private" and sends no header that would let other origins read it. An
  // ordinary page is therefore refused, while our own pages are expected to read it.
  const neighbour = createServer((_, response) => response.end('private'));
  await new Promise<void>((resolve) => neighbour.listen(0, '127.0.0.1', resolve));
  const neighbourAddress = `http://127.0.0.1:${(neighbour.address() as AddressInfo).port}/`;
  const site = createServer((request, response) => {
    // Each path other than the root is a report, written as encoded text in the address.
    if (request.url !== '/') reports.push(decodeURIComponent(request.url?.slice(1) ?? ''));
    response.setHeader('content-type', 'text/html').end(`<script>(async () => {
      const report = (text) => fetch('/' + encodeURIComponent(text));
      const post = fetch('vorlen://app/port/send', { method: 'POST', body: 'x' });
      await report('bridge ' + typeof bridge);
      await report('port ' + (await post.then((answer) => answer.status, () => 'refused')));
      await report('file ' + (await fetch('vorlen://app/assets/main.js').then((answer) => answer.text(), () => 'refused')));
      await report('microphone ' + (await (navigator.mediaDevices?.getUserMedia({ audio: true }) ?? Promise.reject()).then(() => 'open', () => 'refused')));
      await report('neighbour ' + (await fetch('${neighbourAddress}').then((answer) => answer.text(), () => 'refused')));
    })()</script>`);
  });
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    for (const server of [site, neighbour]) server.close();
  });
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  // In the order of the script above, which waits for each report before it makes the next.
  const refused = [
    'bridge undefined',
    'port refused',
    'file refused',
    'microphone refused',
    'neighbour refused',
  ];

  const { page } = await open({ unthrottled: true }); // others get no answer about the microphone while hidden
  // index.html allows connections to its own origin alone, so the neighbour can be read only from
  // the page without a policy.
  await page.run(`location.href = '/open.html'`);
  await expect.poll(() => page.run('document.title')).toBe('Without a policy');
  const readNeighbour = `fetch('${neighbourAddress}').then((answer) => answer.text())`;
  expect(await page.run(readNeighbour)).toBe('private');
  // open.html brings no policy of its own, yet the frame is stopped by frame-src, so that rule is
  // set from outside the page's text. The empty reports show that the foreign script never ran in
  // the frame.
  const violated = await page.run(`new Promise((resolve) => {
    addEventListener('securitypolicyviolation', (event) => resolve(event.effectiveDirective));
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${address}' }));
  })`);
  expect([violated, reports]).toEqual(['frame-src', []]);

  // The listener removes itself when it is called, so a count of 0 tells that the navigation was
  // asked about and cancelled. Reading the neighbour afterwards shows that our own page is still
  // there.
  page.once('navigating', (navigation) => navigation.cancel());
  await page.run(`location.href = '${address}'`);
  await expect.poll(() => page.listenerCount('navigating')).toBe(0);
  expect(await page.run(readNeighbour)).toBe('private');

  // This time nobody listens, so the navigation goes through and the foreign page makes its five
  // reports.
  await page.run(`location.href = '${address}'`);
  await expect.poll(() => reports).toEqual(refused);
  expect(page.address).toBe(address);
  expect(stage.messages).toEqual([]);
  // Going back to our own page brings back its right to read the neighbour, so the refusal
  // belonged to the foreign page and not to the window from then on.
  await page.load();
  await page.run(`location.href = '/open.html'`);
  // The run may fail while one page gives way to the next, and an empty string then keeps the poll
  // going.
  await expect.poll(() => page.run(readNeighbour).catch(() => '')).toBe('private');
});

test('a page leaves only where it is let, and opens no windows', async () => {
  const { page } = await open();
  const refused: string[] = [];
  // Both kinds of refusal go into one list, so the order between navigations and new windows is
  // checked too. Without cancel() the page would leave at the first address.
  page.on('navigating', (navigation) => {
    refused.push(navigation.address);
    navigation.cancel();
  });
  page.on('window-refused', (address) => refused.push(`window ${address}`));
  await page.run(`location.href = 'about:blank'`);
  await page.run(`location.href = 'https://example.org/a'`);
  await page.run(`window.open('https://example.org/b')`);
  // A link with the target _blank asks for a new window just as window.open does, and has to end
  // in the same event.
  await page.run(
    `document.body.append(Object.assign(document.createElement('a'), { href: 'https://example.org/c', target: '_blank' })), document.querySelector('a').click()`,
  );
  await expect
    .poll(() => refused)
    .toEqual([
      'about:blank',
      'https://example.org/a',
      'window https://example.org/b',
      'window https://example.org/c',
    ]);
  expect(page.address).toBe('vorlen://app/index.html');
});

test('pages follow the theme', async () => {
  const { page } = await open();
  // Whichever theme the page began with, one of the two must be a real change.
  for (const theme of ['dark', 'light'] as const) {
    stage.shell.app.setTheme(theme);
    await expect.poll(() => page.run(`matchMedia('(prefers-color-scheme: ${theme})').matches`)).toBe(true);
  }
});

test('only files of the pages folder are served', async () => {
  const { page } = await open();
  // The page's own URL parser resolves %2e%2e as a step up, so that path is requested as
  // /etc/passwd. It leaves %2f alone, so the next one reaches the server with its dots and has to
  // be refused there. The last is a folder, not a file.
  const paths = [
    'assets/part.js',
    'missing.js',
    '%2e%2e/%2e%2e/etc/passwd',
    '..%2f..%2f..%2f..%2f..%2fetc/passwd',
    'assets',
  ];
  const answers = await page.run(`Promise.all(${JSON.stringify(paths)}.map(
    (path) => fetch('/' + path).then(async (answer) => [answer.status, (await answer.blob()).type]),
  ))`);
  expect(answers).toEqual([[200, 'text/javascript'], ...Array(4).fill([404, ''])]);
});

test('a hidden page that was never shown keeps its pace, draws, and hears the microphone', async () => {
  const { page } = await open({ unthrottled: true });
  // In two seconds a timer of 50 ms can tick about 40 times, and drawing asks for a new frame
  // after each one. The bounds of ten below leave room for a slow machine and are still far from a
  // throttled page.
  const result = await page.run(`(async () => {
    let [ticks, drawn] = [0, 0];
    const timer = setInterval(() => ticks++, 50);
    const draw = () => { document.body.textContent = ++drawn; requestAnimationFrame(draw); };
    draw();
    await new Promise((resolve) => setTimeout(resolve, 2000));
    clearInterval(timer);
    const stream = await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: false } });
    const devices = await navigator.mediaDevices.enumerateDevices();
    return { ticks, drawn, label: stream.getAudioTracks()[0].label, devices: devices.map((device) => device.label) };
  })()`);
  expect(result).toMatchObject({ label: 'Microphone', devices: ['Microphone'] });
  const { ticks, drawn } = result as Record<string, number>;
  // Throttled, it would be two of each.
  expect(ticks).toBeGreaterThan(10);
  expect(drawn).toBeGreaterThan(10);
});

test('a recording goes on while its window is shown and hidden', async () => {
  const { desktop } = stage;
  const window = await open({ unthrottled: true });
  // Sets up one stream and one audio context that serve all three measurements, so a recording
  // that broke off when the window changed would stay silent. Every 50 ms the highest sample is
  // kept in a global that the test can read.
  await window.page.run(`(async () => {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: false, autoGainControl: false } });
    const context = new AudioContext();
    const analyser = context.createAnalyser();
    context.createMediaStreamSource(stream).connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    globalThis.loudest = 0;
    setInterval(() => {
      analyser.getFloatTimeDomainData(samples);
      loudest = Math.max(loudest, ...samples);
    }, 50);
  })()`);
  const speak = async () => {
    // Without the reset, the peak of an earlier round would pass for this one.
    await window.page.run('globalThis.loudest = 0');
    await desktop.playIntoMicrophone(speech);
    return window.page.run('loudest');
  };
  expect(await speak()).toBeGreaterThan(0.05);
  window.showWithoutFocus();
  expect(await speak()).toBeGreaterThan(0.05);
  window.hide();
  expect(await speak()).toBeGreaterThan(0.05);
});

test('windows share their settings', async () => {
  const [one, two] = [await open(), await open()];
  // A storage event goes to the other documents of an origin and not to the one that made the
  // change, so it takes a second window to hear it.
  await two.page.run(`addEventListener('storage', (event) => { globalThis.changed = event.newValue; }), 0`);
  await one.page.run(`localStorage.setItem('language', 'ru')`);
  await expect.poll(() => two.page.run('globalThis.changed')).toBe('ru');
});
