/*
 * Shows one of two views in the same panel window, the speech model's preparation card or the
 * settings, chosen from the engine status at each render. Two hooks run beside either view: one
 * opens the migration dialog at the start on macOS, the other turns a bridge event about missing
 * accessibility into a toast. Both ask the bridge whether the application was just migrated, so
 * that the toast stays away where the dialog already deals with permissions.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getCachedPlatform } from '../../base/ui/platform.ts';
import { shouldShowCorvenaModelPreparation } from '../../speech/common/corvenaSidecarStatus.ts';
import type { CorvenaSidecar } from '../../speech/ui/useCorvenaSidecarStatus.ts';
import { PanelWindow } from './PanelWindow.tsx';
import { PostMigrationDialog } from './PostMigrationDialog.tsx';
import { isAccessibilitySkipped } from './permissions/permissions.ts';
import { SettingsScreen } from './SettingsScreen.tsx';
import { CorvenaModelStatusCard } from './speechModel/CorvenaModelStatusCard.tsx';
import { LocalModelHealthBanner } from './speechModel/LocalModelHealthBanner.tsx';
import { useToast } from './useToast.ts';

const ACCESSIBILITY_NOTICE_MS = 10_000;

/** The settings, or how far the speech model is while it can't be used. */
export function ControlPanel({ engine }: { engine: CorvenaSidecar }) {
  // The window class, the view name and the content all follow this one flag, so PanelWindow takes
  // it for a new view exactly when the content is swapped.
  const isPreparing = shouldShowCorvenaModelPreparation(engine.status);
  const [isMigrationOpen, setIsMigrationOpen] = useMigrationDialog();
  useAccessibilityNotice();
  return (
    <PanelWindow
      className={isPreparing ? 'zovudude-permissions-window' : 'zovudude-settings-window'}
      view={isPreparing ? 'model' : 'settings'}
    >
      {isPreparing ? (
        <CorvenaModelStatusCard {...engine} />
      ) : (
        <>
          <LocalModelHealthBanner {...engine} />
          <SettingsScreen engine={engine.status} />
        </>
      )}
      <PostMigrationDialog
        open={isMigrationOpen}
        onOpenChange={setIsMigrationOpen}
        onDone={async () => {
          // The dialog closes after the bridge has answered. If the call rejects, the next line
          // isn't reached and the dialog stays open.
          await globalThis.bridge?.markBundleMigrated();
          setIsMigrationOpen(false);
        }}
      />
    </PanelWindow>
  );
}

/**
 * No bridge or no answer counts as not migrated. A rejection is left to the caller.
 */
const isJustMigrated = async () => (await globalThis.bridge?.getPostMigrationState())?.justMigrated ?? false;

/** macOS takes the application for another one after such a change. */
function useMigrationDialog() {
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    // The dialog starts closed and stays so if the question fails.
    if (getCachedPlatform() === 'darwin') isJustMigrated().then(setIsOpen, () => {});
  }, []);
  return [isOpen, setIsOpen] as const;
}

function useAccessibilityNotice() {
  const { t } = useTranslation();
  const { toast } = useToast();
  // What the bridge returns is handed to React as the cleanup of this effect.
  useEffect(
    () =>
      globalThis.bridge?.onAccessibilityMissing(async () => {
        // The stored skip is looked up first, which spares the bridge a question.
        if (isAccessibilitySkipped() || (await isJustMigrated())) return;
        toast({
          title: t('controlPanel.accessibilityMissing.title'),
          description: t('controlPanel.accessibilityMissing.description'),
          duration: ACCESSIBILITY_NOTICE_MS,
        });
      }),
    [t, toast],
  );
}
