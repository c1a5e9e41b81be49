import { isControlPanel } from './windowKind.ts';

export function AppRouter() {
  return isControlPanel() ? <main>Vorlen</main> : null;
}
