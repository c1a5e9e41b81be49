import { runTool } from '../../base/runTool.ts';

const QUERY_LIMIT_MS = 3000;

/** What System Events is told about the application of this process. */
const tellOf = (pid: number, lines: string) => `tell application "System Events"
  set targetProcess to first application process whose unix id is ${Math.trunc(pid)}
  ${lines}
end tell`;

const ENABLE = `try
    set value of attribute "AXEnhancedUserInterface" of targetProcess to true
  end try`;

const READ_VALUE = `set focusedElement to value of attribute "AXFocusedUIElement" of targetProcess
  if focusedElement is missing value then return ""
  try
    set elementValue to value of attribute "AXValue" of focusedElement
    if elementValue is not missing value and elementValue is not "" then return elementValue
  end try
  try
    if value of attribute "AXNumberOfCharacters" of focusedElement > 0 then
      return value of attribute "AXSelectedText" of focusedElement
    end if
  end try
  return ""`;

const run = (script: string, env: NodeJS.ProcessEnv, limitMs = QUERY_LIMIT_MS) =>
  runTool('osascript', ['-e', script], { limitMs: Math.max(1, limitMs), env });

/** Browsers and their like tell of their text fields only when asked to. Never fails. */
export async function enableAccessibility(pid: number, env: NodeJS.ProcessEnv, limitMs?: number) {
  await run(tellOf(pid, ENABLE), env, limitMs).catch(() => {});
}

/** The text of the field that has the focus there: empty without one, undefined when it can't be read. */
export function queryMacOSValue(
  pid: number,
  env: NodeJS.ProcessEnv,
  limitMs?: number,
): Promise<string | undefined> {
  return run(tellOf(pid, READ_VALUE), env, limitMs).then(
    (printed) => printed.replace(/\n$/, ''),
    () => undefined,
  );
}
