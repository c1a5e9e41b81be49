import { corvenaLoad, corvenaLoaded, corvenaTranscribe, corvenaUnload } from './corvena.ts';
import { log } from './log.ts';
import type { WorkerMethod, WorkerMethods, WorkerReply, WorkerRequest } from './protocol.ts';
import { intraOpNumThreads } from './runtime.ts';

/** The process in which every model runs, so that a native failure of the runtime ends only this one. */

type Served = {
  [M in WorkerMethod]: (
    payload: WorkerMethods[M]['payload'],
  ) => WorkerMethods[M]['result'] | Promise<WorkerMethods[M]['result']>;
};

const handlers: Partial<Served> = {
  ping: () => ({ ok: true, sessions: { speaker: false, text: false, corvena: corvenaLoaded() } }),
  'corvena.load': corvenaLoad,
  'corvena.unload': corvenaUnload,
  'corvena.transcribe': corvenaTranscribe,
  shutdown: () => {
    log('info', 'shutdown requested');
    setImmediate(() => process.exit(0));
    return { ok: true };
  },
};

async function dispatch({ id, method, payload }: WorkerRequest): Promise<WorkerReply> {
  const handler = Object.hasOwn(handlers, method) && handlers[method as WorkerMethod];
  if (!handler) return { id, error: { message: `unknown method: ${method}` } };
  try {
    return { id, result: await handler((payload ?? {}) as never) };
  } catch (error) {
    const { message, stack } = error instanceof Error ? error : { message: '', stack: undefined };
    log('error', 'handler threw', { method, error: message, stack });
    return { id, error: { message: message || String(error) } };
  }
}

function dieOf(kind: 'uncaughtException' | 'unhandledRejection') {
  return (error: unknown) => {
    const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
    log('fatal', kind, { error: message, stack });
    process.stderr.write(`onnx worker ${kind}: ${stack ?? message}\n`);
    process.exit(1);
  };
}

process.on('uncaughtException', dieOf('uncaughtException'));
process.on('unhandledRejection', dieOf('unhandledRejection'));

if (!process.send) {
  process.stderr.write('onnx worker: the channel to the parent process is missing\n');
  process.exit(1);
}

log('info', 'worker boot', { intraOpNumThreads, pid: process.pid });
process.on('message', async (request: WorkerRequest) => {
  const reply = await dispatch(request);
  if (process.connected) process.send?.(reply);
});
process.on('disconnect', () => {
  log('info', 'port closed');
  process.exit(0);
});
