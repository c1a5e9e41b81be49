import { on } from 'node:events';
import { corvenaLoad, corvenaLoaded, corvenaTranscribe, corvenaUnload } from './corvena.ts';
import { log } from './log.ts';
import type { WorkerMethod, WorkerMethods, WorkerReply, WorkerRequest } from './protocol.ts';
import { intraOpNumThreads } from './runtime.ts';
import { receivePayload } from './samplesStream.ts';
import { speakerExtract, speakerLoad, speakerLoaded } from './speaker.ts';
import { textEmbed, textLoad, textLoaded } from './text.ts';

/** The process in which every model runs, so that a native failure of the runtime ends only this one. */

type Served = {
  [M in WorkerMethod]: (
    payload: WorkerMethods[M]['payload'],
  ) => WorkerMethods[M]['result'] | Promise<WorkerMethods[M]['result']>;
};

const handlers: Served = {
  ping: () => ({
    ok: true,
    sessions: { speaker: speakerLoaded(), text: textLoaded(), corvena: corvenaLoaded() },
  }),
  'speaker.load': speakerLoad,
  'speaker.extract': speakerExtract,
  'text.load': textLoad,
  'text.embed': textEmbed,
  'corvena.load': corvenaLoad,
  'corvena.unload': corvenaUnload,
  'corvena.transcribe': corvenaTranscribe,
  shutdown: () => {
    log('info', 'shutdown requested');
    setImmediate(() => process.exit(0));
    return { ok: true };
  },
};

async function dispatch({ id, method }: WorkerRequest, payload: object): Promise<WorkerReply> {
  if (!Object.hasOwn(handlers, method)) return { id, error: { message: `unknown method: ${method}` } };
  try {
    return { id, result: await handlers[method as WorkerMethod](payload as never) };
  } catch (error) {
    const { message, stack } = asError(error);
    log('error', 'handler threw', { method, error: message, stack });
    return { id, error: { message: message || String(error) } };
  }
}

const asError = (thrown: unknown) => (thrown instanceof Error ? thrown : new Error(String(thrown)));

for (const event of ['uncaughtException', 'unhandledRejection']) {
  process.on(event, (thrown) => {
    const { message, stack } = asError(thrown);
    log('fatal', event, { error: message, stack });
    process.stderr.write(`onnx worker ${event}: ${stack ?? message}\n`);
    process.exit(1);
  });
}

// Ctrl+C in a terminal reaches every process of the application; this one ends when the main process says so.
process.on('SIGINT', () => {});

if (!process.send) {
  process.stderr.write('onnx worker: the channel to the parent process is missing\n');
  process.exit(1);
}

log('info', 'worker boot', { intraOpNumThreads, pid: process.pid });
process.on('disconnect', () => {
  log('info', 'port closed');
  process.exit(0);
});
const requests = on(process, 'message');
log('info', 'worker initialized', { intraOpNumThreads });
// Requests begin in their order, each as soon as its samples are here, and don't wait for each other's end.
for await (const [request] of requests as AsyncIterable<[WorkerRequest]>) {
  void dispatch(request, await receivePayload(request)).then((reply) => {
    if (process.connected) process.send?.(reply);
  });
}
