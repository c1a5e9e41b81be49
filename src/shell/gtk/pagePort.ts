import type { PagePort } from '../contract.ts';
import type { Frames } from './frames.ts';

/**
 * The page's end of the road to the main process, in two functions whose source texts run in each page before any
 * script of its own.
 *
 * `relay` lives in a world of its own, where the page reaches nothing: it holds the key and speaks with the host.
 * `openPort` lives in the page's world, because the page script must. The two meet in the only thing that both
 * worlds share: an element that lies in no document.
 *
 * The page may have been taken over by a script that means harm and replaces the methods of every built-in object.
 * So `openPort` takes what it needs at the start and looks nothing up later, its records have no prototype whose
 * getters could change them, and the element lies in a shadow tree: else `window.event` would give it away to a
 * getter that runs while an answer is handed over. No promise of the relay may fail unheard: the page would be told,
 * and find the relay's world behind the failure.
 */
export type FromPage = [kind: 'request' | 'notice', id: number, channel: string, args: unknown[]];
type ToPage =
  | [kind: 'answer' | 'failure', id: number, value: unknown]
  | [kind: 'event', channel: string, payload: unknown[]];

interface PageElement extends EventTarget {
  attachShadow(options: { mode: 'open' }): { appendChild(child: PageElement): PageElement };
  shadowRoot: { firstChild: PageElement };
}
interface PageDocument extends EventTarget {
  createElement(name: string): PageElement;
}
interface PageWindow {
  document: PageDocument;
  addEventListener: EventTarget['addEventListener'];
  PerformanceObserver: new (seen: () => void) => { observe(what: object): void };
  requestAnimationFrame(draw: (time: number) => void): void;
  MouseEvent: new (name: string, options: object) => Event;
}

export function openPort({ document, MouseEvent }: PageWindow, pageScript: (port: PagePort) => void): void {
  type Listener = (...payload: unknown[]) => void;

  const holder = document.createElement('div');
  const element = holder.attachShadow({ mode: 'open' }).appendChild(document.createElement('i'));
  const dispatch = element.dispatchEvent.bind(element);
  const readDetail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get as () => unknown;
  const detailOf = Function.prototype.call.bind(readDetail) as (event: Event) => ToPage;
  const { apply } = Reflect;
  const { create } = Object;
  const soon = queueMicrotask;
  const [Message, Answer, Failure] = [CustomEvent, Promise, Error];

  const waiting: Record<number, { resolve: Listener; reject: Listener }> = create(null);
  const listeners: Record<string, Record<number, Listener>> = create(null);
  let last = 0;

  /** Answers whether the relay understood: not all values can cross. */
  function send(...detail: FromPage): boolean {
    const options = { __proto__: null, bubbles: false, cancelable: true, composed: false, detail };
    return !dispatch(new Message('from-page', options));
  }

  element.addEventListener('to-page', (event) => {
    const message = detailOf(event);
    if (message[0] === 'event') {
      const called = listeners[message[1]];
      // Each by itself: one that fails must not keep the next from hearing.
      for (const id in called)
        soon(() => called[Number(id)] && apply(called[Number(id)] as Listener, undefined, message[2]));
      return;
    }
    const asked = waiting[message[1]];
    delete waiting[message[1]];
    if (message[0] === 'answer') asked?.resolve(message[2]);
    else asked?.reject(new Failure(message[2] as string));
  });

  // Which of the two functions runs first isn't known: the second one finds the first.
  const offer = () =>
    !document.dispatchEvent(new MouseEvent('port-offered', { cancelable: true, relatedTarget: holder }));
  if (!offer()) document.addEventListener('port-wanted', offer, { once: true });

  pageScript({
    request: (channel, args) =>
      new Answer((resolve, reject) => {
        const id = ++last;
        waiting[id] = { resolve, reject };
        if (send('request', id, channel, args)) return;
        delete waiting[id];
        reject(
          new Failure(
            `The arguments of ${channel} can't be sent: only plain data can, nested 500 times at most`,
          ),
        );
      }),
    notice(channel, args) {
      send('notice', 0, channel, args);
    },
    listen(channel, listener) {
      const id = ++last;
      listeners[channel] ??= create(null) as Record<number, Listener>;
      const called = listeners[channel];
      called[id] = listener;
      return () => {
        delete called[id];
      };
    },
  });
}

export function relay(
  { document, addEventListener, PerformanceObserver, requestAnimationFrame }: PageWindow,
  { encode, decode, frameLength }: Frames,
  origin: string,
  key: string,
): void {
  /** Answers to an earlier document in the same window must not reach this one. */
  const life = crypto.randomUUID();

  async function post(path: string, parts: Uint8Array[] = []): Promise<Uint8Array> {
    const body = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
    let end = 0;
    for (const part of parts) {
      body.set(part, end);
      end += part.length;
    }
    const answer = await fetch(`${origin}/port/${path}`, {
      method: 'POST',
      headers: { 'X-Port-Key': key },
      body,
    });
    if (!answer.ok) throw new Error(`The host refused ${path}`);
    return new Uint8Array(await answer.arrayBuffer());
  }

  document.addEventListener(
    'port-offered',
    (event) => {
      event.preventDefault();
      const element = (event as Event & { relatedTarget: PageElement }).relatedTarget.shadowRoot.firstChild;
      element.addEventListener('from-page', (message) => {
        const { detail } = message as CustomEvent<FromPage | null>;
        if (!detail) return;
        post('send', encode([life, ...detail])).catch(() =>
          tell(element, ['failure', detail[1], `${detail[2]} was cut off`]),
        );
        message.preventDefault();
      });
      listen(element).catch(() => {}); // the page goes, or the host has gone
    },
    { once: true },
  );
  document.dispatchEvent(new Event('port-wanted'));
  firstDrawing()
    .then(() => post('drawn'))
    .catch(() => {});

  /**
   * WebKit tells of the first picture when it begins to draw it, and asks for the next but one when it is there: a
   * window shown before would be empty for a while. A page with nothing to show, such as a hidden overlay's, is ready
   * soon after it has loaded.
   */
  function firstDrawing(): Promise<unknown> {
    return new Promise((resolve) => {
      const waitForPicture = () => requestAnimationFrame(() => requestAnimationFrame(resolve));
      new PerformanceObserver(waitForPicture).observe({ type: 'paint', buffered: true });
      addEventListener('load', () => setTimeout(resolve, 1000));
    });
  }

  /** The host answers each wait with all that has come up since the last one. */
  async function listen(element: PageElement) {
    for (;;) {
      const data = await post('next');
      for (let start = 0; start < data.length; ) {
        const end = start + frameLength(data.subarray(start));
        const [receiver, ...detail] = decode(data.subarray(start, end)) as [string | null, ...ToPage];
        if (receiver === null || receiver === life) tell(element, detail);
        start = end;
      }
    }
  }

  function tell(element: PageElement, detail: ToPage) {
    element.dispatchEvent(new CustomEvent('to-page', { detail }));
  }
}
