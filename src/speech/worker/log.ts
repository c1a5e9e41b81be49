import fs from 'node:fs';
import path from 'node:path';

export type LogLevel = 'info' | 'warn' | 'error' | 'fatal';
export type Log = (level: LogLevel, message: string, context?: Record<string, unknown>) => void;

/** Appends JSON lines to the file; without one, or when it can't be opened, entries are dropped. */
function openLog(file: string | undefined): Log {
  const descriptor = file ? openForAppending(file) : null;
  if (descriptor === null) return () => {};
  return (level, message, context) => {
    const entry = { ts: new Date().toISOString(), level, pid: process.pid, message, ...context };
    try {
      fs.writeSync(descriptor, `${JSON.stringify(entry)}\n`);
    } catch {
      // A full disk must not fail the request that wanted to log.
    }
  };
}

function openForAppending(file: string): number | null {
  try {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    return fs.openSync(file, 'a');
  } catch {
    return null;
  }
}

export const log: Log = openLog(process.env.HALVORA_ONNX_WORKER_LOG);
