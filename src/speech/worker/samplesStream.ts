import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { WorkerRequest } from './protocol.ts';

/*
 * Samples go to the worker beside the messages, over its standard input: inside a message both processes
 * would copy them several times. They follow in the order of the messages that announce them.
 */

export function sendRequest(worker: ChildProcess, request: WorkerRequest): void {
  const { payload } = request;
  const [field, samples] = Object.entries(payload).find(([, value]) => value instanceof Uint8Array) ?? [];
  // A worker that has gone can't be written to; its exit tells the callers.
  const send = (message: WorkerRequest) => worker.send(message, () => {});
  if (field === undefined) {
    send(request);
  } else {
    send({ ...request, payload: { ...payload, [field]: null }, samples: { field, bytes: samples.length } });
    worker.stdin?.write(samples);
  }
}

/** In the worker: the payload with its samples in place. */
export async function receivePayload({ payload, samples }: WorkerRequest): Promise<object> {
  return samples ? { ...payload, [samples.field]: await readInput(samples.bytes) } : payload;
}

async function readInput(bytes: number): Promise<Uint8Array> {
  if (bytes === 0) return new Uint8Array();
  // Without a listener that stays, the stream stops reading between two calls.
  if (process.stdin.listenerCount('readable') === 0) process.stdin.on('readable', () => {});
  for (;;) {
    const read: Buffer | null = process.stdin.read(bytes);
    if (read) return read;
    await once(process.stdin, 'readable');
  }
}
