/*
 * Runs the shared contract and service cases against the in-memory shell, a new one for each
 * suite.
 */
import { contractCases } from './contractCases.ts';
import { createFakeShell, type FakeWindow } from './fake.ts';
import { serviceCases } from './serviceCases.ts';

contractCases(async () => {
  const shell = createFakeShell();
  await shell.app.start();
  return {
    shell,
    ask: (window, channel, ...args) => shell.ask(window as FakeWindow, channel, ...args),
    close() {},
  };
});

serviceCases(async (desktop) => {
  const shell = createFakeShell(desktop);
  shell.shortcuts.taken.add('Alt+Tab');
  return {
    shell,
    press: shell.press,
    // Escape queues `undefined` as a dialog's answer; other keys queue nothing.
    answerDialog: (_, key) => key === 'Escape' && shell.dialogs.answers.push(undefined),
    close() {},
  };
});
