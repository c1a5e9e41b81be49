/*
 * Catches errors thrown while the views below it are drawn, including a lazy view whose import
 * failed. React first asks for the new state, which switches render to the error screen, and then
 * reports the error to the console and telemetry. The way out is a reload of the page.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { trackTelemetryEvent } from '../../base/ui/telemetry.ts';
import { i18n } from '../../settings/ui/i18n.ts';
import './errorBoundary.css';

interface Props {
  children: ReactNode;
}

/** Shows a screen with a way out in place of views that failed to draw or to load. */
export class ErrorBoundary extends Component<Props, { hasError: boolean; error?: unknown }> {
  /**
   * The flag is separate from the error because undefined or null can be thrown too, and the
   * screen must still appear.
   */
  override state = { hasError: false, error: undefined };

  static getDerivedStateFromError(error: unknown) {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ErrorBoundary] Uncaught error:', error, componentStack);
    // A thrown string or null has neither name nor message, so the fallbacks below are sent.
    const { name, message } = (error ?? {}) as Partial<Error>;
    void trackTelemetryEvent('error_occurred', {
      error_area: 'app_start',
      error_code: name || 'RENDERER_ERROR',
      safe_message: message || 'Renderer error',
    });
  }

  override render() {
    const { hasError, error } = this.state;
    if (!hasError) return this.props.children;
    // The provider of translations may be what failed.
    return (
      <main className="error-screen">
        <div className="zovudude-window-drag-layer" aria-hidden="true" />
        <h1>{i18n.t('errorBoundary.title')}</h1>
        <p>{i18n.t('errorBoundary.description')}</p>
        {error && <pre>{(error as Error).message ?? String(error)}</pre>}
        <button type="button" onClick={() => location.reload()}>
          {i18n.t('errorBoundary.reload')}
        </button>
      </main>
    );
  }
}
