/*
 * Drives the status relay through a fake shell with two windows, one of which is destroyed before
 * anything is asked. The engine here emits a status on each change and its start fails every time,
 * so a restart passes through 'stopped' and then 'error'. The window that is left must receive
 * both, in that order, and get the final state as its answer instead of a rejection.
 */
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { APP_PAGE_ADDRESS } from '../base/urlPolicy.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import { createFakeShell } from '../shell/fake.ts';
import type { CorvenaSidecarStatus } from './common/corvenaSidecarStatus.ts';
import { sidecarStatusChannels } from './common/speechChannels.ts';
import { setupCorvenaSidecarIpc } from './corvenaStatusRelay.ts';

class Engine extends EventEmitter<{ status: [CorvenaSidecarStatus] }> {
  healthStatus: CorvenaSidecarStatus['healthStatus'] = 'ok';
  /**
   * Builds a new object per call, so a status already sent keeps its value when the engine changes
   * again.
   */
  getStatus = () => ({ healthStatus: this.healthStatus }) as CorvenaSidecarStatus;
  async stop() {
    this.#become('stopped');
  }
  async start() {
    this.#become('error');
    throw new Error('no model');
  }
  #become(healthStatus: CorvenaSidecarStatus['healthStatus']) {
    this.healthStatus = healthStatus;
    this.emit('status', this.getStatus());
  }
}

test('every window follows the engine, and one that restarts it in vain gets its state', async () => {
  const shell = createFakeShell();
  await shell.app.start();
  const windows = [1, 2].map(() => shell.windows.create({ width: 1, height: 1 }));
  await Promise.all(windows.map((window) => window.page.load()));
  expect(windows[0]?.page.address).toBe(APP_PAGE_ADDRESS);
  const ipcHandlers = new IPCHandlers(shell);
  ipcHandlers.register(sidecarStatusChannels, setupCorvenaSidecarIpc(ipcHandlers, new Engine()));
  // Destroyed after the relay is set up, so a broadcast has to pass it over: two sends are
  // expected below, not four.
  windows[1]?.destroy();

  const [asking] = windows;
  if (!asking) throw new Error('no window');
  expect(await shell.ask(asking, 'get-corvena-sidecar-status')).toEqual({ healthStatus: 'ok' });
  expect(await shell.ask(asking, 'restart-corvena-sidecar')).toEqual({ healthStatus: 'error' });
  expect(shell.callsTo('page.send')).toEqual([
    ['corvena-sidecar-status', { healthStatus: 'stopped' }],
    ['corvena-sidecar-status', { healthStatus: 'error' }],
  ]);
});
