/*
 * Shows nothing, a waiting notice or an error with three buttons, as the health in the status
 * demands. A restart is left to the caller, while opening the logs and quitting go straight over
 * the bridge.
 */
import { FolderOpen, RotateCw, TriangleAlert } from 'lucide-react';
import { mergeClassNames } from '../../../kit/ui/mergeClassNames.ts';
import { Spinner } from '../../../kit/ui/Spinner.tsx';
import type { CorvenaSidecarStatus } from '../../../speech/common/corvenaSidecarStatus.ts';
import '../panel.css';

interface LocalModelHealthBannerProps {
  status: CorvenaSidecarStatus | null;
  restart: () => unknown;
  isRestarting: boolean;
  className?: string;
}

/** Tells of a speech engine that has fallen ill after its model was ready. */
export function LocalModelHealthBanner({
  status,
  restart,
  isRestarting,
  className,
}: LocalModelHealthBannerProps) {
  // No answer yet, an unavailable engine and a healthy one all show nothing.
  if (!status?.available || status.healthStatus === 'ok') return null;
  // Any health other than 'ok' and 'error' lands here, so a state added later would be shown as
  // preparing too.
  if (status.healthStatus !== 'error') {
    return (
      <div className={mergeClassNames('panel-warning', className)} role="status">
        <Spinner size={20} />
        <div>
          <h3>Preparing local ASR model...</h3>
          <p>Downloading/preparing Corvena may take several minutes on first launch.</p>
        </div>
      </div>
    );
  }
  // An alert interrupts a screen reader, where the `status` role above waits for a pause. Retry is
  // disabled during a restart; the other two buttons stay usable.
  return (
    <div className={mergeClassNames('panel-warning destructive', className)} role="alert">
      <TriangleAlert size={20} />
      <div>
        <h3>Corvena failed to load.</h3>
        {status.healthDetail && <p className="health-detail">{status.healthDetail}</p>}
        <div className="panel-warning-buttons">
          <button type="button" className="small-button" onClick={() => globalThis.bridge?.openLogsFolder()}>
            <FolderOpen size={16} /> Open logs
          </button>
          <button type="button" className="small-button" onClick={restart} disabled={isRestarting}>
            <RotateCw size={16} className={isRestarting ? 'turning' : undefined} /> Retry
          </button>
          <button
            type="button"
            className="small-button destructive"
            onClick={() => globalThis.bridge?.appQuit()}
          >
            Quit
          </button>
        </div>
      </div>
    </div>
  );
}
