/*
 * Runs the traps in a child process, because an uncaught error here would hit the test runner
 * itself. Messages over the fork's channel start the failure and bring back the result, since the
 * child's output is closed by then.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';

test('an error nobody caught ends nothing, even when nobody reads what is written about it', async () => {
  const folder = temporaryFolder();
  const program = join(folder, 'program.ts');
  writeFileSync(
    program,
    `import { ignoreClosedOutput, installErrorTraps, reportUncaughtErrors } from ${JSON.stringify(join(import.meta.dirname, 'errorTraps.ts'))};
     ignoreClosedOutput();
     installErrorTraps();
     let errors = 0;
     process.on('uncaughtException', () => errors++);
     const reported = [];
     reportUncaughtErrors({ captureError: async (error, area, { error_code }) => reported.push(error_code) });
     process.on('message', () => {
       setTimeout(() => process.send([errors, ...reported]), 200);
       void Promise.reject(new Error('first'));
       throw new TypeError('second');
     });
     process.send('ready');`,
  );
  // Silent gives the child pipes for its output; destroying our ends makes its later writes fail.
  const child = fork(program, { silent: true });
  await once(child, 'message');
  child.stdout?.destroy();
  child.stderr?.destroy();
  child.send('fail');
  // The count stays 1 if failed log writes raise no further errors. The throw is reported at once,
  // the rejection after it, hence TypeError first. The undefined is the handle that comes with
  // each message.
  expect(await once(child, 'message')).toEqual([[1, 'TypeError', 'Error'], undefined]);
  child.kill();
});
