/*
 * Builds the stage page in memory, serves it from a test shell and opens it in pairs of windows,
 * for tests that look at the capsule as it is painted on a screen. The build and the shell are
 * made once, and each `open` adds a background window and a transparent panel at the same place.
 * Tests then drive the panel through the functions that the stage makes global.
 */
import path from 'node:path';
import { build, type Rolldown } from 'vite';
import type { DesktopOptions } from '../desktop/desktop.ts';
import { openTestShell } from '../shell.ts';
import type { Stage } from './stage.tsx';

const PAGE = `<!doctype html>
<title>Capsule</title>
<link rel="stylesheet" href="stage.css">
<style>body { margin: 0 } #root { display: grid; place-items: center; height: 100vh }</style>
<div id="root"></div>
<script type="module" src="stage.js"></script>`;

/** As large as the dictation panel. */
export const PANEL = { width: 168, height: 119 };

export type Capsule = Awaited<ReturnType<Awaited<ReturnType<typeof openCapsules>>['open']>>;

/** Capsules in transparent windows of a desktop of their own, each over a background of the test's choice. */
export async function openCapsules(options?: DesktopOptions) {
  const stage = await openTestShell({ 'index.html': PAGE, ...(await buildStage()) }, options);
  const { windows } = stage.shell;

  /** `background` is anything that CSS can paint. */
  async function open(x: number, y: number, background: string) {
    // The background is created and loaded first, so that the panel, shown last, lies over it.
    const behind = windows.create({ x, y, ...PANEL, frame: false });
    await behind.page.load({ background });
    const panel = windows.create({
      ...{ x, y, ...PANEL, show: false },
      ...{ frame: false, transparent: true, focusable: false, inTaskbar: false, topLevel: 'screen-saver' },
    });
    await panel.page.load();
    panel.showWithoutFocus();
    return {
      page: panel.page,
      // Arguments travel as JSON inside the code: `run('countFrames')` becomes
      // `countFrames(...[])`. Functions among them would be lost.
      run: <Name extends keyof Stage>(name: Name, ...args: Parameters<Stage[Name]>) =>
        panel.page.run(`${name}(...${JSON.stringify(args)})`) as Promise<Awaited<ReturnType<Stage[Name]>>>,
    };
  }
  return { ...stage, open };
}

async function buildStage(): Promise<Record<string, string>> {
  const entry = path.join(import.meta.dirname, 'stage.tsx');
  const [{ output }] = (await build({
    configFile: false,
    logLevel: 'error',
    oxc: { jsx: { runtime: 'automatic', development: false } },
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry, formats: ['es'], fileName: () => 'stage.js', cssFileName: 'stage' },
    },
  })) as [Rolldown.RolldownOutput];
  // Maps file names to contents, as the shell wants its pages. The names set above, `stage.js` and
  // `stage.css`, are those that the page links to.
  return Object.fromEntries(
    output.map((file) => [file.fileName, file.type === 'chunk' ? file.code : String(file.source)]),
  );
}
