/**
 * The language in which every room declares what its pages may ask of the main process:
 *
 *   export const noteChannels = {
 *     getNote: request<(id: number) => Note | null>('db-get-note', 1),
 *     onNoteAdded: event<Note>('note-added'),
 *   };
 *   declare global {
 *     interface Bridge extends PageSide<typeof noteChannels> {}
 *   }
 *
 * The page's bridge, the router and the compiler all read these rows.
 */

// biome-ignore lint/suspicious/noExplicitAny: a row holds a function of any shape
type AnyFunction = (...args: any[]) => unknown;

/** The phantom `type` exists only for the compiler. */
export interface RequestRow<F extends AnyFunction = AnyFunction> {
  kind: 'request';
  channel: string;
  parameters: number;
  type?: F;
}
interface NoticeRow<F extends AnyFunction = AnyFunction> {
  kind: 'notice';
  channel: string;
  parameters: number;
  type?: F;
}
/** `form` tells what the callback gets: nothing, the payload, or an event value and then the payload. */
export interface EventRow<Payload = unknown> {
  kind: 'event';
  channel: string;
  form: 'signal' | 'payload' | 'event-first';
  type?: (payload: Payload) => void;
}

export type Row = RequestRow | NoticeRow | EventRow<never>;
export type Table = Record<string, Row>;

/** How many arguments the function takes. Nothing of its type is left at run time, so each row says it. */
type Count<F extends AnyFunction, Length = Required<Parameters<F>>['length']> = Length extends 0
  ? []
  : [parameters: Length];

export const request = <F extends AnyFunction>(
  channel: string,
  ...[parameters = 0]: Count<F>
): RequestRow<F> => ({ kind: 'request', channel, parameters });

export const notice = <F extends AnyFunction>(
  channel: string,
  ...[parameters = 0]: Count<F>
): NoticeRow<F> => ({ kind: 'notice', channel, parameters });

export const signal = (channel: string): EventRow<void> => ({ kind: 'event', channel, form: 'signal' });

export const event = <Payload>(channel: string): EventRow<Payload> => ({
  kind: 'event',
  channel,
  form: 'payload',
});

export const eventFirst = <Payload>(channel: string): EventRow<Payload> & { form: 'event-first' } => ({
  kind: 'event',
  channel,
  form: 'event-first',
});

/** What a page sees: every request as a function that returns a promise. */
export type PageSide<T> = {
  [K in keyof T]: T[K] extends RequestRow<infer F>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : T[K] extends NoticeRow<infer F>
      ? (...args: Parameters<F>) => void
      : T[K] extends EventRow<infer Payload> & { form: 'event-first' }
        ? (callback: (event: unknown, payload: Payload) => void) => () => void
        : T[K] extends EventRow<infer Payload>
          ? (callback: (payload: Payload) => void) => () => void
          : never;
};

/** Left-out arguments arrive as undefined, so what follows them keeps its place. */
type Filled<P extends unknown[]> = number extends P['length']
  ? P
  : P extends []
    ? []
    : P extends [infer Head, ...infer Rest]
      ? [Head, ...Filled<Rest>]
      : P extends [(infer Head)?, ...infer Rest]
        ? [Head | undefined, ...Filled<Rest>]
        : P;

/** What the main process answers: one handler for every request and notice, with the sender last. */
export type Handlers<T, Sender = unknown> = {
  [K in keyof T as T[K] extends EventRow<never> ? never : K]: T[K] extends RequestRow<infer F>
    ? (...args: [...Filled<Parameters<F>>, sender: Sender]) => ReturnType<F> | Promise<Awaited<ReturnType<F>>>
    : T[K] extends NoticeRow<infer F>
      ? (...args: [...Filled<Parameters<F>>, sender: Sender]) => void
      : never;
};

declare global {
  /** What a page finds in `bridge`. Every room adds the members of its table; `pageScript.ts` makes them. */
  interface Bridge {
    getPlatform(): 'darwin' | 'win32' | 'linux';
  }
  var bridge: Bridge;
}
