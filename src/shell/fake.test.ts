import { contractCases } from './contractCases.ts';
import { createFakeShell, type FakeWindow } from './fake.ts';

contractCases(async () => {
  const shell = createFakeShell();
  await shell.app.start();
  return {
    shell,
    ask: (window, channel, ...args) => shell.ask(window as FakeWindow, channel, ...args),
    close() {},
  };
});
