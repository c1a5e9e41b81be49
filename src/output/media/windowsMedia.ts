/*
 * Pauses what is playing on Windows through PowerShell scripts and hands back the way to start it
 * again. pause() asks the system's media sessions and remembers which apps it stopped; the
 * function it returns plays just those. Where a script fails, a press of the media key takes its
 * place. The list of apps lives in the returned function, so nothing is shared between calls.
 */
import type { MediaControl, Run } from './mediaControl.ts';

/**
 * The catch of a script prints this and swallows the error, so the run itself can still count as
 * succeeded: callers compare the output, too.
 */
const FAILED = 'GSMTC_FAIL';
const MANAGER = 'Windows.Media.Control.GlobalSystemMediaTransportControlsSessionManager';

/** Runs with the sessions of all players; Windows has told of them since version 1809. */
const withSessions = (work: string) => `
  try {
    $ErrorActionPreference = 'Stop'
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    Add-Type -AssemblyName System.Runtime.WindowsRuntime
    $asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
      $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
      $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation\`1'
    } | Select-Object -First 1
    function Await($operation, $type) {
      $netTask = $asTask.MakeGenericMethod($type).Invoke($null, @($operation))
      $netTask.Wait(-1) | Out-Null
      $netTask.Result
    }
    $manager = [${MANAGER}, Windows.Media.Control, ContentType=WindowsRuntime]
    $sessions = (Await ($manager::RequestAsync()) $manager).GetSessions()
    ${work}
  } catch { '${FAILED}' }`;

/**
 * Each session has its own try, so that one player's error doesn't keep the rest from being
 * paused.
 */
const PAUSE = withSessions(`
    $paused = @()
    foreach ($session in $sessions) {
      try {
        $isPlaying = $session.GetPlaybackInfo().PlaybackStatus -eq 4
        if ($isPlaying -and (Await ($session.TryPauseAsync()) ([bool]))) { $paused += $session.SourceAppUserModelId }
      } catch {}
    }
    $paused -join '|'`);

const resume = (apps: string[]) =>
  withSessions(`
    $paused = @(${apps.map(quote).join(',')})
    foreach ($session in $sessions) {
      try {
        if ($paused -contains $session.SourceAppUserModelId) { Await ($session.TryPlayAsync()) ([bool]) | Out-Null }
      } catch {}
    }
    'OK'`);

const PRESS_KEY = `
  Add-Type -TypeDefinition 'public class KB {
    [System.Runtime.InteropServices.DllImport("user32.dll")]
    public static extern void keybd_event(byte key, byte scan, uint flags, int extra);
  }'
  [KB]::keybd_event(0xB3, 0, 1, 0); [KB]::keybd_event(0xB3, 0, 3, 0)`;

/** Other programs choose their names, and to PowerShell typographic quotes end a text, too. */
function quote(text: string): string {
  // Each quote is doubled: it's becomes 'it''s'.
  return `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
}

/** Windows pauses one player and not another; the key, which does without it, starts as well as it stops. */
export function windowsMedia(run: Run): MediaControl {
  const runScript = (script: string) =>
    run('powershell', '-NoProfile', '-NonInteractive', '-Command', script);
  const pressKey = async () => (await runScript(PRESS_KEY)).succeeded;

  return {
    async pause() {
      const { succeeded, printed } = await runScript(PAUSE);
      if (!succeeded || printed === FAILED) return (await pressKey()) ? pressKey : undefined;
      // An empty output splits into one empty text, which the filter drops: 'a|b' gives two apps,
      // '' none.
      const apps = printed.split('|').filter(Boolean);
      // Nothing was paused, so there is nothing to resume, and the key might start a player.
      if (apps.length === 0) return undefined;
      return async () => {
        const { succeeded, printed } = await runScript(resume(apps));
        return (succeeded && printed !== FAILED) || pressKey();
      };
    },
    toggle: pressKey,
  };
}
