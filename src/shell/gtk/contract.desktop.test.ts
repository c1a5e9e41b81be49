import { EventEmitter, once } from 'node:events';
import { openTestShell } from '../../../test/shell.ts';
import { contractCases } from '../contractCases.ts';

/** Asks what it is told to, and sends the answer back as it came: the value of a script is only JSON. */
const PAGE = `<!doctype html><title>Page</title>Text<script>
  bridge.listen('ask', (place, channel, args) => bridge.request(channel, args).then(
    (value) => bridge.notice(place, [undefined, value]),
    (error) => bridge.notice(place, [error.message]),
  ));
</script>`;

contractCases(async () => {
  const { shell, close } = await openTestShell({ 'index.html': PAGE });
  const answers = new EventEmitter();
  const serve = shell.channels.serve.bind(shell.channels);
  shell.channels.serve = (listener) =>
    serve((message) => answers.emit(message.channel, ...message.args) || listener(message));
  let last = 0;
  return {
    shell,
    close,
    async ask(window, channel, ...args) {
      const place = `answer ${++last}`;
      window.page.send('ask', place, channel, args);
      const [failure, value] = await once(answers, place);
      if (failure) throw new Error(failure);
      return value;
    },
  };
});
